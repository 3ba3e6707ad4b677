/*
 * Turns tables of contents into their stored bytes and back again. On the writing side each record
 * is put together in a Record, and tocBegin(), the tocRecordOf() functions and tocEnd() deliver
 * the parts in the order of the stream. On the reading side TocRecords::take() cuts incoming
 * pieces into whole records, takeRecord() follows the order with `part`, and the decoded entries
 * go to the callbacks that the caller has set. Writer and reader share plain numeric offsets, so a
 * field that moves must move in both. The version from the stream header must be known before an
 * entry can be decoded.
 */
#include "movement/toc/tocformat.h"

#include "output/outmsg.h"
#include "session/verbs/verbs.h"

namespace
{
// The count record and the stream header both have type 0x10. Their place in the stream and their
// byte 3 ('T' or 0xE7) tell them apart.
enum RecordType : std::uint8_t { streamHeader = 0x10, trailer = 0x13, filespaceRecord = 0x40, objectRecord = 0x43 };
constexpr std::byte magic{0xE7}, countMagic{'T'};
// Tables are written in version 17, but versions 13 to 17 can be read. The older ones have shorter
// fixed parts, which takeRecord() works out.
constexpr std::uint16_t streamVersion = 17, oldestVersion = 13;
// The two fixed sizes are also the offsets at which the texts begin in version 17, and the stored
// offsets of texts count from there.
constexpr std::size_t countSize = 48, streamHeaderSize = 18, fixedFilespace = 44, fixedObject = 109, groupSize = 13;
constexpr std::uint8_t tocObjectType = 19, filespaceEntry = 8; // values in verbs
constexpr std::size_t stateOfObject = 104;
constexpr std::byte goneObject{2};

// Starts as a zeroed fixed part, to which text() appends. A field that is not set therefore reads
// as 0, and a pair that is not set as an empty text. Pointers from at() are valid only until the
// next text(), because the vector may move when it grows.
class Record // being written
{
public:
    Record(std::uint8_t type, std::size_t fixedSize) : bytes(fixedSize), fixedSize(fixedSize)
    {
        bytes[2] = std::byte{type};
        bytes[3] = magic;
    }
    std::byte* at(std::size_t offset) { return &bytes[offset]; }
    // Writes the offset and length of the text into the four bytes at `pair` and appends the text.
    // The offset counts from the end of the fixed part: the first text has offset 0, and after a
    // text of 5 bytes the next one has offset 5. Offsets and lengths have 16 bits, so a record
    // must stay below 64 KB.
    Record& text(std::size_t pair, std::span<const std::byte> text)
    {
        putBe16(at(pair), static_cast<std::uint16_t>(bytes.size() - fixedSize));
        putBe16(at(pair + 2), static_cast<std::uint16_t>(text.size()));
        bytes.insert(bytes.end(), text.begin(), text.end());
        return *this;
    }
    Record& text(std::size_t pair, std::string_view text) { return this->text(pair, std::as_bytes(std::span(text))); }
    // Fills in the total length, which is known only after the last text. The bytes are moved out,
    // so the Record must not be used afterwards.
    std::vector<std::byte> finish()
    {
        putBe16(at(0), static_cast<std::uint16_t>(bytes.size()));
        return std::move(bytes);
    }

private:
    std::vector<std::byte> bytes;
    const std::size_t fixedSize;
};
} // namespace

// ---- Begin and end -------------------------------------------------------------------------------------------------

static std::string infoOf(std::uint64_t entries, std::uint64_t size)
{
    // The two numbers are written over zeros of this form: the size at bytes 8 to 15 and the
    // entries at bytes 23 to 30, which are the last of the 31.
    static constexpr unsigned char form[31] = {7, 9, 22, 0, 9, 24, '-', 3, 0, 0, 0, 0,
                                               0, 0, 0,  0, 0, 19, 0,   0, 0, 0, 1};
    std::string info(reinterpret_cast<const char*>(form), sizeof form);
    putBe64(&info[8], size);
    putBe64(&info[23], entries);
    return info;
}

// Describes the table as an object of its own, with the object it belongs to as its base.
// isHeader() checks the type, `hl` and `ll` that are set here, so these must change together.
static std::vector<std::byte> headerOf(const TocOf& of, std::string_view info, const Date& now)
{
    namespace V = vb::BackInsNormEnhanced;
    VerbBuilder header(VB_BackInsNormEnhanced);
    header.set(V::version, 1)
        .set(V::node, of.nodeName)
        .set(V::platform, "KVSNAS")
        .set(V::domain, of.destination.domain)
        .set(V::filespace, of.filespace)
        .set(V::objType, tocObjectType)
        .set(V::hl, "/KVS/")
        .set(V::ll, "TOC")
        .set(V::copyGroup, "STANDARD")
        .set(V::mgmtClass, of.destination.className)
        .set(V::objInfo, std::as_bytes(std::span(info)))
        .set(V::insertDate, now)
        .set(V::hasBase, 4)
        .set(V::baseObjId, of.object)
        .set(V::state, 1);
    const std::span<std::byte> bytes = header.finish();
    // The bytes are copied, so the result does not depend on the life of the local builder.
    return {bytes.begin(), bytes.end()};
}

// The caller must know the number and total size of the entries beforehand, because both stand in
// the information inside the header. That is why infoOf() comes before headerOf().
TocBegin tocBegin(const TocOf& of, std::uint64_t entries, std::uint64_t entryBytes)
{
    TocBegin begin;
    const Date now = localDate();
    // The size covers all that follows the header, but not the header itself: 48 + 18 + 13 = 79
    // bytes besides the entries. Entries of 1000 bytes give 1079.
    const std::uint64_t others = countSize + streamHeaderSize + tocEndSize;
    begin.info = infoOf(entries, entryBytes + others);
    begin.bytes = headerOf(of, begin.info, now);
    begin.headerSize = static_cast<std::uint16_t>(begin.bytes.size());

    // Record sets the usual magic, which is replaced here by the one that isCount() expects. The
    // two bytes of value 1 at 12 and 13 are checked there as well.
    Record count(streamHeader, countSize);
    *count.at(3) = countMagic;
    putBe32(count.at(4), 1);
    *count.at(12) = *count.at(13) = std::byte{1};
    smDateToVerb(now, count.at(16));
    putBe64(count.at(24), entries);
    Record stream(streamHeader, streamHeaderSize);
    smDateToVerb(now, stream.at(4));
    // TocRecords::checkBegin() reads the version from this offset, and it decides how all entries
    // are decoded.
    putBe16(stream.at(11), streamVersion);
    *stream.at(13) = std::byte{0xFF};
    for (Record* const record : {&count, &stream}) {
        const std::vector<std::byte> bytes = record->finish();
        begin.bytes.insert(begin.bytes.end(), bytes.begin(), bytes.end());
    }
    return begin;
}

std::vector<std::byte> tocEnd()
{
    Record end(trailer, tocEndSize);
    smDateToVerb(localDate(), end.at(4));
    return end.finish();
}

// ---- Entries -------------------------------------------------------------------------------------------------------

static std::vector<std::byte> filespaceOf(const Verb& entry)
{
    namespace V = vb::ObjectInsNorm;
    // The pairs at 8, 12 and 16 and the two fields behind them are what filespaceIn() reads.
    Record record(filespaceRecord, fixedFilespace);
    record.text(8, entry[V::filespace]).text(12, entry[V::fsType]).text(16, entry[V::objInfo]);
    *record.at(20) = std::byte{entry[V::dirDelimiter]};
    putBe16(record.at(21), entry[V::codePage]);
    return record.finish();
}

// The groups of an object in the stored form: each has four more bytes than in the verb.
static std::vector<std::byte> groupsOf(const Verb& entry)
{
    static constexpr std::size_t inVerb = 9;
    const std::span<std::byte> groups = entry[vb::ObjectInsNorm::groups];
    // A group has 9 bytes in the verb and 13 in the record: 18 bytes are two groups and become 26.
    // The four added bytes stay zero, and a rest shorter than 9 bytes is dropped by the division.
    std::vector<std::byte> wide(groups.size() / inVerb * groupSize);
    for (std::size_t i = 0; i < groups.size() / inVerb; i++)
        std::copy_n(&groups[i * inVerb], inVerb, &wide[i * groupSize]);
    return wide;
}

// Makes the record from a verb. An object record still has an empty pair for its place, which
// tocAddPlace() fills in later; objectIn() takes the number, volume and gone mark only from a
// record with a place.
std::vector<std::byte> tocRecordOf(const Verb& entry)
{
    namespace V = vb::ObjectInsNorm;
    // Filespaces arrive in the same kind of verb as objects and differ only in the type, so this
    // must be decided before the object fields are used.
    if (entry[V::objType] == filespaceEntry) return filespaceOf(entry);
    const std::vector<std::byte> groups = groupsOf(entry);
    Record record(objectRecord, fixedObject);
    record.text(8, entry[V::filespace])
        .text(13, entry[V::hl])
        .text(17, entry[V::ll])
        .text(29, entry[V::owner])
        .text(33, entry[V::objInfo])
        .text(95, groups);
    *record.at(12) = std::byte{entry[V::objType]};
    putBe64(record.at(45), entry[V::objId]);
    smDateToVerb(entry[V::insertDate], record.at(53));
    *record.at(67) = std::byte{entry[V::groupType]};
    putBe64(record.at(68), entry[V::groupLeaderId]);
    // The number of groups is stored besides their bytes. objectIn() does not use it but goes by
    // the length of the block.
    putBe32(record.at(91), static_cast<std::uint32_t>(groups.size() / groupSize));
    // An inactive entry is one that is only named in the set. The reader turns this mark into
    // `hasGone`.
    if (entry[V::state] == static_cast<std::uint8_t>(ImState::inactive)) *record.at(stateOfObject) = goneObject;
    return record.finish();
}

// Appends a block of 20 bytes and the place, and corrects the pair and the record's length to
// match. Only object records may be given, since bytes 105 to 108 lie in the fixed part only
// there. A record of 200 bytes and a place of 12 give a block of 32 at offset 200 - 109 = 91 and a
// record of 232 bytes.
void tocAddPlace(std::vector<std::byte>& record, std::uint64_t number, std::uint32_t volume, std::string_view place)
{
    static constexpr std::size_t pair = 105;
    const std::size_t begin = record.size(), size = tocPlaceSize + place.size();
    record.resize(begin + size);
    // Taken after resize(), which may move the bytes.
    std::byte* const block = &record[begin];
    putBe16(block, static_cast<std::uint16_t>(size));
    block[2] = std::byte{0x47};
    block[3] = verbMagic;
    putBe64(block + 4, number);
    putBe32(block + 12, volume);
    putBe16(block + 18, static_cast<std::uint16_t>(place.size()));
    std::copy_n(reinterpret_cast<const std::byte*>(place.data()), place.size(), block + tocPlaceSize);
    // The offset counts from the end of the fixed part, as in Record::text(), so that
    // Fields::block() finds this block like any text.
    putBe16(&record[pair], static_cast<std::uint16_t>(begin - fixedObject));
    putBe16(&record[pair + 2], static_cast<std::uint16_t>(size));
    putBe16(&record[0], static_cast<std::uint16_t>(record.size()));
}

// ---- Files of images -----------------------------------------------------------------------------------------------

namespace
{
constexpr std::size_t fileInfoSize = 35;
constexpr std::byte directoryType{2}, fileType{1};
} // namespace

// The position and the three times are stored nowhere else in the record, and fileIn() reads them
// from these same offsets. The last time takes bytes 31 to 34 and ends the form.
std::string tocInfoOf(const TocFile& file)
{
    static constexpr unsigned char form[fileInfoSize] = {7, 9, 22, 0, 13, 24, '-', 3};
    std::string info(reinterpret_cast<const char*>(form), sizeof form);
    putBe64(&info[8], file.position);
    putBe16(&info[16], file.isDirectory ? 1 : 2);
    info[22] = 1;
    putBe32(&info[23], file.modified);
    putBe32(&info[27], file.changed);
    putBe32(&info[31], file.accessed);
    return info;
}

// Has the layout of an object record, but bytes 68 to 75 hold the number of the file, where
// records made from verbs have the group leader. The reader cannot see this in the record; it
// depends on whether `takeFile` is set.
std::vector<std::byte> tocRecordOf(const TocFile& file)
{
    Record record(objectRecord, fixedObject);
    record.text(13, file.path).text(17, file.name);
    // Without a token both pairs stay zero and are read back as empty texts.
    if (!file.token.empty()) record.text(21, file.tokenPath).text(25, file.token);
    record.text(33, tocInfoOf(file));
    *record.at(12) = file.isDirectory ? directoryType : fileType;
    putBe64(record.at(45), file.size);
    putBe64(record.at(68), file.number);
    return record.finish();
}

// ---- Reading -------------------------------------------------------------------------------------------------------

namespace
{
// The record must be at least `area` bytes long, which takeRecord() checks first. byte() and at()
// do not check offsets themselves.
class Fields // of a record that was read; blocks beyond its end are empty
{
public:
    Fields(std::span<const std::byte> record, std::size_t area) : record(record), area(area) {}
    std::span<const std::byte> block(std::size_t pair) const
    {
        // Offsets count from `area`, the length of the fixed part in the version being read. With
        // an area of 109, offset 91 and size 32, the block is bytes 200 to 231 and needs a record
        // of at least 232 bytes.
        const std::size_t offset = area + be16(&record[pair]), size = be16(&record[pair + 2]);
        return offset + size <= record.size() ? record.subspan(offset, size) : std::span<const std::byte>();
    }
    std::string_view text(std::size_t pair) const { return bytesAsText(block(pair)); }
    std::uint8_t byte(std::size_t at) const { return static_cast<std::uint8_t>(record[at]); }
    const std::byte* at(std::size_t offset) const { return &record[offset]; }

private:
    const std::span<const std::byte> record;
    const std::size_t area;
};
} // namespace

static Filespace filespaceIn(const Fields& fields)
{
    Filespace fs;
    fs.name = fields.text(8);
    fs.type = fields.text(12);
    fs.info = fields.text(16);
    fs.delimiter = fields.byte(20);
    fs.nameCode = be16(fields.at(21));
    return fs;
}

// Decodes an object of a backup set. `hasPlace` must be false for versions whose fixed part ends
// before the pair at 105, as those bytes would belong to the texts.
static TocObject objectIn(const Fields& fields, bool hasPlace)
{
    TocObject object;
    BackupObject& backup = object.backup;
    object.filespace = fields.text(8);
    backup.type = static_cast<ImObject>(smObjTypeFromWire(fields.byte(12)));
    backup.high = fields.text(13);
    backup.low = fields.text(17);
    backup.owner = fields.text(29);
    backup.info = fields.text(33);
    backup.id = be64(fields.at(45));
    backup.inserted = smVerbToDate(fields.at(53));
    // A leader of 0 means none, and `groupId` then keeps its initial value.
    if (const std::uint64_t leader = be64(fields.at(68))) backup.groupId = leader;
    const std::span<const std::byte> groups = fields.block(95);
    // Takes whole groups only: 30 bytes give two groups, and the last 4 bytes are ignored.
    for (std::size_t at = 0; at + groupSize <= groups.size(); at += groupSize) {
        const std::uint64_t leader = be64(&groups[at + 1]);
        const std::uint8_t type = smGroupTypeFromWire(static_cast<std::uint8_t>(groups[at]));
        // A leader of 0 stands for the object itself. With id 500 and leader 0 the group gets
        // leader 500.
        object.groups.push_back({static_cast<ImGroup>(type), leader ? leader : backup.id});
    }
    const std::span<const std::byte> place = hasPlace ? fields.block(105) : std::span<const std::byte>();
    // Without a complete place block, the number, volume, place and `hasGone` keep their defaults.
    if (place.size() < tocPlaceSize) return object;
    object.hasGone = *fields.at(stateOfObject) == goneObject;
    object.number = be64(&place[4]);
    object.volume = be32(&place[12]);
    object.place.assign(reinterpret_cast<const char*>(&place[0]) + tocPlaceSize, place.size() - tocPlaceSize);
    return object;
}

// The counterpart of tocRecordOf(const TocFile&). The kind comes from byte 12 of the record, not
// from the information.
static TocFile fileIn(const Fields& fields)
{
    TocFile file;
    file.isDirectory = *fields.at(12) == directoryType;
    file.path = fields.text(13);
    file.name = fields.text(17);
    file.tokenPath = fields.text(21);
    file.token = fields.text(25);
    file.size = be64(fields.at(45));
    file.number = be64(fields.at(68));
    const std::span<const std::byte> info = fields.block(33);
    // With shorter information the position and times keep their initial values; the file is still
    // accepted.
    if (info.size() < fileInfoSize) return file;
    file.position = be64(&info[8]);
    file.modified = be32(&info[23]);
    file.changed = be32(&info[27]);
    file.accessed = be32(&info[31]);
    return file;
}

// Returns the condition, so that checks can be joined with &&. The first one that fails is the
// only one with a message, and the later ones are not evaluated.
static bool expect(bool is, const char* complaint, unsigned found)
{
    if (!is) outDiagf(HERE, complaint, found);
    return is;
}

static unsigned valueOf(std::byte byte) { return static_cast<unsigned>(byte); }

static bool isHeader(std::span<const std::byte> record)
{
    namespace V = vb::BackInsNormEnhanced;
    std::vector<std::byte> copy(record.begin(), record.end());
    const Verb header(copy);
    return expect(smIsNormInsertVerb(valueOf(record[2])), "Invalid verb code in TOC object header: %d~",
                  valueOf(record[2])) &&
           expect(record[3] == verbMagic, "Invalid verb magic in TOC object header: %x~", valueOf(record[3])) &&
           expect(header[V::objType] == tocObjectType, "Invalid TOC object header type.~", 0) &&
           expect(header[V::hl].starts_with("/KVS/"), "Invalid HL in TOC object header.~", 0) &&
           expect(header[V::ll].starts_with("TOC"), "Invalid LL in TOC object header.~", 0);
}

// The length is checked first because the later checks read up to byte 13. The number of entries
// is not looked at here.
static bool isCount(std::span<const std::byte> record)
{
    return expect(record.size() == countSize, "Invalid data length: %d~", static_cast<unsigned>(record.size())) &&
           expect(record[2] == std::byte{streamHeader}, "Invalid TOC header record type: %x~", valueOf(record[2])) &&
           expect(record[3] == countMagic, "Invalid TOC record magic: %x~", valueOf(record[3])) &&
           expect(record[12] == std::byte{1}, "Invalid TOC record version: %d~", valueOf(record[12])) &&
           expect(record[13] == std::byte{1}, "Invalid TOC record format: %d~", valueOf(record[13]));
}

static bool isStreamHeader(std::span<const std::byte> record)
{
    // A record that is too short gets version 0. This fails the range check below, so bytes 11 and
    // 12 are read only if they exist.
    const unsigned version = record.size() >= streamHeaderSize ? be16(&record[11]) : 0;
    return expect(record[2] == std::byte{streamHeader}, "Invalid TOC export header record code: %x~",
                  valueOf(record[2])) &&
           expect(record[3] == magic, "Invalid TOC export header record magic: %x~", valueOf(record[3])) &&
           expect(version >= oldestVersion && version <= streamVersion, "Invalid TOC export header record version: %d~",
                  version);
}

// Checks one of the three records before the entries and moves `part` on, whatever the result. The
// default case is the stream header, as takeRecord() calls this only for parts before the entries.
TocRc TocRecords::checkBegin(std::span<const std::byte> record)
{
    switch (part) {
    case Part::header:
        part = Part::count;
        return isHeader(record) ? tocOk : tocDamaged;
    case Part::count:
        part = Part::streamHeader;
        return isCount(record) ? tocOk : tocDamaged;
    default:
        part = Part::entries;
        if (!isStreamHeader(record)) return tocDamaged;
        // Read only after the check, which has made sure that the record is long enough.
        version = be16(&record[11]);
        return tocOk;
    }
}

// The comparison relies on the order of the values in Part. The record has at least 4 bytes, which
// take() ensures, so its type and magic can be read.
TocRc TocRecords::takeRecord(std::span<const std::byte> record)
{
    if (part < Part::entries) return checkBegin(record);
    // Older versions lack fields at the end of the fixed part, so their texts begin earlier.
    // Version 16 has 40 bytes for filespaces and 109 for objects, version 15 has 40 and 105, and
    // version 14 has 40 and 109 - 4 - 6 = 99.
    const std::size_t areaOfFs = fixedFilespace - (version < 17 ? 4 : 0);
    const std::size_t areaOfObject =
        fixedObject - (version < 16 ? 4 : 0) - (version < 15 ? 6 : 0) - (version < 13 ? 8 : 0);
    // Once the trailer has set `part` to behindEnd, nothing is sound any more, so a record after
    // the trailer makes the table damaged.
    const bool isSound = part == Part::entries && record[3] == magic;
    if (isSound && record[2] == std::byte{trailer}) {
        part = Part::behindEnd;
        return tocOk;
    }
    if (isSound && record[2] == std::byte{filespaceRecord} && record.size() >= areaOfFs)
        return takeFilespace(filespaceIn({record, areaOfFs}));
    if (isSound && record[2] == std::byte{objectRecord} && record.size() >= areaOfObject) {
        // Filespaces are not counted. tocReadStored() compares this number with the one in the
        // inventory.
        objects++;
        if (takeFile) return takeFile(fileIn({record, areaOfObject}));
        // Only the full fixed part of 109 bytes contains the pair for the place.
        TocObject object = objectIn({record, areaOfObject}, areaOfObject == fixedObject);
        return takeObject(object);
    }
    outDiagf(HERE, "Invalid TOC record detected.~");
    return tocDamaged;
}

// Pieces may end anywhere in a record. If 100 bytes hold a record of 66 and the first 34 bytes of
// another, the first is handled and the 34 bytes wait in `rest`. After a result other than tocOk
// the handled records are still in `rest`, so reading must not go on with this object.
TocRc TocRecords::take(std::span<const std::byte> piece)
{
    rest.insert(rest.end(), piece.begin(), piece.end());
    std::size_t done = 0;
    while (rest.size() - done >= 4) {
        const std::size_t size = be16(&rest[done]);
        // The length includes the first four bytes. A length of 0 would otherwise keep the loop at
        // the same place for ever.
        if (size < 4) {
            outDiagf(HERE, "Invalid data length: %d~", static_cast<int>(size));
            return tocDamaged;
        }
        if (rest.size() - done < size) break;
        // The span points into `rest`, which does not change until the loop is over.
        if (const TocRc rc = takeRecord(std::span(rest).subspan(done, size))) return rc;
        done += size;
    }
    rest.erase(rest.begin(), rest.begin() + static_cast<std::ptrdiff_t>(done));
    return tocOk;
}
