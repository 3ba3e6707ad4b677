// The result tables of queries. A query defines its columns once, with the formats that include them.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "command/names.h"
#include "output/table.h"

enum AdmShownIn : unsigned { inStandard = 1, inDetailed = 2, inGui = 4, inLong = 6, inAll = 7 };

template <typename Item> struct AdmColumn {
    Column column;
    unsigned shownIn;
    Cell (*value)(const Item&);
};

template <typename Item> class AdmTable
{
public:
    AdmTable(const AdmCmdDesc& cmd, std::span<const AdmColumn<Item>> all, AdmFormat format) : cmd(cmd)
    {
        static constexpr unsigned formats[] = {inStandard, inDetailed, inGui};
        for (const AdmColumn<Item>& column : all)
            if (column.shownIn & formats[static_cast<int>(format)]) columns.push_back(&column);
    }

    bool put(const Item& item) // false: the reader needs no more rows
    {
        if (!table) begin();
        std::vector<Cell> cells;
        for (const AdmColumn<Item>* const column : columns) cells.push_back(column->value(item));
        table->putRow(cells);
        return !table->isCancelled();
    }
    bool isEmpty() const { return !table; }

private:
    void begin()
    {
        std::vector<Column> heads;
        for (const AdmColumn<Item>* const column : columns) heads.push_back(column->column);
        table.emplace(cmd.out, heads);
    }

    const AdmCmdDesc& cmd;
    std::vector<const AdmColumn<Item>*> columns;
    std::optional<OutputTable> table;
};

// Shows the items, or reports that none matches.
template <typename Item>
AdmRc admShowAll(const AdmCmdDesc& cmd, std::type_identity_t<std::span<const AdmColumn<Item>>> columns,
                 AdmFormat format, const std::vector<Item>& items)
{
    AdmTable<Item> table(cmd, columns, format);
    for (const Item& item : items)
        if (!table.put(item)) break;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- Common values -------------------------------------------------------------------------------------------------

Cell admYesNo(bool value);
Message<> admSessionsAllowed(); // the kinds of sessions that are enabled
Cell admTextOrNone(const std::string& text);
template <typename Value> Cell admOrNone(const std::optional<Value>& value) { return value ? Cell(*value) : Cell(); }
Cell admNameList(const std::vector<std::string>& names);
Cell admByteCount(std::uint64_t bytes);                     // in megabytes if there are more than one
Cell admDaysSince(const std::optional<Date>& date);         // for people: "<1" for today
Cell admDaysSinceNumber(const std::optional<Date>& date);   // for programs
Cell admPasswordDays(std::optional<std::uint32_t> ownDays); // days a password is valid; null: the server's setting
