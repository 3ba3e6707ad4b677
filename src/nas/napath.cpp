// Finds and changes paths.
#include <set>

#include "accounts/admin.h"
#include "accounts/settings.h"
#include "command/command.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "nas/nacatalogue.h"
#include "nas/nadirectories.h"
#include "output/trace.h"
#include "platform/mutex.h"

// Keeps paths as table rows and as shared objects in pathDirectory, both found by source and
// destination. setSource and setDestination turn a PathFrom and a PathTo into key fields, and
// setName joins these into the name under which the directory and the set of used paths know a
// path. naLoadPaths fills the directory and follows the table, so a changed row is read again at
// commit. Lookups use the directory, but a storage agent reads the rows. Changes go through
// naLockPath first and write in the same transaction.
const Table<NaPath> naPaths{"NA.Path",
                            5,
                            {&NaPath::source, &NaPath::sourceType, &NaPath::destination, &NaPath::destinationType,
                             &NaPath::id, &NaPath::library, &NaPath::device, &NaPath::externalManager, &NaPath::lun,
                             &NaPath::initiator, &NaPath::directory, &NaPath::isOnline, &NaPath::changedBy,
                             &NaPath::changed, &NaPath::isUnchecked, nullptr},
                            1};

Directory<NaPath> pathDirectory;

// ---- Names ---------------------------------------------------------------------------------------------------------

// Stands for this server in rows.
static constexpr const char* thisServer = "$$LOCALSERVER$$"; // fixed: stored

static std::string serverName() { return isStorageAgent() ? options.agentServerName.get() : admGetServerName(); }

// An empty name means the server itself. A server source with this server's own name is stored as
// thisServer, so its rows stay valid when the server gets another name. A data mover with the same
// name is left as it is.
static void setSource(NaPath& path, const PathFrom& from)
{
    path.sourceType = from.type;
    path.source = from.name.empty() ? admGetServerName() : from.name;
    if (from.type == PathSource::server && path.source == serverName()) path.source = thisServer;
}

// A drive's name is unique only within its library, so both go into the destination: library L and
// drive D give "L:D". An empty drive makes the library itself the destination.
static void setDestination(NaPath& path, const PathTo& to)
{
    path.destinationType = to.drive.empty() ? PathDestination::library : PathDestination::drive;
    path.destination = to.drive.empty() ? to.library : to.library + ":" + to.drive;
}

// Call this after setSource and setDestination. The types are part of the name because a server
// and a data mover, or a library and a drive, may have the same name. Each type takes one
// character, so its value must be from 0 to 9.
static void setName(NaPath& path)
{
    const auto digit = [](auto type) { return static_cast<char>('0' + static_cast<int>(type)); };
    path.name = path.source + '\n' + digit(path.sourceType) + path.destination + '\n' + digit(path.destinationType);
}

// Reverses setName and expects a name made by it. For "A\n1L:D\n2", first is 1 and last is 6, so
// the destination is the 3 characters from position 3, "L:D", and the types are 1 and 2.
static NaPath keyOf(const std::string& name)
{
    const std::size_t first = name.find('\n'), last = name.rfind('\n');
    NaPath path;
    path.source = name.substr(0, first);
    path.sourceType = static_cast<PathSource>(name[first + 1] - '0');
    path.destination = name.substr(first + 2, last - first - 2);
    path.destinationType = static_cast<PathDestination>(name[last + 1] - '0');
    return path;
}

static NaPath describe(const PathTo& to, const PathFrom& from)
{
    NaPath path;
    setSource(path, from);
    setDestination(path, to);
    setName(path);
    return path;
}

bool NaPath::isOfThisServer() const { return source == thisServer; }

PathFrom NaPath::from() const { return {isOfThisServer() ? serverName() : source, sourceType}; }

PathTo NaPath::to() const
{
    // Splits at the first colon, so a library name must not contain one. For a library the whole
    // text is returned, and the drive stays empty.
    const std::size_t colon = destinationType == PathDestination::drive ? destination.find(':') : destination.npos;
    if (colon == destination.npos) return {destination};
    return {destination.substr(0, colon), destination.substr(colon + 1)};
}

// ---- Memory --------------------------------------------------------------------------------------------------------

// Fills in the fields that the path's row does not have.
static TbRc complete(TmTxnDesc* txn, NaPath& path)
{
    // The name is not a column of the table, so it has to be built again after each read.
    setName(path);
    return path.device == fileDevice ? naReadDirectories(txn, path) : tbOk;
}

static TbRc read(TmTxnDesc* txn, NaPath& path)
{
    const TbRc rc = naPaths.first(txn, path, path.source, path.sourceType, path.destination, path.destinationType);
    return rc ? rc : complete(txn, path);
}

static TbRc readAll(TmTxnDesc* txn, std::vector<PathPointer>& paths)
{
    std::vector<NaPath> rows;
    TbRc rc = naPaths.list(txn, rows);
    for (NaPath& row : rows) {
        if (!rc) rc = complete(txn, row);
        paths.push_back(std::make_shared<NaPath>(std::move(row)));
    }
    return rc;
}

// A path whose row is gone is published as a null pointer, which makes naObtainPathAttr answer
// naNoPath. That is a normal result, so tbNotFound becomes tbOk.
static TbRc refresh(TmTxnDesc* txn, const std::string& name, AdmPublish& publish)
{
    const auto row = std::make_shared<NaPath>(keyOf(name));
    const TbRc rc = read(txn, *row);
    const PathPointer path = rc ? nullptr : row;
    publish = [name, path](AdmOwnView* own) { pathDirectory.publish(name, path, own); };
    return rc == tbNotFound ? tbOk : rc;
}

// The key holds the first four columns of naPaths in their order; changing that order means
// changing the indexes here. Only the name is passed on, and refresh gets the key back from it
// with keyOf.
static void follow(TmTxnDesc* txn, TbColumns key, int)
{
    NaPath path;
    path.source = key[0].text();
    path.sourceType = static_cast<PathSource>(key[1].number());
    path.destination = key[2].text();
    path.destinationType = static_cast<PathDestination>(key[3].number());
    setName(path);
    admRefreshAtCommit(txn, refresh, path.name);
}

static std::atomic<std::uint32_t> lastId;

// Also raises lastId to the highest stored id, so that new paths get higher ones. This has to be
// over before naDefinePath or naTakePath draws an id.
TbRc naLoadPaths(TmTxnDesc* txn)
{
    std::vector<PathPointer> paths;
    tbFollow(naPaths.name, follow);
    pathDirectory.clear();
    const TbRc rc = readAll(txn, paths);
    for (const PathPointer& path : paths) {
        pathDirectory.publish(path->name, path);
        lastId = std::max(lastId.load(), path->id);
    }
    return rc;
}

// Enters a path in memory only, without a row or a transaction. A later naLoadPaths clears it
// away, and functions that read the table do not find it.
void naTakePath(const PathTo& to, const PathFrom& from, NaPath path)
{
    setSource(path, from);
    setDestination(path, to);
    setName(path);
    path.id = ++lastId;
    pathDirectory.publish(path.name, std::make_shared<NaPath>(path));
}

// ---- Finding paths -------------------------------------------------------------------------------------------------

NaRc naObtainPathAttr(const PathTo& to, const PathFrom& from, PathPointer& path)
{
    // Source and destination are brought into their stored form first, so that a caller can name
    // this server by its real name or by an empty one.
    NaPath wanted = describe(to, from);
    if (!isStorageAgent()) {
        path = pathDirectory.find(wanted.name);
        return path ? naOk : naNoPath;
    }
    TmTxn txn(HERE);
    const TbRc rc = read(txn, wanted);
    if (rc == tbNotFound) return naNoPath;
    path = std::make_shared<NaPath>(wanted);
    return naTableRc(HERE, rc);
}

// The device is set even if the result is naPathOffline. An offline path without a device counts
// as offline, not as naNoDevice.
NaRc naGetPathDeviceName(const PathTo& to, std::string& device, const PathFrom& from)
{
    PathPointer path;
    if (const NaRc rc = naObtainPathAttr(to, from, path)) return rc;
    device = path->reachedBy();
    TRACE(NAPATH, "%s reaches %s as %s, online=%d", path->source.c_str(), path->destination.c_str(), device.c_str(),
          path->isOnline);
    return !path->isOnline ? naPathOffline : device.empty() ? naNoDevice : naOk;
}

// The vector is a copy of the pointers, so callers can erase from it without changing the
// directory.
static NaRc listAll(std::vector<PathPointer>& paths)
{
    paths.clear();
    if (!isStorageAgent()) {
        paths = pathDirectory.all();
        return naOk;
    }
    TmTxn txn(HERE);
    return naTableRc(HERE, readAll(txn, paths));
}

// Compares the stored form of the destination, with its type. A search for library L therefore
// does not list the paths to its drives, whose destinations look like "L:D".
NaRc naListPathsTo(const PathTo& to, std::vector<PathPointer>& paths)
{
    NaPath wanted;
    setDestination(wanted, to);
    const NaRc rc = listAll(paths);
    std::erase_if(paths, [&](const PathPointer& path) {
        return path->destination != wanted.destination || path->destinationType != wanted.destinationType;
    });
    return rc;
}

NaRc naListPathsFrom(const PathFrom& from, std::vector<PathPointer>& paths)
{
    NaPath wanted;
    setSource(wanted, from);
    const NaRc rc = listAll(paths);
    std::erase_if(paths, [&](const PathPointer& path) {
        return path->source != wanted.source || path->sourceType != wanted.sourceType;
    });
    return rc;
}

// Only online paths to drives count; a path to the library itself does not. Look at the result
// before using exists, since after a failed read the list may be incomplete.
NaRc naTestAnyDrivePath(const std::string& library, const PathFrom& from, bool& exists)
{
    std::vector<PathPointer> paths;
    const NaRc rc = naListPathsFrom(from, paths);
    exists = std::any_of(paths.begin(), paths.end(), [&](const PathPointer& path) {
        const PathTo to = path->to();
        return path->isOnline && !to.drive.empty() && to.library == library;
    });
    return rc;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

NaRc naLockPath(TmTxnDesc* txn, const PathTo& to, const PathFrom& from, NaPath& path)
{
    // The lock is taken before the row is read, so that the caller can change the path without
    // losing the change of another holder. With naNoPath the lock is held too, which naDefinePath
    // relies on.
    if (const NaRc rc = naLockCatalogue(txn)) return rc;
    path = describe(to, from);
    const TbRc rc = read(txn, path);
    return rc == tbNotFound ? naNoPath : naTableRc(HERE, rc);
}

// A mover is looked up in the table and not in moverDirectory, so one that was defined earlier in
// the same transaction is found.
static bool exists(TmTxnDesc* txn, const PathFrom& source)
{
    if (source.type == PathSource::server) return serverDirectory.find(source.name) != nullptr;
    DataMover mover{source.name};
    return dataMovers.fetch(txn, mover) == tbOk;
}

// The caller fills in the other fields of path; the key, the id and the signature are set here.
// naNoPath from naLockPath is the good case, and naOk means that the path exists already.
NaRc naDefinePath(TmTxnDesc* txn, const std::string& administrator, const PathTo& to, const PathFrom& from,
                  NaPath& path)
{
    NaPath old;
    const NaRc rc = naLockPath(txn, to, from, old);
    if (rc != naNoPath) return rc ? rc : naPathExists;
    setSource(path, from);
    setDestination(path, to);
    if (!path.isOfThisServer() && !exists(txn, path.from())) return naNoSource;
    // naUpdateDevicePath compares this column to find other drives of the same library.
    if (path.destinationType == PathDestination::drive) path.library = to.library;
    path.id = ++lastId;
    admSign(path, administrator);
    return naTableRc(HERE, naPaths.insert(txn, path));
}

NaRc naReplace(TmTxnDesc* txn, const std::string& administrator, NaPath path)
{
    admSign(path, administrator);
    return naTableRc(HERE, naPaths.replace(txn, path));
}

// Pass the path as it was read, because its device decides whether directories have to be removed
// too. They go first, and if that fails the path's row stays.
NaRc naDeletePath(TmTxnDesc* txn, const NaPath& path)
{
    if (path.device == fileDevice)
        if (const NaRc rc = naRemoveDirectories(txn, path)) return rc;
    return naTableRc(HERE, naPaths.remove(txn, path));
}

// ---- Changes by the server itself ----------------------------------------------------------------------------------

NaRc naUpdateDevicePath(const PathTo& to, const PathFrom& from, const std::string& device)
{
    // Works in a transaction of its own, so the change does not depend on one that the caller may
    // have open.
    TmTxn txn(HERE);
    NaPath path;
    if (const NaRc rc = naLockPath(txn, to, from, path)) return rc;
    const std::string before = path.device;
    // An empty device only takes the path offline. The old name stays in the row, and isUnchecked
    // does not change.
    path.isOnline = !device.empty();
    if (path.isOnline) path.device = device;
    // Set when the name differs from before, and not cleared here when it is the same.
    path.isUnchecked |= path.device != before;
    // If drive A moves from d1 to d2 while B from the same source and library still has d2, B gets
    // d1. Without this both paths would lead to one device. Copies are changed, since the objects
    // in the directory are shared with readers.
    for (const PathPointer& one : pathDirectory.all()) {
        NaPath other = *one;
        if (device.empty() || other.device != device || other.source != path.source || other.library != path.library)
            continue;
        other.device = before; // drives that have exchanged their bays have exchanged their devices, too
        if (const NaRc rc = naReplace(txn, serverConsole, other)) return rc;
    }
    // Written after the loop on purpose: if the device is the same as before, the loop also meets
    // this path and writes its old state, which this row then replaces.
    if (const NaRc rc = naReplace(txn, serverConsole, path)) return rc;
    return txn.end() == tmOk ? naOk : naInternal;
}

// ---- Uses ----------------------------------------------------------------------------------------------------------

static PkMutex usesMutex{"paths in use"};
static std::set<std::string, std::less<>> uses GUARDED_BY(usesMutex);

// Reserves the path by its name, which must have been set. An object holds one path at most; after
// naPathInUse it holds none, not even the one it had before.
NaRc PathUse::take(const NaPath& wanted)
{
    // Must come before the lock, because release locks the same mutex.
    release();
    const Locked locked(usesMutex);
    if (!uses.insert(wanted.name).second) return naPathInUse;
    path = wanted.name;
    return naOk;
}

// May be called repeatedly: an empty path means that nothing is held. Clearing it keeps a second
// call from ending a use that somebody else has begun since.
void PathUse::release()
{
    if (path.empty()) return;
    const Locked locked(usesMutex);
    uses.erase(path);
    path.clear();
}

// The answer can be outdated as soon as the mutex is free. To reserve a path, call PathUse::take
// and look at its result.
bool naIsPathInUse(const NaPath& path)
{
    const Locked locked(usesMutex);
    return uses.contains(path.name);
}

// ---- The device configuration --------------------------------------------------------------------------------------

std::string naConfigLines()
{
    // Builds one command for each online path from a server, such as DEFINE PATH S D
    // SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=L ONLINE=YES. The source is written with its real
    // name, as thisServer has a meaning only in rows.
    std::string lines;
    for (const PathPointer& path : pathDirectory.all()) {
        if (path->sourceType != PathSource::server || !path->isOnline) continue;
        const PathTo to = path->to();
        lines += "DEFINE PATH " + path->from().name + " ";
        lines += to.drive.empty() ? to.library + " SRCTYPE=SERVER DESTTYPE=LIBRARY"
                                  : to.drive + " SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=" + to.library;
        if (!path->device.empty()) lines += " DEVICE=" + pkQuote(path->device);
        if (!path->externalManager.empty()) lines += " EXTERNALMANAGER=" + pkQuote(path->externalManager);
        if (!path->directories.empty()) lines += " DIRECTORY=" + pkQuote(strJoin(path->directories, ","));
        lines += " ONLINE=YES\n";
    }
    return lines;
}
