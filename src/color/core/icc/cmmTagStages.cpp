#include "color/core/icc/cmmTagStages.h"

#include "color/core/spaces/cmmSpace.h"
#include "color/core/stages/cmmClut.h"
#include "color/core/stages/cmmMatrix.h"

namespace {

constexpr double kFixedOne = 65536;

cmmTag_t requiredTag(const cmmProfile& profile, cmmSignature_t signature) {
    cmmTag_t bytes = profile.tagData(signature);
    cmmRequire(!bytes.empty(), cmmStatus_t::MissingTag);
    return bytes;
}

template <class Sample>
std::vector<float> readLevels(cmmStream& stream, uint64_t count) {
    const std::vector<Sample> samples = stream.readVector<Sample>(count);
    std::vector<float> levels(count);
    cmmArrayConvert<const Sample, float>({1, count, samples.data()}, {1, count, levels.data()});
    return levels;
}

cmmVector3_t readFixedVector(cmmStream& stream) {
    cmmVector3_t vector;
    for (double& value : vector) {
        value = stream.read<int32_t>() / kFixedOne;
    }
    return vector;
}

cmmMatrix3_t readFixedMatrix(cmmStream& stream) {
    return {readFixedVector(stream), readFixedVector(stream), readFixedVector(stream)};
}

cmmVector3_t readXyzTag(const cmmProfile& profile, cmmSignature_t signature) {
    const cmmTag_t bytes = requiredTag(profile, signature);
    cmmMemStream stream(bytes);
    stream.skip(kCmmTagHeaderSize);
    return readFixedVector(stream);
}

cmmXyz_t readPointTag(const cmmProfile& profile, cmmSignature_t signature) {
    const cmmVector3_t xyz = readXyzTag(profile, signature);
    cmmXyz_t point;
    cmmStore({xyz[0] * kCmmXyzOne, xyz[1] * kCmmXyzOne, xyz[2] * kCmmXyzOne}, point.data());
    return point;
}

// The rows of a Gamma curve: the general form, of which ICC's types 1 and 2 leave out some parameters.
std::vector<float> readParameters(cmmStream& stream) {
    const unsigned functionType = stream.read<uint16_t>();
    stream.skip(2);
    std::vector<float> p(cmmParaParameterCount(functionType));
    for (float& parameter : p) {
        parameter = cmmSampleToFloat(stream.read<int32_t>(), 16);
    }
    if (functionType == 1) {
        p.push_back(0);
    } else if (functionType == 2) {
        p = {p[0], p[1], p[2], 0, p[1] != 0 ? -255 * p[2] / p[1] : 0, p[3], p[3]};
    }
    return p;
}

cmmFunctorPtr sideBySide(std::vector<cmmCurve> curves) {
    if (curves.size() == 1) {
        return std::move(curves.front());
    }
    cmmSequence set(cmmSequence::Mode::SideBySide);
    for (cmmCurve& curve : curves) {
        set.append(std::move(curve));
    }
    return set;
}

// Reads the elements of one LUT tag into a chain, and checks that each takes what the one before it gives.
class LutReader {
public:
    explicit LutReader(const cmmTag_t& bytes) : stream_(bytes) {
        constexpr cmmSignature_t kTypes[] = {cmnTag("mft1"), cmnTag("mft2"), cmnTag("mAB "), cmnTag("mBA ")};
        type_ = stream_.read<uint32_t>();
        cmmRequire(std::ranges::count(kTypes, type_) > 0, cmmStatus_t::BadLutType);
        stream_.seek(kCmmTagHeaderSize);
        inputs_ = width_ = stream_.read<uint8_t>();
        outputs_ = stream_.read<uint8_t>();
    }

    cmmSequence read(const cmmIccHeader_t& header, cmmDirection_t direction) {
        const bool forward = direction == cmmDirection_t::Forward;
        cmmRequire(fits(inputs_, forward ? header.colorSpace : header.pcs) &&
                       fits(outputs_, forward ? header.pcs : header.colorSpace),
                   cmmStatus_t::SpaceMismatch);
        chain_.setPorts(inputs_, outputs_);
        if (type_ == cmnTag("mft1")) {
            readTables<uint8_t>();
        } else if (type_ == cmnTag("mft2")) {
            // In 16-bit Lab of this type, 0xFF00 is the top of the range.
            if (header.pcs == kCmmLab && !forward) {
                addScaling(65280.0f / 65535.0f);
            }
            readTables<uint16_t>();
            if (header.pcs == kCmmLab && forward) {
                addScaling(65535.0f / 65280.0f);
            }
        } else {
            readElements();
        }
        cmmRequire(width_ == outputs_, cmmStatus_t::SpaceMismatch);
        return std::move(chain_);
    }

private:
    enum Element : unsigned { kBCurves, kMatrix, kMCurves, kClut, kACurves, kElementCount };

    static bool fits(unsigned channels, cmmSignature_t space) {
        const bool known = cmmSpaceTest(space) || cmmExportSpaceChannels(space) != 0;
        return known ? channels == cmmSpaceChannels(space) : channels > 0;
    }

    void add(cmmFunctorPtr stage) {
        cmmRequire(stage->inputs() == width_, cmmStatus_t::SpaceMismatch);
        width_ = stage->outputs();
        chain_.append(std::move(stage));
    }

    void addScaling(float factor) {
        add(cmmCallbackFunctorCreate(width_, width_, [factor, channels = width_](const float* in, float* out) {
            for (unsigned c = 0; c < channels; ++c) {
                out[c] = cmmClampLevel(in[c]) * factor;
            }
        }));
    }

    template <class Sample>
    void readTables() {
        const unsigned gridSize = stream_.read<uint8_t>();
        stream_.skip(1);
        const cmmMatrix3_t matrix = readFixedMatrix(stream_);
        if (inputs_ == 3 && matrix != cmmMatrix3_t{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}}) {
            add(cmmMatrix(matrix));
        }
        const unsigned inputEntries = sizeof(Sample) == 1 ? 256 : stream_.read<uint16_t>();
        const unsigned outputEntries = sizeof(Sample) == 1 ? 256 : stream_.read<uint16_t>();
        readCurveTables<Sample>(inputEntries);
        if (gridSize > 0) {
            readGrid<Sample>(std::vector<unsigned>(inputs_, gridSize));
        } else if (inputs_ != outputs_) {
            add(cmmPassFunctor(inputs_, outputs_));
        }
        readCurveTables<Sample>(outputEntries);
    }

    template <class Sample>
    void readCurveTables(unsigned entries) {
        const std::vector<float> levels = readLevels<Sample>(stream_, uint64_t{width_} * entries);
        cmmCurve curve(width_, entries, cmmCurveKind_t::Linear);
        bool identity = true;
        for (size_t i = 0; i < levels.size(); ++i) {
            float& entry = curve.at(i % entries, 0, static_cast<unsigned>(i / entries));
            identity = identity && sizeof(Sample) == 1 && entry == levels[i];
            entry = levels[i];
        }
        if (!identity) {
            add(std::move(curve));
        }
    }

    template <class Sample>
    void readGrid(std::span<const unsigned> gridSizes) {
        uint64_t samples = outputs_;
        for (const unsigned size : gridSizes) {
            samples *= size;
            cmmRequire(samples > 0 && samples <= UINT32_MAX, cmmStatus_t::BadLutType);
        }
        add(cmmClut(gridSizes, outputs_, readLevels<Sample>(stream_, samples)));
    }

    void readElements() {
        stream_.skip(2);
        const std::vector<uint32_t> offsets = stream_.readVector<uint32_t>(kElementCount);
        for (unsigned i = 0; i < kElementCount; ++i) {
            // The offsets are stored in the order in which colours flow through an "mBA ".
            const unsigned element = type_ == cmnTag("mBA ") ? i : kElementCount - 1 - i;
            if (offsets[element] == 0) {
                continue;
            }
            stream_.seek(offsets[element]);
            if (element == kMatrix) {
                const cmmMatrix3_t matrix = readFixedMatrix(stream_);
                add(cmmMatrix(matrix, readFixedVector(stream_)));
            } else if (element == kClut) {
                readClutElement();
            } else {
                readCurveElements();
            }
        }
    }

    void readClutElement() {
        std::array<uint8_t, 16> sizes;
        stream_.readBytes(sizes);
        cmmRequire(inputs_ <= sizes.size(), cmmStatus_t::BadLutType);
        const std::vector<unsigned> gridSizes(sizes.begin(), sizes.begin() + inputs_);
        const unsigned precision = stream_.read<uint8_t>();
        stream_.skip(3);
        precision == 2 ? readGrid<uint16_t>(gridSizes) : readGrid<uint8_t>(gridSizes);
    }

    void readCurveElements() {
        std::vector<cmmCurve> curves;
        for (unsigned c = 0; c < width_; ++c) {
            curves.push_back(cmmCurveTagRead(stream_, cmmDirection_t::Forward));
            stream_.skip(static_cast<int64_t>(-stream_.tell() % 4));
        }
        if (std::ranges::any_of(curves, [](const cmmCurve& curve) { return curve.rows() > 0; })) {
            add(sideBySide(std::move(curves)));
        }
    }

    cmmMemStream stream_;
    cmmSignature_t type_;
    unsigned inputs_;
    unsigned outputs_;
    unsigned width_;
    cmmSequence chain_;
};

}  // namespace

cmmCurve cmmCurveTagRead(cmmStream& stream, cmmDirection_t direction) {
    const bool forward = direction == cmmDirection_t::Forward;
    const cmmCurveKind_t gamma = forward ? cmmCurveKind_t::Gamma : cmmCurveKind_t::InversGamma;
    const cmmSignature_t type = stream.read<uint32_t>();
    stream.skip(4);
    if (type == cmnTag("para")) {
        return cmmCurve(gamma, readParameters(stream));
    }
    cmmRequire(type == cmnTag("curv"), cmmStatus_t::BadCurveType);
    const uint32_t count = stream.read<uint32_t>();
    if (count == 1) {
        return cmmCurve(gamma, std::array{stream.read<uint16_t>() * 255.0f / 256.0f});
    }
    return cmmCurve(forward ? cmmCurveKind_t::Linear : cmmCurveKind_t::InversLinear,
                    readLevels<uint16_t>(stream, count));
}

cmmSequence cmmLutTagRead(const cmmProfile& profile, cmmSignature_t tag, cmmDirection_t direction) {
    const cmmTag_t bytes = requiredTag(profile, tag);
    return LutReader(bytes).read(profile.header(), direction);
}

cmmFunctorPtr cmmTrcRead(const cmmProfile& profile, std::span<const cmmSignature_t> tags, cmmDirection_t direction) {
    std::vector<cmmCurve> curves;
    for (const cmmSignature_t tag : tags) {
        const cmmTag_t bytes = requiredTag(profile, tag);
        cmmMemStream stream(bytes);
        curves.push_back(cmmCurveTagRead(stream, direction));
    }
    return sideBySide(std::move(curves));
}

cmmFunctorPtr cmmColorantMatrixRead(const cmmProfile& profile, cmmDirection_t direction) {
    cmmMatrix3_t columns;
    for (unsigned c = 0; c < 3; ++c) {
        columns[c] = readXyzTag(profile, kCmmColorantTags[c]);
    }
    cmmVector3_t factors;
    for (unsigned row = 0; row < 3; ++row) {
        const double sum = columns[0][row] + columns[1][row] + columns[2][row];
        cmmRequire(sum != 0, cmmStatus_t::SingularMatrix);
        factors[row] = kCmmD50[row] / 255.0 / sum;
    }
    const cmmMatrix3_t matrix = cmmTranspose(cmmScaleColumns(columns, factors));
    return cmmMatrix(direction == cmmDirection_t::Forward ? matrix : cmmInvert(matrix));
}

cmmFunctorPtr cmmWhitePointStage(const cmmProfile& profile, cmmDirection_t direction) {
    const cmmXyz_t white = readPointTag(profile, cmnTag("wtpt"));
    cmmRequire(std::ranges::count(white, 0.0f) == 0, cmmStatus_t::SingularMatrix);
    return cmmKernelStage(direction == cmmDirection_t::Forward ? cmmRelativeToAbsolute : cmmAbsoluteToRelative, white);
}

cmmFunctorPtr cmmBlackPointStage(const cmmProfile& profile, cmmDirection_t direction) {
    const cmmXyz_t black = readPointTag(profile, cmnTag("bkpt"));
    return cmmKernelStage(direction == cmmDirection_t::Forward ? cmmBlackPointRemove : cmmBlackPointAdd, black);
}
