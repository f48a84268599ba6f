// Bounds the work that a job's resources cause: running the programs of its fonts and making their glyphs, building
// colour worlds from its profiles, and inflating its members anew. Each single operation has a bound of its own, but a
// few bytes can ask for one again and again.
//
// That work is done deep inside readers that know nothing of jobs, so a meter is active on its thread, as the error log
// is. Without one, everything is free. It counts estimates and never the clock, so that a job ends in the same way on
// every machine.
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

    // In nanoseconds of an ordinary processor, to within a factor of two or so. Records and throws cmnException when
    // the limit has been passed, and throws at every call from then on.
    static void Spend(uint64_t work);
    // The limit for a job of this many bytes, on a side of this many pixels: glyphs are made again for each band.
    static uint64_t LimitFor(uint64_t jobBytes, uint64_t pixels = 0);

private:
    void limitRenew();

    std::function<uint64_t()> limitGet_;
    cmnWorkMeter* outer_;
    uint64_t spent_ = 0;
    uint64_t limit_ = 0;
    bool exhausted_ = false;
};
