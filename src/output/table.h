// The tables that queries answer with. A query declares its columns once and adds its rows.
//
//     static constexpr Column columns[] = {{HD_NODE_NAME, 20}, {HD_DAYS, 8, alignRight}, {HD_LOCKED, 6}};
//     OutputTable table(cmd.out, columns);
//     for (...) table.row(node.name, node.days, node.locked ? RESP_YES : RESP_NO);
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kernel/date.h"
#include "kernel/message.h"
#include "output/streamwriter.h"

enum Alignment : std::uint8_t { alignLeft, alignRight, alignCentre };

enum TableItem : std::uint8_t { // the parts of a row in the stream; fixed
    itemListBegins = 0,
    itemText = 1,
    itemUnsigned = 2,
    itemSigned = 3,
    itemDate = 10,
    itemTime = 11,
    itemDateTime = 12,
    itemEmpty = 253,
    itemListEnds = 254,
    itemTableEnds = 255,
};

struct Column {
    constexpr Column(Message<> heading, std::uint16_t width, Alignment alignment = alignLeft, std::uint16_t tag = 0)
        : heading(heading), width(width), alignment(alignment), tag(tag)
    {
    }
    // A column with a heading that is not in the message file.
    constexpr Column(std::string_view text, std::uint16_t width, Alignment alignment = alignLeft, std::uint16_t tag = 0)
        : text(text), width(width), alignment(alignment), tag(tag)
    {
    }
    Message<> heading{0};
    std::string_view text;
    std::uint16_t width; // in characters
    Alignment alignment;
    std::uint16_t tag; // names the column to existing programs, and never changes; 0: none, as for all new columns
};

class Cell
{
public:
    Cell() = default;
    Cell(const char* value);
    Cell(std::string_view value);
    Cell(const std::string& value);
    Cell(Message<> word);
    Cell(bool value) = delete;
    Cell(int value);
    Cell(unsigned value);
    Cell(long value); // values beyond 32 bits are sent as text
    Cell(unsigned long value);
    Cell(double value, int decimals);
    Cell(Date value); // date and time; an empty cell for noDate and foreverDate
    static Cell dateOnly(Date value);
    static Cell list(std::vector<Cell> values); // several values in one cell: Cell::list({12u, RESP_MBYTES})

private:
    friend class OutputTable;
    Cell(TableItem kind, std::string bytes) : kind(kind), bytes(std::move(bytes)) {}

    TableItem kind = itemEmpty;
    std::string bytes; // the value in its stream form
    std::vector<Cell> parts;
};

// A table on a stream. Other output for the stream waits until the table ends.
class OutputTable
{
public:
    OutputTable(OutStreamDesc* out, std::span<const Column> columns, std::string_view title = {});
    ~OutputTable();
    OutputTable(const OutputTable&) = delete;
    OutputTable& operator=(const OutputTable&) = delete;

    template <typename... Values> void row(const Values&... values) { putRow({Cell(values)...}); }
    void putRow(std::span<const Cell> cells); // one cell for each column
    void putRow(std::initializer_list<Cell> cells) { putRow(std::span(cells.begin(), cells.size())); }

    bool isCancelled() const { return writer.isCancelled(); } // no reader is left: a long query can stop

private:
    OutStreamDesc* const out;
    std::vector<std::uint16_t> tags;
    StreamWriter writer;
};
