// Restoring: one thread reads what the server sends, and leaves the writing of small files to other threads. Each file
// is written under a temporary name and renamed when it is complete.
#include "client/backup.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>

#include "client/progress.h"
#include "kernel/pipeline.h"
#include "kernel/strings.h"
#include "session/verbs/nodereason.h"

namespace fs = std::filesystem;

namespace
{
struct Restored {
    std::uint64_t id = 0;
    std::string path{};
    Attributes as{};
    std::vector<std::byte> data{};

    std::string temporary() const { return path.substr(0, path.rfind('/')) + "/.korb-" + std::to_string(id); }
};
struct Batch { // files that go to a writer thread together
    std::vector<Restored> files{};
    std::size_t size = 0;
};

// The newest versions of a path in one of the folders that can have it. A link, or a mount point with nothing below it,
// gives way to what is there, if that was backed up by this name.
struct Newest {
    Date files{}, itself{};
    Date date() const { return files.isNone() ? noDate : std::max(files, itself); }
};

class Restore
{
public:
    Restore(ClientSession& session, const std::string& to) : session(session), to(to) {}
    Outcome run(const std::string& path, Date at);
    Outcome run(const std::string& path, const BackupSet& set);

private:
    void tell(const std::string& path, const std::string& what);
    void warn(const std::string& path, const std::string& what);
    void tellLimits(const std::string& path, Date at);
    bool take(Version& version, const std::string& name, Newest& newest);
    void find(const Folder& folder, const std::string& name, Date at);
    void find(const std::string& path, Date at);
    void makeFolder(const std::string& name);
    void setAttributes(const std::string& path, Attributes as, const std::string& name);
    void finish(const Restored& file, bool isMade);
    void make(const Restored& file);
    void handOver(Restored file);
    void handOver();
    bool makeWithoutData(Version& version);
    void fetch(std::span<const Version> files);
    Verb next(std::uint8_t answer);
    void receive(const Version& version);
    int read(const BackupSet& set, const std::string& path, const std::string& from);
    Outcome finishAll();

    ClientSession& session;
    const std::string to;
    std::vector<Version> versions, folders; // what is to be restored; the names are paths in the folder `to`
    std::vector<Restored> withoutData;      // made last: nothing may be written through a link
    std::set<std::string> madeFolders;
    bool getsRights = false; // `to` gets those of the restored folder: it is that folder, or a new one
    bool isBackedUp = false; // the path is a folder that was backed up by this name
    std::size_t count = 0;
    Newest newest{};
    std::map<std::string, Newest> latest; // the folders of a backup set that can have the path, with its newest version
    std::atomic<std::size_t> troubles{0};
    std::uint64_t bytes = 0;
    Batch batch;
    Pipeline<Batch> writers{"Writer", 8, 24, [this](Batch& given) {
                                for (const Restored& file : given.files) make(file);
                            }};
};

void Restore::tell(const std::string& path, const std::string& what)
{
    std::fprintf(stderr, "%s: %s.\n", path.c_str(), what.c_str());
    troubles++;
}

void Restore::warn(const std::string& path, const std::string& what) // of no single file
{
    tell(path, what);
    count++; // finishAll() takes troubles for files
}

// ---- Finding -------------------------------------------------------------------------------------------------------

// Tells whether versions of that date can have expired.
void Restore::tellLimits(const std::string& path, Date at)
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
    if (days < noLimit && daysBetween(at, session.begun) > days)
        warn(path, "the server keeps old versions for " + std::to_string(days) + " days" + end);
    else if (versions < noLimit)
        std::fprintf(stderr, "The server keeps only some old versions%s.\n", end.c_str());
}

// Whether a version is `name` or below it. It then gets its name in the folder `to`; an empty one is that folder.
bool Restore::take(Version& version, const std::string& name, Newest& newest)
{
    const bool isItself = version.name == name || version.name == name + "/"; // the name of a whole filespace
    if (!isItself && !version.name.starts_with(name + "/")) return false;
    const bool canBeElsewhere = isItself && isBackedUp;
    Date& date = canBeElsewhere && version.isFolder ? newest.itself : newest.files;
    if (!canBeElsewhere || !S_ISLNK(Attributes::of(version.attributes).mode)) date = std::max(date, version.stored);
    version.name.erase(0, !isItself ? name.size() : version.isFolder ? std::string::npos : name.rfind('/'));
    return true;
}

// Adds a file, or everything in a folder, to `versions`. An empty `name` stands for the whole filespace.
void Restore::find(const Folder& folder, const std::string& name, Date at)
{
    const auto add = [&](Version version) {
        if (take(version, name, newest)) versions.push_back(std::move(version));
    };
    keptVersions(session, folder, {.high = name + anyCharacters, .at = at, .hasPlaces = true}, add);
    const std::size_t end = name.rfind('/');
    if (!name.empty())
        keptVersions(session, folder,
                     {.high = name.substr(0, end), .low = name.substr(end), .at = at, .hasPlaces = true}, add);
}

// A path can lie in several folders that were backed up, such as /home and /home/ann. It is restored from the folder
// whose backups have its newest version. If the path itself is one of these folders, the date of its last backup
// counts, even if no file had changed.
void Restore::find(const std::string& path, Date at)
{
    std::vector<Version> latest;
    Date latestDate, ofDisk;
    std::string from, disk; // the folder that is chosen, and a disk that has the path, too, with `ofDisk` as its date
    const std::vector<Folder> all = keptFolders(session);
    isBackedUp = std::ranges::any_of(all, [&](auto& folder) { return folder.name == path; });
    for (const Folder& folder : all) {
        if (folder.name != path && folder.name.starts_with(Folder{path}.root() + "/"))
            std::printf("%s was also backed up by itself: what is missing there comes back by that name.\n",
                        folder.name.c_str());
        if (!(path + "/").starts_with(folder.root() + "/")) continue;
        const std::string name = path == "/" ? "" : path.substr(folder.root().size());
        versions.clear();
        newest = {name.empty() && at.isNone() ? folder.lastBackup : noDate};
        find(folder, name, at);
        if (folder.type == Folder::onDisk && !versions.empty() && folder.name.size() > disk.size())
            disk = folder.name, ofDisk = newest.date();
        if (versions.empty() || (!latest.empty() && newest.date() <= latestDate)) continue;
        latest = std::move(versions);
        latestDate = newest.date();
        from = folder.name;
    }
    versions = std::move(latest);
    if (from.size() < disk.size()) // files were written into the empty place while the disk was away
        warn(path, "it was on the disk " + disk + ", whose files come back with the date \"" + textOf(ofDisk) + '"');
    if (versions.empty())
        throw Failure("Nothing is stored of " + path +
                      (at.isNone() ? " now; a deleted file comes back with a DATE" : " at that time") +
                      ". korb-backup with only the server and the node lists what is stored.");
}

// ---- Making --------------------------------------------------------------------------------------------------------

// Makes a folder and those above it. A link in its place is removed: it could lead out of the target.
void Restore::makeFolder(const std::string& name)
{
    if (!madeFolders.insert(name).second) return;
    std::error_code error;
    if (name.empty()) {
        fs::create_directories(fs::path(to).parent_path(), error);
        umask(077); // a folder is private until its own rights are set
        getsRights |= fs::create_directory(to, error);
        if (error) throw Failure(to + ": " + error.message() + ".");
        return;
    }
    makeFolder(name.substr(0, name.rfind('/')));
    const std::string path = to + name;
    if (!fs::is_directory(fs::symlink_status(path, error))) fs::remove(path, error);
    fs::create_directory(path, error);
    if (error) tell(path, error.message());
}

void Restore::setAttributes(const std::string& path, Attributes as, const std::string& name) // for messages
{
    constexpr std::int64_t second = 1'000'000'000;
    const std::int64_t ns = (as.changedNs % second + second) % second;
    const timespec changed{(as.changedNs - ns) / second, ns}, times[] = {changed, changed};
    const bool hasOwner = lchown(path.c_str(), as.owner, as.group) == 0;
    if (!hasOwner && geteuid() == 0) tell(name, "its owner cannot be set");
    if (!as.setExtended(path)) tell(name, "its ACL or its extended attributes cannot be set");
    if (!S_ISLNK(as.mode)) chmod(path.c_str(), as.mode & (hasOwner ? 07777 : 01777)); // setuid needs the right owner
    utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

void Restore::finish(const Restored& file, bool isMade) // if not `isMade`, errno has the reason
{
    const std::string made = file.temporary();
    if (isMade) setAttributes(made, file.as, file.path);
    if (isMade && rename(made.c_str(), file.path.c_str()) == 0) return;
    tell(file.path, std::strerror(errno));
    unlink(made.c_str());
}

int openNew(const std::string& path)
{
    unlink(path.c_str()); // left by an interrupted restore
    return open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
}

bool writeAll(int file, std::span<const std::byte> data)
{
    while (!data.empty()) {
        const ssize_t written = write(file, data.data(), data.size());
        if (written < 0) return false;
        data = data.subspan(static_cast<std::size_t>(written));
    }
    return true;
}

void Restore::make(const Restored& file)
{
    const std::string made = file.temporary();
    if (!S_ISREG(file.as.mode)) unlink(made.c_str());
    if (S_ISLNK(file.as.mode)) return finish(file, symlink(file.as.more.c_str(), made.c_str()) == 0);
    if (S_ISFIFO(file.as.mode)) return finish(file, mkfifo(made.c_str(), 0600) == 0);
    const int handle = openNew(made);
    const bool isWritten = handle >= 0 && writeAll(handle, file.data);
    finish(file, handle >= 0 && close(handle) == 0 && isWritten);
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

// False: the file has data.
bool Restore::makeWithoutData(Version& version)
{
    count++;
    makeFolder(version.isFolder ? version.name : version.name.substr(0, version.name.rfind('/')));
    const Attributes as = Attributes::of(version.attributes);
    if (!as.mode) {
        if (!version.isFolder) tell(to + version.name, "another program has stored it; it is left out");
    } else if (version.isFolder) {
        folders.push_back(std::move(version));
    } else if (S_ISREG(as.mode) && as.size) {
        return false;
    } else {
        withoutData.push_back({version.id, to + version.name, as});
    }
    return true;
}

Outcome Restore::finishAll()
{
    for (Restored& file : withoutData) handOver(std::move(file));
    handOver();
    while (writers.left()) {
    }
    std::sort(folders.begin(), folders.end(), [](auto& one, auto& other) { return one.name > other.name; });
    for (const Version& folder : folders) // last, because writing files into a folder changes its time
        if (!folder.name.empty() || getsRights)
            setAttributes(to + folder.name, Attributes::of(folder.attributes), to + folder.name);
    return {count - std::min(count, troubles.load()), troubles, bytes};
}

// ---- Fetching ------------------------------------------------------------------------------------------------------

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
    Restored file{version.id, to + version.name, Attributes::of(version.attributes)};
    const bool isLarge = file.as.size > mostInMemory;
    const int handle = isLarge ? openNew(file.temporary()) : -1;
    int error = isLarge && handle < 0 ? errno : 0;
    Verb verb = next(goOn);
    for (; verb.code() == VB_Data || verb.code() == VB_ExtendedData || verb.code() == VB_FramedData;
         verb = next(goOn)) {
        const std::span<const std::byte> data = verb.bytes().subspan(
            verb.code() == VB_FramedData ? vb::FramedData::data.offset : verbHeaderSize(verb.code()));
        bytes += data.size();
        addProgress(0, data.size());
        if (!isLarge)
            file.data.insert(file.data.end(), data.begin(), data.end());
        else if (!error && !writeAll(handle, data))
            error = errno;
    }
    const bool isOfSet = verb.code() == VB_EndFramedData;
    if (!isOfSet && verb.code() != VB_EndObjData) throw Failure("The server sends something else than files.");
    addProgress(1, 0);
    const int result = verb[isOfSet ? vb::EndFramedData::status : vb::EndObjData::result];
    if (result) tell(file.path, wordsFor(isOfSet ? int{nodeDataUnavailable} : result));
    if (!isLarge) return result ? void() : handOver(std::move(file));
    if (handle >= 0 && close(handle) != 0 && !error) error = errno;
    if (result)
        unlink(file.temporary().c_str());
    else {
        errno = error;
        finish(file, !error);
    }
}

void Restore::fetch(std::span<const Version> files)
{
    std::vector<std::byte> ids(files.size() * sizeof(std::uint64_t));
    for (std::size_t i = 0; i < files.size(); i++)
        bytes::store(&ids[i * sizeof(std::uint64_t)], bytes::big(files[i].id));
    session.ask(VerbBuilder(VB_ObjRtrv).set(vb::ObjRtrv::repository, 11).set(vb::ObjRtrv::objIds, ids));
    for (const Version& file : files) {
        if (const Verb begin = session.receive(); begin.code() != VB_BeginObjData)
            throw Failure("The server does not send the files: " + wordsFor(begin[vb::EndTxn::reason]) + ".");
        receive(file);
    }
    if (session.answer()) throw Failure("The server sends more than was asked for.");
}

Outcome Restore::run(const std::string& path, Date at)
{
    static constexpr std::size_t mostAtOnce = 4000;
    getsRights = to == path;
    if (!at.isNone()) tellLimits(path, at);
    find(path, at);
    std::vector<Version> files;
    for (Version& version : versions)
        if (!makeWithoutData(version)) files.push_back(std::move(version));
    std::sort(files.begin(), files.end(), [](const Version& one, const Version& other) {
        return std::tie(one.place, one.id) < std::tie(other.place, other.id);
    });
    for (std::span<const Version> left = files; !left.empty(); left = left.subspan(std::min(left.size(), mostAtOnce)))
        fetch(left.first(std::min(left.size(), mostAtOnce)));
    return finishAll();
}

// ---- Backup sets ---------------------------------------------------------------------------------------------------

// Reads a whole set, and restores a path `from` a folder that was backed up. Without one it is restored if only one of
// the set's folders can have it; else `latest` tells what they have.
int Restore::read(const BackupSet& set, const std::string& path, const std::string& from)
{
    namespace Q = vb::ObjectNoQueryRestore;
    namespace V = vb::ObjectInsNorm;
    static constexpr std::uint8_t anyType = 255, folderType = 2, filespaceType = 8, present = 1;
    static constexpr std::string_view any{&anyCharacters, 1};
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
        if (verb.code() != VB_ObjectInsNorm) continue;
        const Folder folder{std::string(verb[V::filespace])};
        const bool isFilespace = verb[V::objType] == filespaceType; // these come first
        if (isFilespace && folder.root() == path) isBackedUp = true;
        if (isFilespace && (path + "/").starts_with(folder.root() + "/")) latest[folder.name];
        const auto found = latest.find(folder.name);
        if (isFilespace || found == latest.end() || verb[V::state] != present) continue;
        Version version;
        version.name = folder.root() + std::string(verb[V::hl]) + std::string(verb[V::ll]);
        version.isFolder = verb[V::objType] == folderType;
        version.id = verb[V::objId];
        version.stored = verb[V::insertDate];
        version.attributes = verb[VerbText{V::objInfo.offset}];
        const bool isWanted = take(version, path, found->second) && (latest.size() == 1 || folder.name == from);
        if (isWanted && !makeWithoutData(version)) receive(version);
    }
}

// Where several folders of the set can have the path, only a first reading tells which one has its newest version.
Outcome Restore::run(const std::string& path, const BackupSet& set)
{
    getsRights = to == path;
    const std::string root = Folder{path}.root();
    int result = read(set, root, "");
    std::string from;
    for (const auto& [folder, its] : latest)
        if (from.empty() || its.date() > latest[from].date()) from = folder;
    if (latest.size() > 1) result = read(set, root, from);
    if (result) tell("Backup set " + set.name + " does not come whole", wordsFor(result));
    if (!count) throw Failure("Backup set " + set.name + " brings back nothing of " + path + ".");
    return finishAll();
}
} // namespace

Outcome restore(ClientSession& session, const std::string& path, const std::string& to, std::optional<Date> at,
                const std::string& set)
{
    if (at) return Restore(session, to).run(path, *at);
    for (const BackupSet& kept : keptSets(session))
        if (kept.name == strUpper(set)) return Restore(session, to).run(path, kept);
    throw Failure(set + " is no backup set, and no date like 2026-12-24 or \"2026-12-24 18:00\".");
}
