// Pieces of page markup.
#pragma once

#include <string>
#include <string_view>

#include "common/cmnFormat.h"

// Brush elements. `attributes` name the Viewbox, the Viewport and whatever else is wanted.
inline std::string testImageBrush(std::string_view attributes, std::string_view source) {
    return cmnFormat("<ImageBrush ViewboxUnits='Absolute' ViewportUnits='Absolute' %s ImageSource='%s'/>", attributes,
                     source);
}
inline std::string testVisualBrush(std::string_view attributes, std::string_view visual) {
    return cmnFormat(
        "<VisualBrush ViewboxUnits='Absolute' ViewportUnits='Absolute' %s>"
        "<VisualBrush.Visual>%s</VisualBrush.Visual></VisualBrush>",
        attributes, visual);
}

// A path that is filled with one of them, or a square of `size` at the page's corner.
inline std::string testFilled(std::string_view brush, std::string_view data, std::string_view more = {}) {
    return cmnFormat("<Path Data='%s' %s><Path.Fill>%s</Path.Fill></Path>", data, more, brush);
}
inline std::string testFilled(int size, std::string_view brush) {
    return testFilled(brush, cmnFormat("M0,0 H%d V%d H0 Z", size, size));
}
