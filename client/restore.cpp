// Restoring: one thread reads what the server sends, and leaves the writing of small files to other threads. Each file
// is written under a temporary name and renamed when it is complete.
#include "client/backup.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <set>

#include "client/progress.h"
#include "kernel/pipeline.h"
#include "node/node.h"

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

class Restore
{
public:
    Restore(ClientSession& session, const std::string& to) : session(session), to(to) {}
    Outcome run(const std::string& path, Date at);

private:
    void tell(const std::string& path, const std::string& what);
    void find(const Folder& folder, const std::string& name, Date at);
    void find(const std::string& path, Date at);
    void makeFolders();
    void setAttributes(const std::string& path, const Attributes& as);
    void finish(const Restored& file, bool isMade);
    void make(const Restored& file);
    void handOver(Restored file);
    void handOver();
    void fetch(std::span<const Version> files);
    void receive(const Version& version);

    ClientSession& session;
    const std::string to;
    std::vector<Version> versions; // what is to be restored; the names are paths in the folder `to`
    Date newest{};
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

// ---- Finding -------------------------------------------------------------------------------------------------------

// Adds a file, or everything in a folder, to `versions`. An empty `name` stands for the whole filespace.
void Restore::find(const Folder& folder, const std::string& name, Date at)
{
    const auto take = [&](Version version) {
        const bool isItself = version.name == name;
        if (!isItself && !version.name.starts_with(name + "/")) return;
        newest = std::max(newest, version.stored);
        if (isItself && version.isFolder) return;
        version.name.erase(0, isItself ? name.rfind('/') : name.size());
        versions.push_back(std::move(version));
    };
    keptVersions(session, folder, {.high = name + anyCharacters, .at = at, .hasPlaces = true}, take);
    const std::size_t end = name.rfind('/');
    if (!name.empty())
        keptVersions(session, folder,
                     {.high = name.substr(0, end), .low = name.substr(end), .at = at, .hasPlaces = true}, take);
}

// A path can lie in several folders that were backed up, such as /home and /home/ann. It is restored from the folder
// whose backups have its newest version. If the path itself is one of these folders, the date of its last backup
// counts, even if no file had changed.
void Restore::find(const std::string& path, Date at)
{
    std::vector<Version> latest;
    Date latestDate;
    for (const Folder& folder : keptFolders(session)) {
        if (!(path + "/").starts_with(folder.root() + "/")) continue;
        const std::string name = path == "/" ? "" : path.substr(folder.root().size());
        versions.clear();
        newest = name.empty() && at.isNone() ? folder.lastBackup : noDate;
        find(folder, name, at);
        if (!versions.empty() && newest > latestDate) latest = std::exchange(versions, {}), latestDate = newest;
    }
    versions = std::move(latest);
    if (versions.empty())
        throw Failure("Nothing is stored of " + path +
                      (at.isNone() ? " now; a deleted file comes back with a DATE" : " at that time") +
                      ". korb-backup with only the server and the node lists what is stored.");
}

// ---- Making --------------------------------------------------------------------------------------------------------

// Makes all folders. A link in a folder's place is removed: it could lead out of the target.
void Restore::makeFolders()
{
    std::set<std::string> names;
    for (const Version& version : versions) {
        std::string name = version.isFolder ? version.name : version.name.substr(0, version.name.rfind('/'));
        for (; !name.empty() && names.insert(name).second; name.resize(name.rfind('/'))) {
        }
    }
    std::error_code error;
    fs::create_directories(to, error);
    if (error) throw Failure(to + ": " + error.message() + ".");
    umask(077); // a folder is private until its own rights are set
    for (const std::string& name : names) {
        const std::string path = to + name;
        if (!fs::is_directory(fs::symlink_status(path, error))) fs::remove(path, error);
        fs::create_directory(path, error);
        if (error) tell(path, error.message());
    }
}

void Restore::setAttributes(const std::string& path, const Attributes& as)
{
    constexpr std::int64_t second = 1'000'000'000;
    const std::int64_t ns = (as.changedNs % second + second) % second;
    const timespec changed{(as.changedNs - ns) / second, ns}, times[] = {changed, changed};
    const bool hasOwner = lchown(path.c_str(), as.owner, as.group) == 0;
    if (!hasOwner && geteuid() == 0) tell(path, "its owner cannot be set");
    if (!S_ISLNK(as.mode)) chmod(path.c_str(), as.mode & (hasOwner ? 07777 : 01777)); // setuid needs the right owner
    utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

void Restore::finish(const Restored& file, bool isMade) // if not `isMade`, errno has the reason
{
    const std::string made = file.temporary();
    if (isMade) setAttributes(made, file.as);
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

// ---- Fetching ------------------------------------------------------------------------------------------------------

void Restore::receive(const Version& version)
{
    static constexpr std::uint64_t mostInMemory = 1 << 20;
    if (const Verb begin = session.receive(); begin.code() != VB_BeginObjData)
        throw Failure("The server does not send the files: " + wordsFor(begin[vb::EndTxn::reason]) + ".");
    Restored file{version.id, to + version.name, Attributes::of(version.attributes)};
    const bool isLarge = file.as.size > mostInMemory;
    const int handle = isLarge ? openNew(file.temporary()) : -1;
    int error = isLarge && handle < 0 ? errno : 0;
    Verb verb = session.receive();
    for (; verb.code() == VB_Data || verb.code() == VB_ExtendedData; verb = session.receive()) {
        const std::span<const std::byte> data = verb.bytes().subspan(verbHeaderSize(verb.code()));
        bytes += data.size();
        addProgress(0, data.size());
        if (!isLarge)
            file.data.insert(file.data.end(), data.begin(), data.end());
        else if (!error && !writeAll(handle, data))
            error = errno;
    }
    if (verb.code() != VB_EndObjData) throw Failure("The server sends something else than files.");
    addProgress(1, 0);
    const int result = verb[vb::EndObjData::result];
    if (result) tell(file.path, wordsFor(result));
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
    for (const Version& file : files) receive(file);
    if (session.answer()) throw Failure("The server sends more than was asked for.");
}

Outcome Restore::run(const std::string& path, Date at)
{
    static constexpr std::size_t mostAtOnce = 4000;
    find(path, at);
    makeFolders();
    std::vector<Version> files, folders;
    for (Version& version : versions) {
        const Attributes as = Attributes::of(version.attributes);
        if (!as.mode) {
            if (!version.isFolder) tell(to + version.name, "another program has stored it; it is left out");
        } else if (version.isFolder) {
            folders.push_back(std::move(version));
        } else if (S_ISREG(as.mode) && as.size) {
            files.push_back(std::move(version));
        } else {
            handOver({version.id, to + version.name, as});
        }
    }
    std::sort(files.begin(), files.end(), [](const Version& one, const Version& other) {
        return std::tie(one.place, one.id) < std::tie(other.place, other.id);
    });
    for (std::span<const Version> left = files; !left.empty(); left = left.subspan(std::min(left.size(), mostAtOnce)))
        fetch(left.first(std::min(left.size(), mostAtOnce)));
    handOver();
    while (writers.left()) {
    }
    std::sort(folders.begin(), folders.end(), [](auto& one, auto& other) { return one.name > other.name; });
    for (const Version& folder : folders) // last, because writing files into a folder changes its time
        setAttributes(to + folder.name, Attributes::of(folder.attributes));
    return {versions.size() - std::min(versions.size(), troubles.load()), troubles, bytes};
}
} // namespace

Outcome restore(ClientSession& session, const std::string& path, const std::string& to, Date at)
{
    return Restore(session, to).run(path, at);
}
