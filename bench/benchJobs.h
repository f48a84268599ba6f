// The benchmark's jobs: Letter pages at 600 dpi, the same on every run. Each is made at a size n.
#pragma once

#include "support/package/testPackage.h"

// n pages.
testPackage benchText(int n);           // 61 lines of small type
testPackage benchVector(int n);         // 20,000 filled and stroked curves
testPackage benchPhoto(int n);          // a JPEG of 12 megapixels
testPackage benchSlides(int n);         // a gradient under translucent discs, a logo with alpha and large type
testPackage benchLong(int n);           // a stamp and 8 lines
testPackage benchTicketedPages(int n);  // a ticket and an image of their own

// One page with n of something.
testPackage benchPaths(int n);
testPackage benchPoints(int n);  // in one stroked path
testPackage benchTransparentObjects(int n);
// Rows of a JPEG that is 4,000 pixels wide; from 5,600 on it exceeds the memory pool.
testPackage benchImageRows(int n);
testPackage benchTurnedImageRows(int n);
