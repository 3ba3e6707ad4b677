// The buffer pool: database pages in memory. A thread holds the latch of a page while it uses the page.
//
//     BufPage page = bufLatchPage(address, BufMode::exclusive);
//     ... change page.data(), log the change ...
//     page.changed(lsn);
//
// A thread must not latch a page twice, and latches several pages in an order that all threads keep.
#pragma once

#include <cstdint>
#include <exception>
#include <span>
#include <utility>

#include "db/page.h"
#include "platform/rwlatch.h"

class OutStreamDesc;
struct BufDesc;

enum class BufMode {
    shared,
    exclusive,
    fresh,     // exclusive; the page is not read but begins empty
    temporary, // exclusive, for a temporary table
    temporaryFresh,
};

class BufPage
{
public:
    BufPage() = default;
    BufPage(BufPage&& other) noexcept
        : desc(std::exchange(other.desc, nullptr)), bytes(std::exchange(other.bytes, nullptr)),
          isExclusive(other.isExclusive)
    {
    }
    BufPage& operator=(BufPage&& other) noexcept
    {
        if (this != &other) {
            release();
            desc = std::exchange(other.desc, nullptr);
            bytes = std::exchange(other.bytes, nullptr);
            isExclusive = other.isExclusive;
        }
        return *this;
    }
    ~BufPage() { release(); }

    explicit operator bool() const { return desc != nullptr; }
    std::byte* data() const { return bytes; }
    PageAddr address() const;
    LogLsn lsn() const { return dbPageLsn(bytes); }

    // Notes that the page was changed as the log record at this LSN says. Needs an exclusive latch.
    void changed(LogLsn lsn);
    void changedTemporary();
    void release();

private:
    friend class BufSeen;
    friend BufPage bufLatchPage(PageAddr page, BufMode mode);
    friend BufPage bufTryLatchPage(PageAddr page);
    BufPage(BufDesc* desc, std::byte* bytes, bool isExclusive) : desc(desc), bytes(bytes), isExclusive(isExclusive)
    {
        latchesHeld++;
    }

    BufDesc* desc = nullptr;
    std::byte* bytes = nullptr;
    bool isExclusive = false;
};

// Tells a thread that keeps a copy of a page whether the page is still the same.
class BufSeen
{
public:
    BufSeen() = default;
    explicit BufSeen(const BufPage& page); // create it while the page is latched for the copy
    bool isCurrent() const;                // needs no latch

private:
    const BufDesc* desc = nullptr;
    std::uint64_t version = 0;
};

void bufCountRequests(std::uint64_t rows); // each row that was read from a copy of a page counts as a request

// Thrown when no volume has a good copy of a page.
struct DbPageLost : std::exception {
    explicit DbPageLost(PageAddr page) : page(page) {}
    const char* what() const noexcept override { return "a page of the database has no good copy"; }
    const PageAddr page;
};

// Latches a page, and reads it if it is not in the pool. Can wait. Throws DbPageLost.
[[nodiscard]] BufPage bufLatchPage(PageAddr page, BufMode mode);
// For displays and checks: latches the page shared; null when it has no good copy.
[[nodiscard]] BufPage bufTryLatchPage(PageAddr page);

void bufPrefetch(std::span<const PageAddr> pages); // starts to read pages that will be needed soon; does not wait
void bufDiscardPages(PageAddr first, std::uint32_t count);

// ---- Checkpoints ---------------------------------------------------------------------------------------------------

// Logs a DirtyPage record for each page that is being changed or not written yet. Has the writer write the pages that
// were changed before the previous checkpoint.
void bufCheckpoint();
LogLsn bufMinRecLsn(); // the oldest log record that a restart would need for any page, or the log's head
void bufFullFlush();   // every change logged before the call is on the volumes when it returns

// ---- Start, size, figures ------------------------------------------------------------------------------------------

// The pool gets no more frames than a checkpoint can list in a quarter of the recovery log, 40 bytes for each.
inline constexpr std::uint32_t bufBytesInLog = 40;
[[nodiscard]] int bufInit(std::uint32_t frames); // 0, or -1 after a message
void bufEnd();                                   // writes all logged changes and ends the pool

// Changes the pool's size. Returns 0; 3: not enough memory, no change; 97: frames still in use are freed later.
[[nodiscard]] int bufChangeEmptyList(std::uint32_t sizeKB);
void bufAdjustBufPoolSize(); // enlarges the pool if too many pages had to be read

struct BufStats {
    std::uint32_t frames;
    std::uint64_t requests, reads, waits;
    double hitPercent, waitPercent;
};
BufStats bufGetStats();
void bufResetStats();
void bufShowStats(OutStreamDesc* out);
void bufShowGlobals(OutStreamDesc* out);
void bufShowDirtyPages(OutStreamDesc* out);
void bufShowCleanPages(OutStreamDesc* out);
