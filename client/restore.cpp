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
    std::int64_t replacedNs = 0;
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
        : session(session), path(command.path), to(command.to), getsRights(to == path),
          keepsNewer(!command.replacesNewer)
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
    bool makeFolder(const std::string& folder);
    void setAttributes(const std::string& path, Attributes as, const std::string& name);
    void setFolder(const Version& folder, std::uint32_t more = 0);
    std::int64_t replacedNsOf(const std::string& path) const;
    bool stays(const std::string& path, std::int64_t changedNs, std::int64_t replacedNs);
    void finish(Restored& file);
    void make(Batch& given);
    void handOver(Restored file);
    void handOver();
    void wait();
    std::string unfinished() const { return to + "/.korb-0"; } // tells backups that not all is back yet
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
    bool getsRights; // `to` gets those of the restored folder: it is that folder, or a new one
    const bool keepsNewer;
    const std::chrono::nanoseconds begun = std::chrono::system_clock::now().time_since_epoch();
    std::vector<Version> files, laterFolders; // by their new paths; the latter are from after the date of the restore
    std::map<std::string, Version> folders;   // by their new paths
    std::size_t done = 0;                     // files that have come
    std::vector<Restored> withoutData;        // made last: nothing may be written through a link
    struct Newest {
        Date stored{};
        std::uint64_t id = 0;
        std::int64_t changedNs = 0;
    };
    std::map<std::string, Newest> newest; // version of each file in a backup set, whose folders can have the same files
    std::map<std::string, bool, std::greater<>> madeFolders; // whether they are new, and have no newer files
    std::set<std::string> keptPlaces;                        // in which files or links lie that stay
    bool hasSign = false;
    std::size_t count = 0, warnings = 0;
    std::atomic<std::size_t> troubles{0}; // of single files
    std::atomic<bool> isPartial{false};   // some of them have not come back
    std::uint64_t bytes = 0;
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
    std::error_code error;
    const bool isThere = fs::exists(fs::symlink_status(path, error)); // so that it does not count as deleted
    // What a user may not see can be there, too. It does not count as missing, unless root's restore was to bring it.
    const bool isOwn = attributesOf(unfinished()).owner == geteuid();
    if (!isThere && !(isOwn && error == std::errc::permission_denied)) isPartial = true;
}

// The time of the file here, if --replace goes for it: it was here when the restore began. A copy keeps its time, but
// gets a ctime of its own. Later the ctime tells nothing: it also changes with the rights, and when another hard link
// to the file is replaced.
std::int64_t Restore::replacedNsOf(const std::string& path) const
{
    struct stat here = {};
    if (keepsNewer || lstat(path.c_str(), &here) != 0) return 0;
    const auto came = std::chrono::seconds(here.st_ctim.tv_sec) + std::chrono::nanoseconds(here.st_ctim.tv_nsec);
    return came <= begun ? Attributes::of(here).changedNs : 0;
}

// Whether the file here is newer than that time, and stays, which is told. One with the time `replacedNs` does not:
// --replace goes for it, or this restore has brought it as an older version. Of what is excluded the server can have an
// old one alone.
bool Restore::stays(const std::string& path, std::int64_t changedNs, std::int64_t replacedNs)
{
    const Attributes here = attributesOf(path);
    const bool isNewer = here.mode && !S_ISDIR(here.mode) && here.changedNs > changedNs && here.changedNs != replacedNs;
    if (isNewer) tell(path, "it is newer here, and stays as it is. --replace replaces it");
    return isNewer;
}

// Tells whether versions of that date can have expired.
void Restore::tellLimits(Date at)
{
    enum : std::uint16_t { noLimit = 10000, aClass = 3000, itsBackups = 4000 }; // fixed: sent
    enum : std::uint16_t { verExists = 4040, verDeleted = 4050, retExtra = 4060, retOnly = 4070 };
    std::uint16_t versions = noLimit, days = noLimit; // the least of all classes
    session.ask(VerbBuilder(VB_PSQry).set(vb::PSQry::node, session.node));
    while (const Verb answer = session.answer()) {
        const std::span<const std::byte> policy = answer[vb::PSQryResp::policySet];
        for (std::size_t i = 0; i + 6 <= policy.size();) {
            const std::uint16_t size = be16(&policy[i]), code = be16(&policy[i + 2]), value = be16(&policy[i + 4]);
            if (code == verExists || code == verDeleted) versions = std::min(versions, value);
            if (code == retExtra || code == retOnly) days = std::min(days, value);
            i += code == aClass || code == itsBackups ? 4 : size;
        }
    }
    const std::string end = ": what was changed or deleted soon after this date can be missing";
    if (days < noLimit && addDays(at, days) < session.begun)
        std::fprintf(stderr, "%s: the server keeps old versions for %u days%s.\n", path.c_str(), days, end.c_str()),
            warnings++;
    else if (versions < noLimit)
        std::fprintf(stderr, "The server keeps only some old versions%s.\n", end.c_str());
}

void Restore::collect(const std::string& from, Date at, std::vector<Version>& versions)
{
    for (const Folder& folder : keptFolders(session)) {
        if (folder.isRenamed && !folder.contains(from)) continue;
        const auto take = [&](const VersionsWanted& wanted, std::vector<Version>& found) {
            keptVersions(session, folder, from, wanted, [&](Version version) {
                version.path = Folder{to}.pathOf(Folder{from}.nameOf(version.path));
                if (!wanted.all || version.stored > at) found.push_back(std::move(version));
            });
        };
        take({.at = at, .hasPlaces = true}, versions);
        if (!at.isNone()) take({.all = true, .isFolder = true}, laterFolders);
    }
}

// A path can have versions in several places of the server, such as /home and the disk that is mounted at /home/ann.
// All of them come back. Where two have the same file, the one that was stored last counts: the first backup of a place
// can take weeks. A link stands for what it leads to, which was stored by its own name.
std::vector<Version> Restore::find(Date at)
{
    std::vector<Version> versions;
    const std::string real = fileResolve(path); // today; at a date the name may have meant something else
    collect(path, at, versions);
    if (at.isNone() ? real != path : versions.empty()) collect(real, at, versions);
    const auto isLink = [this](const Version& one) {
        return one.path == to && S_ISLNK(Attributes::of(one.attributes).mode);
    };
    if (versions.size() > 1) std::erase_if(versions, isLink);
    std::string link = path;
    for (int most = 40; most-- && versions.size() == 1 && isLink(versions[0]);) {
        const Version last = std::exchange(versions, {})[0];
        link = (fs::path(folderOf(link)) / Attributes::of(last.attributes).more).lexically_normal();
        collect(link, at, versions);
        if (versions.empty()) collect(fileResolve(link), at, versions);
        if (versions.empty()) return {last}; // it leads to what is not stored
    }
    if (versions.empty())
        throw Failure("Nothing is stored of " + path +
                      (at.isNone() ? " now; a deleted file comes back with a DATE" : " at that time") +
                      ". korb-backup with only the server and the node lists what is stored.");
    std::ranges::sort(versions, std::greater(),
                      [](const Version& one) { return std::tie(one.path, one.isFolder, one.stored); });
    // A file that is newer than a folder in its place is named when it finds the folder there.
    const auto isOld = [](auto& kept, auto& one) { return one.path == kept.path && one.stored <= kept.stored; };
    versions.erase(std::unique(versions.begin(), versions.end(), isOld), versions.end());
    return versions;
}

constexpr unsigned newFile = fileWrite | fileCreate | fileExclusive;

static bool makeNew(const std::string& folder, std::error_code& error) // false: it is there, or cannot be made
{
    return mkdir(folder.c_str(), Attributes::unfinished) == 0 || fs::create_directory(folder, error);
}

// Makes a folder and those above it. A link in its place is removed: it could lead out of the target. False: a file or
// a link stays there, and nothing can come into the folder.
bool Restore::makeFolder(const std::string& folder)
{
    if (madeFolders.contains(folder)) return true;
    if (keptPlaces.contains(folder)) return false;
    std::error_code error;
    if (folder == to) {
        fs::create_directories(folderOf(to), error);
        umask(077); // a folder is private until its own rights are set
        madeFolders[to] = makeNew(to, error);
        if (error) throw Failure(to + ": " + error.message() + ".");
        getsRights |= madeFolders[to] || attributesOf(to).isUnfinished();
        return true;
    }
    const bool isAround = makeFolder(folderOf(folder));
    const fs::file_status here = fs::symlink_status(folder, error);
    const bool stays = keepsNewer && fs::exists(here) && !fs::is_directory(here);
    if (isAround && stays) tell(folder, "it is no folder here, and stays as it is. --replace replaces it");
    if (!isAround || stays) return keptPlaces.insert(folder), false;
    if (!fs::is_directory(here)) fs::remove(folder, error);
    madeFolders[folder] = makeNew(folder, error);
    if (error) miss(folder, error.message());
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
    if (folder.path == to && !getsRights) return; // it keeps its own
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
    if (!error && renameat2(AT_FDCWD, made.c_str(), AT_FDCWD, file.path.c_str(), RENAME_NOREPLACE) == 0) return;
    if (!error && !stays(file.path, file.as.changedNs, file.replacedNs) && rename(made.c_str(), file.path.c_str()) != 0)
        error = errno;
    if (error) miss(file.path, fileErrorText(error));
    unlink(made.c_str()); // if it did not get its name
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

// Makes the folder of a version, and tells whether its data must be fetched. What has none is made at the end.
bool Restore::needsData(Version& version)
{
    const Attributes as = Attributes::of(version.attributes);
    const std::string folder = version.isFolder || version.path == to ? version.path : folderOf(version.path);
    // A single file that is not complete tells backups itself. All else comes after the sign.
    if (!hasSign && (count || version.isFolder || folder != to)) {
        hasSign = makeFolder(to);
        if (const int error = File().open(unfinished(), newFile); error && error != EEXIST)
            std::fprintf(stderr, "%s: %s. What is not back when the next backup comes counts as deleted.\n",
                         unfinished().c_str(), fileErrorText(error).c_str());
        (void)lchown(unfinished().c_str(), geteuid(), getegid()); // root takes over a user's: miss() asks whose it is
    }
    if (!makeFolder(folder)) return false;
    count++;
    if (version.path == to && !version.isFolder) version.path = Folder{to}.prefix() + path.substr(path.rfind('/'));
    if (const std::int64_t found = replacedNsOf(version.path)) version.replacedNs = found;
    if (!as.mode) {
        if (!version.isFolder) tell(version.path, "another program has stored it; it is left out");
    } else if (version.isFolder) {
        // A folder that people use gets its rights at once. A backup could store those that a new system gave it, and
        // this restore would bring these when it is given again.
        if (!madeFolders[folder] && !attributesOf(folder).isUnfinished()) setFolder(version, geteuid() ? S_IRWXU : 0);
        folders[version.path] = std::move(version);
    } else if (!madeFolders[folder] && stays(version.path, as.changedNs, version.replacedNs)) {
        return false;
    } else if (S_ISREG(as.mode) && as.size) {
        return true;
    } else {
        withoutData.push_back({version.id, version.path, as, version.replacedNs});
    }
    return false;
}

static std::string programOf(const std::string& process)
{
    std::string name;
    (void)fileReadAll("/proc/" + process + "/comm", name);
    return name;
}

// Removes what interrupted restores have left of files that are here, or come now. Others may still work.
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
            if (attributesOf(its).mode || std::ranges::count(files, its, &Version::path)) unlink(entry->path().c_str());
        }
}

Outcome Restore::finishAll()
{
    // They are made once: when the session is lost at its end, all of this is done again.
    for (Restored& file : std::exchange(withoutData, {})) { // a folder counts more than a link to it
        const auto its = newest.find(file.path);
        const bool isOld = its != newest.end() && its->second.id != file.id;
        if (!isOld && !(S_ISLNK(file.as.mode) && madeFolders.contains(file.path))) handOver(std::move(file));
    }
    wait();
    removeHalves();
    for (const auto& [folder, isMade] : madeFolders) { // inner ones first: what comes into a folder changes its time
        if (folder == to && hasSign && !isPartial) unlink(unfinished().c_str());
        if (const auto its = folders.find(folder); its != folders.end())
            setFolder(its->second);
        else if ((isMade || hasSign) && attributesOf(folder).isUnfinished())
            chmod(folder.c_str(), S_IRWXU);
    }
    return {count - std::min(count, troubles.load()), troubles + warnings, bytes};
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
    if (!count) { // else an earlier session has found them
        if (!at.isNone()) tellLimits(at);
        std::vector<Version> versions = find(at);
        if (to == path && versions.size() == 1 && !versions[0].isFolder)
            to = folderOf(path); // a single file, in its old place
        for (Version& version : versions)
            if (needsData(version)) files.push_back(std::move(version));
        // A folder whose version of that date has expired gets the rights that it had next.
        std::ranges::sort(laterFolders, {}, &Version::stored);
        for (const Version& folder : laterFolders)
            if (Attributes::of(folder.attributes).mode && madeFolders.contains(folder.path))
                folders.try_emplace(folder.path, folder);
        removeHalves();
        std::ranges::sort(files, {}, [](const Version& one) { return std::tie(one.place, one.id); });
    }
    while (done < files.size()) fetch(std::span(files).subspan(done, std::min(files.size() - done, mostAtOnce)));
    return finishAll();
}

int Restore::read(const BackupSet& set)
{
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
        version.attributes = verb[VerbText{V::objInfo.offset}];
        const std::string& from = Folder{path}.contains(version.path) ? path : real;
        if (!Folder{from}.contains(version.path)) continue;
        version.path = Folder{to}.pathOf(Folder{from}.nameOf(version.path));
        Newest& its = newest[version.path];
        if (its.stored > version.stored) continue;
        if (its.id) wait(); // else the older one could be written last
        version.replacedNs = its.changedNs;
        its = {version.stored, version.id, Attributes::of(version.attributes).changedNs};
        if (needsData(version)) receive(version);
    }
}

Outcome Restore::run(const std::string& set)
{
    wait(); // a lost session can have brought files that come again now
    count = bytes = 0, folders.clear(), withoutData.clear(), newest.clear();
    const std::vector<BackupSet> all = keptSets(session);
    const auto found = std::ranges::find(all, strUpper(set), &BackupSet::name);
    if (found == all.end())
        throw Failure(set + " is no backup set, and no date like 2026-12-24 or \"2026-12-24 18:00\".");
    if (const int result = read(*found)) miss("Backup set " + set + " does not come whole", wordsFor(result));
    if (!count) throw Failure("Backup set " + set + " brings back nothing of " + path + ".");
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
