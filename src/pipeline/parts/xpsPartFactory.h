#pragma once

#include "package/opc/opcPartFactory.h"

class xamlFactory;

// Makes the parts of an XPS package. The XAML factory outlives it and every part that it has made.
class xpsPartFactory : public opcPartFactory {
public:
    explicit xpsPartFactory(xamlFactory& markup) : markup_(markup) {}

    // The factory of a package's part cache, which must be one of these.
    static xpsPartFactory& Of(const opcPackage& package);

    xamlFactory& markup() const { return markup_; }

    std::unique_ptr<opcPart> create(cmnStringView name, opcPartType_t type, opcPackage& package) override;
    std::unique_ptr<opcPart> create(cmnStringView name, cmnStreamRef stream, opcPartType_t type,
                                    opcPackage& package) override;
    std::unique_ptr<opcPart> createNew(opcPartType_t type, opcPackage& package) override;

private:
    xamlFactory& markup_;
};
