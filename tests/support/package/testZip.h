#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// How a member is stored.
struct testZipForm {
    bool deflate = true;
    bool descriptor = false;  // the CRC and the sizes follow the data
    bool zip64 = false;       // sizes and offset in Zip64 fields, and Zip64 end records
};

// Builds ZIP archives in memory. It shares no code with the filter's own writer.
class testZip {
public:
    // A leading "/" of the name is dropped.
    testZip& add(std::string_view name, std::string_view data, testZipForm form = {});
    std::vector<uint8_t> bytes(std::string_view comment = {}) const;

private:
    std::string locals_, directory_;
    uint64_t count_ = 0;
    bool zip64_ = false;
};
