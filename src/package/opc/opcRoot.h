#pragma once

#include "package/opc/opcPart.h"

// The package relationships. Related entry 0 is the start part (the document sequence), which the root owns;
// entry 1 is the discard control, if there is one and the settings say to obey it.
class opcRoot : public opcPart {
public:
    explicit opcRoot(opcPackage& package);
    ~opcRoot() override;

    opcPart* startPart() const { return startPart_.get(); }
    void startPartSet(std::unique_ptr<opcPart> part);
    opcPart* discardControl() const { return relatedSecond(); }

    // Reads no further than the piece that names the start part.
    bool digest() override;
    bool write(opcPackage& target) override { return relationsWrite(target); }

private:
    std::unique_ptr<opcPart> startPart_;
};
