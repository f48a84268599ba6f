#include "platform/palChild.h"

#include <fcntl.h>
#include <malloc.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>

namespace {

// Where the child has its end of the pipe. What a library prints goes to other descriptors.
constexpr int kChildEnd = STDIN_FILENO;
// A task that waits for a lock takes no processor time, so this much time without a word ends it too.
constexpr unsigned kSilentSeconds = 60;

void limitResource(__rlimit_resource resource, uint64_t value) {
    rlimit limits{};
    getrlimit(resource, &limits);
    limits.rlim_cur = std::min<rlim_t>(limits.rlim_cur, value);
    setrlimit(resource, &limits);
}

// 0 where the system does not tell.
uint64_t addressSpace() {
    char text[32] = {};
    uint64_t pages = 0;
    if (const int file = open("/proc/self/statm", O_RDONLY); file >= 0) {
        std::from_chars(text, text + std::max<ssize_t>(::read(file, text, sizeof text), 0), pages);
        close(file);
    }
    return pages * uint64_t(sysconf(_SC_PAGESIZE));
}

// Comes with all signals blocked, so that none of the program's handlers has run in the child.
[[noreturn]] void runTask(const palChild::Limits_t& limits, const std::function<void()>& task, pid_t parent, int end) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != parent) {
        _exit(1);
    }
    setpgid(0, 0);  // an interrupt from the terminal is for the program, which may want to end in its own way
    for (int number = 1; number < NSIG; ++number) {
        signal(number, SIG_DFL);
    }
    if (const uint64_t taken = addressSpace()) {
        limitResource(RLIMIT_AS, taken + limits.memory);
    }
    limitResource(RLIMIT_CPU, limits.seconds);
    prctl(PR_SET_DUMPABLE, 0);
    dup2(end, kChildEnd);
    closefrom(kChildEnd + 1);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    mallopt(M_PERTURB, 0xFF);  // fills new blocks with zeros
    alarm(kSilentSeconds);
    try {
        task();
    } catch (...) {
    }
    _exit(0);
}

}  // namespace

palChild::palChild(const Limits_t& limits, const std::function<void()>& task) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        return;
    }
    fcntl(ends[0], F_SETPIPE_SZ, 1 << 20);  // so that a task can work ahead
    const pid_t self = getpid();
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    id_ = fork();
    if (id_ == 0) {
        runTask(limits, task, self, ends[1]);
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    pipe_ = ends[0];
    close(ends[1]);
}

palChild::~palChild() {
    if (id_ > 0) {
        // The program may have waited for a child that has ended, and its number may be another's by now.
        pollfd end{.fd = pipe_};
        if (poll(&end, 1, 0) != 1) {
            kill(id_, SIGKILL);
        }
        while (waitpid(id_, nullptr, 0) < 0 && errno == EINTR) {
        }
    }
    if (pipe_ >= 0) {
        close(pipe_);
    }
}

void palChild::Send(const void* bytes, size_t count) {
    alarm(0);
    for (auto at = static_cast<const uint8_t*>(bytes); count > 0;) {
        const ssize_t written = write(kChildEnd, at, count);
        if (written < 0) {
            _exit(1);
        }
        at += written;
        count -= size_t(written);
    }
    alarm(kSilentSeconds);
}

bool palChild::read(void* buffer, size_t count) {
    for (auto at = static_cast<uint8_t*>(buffer); count > 0;) {
        const ssize_t got = ::read(pipe_, at, count);
        if (got == 0 || (got < 0 && errno != EINTR)) {
            return false;
        }
        at += std::max<ssize_t>(got, 0);
        count -= size_t(std::max<ssize_t>(got, 0));
    }
    return true;
}
