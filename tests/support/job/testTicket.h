// PrintTicket markup, with the prefixes psf, psk and zel declared.
#pragma once

#include <string>
#include <string_view>

std::string testTicket(std::string_view content);
// A feature with one option, which holds `content`.
std::string testFeature(std::string_view name, std::string_view option, std::string_view content = {});
std::string testScored(std::string_view name, int value);
std::string testParameter(std::string_view name, int value);
std::string testParameter(std::string_view name, std::string_view value);
std::string testResolution(int dpi);
