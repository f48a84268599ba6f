#pragma once

#include "image/codec/xpsImageCore.h"
#include "image/codec/xpsImageRowFile.h"

// A library's decoder, open on a stream and delivering whole rows from the top down.
class xpsImageRowReader {
public:
    explicit xpsImageRowReader(std::shared_ptr<xpsImageStream> stream) : stream_(std::move(stream)) {}
    virtual ~xpsImageRowReader() = default;
    xpsImageRowReader(const xpsImageRowReader&) = delete;
    xpsImageRowReader& operator=(const xpsImageRowReader&) = delete;

    xpsImageStream& stream() const { return *stream_; }

    // Reads the `count` rows from row `first`, which is the next one.
    virtual bool readRows(int32_t first, int32_t count, uint8_t* rows, size_t stride) = 0;
    // The last row at or above `row` that decoding can start from.
    virtual int32_t entryRow(int32_t /*row*/) const { return 0; }

    // How often cmnPrice::Byte is paid for decoding that many bytes of pixels, apart from reading the file.
    virtual uint64_t work(uint64_t bytes) const = 0;
    // What the library holds between two rows, or will once it reads one.
    virtual uint64_t memory() const = 0;
    // Whether it runs in a process of its own, of which the system may have few.
    virtual bool hasProcess() const { return false; }

private:
    std::shared_ptr<xpsImageStream> stream_;
};

// The core of a format that decodes in row order.
//
// An image too large to keep is asked for one window per band, each a little lower than the one before and overlapping
// it by a few rows. So the decoder stays open after a window that ends above the last row, with the rows it decoded
// last; otherwise every band would decode the image from its top. The windows of an image that is drawn upside down or
// on its side come in no such order: once they have cost more than the whole image, its rows go to a temporary file.
// Decoder and file are given up when another image needs their room, or the decoder's process.
class xpsImageRowCore : public xpsImageCore {
public:
    // Of the rows decoded last, which the next window may overlap.
    static constexpr size_t kRecentBytes = 1 << 20;

    void closeDecoder() noexcept override;

protected:
    using xpsImageCore::xpsImageCore;

    // Null for a failure that needs no message.
    virtual std::unique_ptr<xpsImageRowReader> openRows(xpsImage& part, bool forAlphaCheck) = 0;

    bool decodeWindow(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels) override;
    bool scanRows(xpsImage& part, uint8_t* row, const xpsImageRowCallback& callback) override;

    // Pays for that many rows of so many bytes.
    static void spendOnRows(const xpsImageRowReader& reader, int32_t count, uint64_t rowBytes);

private:
    void closeReader() noexcept;
    bool readRows(xpsImageRowReader& reader, int32_t first, int32_t count, uint8_t* rows, size_t stride) const;
    void claimRoom(xpsImage& part);
    bool resumeAt(xpsImage& part, int32_t row);
    // Decodes up to the row, unless it is among the recent ones. Null on failure.
    const uint8_t* recentRow(int32_t row);
    bool decodeRows(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels);
    bool isWorthFiling(xpsImage& part, const cmnRect_t& window) const;
    bool readFiled(xpsImage& part, const cmnRect_t& window, const xpsImageBuffer_t& pixels);
    size_t rowBytes() const { return info().format.rowBytes(info().size.width); }
    int32_t recentCapacity() const;

    std::unique_ptr<xpsImageRowReader> reader_;
    uint64_t position_ = 0;              // in the stream, which others may use between two windows
    std::unique_ptr<uint8_t[]> recent_;  // a ring that holds the rows from oldestRow_ up to nextRow_
    int32_t oldestRow_ = 0;
    int32_t nextRow_ = 0;
    int64_t rowsDecoded_ = 0;  // for windows, since closeDecoder()
    std::unique_ptr<xpsImageRowFile> file_;
    bool fileFailed_ = false;
    bool wasGivenUp_ = false;
    xpsImageClaim claim_{[this] {
        closeDecoder();
        wasGivenUp_ = true;
    }};
};
