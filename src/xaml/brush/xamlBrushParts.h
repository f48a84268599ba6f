// The images and profiles that colours and brushes name in the markup. The package's cache owns them; a reference that
// is no good fails the parse in the name of `function`.
#pragma once

#include "common/cmnString.h"

class xamlStParse;
class xpsImage;
class xpsProfile;

// Each counts one use of the part.
xpsImage& xamlUseImage(xamlStParse& state, const char* function, cmnStringView uri);
xpsProfile& xamlUseProfile(xamlStParse& state, const char* function, cmnStringView uri);

// The package's own profiles, looked up once for each parse. Null in a package that has none.
struct xamlBuiltInProfiles_t {
    xpsProfile* srgb = nullptr;
    xpsProfile* scRgb = nullptr;

    static const xamlBuiltInProfiles_t& Of(xamlStParse& state);
};
