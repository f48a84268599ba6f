#pragma once

#include "common/cmnProgress.h"
#include "common/stream/cmnStreamMem.h"
#include "config/cfgBase.h"
#include "package/opc/opcPackage.h"
#include "package/opc/opcPartFactory.h"
#include "package/zip/opcArchiveZip.h"
#include "support/basic/testErrorLog.h"
#include "support/package/testPackage.h"

// An opcPackage with everything that it stands on, and an active error log. It has not been digested; content types
// are read when they are first asked for. A factory that is given must outlive it.
struct testOpenPackage {
    explicit testOpenPackage(const testPackage& content = testPackage(), opcPartFactory* factory = nullptr)
        : testOpenPackage(std::make_shared<cmnStreamMem>(content.bytes()), opcZipMode::Read, factory) {}
    testOpenPackage(cmnStreamRef stream, opcZipMode mode, opcPartFactory* factory = nullptr)
        : archive(std::move(stream), mode), cache(factory ? *factory : plainFactory) {}

    testErrorLog log;
    cfgBase settings;
    cmnProgress progress;
    xmlNamespaceTbl namespaces;
    opcPartFactory plainFactory;
    opcArchiveZip archive;
    opcPartCache cache;
    opcPackage package{archive, settings, cache, namespaces, log, progress};
};

// The whole of a part; throws if it is missing or damaged.
inline std::string testReadPart(opcArchive& archive, cmnStringView name, cmnStreamAccessFlags access = kOpcRead) {
    const cmnStreamRef stream = archive.partOpen(name, access);
    if (!stream) {
        throw cmnException("testReadPart", "No such part; uri: %ls", name);
    }
    const std::vector<uint8_t> bytes = cmnStreamDrain(*stream);
    return {bytes.begin(), bytes.end()};
}
