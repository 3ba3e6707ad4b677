// Restoring: one thread reads what the server sends, and leaves the writing of small files to other threads. Each file
// is written under a temporary name and renamed when it is complete. A backup that finds such a name deletes nothing.
#include "client/backup.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <set>
#include <utility>

#include "client/checksum.h"
#include "client/tree.h"
#include "kernel/pattern.h"
#include "kernel/pipeline.h"
#include "kernel/strings.h"
#include "platform/file.h"
#include "platform/point.h"
#include "session/verbs/nodereason.h"

namespace fs = std::filesystem;

namespace
{
struct Restored {
    std::uint64_t id = 0;
    std::string path{};
    Attributes as{};
    std::optional<std::int64_t> replacedNs{};
    std::vector<std::byte> data{};
    int error = 0; // of writing its contents

    // Each restore has its own, since several can bring the same version at once. The file's name tells later ones
    // whose half an interrupted one has left. There is no room for a long one, since encrypted folders take few longer
    // names: its half goes with the next restore into the folder.
    std::string temporary() const
    {
        const std::string name = fs::path(path).filename();
        return folderOf(path) + "/.korb-" + std::to_string(id) + '.' + std::to_string(getpid()) + '-' +
               (name.size() > 110 ? "" : name);
    }
};
struct Batch { // files that go to a writer thread together
    std::vector<Restored> files{};
    std::size_t size = 0;
};

class Restore
{
public:
    Restore(ClientSession& session, const RestoreCommand& command)
        : session(session), path(command.path), to(command.to), replaces(command.replaces)
    {
    }
    Outcome run(Date at); // when its session was lost, it is called again in the next one
    Outcome run(const std::string& set);

private:
    void tell(const std::string& path, const std::string& what);
    void miss(const std::string& path, const std::string& why); // tells that it has not come back
    void tellLimits(Date at);
    void collect(const std::string& from, Date at, std::vector<Version>& versions);
    std::vector<Version> find(Date at);
    void findAround(Date at);
    void makeAround(const std::string& folder);
    bool makeFolder(const std::string& folder);
    void setAttributes(const std::string& path, Attributes as, const std::string& name);
    void setFolder(const Version& folder, std::uint32_t more = 0);
    bool isPlaceOnly(const std::string& folder) const { return folder == to && to != path; } // for what is restored
    bool isNew(const std::string& folder) const; // made by this restore, or by an interrupted one
    // Whether a folder gets the rights that were stored.
    bool getsRights(const std::string& folder) const { return isNew(folder) || (replaces && !isPlaceOnly(folder)); }
    bool hasContents(const std::string& path, const Attributes& as) const;
    bool stays(Version& version, const Attributes& as);
    void finish(Restored& file);
    void make(Batch& given);
    void handOver(Restored file);
    void handOver();
    void wait();
    std::string unfinished() const { return to + "/.korb-0"; } // the sign for backups that not all is back yet
    void makeSign();
    bool needsData(Version& version);
    void removeHalves();
    void fetch(std::span<const Version> next);
    Verb next(std::uint8_t answer);
    void receive(const Version& version);
    int read(const BackupSet& set);
    Outcome finishAll();

    ClientSession& session;
    const std::string path;
    std::string to;
    const bool replaces; // what differs here. Else all that is here stays as it is
    const std::int64_t begunNs = std::chrono::system_clock::now().time_since_epoch() / std::chrono::nanoseconds(1);
    std::vector<Version> left, files;  // by their new paths: still to be compared with what is here, and to be fetched
    std::vector<Version> laterFolders; // from after the date of the restore
    std::map<std::string, Version> folders;      // that get their rights at the end, by their new paths
    std::size_t done = 0;                        // files that have come
    std::map<std::string, Restored> withoutData; // by path; made last: nothing may be written through a link
    // When the newest version of each file in a backup set was stored, and its time: several places can have the file.
    std::map<std::string, std::pair<Date, std::int64_t>> newest;
    std::map<std::string, bool, std::greater<>> madeFolders; // whether they were made now
    std::set<std::string> keptPlaces;                        // folders that are not there, and do not come
    bool hasSign = false;
    std::atomic<std::size_t> came{0};   // files and folders
    std::atomic<bool> isPartial{false}; // some have not come back
    std::atomic<std::size_t> troubles{0};
    std::uint64_t bytes = 0;
    Date lastBackup{}; // as in Outcome
    Batch batch;
    Pipeline<Batch> writers{"Writer", 8, 24, [this](Batch& given) { make(given); }};
};

static Attributes attributesOf(const std::string& path) // as it is here; without a mode: nothing is to be seen
{
    struct stat here = {};
    (void)lstat(path.c_str(), &here);
    return Attributes::of(here);
}

void Restore::tell(const std::string& path, const std::string& what)
{
    std::fprintf(stderr, "%s: %s.\n", path.c_str(), what.c_str());
    troubles++;
}

void Restore::miss(const std::string& path, const std::string& why)
{
    tell(path, why);
    struct stat its = {};
    if (lstat(path.c_str(), &its) != 0 && errno != EACCES) isPartial = true; // a backup would take it for deleted
}

// Whether a file or a link has the contents that were stored. --replace also wants its time, and a checksum, of which
// older clients stored none.
bool Restore::hasContents(const std::string& path, const Attributes& as) const
{
    const Attributes here = attributesOf(path);
    const bool hasTime = here.changedNs == as.changedNs;
    std::error_code error;
    if ((here.mode & S_IFMT) != (as.mode & S_IFMT) || here.size != as.size || (replaces && !hasTime)) return false;
    if (S_ISLNK(as.mode)) return fs::read_symlink(path, error) == as.more;
    if (as.sum.empty()) return !as.size || (hasTime && !replaces);
    File file;
    if (file.open(path, fileRead)) return false;
    std::vector<std::byte> piece(std::min<std::uint64_t>(as.size, 1 << 20));
    Checksum sum;
    for (std::size_t got = 0; !file.read(piece, got) && got; addProgress(0, got)) sum.add(std::span(piece).first(got));
    return sum.text() == as.sum;
}

constexpr const char* otherRights =
    "its rights or its owner differ, and stay. --replace brings the old ones, and old contents, too";

static bool hasRights(const std::string& path, const Attributes& as) // those that were stored
{
    Attributes here = attributesOf(path);
    if (geteuid()) return ((here.mode ^ as.mode) & 01777) == 0; // the rest is not for users to give
    here.readExtended(path);
    return std::tie(here.mode, here.owner, here.group, here.extended) ==
           std::tie(as.mode, as.owner, as.group, as.extended);
}

constexpr const char* isSaved = "it was saved while this restore worked, and stays";

// Whether what lies in the place of a file stays. Unless it is the same, that is told. The version keeps the time of
// what it replaces: finish() leaves what people have saved since. Of a backup set nobody knows before what will come.
bool Restore::stays(Version& version, const Attributes& as)
{
    const Attributes here = attributesOf(version.path);
    if (!here.mode || S_ISDIR(here.mode)) return false;
    const bool isSame = hasContents(version.path, as);
    if (isSame && hasRights(version.path, as)) return true;
    if (replaces && !newest.empty() && here.changedNs > begunNs) return tell(version.path, isSaved), true;
    if (replaces || here.changedNs == version.replacedNs) // of a backup set, an older version that has come before
        return version.replacedNs = version.replacedNs.value_or(here.changedNs), false;
    tell(version.path,
         isSame ? otherRights : "what is here differs, or cannot be read, and stays. --replace replaces it");
    return true;
}

// Tells whether versions of that date can have expired.
void Restore::tellLimits(Date at)
{
    enum : std::uint16_t { noLimit = 10000, defaultClass = 2040, aClass = 3000, itsName = 3010 }; // fixed: sent
    enum : std::uint16_t { itsBackups = 4000, verExists = 4040, verDeleted = 4050, retExtra = 4060, retOnly = 4070 };
    std::uint16_t versions = noLimit, days = noLimit;
    std::string standard; // the class of all that this client stores
    bool isStandard = false;
    session.ask(VerbBuilder(VB_PSQry).set(vb::PSQry::node, session.node));
    while (const Verb answer = session.answer()) {
        std::span<const std::byte> policy = answer[vb::PSQryResp::policySet];
        while (policy.size() >= 6) {
            const std::uint16_t code = be16(&policy[2]), value = be16(&policy[4]);
            const std::size_t size = std::clamp<std::size_t>(be16(&policy[0]), 4, policy.size());
            if (code == defaultClass) standard = bytesAsText(policy.first(size).subspan(4));
            if (code == itsName) isStandard = bytesAsText(policy.first(size).subspan(4)) == standard;
            if (isStandard && (code == verExists || code == verDeleted)) versions = std::min(versions, value);
            if (isStandard && (code == retExtra || code == retOnly)) days = std::min(days, value);
            policy = policy.subspan(code == aClass || code == itsBackups ? 4 : size);
        }
    }
    const std::string end = ": what was changed or deleted soon after this date can be missing";
    if (days < noLimit && addDays(at, days) < session.begun)
        tell(path, "the server keeps old versions for " + std::to_string(days) + " days" + end);
    else if (versions < noLimit)
        std::fprintf(stderr, "The server keeps only some old versions%s.\n", end.c_str());
}

void Restore::collect(const std::string& from, Date at, std::vector<Version>& versions)
{
    for (const Folder& folder : keptFolders(session)) {
        if (folder.isRenamed && !folder.contains(from)) continue;
        const auto take = [&](const VersionsWanted& wanted, std::vector<Version>& found) {
            keptVersions(session, folder, from, wanted, [&](Version version) {
                if (at.isNone()) lastBackup = std::max({lastBackup, folder.lastBackup, version.stored});
                version.path = Folder{to}.pathOf(Folder{from}.nameOf(version.path));
                // People can save it while others are compared.
                if (replaces && version.path != to) version.replacedNs = attributesOf(version.path).changedNs;
                if (!wanted.all || version.stored > at) found.push_back(std::move(version));
            });
        };
        take({.at = at, .hasPlaces = true}, versions);
        if (!at.isNone()) take({.all = true, .isFolder = true}, laterFolders);
    }
}

// A path can have versions in several places of the server, such as /home and the disk that is mounted at /home/ann.
// All of them come back. Where two have the same file, the one that was stored last counts: the first backup of a place
// can take weeks. A link, also one around the path, stands for what it leads to, which was stored by its own name. On a
// new machine only the stored links tell where.
std::vector<Version> Restore::find(Date at)
{
    for (const Folder& folder : keptFolders(session))
        if ((Folder{folder.disk}.contains(to) || Folder{to}.contains(folder.disk)) && // others can be dead shares
            folder.isAway())
            std::fprintf(stderr, "The disk of %s is not mounted: what comes into its place has no backup.\n",
                         folder.name.c_str());
    std::vector<Version> versions, links;
    std::string name = path, next = fileResolve(path); // today; at a date the name may have meant something else
    collect(path, at, versions);
    if (at.isNone() && next != path) collect(next, at, versions);
    const auto isLink = [this](const Version& one) {
        return one.path == to && S_ISLNK(Attributes::of(one.attributes).mode);
    };
    for (int most = 40; most-- && std::ranges::all_of(versions, isLink); next = fileResolve(name)) {
        if (links.empty()) links = versions;
        for (const Folder& folder : keptFolders(session))
            keptVersions(session, folder, name, {.at = at, .isAround = true}, [&](const Version& one) {
                const Attributes its = Attributes::of(one.attributes);
                const std::string target = its.more + name.substr(one.path.size()) + "/.";
                if (S_ISLNK(its.mode)) next = (fs::path(folderOf(one.path)) / target).lexically_normal().parent_path();
            });
        if (next == name) break;
        collect(name = next, at, versions);
    }
    if (std::ranges::all_of(versions, isLink))
        versions = std::move(links); // the first one, which leads to what is not stored
    else
        std::erase_if(versions, isLink);
    if (versions.empty())
        throw Failure("Nothing is stored of " + path +
                      (at.isNone() ? " now; a deleted file comes back with a DATE" : " at that time") +
                      ". korb-backup with only the server and the node lists what is stored; a version comes back with "
                      "its time under FROM as the DATE.");
    std::ranges::sort(versions, std::greater(),
                      [](const Version& one) { return std::tie(one.path, one.isFolder, one.stored); });
    // A file that is newer than a folder in its place is named when it finds the folder there.
    const auto isOld = [](auto& kept, auto& one) { return one.path == kept.path && one.stored <= kept.stored; };
    versions.erase(std::unique(versions.begin(), versions.end(), isOld), versions.end());
    // run() begins with the last: folders, outer ones before inner ones, since they get their rights at once.
    std::stable_partition(versions.begin(), versions.end(), [](const Version& one) { return !one.isFolder; });
    return versions;
}

// Folders around the target that are gone, too, get the rights that they had: they can have been private.
void Restore::findAround(Date at)
{
    for (const Folder& folder : keptFolders(session))
        keptVersions(session, folder, to, {.at = at, .isFolder = true, .isAround = true}, [this](Version its) {
            if (attributesOf(its.path).mode || !Attributes::of(its.attributes).mode) return;
            Version& last = folders[its.path];
            if (last.stored <= its.stored) last = std::move(its);
        });
}

constexpr unsigned newFile = fileWrite | fileCreate | fileExclusive;

// Whether a disk is mounted there that has nothing but the places of others. Nobody has chosen its rights.
static bool isNewDisk(const std::string& folder)
{
    std::error_code error;
    const auto isMade = [](const fs::directory_entry& entry) {
        return entry.path().filename() == "lost+found" || mountPoint(entry.path()) == entry.path();
    };
    return mountPoint(folder) == folder && std::ranges::all_of(fs::directory_iterator(folder, error), isMade) && !error;
}

static bool makeNew(const std::string& folder, std::error_code& error) // false: it is there, or cannot be made
{
    return mkdir(folder.c_str(), Attributes::unfinished) == 0 || fs::create_directory(folder, error);
}

bool Restore::isNew(const std::string& folder) const
{
    return madeFolders.at(folder) || attributesOf(folder).isUnfinished();
}

// Makes a folder around what is restored, and those above it: as it was, or else for the owner of the one around it.
void Restore::makeAround(const std::string& folder)
{
    const std::string around = folderOf(folder);
    if (access(folder.c_str(), F_OK) == 0 || around == folder) return;
    makeAround(around);
    const Attributes its = attributesOf(around + "/.");
    if (mkdir(folder.c_str(), 0777) != 0) return;
    (void)lchown(folder.c_str(), its.owner, its.group);
    if (const auto old = folders.find(folder); old != folders.end()) setFolder(old->second, geteuid() ? S_IRWXU : 0);
}

// Makes a folder and those above it. A link in its place is removed: it could lead out of the target. False: nothing
// can come into the folder, since a file or a link stays there, or since it cannot be made.
bool Restore::makeFolder(const std::string& folder)
{
    if (madeFolders.contains(folder)) return true;
    if (keptPlaces.contains(folder)) return false;
    std::error_code error;
    if (folder == to) {
        makeAround(folderOf(to));
        umask(077); // a folder is private until its own rights are set
        madeFolders[to] = makeNew(to, error);
        if (error) throw Failure(to + ": " + error.message() + ".");
        return true;
    }
    if (!makeFolder(folderOf(folder))) return false;
    const std::uint32_t here = attributesOf(folder).mode;
    const bool isOther = here && !S_ISDIR(here);
    if (isOther && !replaces) {
        tell(folder, "it is no folder here, and stays as it is. --replace replaces it");
        return keptPlaces.insert(folder), false;
    }
    if (isOther) fs::remove(folder, error);
    const bool isMade = makeNew(folder, error);
    if (error) return miss(folder, error.message()), keptPlaces.insert(folder), false;
    madeFolders[folder] = isMade;
    return true;
}

void Restore::setAttributes(const std::string& path, Attributes as, const std::string& name) // for messages
{
    constexpr std::int64_t second = 1'000'000'000;
    const std::int64_t ns = (as.changedNs % second + second) % second;
    const timespec changed{(as.changedNs - ns) / second, ns}, times[] = {changed, changed};
    const bool hasOwner = lchown(path.c_str(), as.owner, as.group) == 0;
    const bool hasGroup = hasOwner || lchown(path.c_str(), geteuid(), as.group) == 0; // of the user, as in a share
    const std::uint32_t kept = hasOwner ? 07777 : hasGroup ? 03777 : 01777; // setuid and setgid need the right ones
    if (!hasOwner && geteuid() == 0) tell(name, "its owner cannot be set");
    if (!as.setExtended(path)) tell(name, "its ACL or its extended attributes cannot be set");
    if (!S_ISLNK(as.mode)) chmod(path.c_str(), as.mode & kept);
    utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

void Restore::setFolder(const Version& folder, std::uint32_t more) // gives it more rights than it had
{
    Attributes as = Attributes::of(folder.attributes);
    const std::string here = folder.path == to ? to + "/." : folder.path;
    as.mode |= more;
    if (S_ISDIR(attributesOf(here).mode)) setAttributes(here, as, folder.path); // else somebody has replaced it
}

// Waits until the contents of a new file are on the disk. If it got its name before, it would be empty after a power
// failure, and the next backup would take that for new work. Another size is the half of a restore in another
// container, whose process has the same number.
static int awaitWrites(const std::string& path, std::uint64_t size)
{
    constexpr unsigned all = SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    const int error = file < 0 || sync_file_range(file, 0, 0, all) != 0 ? errno : 0;
    close(file);
    if (error && error != ENOSYS) return error;
    return attributesOf(path).size == size ? 0 : EBUSY;
}

void Restore::finish(Restored& file) // gives it its name, if its contents are there
{
    const std::string made = file.temporary();
    int error = file.error;
    if (!error && S_ISREG(file.as.mode)) error = awaitWrites(made, file.as.size);
    if (!error) setAttributes(made, file.as, file.path);
    (void)POINT("client.restored");
    if (!error && renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, file.path.c_str(), RENAME_NOREPLACE) != 0) {
        const Attributes here = attributesOf(file.path);
        if (here.mode && !S_ISDIR(here.mode) && here.changedNs != file.replacedNs) { // it has come meanwhile
            if (here.changedNs != file.as.changedNs) // else another restore has brought it
                tell(file.path, isSaved);
            return void(unlink(made.c_str()));
        }
        if (rename(made.c_str(), file.path.c_str()) != 0) error = errno;
    }
    if (!error) return void(came++);
    miss(file.path, fileErrorText(error));
    unlink(made.c_str());
}

static int writeHalf(const Restored& file) // makes it under its temporary name
{
    const std::string made = file.temporary();
    unlink(made.c_str()); // left by an interrupted restore
    if (S_ISLNK(file.as.mode)) return symlink(file.as.more.c_str(), made.c_str()) ? errno : 0;
    if (S_ISFIFO(file.as.mode)) return mkfifo(made.c_str(), 0600) ? errno : 0;
    File handle;
    int error = handle.open(made, newFile);
    if (!error) error = handle.write(file.data), handle.beginSync();
    if (!error) error = handle.close();
    return error;
}

// All contents are on their way to the disk before the first are waited for, so that it can put them into its own
// order.
void Restore::make(Batch& given)
{
    for (Restored& file : given.files) file.error = writeHalf(file);
    for (Restored& file : given.files) finish(file);
}

void Restore::handOver(Restored file)
{
    static constexpr std::size_t mostFiles = 100, mostBytes = 1 << 20;
    batch.size += file.data.size();
    batch.files.push_back(std::move(file));
    if (batch.files.size() == mostFiles || batch.size >= mostBytes) handOver();
}

void Restore::handOver()
{
    writers.next() = std::exchange(batch, {});
    writers.give();
}

void Restore::wait() // until all that was handed over is written
{
    handOver();
    while (writers.left()) {
    }
}

void Restore::makeSign() // which only its maker can read, and root
{
    File sign;
    const int error = sign.open(unfinished(), newFile);
    if (!error)
        (void)sign.write(std::as_bytes(std::span(path)));
    else if (error == EEXIST && geteuid() == 0) // a user's, who would remove it though root's part is not back
        (void)lchown(unfinished().c_str(), 0, 0);
    else if (error != EEXIST)
        std::fprintf(stderr, "%s: %s. What is not back when the next backup comes counts as deleted.\n",
                     unfinished().c_str(), fileErrorText(error).c_str());
    hasSign = true;
}

// Makes the folder of a version, and tells whether its data must be fetched. What has none is made at the end.
bool Restore::needsData(Version& version)
{
    const Attributes as = Attributes::of(version.attributes);
    const bool isSingle = version.path == to && !version.isFolder; // its half tells backups that it is not back yet
    if (isSingle) makeAround(to), version.path = Folder{to}.prefix() + path.substr(path.rfind('/'));
    withoutData.erase(version.path); // an older version
    const std::string folder = version.isFolder ? version.path : folderOf(version.path);
    if (!makeFolder(folder)) return false;
    // A folder that people use gets its rights at once. A backup could store those that a new system gave it, and this
    // restore would bring these when it is given again.
    if (version.isFolder && as.mode && !isNew(folder) && !isPlaceOnly(folder) && (replaces || isNewDisk(folder)))
        setFolder(version, geteuid() ? S_IRWXU : 0);
    if (!hasSign && !isSingle) makeSign();
    if (!as.mode) {
        if (!version.isFolder) tell(version.path, "another program has stored it; it is left out");
    } else if (version.isFolder) {
        if (getsRights(folder))
            folders[version.path] = std::move(version);
        else if (!isPlaceOnly(folder) && !hasRights(folder == to ? to + "/." : folder, as))
            tell(folder, otherRights);
    } else if (!madeFolders[folder] && stays(version, as)) {
        addProgress(1, 0);
    } else if (S_ISREG(as.mode) && as.size) {
        return true;
    } else {
        withoutData[version.path] = {version.id, version.path, as, version.replacedNs};
    }
    return false;
}

static std::string programOf(const std::string& process)
{
    std::string name;
    (void)fileReadAll("/proc/" + process + "/comm", name);
    return name;
}

// Removes the halves of ended restores: those of files that are here or come now, and all in a folder's own place.
void Restore::removeHalves()
{
    std::error_code error;
    for (const auto& [folder, isMade] : madeFolders)
        for (fs::directory_iterator entry(folder, error), end; !isMade && !error && entry != end;
             entry.increment(error)) {
            int process = 0, name = 0;
            const std::string half = entry->path().filename();
            (void)std::sscanf(half.c_str(), ".korb-%*u.%d-%n", &process, &name);
            if (!name || (process != getpid() && programOf(std::to_string(process)) == programOf("self"))) continue;
            const std::string its = fs::path(folder) / half.substr(static_cast<std::size_t>(name));
            if (to == path || attributesOf(its).mode || std::ranges::count(files, its, &Version::path))
                unlink(entry->path().c_str());
        }
}

Outcome Restore::finishAll()
{
    // They are made once: when the session is lost at its end, all of this is done again.
    for (auto& [name, file] : std::exchange(withoutData, {})) // a folder counts more than a link to it
        if (!S_ISLNK(file.as.mode) || !madeFolders.contains(name)) handOver(std::move(file));
    wait();
    removeHalves();
    std::string source; // of the restore that has made the sign; none: the disk was full
    const bool isAll =
        hasSign && !isPartial && !fileReadAll(unfinished(), source) && (source.empty() || source == path || to == path);
    for (const auto& [folder, isMade] : madeFolders) { // inner ones first: what comes into a folder changes its time
        if (folder == to && isAll) unlink(unfinished().c_str());
        if (const auto its = folders.find(folder); its != folders.end())
            came += isNew(folder), setFolder(its->second);
        else if (hasSign && attributesOf(folder).isUnfinished()) // no version tells its rights
            chmod(folder.c_str(), S_IRWXU);
    }
    return {came, troubles, bytes, lastBackup};
}

static constexpr std::uint32_t mostInMemory = 1 << 20;
enum : std::uint8_t { goOn = 1, skip = 3 }; // fixed: sent

// The next verb. Amid a backup set the server also asks whether large files are wanted, and ends transactions.
Verb Restore::next(std::uint8_t answer)
{
    for (;;) {
        const Verb verb = session.receive();
        if (verb.code() == VB_Confirm)
            session.send(VerbBuilder(VB_ConfirmRespNum).set(vb::ConfirmRespNum::status, answer));
        else if (verb.code() == VB_EndTxn && !verb[vb::EndTxn::reason])
            session.send(VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1).set(vb::EndTxnResp::confirmAll, 1));
        else
            return verb;
    }
}

void Restore::receive(const Version& version)
{
    Restored file{version.id, version.path, Attributes::of(version.attributes), version.replacedNs};
    const bool isLarge = file.as.size > mostInMemory;
    File handle;
    if (isLarge) unlink(file.temporary().c_str()), file.error = handle.open(file.temporary(), newFile);
    static constexpr std::uint64_t writtenAtOnce = 16 << 20;
    std::uint64_t written = 0;
    Verb verb = next(goOn);
    for (; verb.code() == VB_Data || verb.code() == VB_ExtendedData || verb.code() == VB_FramedData;
         verb = next(goOn)) {
        const std::span<const std::byte> data = verb.bytes().subspan(
            verb.code() == VB_FramedData ? vb::FramedData::data.offset : verbHeaderSize(verb.code()));
        addProgress(0, data.size());
        if (!isLarge)
            file.data.insert(file.data.end(), data.begin(), data.end());
        else if (!file.error)
            file.error = handle.write(data);
        written += data.size();
        if (isLarge && written % writtenAtOnce < data.size()) handle.beginSync(); // so that the end is soon on the disk
    }
    const bool isOfSet = verb.code() == VB_EndFramedData;
    if (!isOfSet && verb.code() != VB_EndObjData) throw Failure("The server sends something else than files.");
    addProgress(1, 0);
    done++;
    if (const int result = verb[isOfSet ? vb::EndFramedData::status : vb::EndObjData::result]) {
        miss(file.path, wordsFor(isOfSet ? int{nodeDataUnavailable} : result));
        unlink(file.temporary().c_str());
        return;
    }
    file.as.size = written; // backups of a growing file at once can have stored the size that another one has seen
    bytes += written;
    if (!isLarge) return handOver(std::move(file));
    if (!file.error) file.error = handle.close();
    finish(file);
}

void Restore::fetch(std::span<const Version> next)
{
    std::vector<std::byte> ids(next.size() * sizeof(std::uint64_t));
    for (std::size_t i = 0; i < next.size(); i++) bytes::store(&ids[i * sizeof(std::uint64_t)], bytes::big(next[i].id));
    session.ask(VerbBuilder(VB_ObjRtrv).set(vb::ObjRtrv::repository, 11).set(vb::ObjRtrv::objIds, ids));
    for (const Version& file : next) {
        if (const Verb begin = session.receive(); begin.code() != VB_BeginObjData)
            throw Failure("The server does not send the files: " + wordsFor(begin[vb::EndTxn::reason]) + ".");
        receive(file);
    }
    if (session.answer()) throw Failure("The server sends more than was asked for.");
}

Outcome Restore::run(Date at)
{
    static constexpr std::size_t mostAtOnce = 4000;
    if (madeFolders.empty()) { // else an earlier session has found them
        if (!at.isNone()) tellLimits(at);
        left = find(at);
        if (to == path && left.size() == 1 && left[0].path == to && !left[0].isFolder)
            left[0].path = to = folderOf(path); // a single file, in its old place
        findAround(at);
    }
    if (!left.empty()) {
        for (; !left.empty(); left.pop_back()) {
            session.stayAwake(); // what is here is read to compare it
            if (needsData(left.back())) files.push_back(std::move(left.back()));
        }
        // A folder whose version of that date has expired gets the rights that it had next.
        std::ranges::sort(laterFolders, {}, &Version::stored);
        for (const Version& folder : laterFolders)
            if (Attributes::of(folder.attributes).mode && madeFolders.contains(folder.path) && getsRights(folder.path))
                folders.try_emplace(folder.path, folder);
        removeHalves();
        std::ranges::sort(files, {}, [](const Version& one) { return std::tie(one.place, one.id); });
    }
    while (done < files.size()) fetch(std::span(files).subspan(done, std::min(files.size() - done, mostAtOnce)));
    return finishAll();
}

int Restore::read(const BackupSet& set)
{
    // The server waits while the client compares a file that is here already, but not for long. Of larger ones size and
    // time are enough.
    static constexpr std::uint64_t mostCompared = 1 << 30;
    namespace Q = vb::ObjectNoQueryRestore;
    namespace V = vb::ObjectInsNorm;
    static constexpr std::uint8_t anyType = 255, folderType = 2, filespaceType = 8, present = 1;
    static constexpr std::string_view any{&anyCharacters, 1};
    const std::string real = fileResolve(path);
    session.send(VerbBuilder(VB_ObjectNoQueryRestore)
                     .set(Q::setNode, session.node)
                     .set(Q::setName, set.name)
                     .set(Q::setType, set.type)
                     .set(Q::objType, anyType)
                     .set(Q::filespace, any)
                     .set(Q::hl, any)
                     .set(Q::ll, any)
                     .set(Q::confirmAll, 1)
                     .set(Q::confirmSize, mostInMemory));
    for (;;) {
        const Verb verb = next(skip);
        if (verb.code() == VB_EndObjectNoQueryRestore) return verb[vb::EndObjectNoQueryRestore::result];
        if (verb.code() != VB_ObjectInsNorm || verb[V::objType] == filespaceType || verb[V::state] != present) continue;
        Version version;
        version.path =
            Folder{std::string(verb[V::filespace])}.pathOf({std::string(verb[V::hl]), std::string(verb[V::ll])});
        version.isFolder = verb[V::objType] == folderType;
        version.id = verb[V::objId];
        version.stored = verb[V::insertDate];
        Attributes as = Attributes::of(verb[VerbText{V::objInfo.offset}]);
        if (as.size > mostCompared) as.sum.clear();
        version.attributes = as.text();
        const std::string& from = Folder{path}.contains(version.path) ? path : real;
        if (!Folder{from}.contains(version.path)) continue;
        if (to == path && version.path == from && S_ISREG(as.mode)) to = folderOf(path); // a file, in its old place
        version.path = Folder{to}.pathOf(Folder{from}.nameOf(version.path));
        auto& [stored, changedNs] = newest[version.path];
        if (stored > version.stored) continue;
        if (!stored.isNone()) wait(); // else the older one could be written last
        if (!stored.isNone() && !replaces) version.replacedNs = changedNs;
        stored = version.stored, changedNs = as.changedNs;
        if (needsData(version)) receive(version);
    }
}

Outcome Restore::run(const std::string& set)
{
    wait(); // a lost session can have brought files that come again now
    newest.clear();
    const std::vector<BackupSet> all = keptSets(session);
    const auto found = std::ranges::find(all, strUpper(set), &BackupSet::name);
    if (found == all.end())
        throw Failure(set + " is no backup set, and no date like 2026-12-24 or \"2026-12-24 18:00\".");
    findAround(found->made);
    if (const int result = read(*found)) miss("Backup set " + set + " does not come whole", wordsFor(result));
    if (newest.empty()) throw Failure("Backup set " + set + " brings back nothing of " + path + ".");
    return finishAll();
}
} // namespace

Outcome restore(ClientSession& session, const RestoreCommand& command)
{
    Outcome outcome;
    Restore restore(session, command);
    session.run([&] { outcome = command.at ? restore.run(*command.at) : restore.run(command.set); });
    return outcome;
}
