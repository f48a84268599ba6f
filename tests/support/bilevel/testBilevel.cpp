/*
 * Makes halftone screens, packs them into the bytes of a screen set, and decodes JBIG streams by
 * running an outside program on files in a temporary folder.
 */
#include "support/bilevel/testBilevel.h"

#include <cstdlib>
#include <sstream>

#include "support/basic/testFolders.h"

testScreen_t testOrderedDither(uint16_t channel) {
    testScreen_t screen{channel, 1, 8, 8, 1};
    for (unsigned y = 0; y < 8; ++y) {
        for (unsigned x = 0; x < 8; ++x) {
            unsigned rank = 0;
            for (unsigned bit = 0; bit < 3; ++bit) {
                // Interleaves the bits of x ^ y and y, lowest first, so neighbouring pixels get
                // ranks far apart. For x = 1, y = 0 the rank grows 2, 8, 32 and the threshold is
                // 130. Ranks run from 0 to 63, thresholds from 2 to 254.
                rank = rank << 2 | ((x ^ y) >> bit & 1) << 1 | (y >> bit & 1);
            }
            screen.thresholds.push_back(uint8_t(rank * 4 + 2));
        }
    }
    return screen;
}

std::vector<uint8_t> testScreenSet(const std::vector<testScreen_t>& screens) {
    std::vector<uint8_t> set = testBytes("tHsG");
    const auto put = [&](std::initializer_list<size_t> words) {
        for (const size_t word : words) {
            set.insert(set.end(), {uint8_t(word), uint8_t(word >> 8)});
        }
    };
    put({screens.size(), 0});
    // The data starts behind the 8 bytes of header and 12 bytes per screen: at 32 for two screens,
    // and 72 bytes further on for the second if the first has 64 thresholds.
    size_t offset = 8 + 12 * screens.size();
    for (const testScreen_t& screen : screens) {
        // put keeps the low 16 bits of a word, so the offset goes in as a low and a high half.
        put({screen.channel, screen.bits, offset, offset >> 16, 0, 0});
        offset += 8 + screen.thresholds.size();
    }
    for (const testScreen_t& screen : screens) {
        put({screen.width, screen.height, screen.thresholdsPerPixel, 0});
        set.insert(set.end(), screen.thresholds.begin(), screen.thresholds.end());
    }
    return set;
}

testBilevelImage_t testJbigDecode(const std::vector<uint8_t>& stream) {
    const testFolder folder;
    const std::string command = "jbgtopbm " + folder.write("in.jbg", testText(stream)) + " " + folder.path("out.pbm");
    if (std::system(command.c_str()) != 0) {
        throw std::runtime_error("failed: " + command);
    }
    const std::vector<uint8_t> file = testReadFile(folder.path("out.pbm"));
    testBilevelImage_t image;
    std::string magic;
    std::istringstream(testText(file)) >> magic >> image.width >> image.height;
    // Counts the pixels back from the end of the file, so the length of the text header does not
    // matter.
    image.bits.assign(file.end() - ptrdiff_t(image.stride() * image.height), file.end());
    return image;
}
