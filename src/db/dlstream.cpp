// The records of dumps. All begin with 16 bytes, by offset (and size): 0 mark (4), 4 consistent or not (1), 5 type (1),
// 8 length (4), 12 number in the stream (4). A CRC-32, which the length does not include, follows each record.
#include "db/dlstream.h"

#include <algorithm>

#include "kernel/crc.h"
#include "kernel/strings.h"
#include "messages/log.h"
#include "output/outmsg.h"

// Builds the records of a dump in a buffer and takes them apart again. On the way out, begin()
// lays down the fixed part, the put routines fill and extend it, and write() completes the record
// and passes it to the output. On the way in, next() reads the header, the rest and the checksum,
// and then lets take() fill the public members. Both sides number the records from 1, so a missing
// or repeated one is noticed. The offsets in a put routine must match those in its take routine.
static constexpr std::uint32_t recordMark = 0x4442444C, volumeMark = 0x4D55444C, volumeVersion = 1;
static constexpr std::size_t headerSize = 16, dateSize = 24, summarySize = 32, rowsAt = 28, bitsAt = 36, endSize = 3;
static constexpr std::size_t largestRows = 4127, mapSize = 4016, checksumSize = 4;
static constexpr std::uint8_t inconsistentDump = 3, consistentDump = 4, olderConsistentDump = 2;

std::vector<std::byte> dlPutVolumeHeader(const DlDumpId& id)
{
    std::vector<std::byte> header(20);
    const std::uint32_t fields[] = {volumeMark, volumeVersion, id.date, id.install,
                                    static_cast<std::uint32_t>(id.logMode)};
    for (std::size_t i = 0; i < std::size(fields); i++) putLe32(&header[4 * i], fields[i]);
    return header;
}

bool dlGetVolumeHeader(std::span<const std::byte> header, DlDumpId& id)
{
    // `id` is left unchanged unless size, mark and version all match.
    if (header.size() != 20 || le32(header.data()) != volumeMark || le32(&header[4]) != volumeVersion) return false;
    id = {le32(&header[8]), le32(&header[12]), LogMode(le32(&header[16]))};
    return true;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

void DlWriter::begin(DlRecordType type, std::size_t size)
{
    // The buffer is reused; assign() zeroes it, so that bytes which a put routine does not set are
    // stored as 0 and not left over from the previous record.
    record.assign(size, {});
    putLe32(record.data(), recordMark);
    record[4] = std::byte{isConsistent ? consistentDump : inconsistentDump};
    record[5] = static_cast<std::byte>(type);
}

bool DlWriter::write()
{
    putLe32(&record[8], static_cast<std::uint32_t>(record.size()));
    putLe32(&record[12], ++sequence);
    // The checksum is computed last, because it covers the length and the number too. A date
    // record has 24 in its length field but adds 28 to `bytes`.
    const std::uint32_t checksum = crc32Update(0, record);
    record.resize(record.size() + checksumSize);
    putLe32(&record[record.size() - checksumSize], checksum);
    bytes += record.size();
    return output.write(record);
}

bool DlWriter::putDate(DlRecordType type)
{
    begin(type, dateSize);
    const Date now = localDate();
    // dateSize leaves 8 bytes after the header, so Date must not grow beyond that.
    std::memcpy(&record[headerSize], &now, sizeof now);
    return write();
}

bool DlWriter::putHeader() { return putDate(DlRecordType::header); }

static void append(std::vector<std::byte>& record, TbBytes bytes)
{
    record.insert(record.end(), bytes.begin(), bytes.end());
}

bool DlWriter::putRows(const TbNode& leaf)
{
    const int count = leaf.numRecs();
    // An empty leaf gives no record and uses up no number.
    if (count == 0) return true;
    const std::string_view name = dbObjName(leaf.page);
    const TbBytes partitionKey = leaf.partitionKey();
    begin(DlRecordType::rows, rowsAt);
    putLe16(&record[16], static_cast<std::uint16_t>(count));
    record[18] = std::byte{leaf.numCols()};
    record[19] = std::byte{leaf.keyCols()};
    record[20] = std::byte{leaf.partCols()};
    putLe16(&record[24], static_cast<std::uint16_t>(name.size()));
    putLe16(&record[26], static_cast<std::uint16_t>(partitionKey.size()));
    append(record, textAsBytes(name));
    append(record, partitionKey);
    // The sizes of all rows precede the contents, so a reader can check each row before it takes
    // it. A name of 5 bytes, no partition key and 2 rows with keys of 4 and data of 10 bytes make
    // 28 + 5 + 2 * 4 + 2 * 14 + 3 = 72 bytes.
    for (int i = 0; i < count; i++) {
        const TbRecord row = leaf.record(i);
        std::byte sizes[4];
        putLe16(sizes, static_cast<std::uint16_t>(row.key.size()));
        putLe16(sizes + 2, static_cast<std::uint16_t>(row.data.size()));
        append(record, sizes);
    }
    for (int i = 0; i < count; i++) {
        const TbRecord row = leaf.record(i);
        append(record, row.key);
        append(record, row.data);
    }
    record.resize(record.size() + endSize);
    counts.rows += static_cast<std::uint64_t>(count);
    return write();
}

bool DlWriter::putBits(const std::byte* page)
{
    const std::string_view name = dbObjName(page);
    begin(DlRecordType::bits, bitsAt);
    putLe32(&record[16], static_cast<std::uint32_t>(name.size()));
    putLe32(&record[20], mapSize);
    std::copy_n(page + 52, 4, &record[24]); // number of bits in the whole vector
    std::copy_n(page + 60, 8, &record[28]); // first bit and number of bits of this page
    append(record, textAsBytes(name));
    append(record, {page + 72, mapSize});
    record.resize(record.size() + endSize);
    counts.bitPages++;
    return write();
}

bool DlWriter::putEnd()
{
    // The counts are those gathered by putRows() and putBits(), so this has to come after the last
    // of them.
    begin(DlRecordType::summary, summarySize);
    putLe64(&record[16], counts.rows);
    putLe64(&record[24], counts.bitPages);
    return write() && putDate(DlRecordType::trailer);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

static bool isLengthOf(DlRecordType type, std::size_t size)
{
    switch (type) {
    case DlRecordType::header:
    case DlRecordType::trailer:
        return size == dateSize;
    case DlRecordType::summary:
        return size == summarySize;
    case DlRecordType::rows:
        return size > rowsAt && size <= largestRows;
    case DlRecordType::bits:
        // Fixed part, map and end take 36 + 4016 + 3 = 4055 bytes, so a longer record has at least
        // one byte of name.
        return size > bitsAt + mapSize + endSize && size <= bitsAt + dbMaxObjectName + mapSize + endSize;
    }
    return false;
}

// Checks mark, number and length before the buffer is resized to the length that the record
// claims, so a damaged length cannot ask for a huge one. `sequence` moves on only when all three
// pass.
bool DlReader::readHeader()
{
    record.resize(headerSize);
    if (!input.read(record)) return false;
    type = DlRecordType(record[5]);
    const std::uint32_t mark = le32(record.data()), number = le32(&record[12]), size = le32(&record[8]);
    if (mark != recordMark) {
        outMsgf(DL_NO_MAGIC, command, strFormat("%08X", mark));
    } else if (number != sequence + 1) {
        outMsgf(DL_BAD_SEQ, command, sequence + 1, number);
    } else if (!isLengthOf(type, size)) {
        outMsgf(DL_INV_RECORD_TYPE, command, static_cast<int>(type));
    } else {
        sequence++;
        record.resize(size);
        return true;
    }
    input.tellDamaged();
    return false;
}

bool DlReader::takeRows()
{
    const std::size_t count = le16(&record[16]), nameSize = le16(&record[24]), sharedSize = le16(&record[26]);
    const std::size_t sizesAt = rowsAt + nameSize + sharedSize;
    std::size_t at = sizesAt + 4 * count;
    // Has to pass before the name and the sizes are read, since it shows that both lie within the
    // record.
    if (nameSize == 0 || nameSize > dbMaxObjectName || at + endSize > record.size()) return false;
    name.assign(reinterpret_cast<const char*>(&record[rowsAt]), nameSize);
    rows.columns = std::uint8_t(record[18]);
    rows.keyColumns = std::uint8_t(record[19]);
    rows.partitionColumns = std::uint8_t(record[20]);
    rows.partitionKey = TbBytes(record).subspan(rowsAt + nameSize, sharedSize);
    rows.records.clear();
    for (std::size_t i = 0; i < count; i++) {
        const std::size_t keySize = le16(&record[sizesAt + 4 * i]), dataSize = le16(&record[sizesAt + 4 * i + 2]);
        if (at + keySize + dataSize + endSize > record.size()) return false;
        rows.records.push_back({TbBytes(record).subspan(at, keySize), TbBytes(record).subspan(at + keySize, dataSize)});
        at += keySize + dataSize;
    }
    // Nothing may be left over: the rows and the 3 end bytes must fill the record exactly.
    return at + endSize == record.size();
}

bool DlReader::takeBits()
{
    const std::size_t nameSize = le32(&record[16]);
    if (le32(&record[20]) != mapSize || bitsAt + nameSize + mapSize + endSize != record.size()) return false;
    name.assign(reinterpret_cast<const char*>(&record[bitsAt]), nameSize);
    bits = {le32(&record[24]), le32(&record[28]), le32(&record[32]),
            TbBytes(record).subspan(bitsAt + nameSize, mapSize)};
    // `first` is compared before the subtraction, which could otherwise wrap around. With a
    // capacity of 40000 and `first` at 32128, up to 7872 bits may follow.
    return bits.count <= 8 * mapSize && bits.first <= bits.capacity && bits.count <= bits.capacity - bits.first;
}

bool DlReader::take()
{
    switch (type) {
    case DlRecordType::rows:
        return takeRows();
    case DlRecordType::bits:
        return takeBits();
    case DlRecordType::summary:
        counts = {le64(&record[16]), le64(&record[24])};
        return true;
    // Only header and trailer get here, since isLengthOf() has refused unknown types.
    default:
        std::memcpy(&date, &record[headerSize], sizeof date);
        return true;
    }
}

bool DlReader::next()
{
    std::byte checksum[checksumSize];
    if (!readHeader() || !input.read(std::span(record).subspan(headerSize)) || !input.read(checksum)) return false;
    const auto kind = std::uint8_t(record[4]);
    // Set before the checksum is compared, so it counts only when next() returns true.
    isConsistent = kind == consistentDump || kind == olderConsistentDump;
    if (le32(checksum) == crc32Update(0, record) && take()) {
        input.noteSound();
        return true;
    }
    input.tellDamaged();
    return false;
}
