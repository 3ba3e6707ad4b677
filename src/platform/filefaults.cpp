// File calls that fail as tests want it.
#include "platform/filefaults.h"

#ifdef KORB_POINTS
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <sstream>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/filecalls.h"
#include "platform/pointcontrol.h"
#include "platform/unsynced.h"

// Stands for no limit. takeSpace returns early on it, and in spaceFaulty it is so large that the
// minimum leaves the system's own figure.
static constexpr std::uint64_t unlimited = ~std::uint64_t{0};

namespace
{
// What the replaced calls share. Faults and free space change with each call and can be used by
// several threads, so both are read and written only under the mutex.
struct FaultState {
    PkMutex mutex{"file faults"};
    std::vector<FileFault> faults GUARDED_BY(mutex);
    std::uint64_t space GUARDED_BY(mutex) = unlimited;

    // These need no lock: tests set the journal while no other thread uses files.
    std::unique_ptr<UnsyncedJournal> journal;
    std::string journalPath;
    // Once set, syncFaulty, renameFaulty, linkFaulty and removeFaulty answer 0 without doing
    // anything. It is atomic because they read it without the lock.
    std::atomic<bool> powerIsCut{false};
};
} // namespace

// Never destroyed: threads use files until the process is gone.
static FaultState& state()
{
    static FaultState* const state = new FaultState;
    return *state;
}

// Asks Linux for the path behind an open handle. readlink adds no final zero, so the length it
// returns sets the string's end; on failure the path is empty.
static std::string pathOf(int handle)
{
    char path[PATH_MAX];
    const ssize_t length = readlink(("/proc/self/fd/" + std::to_string(handle)).c_str(), path, sizeof path);
    return std::string(path, length < 0 ? 0 : static_cast<std::size_t>(length));
}

// The absolute path without symbolic links, in the form that pathOf gives, so that journal entries
// for one file match. A path that cannot be resolved, such as a missing file, comes back as it is.
static std::string fullPath(const char* path)
{
    char full[PATH_MAX];
    return realpath(path, full) ? full : path;
}

// The error of the fault that is due now, else 0. A fault in the middle of a transfer shortens the transfer first.
static int errorFor(FileOperation operation, const std::string& path, std::size_t& bytes)
{
    FaultState& all = state();
    const Locked lock(all.mutex);
    for (auto fault = all.faults.begin(); fault != all.faults.end(); ++fault) {
        if (fault->operation != operation || path.find(fault->name) == path.npos) continue;
        // Counts down the operations to let through. With pass 3 the first two matching calls
        // lower it to 1 and the third meets the fault. The search goes on meanwhile, so one call
        // can count for several faults.
        if (fault->pass > 1) {
            fault->pass--;
            continue;
        }
        // With bytesBefore 100 and EIO, a write of 4096 bytes is cut to 100 and gets no error;
        // bytesBefore is now 0, so the next matching write gets EIO.
        const int error = fault->bytesBefore ? 0 : fault->error;
        if (fault->bytesBefore) bytes = std::min(bytes, std::exchange(fault->bytesBefore, 0));
        // A fault that has just failed a call goes unless it lasts. One that has only shortened a
        // transfer stays if it still has an error to deliver, and goes if its error is 0.
        if (error ? !fault->lasts : !fault->error) all.faults.erase(fault);
        return error;
    }
    return 0;
}

// For open and sync, which transfer nothing: the byte count is a dummy.
static int errorFor(FileOperation operation, const std::string& path)
{
    std::size_t bytes = 0;
    return errorFor(operation, path, bytes);
}

// Fails the way a system call does, so callers find the number in errno.
static int failWith(int error)
{
    errno = error;
    return -1;
}

static off_t sizeOf(int handle)
{
    struct stat status;
    return fstat(handle, &status) == 0 ? status.st_size : 0;
}

// Takes free space for the bytes behind the file's end. Returns how many bytes can be written; 0: fewer than `least`.
static std::size_t takeSpace(int handle, off_t offset, std::size_t bytes, std::size_t least)
{
    FaultState& all = state();
    const Locked lock(all.mutex);
    if (all.space == unlimited) return bytes;
    // Bytes that overwrite existing content cost no space. In a file of 100 bytes, 50 bytes at
    // offset 80 have 20 inside and 30 behind the end; with 10 bytes free, 30 can be written and no
    // space is left.
    const std::size_t inside = static_cast<std::size_t>(std::max<off_t>(sizeOf(handle) - offset, 0));
    const std::size_t old = std::min(bytes, inside);
    const std::size_t added = std::min<std::size_t>(bytes - old, all.space);
    // Comes before the subtraction, so a refused call uses up no space.
    if (old + added < least) return 0;
    all.space -= added;
    return old + added;
}

// Hands the journal the part that is about to be cut off, as it cannot be read afterwards. Cutting
// 10000 bytes to 4096 keeps 5904 bytes from offset 4096; growing keeps none.
static int resizeFaulty(int handle, off_t bytes)
{
    const off_t size = sizeOf(handle);
    if (state().journal) state().journal->keep(handle, pathOf(handle), bytes, std::max<off_t>(size - bytes, 0));
    return systemFileCalls.resize(handle, bytes);
}

// Opens or creates the file; `isNew`: this call has created it.
static int openOrMake(const char* path, int flags, mode_t permissions, bool& isNew)
{
    // O_EXCL is added because only then does success prove that this call made the file. If the
    // caller did not ask for O_EXCL, EEXIST just means that the file is old, and it is opened
    // without O_CREAT.
    const int handle = systemFileCalls.open(path, flags | (flags & O_CREAT ? O_EXCL : 0), permissions);
    isNew = handle >= 0 && flags & O_CREAT;
    if (handle >= 0 || errno != EEXIST || flags & O_EXCL) return handle;
    return systemFileCalls.open(path, flags & ~O_CREAT, permissions);
}

// Opens a file, unless a fault is due. A file to be emptied is emptied only after the journal has its content.
static int openFaulty(const char* path, int flags, mode_t permissions)
{
    // Searches the fault's name in the path as the caller wrote it, whereas reads, writes and
    // syncs use the resolved path. A failing open creates and empties nothing.
    if (const int error = errorFor(FileOperation::open, path)) return failWith(error);
    bool isNew = false;
    const int handle = openOrMake(path, flags & ~O_TRUNC, permissions, isNew);
    if (handle >= 0 && isNew && state().journal) state().journal->keepNew(pathOf(handle));
    if (handle >= 0 && flags & O_TRUNC && sizeOf(handle) > 0) (void)resizeFaulty(handle, 0);
    return handle;
}

static std::size_t totalOf(const iovec* buffers, int count)
{
    std::size_t total = 0;
    for (int i = 0; i < count; i++) total += buffers[i].iov_len;
    return total;
}

// Describes the first `bytes` bytes of the buffers: of two with 4096 each, 5000 bytes give 4096
// and 904. `bytes` must not exceed the buffers' total, since nothing else ends the loop.
static std::vector<iovec> firstOf(const iovec* buffers, std::size_t bytes)
{
    std::vector<iovec> first;
    for (; bytes; buffers++) {
        first.push_back({buffers->iov_base, std::min(buffers->iov_len, bytes)});
        bytes -= first.back().iov_len;
    }
    return first;
}

static ssize_t readFaulty(int handle, const iovec* buffers, int count, off_t offset, int flags)
{
    std::size_t bytes = totalOf(buffers, count);
    if (const int error = errorFor(FileOperation::read, pathOf(handle), bytes)) return failWith(error);
    const std::vector<iovec> first = firstOf(buffers, bytes);
    return systemFileCalls.read(handle, first.data(), static_cast<int>(first.size()), offset, flags);
}

// Finds where the system will put the data, which must be known before the write. O_APPEND
// overrides the offset, and a negative offset means the file's own position.
static off_t whereWritten(int handle, off_t offset)
{
    if (fcntl(handle, F_GETFL) & O_APPEND) return sizeOf(handle);
    return offset >= 0 ? offset : lseek(handle, 0, SEEK_CUR);
}

static ssize_t writeFaulty(int handle, const iovec* buffers, int count, off_t offset, int flags)
{
    const std::string path = pathOf(handle);
    std::size_t bytes = totalOf(buffers, count);
    // A fault shortens the write first, then the free space does, so that space is taken and old
    // content is kept only for the bytes that are passed on.
    if (const int error = errorFor(FileOperation::write, path, bytes)) return failWith(error);
    const off_t where = whereWritten(handle, offset);
    bytes = takeSpace(handle, where, bytes, 1);
    if (bytes == 0) return failWith(ENOSPC);
    // Must precede the write, which destroys the old content. The write itself still gets the
    // caller's offset, not `where`, so that a negative one moves the file's position as usual.
    if (state().journal) state().journal->keep(handle, path, where, static_cast<off_t>(bytes));
    const std::vector<iovec> first = firstOf(buffers, bytes);
    return systemFileCalls.write(handle, first.data(), static_cast<int>(first.size()), offset, flags);
}

static int syncFaulty(int handle)
{
    const std::string path = pathOf(handle);
    if (const int error = errorFor(FileOperation::sync, path)) return failWith(error);
    if (state().powerIsCut) return 0;
    if (!state().journal) return systemFileCalls.sync(handle);
    // Taken before the sync, because changes that other threads make while it runs may miss the
    // disk and have to stay in the journal. A failed sync drops nothing.
    const std::uint64_t mark = state().journal->mark();
    const int answer = systemFileCalls.sync(handle);
    if (answer == 0) state().journal->drop(path, mark);
    return answer;
}

// Shares the faults of sync, so both kinds of call count towards the same pass.
static int awaitWritesFaulty(int handle, off_t end)
{
    const int error = errorFor(FileOperation::sync, pathOf(handle));
    return error ? failWith(error) : systemFileCalls.awaitWrites(handle, end);
}

static int allocateFaulty(int handle, off_t offset, off_t bytes)
{
    const std::size_t all = static_cast<std::size_t>(bytes);
    // All or nothing, unlike a write. The error number is returned rather than put into errno, as
    // the table demands for this call.
    if (takeSpace(handle, offset, all, all) == 0) return ENOSPC;
    if (state().journal) state().journal->keep(handle, pathOf(handle), offset + bytes, 0);
    return systemFileCalls.allocate(handle, offset, bytes);
}

static int renameFaulty(const char* from, const char* to)
{
    if (state().powerIsCut) return 0;
    // Resolved before the rename, while the old name still exists; the new name is resolved after
    // it.
    const std::string before = fullPath(from);
    const int answer = systemFileCalls.rename(from, to);
    if (answer == 0 && state().journal) state().journal->rename(before, fullPath(to));
    return answer;
}

static int linkFaulty(int handle, const char* path)
{
    return state().powerIsCut ? 0 : systemFileCalls.link(handle, path);
}

static int removeFaulty(const char* path)
{
    if (state().powerIsCut) return 0;
    const std::string full = fullPath(path);
    const int answer = systemFileCalls.remove(path);
    if (answer == 0 && state().journal) state().journal->forget(full);
    return answer;
}

static int spaceFaulty(const char* path, struct statvfs* space)
{
    const int answer = systemFileCalls.space(path, space);
    const Locked lock(state().mutex);
    // f_bavail counts blocks of f_frsize bytes, so a limit of 10000 bytes with blocks of 4096
    // shows as 2 free blocks.
    if (answer == 0) space->f_bavail = std::min<fsblkcnt_t>(space->f_bavail, state().space / space->f_frsize);
    return answer;
}

// The order must be that of FileCalls. read and write have the same type, and so do awaitWrites
// and resize, so the compiler would not notice a swap.
static constexpr FileCalls faultyCalls = {openFaulty,        readFaulty,   writeFaulty,    syncFaulty,
                                          awaitWritesFaulty, resizeFaulty, allocateFaulty, renameFaulty,
                                          linkFaulty,        removeFaulty, spaceFaulty};

void fileFail(const FileFault& fault)
{
    FaultState& all = state();
    const Locked lock(all.mutex);
    all.faults.push_back(fault);
    fileCallsInUse = &faultyCalls;
}

// Replaces the previous limit. Growing files lower it, and removing or cutting files gives nothing
// back.
void filesSetSpace(std::uint64_t bytes)
{
    FaultState& all = state();
    const Locked lock(all.mutex);
    all.space = bytes;
    fileCallsInUse = &faultyCalls;
}

void filesForgetFaults()
{
    FaultState& all = state();
    const Locked lock(all.mutex);
    all.faults.clear();
    all.space = unlimited;
    // A journal still needs the faulty calls, since it learns of changes only through them.
    if (!all.journal) fileCallsInUse = &systemFileCalls;
}

// Runs at a normal exit. After a power cut the journal stays, because filesLoseUnsynced needs it
// to undo the changes.
static void removeJournal()
{
    if (!state().powerIsCut) unlink(state().journalPath.c_str());
}

void filesKeepUnsynced(const std::string& journal)
{
    state().journal = std::make_unique<UnsyncedJournal>(journal);
    state().journalPath = journal;
    fileCallsInUse = &faultyCalls;
    // A static local is initialized once, so repeated calls register the exit handler only once.
    [[maybe_unused]] static const int atEnd = std::atexit(removeJournal);
}

// Writes still change the file. The flag matters only while the faulty calls are in use, so a
// journal, fault or space limit must be set first.
void filesCutPower()
{
    if (state().journal) state().journal->cutPower();
    state().powerIsCut = true;
}

void filesLoseUnsynced(const std::string& journal, unsigned seed)
{
    // The journal goes first, so that filesForgetFaults puts the system's calls back before the
    // undoing starts.
    state().journal.reset();
    state().powerIsCut = false;
    filesForgetFaults();
    UnsyncedJournal::undo(journal, seed);
    unlink(journal.c_str());
}

using Words = std::vector<std::string>;

// A missing word gives `otherwise`, but a word that is no number gives 0.
static unsigned numberIn(const Words& words, std::size_t place, unsigned otherwise)
{
    return place < words.size() ? static_cast<unsigned>(std::strtoul(words[place].c_str(), nullptr, 10)) : otherwise;
}

template <FileOperation operation> static void failFromOutside(const Words& words)
{
    fileFail({.operation = operation,
              .name = words[1],
              .error = static_cast<int>(numberIn(words, 2, EIO)),
              .pass = numberIn(words, 3, 1)});
}

// This also clears file faults and the space limit, so in KORB_FAULTS "unsynced" must stand before
// "open", "read", "write", "sync" and "space".
static void loseAndKeepUnsynced(const Words& words)
{
    filesLoseUnsynced(words[1], numberIn(words, 2, 0));
    filesKeepUnsynced(words[1]);
}

namespace
{
struct OutsideFault {
    const char* word;
    void (*apply)(const Words&);
};
} // namespace
// Each entry may use words[1] unchecked, because applyFromOutside demands at least two words.
// "space" parses 64 bits itself, as numberIn would cut sizes from 4 GB on.
static constexpr OutsideFault outsideFaults[] = {
    {"end", [](const Words& words) { pointEnd(words[1], numberIn(words, 2, 1)); }},
    {"fail",
     [](const Words& words) { pointFail(words[1], static_cast<int>(numberIn(words, 2, EIO)), numberIn(words, 3, 1)); }},
    {"open", failFromOutside<FileOperation::open>},
    {"read", failFromOutside<FileOperation::read>},
    {"write", failFromOutside<FileOperation::write>},
    {"sync", failFromOutside<FileOperation::sync>},
    {"space", [](const Words& words) { filesSetSpace(std::strtoull(words[1].c_str(), nullptr, 10)); }},
    {"unsynced", loseAndKeepUnsynced},
    {"clock", [](const Words& words) { clockJump(std::strtoll(words[1].c_str(), nullptr, 10)); }},
};

// Splits at white space, so blanks around ";" do not matter and an empty part is skipped. An
// unknown word, or a known one without an argument, ends the program with 2 instead of letting it
// run without the fault.
static void applyFromOutside(const std::string& text)
{
    std::istringstream stream(text);
    const Words words{std::istream_iterator<std::string>(stream), {}};
    if (words.empty()) return;
    for (const OutsideFault& fault : outsideFaults)
        if (words.size() > 1 && words[0] == fault.word) return fault.apply(words);
    std::fprintf(stderr, "KORB_FAULTS: \"%s\" is none of the known faults.\n", text.c_str());
    std::_Exit(2);
}

// Initialized before main starts, so the faults already hold for the files that main opens.
[[maybe_unused]] static const bool outsideFaultsAreSet = [] {
    const char* const variable = std::getenv("KORB_FAULTS");
    std::istringstream faults(variable ? variable : "");
    for (std::string fault; std::getline(faults, fault, ';');) applyFromOutside(fault);
    return true;
}();
#endif
