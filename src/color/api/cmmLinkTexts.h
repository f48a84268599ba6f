#pragma once

#include "color/api/cmmLink.h"

// Gives a world's device link its "pseq", "desc" and "cprt" tags. A world of one profile takes over that profile's
// sequence and description as they are.
void cmmLinkTextsBuild(cmmProfile& link, cmmProfileList_t profiles);
