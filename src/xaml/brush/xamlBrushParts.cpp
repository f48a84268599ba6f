/*
 * Turns a reference in the markup into a part of the wanted type. The URI is resolved against the
 * part being parsed, looked up in the package's cache, checked for its type and then registered as
 * used. Each step that fails has its own message.
 */
#include "xaml/brush/xamlBrushParts.h"

#include "image/codec/xpsImage.h"
#include "package/opc/opcPackage.h"
#include "render/color/xpsProfile.h"
#include "xaml/markup/xamlStParse.h"

namespace {

// `article` and `noun` say in the messages what kind of part is wanted.
template <class Part>
Part& usePartAt(xamlStParse& state, const char* function, cmnStringView uri, const char* article, const char* noun) {
    cmnString name;
    if (!state.part().resolvePartUri(uri, name)) {
        state.fail(function, "Failed to resolve %s part name; uri: %ls", noun, uri);
    }
    opcPart* found = state.part().package().cache().find(name);
    // The code after each check relies on state.fail() not returning, since it uses the pointer
    // without testing it again.
    if (!found) {
        state.fail(function, "Failed to find referenced %s part; uri: %ls", noun, name);
    }
    Part* part = opcPartAs<Part>(found);
    if (!part) {
        state.fail(function, "Referenced part is not %s %s; uri: %ls, type: %u", article, noun, found->name(),
                   uint32_t(found->type()));
    }
    // Use is registered last, so a part of the wrong type is never counted.
    if (!state.usePart(*part)) {
        state.fail(function,
                   state.isPage() ? "Referenced %s does not have relation to page; uri: %ls"
                                  : "Failed to add %s relationship to dictionary; uri: %ls",
                   noun, part->name());
    }
    return *part;
}

}  // namespace

xpsImage& xamlUseImage(xamlStParse& state, const char* function, cmnStringView uri) {
    return usePartAt<xpsImage>(state, function, uri, "an", "image");
}

xpsProfile& xamlUseProfile(xamlStParse& state, const char* function, cmnStringView uri) {
    return usePartAt<xpsProfile>(state, function, uri, "a", "profile");
}

const xamlBuiltInProfiles_t& xamlBuiltInProfiles_t::Of(xamlStParse& state) {
    xamlBuiltInProfiles_t& profiles = state.scratch<xamlBuiltInProfiles_t>();
    // A null `srgb` is the sign that the lookup is still to be done, so in a package without that
    // profile each call looks again.
    if (!profiles.srgb) {
        opcPartCache& cache = state.part().package().cache();
        profiles = {opcPartAs<xpsProfile>(cache.find(u"@icc.srgb")), opcPartAs<xpsProfile>(cache.find(u"@icc.scrgb"))};
    }
    return profiles;
}
