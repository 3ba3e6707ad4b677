// The bytes of a page and of a record's header. Each sector ends with a marker, and records continue behind it.
#include <algorithm>
#include <cstring>

#include "log/log_private.h"

// Lays record data out in a page around the markers that end its sectors, and tells whether a page
// read back is whole. Copying goes through walk, which hops over markers, and roomFrom counts by
// the same geometry. The page LSN says where the page's data ends; stampMarkers copies it to every
// sector, so it has to follow the last change of that LSN. markersFit and recordsFit test a page,
// and salvage cuts a partly written one back.
static constexpr std::size_t sectorSize = 512, markerSize = 8, sectors = lvmPageSize / sectorSize;
static constexpr std::size_t roomEnd = lvmTrailerAt - markerSize;
static constexpr std::uint8_t markersFlag = 4;

static constexpr std::size_t markerBehind(std::size_t offset) // the first marker at or behind the offset
{
    // Adding markerSize - 1 sends an offset inside a marker on to the next one: 504 gives 504, but
    // 505 gives 1016. The cap puts the last marker right before the trailer.
    return std::min((offset + markerSize - 1) / sectorSize * sectorSize + sectorSize - markerSize, roomEnd);
}

static constexpr std::size_t markerOf(std::size_t sector) { return markerBehind(sector * sectorSize); }

// ---- Records' headers ----------------------------------------------------------------------------------------------

void LogRecordHeader::store(std::byte* to) const
{
    putLe32(to, logRecordMagic);
    putLe16(to + 4, length);
    to[6] = std::byte{owner};
    to[7] = std::byte{};
    putLe64(to + 8, lsn);
}

bool LogRecordHeader::load(const std::byte* from)
{
    length = le16(from + 4);
    owner = static_cast<LogOwner>(from[6]);
    lsn = le64(from + 8);
    return le32(from) == logRecordMagic;
}

// ---- Bytes of a page -----------------------------------------------------------------------------------------------

void LogPage::begin(LogLsn base, std::uint8_t status, std::uint16_t mount)
{
    std::memset(bytes, 0, lvmPageSize);
    beginHeader(base, status, mount);
}

void LogPage::beginHeader(LogLsn base, std::uint8_t status, std::uint16_t mount)
{
    // An empty page's data ends behind its header, so its LSN starts there.
    setPageLsn(base + logPageHeader);
    setFirstRec(logNoRecord);
    setLastRec(logNoRecord);
    setStatus(status);
    bytes[13] = std::byte{markersFlag};
    putLe16(bytes + 14, mount);
}

// Walks `size` bytes from an offset on, at most to the page's end. Calls `stretch` for each piece between markers.
template <typename Stretch> static std::size_t walk(std::size_t offset, std::size_t size, Stretch stretch)
{
    // From offset 500, ten bytes go as four to 500 and six to 512, around the marker at 504, and
    // 518 is returned. At roomEnd the walk stops even with bytes left over and does not report how
    // many, so callers check the room themselves.
    for (std::size_t done = 0; done < size && offset < roomEnd;) {
        const std::size_t marker = markerBehind(offset);
        if (marker == offset) {
            offset += markerSize;
            continue;
        }
        const std::size_t taken = std::min(size - done, marker - offset);
        stretch(offset, done, taken);
        offset += taken;
        done += taken;
    }
    return offset;
}

std::size_t LogPage::copyIn(std::size_t offset, std::span<const std::byte> data)
{
    return walk(offset, data.size(), [&](std::size_t at, std::size_t done, std::size_t size) {
        std::memcpy(bytes + at, data.data() + done, size);
    });
}

std::size_t LogPage::copyOut(std::size_t offset, std::span<std::byte> data) const
{
    return walk(offset, data.size(), [&](std::size_t at, std::size_t done, std::size_t size) {
        std::memcpy(data.data() + done, bytes + at, size);
    });
}

std::size_t LogPage::skip(std::size_t offset, std::size_t size)
{
    return walk(offset, size, [](std::size_t, std::size_t, std::size_t) {});
}

std::size_t LogPage::roomFrom(std::size_t offset)
{
    if (offset >= roomEnd) return 0;
    // The marker at roomEnd is left out of the count. Offsets 504 and 512 have the same room, as
    // the marker between them holds no data.
    const std::size_t markersAhead = sectors - 1 - (offset + markerSize - 1) / sectorSize;
    return roomEnd - offset - markersAhead * markerSize;
}

std::size_t LogPage::usedBetween(std::size_t offset, std::size_t end) { return roomFrom(offset) - roomFrom(end); }

// ---- Is the page valid? --------------------------------------------------------------------------------------------

void LogPage::stampMarkers()
{
    // A sector that a torn write left out keeps an older LSN here, which markersFit notices.
    for (std::size_t sector = 0; sector < sectors; sector++) std::memcpy(bytes + markerOf(sector), bytes, markerSize);
}

bool LogPage::markersFit() const
{
    bool fit = hasMarkers();
    for (std::size_t sector = 0; sector < sectors; sector++) fit &= le64(bytes + markerOf(sector)) == pageLsn();
    return fit;
}

namespace
{
struct Records {
    std::uint16_t last = logNoRecord;
    bool runsOn = false; // the last record continues in the next page
    bool areSound = true;
};
} // namespace

// The records that begin before an offset.
static Records recordsOf(const LogPage& page, std::size_t end)
{
    Records records;
    const LogLsn base = logPageLsn(page.pageLsn());
    std::size_t offset = page.firstRec() + logPageHeader;
    if (page.firstRec() == logNoRecord || offset >= end) return records;
    while (records.areSound && !records.runsOn && offset < end) {
        std::byte bytes[LogRecordHeader::size];
        LogRecordHeader header{};
        const std::size_t body = page.copyOut(offset, bytes);
        // A record left over from another position can have the right magic number, but its LSN
        // gives it away.
        records.areSound = header.load(bytes) && header.lsn == base + offset;
        records.last = static_cast<std::uint16_t>(offset - logPageHeader);
        records.runsOn = header.length > page.roomFrom(body);
        offset = page.skip(body, header.length);
    }
    // The last record has to stop exactly at the end. One that runs on stops at roomEnd, so it is
    // sound only in a full page.
    records.areSound &= offset == end;
    return records;
}

bool LogPage::recordsFit() const
{
    const Records records = recordsOf(*this, pageLsn() - logPageLsn(pageLsn()));
    const bool runsOn = (status() & logContinues) != 0;
    // When no record begins in the page, nothing shows whether the page's record continues.
    return records.areSound && records.last == lastRec() && (records.last == logNoRecord || records.runsOn == runsOn);
}

bool LogPage::salvage(LogLsn base)
{
    LogLsn end = ~LogLsn{0};
    for (std::size_t sector = 0; sector < sectors; sector++) {
        const LogLsn marker = le64(bytes + markerOf(sector));
        if (logPageLsn(marker) != base) return false; // the sector was never written for this page
        // With markers of base + 900 and base + 600, one sector lacks what came after 600, so the
        // page is cut there.
        end = std::min(end, marker);
    }
    const std::size_t endOffset = end - base;
    if (!hasMarkers() || endOffset <= logPageHeader || endOffset > roomEnd) return false;
    // recordsOf takes its base from the page LSN and stampMarkers copies it, so it is set before
    // both.
    setPageLsn(end);
    const Records records = recordsOf(*this, endOffset);
    if (!records.areSound) return false;

    if (records.last == logNoRecord) setFirstRec(logNoRecord);
    setLastRec(records.last);
    // A page with room left has no record that goes on in the next page. With the end at roomEnd
    // the flag stays as it was.
    if (endOffset < roomEnd) bytes[12] &= ~std::byte{logContinues};
    // This wipes the markers behind the end too, so they are stamped afterwards.
    std::memset(bytes + endOffset, 0, lvmTrailerAt - endOffset);
    stampMarkers();
    return true;
}
