// The throughput of the helpers for output modules, in megapixels a second on one core. Each throws when it fails.
#pragma once

// Of 8-bit grey with a grain, into one bit.
double benchHalftone();
double benchErrorDiffusion();
// Of a dense page of text at 600 dpi.
double benchJbig();
