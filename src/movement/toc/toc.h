// Tables of contents: lists of the objects in a node's part of a backup set, or of the files in a file server's image.
// They are objects of their own in a storage pool, so that files can be found without the set's volumes or the image.
//
//     TocEntries entries;                                       // what is written into the set, or read from it
//     if (TocRc rc = tocStore(storage, {set, node, nodeName, to}, entries, out)) return rc;
//
// To find files, clients and commands have some of the tables loaded into temporary ones, in the background. A node's
// requests for the same tables share them.
//
//     std::uint32_t handle = 0;
//     if (TocRc rc = tocLoadTocSet({node, name, ImObject::objectSet, {set}}, out, handle)) return rc;
//     ... tocLoadGetStatus(handle, node, status) ...            // until they are loaded
//     if (TocRc rc = tocShowSet(handle, node, txn)) return rc;  // now the queries of this transaction see them
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "bitfile/bfgenset.h"
#include "db/tb.h"
#include "inventory/imobjectset.h"
#include "inventory/imtables.h"

class OutStreamDesc;

enum TocRc : int { // fixed: shown
    tocOk = 0,
    tocNoMemory = 1,
    tocInternal = 2,
    tocAborted = 3,
    tocNoSession = 4, // no session has that handle
    tocNoLogSpace = 5,
    tocNoDbSpace = 6,
    tocWrongState = 7, // the tables are not loaded yet, or no longer
    tocLockConflict = 8,
    tocWriteFailed = 9,
    tocInUse = 10,
    tocReadFailed = 11,
    tocNoThread = 12,
    tocDamaged = 13,
    tocNotFound = 14,
    tocUnavailable = 15,
    tocWrongType = 16, // the object can have no table of contents
    tocCancelled = 17,
    tocEmpty = 19,
    tocOfOtherNode = 20,
    tocNoSpace = 22,
};

int tocStart();
void tocHalt();

inline constexpr const char* tocFilespaceOfSets = "$BACKUPSET$"; // the name that messages show

// ---- Storing -------------------------------------------------------------------------------------------------------

struct TocDestination { // where a table is stored, by the policy of the node's domain
    std::string domain{}, set{}, className{}, pool{};
    std::uint32_t managementClass = 0, copyGroup = 0;
};
enum class TocPolicy { found, noPolicy, noClass, noCopyGroup, noPool };
TocPolicy tocFindDestination(std::uint32_t node, const std::string& className,
                             TocDestination& destination); // an empty `className`: the default class

class TocSource // the entries of a table that is to be stored
{
public:
    virtual ~TocSource() = default;
    // To be called when all entries are known. Returns the first failure so far.
    [[nodiscard]] virtual TocRc finish() = 0;
    // Gives the next entry, after finish(). tocNotFound: there are no more.
    [[nodiscard]] virtual TocRc next(std::vector<std::byte>& record) = 0;
    virtual std::uint64_t count() const = 0;
    virtual std::uint64_t bytes() const = 0; // the approximate size
};

class TocEntries final : public TocSource // the entries of a set, in a temporary table
{
public:
    // While a set is written: the place of the next object, which the set's output fills in.
    BfSetPlace& placeOfNext();
    void add(const Verb& entry); // a filespace, or the object whose place placeOfNext() has returned
    // While a set is read: takes each verb, with its place.
    void take(const Verb& verb, const BfSetPlace& place);
    void leaveOut() { object.clear(); } // the object that is being read, since it is damaged

    struct Entry {
        std::uint64_t number = 0;
        std::vector<std::byte> verb{};
        BfSetPlace place{}; // a filespace has none
    };

    [[nodiscard]] TocRc finish() override; // can be called again, to read all entries from the first one on
    [[nodiscard]] TocRc next(Entry& entry);
    [[nodiscard]] TocRc next(std::vector<std::byte>& record) override;
    std::uint64_t count() const override { return objects; }
    std::uint64_t bytes() const override { return allBytes; }

private:
    void put(std::uint64_t number, std::uint32_t piece, std::string_view bytes);
    void putPlaces();

    TocRc failure = tocOk;
    std::unique_ptr<TbHandle> table;
    struct Awaited {
        BfSetPlace place{};
        std::uint64_t number = 0; // 0: no object was added at this place
    };
    std::deque<Awaited> awaited;
    std::uint64_t records = 0, objects = 0, allBytes = 0;
    std::vector<std::byte> object;
    BfSetPlace itsPlace;
    TbRow row;
    bool hasRow = false;
};

struct TocOf {
    std::uint64_t object = 0; // a node's part of a set, or an image
    std::uint32_t node = 0;
    std::string nodeName{};
    TocDestination destination{};
    std::uint32_t fs = imObjectSetFs;
    std::string filespace = tocFilespaceOfSets;
};
// Stores the table, and deletes an older one of the same set. Reports failures to the log and, if given, to `out`.
[[nodiscard]] TocRc tocStore(BfSession& storage, const TocOf& of, TocSource& entries, OutStreamDesc* out);
// As tocStore, but in the caller's transaction.
[[nodiscard]] TocRc tocStoreWith(TmTxnDesc* txn, BfSession& storage, const TocOf& of, TocSource& entries,
                                 OutStreamDesc* out);
// Reads the stored table once, and reports what is wrong with it.
[[nodiscard]] TocRc tocTest(std::uint64_t contents, const std::string& nodeName, OutStreamDesc* out);

inline constexpr std::uint64_t tocNoPosition = UINT64_MAX; // fixed: stored
struct TocFile {                                           // a file in an image
    bool isDirectory = false;
    std::string path{}, name{};       // UTF-8; the path begins and ends with "/"
    std::string tokenPath{}, token{}; // the names as the file server writes them, if they differ; else both empty
    std::uint64_t size = 0;
    std::uint64_t number = 0, position = tocNoPosition;    // where the file server finds the file in the image
    std::uint32_t modified = 0, changed = 0, accessed = 0; // seconds since 1970
};
// Reads the table of an image, and gives each file to `take` until `take` returns false.
[[nodiscard]] TocRc tocReadToc(std::uint64_t contents, const std::string& nodeName, const std::string& filespace,
                               OutStreamDesc* out, const std::function<bool(const TocFile&)>& take);

// ---- Loading -------------------------------------------------------------------------------------------------------

struct TocRequest {
    std::uint32_t node = 0;
    std::string nodeName{};
    ImObject type = ImObject::objectSet; // the type of `objects`: sets, images, or tables of contents themselves
    std::vector<std::uint64_t> objects{};
    bool merges = false;              // also shows backups of the node
    std::uint32_t fs = imObjectSetFs; // the filespace of images
    std::string filespace = tocFilespaceOfSets;
};
// Begins to load the tables, or shares the tables of an earlier request. An older handle in `handle` is given up.
[[nodiscard]] TocRc tocLoadTocSet(const TocRequest& request, OutStreamDesc* out, std::uint32_t& handle);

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
// The next two routines are for the node that has loaded the tables. tocLoadGetStatus also tells why loading failed.
[[nodiscard]] TocRc tocLoadGetStatus(std::uint32_t handle, std::uint32_t node, TocStatus& status);
[[nodiscard]] TocRc tocLoadCancel(std::uint32_t handle, std::uint32_t node);
void tocUnloadNodeSets(std::uint32_t node); // only tables loaded with `merges`

// ---- Finding files -------------------------------------------------------------------------------------------------

// From now on the transaction sees the loaded objects, not the inventory. Only for the node that has loaded them.
[[nodiscard]] TocRc tocShowSet(std::uint32_t handle, std::uint32_t node, TmTxnDesc* txn);
// Opens the table of places, for imGetObjectPosition.
[[nodiscard]] TocRc tocOpenPosQuery(std::uint32_t handle, std::uint32_t node, std::unique_ptr<TbHandle>& positions);
// The sets whose tables are loaded, by their ids, with the names of their filespaces.
using TocSets = std::map<std::uint64_t, ImSetNames>;
[[nodiscard]] TocRc tocGetBaseObjIds(std::uint32_t handle, std::uint32_t node, TocSets& sets);

// Finds a file of an image by the key in `found`, which also gets the image. tocNotFound: there is no such file.
[[nodiscard]] TocRc tocGetObjInfo(std::uint32_t handle, std::uint32_t node, struct ImTocObject& found, TocFile& file);

struct TocOwner {
    std::uint32_t id = 0;
    std::string name{};
};
[[nodiscard]] TocRc tocLoadGetNodeInfo(std::uint32_t handle, TocOwner& node);

void tocShowVars(OutStreamDesc* out);
enum class TocChange { none, expire, touch };
void tocShowSets(OutStreamDesc* out, TocChange change = TocChange::none, std::uint32_t handle = 0);
