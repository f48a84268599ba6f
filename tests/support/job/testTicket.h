// PrintTicket markup, with the prefixes psf, psk and zel declared.
#pragma once

#include <string>
#include <string_view>

std::string testTicket(std::string_view content);
// Any framework element; without a name it has no such attribute.
std::string testElement(std::string_view element, std::string_view name, std::string_view content = {});
std::string testValue(std::string_view type, std::string_view text);
// A feature with one option, which holds `content`.
std::string testFeature(std::string_view name, std::string_view option, std::string_view content = {},
                        std::string_view subFeatures = {});
std::string testNUp(int pages, std::string_view subFeatures = {});
std::string testScored(std::string_view name, std::string_view value, std::string_view more = {});
// A scored property that refers to a parameter.
std::string testScoredRef(std::string_view name, std::string_view parameter, std::string_view more = {});
// The property that carries a file.
std::string testEmbedded(std::string_view base64);
// The sub-features that choose the paper of a cover, an interleave or an exception.
std::string testMediaAndBin(std::string_view type, int bin);
std::string testScored(std::string_view name, int value);
std::string testParameter(std::string_view name, int value);
std::string testParameter(std::string_view name, std::string_view value);
std::string testResolution(int dpi);
