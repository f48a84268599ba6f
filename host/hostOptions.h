#pragma once

#include <span>
#include <stdexcept>
#include <string>

#include "platform/palPrinter.h"

// Bad usage, or a job that cannot be read. Its text is the one line that the user is shown.
struct hostUsageError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The command line of xpsprint.
struct hostOptions {
    enum class Action { Print, Help, Version };

    static const char* const kUsage;
    // Throws hostUsageError.
    static hostOptions Parse(std::span<const char* const> arguments);

    bool hasModule() const { return printer.data.find(u"Ocm") != nullptr; }
    // Whether the job needs what only XpsProcess offers.
    bool bypassesFilter() const { return !ticket.empty() || ignoreTickets; }

    Action action = Action::Print;
    std::string job;
    std::string output;
    std::u16string ticket;
    bool ignoreTickets = false;
    palPrinter printer;
    palToken user;
};
