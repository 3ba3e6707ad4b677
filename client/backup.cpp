// A backup has three steps: the client looks at all files, asks the server which versions it has, and sends the
// differences.
//
// Each file has one place on the server. A folder is stored as a part of the outermost one around it that has a backup,
// unless a link or a mounted disk lies between them. What was stored elsewhere is given up there when it has its new
// place.
#include "client/backup.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <filesystem>
#include <list>
#include <utility>

#include "client/sender.h"
#include "client/tree.h"
#include "messages/node.h"
#include "platform/file.h"
#include "platform/point.h"

namespace fs = std::filesystem;

namespace
{
class Backup
{
public:
    Backup(ClientSession& session, const std::string& path, const BackupCommand& command, Outcome& outcome)
        : session(session), path(path), command(command), outcome(outcome)
    {
    }
    ~Backup() { close(lock); } // also after a failure: the command may still have other folders to back up
    void run();                // a backup that has lost its session is called again in the next one

private:
    enum Note : std::uint16_t { begins = 2 + 4 + 8, isComplete = 16 }; // 2 and 4: changes the type and the machine

    void tell(const std::string& path, const std::string& what, bool isTrouble = true);
    bool isShared(const Folder& kept) const;
    void findPlace();
    void checkDisk();
    std::set<std::string> findAway();
    void leaveOut(const std::string& there, const std::string& real, const char* why);
    bool isOld(const Folder& kept) const;
    void checkLink(const std::string& link, const std::string& target);
    bool isStored(const std::string& target, const Attributes& link);
    void tellOthers();
    bool isKept(const Version& version, Attributes& now);
    void compare();
    void tellGone(std::size_t goneCount, std::size_t keptCount, std::size_t foundCount);
    void note(Note what);
    bool isFirst(const char* part);
    bool sendAll();
    bool mayForget(const Folder& kept, const Version& version);
    void forget(std::uint64_t below);
    void deactivate(const Folder& kept, std::span<const Version> versions);
    void giveUpElsewhere();
    bool sendChanges();

    ClientSession& session;
    const std::string path;
    dev_t device = 0;
    const BackupCommand& command;
    Outcome& outcome;
    std::vector<Folder> all;  // that the server keeps of the node
    Folder folder;            // the place on the server
    std::optional<Tree> tree; // compare() leaves only the files to send in it
    std::set<std::string> told;
    std::multimap<std::uint64_t, Version> gone; // by size
    std::map<std::string, bool> restored;       // folders: whether files are on their way back there
    Sender sender{session, folder, outcome};
    int lock = -1;
};

void Backup::tell(const std::string& path, const std::string& what, bool isTrouble)
{
    if (!told.insert(path + what).second) return;
    std::fprintf(stderr, "%s: %s.\n", path.c_str(), what.c_str());
    outcome.troubles += isTrouble;
}

// ---- The place on the server ---------------------------------------------------------------------------------------

bool isPart(const std::string& path, const Folder& folder) // is the folder or lies in it, on the same disk
{
    const dev_t device = deviceOf(path);
    return device && folder.contains(path) && device == deviceOf(folder.name + "/.");
}

std::string giveUp(const Folder& kept)
{
    return "RENAME FILESPACE on the server keeps the files of " + kept.name + ", and the next backup begins anew";
}

bool Backup::isShared(const Folder& kept) const // another machine still backs up what lies here, too
{
    return kept.isOfOther && kept.name != path && (kept.contains(path) || Folder{path}.contains(kept.name)) &&
           addDays(kept.lastBackup, 7) > session.begun;
}

void Backup::findPlace()
{
    folder = {path};
    for (const Folder& kept : all) {
        if (Folder{kept.disk}.contains(path) && kept.isAway())
            throw Failure("The disk of " + kept.disk + " is not mounted. Nothing has changed on the server. If it is " +
                          "given up, " + giveUp(kept) + ".");
        const bool isPlace = kept.name == path || (!kept.isOfOther && isPart(path, kept));
        if (isPlace && kept.name.size() <= folder.name.size()) folder = kept;
    }
}

void Backup::checkDisk() // without it, all files look as if they were deleted
{
    if (deviceOf(path + "/.") != device) throw Failure(path + " has gone during the backup. Was its disk taken away?");
}

// The folders in which no disk is mounted now. Files that lie there belong to no backup.
std::set<std::string> Backup::findAway()
{
    std::set<std::string> away;
    std::error_code error;
    for (const Folder& kept : all) {
        if (kept.disk == path || !Folder{path}.contains(kept.disk) || !kept.isAway()) continue;
        away.insert(kept.disk);
        if (fs::exists(fs::symlink_status(kept.disk, error)) && !fs::is_empty(kept.disk, error))
            tell(kept.disk,
                 "its disk is not mounted, and what lies there is left out. If it is given up, " + giveUp(kept));
    }
    return away;
}

// ---- Comparing -----------------------------------------------------------------------------------------------------

constexpr const char* isLinkNow = "it is a link now. Back up by itself what it leads to, or --exclude it";

// Leaves what the server has of a path as it is, until what lies there now is stored, too. Tells it, unless that comes
// next in this command.
void Backup::leaveOut(const std::string& there, const std::string& real, const char* why)
{
    const auto comesNext = [&](auto& other) { return !Folder{other}.contains(path) && isPart(real, {other}); };
    if (std::ranges::none_of(command.folders, comesNext)) tell(there, why);
    tree->unseen.insert(there);
}

// Whether a place has had no backup for a week, though this folder has had one.
bool Backup::isOld(const Folder& kept) const { return addDays(kept.lastBackup, 7) < folder.lastBackup; }

// Tells when a stored link leads to a place that no longer has backups. Other targets are not touched: a dead share
// would hang.
void Backup::checkLink(const std::string& link, const std::string& target)
{
    const std::string real = (fs::path(folderOf(link)) / target).lexically_normal();
    const auto isLost = [&](auto& kept) { return kept.name == real && isOld(kept); };
    if (std::ranges::any_of(all, isLost) && !isPart(real, {path})) leaveOut(link, real, isLinkNow);
}

// Whether the server gets what a link leads to, or has had it since the link was made.
bool Backup::isStored(const std::string& target, const Attributes& link)
{
    const Date made = addSeconds(session.begun, link.changedNs / 1'000'000'000 - session.begunHere);
    std::error_code error;
    if (fs::is_empty(target, error)) return false; // it can be the place of a disk that is away
    bool isFound = isPart(target, {path}) && tree->isSeen(target);
    for (const Folder& kept : all)
        if (kept.lastBackup >= made)
            keptVersions(session, kept, target, {}, [&](const Version& one) { isFound |= one.path == target; });
    return isFound;
}

// For a week after another machine has come, nothing counts as deleted.
void Backup::tellOthers()
{
    for (const Folder& kept : all) // a new place can take over the files of all others
        if (!folder.number) folder.machineSince = std::max(folder.machineSince, kept.machineSince);
    const bool isNew = addDays(folder.machineSince, 7) > session.begun;
    if (isNew) tree->unseen.insert("");
    if (isNew || std::ranges::any_of(all, [this](auto& kept) { return isShared(kept); }))
        tell(path,
             "another machine has backed it up as the same node. If this one has taken its place, all is well. Else "
             "each needs a node of its own: after a week, what only the other one has counts as deleted",
             false);
}

// Whether the server has the file as it is now. If only the ctime is another, `now` gets the sum of the old contents:
// they can have changed, as a program may set the old time.
bool Backup::isKept(const Version& version, Attributes& now)
{
    Attributes kept = Attributes::of(version.attributes);
    const std::string sum = std::exchange(kept.sum, "");
    const bool hasExtended = version.attributes.find('\0') != std::string::npos; // older clients stored none
    if (S_ISREG(now.mode) && now.more == kept.more && hasExtended)
        now.extended = kept.extended; // new ones would have changed the ctime
    else
        now.readExtended(version.path);
    if (now == kept) return true;
    kept.more = now.more;
    if (now == kept) now.sum = sum;
    return false;
}

void Backup::compare()
{
    const bool isDisk = folder.disk == path; // a new one has lost+found, and places of other disks
    const bool isEmpty = (isDisk || tree->files.size() + tree->unseen.size() == 1) &&
                         std::ranges::all_of(tree->files, [](auto& file) { return S_ISDIR(file.second.mode); });
    const std::size_t foundCount = isEmpty ? 0 : tree->files.size();
    std::size_t keptCount = 0, movedCount = 0;
    std::vector<Version> links; // in the place of folders or large files
    for (const std::string& disk : tree->disks) {
        tree->unseen.insert(disk);
        tree->files.erase(disk); // which is a part of its own backup
        const auto isBackup = [&](auto& kept) { return kept.name == disk && kept.disk == disk && !isOld(kept); };
        if (std::ranges::none_of(all, isBackup))
            leaveOut(disk, disk, "it is another disk, or a subvolume. Back it up by itself, too, or --exclude it");
    }
    const auto isMoved = [&](const Version& version) {
        const auto file = tree->files.find(version.path);
        return file != tree->files.end() && S_ISLNK(file->second.mode) &&
               (version.isFolder || Attributes::of(version.attributes).size >= Sender::large);
    };
    for (const Folder& other : all)
        if (other.number != folder.number && isPart(other.name, {path}) && !other.isAway() && !isShared(other))
            keptVersions(session, other, path, {}, [&](const Version& version) {
                if (isMoved(version)) links.emplace_back().path = version.path;
            });
    if (folder.number)
        keptVersions(session, folder, path, {}, [&](Version version) {
            keptCount++;
            const std::uint64_t size = Attributes::of(version.attributes).size;
            const auto file = tree->files.find(version.path);
            const std::uint32_t mode = file == tree->files.end() ? 0 : file->second.mode; // 0: it is not there
            if (S_ISLNK(mode) && isMoved(version)) {
                links.push_back(std::move(version));
            } else if (!mode || S_ISDIR(mode) != version.isFolder) {
                gone.emplace(size, std::move(version));
            } else {
                if (S_ISLNK(mode)) checkLink(version.path, file->second.more);
                const bool isLeft =
                    tree->unseen.contains(version.path) && !(version.isFolder && tree->isRestored(version.path));
                // A chmod can have added rights since a restore has made it. New folders of people are not left.
                const bool isMade = version.isFolder && mode & S_ISVTX && tree->isRestored(version.path);
                if (isLeft || isMade || isKept(version, file->second)) tree->files.erase(file);
            }
        });
    tellOthers();
    for (Version& link : links) {
        const auto now = tree->files.find(link.path);
        const std::string real = fileResolve(link.path);
        const bool isLinkStored = now == tree->files.end(); // the files to send are left there
        if (isLinkStored || (real != link.path && isStored(real, now->second))) {
            movedCount +=
                std::ranges::count_if(gone, [&](auto& one) { return Folder{link.path}.contains(one.second.path); });
            if (link.isFolder) gone.emplace(0, std::move(link)), movedCount++; // a new version replaces a file
        } else {
            leaveOut(link.path, real, isLinkNow);
            tree->files.erase(now);
        }
    }
    std::erase_if(gone, [this](auto& one) { return !mayForget(folder, one.second); });
    if (gone.size() > movedCount) tellGone(gone.size() - movedCount, keptCount, foundCount);
}

// Tells how many of the files and folders that the server had are gone. If they are most of them, it is a trouble,
// which the server hears of. A few that others have replaced, such as yesterday's dumps of databases, are none.
void Backup::tellGone(std::size_t goneCount, std::size_t keptCount, std::size_t foundCount)
{
    if (!foundCount && folder.name == path && std::ranges::any_of(gone, [](auto& one) { return !one.second.isFolder; }))
        throw Failure(path +
                      " is empty, but the server keeps files of it. Is its disk mounted? Nothing has changed. If " +
                      "it is meant to be so, put any file there. " + giveUp(folder) + ".");
    const std::string count =
        std::to_string(goneCount) + " of " + std::to_string(keptCount) + " files and folders are gone";
    if (goneCount > keptCount / 2 && (goneCount > 100 || foundCount < keptCount / 2))
        tell(path, count + ": perhaps a disk is not mounted");
    else
        std::printf("%s: %s.\n", path.c_str(), count.c_str());
}

void Backup::note(Note what)
{
    folder.disk = mountPoint(folder.name);
    const std::string info = infoOf(folder);
    session.ask(VerbBuilder(VB_FSUpd)
                    .set(vb::FSUpd::fsId, folder.number)
                    .set(vb::FSUpd::updateFlags, what)
                    .set(vb::FSUpd::fsType, folder.disk == folder.name ? "DISK" : "FOLDER")
                    .set(vb::FSUpd::fsInfo, std::as_bytes(std::span(info))));
    session.commit();
}

// ---- Sending -------------------------------------------------------------------------------------------------------

// Whether no earlier backup of the path by the same user still does this part of the work. The lock is the name of a
// socket, which goes when its process ends, or goes on to the next part. Others could take the name, too.
bool Backup::isFirst(const char* part)
{
    sockaddr_un name{.sun_family = AF_UNIX, .sun_path = {}};
    std::string work = session.place + '\0' + session.node + '\0' + path + part;
    for (const std::string& pattern : command.excluded) work += '\0' + pattern; // which another one stores
    std::snprintf(&name.sun_path[1], sizeof name.sun_path - 1, "korb-%zx", std::hash<std::string>{}(work));
    close(std::exchange(lock, socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)));
    const auto* const its = reinterpret_cast<const sockaddr*>(&name);
    if (bind(lock, its, sizeof name) == 0) return listen(lock, SOMAXCONN), true;
    ucred holder{.pid = 0, .uid = ~0U, .gid = 0};
    socklen_t size = sizeof holder;
    connect(lock, its, sizeof name);
    getsockopt(lock, SOL_SOCKET, SO_PEERCRED, &holder, &size);
    return holder.uid != geteuid();
}

// Sends large files last, the largest at the end. One that is larger than a transaction is sent when all before it are
// stored: what takes longer than a laptop is online holds up nothing else. A large file that is gone may only have
// another name now, so the server hears of it when that one is stored. False: an earlier backup still sends the rest.
bool Backup::sendAll()
{
    std::multimap<std::uint64_t, const std::string*> largeFiles; // by size
    for (const auto& [file, attributes] : tree->files)
        if (attributes.size < Sender::large)
            sender.send(file);
        else
            largeFiles.emplace(attributes.size, &file);
    forget(Sender::large);
    if (!largeFiles.empty() && !isFirst("large")) return false;
    for (const auto& [size, file] : largeFiles) {
        if (size > sender.mostBytes()) forget(size);
        sender.send(*file);
    }
    forget(UINT64_MAX);
    return true;
}

// Whether the server may forget a version of `folder` that is not found here, or one of another place, whose files are
// stored in `folder` by then. Nothing is forgotten without it. compare() asks when it has looked, to tell how many are
// gone. forget() asks again: in the hours between, restores and other backups can have brought them back.
bool Backup::mayForget(const Folder& kept, const Version& version)
{
    const std::string around = folderOf(version.path);
    const std::uint32_t mode = Attributes::of(version.attributes).mode; // none: another program has stored it
    if (!mode || !tree->isSeen(version.path)) return false;
    const auto [nearest, isNew] = restored.try_emplace(version.isFolder ? version.path : around);
    if (isNew) nearest->second = tree->isRestored(nearest->first);
    if (nearest->second) return false;
    // Elsewhere these stay: a link by which the folder is named, a file that could not be sent, and what is newer than
    // this backup's look.
    const bool isLeft = !version.isFolder && (version.path == path || tree->unsent.contains(version.path));
    if (kept.number != folder.number) return !isLeft && version.stored <= session.begun;
    struct stat status = {};
    const bool isBack = lstat(version.path.c_str(), &status) == 0 && status.st_dev == device &&
                        (status.st_mode & S_IFMT) == (mode & S_IFMT) && fileResolve(around) == around;
    return !isBack; // else another backup can have stored it meanwhile
}

void Backup::forget(std::uint64_t below) // files of this size, and larger ones, are told of later
{
    sender.settle();
    restored.clear();
    std::vector<Version> versions;
    for (const auto end = gone.lower_bound(below); gone.begin() != end; gone.erase(gone.begin()))
        if (mayForget(folder, gone.begin()->second)) versions.push_back(std::move(gone.begin()->second));
    deactivate(folder, versions);
}

void Backup::deactivate(const Folder& kept, std::span<const Version> versions)
{
    for (; versions.size() > session.mostInTxn; versions = versions.subspan(session.mostInTxn))
        deactivate(kept, versions.first(session.mostInTxn));
    if (!versions.empty()) session.send(VB_BeginTxn);
    for (const Version& version : versions) {
        const auto [high, low] = kept.nameOf(version.path);
        session.send(VerbBuilder(VB_BackDel)
                         .set(vb::BackDel::fsId, kept.number)
                         .set(vb::BackDel::objType, version.isFolder ? 2 : 1)
                         .set(vb::BackDel::copyGroupId, copyGroup)
                         .set(vb::BackDel::hl, high)
                         .set(vb::BackDel::ll, low));
    }
    if (versions.empty() || session.commit() || versions.size() == 1) return;
    const std::size_t half = versions.size() / 2; // all are undone when another backup has deleted one of them first
    deactivate(kept, versions.first(half));
    deactivate(kept, versions.subspan(half));
}

// What was stored in other places, or by the name of a link, now has its place here, or is gone.
void Backup::giveUpElsewhere()
{
    restored.clear();
    std::error_code error;
    for (const Folder& kept : all) {
        if (kept.number == folder.number || kept.isAway() || isShared(kept)) continue;
        Folder other = kept; // by the names to which links in its path lead
        other.name = fileResolve(kept.name);
        std::string left = other.name; // the innermost folder of it that is there
        while (!fs::exists(fs::symlink_status(left, error))) left = folderOf(left);
        if (fs::is_symlink(left, error) || (!isPart(left, {path}) && !other.contains(path))) continue;
        const bool isNoted = other.name == kept.name && !kept.disk.empty();
        std::size_t fileCount = 0, hereCount = 0;
        std::vector<Version> versions, unknown;
        keptVersions(session, other, path, {}, [&](Version version) {
            if (!version.isFolder) fileCount++, hereCount += deviceOf(version.path) != 0;
            const bool isKnown = isNoted && version.stored >= kept.machineSince; // this machine has stored it
            if (mayForget(other, version)) (isKnown ? versions : unknown).push_back(std::move(version));
        });
        deactivate(other, versions);
        // While a disk of which nobody knows is away, few of its files are here, such as a log begun anew.
        if (!fileCount || hereCount > fileCount / 10)
            deactivate(other, unknown);
        else if (kept.name == path && !unknown.empty())
            tell(path, "its disk is not mounted, or its files are gone. If it is given up, " + giveUp(kept));
    }
}

// Tells the server how many files were stored and how many were not, for its summary and the browser's first page.
void report(ClientSession& session, const Outcome& outcome)
{
    for (const auto& [event, count] : {std::pair{CLIENT_OBJECTS_BACKED_UP.number, outcome.files},
                                       std::pair{CLIENT_OBJECTS_FAILED.number, outcome.troubles}}) {
        const std::string digits = std::to_string(count);
        const std::string insert = std::string{0, static_cast<char>(4 + digits.size()), 0, 5} + digits; // 5: a text
        session.send(VerbBuilder(VB_EventLog)
                         .set(vb::EventLog::event, event)
                         .set(vb::EventLog::severity, 'I')
                         .set(vb::EventLog::insertCount, 1)
                         .set(vb::EventLog::inserts, std::as_bytes(std::span(insert))));
    }
}

bool Backup::sendChanges() // false: an earlier backup still sends the rest
{
    gone.clear(), restored.clear(); // of a lost session
    tree.emplace(
        path, findAway(), command.excluded, [this](auto& where, auto& why) { tell(where, why); },
        [this] { session.stayAwake(); });
    checkDisk();
    compare();
    if (!folder.number) {
        session.ask(VerbBuilder(VB_FSAdd).set(vb::FSAdd::name, path).set(vb::FSAdd::dirDelimiter, '/'));
        session.commit();
        for (const Folder& kept : keptFolders(session))
            if (kept.name == path) folder.number = kept.number;
    }
    note(begins);
    (void)POINT("client.compared");
    sender.begin(*tree);
    return sendAll();
}

void Backup::run()
{
    if (access((path + "/.").c_str(), R_OK) != 0) return tell(path, fileErrorText(errno));
    device = deviceOf(path + "/.");
    all = keptFolders(session);
    std::erase_if(all, [this](auto& kept) { return kept.name != path && kept.isRenamed; });
    findPlace();
    if (!folder.number && fs::is_symlink(path)) return; // only its target gets a place of its own
    if (isFirst("small") && sendChanges()) {
        checkDisk();
        giveUpElsewhere();
        note(isComplete); // sets Folder::lastBackup
    } else if (!folder.lastBackup.isNone() && addDays(folder.lastBackup, 2) < session.begun) {
        tell(path, "an earlier backup still works, and none has ended for two days");
    } else {
        std::printf("An earlier backup still sends files of %s.\n", path.c_str());
    }
}
} // namespace

Outcome backUp(ClientSession& session, const BackupCommand& command)
{
    Outcome outcome;
    bool hasFailed = false;
    std::list<Backup> left;
    for (const std::string& folder : command.folders) left.emplace_back(session, folder, command, outcome);
    session.run([&] {
        while (!left.empty()) try {
                left.front().run();
                left.pop_front();
            } catch (const std::exception& error) { // the other folders are backed up all the same
                std::fprintf(stderr, "%s\n", error.what());
                outcome.troubles++, hasFailed = true;
                left.pop_front();
                session.signOn();
            }
        report(session, outcome);
    });
    if (hasFailed) throw Failure("Not all folders are backed up.");
    return outcome;
}
