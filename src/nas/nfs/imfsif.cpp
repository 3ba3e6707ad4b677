// Makes a tree of folders from the inventory's rows: a folder has the objects whose high-level name is its path.
#include "nas/nfs/imfsif.h"

#include <algorithm>
#include <atomic>
#include <deque>

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "bitfile/bfquery.h"
#include "inventory/imfs.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "kernel/bytes.h"
#include "kernel/unicode.h"
#include "nas/nfs/imfsif_private.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "platform/mutex.h"

// ---- Numbers -------------------------------------------------------------------------------------------------------

static constexpr std::uint64_t rootBits = kvsBackupRoot | kvsArchiveRoot;

// Numbers with one of the two top bits are places made up here: a root, a node or a filespace.
// Other numbers are ids of stored objects in the inventory, so these must stay below
// 0x4000000000000000.
static bool isVirtual(std::uint64_t id) { return id & rootBits; }
static std::uint64_t rootOf(std::uint64_t id) { return id & rootBits; }
static std::uint32_t nodeOf(std::uint64_t id) { return static_cast<std::uint32_t>((id & ~rootBits) >> 32); }
static std::uint32_t fsOf(std::uint64_t id) { return static_cast<std::uint32_t>(id); }
// The root has the top two bits, the node the next 30 and the filespace the lower 32. Node 5 with
// filespace 2 under the backup root is 0x8000000500000002; with filespace 0 the number means the
// node, and with node 0 as well the root. A node number of 2^30 or more would run into the root
// bits.
static std::uint64_t placeOf(std::uint64_t root, std::uint32_t node, std::uint32_t fs = 0)
{
    return root | std::uint64_t{node} << 32 | fs;
}

std::uint32_t imfsifEncodeIno32(std::uint64_t id)
{
    const auto high = static_cast<std::uint32_t>(id >> 32), low = static_cast<std::uint32_t>(id);
    if (!isVirtual(id)) return low & 0x3FFFFFFF;
    // Keeps the root bits, 14 bits of the node and 16 bits of the filespace: 0x8000000500000002
    // becomes 0x80050002. Stored objects have the two top bits clear, so they cannot meet a place.
    // The number cannot be turned back, as ids that differ in the bits left out share one.
    return (high & 0xC0000000) | (high & 0x3FFF) << 16 | (low & 0xFFFF);
}

// ---- Statistics ----------------------------------------------------------------------------------------------------

static std::atomic<unsigned> objectsAsked, namesAsked, scansOpened, foldersRead;

void imfsifShowStatistics(OutStreamDesc* out)
{
    outPrintf(out, "lookupObject    : %u~openDirScan     : %u~lookupInParent  : %u~populate_rd_tbl : %u~~",
              objectsAsked.load(), scansOpened.load(), namesAsked.load(), foldersRead.load());
}

// ---- Attributes from clients ---------------------------------------------------------------------------------------

std::uint16_t KvsAttributes::number16(std::size_t offset) const
{
    // Numbers that reach past the end of the client's data read as 0, so short attributes give
    // zeros rather than an error.
    return offset + 2 <= info.size() ? be16(&info[offset]) : std::uint16_t{0};
}
std::uint64_t KvsAttributes::number64(std::size_t offset) const
{
    return offset + 8 <= info.size() ? be64(&info[offset]) : 0;
}

KvsAttributes::Form KvsAttributes::form() const
{
    constexpr std::size_t fixedSize = 18;
    // The size is tested first, because bytes 2 and 5 are read without a further check. Byte 2 is
    // the length of the fixed part; the platform's part begins right behind it.
    if (info.size() < fixedSize || static_cast<std::uint8_t>(info[2]) < fixedSize) return none;
    return info[5] == unixForm ? unixForm : info[5] == windowsForm ? windowsForm : none;
}

static std::size_t platformPart(std::string_view info) { return static_cast<std::uint8_t>(info[2]); }

std::uint32_t KvsAttributes::number32(std::size_t place) const
{
    // Places count from the start of the platform's part: with a fixed part of 18 bytes, place 5
    // is read from bytes 23 to 26. Call this and time() only after form() has found a known form,
    // since platformPart reads byte 2 unchecked.
    const std::size_t offset = platformPart(info) + place;
    return offset + 4 <= info.size() ? be32(&info[offset]) : 0;
}
std::uint64_t KvsAttributes::time(std::size_t place) const { return number64(platformPart(info) + place); }

// Prefers the size that the client told. For other clients it is what is stored less the header:
// 1000 bytes with a header of 79 give 921. A header size that is missing or 0xFFFF takes nothing
// off, and the minimum stops a header larger than the object from wrapping below zero.
std::uint64_t kvsSizeOf(const KvsStored& stored)
{
    constexpr std::uint16_t unknown = 0xFFFF;
    const KvsAttributes attributes(stored.info);
    if (attributes.form() != KvsAttributes::none) return attributes.size();
    const std::uint16_t header = stored.object.headerSize.value_or(unknown);
    return stored.storedBytes - (header == unknown ? 0 : std::min<std::uint64_t>(header, stored.storedBytes));
}

// Gives owner, group and others the same rights. Either of the bits 1 and 2 also brings the right
// to execute, without which a folder could not be entered: 1 gives 0555 and 3 gives 0777.
static std::uint32_t nfsModeFromPerm(std::uint32_t bits)
{
    return (bits & 1 ? 0444 : 0) | (bits & 2 ? 0222 : 0) | (bits & 3 ? 0111 : 0) | (bits & 4 ? 07000 : 0);
}

static std::int64_t secondsOf(std::uint64_t windowsTime) // since 1970
{
    constexpr std::uint64_t from1601To1970 = 116'444'736'000'000'000, second = 10'000'000;
    // Times before 1970, and the 0 that a short description yields, become 0; the unsigned
    // subtraction would otherwise wrap to a huge number. 116'444'736'010'000'000 gives 1.
    return static_cast<std::int64_t>((std::max(windowsTime, from1601To1970) - from1601To1970) / second);
}

// Takes what korb-backup tells as a text: mode, owner, group, time and size, and the target of a link.
static void takeText(const std::string& info, KvsObject& object)
{
    // Works on a copy, since sscanf may fill some fields before it fails. The object changes only
    // when the whole text could be read.
    KvsObject told = object;
    long long modifiedNs = 0;
    int end = 0;
    // %n stores the position only after the five numbers before it were matched, so an `end` of 0
    // means that the text has another form. The size is skipped here because kvsSizeOf supplies
    // it.
    std::sscanf(info.c_str(), "%o %u %u %lld %*u%n", &told.mode, &told.uid, &told.gid, &modifiedNs, &end);
    if (!end) return; // another client's
    if ((told.mode & 0170000) == 0120000) {
        told.type = KvsType::link;
        // One separator stands between the size and the target. In "120777 0 0 0 4" `end` is 14
        // and the target starts at 15; the minimum keeps the pointer inside the text when nothing
        // follows.
        told.target = info.c_str() + std::min<std::size_t>(end + 1, info.size()); // a zero ends it
    }
    const bool hasAcl = info.find("system.posix_acl_access") != info.npos; // which can shut people out
    // With an access list only the owner's rights and the special bits remain: 0100644 becomes
    // 0600, and 0644 without a list. The bits for the file type go in both cases, as the type is
    // kept apart.
    told.mode &= hasAcl ? 07700 : 07777;
    told.modified = modifiedNs / 1'000'000'000;
    object = told;
}

static void takeAttributes(const KvsStored& stored, KvsObject& object)
{
    constexpr std::uint32_t nobody = 1'000'000, windowsPart = 7;
    const KvsAttributes attributes(stored.info);
    // The insertion time stands in for times that the client's data does not give. If no form
    // below fits, it stays, together with the mode 0555 and owner 0 that KvsObject starts with.
    object.accessed = object.modified = object.changed = dateToTime(stored.inserted);
    if (attributes.form() == KvsAttributes::unixForm) {
        object.mode = nfsModeFromPerm(attributes.number32(5));
        object.uid = attributes.number32(9);
        object.gid = attributes.number32(13);
        object.modified = attributes.number32(17);
        object.changed = attributes.number32(21);
        object.accessed = attributes.number32(29);
    }
    if (attributes.form() == KvsAttributes::windowsForm && attributes.number32(0) >> 24 == windowsPart) {
        // These octal modes have bits for others alone, so readers get their access as strangers
        // to the made-up owner: 05 lets them list and enter a folder, 04 read a file.
        object.mode = stored.object.type == ImObject::directory ? 05 : 04;
        object.uid = object.gid = nobody;
        object.accessed = secondsOf(attributes.time(33));
        object.modified = object.changed = secondsOf(attributes.time(41));
    }
    if (attributes.form() == KvsAttributes::none) takeText(stored.info, object);
}

// ---- Stored objects ------------------------------------------------------------------------------------------------

template <typename Row> static bool takeRow(TmTxnDesc* txn, ImRc rc, Row& row, KvsStored& stored)
{
    if (rc || imFetchInfo(txn, row) != imOk) return false;
    BfObjectState state;
    // An object for which the storage has no state is still accepted; other failures make it
    // unreadable.
    if (const BfRc failed = bfGetObjectState(txn, stored.object.id, state); failed && failed != bfNotFound)
        return false;
    stored.inserted = row.inserted;
    stored.info = row.info;
    stored.storedBytes = state.size;
    return imFetchLongName(txn, row.node, row.fs, stored.object.high, stored.object.low) == imOk;
}

// Goes from the general entry to the backup or archive row, whose result code takeRow checks
// before it uses the row. Objects that are neither folder nor file are refused here, which keeps
// them out of the tree. After false, `stored` may be partly filled.
bool kvsReadStored(TmTxnDesc* txn, std::uint64_t id, KvsStored& stored)
{
    if (imGetObject(txn, id, stored.object) != imOk) return false;
    const ImObject type = stored.object.type;
    if (type != ImObject::directory && type != ImObject::file) return false;
    BackupObject backup;
    ArchiveObject archive;
    if (stored.object.copy == ImCopy::backup) return takeRow(txn, imGetBackupRow(txn, id, backup), backup, stored);
    return stored.object.copy == ImCopy::archive && takeRow(txn, imGetArchiveRow(txn, id, archive), archive, stored);
}

// ---- Folders -------------------------------------------------------------------------------------------------------

namespace
{
// Names the place in the inventory where the contents of a folder are found. openFolder fills it,
// and findParent moves `path` one level up to search there.
struct Folder { // of stored objects
    std::uint64_t root = 0;
    std::uint32_t node = 0, fs = 0;
    std::string path{}; // without a delimiter at its end; empty: the filespace itself
    char delimiter = '/';
    bool isUnicode = false;

    std::vector<std::string> highNames() const;
    std::string stored(std::string name) const { return isUnicode ? name + std::string(unicodeTag) : name; }
};
} // namespace

// Clients may store the high-level name with or without a delimiter at its end, so both are
// searched: "/home" and "/home/", or "" and "/" for the filespace itself. The Unicode tag goes
// behind the delimiter. readFolder relies on the longer name being last.
std::vector<std::string> Folder::highNames() const { return {stored(path), stored(path + delimiter)}; }

static std::string_view trimmed(std::string_view name, char delimiter)
{
    // The tag has to go first, as it stands behind the delimiters that are cut next. The result
    // points into the caller's text and must not outlive it.
    name = withoutUnicodeTag(name);
    while (name.ends_with(delimiter)) name.remove_suffix(1);
    return name;
}

// "/docs/" becomes "docs". A name of delimiters alone becomes empty, and addStored drops such
// entries.
static std::string entryName(std::string_view low, char delimiter)
{
    low = trimmed(low, delimiter);
    while (low.starts_with(delimiter)) low.remove_prefix(1);
    return std::string(low);
}

// Finds where the inventory has the objects of a folder.
static bool openFolder(TmTxnDesc* txn, std::uint64_t id, Folder& folder)
{
    KvsStored stored;
    if (isVirtual(id)) {
        // The path stays empty, which makes the search begin at the top of the filespace.
        folder = {.root = rootOf(id), .node = nodeOf(id), .fs = fsOf(id)};
    } else {
        if (!kvsReadStored(txn, id, stored) || stored.object.type != ImObject::directory) return false;
        const bool isBackup = stored.object.copy == ImCopy::backup;
        folder = {isBackup ? kvsBackupRoot : kvsArchiveRoot, stored.object.node, stored.object.fs};
    }
    Filespace fs;
    // Roots and nodes end here with false, because they hold no stored objects. Callers use that
    // to tell them from filespaces and stored folders.
    if (!folder.node || !folder.fs || imGetFsDefinition(txn, folder.node, folder.fs, fs) != imOk) return false;
    folder.delimiter = static_cast<char>(fs.delimiter.value_or('/'));
    folder.isUnicode = fs.isUnicode();
    // Joins the two names with exactly one delimiter, however they were stored: "/home/" and
    // "/ann" give "/home/ann", an empty high-level name and "/home" give "/home".
    if (!isVirtual(id))
        folder.path = std::string(trimmed(stored.object.high, folder.delimiter)) + folder.delimiter +
                      entryName(stored.object.low, folder.delimiter);
    return true;
}

// The order matters in findStored: where a folder and a file have the same names, the folder is
// found.
static constexpr ImObject shownTypes[] = {ImObject::directory, ImObject::file};

// Adds an archive to a folder's entries. Of archives with the same name, all but the last get a number behind it.
static void nameApart(std::vector<KvsEntry>& entries, const std::string& name, std::uint64_t id)
{
    // Compares with the last entry alone, so equal names must come one after another. Archives 7,
    // 9 and 12 named "a" end as "a.7", "a.9" and "a": an entry gets its number when the next one
    // arrives, and the last keeps the plain name by which findParent finds it.
    if (!entries.empty() && entries.back().name == name)
        entries.back().name += '.' + std::to_string(static_cast<std::uint32_t>(entries.back().id));
    entries.push_back({id, name});
}

// Appends to `entries`, first for one form of the high-level name, then for the other. After an
// error the entries found so far remain, so callers must discard them.
static TbRc addStored(TmTxnDesc* txn, const Folder& folder, ImObject type, std::vector<KvsEntry>& entries)
{
    TbRc rc = tbOk;
    for (const std::string& high : folder.highNames()) {
        // Of backups only the active ones are listed, while archives have no such state and may
        // share a name; hence the numbers from nameApart.
        if (folder.root == kvsBackupRoot) {
            for (const BackupObject& row :
                 backupObjects.scan(txn, rc, folder.node, folder.fs, ImState::active, type, high))
                entries.push_back({row.id, entryName(row.low, folder.delimiter)});
        } else {
            for (const ArchiveObject& row : archiveObjects.scan(txn, rc, folder.node, folder.fs, type, high))
                if (!row.inserted.isNone()) nameApart(entries, entryName(row.low, folder.delimiter), row.id);
        }
        if (rc) return rc;
    }
    // An empty name belongs to the object for the filespace's own top folder, stored as "/"; left
    // in, the folder would contain itself.
    std::erase_if(entries, [](const KvsEntry& entry) { return entry.name.empty(); });
    return rc;
}

static constexpr std::string_view fsPrefix = "filespace-";

static bool isShown(const Filespace& fs)
{
    return fs.type.find("API") == fs.type.npos && fs.type.find("SYSTEM") == fs.type.npos;
}

// Lists what a folder has. `foldersOnly`: only the folders in it.
static bool readFolder(TmTxnDesc* txn, std::uint64_t id, bool foldersOnly, std::vector<KvsEntry>& entries)
{
    foldersRead++;
    if (isVirtual(id) && nodeOf(id) == 0) {
        for (const auto& node : nodeDirectory.all()) entries.push_back({placeOf(rootOf(id), node->id), node->name});
        return true;
    }
    if (isVirtual(id) && fsOf(id) == 0) {
        TbRc rc;
        for (const Filespace& fs : filespaces.scan(txn, rc, nodeOf(id)))
            if (isShown(fs))
                entries.push_back({placeOf(rootOf(id), fs.node, fs.id), std::string(fsPrefix) + std::to_string(fs.id)});
        // A node that does not exist has no filespaces either, so it is looked up to tell it from
        // a node that is merely empty.
        return rc == tbOk && nodeDirectory.find(nodeOf(id));
    }
    Folder folder;
    if (!openFolder(txn, id, folder)) return false;
    // The last high name is the longer one. A mere count of folders passes this test, so such a
    // folder can still be looked up by its number although it cannot be listed.
    if (!foldersOnly && imIsLongName(folder.highNames().back())) return false; // else it would look empty
    for (const ImObject type : shownTypes)
        if ((type == ImObject::directory || !foldersOnly) && addStored(txn, folder, type, entries) != tbOk)
            return false;
    return true;
}

// ---- Large folders -------------------------------------------------------------------------------------------------

namespace
{
// The time is taken when the object is made, so make it after the folder was read; its age then
// counts from the end of the reading.
struct ReadFolder {
    std::uint64_t id = 0;
    KvsEntries entries{}; // null: only the folders in this folder were counted
    std::size_t folders = 0;
    std::uint64_t readAtNs = clockMonotonicNs();

    // Whether new readers can get the listing.
    bool isFresh() const
    {
        constexpr std::uint64_t longestNs = 3'000'000'000;
        constexpr std::size_t small = 100;
        // A result is shared for 3 seconds if it has more than 100 items; smaller folders are read
        // anew. A listing counts "." and ".." too, so 99 objects are enough.
        return std::max(folders, entries ? entries->size() : 0) > small && clockMonotonicNs() - readAtNs < longestNs;
    }
};
using ReadFolders = std::deque<ReadFolder>; // the newest first
} // namespace
static PkMutex mutex{"&rdMutex"};
// `listed` has whole listings and `counted` numbers of folders. The mutex is held just to look
// into them or change them, not while the inventory is read, so two threads may read the same
// folder and the later result replaces the earlier.
static ReadFolders listed GUARDED_BY(mutex), counted GUARDED_BY(mutex);

// Returns a copy that can be used after the mutex is released. The shared pointer in it keeps the
// listing alive even if keep() drops it meanwhile.
static std::optional<ReadFolder> find(const ReadFolders& in, std::uint64_t id) REQUIRES(mutex)
{
    const auto at = std::find_if(in.begin(), in.end(), [id](const ReadFolder& folder) { return folder.id == id; });
    return at == in.end() ? std::nullopt : std::optional(*at);
}

// Has at most one result per folder and 16 in all. A 17th pushes out the one that was read longest
// ago, even if it was used just now, since find() does not reorder.
static void keep(ReadFolders& in, const ReadFolder& folder) REQUIRES(mutex)
{
    constexpr std::size_t most = 16;
    std::erase_if(in, [&](const ReadFolder& old) { return old.id == folder.id; });
    in.push_front(folder);
    if (in.size() > most) in.pop_back();
}

static bool countFolders(TmTxnDesc* txn, std::uint64_t id, std::size_t& count)
{
    {
        const Locked lock(mutex);
        if (const auto known = find(counted, id); known && known->isFresh()) {
            count = known->folders;
            return true;
        }
    }
    std::vector<KvsEntry> folders;
    if (!readFolder(txn, id, true, folders)) return false;
    count = folders.size();
    const ReadFolder folder{id, nullptr, count};
    const Locked lock(mutex);
    // For a count just taken this tests the size in effect: with 100 folders or fewer it is not
    // worth a place and is not kept.
    if (folder.isFresh()) keep(counted, folder);
    return true;
}

// ---- Looking up ----------------------------------------------------------------------------------------------------

static bool findParent(TmTxnDesc* txn, std::uint64_t id, std::uint64_t& parent)
{
    if (isVirtual(id)) {
        // One step up by clearing the lowest part: 0x8000000500000002 leads to 0x8000000500000000,
        // and that to the root, which is its own parent.
        parent = fsOf(id) ? placeOf(rootOf(id), nodeOf(id)) : rootOf(id);
        return true;
    }
    Folder folder;
    if (!openFolder(txn, id, folder)) return false;
    // The filespace is the answer unless a stored folder is found below. This covers folders at
    // the top, such as "/home", and those whose parent was not stored itself.
    parent = placeOf(folder.root, folder.node, folder.fs);
    const std::size_t cut = folder.path.rfind(folder.delimiter);
    if (cut == 0 || cut == folder.path.npos) return true;
    // Splits the parent's path into its name and the folder that has it. From "/home/ann/docs"
    // come the path "/home/ann", the name "ann" and the folder "/home". The 1 is for the delimiter
    // before the name, which is absent in a path like "home/ann".
    const std::string path = folder.path.substr(0, cut), name = path.substr(path.rfind(folder.delimiter) + 1);
    folder.path = path.substr(0, path.size() - name.size() - (path.size() > name.size() ? 1 : 0));
    std::vector<KvsEntry> entries;
    if (addStored(txn, folder, ImObject::directory, entries) != tbOk) return false;
    for (const KvsEntry& entry : entries)
        if (entry.name == name) parent = entry.id;
    return true;
}

// Fills in an object except for the links and size of a folder, which kvs_lookupObject adds by
// counting.
static bool describe(TmTxnDesc* txn, std::uint64_t id, KvsObject& object)
{
    object = {.id = id, .node = nodeOf(id)};
    if (!isVirtual(id)) {
        KvsStored stored;
        if (!kvsReadStored(txn, id, stored)) return false;
        object.node = stored.object.node;
        object.size = kvsSizeOf(stored);
        // Known forms tell a link by their attributes. Links of korb-backup count as files until
        // takeAttributes reads their text and changes the type, so it must come after this.
        if (stored.object.type != ImObject::directory)
            object.type = KvsAttributes(stored.info).isLink() ? KvsType::link : KvsType::file;
        takeAttributes(stored, object);
        return true;
    }
    Date date = admGetSettings().installDate;
    const auto node = nodeDirectory.find(object.node);
    if (object.node && !node) return false;
    if (node) date = node->registered;
    Filespace fs;
    if (fsOf(id)) {
        if (imGetFsDefinition(txn, object.node, fsOf(id), fs) != imOk) return false;
        date = fs.backupStart.value_or(localDate());
        // korb-backup stores the folder itself as an object, too. Its rights guard all in it.
        BackupObject row;
        KvsStored itself;
        // Backups alone are searched for this object. If there is none, the filespace keeps the
        // default mode and owner.
        if (rootOf(id) == kvsBackupRoot &&
            backupObjects.first(txn, row, fs.node, fs.id, ImState::active, ImObject::directory, "", "/") == tbOk &&
            kvsReadStored(txn, row.id, itself))
            takeAttributes(itself, object);
    }
    // Replaces the times that takeAttributes may have set from the stored folder; of that object
    // just mode, owner and group remain.
    object.modified = object.changed = object.accessed = dateToTime(date);
    if (node && !fsOf(id) && node->lastAccess) object.accessed = dateToTime(*node->lastAccess);
    return true;
}

bool kvs_lookupObject(std::uint64_t id, KvsObject& object)
{
    objectsAsked++;
    const TmTxn txn(HERE);
    if (!describe(txn, id, object)) return false;
    if (object.type != KvsType::directory) return true;
    std::size_t folders = 0;
    if (!countFolders(txn, id, folders)) return false;
    const bool isRoot = id == rootOf(id);
    // Counts as UNIX does: a folder's own ".", its name in the parent, and the ".." of each folder
    // inside. With 3 folders that makes 5, or 4 for a root, which has no parent to name it.
    object.links = static_cast<std::uint32_t>(folders) + (isRoot ? 1 : 2);
    object.size = object.links;
    return true;
}

// Lists the entries of a folder. A client that continues with a listing (`goesOn`) gets the listing that was kept.
static KvsEntries listFolder(TmTxnDesc* txn, std::uint64_t id, bool goesOn)
{
    constexpr std::uint64_t ownCookie = 1, parentCookie = 2;
    {
        const Locked lock(mutex);
        // A client that goes on gets even an old listing, so that its pieces fit together. If the
        // listing was dropped, the folder is read again, and the cookies still hold since they
        // come from ids and not from positions.
        if (const auto known = find(listed, id); known && (goesOn || known->isFresh())) return known->entries;
    }
    std::uint64_t parent;
    std::vector<KvsEntry> entries;
    if (!readFolder(txn, id, false, entries) || !findParent(txn, id, parent)) return nullptr;
    // Sorting by id makes the cookies rise, on which continuing clients depend.
    std::sort(entries.begin(), entries.end(), [](const KvsEntry& a, const KvsEntry& b) { return a.id < b.id; });
    for (KvsEntry& entry : entries) {
        // Entries of one folder are of one level, so the lowest part of a place is unique and
        // keeps the order. Filespace 2 gets cookie 4, node 5 gets 7 and object 1000 gets 1002, all
        // behind the 1 and 2 of "." and "..".
        const std::uint64_t number = !isVirtual(entry.id) ? entry.id
                                     : fsOf(entry.id)     ? fsOf(entry.id)
                                                          : nodeOf(entry.id);
        entry.cookie = number + parentCookie;
    }
    entries.insert(entries.begin(), {id, ".", ownCookie});
    if (parent != id) entries.insert(entries.begin() + 1, {parent, "..", parentCookie});
    const auto shared = std::make_shared<const std::vector<KvsEntry>>(std::move(entries));
    const Locked lock(mutex);
    // Kept whatever its size, unlike the counts, because the client may come back for the rest.
    keep(listed, {id, shared});
    return shared;
}

// Tries up to eight exact lookups instead of reading the folder: two high names, the low name with
// and without a delimiter before it, and two types. For "ann" in "/home" the first is "/home" with
// "/ann". A failed lookup just leads to the next.
static bool findStored(TmTxnDesc* txn, const Folder& folder, const std::string& name, std::uint64_t& child)
{
    for (const std::string& high : folder.highNames())
        for (const std::string& low : {folder.stored(folder.delimiter + name), folder.stored(name)})
            for (const ImObject type : shownTypes) {
                BackupObject row;
                if (backupObjects.first(txn, row, folder.node, folder.fs, ImState::active, type, high, low) != tbOk)
                    continue;
                child = row.id;
                return true;
            }
    return false;
}

bool lookupInParent(std::uint64_t parent, std::string_view name, std::uint64_t& child)
{
    namesAsked++;
    const TmTxn txn(HERE);
    child = parent;
    if (name == ".") return true;
    if (name == "..") return findParent(txn, parent, child);
    Folder folder;
    // Backups can be sought by the name as stored. Names of nodes and filespaces are made by
    // readFolder, and archives may carry a number from nameApart, so these are found in the
    // listing. After false, `child` may hold the parent.
    const bool isOfBackups = openFolder(txn, parent, folder) && folder.root == kvsBackupRoot;
    if (isOfBackups) return findStored(txn, folder, std::string(name), child);
    const KvsEntries entries = listFolder(txn, parent, false);
    if (!entries) return false;
    const auto found =
        std::find_if(entries->begin(), entries->end(), [name](const KvsEntry& entry) { return entry.name == name; });
    if (found == entries->end()) return false;
    child = found->id;
    return true;
}

// ---- Reading folders -----------------------------------------------------------------------------------------------

KvsEntries kvs_openDirScan(std::uint64_t directory, std::uint64_t cookie)
{
    scansOpened++;
    const TmTxn txn(HERE);
    // Cookie 0 begins a listing. Either way the result is the whole list, and the caller skips
    // what the client already has.
    return listFolder(txn, directory, cookie != 0);
}

void imfsifHalt()
{
    kvsCloseFiles();
    // Taken after the files are closed, so the mutex is not held during that call. Readers that
    // still hold a listing keep it through their shared pointer.
    const Locked lock(mutex);
    listed.clear();
    counted.clear();
}
