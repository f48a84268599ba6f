#pragma once

#include "common/cmnErrorLog.h"
#include "common/stream/cmnTranscode.h"
#include "xml/xmlConsumer.h"
#include "xml/xmlNamespaceHash.h"

#include <memory>
#include <vector>

// The defaults suit package and page markup; tickets ask for {.text = true}.
struct xmlReaderOptions {
    bool text = false;         // deliver character data
    bool comments = false;     // deliver comments
    bool instructions = true;  // deliver processing instructions, the XML declaration among them
    cmnEncoding encoding{};    // detected from the data unless given
    uint32_t bufferCharacters = 8192;
};

// Reads one document in the subset of XML that packages use (UTF-8 or UTF-16LE, ASCII names, no DOCTYPE, no CDATA)
// and hands it to an xmlConsumer. It works in place in one buffer and allocates nothing per element.
// Errors in the markup are recorded in the job's log and answer Fail.
class xmlReader {
public:
    // `sourceName` starts every message. Records and throws when the stream is empty or unreadable.
    xmlReader(cmnStringView sourceName, cmnStreamRef stream, xmlNamespaceTbl& namespaces,
              const xmlReaderOptions& options = {});
    ~xmlReader();

    // Reads as far as the source allows. After Pending, call again when more has arrived (see pieceNext);
    // after Ok or Fail, further calls repeat that answer. Whatever follows the document element is not read.
    xmlResult parse(xmlConsumer& consumer);
    // For a source that will not grow: true for Ok and Stop; a truncated document is recorded as such and fails.
    bool parseAll(xmlConsumer& consumer);
    // Moves an interleaved source on to its next piece, walking at most `steps` archive members to find it.
    bool pieceNext(uint32_t steps = 0xFFFFFFFF);

    // The two arguments of the "%ls[%u]" that starts a message about markup.
    const cmnString& sourceName() const { return sourceName_; }
    uint32_t line() const { return line_; }
    // Records malformed markup and answers false. The format starts with "%ls[%u]", which is filled in here.
    template <class... Args>
    bool reject(const char* function, std::string_view format, const Args&... args) const {
        return reject(cmnErrorCategory::Markup, cmnErrorCode::Invalid, function, format, args...);
    }
    template <class... Args>
    bool reject(cmnErrorCategory category, cmnErrorCode code, const char* function, std::string_view format,
                const Args&... args) const {
        cmnErrorLog::Record(category, code, function, format, sourceName_, line_, args...);
        return false;
    }
    // Likewise, but throws after recording.
    template <class... Args>
    [[noreturn]] void raise(cmnErrorCategory category, cmnErrorCode code, const char* function, std::string_view format,
                            const Args&... args) const {
        cmnErrorLog::Throw(category, code, function, format, sourceName_, line_, args...);
    }

    // The prefixes in scope at the current element, for attribute values that are qualified names.
    const xmlNamespaceHash& scopes() const { return scopes_; }
    xmlNamespaceTbl& namespaces() const { return scopes_.table(); }

private:
    enum class State { Start, Prolog, Between, Tag, Text, Comment, Finished, Failed };
    struct RawName {
        cmnStringView prefix;
        cmnStringView local;
    };

    xmlResult step(xmlConsumer& consumer);
    xmlResult start();
    xmlResult validateProlog();
    xmlResult beginConstruct();
    xmlResult readTag(xmlConsumer& consumer);
    xmlResult readText(xmlConsumer& consumer);
    xmlResult readComment(xmlConsumer& consumer);

    xmlResult startTag(xmlConsumer& consumer, char16_t* begin, char16_t* end);
    xmlResult endTag(xmlConsumer& consumer, char16_t* begin, char16_t* end);
    xmlResult instruction(xmlConsumer& consumer, char16_t* begin, char16_t* end);
    bool parseElement(char16_t* begin, char16_t* end);
    bool parseAttribute(char16_t*& at, char16_t* end);
    bool _parseName(char16_t*& at, RawName& name) const;
    bool resolveNames(const RawName& element);
    char16_t* skipTagSpace(char16_t* at);
    bool _expandRefs(char16_t* text, size_t& length) const;

    size_t available() const { return static_cast<size_t>(end_ - cursor_); }
    xmlResult require(size_t count) { return available() >= count ? xmlResult::Ok : _bufferFill(count); }
    xmlResult _bufferFill(size_t count);
    bool makeRoom();
    xmlResult skipWhiteSpace();
    void consume(size_t count);
    void reportEof() const;

    cmnString sourceName_;
    xmlReaderOptions options_;
    cmnStreamRef bytes_;
    cmnStreamRef source_;  // UTF-16 view of bytes_, once the encoding is known
    xmlNamespaceHash scopes_;

    std::unique_ptr<char16_t[]> buffer_;
    size_t capacity_ = 0;
    char16_t* cursor_ = nullptr;  // first character not consumed
    char16_t* end_ = nullptr;
    uint32_t oddBytes_ = 0;  // half a character that has arrived at end_

    State state_ = State::Start;
    size_t scanned_ = 0;  // how far past cursor_ the current construct has been scanned
    char16_t quote_ = 0;  // what opened the attribute value being scanned
    uint32_t line_ = 1;
    bool documentStarted_ = false;
    bool leadingSpace_ = false;
    bool badComment_ = false;

    // The tag being delivered.
    xmlName_t name_;
    xmlAttributes attributes_{32};
    std::vector<const xmlNamespace*> declared_;
    std::vector<std::pair<size_t, cmnStringView>> attributePrefixes_;
};
