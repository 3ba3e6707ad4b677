// FILE volumes: each is a file, in which every block begins at a multiple of the block size. Behind a short block is a
// hole. See docs/volumes.md.
#include "device/pvrfile.h"

#include <algorithm>
#include <cerrno>
#include <map>

#include "device/pvrbegun.h"
#include "kernel/bytes.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/instrument.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/filesystem.h"
#include "platform/mutex.h"
#include "platform/point.h"
#include "process/process.h"

static constexpr const char* typeName = "FILE";

// ---- Reading and writing -------------------------------------------------------------------------------------------

namespace
{
// The place in the file is kept in `next` alone: each offset is a block number times 262144. A
// read or write that fails leaves `next` as it is, so the volume still stands at the same block.
class FileVolume final : public PvrVolume
{
public:
    FileVolume(const PvrRequest& wanted, const PvrFilePlace& place) : request(wanted), place(place)
    {
        if (place.capacity) request.capacity = place.capacity;
    }
    PvrRc open();
    std::string position() const override;
    PvrRc seek(std::string_view position) override;
    PvrRc skip(std::uint64_t blocks) override;
    PvrRc write(std::span<std::byte> block) override;
    PvrRc read(std::span<std::byte> block) override;
    PvrRc readNext(std::span<std::byte> block, std::size_t& size) override;
    PvrRc readAhead(std::uint64_t blocks, std::span<std::byte> block, std::size_t& size) override;
    bool canReadAhead() const override { return true; }
    PvrRc flush() override;
    bool flushesUnmounted() const override { return true; }
    std::uint64_t capacity() const override { return place.capacity; }

private:
    int openFile();
    PvrRc cutAt(std::uint64_t offset);
    PvrRc load(std::uint64_t number, std::span<std::byte> block, PvrBlock& header);

    PvrRequest request;
    const PvrFilePlace place;
    File file;
    std::uint64_t next = 0;    // number of the next block
    // write() does not raise this. It separates older data from new: cutAt() and the punching of
    // holes depend on it, and readAhead() takes it as the end of the volume.
    std::uint64_t oldSize = 0; // of the file when it was opened
};
} // namespace

// Shortens a file but does not lengthen it. `size` gets the size that is left: with a limit of
// 100, a file of 80 bytes stays and gives 80, one of 300 bytes is cut and gives 100.
static int cutFile(File& file, std::uint64_t most, std::uint64_t& size)
{
    if (const int error = file.size(size)) return error;
    if (size <= most) return 0;
    size = most;
    return file.resize(most);
}

void pvrCutFile(const std::string& path, std::uint64_t most)
{
    File file;
    std::uint64_t size = 0;
    int error = file.open(path, fileRead | fileWrite);
    if (!error) error = cutFile(file, most, size);
    if (error && error != ENOENT) outDiagf(HERE, "Error %d cutting the file of volume %s.", error, path.c_str());
}

int FileVolume::openFile()
{
    // No file is opened for discarded data. `oldSize` stays 0 then, and write() and flush() must
    // not touch `file`.
    if (request.discards) return 0;
    if (fileIsSpecial(place.path)) return EINVAL; // a pipe would keep the caller waiting for ever
    static constexpr unsigned modes[] = {fileRead, fileRead | fileWrite, fileRead | fileWrite | fileCreate};
    // The mode is used as an index, so the table must follow the order of PvrMode: reading,
    // writing, writing from empty.
    unsigned mode = modes[static_cast<int>(request.mode)];
    if (request.isNamed && request.mode == PvrMode::writeEmpty) mode |= filePrivate;
    if (const int error = file.open(place.path, mode)) return error;
    // The lock comes before cutFile(), so that a file which another writer holds is refused with
    // EBUSY while its data are still whole. Readers take no lock.
    if (request.mode != PvrMode::read && !file.lock()) return EBUSY;
    return request.mode == PvrMode::writeEmpty ? cutFile(file, request.capacity, oldSize) : file.size(oldSize);
}

PvrRc FileVolume::open()
{
    const int error = openFile();
    if (!error) return pvrOk;
    outMsgf(PVR_FILE_OPEN_FAILURE, fileErrorText(error), request.name, place.path);
    return error == ENOENT || error == EACCES ? pvrNoVolume : pvrFailed;
}

PvrRc pvrOpenFile(const PvrRequest& request, const PvrFilePlace& place, std::unique_ptr<PvrVolume>& volume)
{
    auto opened = std::make_unique<FileVolume>(request, place);
    if (const PvrRc rc = opened->open()) return rc;
    if (request.discards) outMsgf(NOT_REALLY_WRITING, request.name);
    volume = std::move(opened);
    return pvrOk;
}

static PvrRc openFile(const DevClass&, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    return pvrOpenFile(request, {request.name, typeName}, volume);
}

// A position is the offset of the next block's data, behind the block's header.
static std::string positionOf(std::uint64_t block)
{
    std::string text(sizeof block, '\0');
    // Block 2 gives 2 * 262144 + 48 = 524336.
    putBe64(text.data(), block * pvrBlockSize + pvrBlockHeader);
    return text;
}

std::uint64_t pvrBlocksInFile(std::string_view position)
{
    // Rounds down, so 524336 gives 2 again. A text that is not 8 bytes long, such as an empty one,
    // counts as block 0.
    return position.size() == sizeof(std::uint64_t) ? be64(position.data()) / pvrBlockSize : 0;
}

std::string pvrMoveInFile(std::string_view position, std::int64_t blocks)
{
    // A negative distance works through unsigned wrap-around: 5 blocks and -2 give 3. The caller
    // must not go back beyond block 0.
    return positionOf(pvrBlocksInFile(position) + static_cast<std::uint64_t>(blocks));
}

std::string FileVolume::position() const { return positionOf(next); }

PvrRc FileVolume::seek(std::string_view position)
{
    // Only an offset just behind a block header is accepted: 524336 leaves 48, while 524288, the
    // header's own offset, leaves 0 and is refused. `next` keeps its value then.
    if (position.size() != sizeof next || be64(position.data()) % pvrBlockSize != pvrBlockHeader) {
        outDiagf(HERE, "A position on volume %s is none.", request.name.c_str());
        return pvrWrongBlock;
    }
    next = be64(position.data()) / pvrBlockSize;
    return pvrOk;
}

PvrRc FileVolume::skip(std::uint64_t blocks)
{
    next += blocks;
    return pvrOk;
}

static bool isDiskFull(int error) { return error == ENOSPC || error == EDQUOT || error == EFBIG; }

// Cuts off the block that a full disk has left incomplete.
PvrRc FileVolume::cutAt(std::uint64_t offset)
{
    outMsgf(PVR_FILESYS_OUT_OF_SPACE, place.deviceType, request.name);
    // A block at or behind the old end is cut off at its start. Inside the old file nothing is
    // cut, because that would also drop the older blocks behind this one.
    if (offset >= oldSize) (void)file.resize(offset); // else this part of the file existed before
    return pvrEndOfVolume;
}

PvrRc FileVolume::write(std::span<std::byte> block)
{
    const Instrumented timing(instrFileWrite, block.size());
    const std::uint64_t offset = next * pvrBlockSize, end = offset + block.size();
    // `written` adds up blocks with their headers but not the holes behind short ones. The check
    // comes before the writing, so a block that does not fit is not begun.
    if (request.written + block.size() > request.capacity) {
        outMsgf(END_OF_VOLUME, place.deviceType, request.name);
        return pvrEndOfVolume;
    }
    // The caller leaves the first 48 bytes of the block free for the header, which is filled in
    // here. A smaller block would make the subtraction wrap.
    const auto bytes = static_cast<std::uint32_t>(block.size() - pvrBlockHeader);
    pvrPutBlock(block.data(), {request.id, static_cast<std::uint32_t>(next), bytes, 0, place.server});
    const int error = request.discards ? 0 : file.writeAt(offset, block);
    if (isDiskFull(error)) return cutAt(offset);
    if (error) {
        outMsgf(PVR_FILE_WRITE_FAILURE, request.name);
        return pvrIoError;
    }
    request.written += block.size();
    // With 1048 bytes as block 1, the range from 263192 to 524288 is freed. Discarded writes punch
    // nothing, as their `oldSize` is 0.
    if (end < oldSize) file.punch(end, offset + pvrBlockSize); // frees the room of older data behind the block
    static constexpr std::uint64_t blocksAtOnce = 16, mostOnTheirWay = 64;
    // Every 16 blocks the writing to disk is started early. At `next` = 80 the offset passed is
    // (80 - 64) * 262144 = 4194304; up to 64 it is 0. The increment stands first so that it also
    // happens for discarded data.
    if (++next % blocksAtOnce == 0 && !request.discards)
        file.beginSync(next > mostOnTheirWay ? (next - mostOnTheirWay) * pvrBlockSize : 0);
    return pvrOk;
}

PvrRc FileVolume::load(std::uint64_t number, std::span<std::byte> block, PvrBlock& header)
{
    const Instrumented timing(instrFileRead, block.size());
    std::size_t got = 0;
    if (const int error = file.readAt(number * pvrBlockSize, block, got)) {
        outDiagf(HERE, "Error %d reading block %llu of volume %s.", error, static_cast<unsigned long long>(number),
                 request.name.c_str());
        return pvrIoError;
    }
    // The first test keeps `got - pvrBlockHeader` from wrapping. With 1048 bytes read, a header
    // may claim 1000 at most. The ids are compared only if both are known, since older headers
    // have 0.
    if (got < pvrBlockHeader || !pvrReadBlock(block.data(), header) || header.number != number ||
        header.bytes > got - pvrBlockHeader || (header.volume && request.id && header.volume != request.id)) {
        outDiagf(HERE, "Block %llu of volume %s does not hold what was written there.",
                 static_cast<unsigned long long>(number), request.name.c_str());
        return pvrWrongBlock;
    }
    return pvrOk;
}

PvrRc FileVolume::read(std::span<std::byte> block)
{
    PvrBlock header;
    if (const PvrRc rc = load(next, block, header)) return rc;
    if (header.bytes != block.size() - pvrBlockHeader) {
        outDiagf(HERE, "Block %llu of volume %s has %u bytes.", static_cast<unsigned long long>(next),
                 request.name.c_str(), header.bytes);
        return pvrWrongBlock;
    }
    next++;
    return pvrOk;
}

PvrRc FileVolume::readNext(std::span<std::byte> block, std::size_t& size)
{
    if (const PvrRc rc = readAhead(0, block, size)) return rc;
    PvrBlock header;
    (void)pvrReadBlock(block.data(), header);
    // From now on load() holds later blocks against the id of this one. If it is 0, as in older
    // headers, they are not compared.
    request.id = header.volume;
    next++;
    return pvrOk;
}

PvrRc FileVolume::readAhead(std::uint64_t blocks, std::span<std::byte> block, std::size_t& size)
{
    PvrBlock header;
    // A file of 525000 bytes has blocks 0 to 2, as block 2 begins at 524288 and block 3 would
    // begin at 786432. `next` does not change, so a caller can look ahead repeatedly.
    if ((next + blocks) * pvrBlockSize >= oldSize) return pvrEndOfVolume;
    if (const PvrRc rc = load(next + blocks, block, header)) return rc;
    size = pvrBlockHeader + header.bytes;
    return pvrOk;
}

PvrRc FileVolume::flush()
{
    const Instrumented timing(instrFileFlush);
    // A full disk can show only now, when the system writes out data that it had accepted earlier.
    // The caller then gets the same result as from a write that found the disk full.
    const int error = request.discards ? 0 : file.sync();
    if (!error) return pvrOk;
    outMsgf(PVR_FILE_FLUSH_FAILURE, request.name);
    return isDiskFull(error) ? pvrEndOfVolume : pvrIoError;
}

// ---- Directories ---------------------------------------------------------------------------------------------------

static PkMutex turnMutex("directories of device classes");
static std::map<std::uint32_t, std::size_t> turns GUARDED_BY(turnMutex); // which directory of a class is next
static std::map<std::string, std::int64_t> warnings GUARDED_BY(turnMutex);

static std::size_t nextTurn(const DevClass& devClass)
{
    const Locked lock(turnMutex);
    // Returns the old count and only adds to it; callers reduce it modulo the number of
    // directories. A new class starts at 0.
    return turns[devClass.id]++;
}

static void warn(Message<Text, Text> message, const std::string& directory, const std::string& devClass)
{
    static constexpr std::int64_t quietSeconds = 600;
    const std::int64_t now = clockSeconds();
    if (OutStreamDesc* const listener = procListener()) outTextf(listener, message, directory, devClass);
    {
        const Locked lock(turnMutex);
        std::int64_t& last = warnings[directory];
        // After a warning at second 1000, one at 1300 is dropped and one at 1600 is given again.
        // The time belongs to the directory, so different classes and both kinds of message share
        // it.
        if (last && now - last < quietSeconds) return;
        last = now;
    }
    outMsgf(message, directory, devClass);
}

// The room for new volumes in a directory; 0: too little, or no such directory.
static std::uint64_t roomIn(const std::string& directory, const DevClass& devClass)
{
    const std::uint64_t needed = std::min<std::uint64_t>(pvrBlockSize, devClass.capacity);
    std::uint64_t free = 0;
    const bool isThere = folderFreeBytes(directory, free) == 0;
    if (isThere && free >= needed) return free;
    warn(isThere ? PVR_FILEDIR_OUT_OF_SPACE : INVALID_DIRECTORY_NAME, directory, devClass.name);
    return 0;
}

static PvrRc chooseDirectory(const DevClass& devClass, std::string& directory)
{
    const std::size_t count = devClass.directories.size(), first = nextTurn(devClass);
    for (std::size_t i = 0; i < count; i++) {
        // With three directories and turn 4 the order is 1, 2, 0: each is tried once. Without
        // directories the loop does not run, so there is no division by zero.
        directory = devClass.directories[(first + i) % count];
        if (roomIn(directory, devClass)) return pvrOk;
    }
    return pvrEndOfVolume;
}

static std::uint64_t freeBytes(const DevClass& devClass)
{
    std::uint64_t sum = 0;
    for (const std::string& directory : devClass.directories) sum += roomIn(directory, devClass);
    return sum;
}

// ---- Volumes that are not open -------------------------------------------------------------------------------------

static int makeEmptyFile(const std::string& name)
{
    File file;
    if (const int error = file.open(name, fileRead | fileWrite | fileCreate | fileExclusive)) return error;
    const int error = file.sync(); // else the file's name could be lost in a power failure
    if (error) (void)fileRemove(name);
    return error;
}

static PvrRc makeIn(const std::string& directory, std::uint32_t seed, const char* ending, std::string& name,
                    PvrBegun& begun)
{
    for (;; seed++) {
        name = directory + strFormat("/%08X", seed) + ending;
        // Each round has its own mark. Leaving the round by `continue` or with an error destroys
        // it, which removes the mark of a name that was not used.
        PvrBegun mark;
        // The name is marked before the file exists: if the server stops between the two steps,
        // the next start finds the mark and deletes the file.
        int error = mark.reserve(name);
        if (!error && begun.isTaken && begun.isTaken(name)) continue;
        if (!error) error = makeEmptyFile(name);
        if (error == EEXIST) continue;
        if (!error) {
            (void)POINT("pvr.file.made");
            begun = std::move(mark);
            return pvrOk;
        }
        outMsgf(PVR_FILE_OPEN_FAILURE, fileErrorText(error), name, name);
        return isDiskFull(error) ? pvrEndOfVolume : pvrFailed;
    }
}

static PvrRc makeScratch(const DevClass& devClass, std::uint32_t seed, const char* ending, std::string& name,
                         PvrBegun& begun)
{
    PvrRc rc = pvrFailed;
    for (std::size_t tries = devClass.directories.size(); rc && tries > 0; tries--) {
        std::string directory;
        // Each call takes the next turn, so a try after a failure normally begins with another
        // directory. If no directory has room, further tries are pointless.
        if (const PvrRc none = chooseDirectory(devClass, directory)) return none;
        rc = makeIn(directory, seed, ending, name, begun);
    }
    return rc;
}

// Every file that a server uses has data within this many bytes from its beginning.
static constexpr std::size_t markedBytes = 1 << 20;

// Gets the size of an existing file. pvrInUse: its data may be needed.
static PvrRc measure(const DevClass&, const std::string& name, std::uint64_t& bytes)
{
    File file;
    if (file.open(name, fileRead | fileWrite) || file.size(bytes)) return pvrNoVolume;
    if (!file.lock()) return pvrInUse;
    std::vector<std::byte> first(std::min<std::uint64_t>(bytes, markedBytes));
    std::size_t got = 0;
    if (file.readAt(0, first, got)) return pvrNoVolume;
    const auto isZero = [](std::byte one) { return one == std::byte{0}; };
    // An empty file passes too, since all_of is true for an empty range.
    return std::all_of(first.begin(), first.end(), isZero) ? pvrOk : pvrInUse;
}

bool pvrIsFileVolume(const std::string& path)
{
    File file;
    PvrBlock header;
    std::byte first[pvrBlockHeader];
    std::size_t got = 0;
    if (file.open(path, fileRead) || file.readAt(0, first, got)) return false;
    return !got || (got == sizeof first && pvrReadBlock(first, header));
}

// Writes an empty first block, which marks the file until data are written.
static void claim(const std::string& name, std::uint32_t id)
{
    std::byte first[pvrBlockHeader];
    // The header is not all zeros, so measure() reports the file as in use from now on, and
    // pvrIsFileVolume() recognizes it.
    pvrPutBlock(first, {.volume = id});
    File file;
    int error = file.open(name, fileRead | fileWrite);
    if (!error) error = file.writeAt(0, first);
    if (error) outDiagf(HERE, "Error %d marking the file of volume %s.", error, name.c_str());
}

static int eraseBeginning(const std::string& name)
{
    File file;
    std::uint64_t bytes = 0;
    if (const int error = file.open(name, fileRead | fileWrite)) return error;
    if (const int error = file.size(bytes)) return error;
    // The zeros cover just the part that measure() looks at, so the file can be taken as a new
    // volume again. Its size stays the same.
    return bytes ? file.writeAt(0, std::vector<std::byte>(std::min<std::uint64_t>(bytes, markedBytes))) : 0;
}

// Deletes a file that the server has made. Of any other file only the beginning is erased.
static void removeVolume(const DevClass&, const std::string& name, bool isScratch)
{
    const int error = isScratch ? fileRemoveInPieces(name) : eraseBeginning(name);
    const bool isGone = error == ENOENT && folderExists(folderOf(name)); // a missing folder is on a disk that is away
    if (error && !isGone) outMsgf(PVR_FILE_LEFT, fileErrorText(error), name);
}

static std::string fullName(const DevClass& devClass, const std::string& name)
{
    if (pkIsQualifiedPath(name) || devClass.directories.empty()) return psInInstance(name);
    for (const std::string& directory : devClass.directories)
        if (fileExists(directory + "/" + name)) return directory + "/" + name;
    // No directory has the file, so the name is placed in the directory whose turn it is.
    return devClass.directories[nextTurn(devClass) % devClass.directories.size()] + "/" + name;
}

std::string_view pvrFileAttributes()
{
    static const std::string record = pvrAttributesOf(0, 2, 0);
    return record;
}

const PvrTypeRow pvrFileType{.type = DeviceType::file,
                             .name = typeName,
                             .attributes = pvrFileAttributes,
                             .open = openFile,
                             .makeScratch = makeScratch,
                             .measure = measure,
                             .claim = claim,
                             .remove = removeVolume,
                             .fullName = fullName,
                             .freeBytes = freeBytes,
                             .move = pvrMoveInFile,
                             .blocksBefore = pvrBlocksInFile};
