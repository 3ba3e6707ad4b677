// The list of the newest series of backups in the recovery log.
//
// There are two kinds of records, whose first 24 bytes have these fields, by offset. For a series: 16 count of backups;
// then follow 33 LSNs, one for each backup; unused ones are zero. For one backup: 12 length of the device class, 20
// count of items; then follow the device class and the items: volumes or, with flag 2, the LSNs of further records.
#include "db/db_private.h"
#include "db/ic.h"

// Writes the volumes and device classes of up to 33 backups to the recovery log, reads them back,
// and formats such records as text. Writing goes bottom up: the volume records of a backup come
// first, then a record of their LSNs if one was not enough, and last the series record with one
// LSN for each backup. Reading follows the same LSNs top down, from the one that icLogBackups()
// returned. That function returns LSN 0 when it has not logged the series.
static constexpr std::size_t headSize = 24, seriesEntries = 33, volumeHead = 12, longestRecord = 6144;
static constexpr std::uint8_t listsRecords = 2;

namespace
{
struct LoggedVolume {
    unsigned stream;
    PageAddr firstPage, lastPage;
    std::string_view name;
};
struct VolumesRecord {
    std::string_view deviceClass{};
    std::vector<LogLsn> records{};
    std::vector<LoggedVolume> volumes{};
};
} // namespace

static std::vector<LogLsn> readLsns(std::span<const std::byte> from, std::size_t most)
{
    // A count from the log may exceed the data: with 20 bytes left and most = 33, two LSNs are
    // read and the last 4 bytes are ignored.
    std::vector<LogLsn> lsns;
    for (; lsns.size() < most && from.size() >= 8; from = from.subspan(8)) lsns.push_back(le64(from.data()));
    return lsns;
}

// The record must have at least headSize bytes, which is checked before the calls, and must
// outlive the result, whose texts are views into it. Wrong lengths shorten the result instead of
// giving an error: a class that does not fit leaves it empty, and a volume that does not fit ends
// the list.
static VolumesRecord readVolumes(std::span<const std::byte> record)
{
    VolumesRecord result;
    const std::size_t classLength = le32(&record[12]), items = le32(&record[20]);
    std::span<const std::byte> left = record.subspan(headSize);
    if (classLength > left.size()) return result;
    result.deviceClass = bytesAsText(left.first(classLength));
    left = left.subspan(classLength);
    if (std::uint8_t(record[1]) & listsRecords) {
        result.records = readLsns(left, items);
        return result;
    }
    while (result.volumes.size() < items && left.size() >= volumeHead) {
        const std::size_t size = volumeHead + le16(left.data());
        if (size > left.size()) break;
        result.volumes.push_back(
            {le16(&left[2]), le32(&left[4]), le32(&left[8]), bytesAsText(left.subspan(volumeHead, size - volumeHead))});
        left = left.subspan(size);
    }
    return result;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

static void append(std::vector<std::byte>& to, std::string_view text)
{
    const auto bytes = std::as_bytes(std::span(text));
    to.insert(to.end(), bytes.begin(), bytes.end());
}

static std::vector<std::byte> makeLsns(const std::vector<LogLsn>& lsns, std::size_t count)
{
    // The vector starts as zeros, so entries after the given LSNs count as unused. There must not
    // be more LSNs than count, or the loop would write past the end.
    std::vector<std::byte> items(8 * count);
    for (std::size_t i = 0; i < lsns.size(); i++) putLe64(&items[8 * i], lsns[i]);
    return items;
}

static LogLsn writeItems(const std::string& deviceClass, const std::vector<std::byte>& items, std::size_t count,
                         std::uint8_t flags = 0)
{
    std::vector<std::byte> record(headSize);
    record[0] = std::byte{recIcVolume};
    record[1] = std::byte{flags};
    putLe32(&record[4], 1);
    // For a list of LSNs this length leaves out the device class, though that is appended all the
    // same: a class of 10 bytes and 3 LSNs store 24 here, in a record of 24 + 10 + 24 = 58 bytes.
    putLe32(&record[8], static_cast<std::uint32_t>(items.size() + (flags ? 0 : deviceClass.size())));
    putLe32(&record[12], static_cast<std::uint32_t>(deviceClass.size()));
    putLe32(&record[16], 1);
    putLe32(&record[20], static_cast<std::uint32_t>(count));
    append(record, deviceClass);
    record.insert(record.end(), items.begin(), items.end());
    return logWriteRecord(logDb, record);
}

static void addVolume(std::vector<std::byte>& items, const std::string& name)
{
    std::byte head[volumeHead];
    putLe16(head, static_cast<std::uint16_t>(name.size()));
    putLe16(head + 2, 1);
    putLe32(head + 4, 0);
    putLe32(head + 8, DBV->capacity - 1);
    items.insert(items.end(), std::begin(head), std::end(head));
    append(items, name);
}

// Logs the volumes of a backup, and returns the LSN to find them by; 0: there are too many volumes.
static LogLsn writeBackup(const IcLoggedBackup& backup)
{
    // With a class of 20 bytes the room is 6144 - 24 - 20 = 6100 bytes. Names of 49 bytes take 61
    // each, so 100 volumes fit; 250 volumes give records of 100, 100 and 50, and a fourth with
    // their three LSNs.
    const std::size_t room = longestRecord - headSize - backup.deviceClass.size();
    std::vector<LogLsn> records;
    std::vector<std::byte> items;
    std::size_t count = 0;
    for (const std::string& name : backup.volumes) {
        if (items.size() + volumeHead + name.size() > room) {
            // exchange() hands over the count of the full record and starts the next one at zero,
            // in step with items.clear().
            records.push_back(writeItems(backup.deviceClass, items, std::exchange(count, 0)));
            items.clear();
        }
        addVolume(items, name);
        count++;
    }
    records.push_back(writeItems(backup.deviceClass, items, count));
    if (records.size() == 1) return records[0];
    if (records.size() * 8 > room) return 0;
    return writeItems(backup.deviceClass, makeLsns(records, records.size()), records.size(), listsRecords);
}

LogLsn icLogBackups(DbTxnDesc& txn, const std::vector<IcLoggedBackup>& backups)
{
    // Space is asked for before anything is written: the bytes of all volumes, and one longest
    // record on top for heads, classes and LSNs.
    std::size_t size = longestRecord;
    for (const IcLoggedBackup& backup : backups)
        for (const std::string& name : backup.volumes) size += volumeHead + name.size();
    if (backups.size() > seriesEntries || !dbLogRoom(txn, size)) return 0;
    std::vector<LogLsn> lsns;
    for (const IcLoggedBackup& backup : backups) {
        lsns.push_back(writeBackup(backup));
        if (lsns.back() == 0) return 0;
    }
    // The series record comes last because it needs the LSNs of the others. It has 33 entries
    // whatever the count, so 24 + 33 * 8 = 288 bytes; with 2 backups, 31 entries are zero.
    std::vector<std::byte> record(headSize);
    record[0] = std::byte{recIcSeries};
    putLe32(&record[4], 1);
    putLe32(&record[16], static_cast<std::uint32_t>(backups.size()));
    const std::vector<std::byte> entries = makeLsns(lsns, seriesEntries);
    record.insert(record.end(), entries.begin(), entries.end());
    return logWriteRecord(logDb, record);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

static bool read(LogLsn lsn, DbRecordType type, LogRecord& record)
{
    // The order matters: an LSN before the truncation point is not read at all, and the size is
    // checked before the body is used. Later code relies on this size when it reads the fields up
    // to offset 23.
    return lsn >= logGetTruncLsn() && logReadRecord(lsn, record) == 0 && record.owner == logDb &&
           record.body.size() >= headSize && DbRecordType(record.body[0]) == type;
}

static bool readBackup(LogLsn lsn, IcLoggedBackup& backup)
{
    LogRecord record;
    if (!read(lsn, recIcVolume, record)) return false;
    const VolumesRecord own = readVolumes(record.body);
    // Further records add their volumes to the same backup and set the class again; writeBackup()
    // gives them all the same one. After a failure the backup may hold only some of its volumes.
    backup.deviceClass = own.deviceClass;
    for (const LoggedVolume& volume : own.volumes) backup.volumes.emplace_back(volume.name);
    return std::all_of(own.records.begin(), own.records.end(),
                       [&backup](LogLsn further) { return readBackup(further, backup); });
}

bool icReadLoggedBackups(LogLsn list, std::vector<IcLoggedBackup>& backups)
{
    LogRecord series;
    if (list == 0 || !read(list, recIcSeries, series)) return false;
    const std::span<const std::byte> body = series.body;
    // The count keeps the unused zero entries from being taken for backups.
    const std::vector<LogLsn> lsns = readLsns(body.subspan(headSize), le32(&body[16]));
    return std::all_of(lsns.begin(), lsns.end(),
                       [&backups](LogLsn lsn) { return readBackup(lsn, backups.emplace_back()); });
}

// ---- Texts ---------------------------------------------------------------------------------------------------------

static std::string formatLsns(const std::vector<LogLsn>& lsns)
{
    std::string text;
    for (std::size_t i = 0; i < lsns.size(); i++)
        if (lsns[i] != 0) text += ", Lsn[" + std::to_string(i) + "]=" + logLsnToString(lsns[i]);
    return text;
}

static std::string formatSeries(std::span<const std::byte> record)
{
    const auto number = [&](std::size_t at) { return std::to_string(le32(&record[at])); };
    return ", SeriesId=" + number(8) + "." + number(12) + ", IcCount=" + number(16) + ", VolCount=" + number(20) +
           formatLsns(readLsns(record.subspan(headSize), seriesEntries));
}

static std::string formatVolumes(std::span<const std::byte> record)
{
    const auto number = [&](std::size_t at) { return std::to_string(le32(&record[at])); };
    const VolumesRecord own = readVolumes(record);
    std::string text = ", Length=" + number(8) + ", ClassLength=" + number(12) +
                       ", ClassName=" + std::string(own.deviceClass) + ", StreamCount=" + number(16) +
                       ", ItemCount=" + number(20) + formatLsns(own.records);
    unsigned stream = 0, position = 0;
    for (const LoggedVolume& volume : own.volumes) {
        // Positions count from 1 within a run of volumes of one stream: streams 1, 1, 2 give
        // [1,1], [1,2] and [2,1].
        position = volume.stream == stream ? position + 1 : 1;
        stream = volume.stream;
        text += ", Volume[" + std::to_string(stream) + "," + std::to_string(position) +
                "]=" + std::string(volume.name) + " (" + std::to_string(volume.firstPage) + "," +
                std::to_string(volume.lastPage) + ")";
    }
    return text;
}

std::string icFormatIcLogRecord(const DbLogRecord& record)
{
    // Both formatters read the fixed fields unchecked, so a shorter record gives an empty text, as
    // do records of other types.
    if (record.all.size() < headSize) return {};
    if (record.type == recIcSeries) return formatSeries(record.all);
    return record.type == recIcVolume ? formatVolumes(record.all) : std::string();
}
