// Long names in order, and the backups with these names. In "Backup.Objects" their rows have only references, which are
// not sorted by name.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "inventory/imlongname.h"

class ImNameQuery
{
public:
    // `parts`: a handle that nothing else uses during the query. The caller has locked the filespace for reading.
    ImNameQuery(TbHandle& parts, std::uint32_t node, std::uint32_t fs, bool backwards)
        : parts(parts), node(node), fs(fs), backwards(backwards)
    {
    }
    // Starts at this name or the next one.
    void from(std::string_view high, const std::optional<std::string_view>& low = {});
    [[nodiscard]] ImRc next();

    std::uint64_t id() const { return path.back().id; }
    std::string high() const;
    const std::string& low() const { return path.back().text; }

private:
    ImRc begin();
    ImRc enter(const std::string* text, bool exclusive);
    ImRc goOn();

    TbHandle& parts;
    const std::uint32_t node, fs;
    const bool backwards;
    bool hasBegun = false;
    std::vector<std::string> start;
    std::vector<NamePart> path; // from the top to the last part of the name
};

// Compares the keys of two backups in the order of "Backup.Objects". Returns -1, 0 or 1.
int imCompareBkNameKeys(const BackupObject& a, const BackupObject& b);

class ImBkNameQuery
{
public:
    // `bounds`: as for a scan of the table, with full names, and both with the same node and filespace.
    [[nodiscard]] ImRc open(TmTxnDesc* txn, const TbBounds& bounds, bool backwards = false);
    [[nodiscard]] ImRc next(BackupObject& row);          // with full names
    std::uint64_t nameId() const { return names->id(); } // of the last row

private:
    struct Bound {
        std::vector<std::byte> key;
        int columns = 0;
        bool isExclusive = false;
        int compare(TbColumns row) const;
    };
    static Bound boundOf(TbColumns columns, bool isExclusive);
    int sideOf(TbColumns row) const;
    ImRc nextGroup();
    ImRc nextName();
    ImRc readVersions();
    template <typename... Column> std::optional<BackupObject> firstBeyond(TbRc& rc, bool exclusive, Column... column);

    bool backwards = false;
    Bound nearBound, farBound; // in the query's direction
    std::optional<std::string> startHigh, startLow;
    TbScan parts, backups;
    BackupObject group; // the current state and type
    bool hasGroup = false;
    std::optional<ImNameQuery> names;
    std::vector<BackupObject> versions;
    std::size_t read = 0;
};
