// Start and end of the recovery log, and its restart record. The start first completes or undoes an interrupted change
// of size.
#include "kernel/options.h"
#include "log/log_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/clock.h"

// ---- The restart record --------------------------------------------------------------------------------------------

static constexpr std::uint16_t restartVersion = 1;
// The fields end at byte 68; logWriteRestart fills the rest with zeros.
static constexpr std::size_t restartSize = 88;

int logReadRestart(LogRestart& record)
{
    std::byte bytes[restartSize];
    lvmReadRestartRecord(restartLog, bytes);
    // Checked before any field is taken over, so the caller's record stays unchanged on failure.
    // The offsets below must match those in logWriteRestart.
    if (!lvmIsRestartRecordKnown(bytes, restartVersion)) return -1;
    record.installId = le32(bytes + 4);
    record.formatCapacity = le32(bytes + 8);
    record.capacity = le32(bytes + 12);
    record.newCapacity = le32(bytes + 16);
    record.formatDate = le32(bytes + 20);
    record.resizeDate = le32(bytes + 24);
    record.truncBase = le64(bytes + 28);
    record.markerStart = le64(bytes + 36);
    record.movePhase = le32(bytes + 44);
    // Slots are signed but travel as unsigned 32 bits: -1 is stored as 0xFFFFFFFF and comes back
    // as -1.
    record.sourceSlot = static_cast<std::int32_t>(le32(bytes + 48));
    record.targetSlot = static_cast<std::int32_t>(le32(bytes + 52));
    record.consumed = le64(bytes + 56);
    record.consumedReset = le32(bytes + 64);
    return 0;
}

void logWriteRestart(const LogRestart& record)
{
    std::byte bytes[restartSize]{};
    putLe16(bytes, restartVersion);
    putLe16(bytes + 2, restartSize);
    putLe32(bytes + 4, record.installId);
    putLe32(bytes + 8, record.formatCapacity);
    putLe32(bytes + 12, record.capacity);
    putLe32(bytes + 16, record.newCapacity);
    putLe32(bytes + 20, record.formatDate);
    putLe32(bytes + 24, record.resizeDate);
    putLe64(bytes + 28, record.truncBase);
    putLe64(bytes + 36, record.markerStart);
    putLe32(bytes + 44, record.movePhase);
    putLe32(bytes + 48, static_cast<std::uint32_t>(record.sourceSlot));
    putLe32(bytes + 52, static_cast<std::uint32_t>(record.targetSlot));
    putLe64(bytes + 56, record.consumed);
    putLe32(bytes + 64, record.consumedReset);
    lvmWriteRestartRecord(restartLog, bytes);
}

// ---- Start ---------------------------------------------------------------------------------------------------------

static int settleResize()
{
    // The two capacities alone show what was interrupted: 16 going to 24 is an extension, 24 going
    // to 16 a reduction.
    const LogRestart& restart = LOGV->restart;
    if (restart.newCapacity > restart.capacity) return logRecoverExtend();
    if (restart.newCapacity < restart.capacity) return logRecoverReduce();
    return 0;
}

static int openLog(bool isToRead)
{
    LogRestart& restart = LOGV->restart;
    if (logReadRestart(restart) != 0) return -1;
    if (isToRead) { // an interrupted change of size is left as it is
        // Changed only in memory; this function does not write the record.
        restart.newCapacity = restart.capacity;
        restart.movePhase = 0;
    }
    LOGV->truncLsn = LOGV->keptFrom = restart.truncBase;
    // 0 means that no count has begun, so consumption is counted from the truncation point and
    // from now on.
    if (restart.consumedReset == 0) {
        restart.consumed = restart.truncBase;
        restart.consumedReset = static_cast<std::uint32_t>(clockSeconds());
    }
    outMsgf(LOG_MOUNT_INPROG);
    // The size is settled before the segment table is loaded, since undoing an extension can still
    // cut the volume.
    if ((!isToRead && settleResize() != 0) || logLoadSegTable() != 0) {
        outMsgf(LOG_SCAN_ERROR);
        return -1;
    }
    if (isToRead)
        logMountToRead();
    else if (logMount() != 0)
        return -1;
    // Started last, after the mount has set the head and the written and stable LSNs.
    return pkCreateThread("LogWriterThread", logWriterThread, &LOGV->writer);
}

static int init(std::uint32_t poolPages, LvmWriteMode writes, bool isToRead)
{
    try {
        LOGV = std::make_unique<LogGlobals>(poolPages, writes);
    } catch (const std::bad_alloc&) {
        // The message gets kilobytes: with pages of 4096 bytes, 1000 pages are 4000.
        outMsgf(LOG_POOL_NO_MEMORY, poolPages * (lvmPageSize / 1024));
        return -1;
    }
    LOGV->lastReportedFull = static_cast<int>(options.logWarnFullPercent);
    LOGV->delay = logDelayLevels();
    if (openLog(isToRead) == 0) return 0;
    // Without LOGV, a later logEnd returns at once.
    LOGV.reset();
    return -1;
}

int logInit(std::uint32_t poolPages, LvmWriteMode writes) { return init(poolPages, writes, false); }
int logInitToRead() { return init(0, LvmWriteMode::sequential, true); }

void logEndRecovery(LvmReadMode reads) { lvmSetReadMode(lvLog, reads); }

void logEnd()
{
    if (!LOGV) return;
    // Forces everything up to the head while the writer thread has not yet been told to end.
    logForce(logGetHeadLsn());
    {
        // The flag is set before the signal and under the same lock, so a writer that wakes finds
        // it. The lock ends before the join, since the writer could otherwise wait for the mutex
        // forever.
        const Locked lock(LOGV->mutex);
        LOGV->ending = true;
        LOGV->work.signal();
    }
    pkJoinThread(LOGV->writer);
    // Only after the join, as the writer works on LOGV until it ends.
    LOGV.reset();
}

std::uint32_t logGetInstallId()
{
    const Locked lock(LOGV->mutex);
    return LOGV->restart.installId;
}

LogLsn logKeptFrom()
{
    // The mutex keeps the value consistent with changes by other threads; the caller gets a copy
    // that can be outdated at once.
    const Locked lock(LOGV->mutex);
    return LOGV->keptFrom;
}

LogLsn logGetTruncLsn()
{
    const Locked lock(LOGV->mutex);
    return LOGV->truncLsn;
}
