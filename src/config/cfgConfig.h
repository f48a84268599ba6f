#pragma once

#include "config/cfgBase.h"
#include "config/cfgKeys.h"

// Settings from the native file, CFG.XML. An element counts by its local name, wherever it stands.
class cfgConfig final : public cfgBase, private xmlConsumer {
public:
    cfgConfig(const std::optional<cmnString>& path, cfgEnvironment_t environment);

private:
    xmlResult beginElement(const xmlName_t& name, xmlNamespaceList, const xmlAttributes& attributes,
                           xmlReader&) override;
    cfgBorder_t _border(cmnPoint_t paper, cfgOrientation orientation) const override;

    bool _element(cmnStringView element, const xmlAttributes& attributes);
    void infoLoad();

    cfgSchemeChoice schemes_;
};
