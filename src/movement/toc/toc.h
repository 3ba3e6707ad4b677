// Tables of contents of backup sets: lists of the objects that a node's part of a set has, and where each lies. They
// are objects of their own in a storage pool, so that nobody needs the set's volumes to look for files.
//
//     TocEntries entries;                                       // what is written into the set, or read from it
//     if (TocRc rc = tocStore(storage, {set, node, nodeName, to}, entries, out)) return rc;
//
// Whoever wants to look loads some: in the background they become temporary tables, which all who ask for the same
// share.
//
//     std::uint32_t handle = 0;
//     if (TocRc rc = tocLoadTocSet({node, name, ImObject::objectSet, {set}}, out, handle)) return rc;
//     ... tocLoadGetStatus(handle, name, status) ...            // until it is there
//     if (TocRc rc = tocShowSet(handle, name, txn)) return rc;  // now every query of this transaction sees it
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "bitfile/bfgenset.h"
#include "db/tb.h"
#include "inventory/imtables.h"

class outStreamDesc;

enum TocRc : int { // fixed: shown
    tocOk = 0,
    tocNoMemory = 1,
    tocInternal = 2,
    tocAborted = 3,
    tocNoSession = 4, // with that handle
    tocNoLogSpace = 5,
    tocNoDbSpace = 6,
    tocWrongState = 7, // it is not loaded yet, or no longer
    tocLockConflict = 8,
    tocWriteFailed = 9,
    tocInUse = 10,
    tocReadFailed = 11,
    tocNoThread = 12,
    tocDamaged = 13,
    tocNotFound = 14,
    tocUnavailable = 15,
    tocWrongType = 16, // the object is nothing that has a table of contents
    tocCancelled = 17,
    tocOfOtherNode = 20,
    tocNoSpace = 22,
};

int tocStart(); // start step, after those of storage and sessions
void tocHalt();

inline constexpr const char* tocFilespaceOfSets = "$BACKUPSET$"; // as people see it

// ---- Storing -------------------------------------------------------------------------------------------------------

struct TocDestination { // as the policy of the node's domain says
    std::string domain{}, set{}, className{}, pool{};
    std::uint32_t managementClass = 0, copyGroup = 0;
};
enum class TocPolicy { found, noPolicy, noClass, noCopyGroup, noPool };
TocPolicy tocFindDestination(std::uint32_t node, const std::string& className,
                             TocDestination& destination); // or default

// What a table is going to have, staged until all of it is known.
class TocEntries
{
public:
    // While a set is written: the place of the next object is filled in later, and the object is added when it is
    // whole.
    BfSetPlace& placeOfNext();
    void add(const Verb& entry); // a filespace, or the object at that place
    // While one is read: each verb, with its place.
    void take(const Verb& verb, const BfSetPlace& place);

    // Once all places are known, and once only. tocNotFound: there are no more.
    [[nodiscard]] TocRc next(std::vector<std::byte>& record);
    [[nodiscard]] TocRc finish(); // also tells what has failed until now
    std::uint64_t count() const { return objects; }
    std::uint64_t bytes() const { return allBytes; }

private:
    void put(std::uint64_t number, std::uint32_t piece, std::string_view bytes);
    void putPlaces();

    TocRc failure = tocOk;
    std::unique_ptr<tbHandle> table;
    struct Awaited {
        BfSetPlace place{};
        std::uint64_t number = 0; // 0: there is no such object
    };
    std::deque<Awaited> awaited;
    std::uint64_t records = 0, objects = 0, allBytes = 0;
    std::vector<std::byte> object; // that was read, until its end shows whether it is whole
    BfSetPlace itsPlace;
    tbRow row; // the next one
    bool hasRow = false;
};

struct TocOfSet {
    std::uint64_t set = 0; // a node's part
    std::uint32_t node = 0;
    std::string nodeName{};
    TocDestination destination{};
};
// In place of an older one. A failure has been told, to the stream or to everybody.
[[nodiscard]] TocRc tocStore(BfSession& storage, const TocOfSet& of, TocEntries& entries, outStreamDesc* out);
// Reads the stored table once, and tells what is wrong with it.
[[nodiscard]] TocRc tocTest(std::uint64_t contents, const std::string& nodeName, outStreamDesc* out);

// ---- Loading -------------------------------------------------------------------------------------------------------

struct TocRequest {
    std::uint32_t node = 0;
    std::string nodeName{};
    ImObject type = ImObject::objectSet; // of the objects: sets, or tables of contents themselves
    std::vector<std::uint64_t> objects{};
    bool merges = false; // beside the backups that the node has in the same filespaces
};
// The handle can be one that the caller had before, which he gives up. Refusals are told.
[[nodiscard]] TocRc tocLoadTocSet(const TocRequest& request, outStreamDesc* out, std::uint32_t& handle);

struct TocStatus {
    enum Load : std::uint8_t { // fixed: sent
        loading = 1,
        loaded = 2,
        cancelled = 3,
        cancelling = 4,
        failed = 6
    } load = loading;
    std::uint8_t percent = 0;
};
inline constexpr std::uint16_t tocAskAfterSeconds = 3;
// Both only for the node that it was loaded for. The status also tells why it has failed.
[[nodiscard]] TocRc tocLoadGetStatus(std::uint32_t handle, const std::string& node, TocStatus& status);
[[nodiscard]] TocRc tocLoadCancel(std::uint32_t handle, const std::string& node);
void tocUnloadNodeSets(const std::string& node); // those with backups beside them, which may have changed

// ---- Looking -------------------------------------------------------------------------------------------------------

// The transaction sees the loaded objects from now on, in place of all that the inventory has. Only for its node.
[[nodiscard]] TocRc tocShowSet(std::uint32_t handle, const std::string& node, tmTxnDesc* txn);
// For a table of places: see imGetObjectPosition.
[[nodiscard]] TocRc tocOpenPosQuery(std::uint32_t handle, const std::string& node,
                                    std::unique_ptr<tbHandle>& positions);
// The sets whose tables were loaded.
[[nodiscard]] TocRc tocGetBaseObjIds(std::uint32_t handle, const std::string& node, std::vector<std::uint64_t>& sets);

struct TocOwner {
    std::uint32_t id = 0;
    std::string name{};
};
[[nodiscard]] TocRc tocLoadGetNodeInfo(std::uint32_t handle, TocOwner& node);

void tocShowVars(outStreamDesc* out);
enum class TocChange { none, expire, touch };
void tocShowSets(outStreamDesc* out, TocChange change = TocChange::none, std::uint32_t handle = 0);
