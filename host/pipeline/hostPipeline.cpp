/*
 * Carries out the calls that a filter makes on its pipeline. Reads, seeks and writes go straight
 * to the job's spool and port, whose failures become kPalFail. The property bag answers from the
 * job record, and the control merely notes what it is told, for the host to ask about later.
 */
#include "host/pipeline/hostPipeline.h"

// The sum is 0 once all references are back. The counts are unsigned, so a single Release() too
// many shows as 4294967295.
uint32_t hostPipeline::references() const {
    return reader_.references() + writer_.references() + streams_.references() + bag_.references() +
           control_.references() + report_.references();
}

palResult hostPipeline::Reader::Seek(int64_t offset, palSeekOrigin origin, uint64_t* position) {
    // The position is reported after a failed seek as well, as the place where the spool then
    // stands.
    const int64_t answer = spool.seek(offset, origin);
    *position = spool.tell();
    return answer < 0 ? kPalFail : kPalSuccess;
}

palResult hostPipeline::Reader::ReadBytes(void* buffer, uint32_t length, uint32_t* got, bool* endOfFile) {
    size_t count = 0;
    // A failed read without data sets the end flag too, so a caller must look at the result first.
    const bool ok = spool.read(buffer, length, count);
    *got = uint32_t(count);
    *endOfFile = count == 0 && length > 0;
    return ok ? kPalSuccess : kPalFail;
}

palResult hostPipeline::Writer::WriteBytes(const void* buffer, uint32_t length, uint32_t* written) {
    size_t count = 0;
    const bool ok = port.write(buffer, length, count);
    *written = uint32_t(count);
    return ok ? kPalSuccess : kPalFail;
}

palResult hostPipeline::Bag::GetProperty(const char16_t* name, palVariant* value) {
    const hostJob_t& job = pipeline.job_;
    const cmnStringView wanted = name;
    if (wanted == u"PrinterHandle") {
        // A null printer or user still counts as found: the answer is success with a null pointer.
        value->emplace<const void*>(job.printer);
    } else if (wanted == u"UserSecurityToken") {
        value->emplace<const void*>(job.user);
    } else if (wanted == u"ProgressReport") {
        value->emplace<palComPtr<IUnknown>>(&pipeline.report_);
    } else if (wanted == u"PrintJobId") {
        *value = job.id;
    } else if (wanted == u"PrinterName") {
        *value = job.printerName;
    } else {
        return kPalFail;
    }
    return kPalSuccess;
}

palResult hostPipeline::Control::RequestShutdown(palResult why) {
    reason = why;
    return kPalSuccess;
}

palResult hostPipeline::Control::FilterFinished() {
    finished = true;
    return kPalSuccess;
}
