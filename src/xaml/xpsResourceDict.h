#pragma once

#include "package/opc/opcPartManaged.h"
#include "xaml/xamlResourceDictionary.h"

// The part of a remote ResourceDictionary. Its related parts are the images, fonts and profiles that its markup names;
// the references and uses that pages count on it are passed on to them.
class xpsResourceDict final : public opcPartManaged {
public:
    // A part of the package's archive, and a new, empty one that is to be written.
    xpsResourceDict(cmnStringView name, opcPackage& package);
    explicit xpsResourceDict(opcPackage& package);
    ~xpsResourceDict() override;

    // Null until the part has been digested.
    xamlResourceDictionary* dictionary() const { return dictionary_.get(); }

    bool digest() override;
    bool write(opcPackage& target) override;
    cmnString nameMake(uint32_t number) const override;

    uint32_t addRef(uint32_t count = 1) override;
    uint32_t release(uint32_t count = 1) override;
    void seqReset(bool deep = false) override;
    uint32_t seqNext(bool deep = false) override;
    bool relatedAdd(opcPart& part) override;
    void relatedRelease() override;

private:
    xamlRef<xamlResourceDictionary> dictionary_;
};
