// The recovery log's pages, segments and shared state.
//
// The newest pages are a ring in memory. Appending threads take room at the head one after the other, and fill it at
// the same time. One thread at a time writes a batch of pages: it copies them out of the ring and writes the copies.
#pragma once

#include <array>
#include <functional>
#include <vector>

#include "kernel/bytes.h"
#include "kernel/latch.h"
#include "kernel/pkmem.h"
#include "kernel/pkthread.h"
#include "log/log.h"
#include "output/statistics.h"
#include "platform/memory.h"

// ---- Pages (logpage.cpp), without shared state ---------------------------------------------------------------------
//
// A page begins with 16 bytes: the LSN just past its last byte in use, the offsets of its first and its last record,
// flags with its place in its batch, and the number of the mount that wrote it. Each sector ends with a marker of 8
// bytes that repeats that LSN; in the last sector, the volume manager's trailer follows. A record's header is never
// split between two pages.
inline constexpr std::size_t logPageHeader = 16;
inline constexpr std::size_t logPageRoom = 4008; // bytes of records in a page
inline constexpr std::uint16_t logNoRecord = 0xFFFF;
inline constexpr std::uint32_t logSegmentPages = 256; // 1 MB
inline constexpr std::uint32_t logRecordMagic = 0x4C484452;

enum LogPageStatus : std::uint8_t { logContinues = 0x40, logAfterMount = 0x80 };
static_assert(lvmMaxBatch == 64); // fixed: the 6 bits below these tell a place in a batch

constexpr LogLsn logPageLsn(LogLsn lsn) { return lsn & ~LogLsn{0xFFF}; }
constexpr LogLsn logSegBaseLsn(LogLsn lsn) { return lsn & ~LogLsn{0xFFFFF}; }
constexpr std::uint64_t logPageNumber(LogLsn lsn) { return lsn >> 12; }
constexpr std::uint64_t logPagesBetween(LogLsn later, LogLsn earlier) { return (later >> 12) - (earlier >> 12); }

class LogPage
{
public:
    explicit LogPage(std::byte* bytes) : bytes(bytes) {}
    LogLsn pageLsn() const { return le64(bytes); }
    void setPageLsn(LogLsn lsn) { putLe64(bytes, lsn); }
    std::uint16_t firstRec() const { return le16(bytes + 8); } // both offsets are counted from the end of the header
    void setFirstRec(std::uint16_t offset) { putLe16(bytes + 8, offset); }
    std::uint16_t lastRec() const { return le16(bytes + 10); }
    void setLastRec(std::uint16_t offset) { putLe16(bytes + 10, offset); }
    std::uint8_t status() const { return std::uint8_t(bytes[12]) & (logContinues | logAfterMount); }
    void setStatus(std::uint8_t status) { bytes[12] = std::byte{status}; }
    // The number of the first page in this page's batch. All earlier pages were on the volume when the batch was
    // written. For a page of an older version, the lowest possible number.
    std::uint64_t batchBegin() const { return logPageNumber(pageLsn()) - (std::uint8_t(bytes[12]) - 1U) % lvmMaxBatch; }
    void setPlaceInBatch(std::size_t before) { bytes[12] |= static_cast<std::byte>((before + 1) % lvmMaxBatch); }
    bool hasMarkers() const { return (std::uint8_t(bytes[13]) & 4) != 0; }
    std::uint16_t mount() const { return le16(bytes + 14); }

    void begin(LogLsn base, std::uint8_t status, std::uint16_t mount);
    void beginHeader(LogLsn base, std::uint8_t status, std::uint16_t mount);
    // Copy data into or out of the page from an offset on, around the markers, and return the offset behind the data.
    std::size_t copyIn(std::size_t offset, std::span<const std::byte> data);
    std::size_t copyOut(std::size_t offset, std::span<std::byte> data) const;
    static std::size_t skip(std::size_t offset, std::size_t size);
    static std::size_t roomFrom(std::size_t offset); // bytes for records from the offset to the page's end
    static std::size_t usedBetween(std::size_t offset, std::size_t end);
    void stampMarkers(); // with the value of pageLsn()
    bool markersFit() const;
    // Cuts a half-written page at its lowest marker, up to which old and new content agree. False: nothing is valid.
    bool salvage(LogLsn base);
    bool recordsFit() const; // the records that begin in the page agree with its header

    std::byte* const bytes;
};

struct LogRecordHeader {
    std::uint16_t length;
    LogOwner owner;
    LogLsn lsn;
    static constexpr std::size_t size = 16;
    void store(std::byte* to) const;
    [[nodiscard]] bool load(const std::byte* from); // false: no valid header
};

// ---- Shared state --------------------------------------------------------------------------------------------------

enum class LogSlotState : std::uint32_t { empty = 0, inUse = 1, reserved = 2 };
struct LogSlot { // a place for a segment on the volume
    LogLsn base = 0;
    LogSlotState state = LogSlotState::empty;
};

struct LogRestart {
    std::uint32_t installId = 0, formatCapacity = 0, capacity = 0, newCapacity = 0, formatDate = 0, resizeDate = 0;
    LogLsn truncBase = 0, markerStart = ~LogLsn{0};
    std::uint32_t movePhase = 0;
    std::int32_t sourceSlot = -1, targetSlot = -1;
    LogLsn consumed = 0;
    std::uint32_t consumedReset = 0;
};
[[nodiscard]] int logReadRestart(LogRestart& record); // -1 after a diagnostic
void logWriteRestart(const LogRestart& record);       // no mutex of the log may be held

struct LogFigures {
    std::uint64_t forces = 0, forceWaits = 0, pushes = 0, pushWaits = 0, randomReads = 0, randomRequests = 0;
    std::uint64_t checkpointBytes = 0;
    LogLsn countedFrom = 0, lastForce = 0; // the head at the last reset, and at the last force
    Statistics appendTime, pushTime, forceTime, bytesBetweenForces, batchSize, batchTime, scanSize, scanTime, readTime;
};

class CAPABILITY("latch") LogHeadLatch // a spin lock
{
public:
    void acquire() ACQUIRE() NO_THREAD_SAFETY_ANALYSIS
    {
        if (held.exchange(true, std::memory_order_acquire)) await();
    }
    void release() RELEASE() NO_THREAD_SAFETY_ANALYSIS { held.store(false, std::memory_order_release); }

private:
    void await();
    std::atomic<bool> held{false};
};

// The place of the next record. A record that does not fit into the head page also needs the mutex: while the mutex is
// held, the head stays in its page.
struct alignas(64) LogHead {
    LogHeadLatch latch;
    std::atomic<LogLsn> lsn{0};
    std::uint16_t firstRec = logNoRecord, lastRec = logNoRecord; // of the head page, whose header is written later
};

// A place that tells of a log record while a thread copies it into the ring. The thread notes the record's LSN here
// before it moves the log's head past the record. So whoever has read the head finds each earlier record that is not
// copied yet, and can wait for it.
struct alignas(64) LogCopier {
    static constexpr LogLsn idle = ~LogLsn{0};
    std::atomic<LogLsn> lsn{idle};
};

// Lets threads wait for the end of a batch without the mutex.
struct LogBatchEnd {
    std::atomic<std::uint32_t> written{0}; // number of ended batches; two of these objects serve the batches in turn
    bool isAwaited = false;
};

struct LogGlobals : LogFigures {
    LogGlobals(std::uint32_t ringPages, LvmWriteMode writes);

    LogHead head;
    std::array<LogCopier, 64> copiers;

    PkMutex mutex{"&LOGV->mutex", LockRank::log};
    const std::uint32_t ringPages;
    const MemPiece ring, batch; // batch: copies of the pages that are being written
    static std::byte* pageOf(const MemPiece& pages, std::uint64_t index)
    {
        return reinterpret_cast<std::byte*>(&pages[index * lvmPageSize]);
    }
    std::byte* ringPage(std::uint64_t pageNumber) const { return pageOf(ring, pageNumber % ringPages); }
    std::byte* batchPage(std::size_t index) const { return pageOf(batch, index); }

    // The members below are guarded by the mutex.
    std::uint16_t mount = 0;
    LogLsn writtenLsn = 0;            // every byte before it is on the volume
    std::atomic<LogLsn> stableLsn{0}; // records that begin below it are on the volume; always a record's beginning
    std::atomic<bool> writing{false}; // a batch is being written, or is left to the writer thread
    std::uint64_t batches = 0;        // number of batches, with the one that is being written
    LogLsn batchStableLsn = 0;        // stableLsn after the batch that is being written
    bool isLeftToWriter = false;      // the last batch has ended, and the writer thread will write the next one
    std::array<LogBatchEnd, 2> ends;
    bool ending = false;

    // Segments. Reads and writes of their pages share this latch while the mutex is released. It is held exclusively
    // when a segment moves or is freed.
    Latch segmentLatch;
    std::vector<LogSlot> slots;
    std::uint32_t emptySlots = 0;
    std::uint32_t remainingSlots = ~0u; // slots from here on are being given up
    std::uint64_t newestSegment = 0;
    std::array<int, 64> foundSlots{}; // the last slots that were found, by segment number modulo 64
    Latch restartLatch;               // held until a changed restart record is on the volumes
    LogRestart restart;
    LogLsn truncLsn = 0, keptFrom = 0;
    std::vector<LogLsn> scans;              // positions of the open scans
    std::array<PagePointer, 512> pagesRead; // the last pages read, by number modulo 512; only pages that never change
    std::vector<std::uint64_t> groupsUnderway; // groups of pages that are being read
    PkCondition groupRead;
    struct ReadBack {
        std::uint64_t reached = 0, next = 0; // the reader's group of pages, and the oldest group read ahead
        std::vector<ThreadIndex> threads;
        bool ends = false;
        PkCondition wanted;
    };
    std::unique_ptr<ReadBack> readBack;
    bool resizing = false;
    std::uint64_t pagesReserved = 0, pagesInUse = 0, maxPagesUsed = 0;

    // The writer thread writes full pages before a force needs them.
    PkCondition work;
    ThreadIndex writer = -1;

    // The delay of transactions while the log is nearly full.
    struct Delay {
        int off = 100, low = 100, medium = 100, high = 100, baseMs = 0, currentMs = 0;
        std::uint32_t lastMessage = 0;
        bool isTold = false;
    } delay;
    int lastReportedFull = 0;
};
extern std::unique_ptr<LogGlobals> LOGV;
extern LogUsers logUsers;

int logWriterThread();
void logSettleRing();   // under the mutex: completes the ring's pages, which can be read until the mutex is released
void logResetFigures(); // under the mutex

// ---- Segments (logseg.cpp). Under the mutex. -----------------------------------------------------------------------
int logFindSegment(LogLsn lsn);   // the segment's slot; -1: none
int logAssignSegment(LogLsn lsn); // gives the segment an empty slot; when there is none the server ends
std::uint32_t logVolumePage(int slot, LogLsn lsn);
[[nodiscard]] int logLoadSegTable();
void logCountPages();          // call it after a change of the head page, the reservation or the truncation
std::uint32_t logEmptySlots(); // slots that remain empty when all pages in memory are written
LogLsn logEndOnVolume();       // the volume has everything before this LSN
// Whether one of these slots holds a segment. For the start, before the segment table is loaded.
bool logHoldsSegment(std::uint32_t firstSlot, std::uint32_t endSlot);
// Changes the restart record and writes it, one change at a time. Releases the mutex meanwhile.
void logChangeRestart(const std::function<void(LogRestart&)>& change);
std::vector<PagePointer> logNewPages(std::size_t count);

// ---- Space (logspace.cpp). Under the mutex. ------------------------------------------------------------------------
// Whether this number of pages can be written behind the head, even if the log loses `fewerSegments` segments.
bool logHasRoom(std::uint64_t pages, std::uint32_t fewerSegments = 0);
LogGlobals::Delay logDelayLevels();

// ---- Reading (logread.cpp) -----------------------------------------------------------------------------------------
bool logCopyPage(LogLsn lsn, std::byte* copy); // copies a page between truncLsn and the head; false: unreadable

// ---- Mounting (logmount.cpp) ---------------------------------------------------------------------------------------
[[nodiscard]] int logMount(); // finds the head behind the last valid page
void logMountToRead();        // sets the head behind all possible pages

// ---- Formatting (logformat.cpp) ------------------------------------------------------------------------------------
[[nodiscard]] int logFormatPages(std::uint32_t firstPage, std::uint32_t count);

// ---- Changes of size -----------------------------------------------------------------------------------------------
inline constexpr std::uint32_t logPartitionSegments = lvmPartitionPages / logSegmentPages;
// Begins a change of size, under the mutex. After logSizeOk no other change can begin until this one is complete, or is
// given up by logEndResize().
LogSizeRc logBeginResize();
void logEndResize();
[[nodiscard]] int logCutVolume(std::uint32_t segments); // makes the volume this small; for the start of the log
[[nodiscard]] int logRecoverExtend(); // at the start, after an interrupted extension; before logLoadSegTable
[[nodiscard]] int logRecoverReduce();
