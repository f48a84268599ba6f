/*
 * Runs small tasks in child processes and checks, from the parent, what arrives and what is left
 * behind. A task passes bytes up with palChild::Send and the test collects them with read, which
 * must give false when the child ends before enough bytes have come. Destroying the object has to
 * end and reap the process, so several tests finish by asking the kernel whether a child remains.
 * Signal handlers belong to the whole process, so a test that changes them also puts them back.
 */
#include "platform/palChild.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>
#include <vector>

namespace {

constexpr palChild::Limits_t kLimits{64 << 20, 2};

// The second read has to fail, which shows that the child sent four bytes and no more. 0 stands
// for failure, so callers pass other values.
uint32_t echo(uint32_t value) {
    palChild child(kLimits, [=] { palChild::Send(&value, sizeof value); });
    uint32_t got = 0;
    return child.read(&got, sizeof got) && !child.read(&got, 1) ? got : 0;
}

// With WNOHANG, waitpid gives 0 while a child is still running, and fails with ECHILD when there
// is none, not even an ended one.
bool hasChildren() { return waitpid(-1, nullptr, WNOHANG) == 0 || errno != ECHILD; }

TEST(palChild, SendsMoreThanAPipeHolds) {
    std::vector<uint8_t> bytes(5 << 20);
    for (size_t i = 0; i < bytes.size(); ++i) {
        bytes[i] = uint8_t(i * i >> 9);
    }
    // 5 MiB is more than a pipe buffers, so the child blocks in Send until the parent reads.
    palChild child(kLimits, [&] { palChild::Send(bytes.data(), bytes.size()); });
    std::vector<uint8_t> got(bytes.size());
    ASSERT_TRUE(child.read(got.data(), got.size()));
    EXPECT_EQ(got, bytes);
    EXPECT_FALSE(child.read(got.data(), 1));
}

TEST(palChild, EndsAloneHoweverItsTaskGoesWrong) {
    const std::function<void()> tasks[] = {
        [] { raise(SIGSEGV); },
        [] { std::abort(); },
        [] { throw 1; },
        [] {
            for (;;) {
                getpid();
            }
        },
    };
    for (const auto& task : tasks) {
        palChild child(kLimits, task);
        char byte;
        EXPECT_FALSE(child.read(&byte, 1)) << &task - tasks;
    }
    EXPECT_FALSE(hasChildren());
}

TEST(palChild, GetsNoMoreMemoryThanItMay) {
    constexpr size_t kBlock = 1 << 20;
    palChild child(kLimits, [] {
        size_t blocks = 0;
        // The blocks are never written to, so the limit has to count mapped rather than used
        // memory. With 64 MiB the count must lie in 33 to 64, as the program's own mappings take a
        // share.
        while (mmap(nullptr, kBlock, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED) {
            ++blocks;
        }
        palChild::Send(&blocks, sizeof blocks);
    });
    size_t blocks = 0;
    ASSERT_TRUE(child.read(&blocks, sizeof blocks));
    EXPECT_GT(blocks, kLimits.memory / kBlock / 2);
    EXPECT_LE(blocks, kLimits.memory / kBlock);
}

TEST(palChild, IsEndedAtOnceWhenNobodyWantsItAnyMore) {
    const auto start = std::chrono::steady_clock::now();
    const std::function<void()> tasks[] = {
        [] { pause(); },
        [] {
            for (char byte = 0;;) {
                palChild::Send(&byte, 1);
            }
        },
    };
    for (const auto& task : tasks) {
        // Destroyed at the end of the round, while one task sleeps and the other is stuck in Send
        // because nobody reads.
        palChild child({64 << 20, 1000}, task);
    }
    EXPECT_FALSE(hasChildren());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(palChild, TakesNoDescriptorsOrHandlersAlong) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    signal(SIGUSR1, [](int) {});
    palChild child(kLimits, [] {
        const std::filesystem::directory_iterator descriptors("/proc/self/fd");
        const ptrdiff_t count = std::distance(begin(descriptors), end(descriptors)) - 1;  // less its own
        palChild::Send(&count, sizeof count);
        // The default action ends the child here; the byte below would arrive if the parent's
        // handler had been taken along.
        raise(SIGUSR1);
        palChild::Send(&count, 1);
    });
    ptrdiff_t count = 0;
    ASSERT_TRUE(child.read(&count, sizeof count));
    EXPECT_EQ(count, 1);
    EXPECT_FALSE(child.read(&count, 1));
    signal(SIGUSR1, SIG_DFL);
    close(ends[0]);
    close(ends[1]);
}

TEST(palChild, DoesNotDependOnTheProgramsHandlingOfChildren) {
    // Ignoring SIGCHLD makes the kernel reap children itself, and the handler reaps whatever it
    // finds, so palChild's own wait may find its child gone. The default comes last and so stays
    // for later tests.
    const std::function<void()> settings[] = {
        [] { signal(SIGCHLD, SIG_IGN); },
        [] {
            signal(SIGCHLD, [](int) {
                const int before = errno;
                while (waitpid(-1, nullptr, WNOHANG) > 0) {
                }
                errno = before;
            });
        },
        [] { signal(SIGCHLD, SIG_DFL); },
    };
    for (const auto& set : settings) {
        set();
        for (uint32_t i = 1; i < 20; ++i) {
            EXPECT_EQ(echo(i), i);
            palChild abandoned(kLimits, [] { pause(); });
        }
        EXPECT_FALSE(hasChildren());
    }
}

TEST(palChild, ManyThreadsMayHaveTheirOwn) {
    std::vector<std::jthread> threads;
    for (uint32_t thread = 1; thread <= 6; ++thread) {
        threads.emplace_back([=] {
            for (uint32_t i = 0; i < 30; ++i) {
                // Strings this long live on the heap, so one thread may be inside the allocator
                // while another makes its child.
                const std::vector<std::string> busy(100, std::string(100 + i, 'x'));
                EXPECT_EQ(echo(thread << 8 | i), thread << 8 | i);
            }
        });
    }
}

// A program that is killed while its child is at work.
TEST(palChild, EndsWithTheProgram) {
    // Makes this process the new parent of the orphan, without which the waitpid for its id below
    // would fail.
    prctl(PR_SET_CHILD_SUBREAPER, 1);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t program = fork();
    if (program == 0) {
        palChild child({64 << 20, 1000}, [] {
            const pid_t self = getpid();
            palChild::Send(&self, sizeof self);
            pause();
        });
        pid_t id = 0;
        child.read(&id, sizeof id);
        [[maybe_unused]] const ssize_t written = write(ends[1], &id, sizeof id);
        // SIGKILL lets no destructor run, so the child has to end without the help of its
        // palChild.
        raise(SIGKILL);
    }
    pid_t id = 0;
    ASSERT_EQ(read(ends[0], &id, sizeof id), ssize_t(sizeof id));
    waitpid(program, nullptr, 0);
    int status = 0;
    EXPECT_EQ(waitpid(id, &status, 0), id);
    EXPECT_TRUE(WIFSIGNALED(status));
    close(ends[0]);
    close(ends[1]);
}

}  // namespace
