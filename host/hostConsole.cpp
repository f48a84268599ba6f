/*
 * Writes messages and progress to standard error, and runs the thread that redraws the progress
 * and waits for Ctrl-C. Lines from different threads meet in put(), whose lock keeps them whole.
 * SIGINT is blocked before the watching thread starts, so it stays pending until that thread
 * collects it with sigtimedwait().
 */
#include "hostConsole.h"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <cstdio>

#include "common/cmnFormat.h"
#include "platform/palText.h"

namespace {

// Only ever sent to the watcher, to end its wait.
constexpr int kWakeSignal = SIGUSR1;

sigset_t signalSet(std::initializer_list<int> signals) {
    sigset_t set;
    sigemptyset(&set);
    for (const int signal : signals) {
        sigaddset(&set, signal);
    }
    return set;
}

}  // namespace

hostConsole::hostConsole() : terminal_(::isatty(STDERR_FILENO)) {}

void hostConsole::OnEvent(void* console, const char* function, uint32_t, uint32_t, const char* message) {
    static_cast<hostConsole*>(console)->error(cmnFormat("%s: %s", function, message));
}

void hostConsole::error(std::string_view text) {
    // A message can quote the job, which must not be able to break the line or steer the terminal.
    std::u16string line = u"xpsprint: " + palToUtf16(text);
    // Done in UTF-16 because the bytes 0x80 to 0x9F also occur inside ordinary characters in
    // UTF-8.
    std::ranges::replace_if(
        line, [](char16_t c) { return c < u' ' || (c >= 0x7F && c < 0xA0); }, u' ');
    ++errors_;
    put(palToUtf8(line), "\n");
}

void hostConsole::status(std::string_view text) {
    if (terminal_) {
        put(text, "");
    }
}

void hostConsole::remark(std::string_view text) {
    if (terminal_) {
        put(text, "\n");
    }
}

void hostConsole::put(std::string_view text, const char* ending) {
    const std::lock_guard lock(lock_);
    // On a terminal, the return and the erase sequence remove a status that may be longer than the
    // new text.
    std::fprintf(stderr, "%s%.*s%s", terminal_ ? "\r\033[K" : "", int(text.size()), text.data(), ending);
}

hostWatcher::hostWatcher(hostConsole& console, const hostSpool& spool, std::function<void()> cancel)
    : console_(console), spool_(spool), cancel_(std::move(cancel)) {
    // A new thread inherits this mask, so blocking here, before the thread is made, covers both
    // sides.
    const sigset_t watched = signalSet({SIGINT, kWakeSignal});
    ::pthread_sigmask(SIG_BLOCK, &watched, nullptr);
    thread_ = palThread([this](const std::stop_token& stop) { watch(stop); });
}

hostWatcher::~hostWatcher() {
    // The stop request comes before the signal: once woken, the loop tests it and ends without
    // waiting out the interval.
    thread_.request_stop();
    ::pthread_kill(thread_.native_handle(), kWakeSignal);
    thread_.join();
    // An empty status wipes the progress line.
    console_.status("");
}

void hostWatcher::watch(const std::stop_token& stop) {
    const sigset_t watched = signalSet({SIGINT, kWakeSignal});
    const timespec interval{0, 200'000'000};
    while (!stop.stop_requested()) {
        if (::sigtimedwait(&watched, nullptr, &interval) == SIGINT) {
            const sigset_t interrupt = signalSet({SIGINT});
            ::pthread_sigmask(SIG_UNBLOCK, &interrupt, nullptr);
            console_.status("Cancelling...");
            cancel_();
            return;
        }
        // A size of 0 must not reach the division. With a size, 524288 of 2097152 bytes show as
        // 25%.
        const uint64_t done = spool_.handedOver(), size = spool_.size();
        console_.status(size ? cmnFormat("Printing: %u%% of the spool handed over", done * 100 / size)
                             : cmnFormat("Printing: %u KiB of the spool handed over", done / 1024));
    }
}
