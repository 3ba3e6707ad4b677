// A backup has three steps: the client looks at all files, asks the server which versions it has, and sends the
// differences.
#include "client/backup.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/sysmacros.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>
#include <utility>

#include "client/progress.h"
#include "kernel/pkthread.h"
#include "messages/node.h"
#include "session/verbs/nodereason.h"

namespace fs = std::filesystem;

namespace
{
class Backup
{
public:
    Backup(ClientSession& session, const std::string& name, dev_t device)
        : session(session), folder{name}, device(device)
    {
    }
    Outcome run(); // a backup that has lost its session calls it again in the next one

private:
    enum Note : std::uint16_t { begins = 2 + 8, isComplete = 16 }; // 2: changes the type
    enum Vote : std::uint8_t { commits = 1, undoes = 2 };

    void tell(const std::string& name, const std::string& what);
    void look(const std::string& name, dev_t device);
    bool isSeen(std::string name) const;
    bool isKept(const std::string& name, Attributes& now, const std::string& kept) const;
    bool leadsAway(const std::string& name, const Attributes& file) const;
    void compare();
    void tellGone();
    void countAwaited();
    void commit();
    void change(VerbBuilder& verb);
    void note(Note what);
    void addFolder();
    int open(const std::string& name, Attributes& attributes);
    bool sendContents(int file, const std::string& name, const Attributes& attributes);
    bool store(const std::string& name);
    void send(const std::string& name);
    bool isFirst();
    bool sendAll();
    void settle();
    void endTxn(Vote vote);
    void awaitAnswer();
    void forget(std::uint64_t below);
    void report();

    ClientSession& session;
    Folder folder;
    dev_t device;
    Outcome outcome;
    std::map<std::string, Attributes> files; // by name within the folder; compare() leaves only the files to send
    std::set<std::string> unseen;            // paths that were not read: nothing at or below them counts as deleted
    std::set<std::string> disks;             // folders in which other disks are mounted
    std::set<std::string> told;
    std::multimap<std::uint64_t, Version> gone; // by size
    std::size_t keptCount = 0, foundCount = 0;  // files and folders that the server had, and that are there now
    const char* type = Folder::ordinary;        // as it is now
    // Files sent in the open transaction, files of the ended transaction until the server answers, and files to retry
    // in smaller transactions.
    std::vector<std::string> inTxn, awaited, again;
    std::uint64_t bytesInTxn = 0, bytesAwaited = 0;
    std::uint64_t bytesStored = 0; // by this session
    // The bytes of a transaction, unless it has a single file. The first ones are small, since a laptop may soon be
    // offline; later ones are larger, since a tape drive stops after each.
    std::uint64_t mostBytes() const { return std::clamp<std::uint64_t>(bytesStored, large, 256 << 20); }
    static constexpr std::uint64_t large = 16 << 20;
    int readError = 0, lock = -1;
    std::vector<std::byte> buffer = std::vector<std::byte>(512 * 1024);
};

void Backup::tell(const std::string& name, const std::string& what)
{
    if (!told.insert(name + what).second) return;
    std::fprintf(stderr, "%s: %s.\n", (name.empty() ? folder.name : folder.root() + name).c_str(), what.c_str());
    outcome.troubles++;
}

// ---- Looking -------------------------------------------------------------------------------------------------------

bool canComeBack(std::uint32_t mode) // whether a restore can make the file again
{
    return S_ISREG(mode) || S_ISDIR(mode) || S_ISLNK(mode) || S_ISFIFO(mode);
}

// Whether a disk is mounted there, and neither something like /proc, nor what another machine offers, nor an installed
// image (squashfs). Btrfs and ZFS show no device, and a btrfs that cannot be written is a snapshot.
bool isDisk(const std::string& path, dev_t device)
{
    static constexpr long zfs = 0x2fc12fc1;
    struct statfs its {
    };
    const int file = ::open(path.c_str(), O_PATH | O_CLOEXEC); // unlike statfs(), it mounts nothing
    (void)fstatfs(file, &its);
    close(file);
    if (its.f_type == BTRFS_SUPER_MAGIC) return access(path.c_str(), W_OK) == 0 || errno != EROFS;
    return its.f_type == zfs || (major(device) && its.f_type != SQUASHFS_MAGIC);
}

// Whether it is the folder of a server, or one of its volumes, into which this backup may go.
bool isOfServer(const std::string& path, std::uint32_t mode)
{
    std::error_code error;
    return S_ISDIR(mode) ? fs::exists(path + "/zoruzev.dsk", error)
                         : path.ends_with(".BFS") && path.size() - path.rfind('/') == sizeof "/0000001A.BFS" - 1;
}

void Backup::look(const std::string& name, dev_t device)
{
    static constexpr std::size_t mostAttributes = 1536; // the server's limit
    std::error_code error;
    for (fs::directory_iterator entry(folder.root() + name + "/", error), end; !error && entry != end;
         entry.increment(error)) {
        session.stayAwake();
        const std::string below = name + "/" + entry->path().filename().string(), path = folder.root() + below;
        struct stat status {
        };
        std::error_code unknown;
        if (lstat(path.c_str(), &status) != 0) unknown.assign(errno, std::generic_category());
        Attributes found = Attributes::of(status);
        if (!unknown && S_ISLNK(found.mode)) found.more = fs::read_symlink(path, unknown);
        if (found.text().size() > mostAttributes) unknown = std::make_error_code(std::errc::filename_too_long);
        if (unknown) {
            if (unknown != std::errc::no_such_file_or_directory) // else it was deleted since its folder was read
                tell(below, unknown.message());
            unseen.insert(below);
            continue;
        }
        if (!canComeBack(found.mode)) continue;
        if (isOfServer(path, found.mode)) {
            std::printf("%s belongs to a server, and is left out.\n", path.c_str());
            unseen.insert(below);
            continue;
        }
        files.emplace(below, found);
        if (!S_ISDIR(found.mode)) continue;
        if (status.st_dev == device) {
            look(below, device);
        } else if (isDisk(path, status.st_dev)) {
            disks.insert(below);
        } else {
            std::printf("%s is another file system, and is left out.\n", path.c_str());
            unseen.insert(below);
        }
    }
    if (!error) return;
    if (error != std::errc::no_such_file_or_directory) tell(name, error.message());
    unseen.insert(name);
}

bool Backup::isSeen(std::string name) const
{
    for (; !name.empty(); name.resize(name.rfind('/')))
        if (unseen.contains(name)) return false;
    return !unseen.contains("");
}

// ---- Comparing -----------------------------------------------------------------------------------------------------

// Whether the server has the file as it is now. The ctime of a file tells of changed extended attributes, too, but
// older clients have stored none, and no zero in front of them.
bool Backup::isKept(const std::string& name, Attributes& now, const std::string& kept) const
{
    if (S_ISREG(now.mode) && kept.starts_with(now.text())) return true;
    now.readExtended(folder.root() + name);
    return now.text() == kept || now.text() == kept + '\0';
}

// Whether it is a link that leads out of the folder.
bool Backup::leadsAway(const std::string& name, const Attributes& file) const
{
    const fs::path to = fs::path(folder.root() + name).parent_path() / file.more;
    return S_ISLNK(file.mode) && !to.lexically_normal().string().starts_with(folder.root() + "/");
}

void Backup::compare()
{
    foundCount = files.size();
    const std::vector<Folder> all = keptFolders(session);
    for (const Folder& kept : all)
        if (kept.name == folder.name) folder = kept;
    const Date last = folder.lastBackup.isNone() ? session.begun : folder.lastBackup;
    for (const Folder& kept : all)
        if (daysBetween(kept.lastBackup, last) < 7)
            std::erase_if(disks, [&](auto& name) { return folder.root() + name == kept.name; });
    for (const std::string& name : disks) tell(name, "it is another disk, or a subvolume. Back it up by itself, too");
    unseen.merge(disks);
    if (!folder.number) return;
    keptVersions(session, folder, {}, [this](Version version) {
        keptCount++;
        const auto file = files.find(version.name);
        const bool isThere = file != files.end() && S_ISDIR(file->second.mode) == version.isFolder;
        if (version.isFolder && file != files.end() && leadsAway(version.name, file->second))
            tell(version.name, "it was a folder, and is a link now. Back up by itself what it leads to");
        // A folder that was not read keeps its old version.
        if (isThere && (unseen.contains(version.name) || isKept(version.name, file->second, version.attributes)))
            files.erase(file);
        else if (!isThere && (file != files.end() || isSeen(version.name)))
            gone.emplace(Attributes::of(version.attributes).size, std::move(version));
    });
}

// Tells how many files and folders are gone. If they are most of them, it is a trouble, which the server hears of. A
// few that others have replaced, such as yesterday's dumps of databases, are none.
void Backup::tellGone()
{
    static constexpr std::size_t few = 100;
    if (gone.empty()) return;
    const std::string count =
        std::to_string(gone.size()) + " of " + std::to_string(keptCount) + " files and folders are gone";
    if (gone.size() > keptCount / 2 && (gone.size() > few || foundCount < keptCount / 2))
        tell("", count + ": perhaps a disk is not mounted, or another machine uses the same node");
    else
        std::printf("%s: %s.\n", folder.name.c_str(), count.c_str());
}

// The last session may have stored files and ended before it said so: they are no longer among those to send.
void Backup::countAwaited()
{
    const auto stored =
        std::count_if(awaited.begin(), awaited.end(), [this](auto& name) { return !files.contains(name); });
    outcome.files += static_cast<std::size_t>(stored);
    outcome.bytes += stored ? bytesAwaited : 0;
    awaited.clear();
}

void Backup::commit() // ends a transaction that stores no files
{
    session.send(VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, commits));
    if (const int reason = session.endTxn()) throw Failure("The server refuses the backup: " + wordsFor(reason) + ".");
}

void Backup::change(VerbBuilder& verb)
{
    session.ask(verb);
    commit();
}

void Backup::note(Note what)
{
    change(VerbBuilder(VB_FSUpd)
               .set(vb::FSUpd::fsId, folder.number)
               .set(vb::FSUpd::updateFlags, what)
               .set(vb::FSUpd::fsType, type));
}

void Backup::addFolder()
{
    change(VerbBuilder(VB_FSAdd)
               .set(vb::FSAdd::name, folder.name)
               .set(vb::FSAdd::fsType, type)
               .set(vb::FSAdd::dirDelimiter, '/'));
    for (const Folder& kept : keptFolders(session))
        if (kept.name == folder.name) folder = kept;
}

// ---- Sending -------------------------------------------------------------------------------------------------------

int Backup::open(const std::string& name, Attributes& attributes)
{
    const int file = ::open((folder.root() + name).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    struct stat status {
    };
    if (file < 0 || fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) {
        const bool isDeleted = file < 0 && errno == ENOENT; // since look(), which is no trouble
        if (!isDeleted) tell(name, file < 0 ? std::strerror(errno) : "it is no file any more");
        if (file >= 0) close(file);
        return -1;
    }
    attributes = Attributes::of(status);
    return file;
}

// Sends exactly as many bytes as the server was told. False: the file could not be read.
bool Backup::sendContents(int file, const std::string& name, const Attributes& attributes)
{
    bool isShort = false;
    for (std::uint64_t left = attributes.size; left > 0;) {
        const std::span<std::byte> piece = std::span(buffer).first(std::min<std::uint64_t>(left, buffer.size()));
        const ssize_t got = isShort ? 0 : read(file, piece.data(), piece.size());
        if (got < 0) {
            readError = errno;
            return false;
        }
        if (got == 0 && !std::exchange(isShort, true))
            tell(name, "it became shorter while it was read; zeros fill it up");
        if (isShort) std::fill(piece.begin(), piece.end(), std::byte{0});
        const std::size_t count = isShort ? piece.size() : static_cast<std::size_t>(got);
        session.sendData(piece.first(count));
        left -= count;
        addProgress(!left, count);
    }
    struct stat status {
    };
    (void)fstat(file, &status);
    const Attributes now = Attributes::of(status);
    if (now.size == attributes.size && now.changedNs != attributes.changedNs) // a log that only grew is sound
        tell(name, "it was written while it was read, so that old and new parts of it may be mixed");
    return true;
}

// Sends a file in the open transaction. False: its data could not be read to the end, and the transaction must be
// undone.
bool Backup::store(const std::string& name)
{
    Attributes attributes = files.at(name);
    const bool isFile = S_ISREG(attributes.mode);
    const int file = isFile ? open(name, attributes) : -1;
    if (isFile && file < 0) return true;
    if (!attributes.readExtended(folder.root() + name))
        tell(name, "it has too many or too long extended attributes: some are left out");
    if (inTxn.empty()) session.send(VB_BeginTxn);
    inTxn.push_back(name);
    const std::string info = attributes.text();
    const std::size_t end = name.rfind('/');
    namespace V = vb::BackInsNormEnhanced;
    session.send(VerbBuilder(VB_BackInsNormEnhanced)
                     .set(V::version, 1)
                     .set(V::node, session.node)
                     .set(V::filespace, folder.name)
                     .set(V::objType, S_ISDIR(attributes.mode) ? 2 : 1)
                     .set(V::hl, name.substr(0, end))
                     .set(V::ll, name.substr(end))
                     .set(V::mgmtClass, "DEFAULT")
                     .set(V::objInfo, std::as_bytes(std::span(info)))
                     .set(V::size, attributes.size));
    const bool isWhole = !isFile || sendContents(file, name, attributes);
    if (isFile) close(file);
    bytesInTxn += attributes.size;
    return isWhole;
}

void Backup::send(const std::string& name)
{
    if (bytesInTxn + files.at(name).size > mostBytes()) endTxn(commits);
    if (!store(name))
        endTxn(undoes);
    else if (inTxn.size() == session.mostInTxn || session.isSilent())
        endTxn(commits);
}

// Whether no earlier backup of the folder still sends large files to this server. The socket has a name, and no other
// use; the name goes when its process ends.
bool Backup::isFirst()
{
    sockaddr_un name{.sun_family = AF_UNIX, .sun_path = {}};
    const std::size_t hash = std::hash<std::string>{}(session.place + '\0' + session.node + '\0' + folder.name);
    std::snprintf(&name.sun_path[1], sizeof name.sun_path - 1, "korb-%zx", hash);
    if (lock < 0) lock = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    return bind(lock, reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0 || errno != EADDRINUSE;
}

// Sends large files last, the largest at the end. One that is larger than a transaction is sent when all before it are
// stored: what takes longer than a laptop is online holds up nothing else. A large file that is gone may only have
// another name now, so the server hears of it when that one is stored. False: an earlier backup still sends large
// files.
bool Backup::sendAll()
{
    std::multimap<std::uint64_t, const std::string*> order; // small files stay in the order of their names
    for (const auto& [name, attributes] : files) order.emplace(attributes.size < large ? 0 : attributes.size, &name);
    for (const auto& [size, name] : order) {
        if (size > mostBytes()) {
            settle();
            forget(size);
            if (!isFirst()) return false;
        }
        send(*name);
    }
    settle();
    forget(UINT64_MAX);
    return true;
}

// Ends the transaction, and sends again what the server has not stored: one file can have undone a transaction of many.
void Backup::settle()
{
    endTxn(commits);
    awaitAnswer();
    for (const std::size_t together : {30U, 1U}) {
        for (const std::string& name : std::exchange(again, {})) {
            send(name);
            if (inTxn.size() % together) continue;
            endTxn(commits);
            awaitAnswer();
        }
        endTxn(commits);
        awaitAnswer();
    }
}

// Ends the transaction, but does not wait for the server's answer.
void Backup::endTxn(Vote vote)
{
    if (inTxn.empty()) return;
    awaitAnswer();
    session.send(VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, vote));
    session.flush();
    awaited = std::exchange(inTxn, {});
    bytesAwaited = std::exchange(bytesInTxn, 0);
}

void Backup::awaitAnswer()
{
    if (awaited.empty()) return;
    const int reason = session.endTxn();
    const std::vector<std::string> names = std::exchange(awaited, {});
    // A lost session may still have the mount point, and other work can have been in the way. This session keeps
    // nothing while it waits.
    if (reason == nodeNoMountPoint || reason == nodeWriteFailed || reason == nodeNoDbSpace ||
        reason == nodeNoLogSpace) {
        session.send(VB_SignOff);
        session.flush();
        throw Disconnected("The server refuses the files: " + wordsFor(reason) + ".");
    }
    if (!reason)
        outcome.files += names.size(), outcome.bytes += bytesAwaited, bytesStored += bytesAwaited;
    else if (reason != nodeByClient && reason != nodeTooLarge)
        throw Failure("The server refuses " + folder.root() + names[0] + (names.size() > 1 ? " and others" : "") +
                      ": " + wordsFor(reason) + ". QUERY ACTLOG shows its messages.");
    else if (names.size() > 1)
        again.insert(again.end(), names.begin(), names.end());
    else
        tell(names[0], reason == nodeByClient ? std::strerror(readError) : wordsFor(reason));
}

void Backup::forget(std::uint64_t below) // files of this size, and larger ones, are told of later
{
    std::size_t count = 0; // in the transaction
    for (const auto end = gone.lower_bound(below); gone.begin() != end; gone.erase(gone.begin())) {
        const Version& version = gone.begin()->second;
        const std::size_t middle = version.name.rfind('/');
        if (!count++) session.send(VB_BeginTxn);
        session.send(VerbBuilder(VB_BackDel)
                         .set(vb::BackDel::fsId, folder.number)
                         .set(vb::BackDel::objType, version.isFolder ? 2 : 1)
                         .set(vb::BackDel::copyGroupId, version.copyGroup)
                         .set(vb::BackDel::hl, version.name.substr(0, middle))
                         .set(vb::BackDel::ll, version.name.substr(middle)));
        if (count == session.mostInTxn) commit(), count = 0;
    }
    if (count) commit();
}

// Tells the server how many files were stored and how many were not, for its summary and the browser's first page.
void Backup::report()
{
    for (const auto& [event, count] : {std::pair{CLIENT_OBJECTS_BACKED_UP.number, outcome.files},
                                       std::pair{CLIENT_OBJECTS_FAILED.number, outcome.troubles}}) {
        const std::string digits = std::to_string(count);
        const std::string head = {0, static_cast<char>(4 + digits.size()), 0, 5}; // its length, and its type: a text
        const std::string insert = head + digits;
        session.send(VerbBuilder(VB_EventLog)
                         .set(vb::EventLog::event, event)
                         .set(vb::EventLog::severity, 'I')
                         .set(vb::EventLog::insertCount, 1)
                         .set(vb::EventLog::inserts, std::as_bytes(std::span(insert))));
    }
}

// ---- The whole folder ----------------------------------------------------------------------------------------------

Outcome Backup::run()
{
    const std::string top = folder.name + "/."; // which also mounts a disk that is mounted at its first use
    struct stat status {
    };
    const auto checkDisk = [&] { // without it, all files look as if they were deleted
        if (stat(top.c_str(), &status) != 0 || status.st_dev != device)
            throw Failure(folder.name + " has gone during the backup. Was its disk taken away?");
    };
    if (folder.number && stat(top.c_str(), &status) == 0) device = status.st_dev; // mounted anew since the last session
    checkDisk();
    files.clear(), unseen.clear(), disks.clear(), gone.clear(), inTxn.clear(), again.clear(); // of a lost session
    bytesInTxn = bytesStored = keptCount = 0;
    look("", device);
    checkDisk();
    const bool isEmpty = files.empty() && unseen.empty();
    files["/"] = Attributes::of(status); // the folder itself
    struct stat above {
    };
    type =
        stat((top + "/..").c_str(), &above) == 0 && above.st_dev != status.st_dev ? Folder::onDisk : Folder::ordinary;
    std::erase_if(awaited, [this](auto& name) { return !files.contains(name); }); // deleted meanwhile
    compare();
    countAwaited();
    const bool hasLostDisk = folder.type == Folder::onDisk && type == Folder::ordinary;
    if (!gone.empty() && (isEmpty || (hasLostDisk && 2 * gone.size() >= keptCount)))
        throw Failure(
            folder.name + (isEmpty ? " is empty" : " is on no disk of its own any more") +
            ", but the server keeps files of it. Is its disk mounted? Nothing has changed. If it is meant to " +
            "be so, RENAME FILESPACE on the server keeps the old files, and the next backup begins anew.");
    if (hasLostDisk) tell("", "it is on no disk of its own any more"); // but perhaps an old copy in the empty place
    tellGone();
    if (!folder.number) addFolder();
    note(begins);
    const bool isAll = sendAll();
    checkDisk();
    if (!isAll && !folder.lastBackup.isNone() && daysBetween(folder.lastBackup, session.begun) > 1)
        tell("", "an earlier backup has sent large files for more than a day, and nobody else does");
    report();
    if (!isAll)
        std::printf("An earlier backup still sends large files of %s.\n", folder.name.c_str());
    else if (!unseen.contains(""))
        note(isComplete); // sets Folder::lastBackup
    return outcome;
}
} // namespace

Outcome backUp(ClientSession& session, const std::string& folder, dev_t device, const std::function<void()>& reopen)
{
    static constexpr std::uint32_t pauseMs = 30'000;
    static constexpr int mostSessions = 20;
    Backup backup(session, folder, device);
    for (int count = 1;; count++) {
        try {
            if (count > 1) reopen();
            if (count > 1 && session.isAfterCancel) throw Failure("An administrator has cancelled the backup.");
            return backup.run();
        } catch (const Disconnected& error) {
            if (count == mostSessions) throw;
            std::printf("%s The backup goes on in half a minute.\n", error.what());
        }
        pkDelayThread(pauseMs);
    }
}
