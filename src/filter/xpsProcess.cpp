// One job, from a pair of streams to the output module.

#include "common/cmnErrorWatch.h"
#include "common/cmnOwnership.h"
#include "common/cmnProgress.h"
#include "common/stream/cmnStreamMem.h"
#include "config/cfgBase.h"
#include "font/gphFontRipGdi.h"
#include "font/gphFontRipTovl.h"
#include "font/gphTextService.h"
#include "output/cimConsumer.h"
#include "output/cimOutBand.h"
#include "output/cimOutBmp.h"
#include "output/cimPartFactory.h"
#include "package/zip/opcArchiveZip.h"
#include "pipeline/xpsErrorLog.h"
#include "pipeline/xpsMessage.h"
#include "pipeline/xpsPackage.h"
#include "platform/drvEnvironment.h"
#include "platform/palLog.h"
#include "platform/palPipeline.h"

namespace {

constexpr const char* kStreamProcess = "StreamProcess";

std::optional<cmnString> modulePathOf(const cfgBase& settings) {
    if (const char16_t* path = settings.callerInfo().outputModule) {
        return path;
    }
    return drvFileLocate(settings.printerHandle(), settings.userToken(), u"Ocm", u"O.DLL");
}

// What a job's own run and that of its error page share.
class Job {
public:
    Job(uint32_t id, cmnStream& destination, cfgBase& settings, cmnErrorLog& log, cmnProgress& progress)
        : id_(id),
          destination_(destination),
          settings_(settings),
          log_(log),
          progress_(progress),
          modulePath_(modulePathOf(settings)),
          memory_(settings.memPool()) {}

    bool print(cmnStream& source) {
        const bool printed = StreamProcess(source, Run::Job);
        if (progress_.cancelled()) {
            return printed;
        }
        if (!printed && log_.events().empty()) {
            cmnErrorLog::Record(cmnErrorCategory::Filter, cmnErrorCode::Invalid, kStreamProcess,
                                "Source package could not be processed");
        }
        if (!settings_.errorPages() || log_.events().empty()) {
            return printed;
        }
        cmnStreamResource errorPage(kPalThisModule, u"errorPage_enus.xps", u"ErrorPages");
        return StreamProcess(errorPage, Run::ErrorPage) || printed;
    }

private:
    enum class Run { Job, ErrorPage };

    std::unique_ptr<gphOut> outputCreate() {
        if (!modulePath_) {
            return std::make_unique<cimOutBmp>(settings_, bandFiles_);
        }
        if (settings_.asyncBanding() && palProcessorCount() > 1) {
            return std::make_unique<cimOutAsyncBand>(memory_, *modulePath_, destination_, settings_, progress_);
        }
        return std::make_unique<cimOutSyncBand>(memory_, *modulePath_, destination_, settings_, progress_);
    }

    std::unique_ptr<gphFontRip> fontRipCreate(const gphOut& output) {
        if (settings_.rasterizer() == cfgRasterizer::Gdi) {
            return std::make_unique<gphFontRipGdi>(memory_, settings_, std::make_unique<gphTextService>());
        }
        return std::make_unique<gphFontRipTovl>(memory_, settings_, output);
    }

    bool StreamProcess(cmnStream& source, Run run) noexcept {
        const auto process = [&] {
            // Each of these is known to the ones below it, and so must outlive them.
            const std::unique_ptr<gphOut> output = outputCreate();
            const std::unique_ptr<gphFontRip> fontRip = fontRipCreate(*output);
            cimConsumer consumer(*output, id_, settings_, memory_, progress_);
            cimPartFactory factory(memory_, consumer.colorMgr(), *fontRip);
            opcArchiveZip archive(cmnBorrow(source), opcZipMode::Read, settings_);
            opcPartCache cache(factory);
            xpsPackage package(archive, settings_, cache, namespaces_, log_, progress_);

            if (run == Run::ErrorPage) {
                xpsErrorLog::attach(log_, package);
            }
            return package.process(consumer) && (run == Run::ErrorPage || isIntact(archive));
        };
        return xpsGuarded(kStreamProcess, process, cmnErrorCategory::Filter);
    }

    // The pages have been printed by now, so a mismatch that has been described does not fail the job.
    bool isIntact(opcArchive& archive) const {
        return !settings_.checkZipIntegrity() || archive.checkIntegrity() || !log_.events().empty() ||
               xpsMessage_t{kStreamProcess, cmnErrorCategory::Content, cmnErrorCode::Invalid,
                            "Corrupt archive data encountered"}
                   .record();
    }

    const uint32_t id_;
    cmnStream& destination_;
    cfgBase& settings_;
    cmnErrorLog& log_;
    cmnProgress& progress_;
    const std::optional<cmnString> modulePath_;
    xmlNamespaceTbl namespaces_;
    gphMemMgr memory_;
    uint32_t bandFiles_ = 0;
};

}  // namespace

bool XpsProcess(cmnStream* source, cmnStream* destination, uint32_t jobId, cfgBase* settings, palLog* log,
                cmnProgress* progress) {
    if (!source || !destination || !settings || !progress) {
        return false;
    }
    settings->backendKindSet(cfgBackendKind::Image);
    cmnErrorLog errors(log);
    errors.activate();
    const cmnErrorMute mute(*progress);
    const auto print = [&] {
        std::optional<palLog> ownLog;
        const palLog::Scope logScope(log ? *log : ownLog.emplace(nullptr, "xps.txt"));
        return Job(jobId, *destination, *settings, errors, *progress).print(*source);
    };
    return xpsGuarded("XpsProcess", print, cmnErrorCategory::Filter);
}
