// The records of database backups. A record's header has 276 bytes, by offset (and size): 0 mark (4), 4 version (2), 7
// type (1), 8 length of the data (4), 12 number in the stream (4), 16 number of pages or items (4), 20 addresses of 64
// pages or lengths of 128 items. The data follows, and, except in version 1, a CRC-32 of header and data.
#include "db/icstream.h"

#include <algorithm>

#include "kernel/crc.h"
#include "kernel/product.h"

// Turns backup data into numbered records with checksums, and back. The writer gathers items until
// their kind changes or the record is full, while pages go out at once; so flush() is needed after
// the last item. The reader checks a header before it uses the length, then reads or skips the
// data, compares the checksum, and only then hands out addresses or items. Items are views into
// the reader's buffer and last until it is filled again or exchanged. Both sides count the
// records, so a missing or repeated one is noticed.
static constexpr std::uint32_t volumeMark = 0x49434944, recordMark = 0x44424943;
static constexpr std::uint32_t volumeVersion = 3, contentVersion = 2;
static constexpr std::uint16_t recordVersion = 2;
static constexpr std::size_t arrayAt = 20;

// ---- Headers -------------------------------------------------------------------------------------------------------

std::vector<std::byte> icPutVolumeHeader(const IcBackupId& id)
{
    std::vector<std::byte> header(28);
    const std::uint32_t fields[] = {
        volumeMark, volumeVersion, id.date, id.series, id.number, 1, static_cast<std::uint32_t>(id.type)};
    // Seven fields of 4 bytes fill the 28 bytes. The constant 1 at offset 20 is not looked at when
    // the header is read.
    for (std::size_t i = 0; i < std::size(fields); i++) putLe32(&header[4 * i], fields[i]);
    return header;
}

bool icGetVolumeHeader(std::span<const std::byte> header, IcBackupId& id)
{
    if (header.size() != 28 || le32(header.data()) != volumeMark || le32(&header[4]) != volumeVersion) return false;
    id = {le32(&header[8]), le32(&header[12]), le32(&header[16]), IcBackupType(le32(&header[24]))};
    return true;
}

std::array<std::byte, 88> icPutContent(const IcContent& content)
{
    std::array<std::byte, 88> item{};
    const auto put = [&item](std::size_t at, auto value) { putLe32(&item[at], static_cast<std::uint32_t>(value)); };
    put(0, content.id.date);
    put(4, contentVersion);
    put(8, content.id.series);
    put(12, content.id.number);
    put(16, content.id.type);
    put(20, content.logMode);
    put(24, content.logEpoch);
    put(28, content.logPages);
    putLe64(&item[32], content.redoLsn);
    // The same LSN is stored at 32 and 40, and icGetContent() takes the first. Bytes that nothing
    // is put into stay zero.
    putLe64(&item[40], content.redoLsn);
    put(48, content.databasePages);
    put(52, content.copiedPages);
    put(60, content.databasePages - 1);
    put(64, content.databaseVersion);
    const int version[] = {product.version, product.release, product.level, product.sublevel};
    for (std::size_t i = 0; i < std::size(version); i++) item[68 + i] = static_cast<std::byte>(version[i]);
    put(72, content.installId);
    return item;
}

bool icGetContent(std::span<const std::byte> item, IcContent& content)
{
    // With a wrong size or version the content stays as it was.
    if (item.size() != 88 || le32(&item[4]) != contentVersion) return false;
    content.id = {le32(item.data()), le32(&item[8]), le32(&item[12]), IcBackupType(le32(&item[16]))};
    content.logMode = LogMode(le32(&item[20]));
    content.logEpoch = le32(&item[24]);
    content.logPages = le32(&item[28]);
    content.redoLsn = le64(&item[32]);
    content.databasePages = le32(&item[48]);
    content.copiedPages = le32(&item[52]);
    content.databaseVersion = le32(&item[64]);
    content.installId = le32(&item[72]);
    return true;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

bool IcRecordWriter::put(IcRecordType kind, std::size_t count, std::span<const std::byte> bytes)
{
    // Sets fields before offset 20 only. The callers have already filled the array behind them,
    // which the checksum covers too.
    putLe32(head.data(), recordMark);
    putLe16(&head[4], recordVersion);
    head[7] = static_cast<std::byte>(kind);
    putLe32(&head[8], static_cast<std::uint32_t>(bytes.size()));
    putLe32(&head[12], ++sequence);
    putLe32(&head[16], static_cast<std::uint32_t>(count));
    std::byte checksum[4];
    putLe32(checksum, crc32Update(crc32Update(0, head), bytes));
    return output.write(head) && output.write(bytes) && output.write(checksum);
}

bool IcRecordWriter::putPages(std::span<const PageAddr> addresses, std::span<const std::byte> pages)
{
    // Gathered items go out first, so that the records keep the order of the calls.
    if (!flush()) return false;
    std::fill(head.begin() + arrayAt, head.end(), std::byte{0xFF}); // FF: no page
    for (std::size_t i = 0; i < addresses.size(); i++) putLe32(&head[arrayAt + 4 * i], addresses[i]);
    return put(IcRecordType::pages, addresses.size(), pages);
}

bool IcRecordWriter::putItem(IcRecordType kind, LogLsn lsn, std::span<const std::byte> item)
{
    // Each item takes 8 bytes for its LSN besides its own: three items of 100 bytes take 324. The
    // stored length has 16 bits and leaves out the LSN.
    const bool fits = lengths.size() < icMostItems && data.size() + 8 + item.size() <= icLargestData;
    if ((type != kind || !fits) && !flush()) return false;
    type = kind;
    lengths.push_back(static_cast<std::uint16_t>(item.size()));
    data.resize(data.size() + 8);
    putLe64(&data[data.size() - 8], lsn);
    data.insert(data.end(), item.begin(), item.end());
    return true;
}

bool IcRecordWriter::flush()
{
    if (lengths.empty()) return true;
    // Clears what the previous record left in the array, such as the FF bytes from putPages().
    std::fill(head.begin() + arrayAt, head.end(), std::byte{});
    for (std::size_t i = 0; i < lengths.size(); i++) putLe16(&head[arrayAt + 2 * i], lengths[i]);
    const bool isWritten = put(type, lengths.size(), data);
    // The items are dropped even if writing failed; a further flush() would not repeat them.
    lengths.clear();
    data.clear();
    return isWritten;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

bool IcInput::look(std::size_t size, const Use& use)
{
    std::vector<std::byte> copy(size);
    if (!read(copy)) return false;
    // The copy ends with this call, so the callback must not keep the span.
    use(copy);
    return true;
}

IcRecordReader::IcRecordReader(IcInput& input) : input(input), data(HERE, icLargestData) {}

bool IcRecordReader::isSound() const
{
    const std::uint16_t version = le16(&head[4]);
    const std::uint32_t length = le32(&head[8]), count = le32(&head[16]);
    const auto kind = IcRecordType(head[7]);
    // This comes before any data is read, because the length must fit into the buffer of
    // icLargestData bytes. The number must be one more than that of the last accepted record.
    if (le32(head.data()) != recordMark || version < 1 || version > recordVersion || le32(&head[12]) != sequence + 1 ||
        kind < IcRecordType::header || kind > IcRecordType::trailer || length == 0 || length > icLargestData)
        return false;
    if (kind == IcRecordType::pages) return count >= 1 && count <= lvmMaxBatch && length == count * lvmPageSize;
    std::size_t sum = 0;
    // The header has room for 128 lengths, so a larger count must not lead past its end; it is
    // rejected below. Lengths of 40 and 60 require 48 + 68 = 116 bytes of data.
    for (std::size_t i = 0; i < std::min<std::size_t>(count, icMostItems); i++) sum += 8 + le16(&head[arrayAt + 2 * i]);
    return count >= 1 && count <= icMostItems && length == sum;
}

void IcRecordReader::take()
{
    type = IcRecordType(head[7]);
    pages.clear();
    items.clear();
    const std::byte* at = data.data();
    for (std::size_t i = 0; i < le32(&head[16]); i++) {
        if (type == IcRecordType::pages) {
            // Addresses come from the header, so they are known even if the page data was skipped.
            pages.push_back(le32(&head[arrayAt + 4 * i]));
            continue;
        }
        const std::size_t length = le16(&head[arrayAt + 2 * i]);
        items.push_back({le64(at), {at + 8, length}});
        at += 8 + length;
    }
}

bool IcRecordReader::readData(std::size_t size, bool isWanted, std::uint32_t& checksum)
{
    checksum = crc32Update(0, head);
    const auto add = [&checksum](std::span<const std::byte> part) { checksum = crc32Update(checksum, part); };
    // Skipped data still goes into the checksum, but the buffer keeps its old content.
    if (!isWanted) return input.look(size, add);
    const std::span<std::byte> bytes = data.bytes().first(size);
    if (!input.read(bytes)) return false;
    add(bytes);
    return true;
}

bool IcRecordReader::next(bool wantsPages)
{
    // A failed read returns without tellDamaged(), which is called here for records that were read
    // but are wrong.
    if (!input.read(head)) return false;
    if (isSound()) {
        // Only page data can be skipped; take() needs the data of items.
        const bool isWanted = wantsPages || IcRecordType(head[7]) != IcRecordType::pages;
        std::uint32_t checksum = 0;
        std::byte stored[4];
        if (!readData(le32(&head[8]), isWanted, checksum)) return false;
        const bool hasChecksum = le16(&head[4]) > 1;
        if (hasChecksum && !input.read(stored)) return false;
        // Version 1 has no checksum, so stored is not set then and must not be compared.
        if (!hasChecksum || le32(stored) == checksum) {
            sequence++;
            take();
            input.noteSound();
            return true;
        }
    }
    input.tellDamaged();
    return false;
}
