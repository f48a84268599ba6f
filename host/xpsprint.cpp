// Stands in for the spooler and the print pipeline: loads the filter library and prints one job through it.

#include <csignal>
#include <cstdio>
#include <filesystem>

#include "common/cmnFormat.h"
#include "common/cmnOwnership.h"
#include "common/stream/cmnStreamBuffered.h"
#include "config/cfgLoad.h"
#include "host/pipeline/hostPipeline.h"
#include "hostConsole.h"
#include "hostOptions.h"
#include "platform/palLibrary.h"

namespace {

namespace fs = std::filesystem;

enum ExitStatus { kPrinted = 0, kFailed = 1, kBadUsage = 2 };

constexpr const char* kDefaultFolder = "out";
constexpr const char* kDefaultPort = "printer.prn";

// A file of ours: beside the program in a build, in `installFolder` relative to it in an installation.
cmnString ownFile(const char* name, const char* installFolder) {
    const fs::path programFolder = palThisModuleFolder();
    const fs::path beside = programFolder / name;
    // The installed path is not tested. If the file is missing there too, whoever loads it reports
    // that path.
    return palToUtf16((fs::exists(beside) ? beside : programFolder / installFolder / name).string());
}

// Loads the filter library and gives it the platform record on construction, so that no other
// entry can be called through this class before that.
class FilterLibrary {
public:
    explicit FilterLibrary(const palHost_t& platform) {
        if (library_.load(ownFile("libxpsfilter.so", XPS_LIBRARY_FROM_PROGRAM)) != kPalOk) {
            throw std::runtime_error(library_.errorText());
        }
        entry<decltype(XpsPlatformSet)>("XpsPlatformSet")(&platform);
    }

    template <class Function>
    Function* entry(const char* name) const {
        // The type comes from the entry's own declaration, so a call is checked against the
        // signature in the headers. A missing entry throws, and the result is never null.
        Function* function = library_.entry<Function>(name);
        return function ? function : throw std::runtime_error(cmnFormat("libxpsfilter.so has no entry %s", name));
    }

private:
    palLibrary library_;
};

// Takes one job from the options to the exit status. Construction opens the job and throws if it
// cannot be read. print() then prepares the output, loads the library, sends the job through the
// filter or through XpsProcess, and derives the status from the errors that the console has
// counted.
class Host {
public:
    Host(hostOptions options, hostConsole& console)
        : options_(std::move(options)), console_(console), spool_(options_.job, progress_), port_(portPath()) {
        if (!options_.printer.data.find(u"cfgConfig")) {
            options_.printer.data.setString(u"cfgConfig", ownFile("CFG.XML", XPS_DATA_FROM_PROGRAM));
        }
    }

    ExitStatus print() {
        outputPrepare();
        // Kept in a local variable because the platform record holds a bare pointer to its
        // characters.
        const std::string folder = outputFolder();
        const palHost_t platform{
            .tempFolder = folder.c_str(), .listener = hostConsole::OnEvent, .listenerContext = &console_};
        palHostSet(platform);
        const FilterLibrary library(platform);

        const bool printed = options_.bypassesFilter() ? process(library) : runFilter(library);
        // Closed before the status is worked out, since a write error may show up only now and has
        // to count.
        if (!port_.close() || port_.failed()) {
            console_.error(port_.failure());
        }
        // Cancelling comes first, as it usually makes printing fail as well. The general message
        // is only for a failure that nobody has reported, so that the user is never left without a
        // line.
        if (progress_.cancelled()) {
            console_.error("cancelled");
        } else if (!printed && console_.errors() == 0) {
            console_.error("the job failed");
        }
        if (printed && !progress_.cancelled() && port_.path() != "-") {
            // Without a module the result is normally the folder of pages; a position above 0
            // shows that data went to the port instead.
            console_.remark("Output is in " + (options_.hasModule() || port_.tell() > 0 ? port_.path() : folder));
        }
        return console_.errors() == 0 ? kPrinted : kFailed;
    }

private:
    bool hasOwnPort() const { return options_.hasModule() && !options_.output.empty(); }
    std::string outputFolder() const {
        return options_.hasModule() || options_.output.empty() ? kDefaultFolder : options_.output;
    }
    // Even without a module there can be printer data: a job that is not XPS is copied through.
    std::string portPath() const {
        // With a module, "-o a.prn" gives a.prn, and no -o gives out/printer.prn. Without a
        // module, "-o pics" gives pics/printer.prn.
        return hasOwnPort() ? options_.output : (fs::path(outputFolder()) / kDefaultPort).string();
    }

    void outputPrepare() {
        std::error_code error;
        // create_directories() also returns false for a folder that already exists, so only the
        // error code decides.
        if (!hasOwnPort() && (fs::create_directories(outputFolder(), error), error)) {
            throw hostUsageError(outputFolder() + ": " + error.message());
        }
        // Has to come before the port is opened, which would empty the job. Files are compared,
        // not names, so a link to the job is noticed too.
        if (fs::equivalent(options_.job, port_.path(), error)) {
            throw hostUsageError(port_.path() + ": the output would overwrite the job");
        }
        // Opened early so that an unusable path is refused before the job runs. Without a module
        // the file waits for its first byte, and no empty one is left behind.
        if (options_.hasModule() && !port_.open()) {
            throw hostUsageError(port_.failure());
        }
    }

    hostJob_t job() { return {spool_, port_, &options_.printer, &options_.user}; }

    bool runFilter(const FilterLibrary& library) {
        // The order of these locals matters, as they go in reverse. The watcher joins its thread
        // first, so its callback cannot meet a released filter; the filter goes next, while the
        // pipeline objects it refers to still exist.
        hostPipeline pipeline(job());
        palComPtr<IPrintPipelineFilter> filter;
        const auto create = library.entry<decltype(DllGetClassObject)>("DllGetClassObject");
        filter.receive([&](void** object) { return create(&kXpsFilterClassId, &IPrintPipelineFilter::kId, object); });
        if (!filter || palFailed(pipeline.initialize(*filter.get()))) {
            return false;
        }
        const hostWatcher watcher(console_, spool_, [&] {
            // Runs on the watcher's thread while StartOperation() is busy on this one. The flag
            // ends a wait for spool data, and the filter is then told to shut down.
            progress_.cancel();
            filter->ShutdownOperation();
        });
        return !palFailed(filter->StartOperation());
    }

    bool process(const FilterLibrary& library) {
        const hostJob_t facts = job();
        cfgEnvironment_t environment{facts.printerName, facts.printer, facts.user};
        environment.caller.flags.set(cfgCallerFlag::IgnorePartTickets, options_.ignoreTickets);
        // Without --ticket this is null and not an empty text. Otherwise it points into options_,
        // which outlives the call.
        environment.caller.overrideTicket = options_.ticket.empty() ? nullptr : options_.ticket.c_str();
        const std::unique_ptr<cfgBase> settings = cfgLoadForPrinter(std::move(environment));

        // The buffers only borrow the streams; the port remains Host's to close.
        cmnStreamBuffered input(cmnBorrow(spool_), cmnStreamAccess::Read, settings->memInput());
        cmnStreamBuffered output(cmnBorrow(port_), cmnStreamAccess::Write, settings->memOutput());
        // Declared after the buffers and the settings, so its thread is joined before they go.
        // Cancelling needs just the flag here, because XpsProcess is given progress_ itself.
        const hostWatcher watcher(console_, spool_, [&] { progress_.cancel(); });
        const bool printed = library.entry<decltype(XpsProcess)>("XpsProcess")(&input, &output, facts.id,
                                                                               settings.get(), nullptr, &progress_);
        // close() stands first so that it runs after a failed job too. If it fails, a printed job
        // counts as failed.
        return output.close() && printed;
    }

    // The order of declaration is the order of construction: the spool needs options_ and
    // progress_, and the port's path is worked out from options_.
    hostOptions options_;
    hostConsole& console_;
    cmnProgress progress_;
    hostSpool spool_;
    hostPort port_;
};

}  // namespace

int main(int argc, char** argv) {
    // A reader that has gone is a failed write like any other.
    std::signal(SIGPIPE, SIG_IGN);
    // Made outside the try block so that the handlers can still report through it.
    hostConsole console;
    try {
        hostOptions options = hostOptions::Parse({argv + 1, argv + argc});
        if (options.action == hostOptions::Action::Print) {
            return Host(std::move(options), console).print();
        }
        std::fputs(options.action == hostOptions::Action::Help ? hostOptions::kUsage : "xpsprint " XPS_VERSION "\n",
                   stdout);
        return kPrinted;
    } catch (const hostUsageError& error) {
        // This handler must precede the one for std::exception, a base of hostUsageError, or bad
        // usage would end with status 1 instead of 2.
        console.error(error.what());
        return kBadUsage;
    } catch (const std::exception& error) {
        console.error(error.what());
        return kFailed;
    }
}
