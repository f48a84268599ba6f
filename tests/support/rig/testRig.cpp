/*
 * Prints one job at a time while its input, its output or its memory may fail, and gathers what
 * came of it. The spool and the port ask the armed fault before they work, the listener notes
 * reported events, and print() arms the fault, runs the job and collects the port's data and the
 * output files. The constructor changes TMPDIR and the host settings, which belong to the whole
 * process, so two rigs must not live at once.
 */
#include "support/rig/testRig.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "common/cmnByteView.h"
#include "platform/palHost.h"
#include "support/package/testTrickleStream.h"

namespace {

class Spool final : public testTrickleStream {
public:
    using testTrickleStream::testTrickleStream;
    bool read(void* buffer, size_t length, size_t& got) override {
        got = 0;
        return works() && testTrickleStream::read(buffer, length, got);
    }
    int64_t seek(int64_t offset, cmnSeekOrigin origin) override {
        return works() ? testTrickleStream::seek(offset, origin) : -1;
    }

private:
    bool works() { return !testFault::Strikes(testCall::SpoolRead) || refuse(cmnStreamError::Io); }
};

}  // namespace

// Only the presence of the variable counts, so a value of 0 also asks for the long form.
bool testExhaustive() { return std::getenv("XPS_EXHAUSTIVE") != nullptr; }

class testRig::Port final : public cmnStream {
public:
    // All the room is reserved here, before the fault is armed, so that write() never allocates. A
    // change of portCapacity takes effect with the next print().
    explicit Port(testRig& rig) : cmnStream(cmnStreamAccess::Write), rig_(rig) { data.reserve(rig.portCapacity); }

    bool write(const void* buffer, size_t length, size_t& written) override {
        written = 0;
        if (testFault::Strikes(testCall::PortWrite)) {
            return refuse(cmnStreamError::Io);
        }
        // Keeps no more than fits without growing. With room for 10 bytes, a write of 30 stores
        // 10, yet counts and reports 30.
        data.append(static_cast<const char*>(buffer), std::min(length, data.capacity() - data.size()));
        // The total has to pass the limit: with cancelAfter at 100, byte 100 does not cancel and
        // byte 101 does.
        if ((rig_.written_ += written = length) > rig_.cancelAfter) {
            rig_.cancel();
        }
        return true;
    }

    std::string data;

private:
    testRig& rig_;
};

testRig::testRig() : oldTemporary_(palToUtf8(palTempFolder())) {
    setenv("TMPDIR", temporary_.path().c_str(), 1);
    // The settings hold pointers into this object, so the destructor clears them before the
    // members go.
    palHostSet({.tempFolder = output_.path().c_str(), .listener = Listen, .listenerContext = this});
}

testRig::~testRig() {
    palHostSet({});
    setenv("TMPDIR", oldTemporary_.c_str(), 1);
}

void testRig::Listen(void* context, const char* function, uint32_t, uint32_t, const char* message) {
    auto& self = *static_cast<testRig*>(context);
    // The increment lets just one thread write the text. At most 80, 2 and 300 characters go into
    // the 400 of the buffer, and nothing is allocated.
    if (self.events_++ == 0) {
        std::snprintf(self.firstEvent_, sizeof self.firstEvent_, "%.80s: %.300s", function, message);
    }
}

void testRig::moduleRemove() {
    printer.printer.data = {};
    printer.printer.data.setString(u"cfgConfig", palToUtf16(testBinPath("CFG.XML")));
}

void testRig::cancel() { printer.progress.cancel(); }

testOutcome testRig::print(const std::vector<uint8_t>& job, testFault* fault) {
    Spool spool(job, {.chunk = readChunk, .seekable = seekable});
    Port port(*this);
    written_ = events_ = firstEvent_[0] = 0;
    // A cancel is never taken back.
    std::destroy_at(&printer.progress);
    // Building the new object in the same place keeps its address.
    std::construct_at(&printer.progress);

    // Stands in when no fault is given. Its number is never reached, so it only counts.
    testFault none(testCall::New);
    testFault& armed = fault ? *fault : none;
    // Arming comes after the test's own configuration, whose allocations must not use up the
    // count.
    printer.configure = [&](cfgSettings_t& settings) {
        if (configure) {
            configure(settings);
        }
        armed.arm();
    };
    const testPrintout printout =
        throughFilter ? printer.filter(
                            spool, &port, [&](IPrintPipelineFilter&) { armed.arm(); }, [&] { armed.disarm(); })
                      : printer.print(spool, &port);
    // Has to come before the checks and strings below, which allocate and read files themselves.
    armed.disarm();
    printer.configure = nullptr;
    EXPECT_THAT(temporary_.list(), testing::IsEmpty());
    return {printout.succeeded, events_, firstEvent_, port.data + filesTake()};
}

std::string testRig::filesTake() {
    std::string all;
    for (const std::string& name : output_.list()) {
        const std::vector<uint8_t> file = testReadFile(output_.path(name));
        // A BMP file states its own length in the four bytes from offset 2. The size test comes
        // first so that a shorter file is not read past its end.
        EXPECT_TRUE(file.size() > 6 && cmnByteView(file).u32le(2) == file.size()) << name << " is half written";
        all += name + testText(file);
        // Leaves the folder empty for the next job.
        std::filesystem::remove(output_.path(name));
    }
    return all;
}
