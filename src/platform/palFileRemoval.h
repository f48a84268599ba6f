#pragma once

#include <memory>
#include <string_view>

class palFilePlace;
struct palToken;

// Deletes a file on destruction, also after memory has run out: whatever that needs is allocated on construction.
// Make it before the file, and arm it once the file is there.
class palFileRemoval {
public:
    // With that user's rights, if one is given.
    explicit palFileRemoval(std::u16string_view name, const palToken* user = nullptr);
    ~palFileRemoval();

    void arm() { armed_ = true; }
    void dismiss() { armed_ = false; }

private:
    std::unique_ptr<const palFilePlace> place_;
    bool armed_ = false;
};
