// Displays from the volumes when the server cannot start: the newest pages of its activity log, and the checkpoints of
// the recovery log. Only the volume manager runs.
#include <array>
#include <map>

#include "db/db_private.h"
#include "db/dbshow.h"
#include "db/tbcol.h"
#include "db/tbnode.h"
#include "log/log_private.h" // for LogPage: a log that has not been started can only be read page by page
#include "output/format.h"
#include "output/stream.h"

using Visit = std::function<void(std::uint32_t address, std::byte* page)>;

// Visits all pages that can be read, even damaged ones.
static void forEachPage(OutStreamDesc* out, LvId volume, const Visit& visit)
{
    const std::uint32_t pages = lvmGetAllocatedPages(volume);
    for (std::uint32_t address = 0; address < pages; address++) {
        std::vector<LvmImage> images = lvmReadImages(volume, address);
        const auto good = std::find_if(images.begin(), images.end(), [](const LvmImage& it) { return it.isGood; });
        if (images.empty())
            outPrintf(out, "Error reading %s page %u.~", lvmLVName(volume), address);
        else
            visit(address, good == images.end() ? images.front().bytes : good->bytes);
    }
}

// ---- The activity log ----------------------------------------------------------------------------------------------

namespace
{
struct FoundLeaf {
    std::uint32_t address;
    alignas(8) std::array<std::byte, lvmPageSize> bytes;
};
using NewestLeaves = std::multimap<LogLsn, FoundLeaf>;
} // namespace

static bool isOfActivityLog(std::byte* page)
{
    return dbObjName(page) == "Activity.Log" && !TbNode(page).fault() && TbNode(page).isLeaf();
}

static void showEntry(OutStreamDesc* out, const TbNode& leaf, int index)
{
    enum { date = 0, message = 3, originator = 4, session = 5, columnCount = 19 };
    std::vector<std::byte> row = leaf.fullKey(index);
    const TbBytes data = leaf.record(index).data;
    row.insert(row.end(), data.begin(), data.end());
    std::array<TbColValue, columnCount> columns;
    std::array<char, lvmPageSize> texts;
    outPrintf(out, "++++ Record %d:  ", index);
    if (tbDecodeCols(row, columns, texts) < 0) {
        outPrintf(out, "The record is damaged.~");
        return;
    }
    outPrintf(out, "%s ", columns[date].isNull() ? "No date" : dateTimeStr(columns[date].date()).c_str());
    const auto showNumber = [&](const char* name, const TbColValue& value) {
        if (!value.isNull()) outPrintf(out, "(%s=%llu) ", name, static_cast<unsigned long long>(value.number()));
    };
    showNumber("ORIGINATOR", columns[originator]);
    showNumber("SESSIONID", columns[session]);
    const std::string text(columns[message].text());
    outPrintf(out, "%s~", columns[message].isNull() ? "No message" : text.c_str());
}

void dbShowActivityLogPages(OutStreamDesc* out, std::size_t count)
{
    NewestLeaves newest;
    forEachPage(out, lvDb, [&](std::uint32_t address, std::byte* page) {
        if (!isOfActivityLog(page)) return;
        FoundLeaf leaf{address, {}};
        std::copy_n(page, lvmPageSize, leaf.bytes.begin());
        newest.emplace(dbPageLsn(page), leaf);
        if (newest.size() > count) newest.erase(newest.begin());
    });
    for (auto& [lsn, leaf] : newest) {
        outPrintf(out, "~~++ Displaying actlog page %u with lsn %s.~", leaf.address, logLsnToString(lsn).c_str());
        const TbNode node(leaf.bytes.data());
        for (int i = 0; i < node.numRecs(); i++) showEntry(out, node, i);
    }
}

// ---- Checkpoints ---------------------------------------------------------------------------------------------------

static const char* checkpointRecordName(std::uint8_t type)
{
    static constexpr const char* names[] = {"BEGIN CKPT", "END CKPT", "TXN TBL ENTRY", "LSN MAP"};
    return type >= recBeginCkpt && type <= recLsnMap ? names[type - recBeginCkpt] : nullptr;
}

static void showCheckpointRecords(OutStreamDesc* out, std::uint32_t address, const LogPage& page)
{
    if (page.firstRec() == logNoRecord) return;
    for (std::size_t offset = logPageHeader + page.firstRec(); page.roomFrom(offset) > LogRecordHeader::size;) {
        std::byte bytes[LogRecordHeader::size], type;
        LogRecordHeader header{};
        const std::size_t body = page.copyOut(offset, bytes);
        if (!header.load(bytes)) return;
        if (header.owner == logDb && page.roomFrom(body) > 0) {
            (void)page.copyOut(body, {&type, 1});
            if (const char* const name = checkpointRecordName(std::uint8_t(type)))
                outPrintf(out, "Page %u at offset %zu contains %s type checkpoint record, Lsn=%s.~", address, offset,
                          name, logLsnToString(header.lsn).c_str());
        }
        offset = page.skip(body, header.length);
    }
}

void dbShowCheckpointRecords(OutStreamDesc* out)
{
    forEachPage(out, lvLog,
                [&](std::uint32_t address, std::byte* page) { showCheckpointRecords(out, address, LogPage(page)); });
}
