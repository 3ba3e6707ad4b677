// The journal of unsynced changes has records for each change, in the order of the writes.
#include "platform/unsynced.h"

#ifdef KORB_POINTS
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "platform/file.h"

// The head of a journal entry, written as it lies in memory; the path and then the data follow it
// directly.
struct UnsyncedRecord {
    enum Kind : std::uint32_t { isNew, changed, dropped, renamed, removed, powerCut };
    Kind kind = changed;
    std::uint32_t pathLength = 0;
    std::uint64_t number = 0; // of the record; kind `dropped`: the file's changes up to this number are synced
    std::uint64_t offset = 0;
    std::uint64_t length = 0; // of the data after the path: the old content or the new path
    std::uint64_t fileSize = 0;
};
static constexpr std::uint64_t ofDevice = ~std::uint64_t{0}; // the fileSize of a device

[[noreturn]] static void fail(const std::string& path)
{
    std::fprintf(stderr, "The journal of unsynced writes fails at %s: %s\n", path.c_str(), strerrordesc_np(errno));
    std::abort();
}

UnsyncedJournal::UnsyncedJournal(const std::string& path)
    : journal(open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0600))
{
    if (journal < 0) fail(path);
}

UnsyncedJournal::~UnsyncedJournal() { close(journal); }

// The caller holds the mutex, so numbers rise in the order of the records. A `dropped` record
// keeps the mark it was given and uses up no number.
void UnsyncedJournal::append(UnsyncedRecord record, const std::string& file, std::string_view bytes)
{
    record.pathLength = static_cast<std::uint32_t>(file.size());
    record.length = bytes.size();
    if (record.kind != UnsyncedRecord::dropped) record.number = ++number;
    const iovec parts[] = {{&record, sizeof record},
                           {const_cast<char*>(file.data()), file.size()},
                           {const_cast<char*>(bytes.data()), bytes.size()}};
    if (writev(journal, parts, 3) != static_cast<ssize_t>(sizeof record + file.size() + bytes.size())) fail(file);
}

void UnsyncedJournal::keepNew(const std::string& file)
{
    const Locked lock(mutex);
    append({.kind = UnsyncedRecord::isNew}, file, {});
    lastOf[file] = number;
}

// Reads through a handle of its own, since the given one may be write-only or bypass the page cache.
static std::string readBefore(int handle, off_t offset, std::size_t bytes)
{
    // Opening this path makes a new file description with flags of its own for the same file, even
    // if its name has changed.
    const std::string same = "/proc/self/fd/" + std::to_string(handle);
    const int reader = open(same.c_str(), O_RDONLY | O_CLOEXEC);
    std::string before(bytes, '\0');
    const ssize_t got = reader < 0 ? -1 : pread(reader, before.data(), bytes, offset);
    if (got < 0) fail(same);
    close(reader);
    // Near the end of the file fewer bytes arrive. The rest did not exist, and the recorded file
    // size removes it on undo.
    before.resize(static_cast<std::size_t>(got));
    return before;
}

// Must run before the change, since it saves the content and size that the change will destroy.
void UnsyncedJournal::keep(int handle, const std::string& file, off_t offset, off_t bytes)
{
    static constexpr off_t most = 1 << 20;
    const Locked lock(mutex);
    struct stat status;
    if (fstat(handle, &status) != 0) fail(file);
    if (!S_ISREG(status.st_mode) && !S_ISBLK(status.st_mode)) return; // pipes and terminals keep no content
    // A file without a name would not exist after a power cut, so there is nothing to restore.
    if (status.st_nlink == 0) return;
    const std::uint64_t size = S_ISREG(status.st_mode) ? static_cast<std::uint64_t>(status.st_size) : ofDevice;
    // Runs at least once, so that a change of 0 bytes still records the file size. 2.5 MiB give
    // three records, of 1, 1 and 0.5 MiB.
    do {
        const off_t piece = std::min(bytes, most);
        append({.offset = static_cast<std::uint64_t>(offset), .fileSize = size}, file,
               readBefore(handle, offset, static_cast<std::size_t>(piece)));
        offset += piece;
        bytes -= piece;
    } while (bytes > 0);
    lastOf[file] = number;
}

void UnsyncedJournal::cutPower()
{
    const Locked lock(mutex);
    append({.kind = UnsyncedRecord::powerCut}, {}, {});
    // From now on drop does nothing, so later syncs no longer make changes permanent.
    isCut = true;
}

// To be taken before a sync and given to drop after it: changes made during the sync have higher
// numbers and stay in the journal.
std::uint64_t UnsyncedJournal::mark()
{
    const Locked lock(mutex);
    return number;
}

void UnsyncedJournal::drop(const std::string& file, std::uint64_t mark)
{
    const Locked lock(mutex);
    const auto last = lastOf.find(file);
    if (isCut || last == lastOf.end()) return;
    // With changes 5 and 8 and mark 6 the file stays listed; the record below then cancels change
    // 5 but not 8.
    if (last->second <= mark) lastOf.erase(last);
    if (!lastOf.empty())
        append({.kind = UnsyncedRecord::dropped, .number = mark}, file, {});
    else if (ftruncate(journal, 0) != 0)
        fail(file);
}

void UnsyncedJournal::rename(const std::string& from, const std::string& to)
{
    const Locked lock(mutex);
    append({.kind = UnsyncedRecord::renamed}, from, to);
    // The replaced file's changes no longer matter. Its entry must also go because insert would
    // not overwrite it.
    lastOf.erase(to);
    if (auto node = lastOf.extract(from)) {
        node.key() = to;
        lastOf.insert(std::move(node));
    }
}

void UnsyncedJournal::forget(const std::string& file)
{
    const Locked lock(mutex);
    append({.kind = UnsyncedRecord::removed}, file, {});
    lastOf.erase(file);
}

namespace
{
struct Undo {
    bool isNew, isLate; // isLate: after the power was cut
    std::uint64_t number, offset, fileSize;
    std::string bytes;
};
} // namespace
using UndoList = std::vector<Undo>;

// The changes to be undone, by file.
static std::map<std::string, UndoList> readJournal(std::string_view journal)
{
    std::map<std::string, UndoList> files;
    bool isLate = false;
    for (UnsyncedRecord record; journal.size() >= sizeof record;) {
        std::memcpy(&record, journal.data(), sizeof record);
        journal.remove_prefix(sizeof record);
        // An incomplete last record ends the reading; the records before it still count.
        if (journal.size() < record.pathLength + record.length) break;
        const std::string path(journal.substr(0, record.pathLength));
        const std::string bytes(journal.substr(record.pathLength, record.length));
        journal.remove_prefix(record.pathLength + record.length);
        UndoList& list = files[path];
        switch (record.kind) {
        case UnsyncedRecord::isNew:
        case UnsyncedRecord::changed:
            list.push_back(
                {record.kind == UnsyncedRecord::isNew, isLate, record.number, record.offset, record.fileSize, bytes});
            break;
        case UnsyncedRecord::dropped:
            std::erase_if(list, [&](const Undo& undo) { return undo.number <= record.number; });
            break;
        case UnsyncedRecord::renamed: // after a rename the name is permanent, the content is not
            // If a new file gets 100 bytes and is then renamed, only the change with old size 0
            // remains, so undo leaves an empty file under the new name.
            std::erase_if(list, [&](const Undo& undo) { return undo.isNew; });
            // Replaces the list of a file that had the new name. The reference stays valid, since
            // inserting into a map does not move its elements.
            files[bytes] = std::move(list);
            [[fallthrough]];
        case UnsyncedRecord::removed:
            files.erase(path);
            break;
        case UnsyncedRecord::powerCut:
            isLate = true;
        }
    }
    return files;
}

static constexpr std::uint64_t pageSize = 4096;
using Pages = std::map<std::uint64_t, std::string>; // by offset

// Picks pages that survive the power cut although they were not synced, and reads their present
// content. The choice depends only on page number and seed, so the same seed repeats it.
static Pages pagesThatStay(int file, const UndoList& list, unsigned seed)
{
    Pages pages;
    for (const Undo& undo : list)
        for (std::uint64_t page = undo.offset / pageSize; page * pageSize < undo.offset + undo.bytes.size(); page++) {
            // The top bit of the product decides: with seed 1, page 0 is lost and page 1 stays.
            if ((page + seed) * 0x9E3779B97F4A7C15u >> 63) continue;
            std::string& bytes = pages[page * pageSize];
            bytes.resize(pageSize);
            const ssize_t got = pread(file, bytes.data(), pageSize, static_cast<off_t>(page * pageSize));
            bytes.resize(got < 0 ? 0 : static_cast<std::size_t>(got));
        }
    return pages;
}

static void writeBack(int file, std::uint64_t offset, std::string_view bytes, const std::string& path)
{
    if (pwrite(file, bytes.data(), bytes.size(), static_cast<off_t>(offset)) != static_cast<ssize_t>(bytes.size()))
        fail(path);
}

// Takes the changes back from the newest to the oldest, so that the oldest saved content and size
// win where changes overlap. The list must not be empty.
static void undoFile(const std::string& path, const UndoList& list, unsigned seed)
{
    if (list.front().isNew) {
        unlink(path.c_str());
        return;
    }
    const int file = open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (file < 0) fail(path);
    Pages lucky;
    const auto cut = std::find_if(list.begin(), list.end(), [](const Undo& one) { return one.isLate; });
    for (auto undo = list.end(); undo != list.begin();) {
        // Here the late changes are undone and the earlier ones are not, so the file is as it was
        // at the power cut. Only now can the surviving pages be read. Seed 0 lets none survive.
        if (undo == cut && seed) lucky = pagesThatStay(file, {list.begin(), cut}, seed);
        undo--;
        writeBack(file, undo->offset, undo->bytes, path);
        if (undo->fileSize != ofDevice && ftruncate(file, static_cast<off_t>(undo->fileSize)) != 0) fail(path);
    }
    const std::uint64_t size = list.front().fileSize;
    for (const auto& [offset, bytes] : lucky)
        if (offset < size) writeBack(file, offset, std::string_view(bytes).substr(0, size - offset), path);
    close(file);
}

void UnsyncedJournal::undo(const std::string& path, unsigned seed)
{
    std::string journal;
    // A missing journal means that there is nothing to undo.
    if (const int error = fileReadAll(path, journal); error && error != ENOENT) fail(path);
    for (const auto& [file, list] : readJournal(journal))
        if (!list.empty()) undoFile(file, list, seed);
}
#endif
