// Makes and reads the records about volumes and data.
#include "session/agentmedia.h"

#include "session/agentattr.h"
#include "session/verbs/verbs.h"

using namespace vb::LFStoreMgr;

// Makes the verb without any record; the agentPut functions add theirs to it. The result is cut to
// 16 bits, so -1 would be sent as 65535.
VerbBuilder agentMediaVerb(AgentMedia wanted, int result)
{
    VerbBuilder verb(VB_LFStoreMgr);
    verb.set(version, 1).set(action, static_cast<std::uint16_t>(wanted)).set(rc, static_cast<std::uint16_t>(result));
    return verb;
}

// A text's offset counts from the end of the fixed part. With a fixed size of 81, offset 3 and
// length 4 mean bytes 84 to 87, so the record needs at least 88. The caller must have checked that
// the fixed part is there.
static bool readText(std::span<const std::byte> record, std::size_t field, std::size_t fixedSize, std::string& text)
{
    const std::size_t begin = fixedSize + be16(&record[field]), size = be16(&record[field + 2]);
    // An empty text is accepted whatever its offset, which is then not used.
    if (size && begin + size > record.size()) return false;
    text.assign(size ? reinterpret_cast<const char*>(&record[0] + begin) : "", size);
    return true;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

namespace VolumeRecord // where the fields of a volume's record stand; fixed: sent
{
// Each text takes four bytes here, two for its offset and two for its length: name stands at 5, so
// pool follows at 9.
static constexpr std::size_t id = 1, name = 5, pool = 9, poolName = 13, classId = 17, className = 21, position = 25,
                             nextSegment = 29, isEmpty = 34, isNewScratch = 35, attributes = 41, capacity = 45,
                             fixedSize = 81;
// Records of version 2 continue with a second fixed part, and then with the key of the volume's data.
static constexpr std::size_t key = 1, keyExtension = 21, attributesSize = 56;
} // namespace VolumeRecord

// Must run before any text is added. agentPutText() derives offsets from the record's present
// size, so they then count the second part and the key as well: with a key of 10 bytes the record
// has 112, and the first text gets offset 31.
static void putKey(std::vector<std::byte>& record, std::string_view text)
{
    using namespace VolumeRecord;
    record.resize(fixedSize + keyExtension);
    record[0] = std::byte{2};
    record[fixedSize] = std::byte{1};
    // Only the length is set. The key's offset stays 0 from resize(), as the key directly follows
    // the second fixed part.
    putBe16(&record[fixedSize + key + 2], static_cast<std::uint16_t>(text.size()));
    const auto bytes = std::as_bytes(std::span(text));
    record.insert(record.end(), bytes.begin(), bytes.end());
}

static bool readKey(std::span<const std::byte> record, std::string& text)
{
    using namespace VolumeRecord;
    // Other records have no key, which is no error; the text stays as it is.
    if (record[0] != std::byte{2}) return true;
    if (record.size() < fixedSize + keyExtension) return false;
    const std::size_t begin = fixedSize + keyExtension + be16(&record[fixedSize + key]),
                      size = be16(&record[fixedSize + key + 2]);
    if (begin + size > record.size()) return false;
    // Appends, because the text already holds the attributes that go in front of the key.
    text.append(reinterpret_cast<const char*>(record.data()) + begin, size);
    return true;
}

void agentPutVolume(VerbBuilder& verb, const AgentVolume& volume)
{
    using namespace VolumeRecord;
    std::vector<std::byte> record(fixedSize);
    record[0] = std::byte{1};
    // Attributes of up to 56 bytes go into a record of version 1. Of 72 bytes, the last 16 become
    // the key, and the first 56 are sent as a text below.
    if (volume.attributes.size() > attributesSize)
        putKey(record, std::string_view(volume.attributes).substr(attributesSize));
    putBe32(&record[VolumeRecord::id], volume.id);
    putBe32(&record[VolumeRecord::pool], volume.pool);
    putBe32(&record[VolumeRecord::classId], volume.classId);
    putBe32(&record[VolumeRecord::nextSegment], volume.nextSegment);
    record[VolumeRecord::isEmpty] = std::byte{volume.isEmpty};
    record[VolumeRecord::isNewScratch] = std::byte{volume.isNewScratch};
    putBe64(&record[VolumeRecord::capacity], volume.capacity);
    agentPutText(record, VolumeRecord::name, fixedSize, volume.name);
    agentPutText(record, VolumeRecord::poolName, fixedSize, volume.poolName);
    agentPutText(record, VolumeRecord::className, fixedSize, volume.className);
    agentPutText(record, VolumeRecord::position, fixedSize, volume.position);
    agentPutText(record, VolumeRecord::attributes, fixedSize, volume.attributes.substr(0, attributesSize));
    verb.set(hasVolInfo, 1).set(volInfo, record);
}

bool agentReadVolume(const Verb& verb, AgentVolume& volume)
{
    using namespace VolumeRecord;
    const std::span<const std::byte> record = verb[volInfo];
    // Every fixed field lies within these 81 bytes, so the reads below need no checks of their
    // own.
    if (!verb[hasVolInfo] || record.size() < fixedSize) return false;
    volume.id = be32(&record[VolumeRecord::id]);
    volume.pool = be32(&record[VolumeRecord::pool]);
    volume.classId = be32(&record[VolumeRecord::classId]);
    volume.nextSegment = be32(&record[VolumeRecord::nextSegment]);
    volume.isEmpty = record[VolumeRecord::isEmpty] != std::byte{0};
    volume.isNewScratch = record[VolumeRecord::isNewScratch] != std::byte{0};
    volume.capacity = be64(&record[VolumeRecord::capacity]);
    // If a text is invalid, the volume has been partly filled already, so a caller must not use it
    // after false. readKey() has to come last, since it extends the attributes read just before.
    return readText(record, VolumeRecord::name, fixedSize, volume.name) &&
           readText(record, VolumeRecord::poolName, fixedSize, volume.poolName) &&
           readText(record, VolumeRecord::className, fixedSize, volume.className) &&
           readText(record, VolumeRecord::position, fixedSize, volume.position) &&
           readText(record, VolumeRecord::attributes, fixedSize, volume.attributes) &&
           readKey(record, volume.attributes);
}

// ---- Segments ------------------------------------------------------------------------------------------------------

namespace SegmentEntry
{
// The first two bytes of an entry hold its whole length, and the third is 1. The position's text
// follows the fixed part.
static constexpr std::size_t volume = 3, start = 7, offset = 11, bytes = 15, positionSize = 25, fixedSize = 27;
}

void agentPutSegments(VerbBuilder& verb, const std::vector<AgentSegment>& all)
{
    std::vector<std::byte> entries;
    for (const AgentSegment& segment : all) {
        std::byte entry[SegmentEntry::fixedSize]{};
        // The length includes the position: one of 12 bytes gives 27 + 12 = 39.
        putBe16(entry, static_cast<std::uint16_t>(sizeof entry + segment.position.size()));
        entry[2] = std::byte{1};
        putBe32(&entry[SegmentEntry::volume], segment.volume);
        putBe32(&entry[SegmentEntry::start], segment.start);
        putBe32(&entry[SegmentEntry::offset], segment.offset);
        putBe64(&entry[SegmentEntry::bytes], segment.size);
        putBe16(&entry[SegmentEntry::positionSize], static_cast<std::uint16_t>(segment.position.size()));
        entries.insert(entries.end(), std::begin(entry), std::end(entry));
        const auto position = std::as_bytes(std::span(segment.position));
        entries.insert(entries.end(), position.begin(), position.end());
    }
    verb.set(hasSegments, 1).set(segCount, static_cast<std::uint16_t>(all.size())).set(segments, entries);
}

// After false, the list holds the segments that came before the damaged one. A count of 0 gives an
// empty list and true.
bool agentReadSegments(const Verb& verb, std::vector<AgentSegment>& all)
{
    all.clear();
    std::span<const std::byte> left = verb[segments];
    for (std::size_t count = verb[segCount]; count > 0; count--) {
        if (left.size() < SegmentEntry::fixedSize) return false;
        const std::size_t whole = be16(left.data()), position = be16(&left[SegmentEntry::positionSize]);
        // The two lengths must agree, as 39 and 12 do. This also makes each step at least 27 bytes
        // long and keeps the position within what is left.
        if (whole != SegmentEntry::fixedSize + position || whole > left.size()) return false;
        const auto* const text = reinterpret_cast<const char*>(left.data()) + SegmentEntry::fixedSize;
        all.push_back({be32(&left[SegmentEntry::volume]), be32(&left[SegmentEntry::start]),
                       be32(&left[SegmentEntry::offset]), be64(&left[SegmentEntry::bytes]),
                       std::string(text, position)});
        left = left.subspan(whole);
    }
    return true;
}

// ---- Amounts -------------------------------------------------------------------------------------------------------

static constexpr std::size_t amountsSize = 25;

// Packs the numbers without gaps: one byte for the kind, twice eight and twice four, together 25.
void agentPutAmounts(VerbBuilder& verb, const AgentAmounts& amounts)
{
    std::byte record[amountsSize]{std::byte{amounts.kind}};
    putBe64(&record[1], amounts.first);
    putBe64(&record[9], amounts.second);
    putBe32(&record[17], amounts.count);
    putBe32(&record[21], amounts.format);
    verb.set(hasAggrInfo, 1).set(aggrInfo, std::span<const std::byte>(record));
}

bool agentReadAmounts(const Verb& verb, AgentAmounts& amounts)
{
    const std::span<const std::byte> record = verb[aggrInfo];
    // The size must match exactly, whereas a volume's record may be longer than its fixed part.
    if (!verb[hasAggrInfo] || record.size() != amountsSize) return false;
    amounts = {static_cast<std::uint8_t>(record[0]), be64(&record[1]), be64(&record[9]), be32(&record[17]),
               be32(&record[21])};
    return true;
}
