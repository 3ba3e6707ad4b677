// The file of a virtual cartridge begins with a page that describes the cartridge. The blocks follow, each with a
// description in front of it.
#include "device/virtual/cartridge.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "kernel/bytes.h"
#include "kernel/crc.h"
#include "kernel/strings.h"
#include "platform/retention.h"

// Compared and stored without its final zero, so its 8 characters end exactly where the version
// begins.
static constexpr char magic[] = "KORBTAPE";
static constexpr std::uint32_t blockMagic = 0x4B544231; // "KTB1"
static constexpr std::size_t blockHeader = 80;
// Adding 1 wraps to 0, so block 0 follows the beginning of the tape by the same rule by which any
// block follows the one before it.
static constexpr std::uint64_t atBeginning = ~0ULL;
enum : std::uint32_t { flagMark = 1, flagEncrypted = 2, flagWorm = 1 }; // fixed: stored
// Where the fields of the first page stand; fixed: stored.
static constexpr std::size_t versionAt = 8, flagsAt = 12, megabytesAt = 16, lastBlockAt = 24, generationAt = 32,
                             unusedShareAt = 36;

using BlockBytes = std::array<std::byte, blockHeader>;

// Covers everything in front of the checksum itself, so put() must fill in all other fields first.
static std::uint32_t checksumOf(const BlockBytes& bytes) { return crc32Update(0, std::span(bytes).first(76)); }

static void put(BlockBytes& bytes, const CartridgeBlock& block)
{
    std::byte* to = bytes.data();
    putBe32(to, blockMagic);
    putBe32(to + 4, block.bytes);
    putBe64(to + 8, block.number);
    putBe64(to + 16, block.previous);
    putBe64(to + 24, block.ancestor);
    putBe64(to + 32, block.lastMark);
    putBe32(to + 40, block.marks);
    putBe32(to + 44, block.isMark * flagMark | block.isEncrypted * flagEncrypted);
    putBe64(to + 52, block.salt);
    putBe64(to + 60, block.keyMark);
    putBe32(to + 76, checksumOf(bytes));
}

// The description keeps the length of the plain data. Encrypted data can take more room in the
// file, so the end of a block must be computed from this value.
static std::uint64_t storedBytes(const CartridgeBlock& block)
{
    return block.isEncrypted ? aesSize(block.bytes) : block.bytes;
}

// ---- Opening -------------------------------------------------------------------------------------------------------

static void describeNew(std::string_view text, Cartridge::Kind& kind)
{
    // A new cartridge holds only words: "worm megabytes 500" makes it a WORM cartridge of 500
    // megabytes. Unknown words are skipped, and what the text does not mention keeps the caller's
    // value.
    for (std::string_view word = strNextWord(text); !word.empty(); word = strNextWord(text)) {
        if (word == "worm") kind.isWorm = true;
        if (word == "megabytes") kind.megabytes = aToInt64(strNextWord(text));
    }
}

using Page = std::array<char, 4096>;

// Reads the cartridge's description. False: the cartridge has never been in a drive.
static bool describe(const Page& page, std::size_t bytes, Cartridge::Kind& kind)
{
    const bool isUsed = std::memcmp(page.data(), magic, sizeof magic - 1) == 0;
    if (isUsed)
        kind = {be32(page.data() + generationAt), be64(page.data() + megabytesAt),
                (be32(page.data() + flagsAt) & flagWorm) != 0, be32(page.data() + unusedShareAt)};
    else
        describeNew({page.data(), bytes}, kind);
    return isUsed;
}

Cartridge::Kind Cartridge::kindOf(const std::string& path, const Kind& ofNew)
{
    File file;
    Page page{};
    std::size_t got = 0;
    Kind kind = ofNew;
    // Writes nothing, unlike open(), so a new cartridge stays new. If the file cannot be read, the
    // answer is the caller's default.
    if (file.open(path, fileRead) == 0 && file.readAt(0, std::as_writable_bytes(std::span(page)), got) == 0)
        (void)describe(page, got, kind);
    return kind;
}

int Cartridge::open(const std::string& path, const Kind& ofNew)
{
    isReadOnly = fileIsRO(path);
    itsKind = ofNew, isFlushed = true, key = {};
    if (const int error = file.open(path, isReadOnly ? fileRead : fileRead | fileWrite)) return error;
    Page page{};
    static_assert(sizeof page == firstOffset);
    std::size_t got = 0;
    // load() rejects blocks that end behind fileSize, so the size must be known before findEnd()
    // runs.
    int error = file.size(fileSize);
    if (!error) error = file.readAt(0, std::as_writable_bytes(std::span(page)), got);
    rewind();
    last = before;
    if (error) return error;
    // The first use replaces the text with a real first page. A new cartridge that is read-only
    // keeps its text and acts as an empty tape.
    if (!describe(page, got, itsKind)) return isReadOnly ? 0 : writeHeader();
    findEnd(be64(page.data() + lastBlockAt));
    return 0;
}

void Cartridge::close()
{
    // A failure is lost here. Whoever must know that the data are on disk has to call flush()
    // before.
    if (isOpen()) (void)flush();
    (void)file.close();
}

int Cartridge::writeHeader()
{
    std::array<std::byte, firstOffset> page{};
    std::memcpy(page.data(), magic, sizeof magic - 1);
    putBe32(page.data() + versionAt, 1);
    putBe32(page.data() + flagsAt, itsKind.isWorm * flagWorm);
    putBe64(page.data() + megabytesAt, itsKind.megabytes);
    // Can lag behind the real end, because append() does not rewrite the page; findEnd() makes up
    // for that. Offset 0 means that no block is known.
    putBe64(page.data() + lastBlockAt, last.offset);
    putBe32(page.data() + generationAt, itsKind.generation);
    putBe32(page.data() + unusedShareAt, itsKind.unusedShare);
    return file.writeAt(0, page);
}

// ---- Finding blocks ------------------------------------------------------------------------------------------------

bool Cartridge::load(std::uint64_t offset, CartridgeBlock& block)
{
    BlockBytes bytes;
    std::size_t got = 0;
    // Offsets inside the first page are refused, so the offset 0 of a missing predecessor or
    // tapemark ends a search here.
    if (offset < firstOffset || file.readAt(offset, bytes, got) || got < bytes.size()) return false;
    const std::byte* from = bytes.data();
    if (be32(from) != blockMagic || be32(from + 76) != checksumOf(bytes)) return false;
    const std::uint32_t flags = be32(from + 44);
    block = {.offset = offset,
             .number = be64(from + 8),
             .previous = be64(from + 16),
             .ancestor = be64(from + 24),
             .lastMark = be64(from + 32),
             .marks = be32(from + 40),
             .bytes = be32(from + 4),
             .isMark = (flags & flagMark) != 0,
             .isEncrypted = (flags & flagEncrypted) != 0,
             .salt = be64(from + 52),
             .keyMark = be64(from + 60)};
    block.end = offset + blockHeader + storedBytes(block);
    // A block whose data were not completely written does not count. The caller's block has been
    // overwritten even then.
    return block.end <= fileSize;
}

// Finds the end of the data. The search begins at the last block that the first page names.
void Cartridge::findEnd(std::uint64_t knownOffset)
{
    CartridgeBlock next;
    // If the named block is damaged, the walk starts at the beginning of the tape. If the page
    // names block 7 and blocks 8 and 9 were written later, the walk goes on to 9. The check of the
    // number ends it at anything that is not the direct successor.
    if (knownOffset && load(knownOffset, next)) last = next;
    while (load(last.end, next) && next.number == last.number + 1) last = next;
}

bool Cartridge::find(std::uint64_t number, CartridgeBlock& block)
{
    // Links lead only backward, so the search starts at the current block if that is not before
    // the wanted one, and otherwise at the last.
    block = before.number != atBeginning && before.number >= number ? before : last;
    while (block.number != number) {
        // Clears the lowest bit that is set. The search jumps to this ancestor unless that would
        // go too far, and then steps back by one. From block 13 to block 7 it reads 12, 8 and 7
        // instead of six blocks.
        const std::uint64_t ancestor = block.number & (block.number - 1);
        // A damaged block breaks the chain of links, but the walk from the beginning may still
        // reach the wanted block.
        if (!load(ancestor >= number ? block.ancestor : block.previous, block)) return findFromBeginning(number, block);
    }
    return true;
}

// Finds a block by reading all blocks before it.
bool Cartridge::findFromBeginning(std::uint64_t number, CartridgeBlock& block)
{
    block = {.end = firstOffset, .number = atBeginning};
    while (block.number != number)
        if (!load(block.end, block)) return false;
    return true;
}

bool Cartridge::stepBefore(const CartridgeBlock& block)
{
    // Block 0 has no predecessor to load; the place in front of it is the beginning of the tape.
    if (block.number == 0)
        rewind();
    else if (CartridgeBlock previous; load(block.previous, previous))
        before = previous;
    else
        return false;
    return true;
}

bool Cartridge::findMark(std::uint64_t index, CartridgeBlock& mark)
{
    // Indexes count from 0, and a tapemark's own count is the number of marks before it, so the
    // third mark has index 2. The search follows the links from mark to mark, starting at the
    // current block if the mark is not behind it.
    mark = marksUpTo(before) > index ? before : last;
    while (!mark.isMark || mark.marks != index)
        if (!load(mark.lastMark, mark)) return false;
    return true;
}

Cartridge::Result Cartridge::locate(std::uint64_t number)
{
    // The tape stands in front of block `number` when `before` is the block ahead of it, so the
    // search is for number - 1. The number just behind the last block is a valid target and gives
    // done; only higher ones give endOfData.
    if (number == 0) {
        rewind();
    } else if (number > last.number + 1) {
        spaceToEnd();
        return endOfData;
    } else if (CartridgeBlock found; find(number - 1, found)) {
        before = found;
    } else if (number <= last.number && find(number, found)) { // only block `number - 1` is damaged
        // Rebuilds what later calls need from the block behind the damaged one. Its count of marks
        // and its link already include the damaged block, so isMark stays false and nothing is
        // counted twice.
        before = {.offset = found.previous, .end = found.offset, .number = number - 1};
        before.lastMark = found.lastMark, before.marks = found.marks;
    } else {
        return failed;
    }
    return done;
}

Cartridge::Result Cartridge::spaceBlocks(std::int64_t count, std::uint64_t& left)
{
    const std::uint64_t here = position(), end = last.number + 1, marks = marksUpTo(before);
    const auto blocks = static_cast<std::uint64_t>(count < 0 ? -count : count);
    // Limits the move to the blocks that exist. Tapemarks have numbers too, so they count here
    // until the correction below.
    const std::uint64_t passed = std::min(blocks, count < 0 ? here : end - here);
    left = blocks - passed;
    if (const Result result = locate(count < 0 ? here - passed : here + passed); result != done) return result;
    if (marksUpTo(before) != marks) { // stops when it has passed the first tapemark
        CartridgeBlock found;
        // Going forward, the first mark passed has the index `marks`, and the tape stops behind
        // it. Going backward it is `marks - 1`, and the tape stops in front of it.
        if (!findMark(count < 0 ? marks - 1 : marks, found) || (count < 0 && !stepBefore(found))) return failed;
        if (count > 0) before = found;
        // The 1 takes the tapemark out of the count. From position 10, spacing 5 blocks over a
        // mark at 12 ends at 13: two blocks passed, 3 left.
        left = blocks - (count < 0 ? here - position() : position() - here) + 1;
        return mark;
    }
    return left == 0 ? done : count < 0 ? beginning : endOfData;
}

// ---- Reading and writing -------------------------------------------------------------------------------------------

static AesVector vectorOf(const CartridgeBlock& block)
{
    // The salt is random for each block, and the number ties the data to their place: the same
    // data in another block have another vector.
    AesVector vector{};
    putBe64(vector.data(), block.salt);
    putBe64(vector.data() + 8, block.number);
    return vector;
}

// Lets read() tell a wrong key from damaged data before it decrypts anything. The mark depends on
// the salt, so blocks with the same key have different marks.
static std::uint64_t markOf(const SecretKey& key, std::uint64_t salt)
{
    Sha256 digest{};
    std::array<std::byte, 8> data;
    putBe64(data.data(), salt);
    return hmacSha256(key.bytes(), data, digest) ? be64(digest.data()) : 0;
}

Cartridge::Result Cartridge::read(std::span<std::byte> buffer, std::size_t& size)
{
    size = 0;
    CartridgeBlock next;
    if (before.number == last.number) return endOfData;
    if (!load(before.end, next) || next.number != position()) return failed;
    // Tapemarks carry no data and pass these checks with any key. A refusal does not move the
    // tape, so the same block can be read again after the key is changed.
    if (!next.isMark && next.isEncrypted && key.size() == 0) return noKey;
    if (!next.isMark && next.isEncrypted && next.keyMark != markOf(key, next.salt)) return wrongKey;
    if (!next.isMark && !next.isEncrypted && key.size() != 0 && !readsClear) return notEncrypted;
    // The size is that of the whole block, even if the buffer is shorter and gets only the first
    // part. The caller can tell from it that data were left out.
    size = next.bytes;
    std::size_t got = 0;
    if (next.isEncrypted) {
        std::vector<std::byte> data(storedBytes(next));
        std::size_t plain = 0;
        if (file.readAt(next.offset + blockHeader, data, got) || got < data.size() ||
            !aesDecrypt(key, vectorOf(next), data, data, plain) || plain != size)
            return failed;
        std::copy_n(data.begin(), std::min(size, buffer.size()), buffer.begin());
    } else {
        const std::span<std::byte> part = buffer.first(std::min(size, buffer.size()));
        if (file.readAt(next.offset + blockHeader, part, got) || got < part.size()) return failed;
    }
    before = next;
    return next.isMark ? mark : done;
}

bool Cartridge::isNearEnd() const
{
    const std::uint64_t capacity = usableBytes();
    // The zone is a fiftieth of the capacity, at most 512 MiB and at least 1 MiB or, on tiny
    // cartridges, a quarter. With 1000 MiB the warning begins after 980. The zone stays below the
    // capacity, so the subtraction cannot wrap.
    const std::uint64_t zone =
        std::clamp<std::uint64_t>(capacity / 50, std::min<std::uint64_t>(capacity / 4, 1 << 20), 512ULL << 20);
    return before.end - firstOffset > capacity - zone;
}

Cartridge::Result Cartridge::cut()
{
    if (isReadOnly) return isProtected;
    // If only an unreadable rest follows the last block, the code goes on and removes it, even on
    // a WORM cartridge, since no block is lost.
    if (before.number == last.number && before.end == fileSize) return done;
    const bool isOver = before.number != last.number;
    // On a guarded cartridge, blocks may be dropped only at the one position in mayCutAt. The cut
    // below uses that permission up.
    if (isOver && (itsKind.isWorm || (isGuarded && mayCutAt != position()))) return isWritten;
    mayCutAt = ~0ULL;
    last = before;
    fileSize = before.end;
    // The first page must be rewritten here, or it could name a block that is gone.
    if (file.resize(fileSize) || writeHeader()) return failed;
    return isOver && file.sync() ? failed : done; // else old blocks could follow new ones after a power failure
}

Cartridge::Result Cartridge::append(CartridgeBlock block, std::span<const std::byte> data)
{
    if (const Result result = cut(); result != done) return result;
    const std::uint64_t end = before.end + blockHeader + data.size();
    // Tapemarks and labels must fit behind the last block, even if the tape is full.
    static constexpr std::size_t small = 4096;
    // Less than 4096 bytes may go up to 64 KiB over the capacity. Larger blocks are refused as
    // soon as they would pass it.
    if (end - firstOffset > usableBytes() + (data.size() < small ? 16 * small : 0)) return full;
    block.offset = before.end, block.end = end, block.number = position(), block.previous = before.offset;
    // The count covers the marks before this block, not the block itself if it is one. find() and
    // findMark() depend on these links.
    block.lastMark = before.isMark ? before.offset : before.lastMark, block.marks = marksUpTo(before);
    CartridgeBlock ancestor;
    if (block.number) {
        // Block 12 links to 8, and block 13 links to 12. Block 0 has no ancestor.
        if (!find(block.number & (block.number - 1), ancestor)) return failed;
        block.ancestor = ancestor.offset;
    }
    BlockBytes header{};
    put(header, block);
    const std::span<const std::byte> parts[] = {header, data};
    isFlushed = false;
    // A failed write is cut off again, so that no half block stays behind the data. A lack of
    // space counts as a full tape, not as a fault.
    if (const int error = file.writeAt(block.offset, parts)) {
        (void)file.resize(block.offset);
        return error == ENOSPC || error == EDQUOT || error == EFBIG ? full : failed;
    }
    static constexpr std::uint64_t bytesAtOnce = 4 << 20;
    // Starts a sync whenever the file passes a multiple of 4 MiB, which leaves less work for
    // flush().
    if (fileSize / bytesAtOnce != end / bytesAtOnce) file.beginSync();
    fileSize = end;
    before = last = block;
    return done;
}

Cartridge::Result Cartridge::write(std::span<const std::byte> data)
{
    CartridgeBlock block{.bytes = static_cast<std::uint32_t>(data.size())};
    if (key.size() == 0) return append(block, data);
    block.isEncrypted = true;
    std::array<std::byte, sizeof block.salt> salt;
    std::vector<std::byte> encrypted(aesSize(data.size()));
    std::size_t size = 0;
    if (!randomBytes(salt)) return failed;
    block.salt = be64(salt.data());
    block.keyMark = markOf(key, block.salt);
    // append() sets the same number later, but the vector needs it before the data are encrypted.
    block.number = position();
    if (!aesEncrypt(key, vectorOf(block), data, encrypted, size)) return failed;
    return append(block, encrypted);
}

Cartridge::Result Cartridge::writeMarks(std::uint32_t count)
{
    for (; count > 0; count--)
        if (const Result result = append({.isMark = true}, {}); result != done) return result;
    // A count of 0 writes no mark and only flushes.
    return flush();
}

Cartridge::Result Cartridge::flush()
{
    if (isFlushed) return done;
    // isFlushed stays false after a failure, so the next call tries again.
    if (writeHeader() || file.sync()) return failed;
    isFlushed = true;
    return done;
}

Cartridge::Result Cartridge::makeWorm()
{
    rewind();
    // Drops all blocks, and must come before the flag is set: cut() refuses to drop blocks of a
    // WORM cartridge.
    if (const Result result = cut(); result != done) return result;
    itsKind.isWorm = true, isFlushed = false;
    return flush();
}

Cartridge::Result Cartridge::scale(std::uint32_t share)
{
    if (const Result result = cut(); result != done) return result;
    // Stored as the part that is not used, so a field of 0 means the full capacity. A share of
    // 65535 gives 0, and 16384 gives 49151; larger shares than 65535 would wrap.
    itsKind.unusedShare = 65535 - share, isFlushed = false;
    return flush();
}
