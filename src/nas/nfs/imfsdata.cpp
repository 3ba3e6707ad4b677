// The bytes of stored files. The files that were read last stay open, each with a piece that was read ahead.
#include <algorithm>
#include <array>
#include <list>

#include "bitfile/bf.h"
#include "kernel/bytes.h"
#include "nas/nfs/cmlzwexp.h"
#include "nas/nfs/imfsif_private.h"
#include "platform/mutex.h"
#include "session/verbs/verb.h"

namespace
{
// A read passes through up to three layers: file offsets become offsets in the stream, the stream
// is expanded if it is compressed, and the stored bytes come from a piece in memory. The position
// of the expander and the piece are kept between reads, which makes reading in order cheap.
class StoredFile // used by one reader at a time
{
public:
    [[nodiscard]] bool open(std::uint64_t id);
    [[nodiscard]] bool read(std::uint64_t offset, std::span<std::byte> buffer, std::size_t& got);

    BfSession* storage = nullptr; // the storage session of the thread that reads the file now
    std::uint64_t id = 0, size = 0;
    bool isLink = false;

private:
    [[nodiscard]] bool fetch(std::uint64_t offset, std::span<std::byte> to, std::size_t& got);
    [[nodiscard]] bool readAhead(std::uint64_t offset);
    [[nodiscard]] bool findData();
    [[nodiscard]] bool readExpanded(std::uint64_t offset, std::span<std::byte> buffer, std::size_t& got);
    [[nodiscard]] bool expandTo(std::uint64_t offset);
    void restart();

    std::uint64_t storedSize = 0;
    // Offset in the stored bytes where the stream begins, behind the description and the record if
    // there are any.
    std::uint64_t streamAt = 0;
    std::uint64_t dataAt = 0; // offset of the file's first byte in the expanded stream
    std::optional<CmExpander> expander;
    // `inputAt` is the next stored byte for the expander, and `expandedAt` the number of expanded
    // bytes that it has given since restart().
    std::uint64_t inputAt = 0, expandedAt = 0;
    // The expander sees a failed fetch as the end of its input, so this flag is what tells the two
    // apart.
    bool hasFailed = false;

    std::uint64_t aheadAt = 0, piece = 0;
    std::vector<std::byte> ahead;
};
} // namespace

// ---- Bytes as they are stored --------------------------------------------------------------------------------------

bool StoredFile::readAhead(std::uint64_t offset)
{
    constexpr std::uint64_t first = 256 * 1024, largest = 16 * 1024 * 1024;
    const bool goesOn = !ahead.empty() && offset == aheadAt + ahead.size();
    // Reading in order doubles the piece, from 256 KiB through 512 KiB up to 16 MiB after six
    // doublings. Any jump starts again at 256 KiB, so scattered reads do not fetch much for
    // nothing.
    piece = goesOn ? std::min(2 * piece, largest) : first;
    ahead.clear();
    aheadAt = offset;
    const BfSink sink{.take = [this](std::span<const std::byte> bytes) {
        ahead.insert(ahead.end(), bytes.begin(), bytes.end());
        return 0;
    }};
    // `offset` must be below `storedSize`, or the subtraction wraps; fetch() sees to this.
    const BfRc rc = bfRtrv(*storage, id, {offset, std::min(piece, storedSize - offset)}, sink);
    // Part of a piece may have arrived before the failure, and must not be served as if it were
    // whole.
    if (rc) ahead.clear();
    return rc == bfOk;
}

bool StoredFile::fetch(std::uint64_t offset, std::span<std::byte> to, std::size_t& got)
{
    for (got = 0; got < to.size() && offset < storedSize;) {
        // A request can span two pieces. With 262144 bytes held from offset 0, 8192 bytes at
        // 258048 take 4096 from here, and the next turn reads ahead from 262144 for the rest.
        const bool isHere = offset >= aheadAt && offset < aheadAt + ahead.size();
        if (!isHere && !readAhead(offset)) return false;
        // Storage gave no bytes though it reported success; the caller gets a short count instead
        // of an endless loop.
        if (ahead.empty()) return true;
        const std::size_t from = offset - aheadAt, count = std::min(ahead.size() - from, to.size() - got);
        std::copy_n(ahead.begin() + static_cast<std::ptrdiff_t>(from), count,
                    to.begin() + static_cast<std::ptrdiff_t>(got));
        got += count;
        offset += count;
    }
    return true;
}

// ---- Files ---------------------------------------------------------------------------------------------------------

void StoredFile::restart()
{
    inputAt = streamAt;
    expandedAt = 0;
    expander.emplace([this](std::span<std::byte> to) {
        std::size_t got = 0;
        hasFailed |= !fetch(inputAt, to, got);
        if (hasFailed) return std::size_t{0};
        inputAt += got;
        return got;
    });
}

bool StoredFile::expandTo(std::uint64_t offset)
{
    // Codes can only be expanded forwards. To go from 10000 back to 5000, the stream starts over,
    // and 4096 and then 904 bytes are expanded and thrown away.
    if (offset < expandedAt) restart();
    std::array<std::byte, 4096> skipped;
    while (expandedAt < offset) {
        std::size_t got = 0;
        const std::size_t wanted = std::min<std::uint64_t>(skipped.size(), offset - expandedAt);
        if (!expander->read(std::span(skipped).first(wanted), got) || got == 0) return false;
        expandedAt += got;
    }
    return true;
}

bool StoredFile::readExpanded(std::uint64_t offset, std::span<std::byte> buffer, std::size_t& got)
{
    if (!expander) return fetch(streamAt + offset, buffer, got);
    // `hasFailed` is asked after the read, since a failed fetch during it shows up as a mere short
    // result.
    if (!expandTo(offset) || !expander->read(buffer, got) || hasFailed) return false;
    expandedAt += got;
    return true;
}

// Finds the file's data in the stream, which has one byte and then blocks. A block has a type, a length, and this
// number of bytes.
bool StoredFile::findData()
{
    constexpr std::byte fileData{2};
    constexpr std::size_t headSize = 9;
    std::array<std::byte, headSize> head;
    for (std::uint64_t at = 1;;) {
        std::size_t got = 0;
        // Also ends the search when the stream has no block with file data.
        if (!readExpanded(at, head, got) || got < headSize) return false;
        const std::uint64_t length = be64(&head[1]);
        // For example, a block at 1 with length 20 has its bytes at 10 to 29, so the next head is
        // at 30. If that one has the file's data, `dataAt` is 39.
        at += headSize;
        if (head[0] == fileData) {
            dataAt = at;
            return true;
        }
        // Keeps `at` from wrapping, so the search always moves forwards and must come to an end.
        if (length > UINT64_MAX - at - headSize) return false;
        at += length;
    }
}

bool StoredFile::open(std::uint64_t wanted)
{
    constexpr std::size_t recordSize = 10; // a byte, and a record that tells how the rest is compressed
    KvsStored stored;
    if (!kvsReadStored(TmTxn(HERE), wanted, stored) || stored.object.type != ImObject::file) return false;
    id = wanted;
    size = kvsSizeOf(stored);
    storedSize = stored.storedBytes;
    const KvsAttributes attributes(stored.info);
    isLink = attributes.isLink();

    std::array<std::byte, recordSize> record{};
    std::size_t got = 0;
    if (storedSize == 0) return true;
    // Too short for a description or a record, which is acceptable only for a file without bytes.
    if (!fetch(0, std::span(record).first(4), got) || got < 4) return size == 0;
    if (record[3] == verbMagic) streamAt = be16(record.data()); // skips the description before the data
    if (attributes.form() == KvsAttributes::none) {
        // Without a record, all that follows the description is the file, so its size comes from
        // storage. The minimum keeps the result at 0 if the description claims more than is
        // stored.
        size = storedSize - std::min(streamAt, storedSize);
        return true;
    }
    if (!fetch(streamAt, record, got) || got < recordSize) return false;
    streamAt += recordSize;
    // The target of a link follows the record directly, without blocks, so `dataAt` stays 0.
    if (isLink) return true;
    // Needs the final `streamAt`, because restart() takes it as the start of the input. findData()
    // then leaves the expander right at the file's first byte, so a first read at 0 needs no
    // restart.
    if (record[2] != std::byte{}) restart();
    return size == 0 || findData();
}

bool StoredFile::read(std::uint64_t offset, std::span<std::byte> buffer, std::size_t& got)
{
    got = 0;
    if (offset >= size) return true;
    // Cut to the file's size, because the stream can go on with other blocks behind the data.
    return readExpanded(dataAt + offset, buffer.first(std::min<std::uint64_t>(buffer.size(), size - offset)), got);
}

// ---- Open files ----------------------------------------------------------------------------------------------------

static PkMutex mutex{"&cacheMutex"};
// The file that was left last is at the front. An id can be here more than once, if several
// readers had it open at the same time.
static std::list<std::unique_ptr<StoredFile>> resting GUARDED_BY(mutex); // open files that no client is reading now

void kvsCloseFiles()
{
    const Locked lock(mutex);
    resting.clear();
}

static std::unique_ptr<StoredFile> takeFile(BfSession& storage, std::uint64_t id)
{
    {
        const Locked lock(mutex);
        for (auto at = resting.begin(); at != resting.end(); ++at) {
            // A file is taken out of the list while it is read, so a second reader of the same id
            // does not find it and opens its own.
            if ((*at)->id != id) continue;
            std::unique_ptr<StoredFile> file = std::move(*at);
            resting.erase(at);
            // The session of the previous reader belongs to another request and must not be used
            // again.
            file->storage = &storage;
            return file;
        }
    }
    // Opened without the mutex, since this reads from storage and would hold up all other readers.
    auto file = std::make_unique<StoredFile>();
    file->storage = &storage;
    return file->open(id) ? std::move(file) : nullptr;
}

static void leaveFile(std::unique_ptr<StoredFile> file)
{
    constexpr std::size_t most = 8;
    const Locked lock(mutex);
    resting.push_front(std::move(file));
    // Drops the file that has rested longest. The limit matters for memory, as a file can hold a
    // piece of up to 16 MiB.
    if (resting.size() > most) resting.pop_back();
}

bool kvs_getFileContents(BfSession& storage, std::uint64_t id, std::uint64_t offset, std::span<std::byte> buffer,
                         std::size_t& got, bool& isEnd)
{
    std::unique_ptr<StoredFile> file = takeFile(storage, id);
    // After a failure the file is closed and not left for others, since `hasFailed` is never
    // reset.
    if (!file || !file->read(offset, buffer, got)) return false;
    // With a size of 100, a read of 20 bytes at 90 gets 10 and is the end; so is a read behind the
    // end, which gets 0.
    isEnd = offset + got >= file->size;
    leaveFile(std::move(file));
    return true;
}

bool kvs_readLink(BfSession& storage, std::uint64_t id, std::string& target)
{
    constexpr std::size_t longest = 1024;
    std::unique_ptr<StoredFile> file = takeFile(storage, id);
    if (!file || !file->isLink) return false;
    std::array<std::byte, longest> buffer;
    std::size_t got = 0;
    // Gives at most the first 1024 bytes of a target. The file is closed on return and does not go
    // back to the list.
    if (!file->read(0, buffer, got)) return false;
    target.assign(reinterpret_cast<const char*>(buffer.data()), got);
    return true;
}
