// The abbreviated path syntax: "F1 M 0,0 L 10,0 C 10,5 5,10 0,10 Z".
#pragma once

#include <optional>

#include "common/cmnString.h"
#include "geometry/xamlGeomData.h"

class xamlStParse;

// Reads the text into state.figures, and answers the fill rule if it names one. Fails through xamlStParse::fail.
std::optional<xamlFillRule> xamlReadAbbr(xamlStParse& state, cmnStringView text);

// Appends the figures, all of which are filled and stroked, in absolute commands.
void xamlWriteAbbr(cmnString& text, const xamlGeomView_t& geometry);

// Appends "x,y x,y ...".
void xamlWritePoints(cmnString& text, std::span<const xamlGeomPoint_t> points);
