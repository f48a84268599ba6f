/*
 * Picks the reader of a settings file by its content: a first parse stops at the root element, and
 * its answer decides which cfgBase subclass is built on the path. Without a path there is nothing
 * to sniff, and cfgConfig is built.
 */
#include "config/cfgLoad.h"

#include "config/cfgConfig.h"
#include "config/cfgUPDF2.h"
#include "platform/drvEnvironment.h"

namespace {

// Tells the two kinds of file apart, by the first namespace that the root declares.
class cfgSniffer final : private xmlConsumer {
public:
    explicit cfgSniffer(cmnStringView path) { cfgFileParse(path, *this, false, "cfgSniffer::cfgSniffer"); }

    bool isUpd() const { return isUpd_; }

private:
    xmlResult beginElement(const xmlName_t&, xmlNamespaceList declared, const xmlAttributes&, xmlReader&) override {
        // The list may be empty and its first entry null, hence both tests before uri is read.
        isUpd_ = !declared.empty() && declared[0] && declared[0]->uri == u"http://www.pwg.org/schemas/upd/2.0/";
        return xmlResult::Stop;
    }

    bool isUpd_ = false;
};

}  // namespace

std::unique_ptr<cfgBase> cfgLoad(const std::optional<cmnString>& path, cfgEnvironment_t environment) {
    if (path && cfgSniffer(*path).isUpd()) {
        return std::make_unique<cfgUPDF2>(*path, std::move(environment));
    }
    return std::make_unique<cfgConfig>(path, std::move(environment));
}

std::unique_ptr<cfgBase> cfgLoadForPrinter(cfgEnvironment_t environment) {
    // Must run before the move below, which gives environment's contents away.
    const auto path = drvFileLocate(environment.printer, environment.token, u"cfgConfig", u"CFG.XML");
    return cfgLoad(path, std::move(environment));
}
