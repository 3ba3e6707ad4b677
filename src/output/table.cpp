// The form of tables in a stream, which peers parse: a head with the columns, then the values row by row. Six bytes
// before each value have its kind, its column's tag and its length.
#include "output/table.h"

#include <limits>

#include "kernel/bytes.h"
#include "kernel/check.h"
#include "kernel/controls.h"
#include "kernel/unicode.h"
#include "output/format.h"
#include "output/outmsg.h"

// Builds the bytes of a table in the order in which TableReader takes them apart. A Cell turns its
// value into a kind and bytes when it is made. The OutputTable constructor sends the head, putRow
// sends each row in one piece, and the destructor sends the end mark before its writer member ends
// the record. Nothing separates two rows: the reader counts cells.
static std::string number16(std::size_t value)
{
    std::string bytes(2, '\0');
    putBe16(bytes.data(), static_cast<std::uint16_t>(value));
    return bytes;
}

static std::string number32(std::uint32_t value)
{
    std::string bytes(4, '\0');
    putBe32(bytes.data(), value);
    return bytes;
}

// As much of the text as fits a length of 16 bits, in whole characters.
static std::string_view fitting(std::string_view text)
{
    // The byte at the cut shows whether a character would be split. If one of three bytes begins
    // at 65534, byte 65535 is inside it and the text is cut to 65534 bytes.
    std::size_t size = std::numeric_limits<std::uint16_t>::max();
    if (text.size() <= size) return text;
    while (isInsideCharacter(text[size])) size--;
    return text.substr(0, size);
}

static std::string withLength(std::string_view text) { return number16(fitting(text).size()).append(fitting(text)); }

static std::string dateBytes(Date value)
{
    return number16(static_cast<std::size_t>(value.fullYear())) + static_cast<char>(value.month) +
           static_cast<char>(value.day);
}

static std::string timeBytes(Date value)
{
    return {static_cast<char>(value.hour), static_cast<char>(value.minute), static_cast<char>(value.second)};
}

static bool hasDate(Date value) { return !value.isNone() && !value.isForever(); }

static std::string item(TableItem kind, std::uint16_t tag, std::string_view value = {})
{
    // The zero must be added as a char, since the literal "\0" would append nothing. The unsigned
    // 5 without a tag becomes 02 00 00 00 00 04 00 00 00 05.
    return static_cast<char>(kind) + number16(tag) + '\0' + withLength(value);
}

// Without this overload a literal would convert to bool, whose constructor is deleted.
Cell::Cell(const char* value) : Cell(std::string_view(value)) {}
Cell::Cell(std::string_view value) : Cell(itemText, strWithoutControls(value)) {}
Cell::Cell(const std::string& value) : Cell(std::string_view(value)) {}
Cell::Cell(Message<> word) : Cell(itemText, outGetMsgText(word)) {}
Cell::Cell(int value) : Cell(itemSigned, number32(static_cast<std::uint32_t>(value))) {}
Cell::Cell(unsigned value) : Cell(itemUnsigned, number32(value)) {}

// The value decides the kind: -7 goes as signed, 3000000000 as unsigned, 5000000000 and
// -3000000000 as text. The magnitude is computed unsigned because negating the lowest long would
// overflow.
Cell::Cell(long value)
{
    if (value == static_cast<int>(value))
        *this = Cell(static_cast<int>(value));
    else if (value > 0)
        *this = Cell(static_cast<unsigned long>(value));
    else
        *this = Cell("-" + outFmtNumber64(0 - static_cast<unsigned long>(value)));
}

Cell::Cell(unsigned long value)
{
    if (value == static_cast<unsigned>(value))
        *this = Cell(static_cast<unsigned>(value));
    else
        *this = Cell(outFmtNumber64(value));
}

Cell::Cell(double value, int decimals) : Cell(outFmtFloat(value, decimals)) {}

Cell::Cell(Date value)
{
    if (hasDate(value)) *this = Cell(itemDateTime, dateBytes(value) + timeBytes(value));
}

Cell Cell::dateOnly(Date value) { return hasDate(value) ? Cell(itemDate, dateBytes(value)) : Cell(); }

Cell Cell::list(std::vector<Cell> values)
{
    // The values must not be lists themselves: putRow writes the parts of one level only.
    Cell cell(itemListBegins, std::string());
    cell.parts = std::move(values);
    return cell;
}

OutputTable::OutputTable(OutStreamDesc* out, std::span<const Column> columns, std::string_view title)
    : out(out), writer(out, RecordKind::table)
{
    std::string head = number16(columns.size()) + withLength(title);
    for (const Column& column : columns) {
        const int alignmentCode = column.alignment + 1; // fixed: 1 left, 2 right, 3 centred
        head += number16(column.width) + static_cast<char>(alignmentCode);
        head += withLength(column.text.empty() ? outGetMsgText(column.heading) : std::string(column.text));
        tags.push_back(column.tag);
    }
    writer.append(head);
}

void OutputTable::putRow(std::span<const Cell> cells)
{
    // One cell too few or too many would shift all later values into wrong columns at the reader.
    KORB_CHECK(cells.size() == tags.size(), "OUTTAB01");
    std::string row;
    for (std::size_t i = 0; i < cells.size(); i++) {
        row += item(cells[i].kind, tags[i], cells[i].bytes);
        if (cells[i].kind != itemListBegins) continue;
        for (const Cell& part : cells[i].parts) row += item(part.kind, tags[i], part.bytes);
        row += item(itemListEnds, tags[i]);
    }
    writer.append(row);
}

// Ends the table. If memory for that is missing, the stream is cancelled; otherwise the reader would wait for ever.
OutputTable::~OutputTable()
{
    // An exception that left the destructor would end the program.
    try {
        writer.append(item(itemTableEnds, 0));
    } catch (const std::bad_alloc&) {
        if (out) outCancelStream(*out);
    }
}
