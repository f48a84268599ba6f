// Buffering, and cutting the text into constructs. What is inside a tag is parsed in xmlReaderTag.cpp.
#include "xml/xmlReader.h"

#include <utility>

#include "common/cmnOwnership.h"
#include "xml/xmlSyntax.h"

namespace {

constexpr size_t kEncodedBufferBytes = 16384;
constexpr size_t kSniffBytes = 3;
// Below 4, capacity_ / 4 would be 0 and makeRoom() would never enlarge a full buffer.
constexpr size_t kMinBufferCharacters = 16;
// The longest tag or text. A few kilobytes of deflated data could otherwise ask for any amount of memory.
constexpr size_t kMaxBufferCharacters = size_t(1) << 27;

// One character more than the capacity: whatever ends the buffer can be terminated in place.
std::unique_ptr<char16_t[]> allocateCharacters(size_t capacity) {
    return std::make_unique_for_overwrite<char16_t[]>(capacity + 1);
}

// Makes [begin, end) a terminated text for the length of one callback.
template <class Callback>
xmlResult deliverTerminated(char16_t* begin, char16_t* end, Callback callback) {
    // The overwritten character may open the next construct, so it has to come back; at the end of
    // the buffer it may hold the odd byte kept at end_.
    const char16_t next = std::exchange(*end, u'\0');
    const xmlResult result = callback(cmnStringView(begin, end));
    *end = next;
    return result;
}

}  // namespace

xmlReader::xmlReader(cmnStringView sourceName, cmnStreamRef stream, xmlNamespaceTbl& namespaces,
                     const xmlReaderOptions& options)
    : sourceName_(sourceName),
      options_(options),
      bytes_(std::move(stream)),
      scopes_(namespaces),
      capacity_(std::max<size_t>(options.bufferCharacters, kMinBufferCharacters)) {
    buffer_ = allocateCharacters(capacity_);
    cursor_ = end_ = buffer_.get();

    uint8_t head[kSniffBytes];
    size_t got = 0;
    const bool peeked = bytes_->peek(head, sizeof head, got);
    if (options.encoding == cmnEncoding::Unknown && (!peeked || got == 0)) {
        cmnErrorLog::Throw(cmnErrorCategory::Markup, cmnErrorCode::Invalid, "xmlReader::xmlReader",
                           "%ls: File encoding detection failed", sourceName_);
    }
    if (got < sizeof head) {
        // The bytes that tell the encoding arrive apart, and only a buffer can peek at them together.
        bytes_ = std::make_shared<cmnStreamBuffered>(std::move(bytes_), cmnStreamAccess::Read, kSniffBytes);
    }
}

xmlReader::~xmlReader() = default;

// Runs one state at a time. A step that lacks input answers Pending with its progress in members,
// so the next call enters the same state again. Fail and exceptions leave the reader in Failed;
// Stop does not, so parsing can go on behind the construct that was just delivered.
xmlResult xmlReader::parse(xmlConsumer& consumer) {
    cmnScopeExit failOnException = [this] { state_ = State::Failed; };
    xmlResult result = xmlResult::Ok;
    while (result == xmlResult::Ok && state_ != State::Finished) {
        result = step(consumer);
    }
    if (result != xmlResult::Fail) {
        failOnException.dismiss();
    }
    return result;
}

bool xmlReader::parseAll(xmlConsumer& consumer) {
    const xmlResult result = parse(consumer);
    if (result == xmlResult::Pending) {
        reportEof();
        state_ = State::Failed;
    }
    return result == xmlResult::Ok || result == xmlResult::Stop;
}

bool xmlReader::pieceNext(uint32_t steps) { return bytes_->pieceNext(steps); }

xmlResult xmlReader::step(xmlConsumer& consumer) {
    switch (state_) {
        case State::Start: return start();
        case State::Prolog: return validateProlog();
        case State::Between: return beginConstruct();
        case State::Tag: return readTag(consumer);
        case State::Text: return readText(consumer);
        case State::Comment: return readComment(consumer);
        case State::Finished: return xmlResult::Ok;
        case State::Failed: break;
    }
    return xmlResult::Fail;
}

xmlResult xmlReader::start() {
    uint8_t head[kSniffBytes];
    size_t got = 0;
    if (bytes_->peek(head, sizeof head, got) && got < sizeof head && !bytes_->atEnd()) {
        return xmlResult::Pending;
    }
    const cmnEncoding encoding = options_.encoding != cmnEncoding::Unknown
                                     ? options_.encoding
                                     : cmnTranscode::encodingSniff(*bytes_).value_or(cmnEncoding::Utf8);
    std::shared_ptr<cmnTranscode> source;
    if (encoding == cmnEncoding::Utf16) {
        source = std::make_shared<cmnTranscodeUTF16>(bytes_, cmnStreamAccess::Read, kEncodedBufferBytes);
    } else {
        source = std::make_shared<cmnTranscodeUTF8>(bytes_, cmnStreamAccess::Read, kEncodedBufferBytes);
    }
    if (!source->bomSkip()) {
        cmnErrorLog::Record(cmnErrorCategory::Markup, cmnErrorCode::Failure, "xmlReader::parse",
                            "%ls: Error skipping byteorder mark.", sourceName_);
        return xmlResult::Fail;
    }
    // Set only after the byte order mark has been skipped. source_ reads through bytes_, which
    // stays a member because pieceNext() moves it on.
    source_ = std::move(source);
    state_ = State::Prolog;
    return xmlResult::Ok;
}

xmlResult xmlReader::validateProlog() {
    if (const xmlResult result = require(1); result != xmlResult::Ok) {
        return result;
    }
    // Kept in a member, because the space may be consumed in one call and the opening arrive in
    // the next.
    leadingSpace_ = leadingSpace_ || xmlIsSpace(*cursor_);
    if (const xmlResult result = skipWhiteSpace(); result != xmlResult::Ok) {
        return result;
    }

    constexpr cmnStringView kOpening = u"<?xml";
    bool misplaced = leadingSpace_;
    // Looks at one character more only while the text still matches, so that a short document is
    // not held up. After a space, `<a/>` is let through at its second character and `<?xml-x` at
    // its sixth; only `<?xml` followed by white space is refused.
    for (size_t i = 0; misplaced && i <= kOpening.size(); ++i) {
        if (const xmlResult result = require(i + 1); result != xmlResult::Ok) {
            return result;
        }
        misplaced = i < kOpening.size() ? cursor_[i] == kOpening[i] : xmlIsSpace(cursor_[i]);
    }
    if (misplaced) {
        cmnErrorLog::Record(cmnErrorCategory::Markup, cmnErrorCode::Invalid, "xmlReader::validateProlog",
                            "%ls: Invalid prolog; whitespace before prolog.", sourceName_);
        return xmlResult::Fail;
    }
    state_ = State::Between;
    return xmlResult::Ok;
}

xmlResult xmlReader::beginConstruct() {
    if (documentStarted_ && scopes_.depth() == 0) {
        state_ = State::Finished;
        return xmlResult::Ok;
    }
    // Outside the document element white space is not character data, so it is skipped there even
    // when text is wanted.
    if (!options_.text || !documentStarted_) {
        if (const xmlResult result = skipWhiteSpace(); result != xmlResult::Ok) {
            return result;
        }
    }
    constexpr cmnStringView kCommentOpening = u"<!--";
    // What is left of a well-formed document has at least four characters here, as in `<a/>` or
    // `</a>`, so this wait cannot end in a false EOF.
    if (const xmlResult result = require(kCommentOpening.size()); result != xmlResult::Ok) {
        return result;
    }

    if (cursor_[0] != u'<') {
        state_ = State::Text;
    } else if (cursor_[1] != u'!') {
        state_ = State::Tag;
    } else if (cmnStringView(cursor_, kCommentOpening.size()) == kCommentOpening) {
        state_ = State::Comment;
        // Scanning starts behind the opening, whose dashes must not count towards the closing:
        // `<!-->` does not end a comment.
        scanned_ = kCommentOpening.size();
    } else {
        return xmlOkIf(reject("xmlReader::parse", "%ls[%u]: Comment parse error; sig: '%lc%lc%lc%lc'", cursor_[0],
                              cursor_[1], cursor_[2], cursor_[3]));
    }
    return xmlResult::Ok;
}

// Finds the `>` that ends the tag, skipping those in quotes. In `<a t="x>y">` it stops at the
// quote at 5, jumps to the one at 9 and takes the `>` at 10, not the one at 7.
xmlResult xmlReader::readTag(xmlConsumer& consumer) {
    char16_t* at = cursor_ + scanned_;
    for (char16_t quote = quote_;; ++at) {
        at = quote ? xmlFind(at, end_, quote) : xmlFind(at, end_, u'>', u'"', u'\'');
        if (at == end_) {
            // _bufferFill() may move the text and leave `at` dangling, so the place is saved as an
            // offset and the function left; parse() enters it again.
            quote_ = quote;
            scanned_ = available();
            return _bufferFill(scanned_ + 1);
        }
        if (*at == u'>') {
            break;
        }
        quote = quote ? u'\0' : *at;
    }

    char16_t* const inside = cursor_ + 1;
    // A value that was cut by the end of the buffer left its quote here; the next tag must not
    // start inside it.
    quote_ = 0;
    consume(size_t(at + 1 - cursor_));
    state_ = State::Between;
    switch (*inside) {
        case u'/': return endTag(consumer, inside + 1, at);
        case u'?': return instruction(consumer, inside + 1, at);
        default: return startTag(consumer, inside, at);
    }
}

xmlResult xmlReader::readText(xmlConsumer& consumer) {
    char16_t* const text = cursor_;
    size_t length = size_t(xmlFind(text + scanned_, end_, u'<') - text);
    if (length == available()) {
        scanned_ = length;
        // Unwanted text is dropped as it comes, so that its length does not make the buffer grow.
        if (!options_.text) {
            consume(length);
        }
        return _bufferFill(scanned_ + 1);
    }

    consume(length);
    state_ = State::Between;
    if (!options_.text || !_expandRefs(text, length)) {
        return xmlResult::Ok;
    }
    // Expansion never lengthens the run, so the terminator falls at the latest on the `<` of the
    // next construct.
    return deliverTerminated(text, text + length, [&](cmnStringView run) { return consumer.text(run, *this); });
}

xmlResult xmlReader::readComment(xmlConsumer& consumer) {
    constexpr size_t kClosingLength = 3;
    // Needs three characters in view, so the last two stay unscanned until more arrives. A
    // position is passed only once, so a line break is not counted again after a refill.
    for (; scanned_ + kClosingLength <= available(); ++scanned_) {
        const char16_t* at = cursor_ + scanned_;
        line_ += xmlIsLineBreak(at[0]);
        if (at[0] != u'-' || at[1] != u'-') {
            continue;
        }
        if (at[2] == u'>') {
            char16_t* const comment = cursor_;
            consume(scanned_ + kClosingLength);
            state_ = State::Between;
            if (badComment_ || !options_.comments) {
                return xmlOkIf(!badComment_);
            }
            return deliverTerminated(comment, cursor_, [&](cmnStringView all) { return consumer.comment(all, *this); });
        }
        // Two dashes may occur only in the closing. `<!--a--b-->` is recorded at `--b`, then read
        // to its real end, where badComment_ turns the answer into Fail.
        if (!std::exchange(badComment_, true)) {
            reject("xmlReader::demarkComment",
                   "%ls[%u]: Missing brace following comment close signature; sig: %lc%lc%lc", at[0], at[1], at[2]);
        }
    }
    if (!options_.comments) {
        consume(scanned_);
    }
    return _bufferFill(scanned_ + kClosingLength);
}

xmlResult xmlReader::skipWhiteSpace() {
    // Consumes as it goes, so a resumed call counts no line break twice. It leaves scanned_ alone
    // and is therefore called only between constructs, where that is 0.
    for (;; ++cursor_) {
        if (const xmlResult result = require(1); result != xmlResult::Ok) {
            return result;
        }
        if (!xmlIsSpace(*cursor_)) {
            return xmlResult::Ok;
        }
        line_ += xmlIsLineBreak(*cursor_);
    }
}

void xmlReader::consume(size_t count) {
    cursor_ += count;
    scanned_ = 0;
}

// Any call may move the buffer, so pointers into it must be taken anew afterwards.
xmlResult xmlReader::_bufferFill(size_t count) {
    while (available() < count) {
        if (!makeRoom()) {
            return xmlResult::Fail;
        }
        // In bytes; the odd byte already takes one of them. makeRoom() leaves at least a quarter
        // of the buffer free, so a read of 0 bytes is never for want of room.
        const size_t room = (capacity_ - available()) * sizeof(char16_t) - oddBytes_;
        size_t got = 0;
        if (!source_->read(reinterpret_cast<uint8_t*>(end_) + oddBytes_, room, got)) {
            return xmlOkIf(reject(cmnErrorCategory::Markup, cmnErrorCode::Io, "xmlReader::_bufferFill",
                                  "%ls[%u]: Read from source stream failed; err: %u", source_->error()));
        }
        if (got == 0) {
            if (!source_->atEnd()) {
                return xmlResult::Pending;
            }
            reportEof();
            return xmlResult::Fail;
        }
        // With 1 byte left over and 5 read, 6 bytes make 3 characters and none is left over.
        got += oddBytes_;
        end_ += got / sizeof(char16_t);
        oddBytes_ = got % sizeof(char16_t);
    }
    return xmlResult::Ok;
}

// Moves what is unconsumed to the front of the buffer, and doubles the buffer if that leaves it nearly full.
bool xmlReader::makeRoom() {
    const size_t kept = available();
    const size_t keptBytes = kept * sizeof(char16_t) + oddBytes_;
    // Of 8192 characters, 7000 kept leave 1192, less than 2048, so the buffer doubles; 6000 leave
    // 2192, and moving is enough.
    if (capacity_ - kept < capacity_ / 4) {
        if (capacity_ >= kMaxBufferCharacters) {
            return reject(cmnErrorCategory::Markup, cmnErrorCode::NoMemory, "xmlReader::_bufferFill",
                          "%ls[%u]: Failed to increase maximum parse buffer size; sz: %u", capacity_ * 2);
        }
        auto larger = allocateCharacters(capacity_ * 2);
        // cursor_ still points into the old buffer, so the copy has to precede its release.
        std::memcpy(larger.get(), cursor_, keptBytes);
        buffer_ = std::move(larger);
        capacity_ *= 2;
    } else if (cursor_ != buffer_.get()) {
        std::memmove(buffer_.get(), cursor_, keptBytes);
    }
    cursor_ = buffer_.get();
    end_ = cursor_ + kept;
    return true;
}

void xmlReader::reportEof() const { reject("xmlReader::_bufferFill", "%ls[%u]: Unexpected EOF reading from stream"); }
