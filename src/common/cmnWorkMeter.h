// Bounds the work that one side of a job may cause: drawing it, decoding its images, running the programs of its fonts,
// building colour worlds from its profiles, and inflating its members anew. A few bytes can ask for any of these again
// and again, so whoever is about to do such work pays for it first.
//
// That work is done deep inside readers that know nothing of jobs, so a meter is active on its thread, as the error log
// is. Without one, everything is free. It counts estimates and never the clock, so that a job ends in the same way on
// every machine. The unit is a nanosecond of an ordinary processor, to within a factor of two or so.
#pragma once

#include <cstdint>
#include <functional>

class cmnWorkMeter {
public:
    // Active until it is destroyed, in place of any other. `limit` is asked again whenever its last answer has been
    // used up: a job that is still arriving grows.
    explicit cmnWorkMeter(std::function<uint64_t()> limit);
    ~cmnWorkMeter();
    cmnWorkMeter(const cmnWorkMeter&) = delete;
    cmnWorkMeter& operator=(const cmnWorkMeter&) = delete;

    // The limit for a job of this many bytes, on a sheet of this many pixels.
    static uint64_t LimitFor(uint64_t jobBytes, uint64_t pixels = 0);

    // Records and throws cmnException when the limit has been passed, and throws at every call from then on.
    static void Spend(uint64_t work);
    // Whether that much can be spent, as the limit now stands.
    static bool Covers(uint64_t work);
    // Raises the limit as if the job were larger by a file of the caller's. Of several, the largest counts.
    static void AllowFor(uint64_t fileBytes);
    // Forgets what has been spent.
    static void Restart();

private:
    bool covers(uint64_t work);
    void overdrawn();

    std::function<uint64_t()> limitGet_;
    cmnWorkMeter* outer_;
    uint64_t spent_ = 0;
    uint64_t limit_ = 0;
    uint64_t fileBytes_ = 0;
    bool exhausted_ = false;
};
