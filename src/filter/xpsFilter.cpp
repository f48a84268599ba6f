#include "filter/xpsFilter.h"

#include "common/cmnErrorLog.h"
#include "common/cmnOwnership.h"
#include "common/stream/cmnFileStream.h"
#include "common/stream/cmnStreamBuffered.h"
#include "config/cfgLoad.h"
#include "filter/xpsFilterStreams.h"
#include "package/zip/opcArchiveZip.h"
#include "pipeline/xpsMessage.h"
#include "platform/drvEnvironment.h"

namespace {

using enum cmnErrorCategory;

constexpr const char* kInitialize = "xpsFilter::InitializeFilter";
constexpr const char* kStart = "xpsFilter::StartOperation";
constexpr const char* kCapture = "xpsFilter::sourceCapture";

std::atomic<uint32_t> gLiveFilters = 0;

// Runs the body of an entry with an error log of its own. An exception gives `failure`.
template <class Body>
palResult entry(const char* function, palResult failure, Body body) noexcept {
    cmnErrorLog log;
    log.activate();
    try {
        return body();
    } catch (const std::exception& exception) {
        cmnErrorLog::RecordCaught(Filter, function, exception);
        return failure;
    }
}

palResult refuse(const char* function, const char* format, palResult result) {
    cmnErrorLog::Record(Filter, cmnErrorCode::Failure, function, format, result);
    return result;
}

// A value of another type counts as empty.
template <class T>
T valueAs(const palVariant& value) {
    const T* held = std::get_if<T>(&value);
    return held ? *held : T{};
}

}  // namespace

xpsFilter::xpsFilter() : log_("C:\\Temp", "xps.txt") { ++gLiveFilters; }

xpsFilter::~xpsFilter() { --gLiveFilters; }

palResult xpsFilter::QueryInterface(const palGuid_t& id, void** object) {
    constexpr const char* kFunction = "xpsFilter::QueryInterface";
    if (!object) {
        return entry(kFunction, kPalBadPointer,
                     [] { return refuse(kFunction, "Invalid object/interface pointer", kPalBadPointer); });
    }
    if (id != IPrintPipelineFilter::kId && id != IUnknown::kId) {
        return kPalNoInterface;
    }
    *object = static_cast<IPrintPipelineFilter*>(this);
    AddRef();
    return kPalSuccess;
}

uint32_t xpsFilter::Release() {
    const uint32_t left = --references_;
    if (left == 0) {
        delete this;
    }
    return left;
}

palResult xpsFilter::InitializeFilter(IInterFilterCommunicator* negotiation, IPrintPipelinePropertyBag* bag,
                                      IPrintPipelineManagerControl* control) {
    if (!negotiation || !bag || !control) {
        return kPalBadPointer;
    }
    return entry(kInitialize, kPalOutOfMemory, [&] {
        palResult result = propertiesRead(*bag);
        if (palFailed(result)) {
            return result;
        }
        if (palFailed(result = reader_.receive([&](void** out) { return negotiation->RequestReader(out); }))) {
            return refuse(kInitialize, "Failed to acquire requested pipeline reader; hrs: %d", result);
        }
        if (palFailed(result = writer_.receive([&](void** out) { return negotiation->RequestWriter(out); }))) {
            return refuse(kInitialize, "Failed to acquire requested pipeline writer; hrs: %d", result);
        }
        bag_ = palComPtr(bag);
        control_ = palComPtr(control);
        return result;
    });
}

palResult xpsFilter::propertiesRead(IPrintPipelinePropertyBag& bag) {
    palVariant printer, report, jobId, token, printerName;
    const struct {
        const char16_t* name;
        palVariant& value;
        const char* failure;
    } properties[] = {
        {u"PrinterHandle", printer, "Failed to get printer handle from property bag; hrs: %d"},
        {u"ProgressReport", report, "Failed to get progress report handle from bag; hrs: %d"},
        {u"PrintJobId", jobId, "Failed to get job ID from bag; hrs: %d"},
        {u"UserSecurityToken", token, "Failed to get user's security token from bag; hrs: %d"},
        {u"PrinterName", printerName, "Failed to get printer name from bag; hrs: %d"},
    };
    for (const auto& property : properties) {
        if (const palResult result = bag.GetProperty(property.name, &property.value); palFailed(result)) {
            return refuse(kInitialize, property.failure, result);
        }
    }
    environment_.printer = static_cast<const palPrinter*>(valueAs<const void*>(printer));
    environment_.token = static_cast<const palToken*>(valueAs<const void*>(token));
    environment_.printerName = valueAs<cmnString>(printerName);
    jobId_ = valueAs<uint32_t>(jobId);
    if (const auto object = valueAs<palComPtr<IUnknown>>(report)) {
        progressReport_.receive(
            [&](void** out) { return object->QueryInterface(IPrintPipelineProgressReport::kId, out); });
    }
    return kPalSuccess;
}

palResult xpsFilter::ShutdownOperation() {
    progress_.cancel();
    idle_.waitFor(std::chrono::seconds(10));
    return kPalSuccess;
}

palResult xpsFilter::StartOperation() {
    if (!control_) {
        return kPalFail;
    }
    // Once the filter is idle, a shutdown on another thread may release it.
    const palComPtr control = control_;
    const palLog::Scope logScope(log_);
    idle_.reset();
    const palResult result = entry(kStart, kPalFail, [&] { return run() ? kPalSuccess : kPalFail; });
    writer_->Close();
    idle_.set();
    if (palFailed(result)) {
        control->RequestShutdown(result);
    }
    control->FilterFinished();
    return result;
}

// A job that was cancelled has not failed.
bool xpsFilter::run() {
    const std::unique_ptr<cfgBase> settings = cfgLoadForPrinter(environment_);
    xpsFilterReadStream spool(*reader_.get(), progress_);
    xpsFilterWriteStream printer(*writer_.get());
    sourceCapture(spool);

    cmnStreamBuffered input(cmnBorrow(spool), cmnStreamAccess::Read, settings->memInput());
    if (opcArchiveZip::isArchive(input)) {
        return print(input, printer, *settings) || progress_.cancelled() ||
               xpsMessage_t{kStart, Filter, cmnErrorCode::Failure, "Processing of XPS stream failed"}.record();
    }
    return printer.copyFrom(input, 0, settings->memOutput()) || progress_.cancelled() ||
           xpsMessage_t{kStart, Stream, cmnErrorCode::Io, "Failed to copy opaque stream"}.record();
}

bool xpsFilter::print(cmnStream& source, cmnStream& destination, cfgBase& settings) {
    cmnStreamBuffered output(cmnBorrow(destination), cmnStreamAccess::Write, settings.memOutput());
    const bool printed = XpsProcess(&source, &output, jobId_, &settings, &log_, &progress_);
    return output.close() && printed;
}

// The job goes on whether or not it could be captured.
void xpsFilter::sourceCapture(cmnStream& source) const {
    const cmnString pattern = drvPrinterStringGet(environment_.printer, u"DebugCapture").value_or(u"");
    if (pattern.empty()) {
        return;
    }
    const auto capture = [&] {
        const cmnString name = xpsCaptureName(pattern, jobId_);
        cmnFileStream file(name, cmnStreamAccess::Write, cmnFileDisposition::Create, 0, environment_.token);
        const xpsMessage_t failure{kCapture, Stream, cmnErrorCode::Io, "Failed to reposition source stream; err: %d"};
        if (!source.seekTo(0)) {
            return failure.record(source.error());
        }
        return (file.copyFrom(source) && file.close()) ||
               failure.reworded("Failed to copy source stream to destination; nm: %ls, err: %d")
                   .record(name, file.error());
    };
    xpsGuarded(kCapture, capture, Filter);
    source.seekTo(0);
}

cmnString xpsCaptureName(cmnStringView pattern, uint32_t jobId) {
    cmnString name(pattern);
    for (size_t start = name.find(u'%'); start != name.npos; start = name.find(u'%', start + 1)) {
        const size_t letter = name.find_first_not_of(u"0123456789l", start + 1);
        if (letter != name.npos && cmnStringView(u"diuxX").find(name[letter]) != name.npos) {
            const size_t length = letter + 1 - start;
            return name.replace(start, length, cmnFormatW(pattern.substr(start, length), jobId));
        }
    }
    return name;
}

palResult DllGetClassObject(const palGuid_t* classId, const palGuid_t* interfaceId, void** object) {
    constexpr const char* kFunction = "DllGetClassObject";
    return entry(kFunction, kPalOutOfMemory, [&] {
        if (!classId || *classId != kXpsFilterClassId) {
            return refuse(kFunction, "Asking for invalid class ID", kPalClassNotAvailable);
        }
        if (!object || !interfaceId) {
            return refuse(kFunction, "Invalid object pointer", kPalBadPointer);
        }
        auto* filter = new xpsFilter;
        const palResult result = filter->QueryInterface(*interfaceId, object);
        filter->Release();
        return result;
    });
}

palResult DllCanUnloadNow() { return gLiveFilters > 0 ? kPalSuccessFalse : kPalSuccess; }

palResult XpsPlatformSet(const palHost_t* host) {
    return entry("XpsPlatformSet", kPalOutOfMemory, [&] {
        palHostSet(host ? *host : palHost_t{});
        return kPalSuccess;
    });
}
