// Writes and reads backup sets. Most of their verbs have a checksum in five bytes that clients ignore: the byte 1, and
// the CRC-32 of the stream up to the end of the verb, calculated with zeros in these five bytes.
#include "bitfile/bfgenset.h"

#include "bitfile/bf_private.h"
#include "kernel/crc.h"
#include "messages/storage.h"
#include "session/verbs/verbinfo.h"
#include "storage/sstables.h"

// `frameSize` includes the head, so a full frame carries `frameSize - frameHead` bytes of data.
static constexpr std::size_t frameSize = 32'768, frameHead = vb::FramedData::data.offset;

static constexpr std::size_t noRoom = 1; // the verb has no place for a checksum

// The result is the offset of the five bytes in the verb. For VB_FramedData, byte 31 holds the 1
// and bytes 32 to 35 hold the CRC.
static std::size_t checkPlace(std::uint32_t code) // 0: the verb is not part of backup sets
{
    switch (code) {
    case VB_ObjectSetInsNorm:
        return 100;
    case VB_ObjectInsNorm:
        return 142;
    case VB_FramedData:
        return 31;
    case VB_EndFramedData:
        return 32;
    case VB_ObjectSetTOCIndex:
    case bfSetEnd:
        return 20;
    case VB_ObjectSetTOC:
        return 150;
    case VB_ObjectSetVol:
    case VB_ObjectSetMTOC:
        return noRoom;
    default:
        return 0;
    }
}

// The 16 bytes at the start of each volume, in little-endian order unlike the numbers in places
// and checksums. Readers build the same header again and compare it as a whole.
static std::vector<std::byte> volumeHeader(std::uint64_t set)
{
    static constexpr std::uint32_t mark = 0x5445534F, version = 1;
    std::vector<std::byte> header(16);
    putLe32(&header[0], mark);
    putLe32(&header[4], version);
    putLe64(&header[8], set);
    return header;
}

// ---- Places --------------------------------------------------------------------------------------------------------

static constexpr std::size_t placeNumbers = 12;

// Packs volume, offset and CRC into 12 big-endian bytes, followed by the position, whose length
// varies. `bytesBefore` is not kept.
std::string bfPutSetPlace(const BfSetPlace& place)
{
    std::string kept(placeNumbers, '\0');
    putBe32(kept.data(), place.at.volume);
    putBe32(kept.data() + 4, place.at.offset);
    putBe32(kept.data() + 8, place.crc);
    return kept + place.at.position;
}

BfSetPlace bfTakeSetPlace(std::string_view kept)
{
    // A place without a position has just the 12 bytes and is read back as the empty place.
    if (kept.size() <= placeNumbers) return {};
    const char* const at = kept.data();
    return {{be32(at), std::string(kept.substr(placeNumbers)), be32(at + 4)}, be32(at + 8)};
}

// ---- Writing -------------------------------------------------------------------------------------------------------

BfSetOutput::BfSetOutput(AsSdVolumes volumes, std::uint64_t set) : stream(std::move(volumes), volumeHeader(set)) {}

// Adds the checksum and writes the verb. The five bytes must still be zero on entry, because the
// CRC is taken over them before they are filled in. The next verb continues from that number. A
// verb without room for a checksum still enters the CRC, so the next checksum covers it too. Only
// verbs known to checkPlace may come here: for others the place would be 0, inside the header.
SsRc BfSetOutput::put(std::span<std::byte> verb)
{
    const std::size_t place = checkPlace(verbReadHeader(verb.data()).code);
    crc = crc32Update(crc, verb);
    bytes += verb.size();
    if (place != noRoom) {
        verb[place] = std::byte{1};
        putBe32(&verb[place + 1], crc);
    }
    return failed = stream.write(verb);
}

SsRc BfSetOutput::write(VerbBuilder& verb, BfSetPlace* place)
{
    // The place is noted before the verb is written. Reading from there begins with this very
    // verb, and the CRC kept with it is the one its checksum continues from.
    if (place) {
        place->crc = crc;
        place->bytesBefore = bytes;
        stream.tellPlace(place->at);
    }
    return put(verb.finish());
}

static VerbBuilder endOf(std::uint64_t object, std::uint8_t status)
{
    namespace V = vb::EndFramedData;
    VerbBuilder end(VB_EndFramedData);
    return end.set(V::version, 2).set(V::constant15, 1).set(V::status, status).set(V::objId, object);
}

SsRc BfSetOutput::endObject(std::uint64_t object, std::uint8_t status)
{
    VerbBuilder end = endOf(object, status);
    return write(end);
}

// Even an entry without data gets its end verb, because nextOfPart regards an object as open until
// it meets one.
SsRc BfSetOutput::writeWithoutData(VerbBuilder& entry, std::uint64_t object, BfSetPlace* place)
{
    const SsRc rc = write(entry, place);
    return rc ? rc : endObject(object, bfSetNoData);
}

SsRc BfSetOutput::writeIndex(VerbCode code, std::uint64_t length)
{
    VerbBuilder index(VB_ObjectSetTOCIndex);
    const std::span<std::byte> verb = index.set(vb::ObjectSetTOCIndex::tocLength, length).finish();
    // The end of the set has the layout of the index, so the verb is built as an index and only
    // its header is written again with the wanted code.
    verbWriteHeader(verb.data(), code, verb.size());
    return put(verb);
}

// Writes the data of one object as frames. Stored data begins with the verb that describes the object.
class BfSetFrames
{
public:
    BfSetFrames(BfSetOutput& output, VerbBuilder& entry, std::uint64_t object, BfSetPlace* place)
        : output(output), entry(entry), object(object), place(place), frame(frameSize)
    {
    }

    // Holds back the first pieces until the stored verb is complete. If that verb has 300 bytes
    // and pieces have 200, the first piece waits; with the second, 300 bytes are taken off and the
    // other 100 become data.
    SsRc take(std::span<const std::byte> piece)
    {
        if (hasBegun) return add(piece);
        start.insert(start.end(), piece.begin(), piece.end());
        return start.size() < shortVerbHeader || start.size() < headerSize() ? ssOk : begin();
    }
    SsRc end(std::uint8_t status)
    {
        // An object too short for take to begin still needs its entry before the end verb.
        SsRc rc = hasBegun ? ssOk : begin();
        if (!rc) rc = flush();
        return rc ? rc : output.endObject(object, status);
    }
    std::uint64_t bytes = 0;

private:
    // Size of the stored verb at the front of the data. 0 means that there is none, or that too
    // few bytes have arrived to tell.
    std::size_t headerSize() const
    {
        const bool isShort = start.size() >= shortVerbHeader && start[2] != std::byte{8};
        if (!isShort) return 0;
        const VerbHeader header = verbReadHeader(start.data());
        return header.hasMagic && smIsNormInsertVerb(header.code) ? header.size : 0;
    }

    SsRc begin()
    {
        namespace V = vb::BackInsNormEnhanced;
        // When called by end, the object may have stopped inside its stored verb. The smaller
        // value keeps both spans below within `start`.
        const std::size_t size = std::min(headerSize(), start.size());
        if (size) {
            const Verb stored{std::span(start).first(size)};
            if (stored.code() == VB_BackInsNormEnhanced && stored[V::hasClientHeader])
                entry.set(vb::ObjectInsNorm::clientHeader, stored[V::clientHeader]);
        }
        hasBegun = true;
        const SsRc rc = output.write(entry, place);
        return rc ? rc : add(std::span(start).subspan(size));
    }

    SsRc add(std::span<const std::byte> data)
    {
        // Counts the object's data only, without the stored verb and the heads of frames.
        bytes += data.size();
        while (!data.empty()) {
            const std::size_t part = std::min(data.size(), frameSize - filled);
            std::copy_n(data.begin(), part, &frame[filled]);
            filled += part;
            data = data.subspan(part);
            if (filled < frameSize) continue;
            if (const SsRc rc = flush()) return rc;
        }
        return ssOk;
    }

    SsRc flush()
    {
        namespace V = vb::FramedData;
        // Nothing is waiting, so no empty frame is written. This happens for an object without
        // data and when the data ended with a full frame.
        if (filled == frameHead) return ssOk;
        // The buffer is used again for each frame and still has the old head with its checksum,
        // which put needs to be zero.
        std::fill_n(frame.begin(), frameHead, std::byte{0});
        verbWriteHeader(frame.data(), VB_FramedData, filled);
        frame[V::version.offset] = std::byte{2};
        putBe32(&frame[V::constant15.offset], 1);
        putBe64(&frame[V::objId.offset], object);
        // The old fill level gives the length of the verb, while `filled` returns to the end of
        // the head for the next frame.
        return output.put(std::span(frame).first(std::exchange(filled, frameHead)));
    }

    BfSetOutput& output;
    VerbBuilder& entry;
    const std::uint64_t object;
    BfSetPlace* const place;
    bool hasBegun = false;
    std::vector<std::byte> start;
    std::vector<std::byte> frame;
    std::size_t filled = frameHead;
};

BfRc BfSetOutput::writeObject(BfSession& from, VerbBuilder& entry, std::uint64_t object, std::uint64_t& bytes,
                              BfSetPlace* place)
{
    BfSetFrames frames(*this, entry, object, place);
    const BfRc rc = bfRtrv(from, object, {}, {[&](std::span<const std::byte> piece) { return frames.take(piece); }});
    // After these two results nothing more is written, not even an end verb. After any other
    // failure the object is closed as cut, so that the set can go on with the next one, and the
    // error is still returned.
    if (rc == bfSinkFailed || rc == bfCancelled) return rc;
    if (frames.end(rc ? bfSetObjectCut : bfSetObjectWhole) != ssOk) return bfSinkFailed;
    if (!rc) bytes += frames.bytes;
    return rc;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

BfSetInput::BfSetInput(DevClassPointer devClass, std::vector<std::string> volumes, std::uint64_t set)
    : stream(std::move(devClass), std::move(volumes)), itsHeader(volumeHeader(set))
{
}

SsRc BfSetInput::refuse()
{
    stream.tellDamaged();
    return ssDamaged;
}

SsRc BfSetInput::open(const BfSetPlace& from)
{
    crc = from.crc;
    if (const SsRc rc = stream.open(from.at)) return rc;
    // Compares the set number as well, so a volume of another set is refused.
    return std::equal(itsHeader.begin(), itsHeader.end(), stream.header().begin(), stream.header().end()) ? ssOk
                                                                                                          : refuse();
}

SsRc bfReadSetId(const DevClassPointer& devClass, const std::string& volume, std::uint64_t& set)
{
    std::uint32_t number = 0;
    std::vector<std::byte> header;
    if (const SsRc rc = asReadSdHeader(devClass, volume, number, header)) return rc;
    // A header of another size gives 0 and cannot equal the 16 bytes built below. The one
    // comparison thus checks size, mark, version and number. `set` is changed even if the volume
    // is refused.
    set = header.size() == 16 ? le64(&header[8]) : 0;
    if (header == volumeHeader(set)) return ssOk;
    outMsgf(SS_IMPORT_VOL_INVALID, volume);
    return ssDamaged;
}

static bool isOfSet(const VerbHeader& header)
{
    // These bytes may be damaged, so the code is checked before its form is looked up, and the
    // size is limited before callers use it as a length.
    if (!header.hasMagic || header.headerSize != longVerbHeader || !checkPlace(header.code)) return false;
    const VerbInfo* const form = verbFind(header.code == bfSetEnd ? VB_ObjectSetTOCIndex : header.code);
    return header.size >= form->fixedSize && header.size <= longVerbLimit;
}

// Checks the verb's checksum. The checksums of later verbs are calculated from the written one, even if it is wrong.
static bool isSound(std::span<std::byte> verb, std::uint32_t& crc)
{
    const std::size_t place = checkPlace(verbReadHeader(verb.data()).code);
    // Such a verb passes unchecked here, but damage in it makes the next checksum wrong.
    if (place == noRoom) {
        crc = crc32Update(crc, verb);
        return true;
    }
    const std::uint32_t written = be32(&verb[place + 1]), before = std::exchange(crc, written);
    const bool hasCheck = verb[place] == std::byte{1};
    // Clears the five bytes in the caller's buffer, as they were zero when the CRC was calculated.
    std::fill_n(&verb[place], 1 + sizeof written, std::byte{0});
    return hasCheck && crc32Update(before, verb) == written;
}

// Whether the block begins with verbs of this set, and not with verbs of a backup set that is a file in it.
static bool areVerbs(std::span<const std::byte> block)
{
    std::uint32_t crc = 0;
    std::size_t sound = 0;
    for (bool isFirst = true; block.size() >= longVerbHeader && sound < frameSize; isFirst = false) {
        const VerbHeader header = verbReadHeader(block.data());
        if (!isOfSet(header) || header.size > block.size()) return false;
        std::vector<std::byte> verb(block.begin(), block.begin() + static_cast<std::ptrdiff_t>(header.size));
        // What came before the first verb is unknown, so its checksum proves nothing. The CRC
        // written in it is the start for checking the second.
        if (!isSound(verb, crc) && !isFirst) return false;
        if (!isFirst) sound += header.size;
        block = block.subspan(header.size);
    }
    // A set stored as a file lies inside frames, and each holds less than 32,768 bytes of data
    // because of its head. A run of that many checked bytes cannot come from within one frame. A
    // shorter run counts only if it reaches exactly to the end of the block.
    return sound >= frameSize || block.empty();
}

// Finds the next verb after a damaged part.
SsRc BfSetInput::findVerb()
{
    static constexpr int mostBlocks = 64;
    std::span<const std::byte> block;
    for (int unread = 0; unread < mostBlocks;) {
        const SsRc rc = stream.peek(block);
        if (rc && !asIsLocalDamage(rc)) return rc;
        // Counts unreadable blocks in a row; one readable block starts the count again. After 64
        // the search gives up with ssUnavailable.
        unread = rc ? unread + 1 : 0;
        if (rc) continue;
        std::size_t at = 0;
        while (at < block.size() && !areVerbs(block.subspan(at))) at++;
        const bool isFound = at < block.size();
        // If nothing was found, `at` is the size of the block, and the search moves on behind all
        // of it.
        if (const SsRc failed = stream.look(at, [](std::span<const std::byte>) {})) return failed;
        if (isFound) return ssOk;
    }
    return ssUnavailable;
}

SsRc BfSetInput::next(std::vector<std::byte>& verb)
{
    // Assumes the worst first: each early return leaves `isLost` set, and the next call then
    // searches for a verb. It is cleared once the verb has been read to its end. A wrong checksum
    // alone does not set it, since the position of the next verb is known.
    const bool wasLost = std::exchange(isLost, true);
    if (const SsRc rc = wasLost ? findVerb() : ssOk) return rc;
    last = {stream.place(), crc};
    verb.resize(longVerbHeader);
    if (const SsRc rc = stream.read(verb)) return rc;
    const VerbHeader header = verbReadHeader(verb.data());
    if (!isOfSet(header)) return refuse();
    verb.resize(header.size);
    if (const SsRc rc = stream.read(std::span(verb).subspan(longVerbHeader))) return rc;
    isLost = false;
    if (!isSound(verb, crc)) return wasLost ? ssDamaged : refuse(); // behind a gap the first verb cannot be checked
    stream.noteSound();
    isInNode = header.code == VB_ObjectSetInsNorm || (isInNode && header.code != VB_ObjectSetTOCIndex);
    return ssOk;
}

// Reads on to the verb that opens the wanted part and remembers its node. nextOfPart uses the node
// to recognize the objects of the part, so this must be called first.
SsRc BfSetInput::find(std::uint64_t part, std::vector<std::byte>& header)
{
    for (;;) {
        if (const SsRc rc = next(header)) return rc;
        const Verb verb(header);
        if (verb.code() != VB_ObjectSetInsNorm || verb[vb::ObjectSetInsNorm::objId] != part) continue;
        node = verb[vb::ObjectSetInsNorm::node];
        return ssOk;
    }
}

static SsRc give(VerbBuilder&& from, std::vector<std::byte>& verb)
{
    const std::span<const std::byte> bytes = from.finish();
    verb.assign(bytes.begin(), bytes.end());
    return ssOk;
}

// Gives the next verb of the part and bridges damage, so that the caller sees each object it was
// given come to an end. `spot` tells what the damage has hit.
SsRc BfSetInput::nextOfPart(std::vector<std::byte>& verb, BfSetDamage& spot)
{
    for (spot = BfSetDamage::none;;) {
        SsRc rc = next(verb);
        // If the rest of the volume cannot be read, reading goes on with the next one, and the gap
        // counts as damage. If there is no going on, `rc` becomes the error of skipVolume.
        if (rc == ssUnavailable && !(rc = stream.skipVolume())) rc = ssDamaged;
        if (rc && !asIsLocalDamage(rc)) return rc;
        // While lost, the buffer holds no dependable verb and is read as empty. With only a wrong
        // checksum, the code still shows what kind of verb was hit.
        const Verb read(isLost ? std::span<std::byte>() : std::span(verb));
        const bool isEnd = read.code() == VB_EndFramedData, isOfObject = isEnd || read.code() == VB_FramedData;
        if (rc) {
            // Anything but a damaged frame or end verb may have been the entry of an object, so
            // whole objects may be missing.
            mayLack |= !isOfObject;
            if (!object) continue;
            spot = BfSetDamage::inObject;
            // Makes up an end verb with the status for a cut object. `object` is empty afterwards,
            // so the frames that remain are skipped.
            return give(endOf(*std::exchange(object, {}), bfSetObjectCut), verb);
        }
        if (isOfObject && !object) continue; // the rest of an object that was already ended
        if (isEnd) object.reset();
        if (isOfObject) return ssOk;
        const bool isObject = read.code() == VB_ObjectInsNorm && read[vb::ObjectInsNorm::node] == node;
        const std::uint64_t before = std::exchange(number, isObject ? read[vb::ObjectInsNorm::sequence] : 0);
        // With object 4 before the damage, number 5 shows that none is missing, while 6 reports a
        // loss. At the end of the part `number` is 0, so damage just before it is reported as a
        // possible loss.
        if (std::exchange(mayLack, false) && number != before + 1) spot = BfSetDamage::ofObjects;
        // The part ends with the same made-up index verb, whichever verb came next in the stream.
        if (!isObject) return give(VerbBuilder(VB_ObjectSetTOCIndex), verb); // the part has ended
        object = read[vb::ObjectInsNorm::objId];
        return ssOk;
    }
}

// ---- Shredding -----------------------------------------------------------------------------------------------------

BfRc bfFindShreddingPools(TmTxnDesc* txn, std::vector<std::int32_t>& pools)
{
    TbRc rc;
    for (const StoragePool& pool : storagePools.scan(txn, rc))
        if (pool.shredCount) pools.push_back(pool.id);
    // The scan reports its error only after the loop, so pools found before a failure are already
    // in the list.
    return rc ? bfInternal : bfOk;
}

BfRc bfIsInPools(TmTxnDesc* txn, std::uint64_t id, const std::vector<std::int32_t>& pools, bool& is)
{
    is = false;
    std::uint64_t physical;
    std::vector<BfCopy> copies;
    BfRc rc = bfGetPhysicalBitfile(txn, id, physical);
    if (!rc) rc = bfFindCommitted(txn, physical, copies);
    // One copy in one of the pools is enough. `is` counts only with bfOk, as a failed first lookup
    // leaves it false.
    for (const BfCopy& copy : copies) is |= std::count(pools.begin(), pools.end(), copy.cluster.pool) > 0;
    return rc;
}
