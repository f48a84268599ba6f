// The print filter pipeline as a filter sees it, and the entries through which a host reaches this filter.
#pragma once

#include "platform/palCom.h"
#include "platform/palFile.h"
#include "platform/palHost.h"

// The spool data. It can seek only within what has been read.
struct IPrintReadStream : IUnknown {
    static constexpr palGuid_t kId{0xF9AC37C1, 0x2C4F, 0x4002, {0xAB, 0x2F, 0x1E, 0x4B, 0x61, 0xA9, 0xD2, 0x3A}};

    virtual palResult Seek(int64_t offset, palSeekOrigin origin, uint64_t* position) = 0;
    // Waits until there are some bytes, or the spool has ended.
    virtual palResult ReadBytes(void* buffer, uint32_t length, uint32_t* got, bool* endOfFile) = 0;
};

// The printer data.
struct IPrintWriteStream : IUnknown {
    static constexpr palGuid_t kId{0x221034CA, 0x184F, 0x457E, {0x9C, 0xE2, 0xA4, 0x80, 0xF1, 0x26, 0x37, 0xC3}};

    virtual palResult WriteBytes(const void* buffer, uint32_t length, uint32_t* written) = 0;
    virtual void Close() = 0;
};

struct IInterFilterCommunicator : IUnknown {
    static constexpr palGuid_t kId{0x8CD9AFEC, 0xF04E, 0x45B0, {0xA3, 0x4F, 0x4F, 0xCB, 0xD2, 0x85, 0x89, 0x29}};

    // An IPrintReadStream and an IPrintWriteStream.
    virtual palResult RequestReader(void** reader) = 0;
    virtual palResult RequestWriter(void** writer) = 0;
};

// Holds "PrinterHandle" (a palPrinter), "ProgressReport", "PrintJobId", "UserSecurityToken" (a palToken) and
// "PrinterName".
struct IPrintPipelinePropertyBag : IUnknown {
    static constexpr palGuid_t kId{0x064126A9, 0x8F91, 0x4131, {0x91, 0xB2, 0x04, 0x57, 0xC7, 0x14, 0x06, 0xED}};

    virtual palResult GetProperty(const char16_t* name, palVariant* value) = 0;
};

// The filter holds it for the length of the job, but has nothing to report.
struct IPrintPipelineProgressReport : IUnknown {
    static constexpr palGuid_t kId{0xE831A72A, 0x86A0, 0x4DA8, {0xAF, 0xA1, 0x7F, 0x83, 0x2D, 0x16, 0xC5, 0xC0}};
};

struct IPrintPipelineManagerControl : IUnknown {
    static constexpr palGuid_t kId{0x0F238D0B, 0xE2D5, 0x4097, {0xBB, 0x4F, 0x5F, 0x41, 0xD7, 0xF6, 0xF3, 0xE7}};

    virtual palResult RequestShutdown(palResult reason) = 0;
    virtual palResult FilterFinished() = 0;
};

struct IPrintPipelineFilter : IUnknown {
    static constexpr palGuid_t kId{0x3DDEF938, 0x9847, 0x4289, {0xA3, 0x16, 0x99, 0xE6, 0xEB, 0x61, 0xD8, 0x3C}};

    virtual palResult InitializeFilter(IInterFilterCommunicator* negotiation, IPrintPipelinePropertyBag* bag,
                                       IPrintPipelineManagerControl* control) = 0;
    // May come from any thread at any time.
    virtual palResult ShutdownOperation() = 0;
    // Runs the job.
    virtual palResult StartOperation() = 0;
};

inline constexpr palGuid_t kXpsFilterClassId{
    0x2146325E, 0xA77A, 0x4577, {0x93, 0x09, 0x7C, 0x44, 0x77, 0xC3, 0x1D, 0x46}};

class cfgBase;
class cmnProgress;
class cmnStream;
class palLog;

#pragma GCC visibility push(default)
extern "C" {

// Hands out a new filter itself; there is no class factory.
palResult DllGetClassObject(const palGuid_t* classId, const palGuid_t* interfaceId, void** object);
// kPalSuccessFalse while a filter exists.
palResult DllCanUnloadNow();

// Prints the XPS package in `source`; the output module's data goes to `destination`. Only `log` may be null.
// True when the job, or else its error page, was printed.
bool XpsProcess(cmnStream* source, cmnStream* destination, uint32_t jobId, cfgBase* settings, palLog* log,
                cmnProgress* progress);

// Gives the library its folders, machine registry and listener, for all jobs from now on. The printer and the
// user's registry come with each job. Null restores the defaults.
palResult XpsPlatformSet(const palHost_t* host);
}
#pragma GCC visibility pop
