// Long names in their order, and the backups that have them. "Backup.Objects" has only references of these, which stand
// in no order there; so whoever lists the backups of a filespace merges two streams: the table's rows without its
// references, and these.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "inventory/imlongname.h"

class ImNameQuery
{
public:
    // The parts are a handle of its own. The caller has locked the filespace for reading.
    ImNameQuery(tbHandle& parts, std::uint32_t node, std::uint32_t fs, bool backwards)
        : parts(parts), node(node), fs(fs), backwards(backwards)
    {
    }
    // Begins with this name, or where it would stand. Without a low-level name: with all that have the high-level one.
    void from(std::string_view high, const std::optional<std::string_view>& low = {});
    [[nodiscard]] ImRc next(); // imEnd

    std::uint64_t id() const { return path.back().id; }
    std::string high() const;
    const std::string& low() const { return path.back().text; }

private:
    ImRc begin();
    ImRc enter(const std::string* text, bool exclusive);
    ImRc goOn();

    tbHandle& parts;
    const std::uint32_t node, fs;
    const bool backwards;
    bool hasBegun = false;
    std::vector<std::string> start;
    std::vector<NamePart> path; // from the top to the part where the name ends
};

// -1, 0 or 1, as "Backup.Objects" sorts them.
int imCompareBkNameKeys(const BackupObject& a, const BackupObject& b);

class ImBkNameQuery
{
public:
    // The bounds are those of a scan of the table, with full names; both begin with the same node and filespace.
    [[nodiscard]] ImRc open(tmTxnDesc* txn, const tbBounds& bounds, bool backwards = false);
    [[nodiscard]] ImRc next(BackupObject& row);          // with its names; imEnd
    std::uint64_t nameId() const { return names->id(); } // of the last row's name

private:
    struct Bound {
        std::vector<std::byte> key;
        int columns = 0;
        bool isExclusive = false;
        int compare(tbColumns row) const;
    };
    static Bound boundOf(tbColumns columns, bool isExclusive);
    int sideOf(tbColumns row) const;
    ImRc nextGroup();
    ImRc nextName();
    ImRc readVersions();
    template <typename... Column> std::optional<BackupObject> firstBeyond(int& rc, bool exclusive, Column... column);

    bool backwards = false;
    Bound nearBound, farBound; // as the query meets them
    std::optional<std::string> startHigh, startLow;
    tbScan parts, backups;
    BackupObject group; // the state and the type that are being read
    bool hasGroup = false;
    std::optional<ImNameQuery> names;
    std::vector<BackupObject> versions; // of the current name
    std::size_t read = 0;               // of them
};
