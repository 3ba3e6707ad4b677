// Encodes the columns of a row for the extract, in the form in which storage agents get rows, too.
#include "start/extract/tbxirow.h"

#include <algorithm>

#include "inventory/imlongname.h"
#include "kernel/bytes.h"
#include "output/outmsg.h"

// Turns one stored row at a time into the bytes to be sent. encode() decodes the row into
// `columns`, applies the rule of its table, and appends the chosen columns to one reused buffer,
// where `size` marks the end. The rule's add routine then appends values looked up elsewhere; it
// reads `columns`, so it must run from within encode(). A false from any step means that the row
// cannot be sent.
TbxiRow::TbxiRow(bool hasEventRetention)
    : hasEventRetention(hasEventRetention), txn(HERE), texts(tbMaxRecord), encoded(tbxiLongestRow)
{
}

bool TbxiRow::put(TbColumns values)
{
    const int added = tbNetEncodeCols(values, std::span(encoded).subspan(size));
    if (added < 0) return false;
    size += static_cast<std::size_t>(added);
    return true;
}

bool TbxiRow::putText(std::string_view text)
{
    // One byte for the type and two for the length precede the text, so "abc" takes 6 bytes.
    if (encoded.size() - size < 3 + text.size()) return false;
    encoded[size] = static_cast<std::byte>(TbColType::text);
    putBe16(&encoded[size + 1], static_cast<std::uint16_t>(text.size()));
    std::memcpy(&encoded[size + 3], text.data(), text.size());
    size += 3 + text.size();
    return true;
}

bool TbxiRow::addFilespace()
{
    const auto node = static_cast<std::uint32_t>(columns[0].number()),
               fs = static_cast<std::uint32_t>(columns[1].number());
    // Keeps the last file space, so a run of rows from the same one needs a single fetch.
    if (filespace.node != node || filespace.id != fs) {
        Filespace found{.node = node, .id = fs};
        const TbRc rc = filespaces.fetch(txn, found);
        // A file space that is not found is no error; the row is still sent.
        if (rc != tbOk && rc != tbNotFound) {
            tbTell(HERE, rc);
            return false;
        }
        filespace = found;
    }
    const TbColValue added[] = {tbfield::get(filespace.delimiter), tbfield::get(filespace.nameCode)};
    return put(added);
}

bool TbxiRow::addToArchive()
{
    static constexpr std::size_t type = 2, stored = 7, retention = 18;
    // A retention value of the size of a Date is sent as it is. Otherwise the stored date stands
    // in for it, unless event retention is possible: then an empty value is sent.
    TbColValue since = columns[retention];
    if (imIsObjectSet(ImObject(columns[type].number())))
        since = nullptr;
    else if (since.text().size() != sizeof(Date))
        since = hasEventRetention ? TbColValue() : columns[stored];
    return addFilespace() && put({&since, 1});
}

bool TbxiRow::addToBackup()
{
    static constexpr std::size_t highName = 4, lowName = 5, object = 7, groupMap = 16;
    if (columns[highName].isNull() || columns[lowName].isNull()) {
        outDiagf(HERE, "Object %llu has no name.", static_cast<unsigned long long>(columns[object].number()));
        return false;
    }
    if (!addFilespace() || !put({&columns[groupMap], 1})) return false;
    static constexpr TbColValue none[2]{};
    std::string high(columns[highName].text()), low(columns[lowName].text());
    // Both name columns are sent in any case, as the reader was told a fixed number of columns.
    if (!imIsLongNameReference(high)) return put(none);
    const ImRc rc = imFetchLongName(txn, static_cast<std::uint32_t>(columns[0].number()),
                                    static_cast<std::uint32_t>(columns[1].number()), high, low);
    if (rc == imOk) return putText(high) && putText(low);
    // The row is kept with its short names and does not count as missing.
    outDiagf(HERE, "Error %d fetching the long name of object %llu; it is called %s %s instead.", rc,
             static_cast<unsigned long long>(columns[object].number()), high.c_str(), low.c_str());
    return put(none);
}

std::optional<TbBytes> TbxiRow::encode(const TbxiTable& table, const TbNode& leaf, int index)
{
    // The columns run through key and data, so both are joined before decoding.
    std::vector<std::byte> stored = leaf.fullKey(index);
    const TbBytes data = leaf.record(index).data;
    stored.insert(stored.end(), data.begin(), data.end());
    columns.assign(static_cast<std::size_t>(table.counts.columns), {});
    size = 0;
    bool isWhole = tbDecodeCols(stored, columns, texts) >= 0;
    if (isWhole && table.rule->isWanted && !table.rule->isWanted(columns)) return TbBytes();
    // With most = 64, a row of 70 columns is cut to its first 64.
    if (isWhole && table.rule->columns.empty())
        isWhole = put(std::span(columns).first(std::min(columns.size(), std::size_t(table.rule->most))));
    for (const int column : table.rule->columns)
        isWhole = isWhole && put({&columns[static_cast<std::size_t>(column)], 1});
    if (isWhole && table.rule->add) isWhole = (this->*table.rule->add)();
    return isWhole ? std::optional(TbBytes(encoded).first(size)) : std::nullopt;
}
