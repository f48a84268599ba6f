/*
 * Converts between path text and figure data. The reader consumes its text from the front and
 * appends figures straight to the parser state's generator, keeping the current point and whether
 * coordinates are relative as it goes. Smooth curves, horizontal and vertical lines are resolved
 * while reading, so that only lines, cubic and quadratic curves and arcs are stored. The writer
 * turns these back into absolute commands, and leaves out figures and segments that have nothing
 * to draw.
 */
#include "xaml/path/xamlAbbrSyntax.h"

#include "xaml/markup/xamlAttribute.h"
#include "xaml/markup/xamlStParse.h"

namespace {

constexpr const char* kGeometryReader = "xamlGeometry::_ParseAbbrGeomF";
constexpr const char* kFigureReader = "xamlFigure_t::ParseAbbr";

class AbbrReader {
public:
    AbbrReader(xamlStParse& state, cmnStringView text) : state_(state), out_(state.figures), text_(text) {}

    std::optional<xamlFillRule> readGeometry() {
        xamlSkipSpace(text_);
        const std::optional<xamlFillRule> rule = xamlSkip(text_, u'F') ? std::optional(readFillRule()) : std::nullopt;
        if (!atMove()) {
            state_.fail(kGeometryReader, "First figure in geometry must begin with a move command");
        }
        // Whatever the state held from an earlier geometry is dropped only once the text is known
        // to start with a move.
        out_.clear();
        while (!text_.empty()) {
            readFigure();
        }
        return rule;
    }

private:
    // Also skips leading space, and the loop in readFigure relies on that: it calls this before
    // testing for the end, so trailing blanks do not look like another command.
    bool atMove() {
        xamlSkipSpace(text_);
        return text_.starts_with(u'M') || text_.starts_with(u'm');
    }

    xamlFillRule readFillRule() {
        int32_t value = 0;
        xamlSkipSpace(text_);
        if (!xamlAttribute_t::_ParseInt(text_, value)) {
            state_.fail(kGeometryReader, "Unrecognized integer format for fill rule");
        }
        if (value != 0 && value != 1) {
            state_.fail(kGeometryReader, "Unrecognized fill rule; val: %u", uint32_t(value));
        }
        return value == 0 ? xamlFillRule::EvenOdd : xamlFillRule::NonZero;
    }

    void readFigure() {
        // Without a move, as after a Z that is followed by more commands, the new figure begins at
        // the current point. In "M 1,1 L 5,1 Z L 9,9" the second figure starts at 1,1.
        if (atMove()) {
            relative_ = text_.front() == u'm';
            text_.remove_prefix(1);
            current_ = readPoint("point following Move command");
        }
        const cmnPoint_t start = current_;
        out_.beginFigure(start, xamlGeomFigure_t::kFilled);
        for (char16_t command = 0; !atMove() && !text_.empty();) {
            // Values without a letter repeat the figure's last command.
            if (cmnIsLetter(text_.front()) || command == 0) {
                command = text_.front();
                text_.remove_prefix(1);
            }
            if (palToUpper(command) == u'Z') {
                out_.figures.back().flags |= xamlGeomFigure_t::kClosed;
                // Closing leads back to the start, and relative coordinates that follow count from
                // there.
                current_ = start;
                break;
            }
            readCommand(command);
            // Updated only after a whole command, so all points of a relative curve count from
            // where the curve begins. From 10,10, "c 1,0 2,0 3,0" gives 11,10 and 12,10 and 13,10.
            current_ = out_.points.back();
        }
        out_.endFigure();
    }

    void readCommand(char16_t command) {
        using enum xamlSegmentKind;
        // Small letters come after all capitals in the character set, so this tells relative
        // commands from absolute ones.
        relative_ = command >= u'a';
        switch (palToUpper(command)) {
            case u'L': readPoints(PolyLine, 1, "point following Line command"); break;
            case u'H':
                // The other coordinate is kept from the current point. From 10,5, "h 3" leads to
                // 13,5 and "H 3" to 3,5.
                add(PolyLine, {readCoordinate(current_.x, "value following Horizontal command"), current_.y});
                break;
            case u'V':
                add(PolyLine, {current_.x, readCoordinate(current_.y, "value following Vertical command")});
                break;
            case u'C': readPoints(PolyBezier, 3, "points following Cubic command"); break;
            case u'S':
                // The first control point is the previous curve's last one, mirrored at the
                // current point: after a curve with control point 8,6 that ends at 10,10 it is
                // 12,14. If no cubic curve precedes in this figure, it is the current point
                // itself.
                add(PolyBezier, continues(PolyBezier) ? current_ * 2 - out_.points.end()[-2] : current_);
                readPoints(PolyBezier, 2, "points following Smooth Cubic command");
                break;
            case u'Q': readPoints(PolyQuadraticBezier, 2, "points following Quadratic command"); break;
            case u'A': readArc(); break;
            default: state_.fail(kFigureReader, "Unrecognized command; cmd: %lc", command);
        }
    }

    void readArc() {
        // The size is a pair of lengths, not a position, so it is read as it stands even in a
        // relative command. Only the endpoint goes through readPoint.
        const cmnPoint_t size = readPair("Arc size point");
        if (size.x < 0 || size.y < 0) {
            state_.fail(cmnErrorCategory::Content, cmnErrorCode::Invalid, kFigureReader,
                        "Arc size cannot be negative: sz: (%.4g,%.4g)", size.x, size.y);
        }
        const float rotation = readNumber("Arc angle");
        uint8_t flags = xamlGeomSegment_t::kStroked;
        if (readFlag("large Arc value")) {
            flags |= xamlGeomSegment_t::kLargeArc;
        }
        if (readFlag("Arc sweep direction")) {
            flags |= xamlGeomSegment_t::kClockwise;
        }
        out_.newArc(size, rotation, flags, readPoint("Arc endpoint"));
    }

    bool continues(xamlSegmentKind kind) const {
        // The count of segments is tested first, because the last segment in the list may belong
        // to the previous figure.
        return out_.figures.back().segmentCount != 0 && out_.segments.back().kind == kind;
    }

    // Commands of one kind in a row make one segment.
    void add(xamlSegmentKind kind, cmnPoint_t point) {
        // "L 1,1 2,2 H 5" becomes a single PolyLine with three points. Arcs do not come through
        // here, so each gets a segment of its own.
        if (!continues(kind)) {
            out_.newSegment(kind, xamlGeomSegment_t::kStroked);
        }
        out_.newPoint(point);
    }

    void readPoints(xamlSegmentKind kind, int count, const char* what) {
        for (int i = 0; i < count; ++i) {
            add(kind, readPoint(what));
        }
    }

    // The parser gets the remaining text by reference and moves it past what it has read, so calls
    // must come in the order of the text.
    template <class Value>
    Value read(bool (*parse)(cmnStringView&, Value&), const char* what) {
        Value value{};
        xamlSkipSpace(text_);
        if (!parse(text_, value)) {
            state_.fail(kFigureReader, "Failed to parse %s", what);
        }
        return value;
    }

    float readNumber(const char* what) { return read(xamlAttribute_t::_ParseFloat, what); }
    cmnPoint_t readPair(const char* what) { return read(xamlAttribute_t::_ParsePair, what); }
    float readCoordinate(float from, const char* what) {
        return relative_ ? from + readNumber(what) : readNumber(what);
    }
    cmnPoint_t readPoint(const char* what) { return relative_ ? current_ + readPair(what) : readPair(what); }

    bool readFlag(const char* what) {
        const int32_t value = read(xamlAttribute_t::_ParseInt, what);
        if (value != 0 && value != 1) {
            state_.fail(kFigureReader, "Unrecognized %s; val: %d", what, value);
        }
        return value == 1;
    }

    xamlStParse& state_;
    xamlPathGen& out_;
    cmnStringView text_;
    cmnPoint_t current_;
    bool relative_ = false;
};

// Expects the points without the segment's starting point, which the text implies by the current
// point.
void writeSegment(cmnString& text, const xamlGeomSegment_t& segment, std::span<const xamlGeomPoint_t> points) {
    switch (segment.kind) {
        case xamlSegmentKind::PolyLine: text += u" L "; break;
        case xamlSegmentKind::PolyBezier: text += u" C "; break;
        case xamlSegmentKind::PolyQuadraticBezier: text += u" Q "; break;
        case xamlSegmentKind::Arc:
            text += u" A ";
            // An arc keeps its size as the first of these points and its endpoint as the last. The
            // size goes before the angle and flags, and the endpoint is left for the common call
            // below.
            xamlWritePoints(text, points.first(1));
            text += u' ';
            cmnAppendFloat(text, segment.rotation());
            text += segment.has(xamlGeomSegment_t::kLargeArc) ? u" 1" : u" 0";
            text += segment.has(xamlGeomSegment_t::kClockwise) ? u" 1 " : u" 0 ";
            points = points.last(1);
            break;
    }
    xamlWritePoints(text, points);
}

}  // namespace

std::optional<xamlFillRule> xamlReadAbbr(xamlStParse& state, cmnStringView text) {
    return AbbrReader(state, text).readGeometry();
}

void xamlWriteAbbr(cmnString& text, const xamlGeomView_t& geometry) {
    for (const xamlGeomFigure_t& figure : geometry.figures) {
        if (figure.segmentCount == 0) {
            continue;
        }
        // No second blank is added where the text already ends in one, for instance after a fill
        // rule written by the caller.
        text += text.empty() || text.back() == u' ' ? u"M " : u" M ";
        xamlWritePoints(text, geometry.pointsOf(figure).first(1));
        for (const xamlGeomSegment_t& segment : geometry.segmentsOf(figure)) {
            // A command without points could not be read back.
            if (segment.pointCount() > 1) {
                // The first point of a segment is where the previous one ended, so it is skipped
                // here.
                writeSegment(text, segment, geometry.pointsOf(segment).subspan(1));
            }
        }
        if (figure.isClosed()) {
            text += u" Z";
        }
    }
}

void xamlWritePoints(cmnString& text, std::span<const xamlGeomPoint_t> points) {
    for (const xamlGeomPoint_t& point : points) {
        // Comparing addresses rather than values keeps the separator right when points repeat.
        if (&point != points.data()) {
            text += u' ';
        }
        cmnAppendFloat(text, point.x);
        text += u',';
        cmnAppendFloat(text, point.y);
    }
}
