// Transaction numbers, and the transaction manager's restart and log records. Before a number is used, a restart record
// that covers it is on the volumes.
#include "db/tm_private.h"
#include "kernel/bytes.h"
#include "log/log.h"
#include "log/lvm.h"

static constexpr std::size_t recordSize = 48;
// One write covers this many numbers. Those not used before a restart are skipped.
static constexpr std::uint64_t numbersAhead = 1024;

static void writeRecord(std::uint64_t highestNumber)
{
    // Bytes that are not set stay zero. tmReadRestartRecord expects the same places: the version
    // at 0, the upper half of the number at 8 and the lower half at 12.
    std::array<std::byte, recordSize> record{};
    putLe16(&record[0], 1);
    putLe16(&record[2], recordSize);
    putLe32(&record[8], static_cast<std::uint32_t>(highestNumber >> 32));
    putLe32(&record[12], static_cast<std::uint32_t>(highestNumber));
    lvmWriteRestartRecord(restartTm, record);
}

void tmFormat() { writeRecord(0); }

int tmReadRestartRecord()
{
    std::array<std::byte, recordSize> record;
    lvmReadRestartRecord(restartTm, record);
    if (!lvmIsRestartRecordKnown(record, 1)) return -1;
    const Locked lock(tmMutex);
    // How many covered numbers were used is unknown, so all count as used. With 2048 in the
    // record, the next number is 2049, after a record with 3072 is written.
    TMV->lastNumber = TMV->coveredNumber = std::uint64_t{le32(&record[8])} << 32 | le32(&record[12]);
    return 0;
}

static void coverMore() REQUIRES(tmMutex)
{
    // Keeps other threads from writing too while the mutex is released. The covered number rises
    // after the write, so no number is used before its record.
    TMV->restartLatched = true;
    const std::uint64_t next = TMV->coveredNumber + numbersAhead;
    {
        const Unlocked unlocked(tmMutex);
        writeRecord(next);
    }
    TMV->coveredNumber = next;
    TMV->restartLatched = false;
    TMV->restartNotLatched.broadcast();
}

Tsn tmNextTsn()
{
    // Writing starts when fewer than 512 numbers are left, so other threads can use those
    // meanwhile.
    if (TMV->coveredNumber - TMV->lastNumber < numbersAhead / 2 && !TMV->restartLatched) coverMore();
    // Tested again after each wait, as other threads may have used up the new numbers.
    while (TMV->lastNumber == TMV->coveredNumber) {
        if (TMV->restartLatched)
            TMV->restartNotLatched.wait(tmMutex);
        else
            coverMore();
    }
    return {0, ++TMV->lastNumber};
}

// Describes a log record of the transaction manager, which only older logs have.
std::string tmFormatLogRecord(const LogRecord& record)
{
    static constexpr std::size_t size = 108;
    static constexpr const char* types[] = {"??", "Prepare", "Commit", "End"};
    // The fixed offsets below rely on this size.
    if (record.body.size() != size) return "Unknown";
    const std::byte* const at = record.body.data();
    const Tsn tsn{le32(at), std::uint64_t{le32(at + 4)} << 32 | le32(at + 8)};
    const auto type = static_cast<unsigned>(at[16]);
    std::string text = "Tsn=" + tmFormatTsn(tsn) + ", type=" + types[type < std::size(types) ? type : 0] +
                       ", superior=" + std::to_string(le32(at + 12)) + ", numSubs=" + std::to_string(le16(at + 18));
    for (int part = 0; part < tmPartCount; part++) {
        const std::byte* const entry = at + 20 + 8 * part;
        if (le32(entry)) text += std::string(", ") + tmParticipantName(part) + "=" + std::to_string(le32(entry + 4));
    }
    return text;
}
