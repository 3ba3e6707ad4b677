// Tables of contents of backup sets and of images: lists of the objects that a node's part of a set has, and where each
// lies, or of the files in the image of a file server's file system. They are objects of their own in a storage pool,
// so that nobody needs the set's volumes, or the image, to look for files.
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
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "bitfile/bfgenset.h"
#include "db/tb.h"
#include "inventory/imobjectset.h"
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
    tocEmpty = 19, // it has no entries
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

class TocSource // what a table is going to have
{
public:
    virtual ~TocSource() = default;
    // Once all of it is known: also tells what has failed until now.
    [[nodiscard]] virtual TocRc finish() = 0;
    // Then, and once only. tocNotFound: there are no more.
    [[nodiscard]] virtual TocRc next(std::vector<std::byte>& record) = 0;
    virtual std::uint64_t count() const = 0;
    virtual std::uint64_t bytes() const = 0; // roughly
};

class TocEntries final : public TocSource // of a set, staged until all places are known
{
public:
    // While a set is written: the place of the next object is filled in later, and the object is added when it is
    // whole.
    BfSetPlace& placeOfNext();
    void add(const Verb& entry); // a filespace, or the object at that place
    // While one is read: each verb, with its place.
    void take(const Verb& verb, const BfSetPlace& place);

    struct Entry {
        std::uint64_t number = 0;
        std::vector<std::byte> verb{}; // as it was added
        BfSetPlace place{};            // a filespace has none
    };

    [[nodiscard]] TocRc finish() override; // and then all of them from the first one on, as often as is wanted
    [[nodiscard]] TocRc next(Entry& entry);
    [[nodiscard]] TocRc next(std::vector<std::byte>& record) override;
    std::uint64_t count() const override { return objects; }
    std::uint64_t bytes() const override { return allBytes; }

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

struct TocOf {
    std::uint64_t object = 0; // a node's part of a set, or an image
    std::uint32_t node = 0;
    std::string nodeName{};
    TocDestination destination{};
    std::uint32_t fs = imObjectSetFs;
    std::string filespace = tocFilespaceOfSets;
};
// In place of an older one. A failure has been told, to the stream or to everybody.
[[nodiscard]] TocRc tocStore(BfSession& storage, const TocOf& of, TocSource& entries, outStreamDesc* out);
// The same in the caller's transaction, which knows the object already.
[[nodiscard]] TocRc tocStoreWith(tmTxnDesc* txn, BfSession& storage, const TocOf& of, TocSource& entries,
                                 outStreamDesc* out);
// Reads the stored table once, and tells what is wrong with it.
[[nodiscard]] TocRc tocTest(std::uint64_t contents, const std::string& nodeName, outStreamDesc* out);

inline constexpr std::uint64_t tocNoPosition = UINT64_MAX; // fixed: stored
struct TocFile {                                           // of an image
    bool isDirectory = false;
    std::string path{}, name{};       // UTF-8; the path begins and ends with "/"
    std::string tokenPath{}, token{}; // as the file server itself calls it, where that is something else; both or none
    std::uint64_t size = 0;
    std::uint64_t number = 0, position = tocNoPosition; // of the file server: by these it finds the file in the image
    std::uint32_t modified = 0, changed = 0, accessed = 0; // seconds since 1970
};
// Gives each to the taker, until that answers false.
[[nodiscard]] TocRc tocReadToc(std::uint64_t contents, const std::string& nodeName, const std::string& filespace,
                               outStreamDesc* out, const std::function<bool(const TocFile&)>& take);

// ---- Loading -------------------------------------------------------------------------------------------------------

struct TocRequest {
    std::uint32_t node = 0;
    std::string nodeName{};
    ImObject type = ImObject::objectSet; // of the objects: sets, images, or tables of contents themselves
    std::vector<std::uint64_t> objects{};
    bool merges = false;              // beside the backups that the node has in the same filespaces
    std::uint32_t fs = imObjectSetFs; // of images
    std::string filespace = tocFilespaceOfSets;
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
// The sets whose tables were loaded, by their ids, with the names that their filespaces have there.
using TocSets = std::map<std::uint64_t, ImSetNames>;
[[nodiscard]] TocRc tocGetBaseObjIds(std::uint32_t handle, const std::string& node, TocSets& sets);

// A file of an image, by its key there, with the image that has it. tocNotFound
[[nodiscard]] TocRc tocGetObjInfo(std::uint32_t handle, const std::string& node, struct ImTocObject& found,
                                  TocFile& file);

struct TocOwner {
    std::uint32_t id = 0;
    std::string name{};
};
[[nodiscard]] TocRc tocLoadGetNodeInfo(std::uint32_t handle, TocOwner& node);

void tocShowVars(outStreamDesc* out);
enum class TocChange { none, expire, touch };
void tocShowSets(outStreamDesc* out, TocChange change = TocChange::none, std::uint32_t handle = 0);
