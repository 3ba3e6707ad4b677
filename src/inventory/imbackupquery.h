// Finding stored backups: a query gives the versions in one filespace that are wanted, one after the other, and only
// those that the reader may see.
//
//     ImBackupQuery query(txn, {node, owner}, {.node = node, .fs = fs, .high = "/dir/", .state = ImState::active});
//     ImRc rc;
//     while (!(rc = query.next())) ... query.row().low ...
//     if (rc != imEnd) return rc;                           // these were not all
//
// It reads no more of the filespace than its patterns begin alike with: one folder is listed as fast among a hundred
// million objects as alone.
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

enum class ImBackupTypes : std::uint8_t { // fixed: sent; any other number is that of an ImObject, which is meant alone
    files = 0,                            // and directories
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
    Date pointInTime{};                  // of each name only the version that was the active one then
    Date insertedFrom{}, insertedTo{};   // both included
    std::optional<char> pathDelimiter{}; // also the directories on the way to what the high-level pattern names
};

struct ImBackupPlace { // where a query stood
    ImState state = ImState::active;
    ImObject type = ImObject::any;
    std::string high{}, low{};
    std::uint32_t copyGroup = 0;
    std::uint64_t id = 0; // of the version that it has given; 0: none of this name counts as given
};

// Each type by itself: the active versions first, directories before files. With a point in time all goes backwards.
class ImBackupQuery
{
public:
    // The transaction lasts longer. Until the query's end or a pause nobody changes anything in the filespace.
    ImBackupQuery(tmTxnDesc* txn, ImReader reader, ImBackupsWanted wanted);
    // Before the first row: begins with this name, or with what comes after it when it is gone.
    void goOnAt(ImBackupPlace place);
    [[nodiscard]] ImRc next(); // imEnd; imLockConflict, ...
    const BackupObject& row() const { return *current; }
    // Others get at the filespace until the next row, which comes behind the last. What they rename meanwhile can be
    // missing, and a version that they replace can come a second time, as an inactive one. False: with a point in time
    // nothing may be missing, so the query keeps its lock to its end.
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
    [[nodiscard]] ImRc dropIfActiveWas();             // the chosen one
    [[nodiscard]] ImRc test(const BackupObject& row); // imNotFound: it is not wanted
    bool hasWantedNames(const BackupObject& row) const;
    bool maySee(const BackupObject& row) const;

    tmTxnDesc* const txn;
    const ImReader reader;
    const ImBackupsWanted wanted;
    const bool hasTime;
    std::optional<ImFsLocked> locked; // since the begin
    std::vector<AccessRule> rules;    // that let the reader see what others own
    std::optional<AccessRule> granted;

    std::deque<Pass> passes; // the current one, and those that are still to come
    bool isInPass = false;
    std::optional<ImBackupPlace> start;
    ImBackupRows rows;
    const BackupObject* ahead = nullptr; // the first version of the next name
    std::optional<BackupObject> chosen;  // of the versions of one name
    const BackupObject* current = nullptr;
};

// For a query that has its lock again after a pause. imLockConflict: the filespace has gone; a part is not the whole.
[[nodiscard]] ImRc imGoOnIn(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs);

// ---- What else is known of a backup --------------------------------------------------------------------------------

// When policy lets it go; none: not while things are as they are.
[[nodiscard]] ImRc imGetBackupExpiration(tmTxnDesc* txn, const BackupObject& backup, Date& expires);

// Where it is read from; with the option for shared objects that is where its data really lies. Zeros: nobody knows.
// Who asks for many objects hands over what he has learned.
[[nodiscard]] ImRc imGetRtrvOrder(tmTxnDesc* txn, std::uint64_t id, BfOrder& order, class BfOrders* known = nullptr);

// Whether the reader may have the data of a backup now. imNotFound: there is none, or its client has deleted it;
// imNotAuthorized.
[[nodiscard]] ImRc imRtrv(tmTxnDesc* txn, const ImReader& reader, std::uint64_t id);
