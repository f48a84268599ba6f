/*
 * Turns the command line into a job, an output and the printer data values. Parse() goes through
 * the words once; a word found in kValueOptions takes the next word as its value and passes it to
 * the table's function. Bad input leaves through refuse() as an exception, so a caller never
 * receives half-read options. Checks that involve several options wait until after the loop, which
 * lets the options come in any order.
 */
#include "hostOptions.h"

#include <filesystem>

#include "common/cmnFormat.h"
#include "common/cmnNumber.h"

const char* const hostOptions::kUsage = R"(Usage: xpsprint JOB.xps|- [OPTION...]

Prints an XPS job through the render filter; "-" is standard input, read as it arrives.

  -o PATH            without a module: the folder for the BMP files (default out/, made if missing)
                     with a module: the file for the printer data ("-" is standard output;
                     default out/printer.prn)
  --module FILE      the output module (printer data "Ocm")
  --config FILE      the configuration (printer data "cfgConfig"; default: the CFG.XML beside the program)
  --set NAME=VALUE   any other printer data value: a number for Memory, FontMetricsOffset and DebugTrace,
                     hexadecimal bytes for FontSubs and Margin, otherwise a text
  --allow DIR        a folder that the job's user may read and write (default: none)
  --ticket FILE      a PrintTicket that overrides the job's own
  --ignore-tickets   ignore the job's own PrintTickets
  --help, --version

Status 0: printed. 1: the job failed or recorded an error. 2: bad usage or an unreadable job.
)";

namespace {

template <class... Args>
[[noreturn]] void refuse(const char* format, const Args&... args) {
    throw hostUsageError(cmnFormat(format, args...));
}

// The driver's look-ups take only a text with a separator for a path.
cmnString existingPath(std::string_view path) {
    // With an error code, a path that cannot be examined counts as missing and gets the usual
    // refusal instead of a filesystem exception.
    std::error_code error;
    if (!std::filesystem::exists(path, error)) {
        refuse("%s: no such file or folder", path);
    }
    // Making the path absolute gives even a bare name such as my.xml its separator.
    return palToUtf16(std::filesystem::absolute(path).string());
}

bool isOneOf(cmnStringView name, std::initializer_list<cmnStringView> names) {
    return std::ranges::any_of(names, [&](cmnStringView other) { return palEqualsNoCase(name, other); });
}

std::vector<uint8_t> hexBytes(cmnStringView name, cmnStringView digits) {
    // With an even count of valid digits, the loop can read digits[i + 1] and combine the values
    // unchecked. An empty text passes and gives no bytes.
    if (digits.size() % 2 || std::ranges::any_of(digits, [](char16_t c) { return cmnHexDigit(c) < 0; })) {
        refuse("%s takes pairs of hexadecimal digits", name);
    }
    std::vector<uint8_t> bytes;
    for (size_t i = 0; i < digits.size(); i += 2) {
        // The first digit is the high half: "1F" gives 1 << 4 | 15, which is 31.
        bytes.push_back(uint8_t(cmnHexDigit(digits[i]) << 4 | cmnHexDigit(digits[i + 1])));
    }
    return bytes;
}

void valueSet(palValues& data, cmnStringView assignment) {
    const size_t equals = assignment.find(u'=');
    // Only the first equals sign divides, so "A=B=C" sets A to "B=C". An empty name is refused
    // here, but an empty value is left to the kinds below.
    if (equals == 0 || equals == assignment.npos) {
        refuse("--set takes NAME=VALUE, not \"%s\"", assignment);
    }
    const cmnStringView name = assignment.substr(0, equals), value = assignment.substr(equals + 1);
    if (isOneOf(name, {u"Memory", u"FontMetricsOffset", u"DebugTrace"})) {
        const cmnParsed_t<uint32_t> number = cmnParseU32(value, 0);
        // The number must fill the whole value: "12x" is refused, not cut to 12.
        if (value.empty() || number.length != value.size() || number.outOfRange) {
            refuse("%s takes a number, not \"%s\"", name, value);
        }
        data.setU32(name, number.value);
    } else if (isOneOf(name, {u"FontSubs", u"Margin"})) {
        data.set(name, hexBytes(name, value));
    } else {
        data.setString(name, value);
    }
}

struct ValueOption {
    std::string_view name;
    void (*apply)(hostOptions& options, std::string_view value);
};

// The lambdas capture nothing, so they convert to plain function pointers and the table can be
// constexpr. Given twice, -o and --ticket keep the last value, while --allow adds a folder each
// time.
constexpr ValueOption kValueOptions[] = {
    {"-o", [](hostOptions& o, std::string_view v) { o.output = v; }},
    {"--module", [](hostOptions& o, std::string_view v) { o.printer.data.setString(u"Ocm", existingPath(v)); }},
    {"--config", [](hostOptions& o, std::string_view v) { o.printer.data.setString(u"cfgConfig", existingPath(v)); }},
    {"--set", [](hostOptions& o, std::string_view v) { valueSet(o.printer.data, palToUtf16(v)); }},
    {"--allow", [](hostOptions& o, std::string_view v) { o.user.folders.push_back(palToUtf8(existingPath(v))); }},
    {"--ticket", [](hostOptions& o, std::string_view v) { o.ticket = existingPath(v); }},
};

}  // namespace

hostOptions hostOptions::Parse(std::span<const char* const> arguments) {
    hostOptions options;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view word = arguments[i];
        if (const auto* option = std::ranges::find(kValueOptions, word, &ValueOption::name);
            option != std::end(kValueOptions)) {
            // The next word is the value whatever it looks like, which is how "-o -" gets its dash
            // past the option test below.
            if (++i == arguments.size()) {
                refuse("%s needs a value", word);
            }
            option->apply(options, arguments[i]);
        } else if (word == "--ignore-tickets") {
            options.ignoreTickets = true;
        } else if (word == "--help" || word == "--version") {
            // Returns at once, so no job is needed and later words are not looked at. A mistake in
            // an earlier word has already been refused.
            options.action = word == "--help" ? Action::Help : Action::Version;
            return options;
        } else if (word.size() > 1 && word.starts_with('-')) {
            // A lone "-" is too short for this test and goes on to be the job, standard input.
            refuse("unknown option %s (try --help)", word);
        } else if (!options.job.empty()) {
            refuse("one job at a time: %s and %s", options.job, word);
        } else {
            options.job = word;
        }
    }
    if (options.job.empty()) {
        refuse("no job given (try --help)");
    }
    // Tested only now because --module may follow -o.
    if (options.output == "-" && !options.hasModule()) {
        refuse("-o - needs an output module: without one the pages are BMP files in a folder");
    }
    return options;
}
