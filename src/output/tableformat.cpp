// Fits tables and long texts to the reader's width.
#include "output/tableformat.h"

#include <algorithm>
#include <array>
#include <utility>

#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "kernel/unicode.h"
#include "output/format.h"
#include "output/stream.h"
#include "output/table.h"

// Lays out tables and texts for a width counted in characters, not bytes. formatTable takes the
// head and then row after row through a TableReader, whose rc ends the work at the first failure;
// notATable there means bytes that do not parse. fitColumns decides once, from the head, whether
// the rows stand in columns (layOutRow) or as lists of headings and values (listOf). Lines are
// views into the cell texts, so these must live until the row is built.
static constexpr int notATable = -1;
// Keeps the subtractions from the width above zero: a continued line has at least 20 - 4 = 16
// characters, a value in listOf at least 20 - 10 - 1 = 9.
static constexpr int narrowest = 20;

using Lines = std::vector<std::string_view>;

static std::size_t charactersOf(std::string_view text)
{
    return text.size() - static_cast<std::size_t>(std::count_if(text.begin(), text.end(), isInsideCharacter));
}

static std::string_view takeLine(std::string_view& text)
{
    const std::string_view line = text.substr(0, text.find('\n'));
    // The line end goes too, but the last line may have none. "a\n" leaves nothing, so a final
    // line end makes no extra empty line.
    text.remove_prefix(std::min(text.size(), line.size() + 1));
    return line;
}

// Removes as much of the line as the width allows, up to the last blank after a word if there is one.
static std::string_view takePiece(std::string_view& line, std::size_t width)
{
    std::size_t end = 0, wordEnd = 0;
    for (std::size_t characters = 0; end < line.size() && characters < width; characters++) {
        end += characterSize(line.substr(end));
        // Only a blank right after a word counts. A break within the indentation would give a
        // piece of blanks alone.
        if (end < line.size() && line[end] == ' ' && line[end - 1] != ' ') wordEnd = end;
    }
    // With width 12, "alpha beta gamma" is first measured up to "alpha beta g" and then cut back
    // to "alpha beta"; "gamma" remains. A word longer than the width has no such blank before its
    // end and is cut at the width. The width must be at least 1, or nothing is removed and the
    // callers' loops do not end.
    if (end < line.size() && wordEnd) end = wordEnd;
    const std::string_view piece = line.substr(0, end);
    line.remove_prefix(std::min(line.find_first_not_of(' ', end), line.size()));
    return piece;
}

std::vector<std::string> formatWrapText(std::string_view text, int width)
{
    static constexpr std::string_view continued = "-   ";
    const std::size_t room = static_cast<std::size_t>(std::max(width, narrowest));
    std::vector<std::string> lines;
    // The body runs at least once, so an empty text still gives one empty line.
    do {
        std::string_view line = takeLine(text);
        lines.emplace_back(takePiece(line, room));
        while (!line.empty()) lines.push_back(std::string(continued).append(takePiece(line, room - continued.size())));
    } while (!text.empty());
    return lines;
}

namespace
{
struct ScreenColumn {
    std::string heading;
    std::size_t width = 0;
    Alignment alignment = alignLeft;
};
} // namespace

// Splits a value into lines. A single word in a right-aligned column is a number, which may overflow but is not split.
static Lines linesOf(std::string_view text, const ScreenColumn& column)
{
    if (column.alignment == alignRight && text.find_first_of(" \n") == std::string_view::npos) return {text};
    Lines lines;
    while (!text.empty()) {
        std::string_view line = takeLine(text);
        // An empty line inside a value gives an empty piece and so keeps its place in the cell.
        do lines.push_back(takePiece(line, column.width));
        while (!line.empty());
    }
    return lines;
}

static std::size_t placeIn(std::size_t begin, const ScreenColumn& column, std::size_t length)
{
    const std::size_t end = begin + column.width;
    // A text that is too long grows to the left, at most to the start of the line: with begin 10,
    // width 5 and length 8 it starts at 15 - 8 = 7.
    if (column.alignment == alignRight) return end - std::min(end, length);
    if (column.alignment == alignCentre && length < column.width) return begin + (column.width - length) / 2;
    return begin;
}

static std::string layOutLine(const std::vector<ScreenColumn>& columns, std::size_t gap, const Lines& texts)
{
    std::string line;
    std::size_t used = 0, begin = 0;
    for (std::size_t i = 0; i < texts.size(); i++) {
        if (const std::size_t length = charactersOf(texts[i])) {
            // One blank always stays after the previous text, even if that pushes this one out of
            // its column. After a text that ends at 5, a place of 3 becomes 6. Later columns still
            // start from their own begin, so the shift does not spread unless they collide too.
            const std::size_t place = std::max(placeIn(begin, columns[i], length), used ? used + 1 : 0);
            line.append(place - used, ' ').append(texts[i]);
            // Counted in characters; the size of the line in bytes would be too large after any
            // character of several bytes.
            used = place + length;
        }
        begin += columns[i].width + gap;
    }
    return line += '\n';
}

enum class Stand { above, below }; // the position of short cells in a row with a longer one

static std::string layOutRow(const std::vector<ScreenColumn>& columns, std::size_t gap,
                             const std::vector<std::string>& texts, Stand stand = Stand::above)
{
    std::vector<Lines> cells;
    std::size_t height = 1;
    for (std::size_t i = 0; i < columns.size(); i++) {
        cells.push_back(linesOf(texts[i], columns[i]));
        height = std::max(height, cells[i].size());
    }
    std::string row;
    for (std::size_t line = 0; line < height; line++) {
        Lines pieces;
        for (const Lines& cell : cells) {
            // In a row of three lines, a cell with one line misses two, so with Stand::below its
            // text comes on the last line.
            const std::size_t missing = stand == Stand::below ? height - cell.size() : 0;
            pieces.push_back(line >= missing && line - missing < cell.size() ? cell[line - missing] : "");
        }
        row += layOutLine(columns, gap, pieces);
    }
    return row;
}

namespace
{
struct Table {
    std::string title;
    std::vector<ScreenColumn> columns;
};

struct TableReader {
    const TableSource& source;
    int rc = 0;

    template <std::size_t size> std::array<std::uint8_t, size> take();
    std::size_t take16() { return be16(take<2>().data()); }
    std::string takeBytes(std::size_t size);
    Table takeHead();
    std::string takeValue(TableItem& kind);
    std::string takeList();
    bool takeRow(std::vector<std::string>& values, std::size_t columns);
};
} // namespace

template <std::size_t size> std::array<std::uint8_t, size> TableReader::take()
{
    std::array<std::uint8_t, size> field{};
    if (rc == 0) rc = source(std::as_writable_bytes(std::span(field)));
    return field;
}

std::string TableReader::takeBytes(std::size_t size)
{
    std::string bytes(size, ' ');
    if (rc == 0 && size) rc = source(std::as_writable_bytes(std::span(bytes)));
    return bytes;
}

Table TableReader::takeHead()
{
    Table table;
    table.columns.resize(take16());
    table.title = takeBytes(take16());
    for (ScreenColumn& column : table.columns) {
        // A width of 0 would keep linesOf from ever finishing.
        column.width = std::max<std::size_t>(take16(), 1);
        // Undoes the + 1 of the OutputTable constructor. Codes other than 1 to 3 give values that
        // placeIn treats as left.
        column.alignment = static_cast<Alignment>(take<1>()[0] - 1);
        column.heading = takeBytes(take16());
    }
    // fitColumns subtracts 1 from the number of columns, so it must not get an empty head.
    if (rc == 0 && table.columns.empty()) rc = notATable;
    return table;
}

static std::string signedText(std::int64_t value)
{
    // Callers pass 32-bit values widened to 64 bits, so the magnitude of -2147483648 fits.
    return (value < 0 ? "-" : "") + outFmtNumber64(static_cast<std::uint64_t>(std::abs(value)));
}

static std::string dateText(const char* bytes) { return outFmtDate(be16(bytes), bytes[2], bytes[3]); }
static std::string timeText(const char* bytes) { return outFmtTime(bytes[0], bytes[1], bytes[2]); }

std::string TableReader::takeValue(TableItem& kind)
{
    static constexpr std::uint8_t otherText = 4;
    // The longest fixed form is that of itemDateTime, four bytes of date and three of time.
    static constexpr std::size_t longestNumber = 7;
    // The kind is at 0 and the length at 4; the tag at 1 is not needed for showing. After a
    // failure the head is all zeros, which looks like itemListBegins, so callers must check rc
    // before they use the result.
    const auto head = take<6>();
    kind = static_cast<TableItem>(head[0]);
    std::string value = takeBytes(be16(&head[4]));
    if (kind == itemText || kind == otherText) return value;
    value.append(longestNumber, '\0'); // pads a value that is too short for its kind
    switch (kind) {
    case itemUnsigned:
        return outFmtNumber(be32(value.data()));
    case itemSigned:
        return signedText(static_cast<std::int32_t>(be32(value.data())));
    case itemDate:
        return dateText(value.data());
    case itemTime:
        return timeText(value.data());
    case itemDateTime:
        return dateText(value.data()) + ' ' + timeText(value.data() + 4);
    case itemListBegins:
    case itemListEnds:
    case itemEmpty:
    case itemTableEnds:
        return {};
    default:
        rc = notATable;
        return {};
    }
}

std::string TableReader::takeList()
{
    std::string list;
    for (TableItem kind{}; rc == 0;) {
        const std::string value = takeValue(kind);
        if (kind == itemListEnds) break;
        // Parts are joined by blanks, and an empty part adds none: the unsigned 12 and the text
        // "MB" become "12 MB".
        list += (list.empty() || value.empty() ? "" : " ") + value;
    }
    return list;
}

bool TableReader::takeRow(std::vector<std::string>& values, std::size_t columns)
{
    values.clear();
    while (rc == 0 && values.size() < columns) {
        TableItem kind{};
        std::string value = takeValue(kind);
        if (kind == itemTableEnds) break;
        // A list counts as one cell, however many parts it has.
        values.push_back(kind == itemListBegins ? takeList() : std::move(value));
    }
    // An end mark before the first cell is the normal end of the table and leaves rc at 0; one in
    // the middle of a row is an error.
    if (rc == 0 && !values.empty() && values.size() < columns) rc = notATable;
    return rc == 0 && !values.empty();
}

static std::size_t longestWord(std::string_view text)
{
    std::size_t longest = 0;
    for (std::string_view word = strNextWord(text); !word.empty(); word = strNextWord(text))
        longest = std::max(longest, charactersOf(word));
    return longest;
}

// Widens columns for their headings, as room permits. Returns the blanks between columns; 0: no room for the columns.
static std::size_t fitColumns(std::vector<ScreenColumn>& columns, std::size_t width)
{
    const std::size_t gaps = columns.size() - 1;
    std::size_t used = gaps;
    for (const ScreenColumn& column : columns) used += column.width;
    if (used > width) return 0;
    for (ScreenColumn& column : columns) {
        const std::size_t wanted = std::max(longestWord(column.heading), column.width);
        // A heading that does not fit is left to wrap, while later columns may still grow. With
        // widths 10 and 8 in 20 characters, 19 are used; a first heading that wants 12 would need
        // 21, so it stays at 10.
        if (used + wanted - column.width > width) continue;
        used += wanted - column.width;
        column.width = wanted;
    }
    // A second blank in each gap is given only if the widened columns leave room for it.
    return used + gaps <= width ? 2 : 1;
}

static std::string headingOf(const std::vector<ScreenColumn>& columns, std::size_t gap)
{
    std::vector<std::string> headings, rules;
    for (const ScreenColumn& column : columns) {
        headings.push_back(column.heading);
        rules.push_back(std::string(column.width, '-'));
    }
    // Short headings stand below so that they touch the rule. The rules use the widths that
    // fitColumns has set.
    return layOutRow(columns, gap, headings, Stand::below) + layOutRow(columns, gap, rules);
}

// A row as a list: the headings at the left, their values at the right.
static std::string listOf(const std::vector<ScreenColumn>& columns, const std::vector<std::string>& values,
                          std::size_t width)
{
    std::size_t longest = 0;
    for (const ScreenColumn& column : columns) longest = std::max(longest, charactersOf(column.heading) + 1);
    // At most half of the width goes to the headings, so that the values keep room; longer
    // headings wrap, or overflow if they are a single word.
    longest = std::min(longest, width / 2);
    const std::vector<ScreenColumn> sides{{"", longest, alignRight}, {"", width - longest - 1, alignLeft}};
    std::string lines;
    for (std::size_t i = 0; i < columns.size(); i++)
        lines += layOutRow(sides, 1, {columns[i].heading + ":", values[i]});
    return lines += '\n';
}

int formatTable(const TableSource& source, int widthWanted, const ShowLines& show)
{
    const std::size_t width = static_cast<std::size_t>(std::max(widthWanted, narrowest));
    TableReader reader{source};
    Table table = reader.takeHead();
    if (reader.rc) return reader.rc;
    const std::size_t gap = fitColumns(table.columns, width);
    // The title and headings wait here and go out with the first row, so a table without rows
    // shows nothing.
    std::string before = "\n";
    if (!table.title.empty()) before += table.title + "\n\n";
    if (gap) before += headingOf(table.columns, gap);
    bool hasRows = false;
    for (std::vector<std::string> values; reader.takeRow(values, table.columns.size()); hasRows = true)
        show(std::exchange(before, {}) +
             (gap ? layOutRow(table.columns, gap, values) : listOf(table.columns, values, width)));
    // In the list form each row already ends with an empty line.
    if (hasRows && gap) show("\n");
    return reader.rc;
}

void showTable(OutStreamDesc& stream, int width, const ShowLines& show)
{
    const auto read = [&stream](std::span<std::byte> buffer) { return outReadStream(stream, buffer); };
    // After bytes that do not parse, the start of the next record cannot be found, so the stream
    // cannot be read further. Other failures come from outReadStream, which reports a stream that
    // is cancelled already.
    if (formatTable(read, width, show) == notATable) outCancelStream(stream);
}
