// Finds stored backups: a query returns the matching versions in one filespace, as far as the reader may see them.
//
//     ImBackupQuery query(txn, {node, owner}, {.node = node, .fs = fs, .high = "/dir/", .state = ImState::active});
//     ImRc rc;
//     while (!(rc = query.next())) ... query.row().low ...
//     if (rc != imEnd) return rc;                           // the result is incomplete
#pragma once

#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "bitfile/bf.h" // the order in which clients fetch files
#include "inventory/imaccess.h"
#include "inventory/imbackuprows.h"
#include "inventory/imfs.h"
#include "inventory/imlock.h"

enum class ImBackupTypes : std::uint8_t { // fixed: sent; other values are those of ImObject, for a single type
    files = 0,                            // also directories
    groups = 97,
    images = 98,
    all = 99,
};
std::vector<ImObject> imTypesOf(ImBackupTypes types); // in the order of a query
bool imIsOfTypes(ImObject type, ImBackupTypes types);

struct ImBackupsWanted {
    std::uint32_t node = 0, fs = 0;
    ImBackupTypes types = ImBackupTypes::files;
    ImPattern high{}, low{};
    std::uint32_t copyGroup = 0, managementClass = 0; // 0: any
    std::optional<ImState> state{};
    ImPattern owner{};
    Date pointInTime{};                  // only the version of each name that was active at that time
    Date insertedFrom{}, insertedTo{};   // inclusive
    std::optional<char> pathDelimiter{}; // if set, also finds the directories above the pattern's names
};

struct ImBackupPlace { // the position of a query
    ImState state = ImState::active;
    ImObject type = ImObject::any;
    std::string high{}, low{};
    std::uint32_t copyGroup = 0;
    std::uint64_t id = 0; // the last version returned; 0: no version of this name yet
};

// Active versions come first; versions of equal state are sorted by type. For a point in time the order is reversed.
class ImBackupQuery
{
public:
    // The transaction must outlive the query. From the first row on, the filespace cannot be changed, except in pauses.
    ImBackupQuery(TmTxnDesc* txn, ImReader reader, ImBackupsWanted wanted);
    // Starts the query at this name. Call it before the first row is read.
    void goOnAt(ImBackupPlace place);
    [[nodiscard]] ImRc next();
    const BackupObject& row() const { return *current; }
    // Releases the filespace until the next row is read. Names changed meanwhile may be missing, and a replaced version
    // may be returned again as inactive. False: a query for a point in time keeps its lock.
    bool pause();

private:
    struct Names {
        ImPattern high{}, low{};
    };
    struct Pass {
        ImState state = ImState::active;
        std::optional<ImObject> type{};
        Names names{};
    };
    void plan();
    void planWay(ImState state);
    static bool isAt(const Pass& pass, const ImBackupPlace& place);
    [[nodiscard]] ImRc begin();
    [[nodiscard]] ImRc open(const Pass& pass);
    [[nodiscard]] ImRc nextVersion();
    [[nodiscard]] ImRc nextOfTime();
    [[nodiscard]] ImRc chooseOfTime();
    // Drops `chosen` if the version that is active now was already active at the point in time.
    [[nodiscard]] ImRc dropIfActiveWas();
    [[nodiscard]] ImRc test(const BackupObject& row); // imNotFound: does not match
    bool hasWantedNames(const BackupObject& row) const;
    bool maySee(const BackupObject& row) const;

    TmTxnDesc* const txn;
    const ImReader reader;
    const ImBackupsWanted wanted;
    const bool hasTime;
    std::optional<ImFsLocked> locked; // from the first row on, except in pauses
    std::vector<AccessRule> rules;    // let the reader see other owners' objects
    std::optional<AccessRule> granted;

    std::deque<Pass> passes;
    bool isInPass = false;
    std::optional<ImBackupPlace> start;
    ImBackupRows rows;
    const BackupObject* ahead = nullptr; // the first version of the next name
    std::optional<BackupObject> chosen;  // with a point in time: the version of the current name
    const BackupObject* current = nullptr;
};

// Checks after a pause that the filespace still exists. The caller has locked it again. imLockConflict: it was deleted.
[[nodiscard]] ImRc imGoOnIn(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs);

// ---- Other attributes of a backup ----------------------------------------------------------------------------------

// The date on which the policy lets the version expire; noDate: not yet known, or never.
[[nodiscard]] ImRc imGetBackupExpiration(TmTxnDesc* txn, const BackupObject& backup, Date& expires);

// Where the object's data is, for reading many objects in the fastest order; zeros: unknown. `known`: a cache.
[[nodiscard]] ImRc imGetRtrvOrder(TmTxnDesc* txn, std::uint64_t id, BfOrder& order, class BfOrders* known = nullptr);

// Whether the reader may read a backup's data now: imOk, imNotAuthorized, or imNotFound if it is missing or expired.
[[nodiscard]] ImRc imRtrv(TmTxnDesc* txn, const ImReader& reader, std::uint64_t id);
