// What a ticket carries for the output module alone.
#pragma once

#include "printticket/ptElement.h"

// PJL, colour-correction commands or output-module data: a list of texts, which are not decoded here.
class ptCommandData final : public ptCopyable<ptCommandData> {
public:
    explicit ptCommandData(const ptSource_t& source);

    const std::vector<cmnString>& texts() const { return *texts_; }
    bool isBase64() const { return base64_; }
    std::optional<ptNode> toXml() const override;

private:
    std::shared_ptr<const std::vector<cmnString>> texts_;
    bool base64_ = false;
};

class ptJobEpdPrinterAddress final : public ptCopyable<ptJobEpdPrinterAddress> {
public:
    explicit ptJobEpdPrinterAddress(const ptSource_t& source)
        : ptCopyable(source.id), address_(ptRequired(source.node.value<cmnString>())) {}

    const cmnString& address() const { return address_; }
    std::optional<ptNode> toXml() const override { return ptNode(ptNodeType::Property, keyword(), address_); }

private:
    cmnString address_;
};
