// Look-ups in the printer driver's environment. A null printer has no values and no files.
#pragma once

#include <optional>

#include "platform/palPrinter.h"

// One setting: from the user's registry key that the printer data value "EPD" names, else from the printer data.
std::optional<std::vector<uint8_t>> drvDataGet(const palPrinter* printer, const palToken* token,
                                               std::u16string_view name);
// The same for a UTF-16 text, which need not be terminated, and for a number of at most four bytes.
std::optional<std::u16string> drvStringGet(const palPrinter* printer, const palToken* token, std::u16string_view name);
std::optional<uint32_t> drvU32Get(const palPrinter* printer, const palToken* token, std::u16string_view name);
// A text of the printer data itself, which no user can override.
std::optional<std::u16string> drvPrinterStringGet(const palPrinter* printer, std::u16string_view name);

// Finds a driver file: the setting `name` when it is a full path or the file name of a dependent file, else the
// first dependent file whose path contains `suffix` in any case. The service opens it with its own rights, so a full
// path in the user's registry does not count.
std::optional<std::u16string> drvFileLocate(const palPrinter* printer, const palToken* token, std::u16string_view name,
                                            std::u16string_view suffix);

std::optional<std::u16string> drvDataFileGet(const palPrinter* printer);
