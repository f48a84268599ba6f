#include "color/core/icc/cmmTag.h"

#include "color/core/cmmArray.h"
#include "color/core/spaces/cmmKernels.h"

namespace {

template <class WriteBody>
cmmTag_t tagOf(cmmSignature_t type, WriteBody&& writeBody) {
    cmmBufferStream stream;
    stream.write<uint32_t>(type, 0);
    writeBody(stream);
    return stream.take();
}

void writeFixed(cmmStream& stream, std::span<const double> numbers) {
    for (const double number : numbers) {
        stream.write<int32_t>(cmmFloatToFixed(number));
    }
}

}  // namespace

unsigned cmmParaParameterCount(unsigned functionType) {
    constexpr unsigned kCounts[] = {1, 3, 4, 5, 7};
    cmmRequire(functionType < std::size(kCounts), cmmStatus_t::BadCurveType);
    return kCounts[functionType];
}

cmmTag_t cmmTagCurve(std::span<const uint16_t> entries) {
    return tagOf(cmnTag("curv"), [&](cmmStream& stream) {
        stream.write<uint32_t>(entries.size());
        stream.writeTyped(entries);
    });
}

cmmTag_t cmmTagParametric(unsigned functionType, std::span<const double> parameters) {
    cmmRequire(parameters.size() == cmmParaParameterCount(functionType), cmmStatus_t::BadArgument);
    return tagOf(cmnTag("para"), [&](cmmStream& stream) {
        stream.write<uint16_t>(functionType, 0);
        writeFixed(stream, parameters);
    });
}

cmmTag_t cmmTagXyz(const cmmVector3_t& xyz) {
    return tagOf(kCmmXyz, [&](cmmStream& stream) { writeFixed(stream, xyz); });
}

cmmTag_t cmmTagEncodedXyz(const float* xyz) {
    const auto [x, y, z] = cmmVector3(xyz);
    return cmmTagXyz({x / kCmmXyzOne, y / kCmmXyzOne, z / kCmmXyzOne});
}

cmmTag_t cmmTagDescription(std::string_view text) {
    constexpr size_t kUnicodeAndScriptCodeSize = 78;
    return tagOf(cmnTag("desc"), [&](cmmStream& stream) {
        stream.write<uint32_t>(text.size() + 1);
        stream.writeText(text);
        stream.writeZeros(1 + kUnicodeAndScriptCodeSize);
    });
}

cmmTag_t cmmTagText(std::string_view text) {
    return tagOf(cmnTag("text"), [&](cmmStream& stream) {
        stream.writeText(text);
        stream.writeZeros(1);
    });
}

cmmTag_t cmmTagWcs(std::span<const std::vector<uint8_t>, 5> documents) {
    return tagOf(cmnTag("MS10"), [&](cmmStream& stream) {
        size_t offset = kCmmTagHeaderSize + 8 * documents.size();
        for (const std::vector<uint8_t>& document : documents) {
            stream.write<uint32_t>(offset, document.size());
            offset += document.size();
        }
        for (const std::vector<uint8_t>& document : documents) {
            stream.writeBytes(document);
        }
    });
}

cmmTag_t cmmTagRaw(cmmSignature_t type, std::span<const uint8_t> bytes) {
    return tagOf(type, [&](cmmStream& stream) { stream.writeBytes(bytes); });
}

void cmmLutTagHeaderWrite(cmmStream& stream, cmmSignature_t type, unsigned inputs, unsigned outputs,
                          unsigned gridSize) {
    stream.write<uint32_t>(type, 0);
    stream.write<uint8_t>(inputs, outputs, gridSize, 0);
    writeFixed(stream, std::array<double, 9>{1, 0, 0, 0, 1, 0, 0, 0, 1});
}
