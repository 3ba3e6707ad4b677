// The buffer pool: database pages in memory, latched by whoever reads or changes them. Every access to a page goes
// through here. Changed pages are written in the background, after the log records that tell their changes.
//
//     bufPage page = bufLatchPage(address, BufMode::exclusive);
//     ... change page.data(), log the change ...
//     page.changed(lsn);
//
// The latch is given back by release() or at the end of the scope. A thread latches a page only once at a time, and
// several pages in an order that all others keep too.
#pragma once

#include <cstdint>
#include <exception>
#include <span>
#include <utility>

#include "db/page.h"

class outStreamDesc;
struct bufDesc;

enum class BufMode {
    shared,
    exclusive,
    fresh,     // exclusive; nothing is read: the page is empty whatever it held
    temporary, // exclusive, of a temporary table: neither logged nor recovered
    temporaryFresh,
};

class bufPage
{
public:
    bufPage() = default;
    bufPage(bufPage&& other) noexcept
        : desc(std::exchange(other.desc, nullptr)), bytes(std::exchange(other.bytes, nullptr)),
          isExclusive(other.isExclusive)
    {
    }
    bufPage& operator=(bufPage&& other) noexcept
    {
        if (this != &other) {
            release();
            desc = std::exchange(other.desc, nullptr);
            bytes = std::exchange(other.bytes, nullptr);
            isExclusive = other.isExclusive;
        }
        return *this;
    }
    ~bufPage() { release(); }

    explicit operator bool() const { return desc != nullptr; }
    std::byte* data() const { return bytes; }
    PageAddr address() const;
    logLsn lsn() const { return dbPageLsn(bytes); }

    // The page holds the change that this log record tells; only under an exclusive latch.
    void changed(logLsn lsn);
    void changedTemporary(); // the same for a page that is not logged
    void release();

private:
    friend class bufSeen;
    friend bufPage bufLatchPage(PageAddr page, BufMode mode);
    friend bufPage bufTryLatchPage(PageAddr page);
    bufPage(bufDesc* desc, std::byte* bytes, bool isExclusive) : desc(desc), bytes(bytes), isExclusive(isExclusive) {}

    bufDesc* desc = nullptr;
    std::byte* bytes = nullptr;
    bool isExclusive = false;
};

// For whoever keeps a copy of a page: whether it still is what the page holds.
class bufSeen
{
public:
    bufSeen() = default;
    explicit bufSeen(const bufPage& page); // the copy is made under the same latch
    bool isCurrent() const;                // without a latch. False also when the page has left the pool

private:
    const bufDesc* desc = nullptr;
    std::uint64_t version = 0;
};

void bufCountRequests(std::uint64_t rows); // read from copies: the pool finds its size by how often it is asked

// No volume has a good copy of a page, which has been told. Whoever changes several pages latches all of them before
// the first change; so this ends one request, and leaves nothing half done. Outside of the engine it is a result code.
struct DbPageLost : std::exception {
    explicit DbPageLost(PageAddr page) : page(page) {}
    const char* what() const noexcept override { return "a page of the database has no good copy"; }
    const PageAddr page;
};

// Can wait for the latch, for a frame and for the disk. Throws DbPageLost, but not for a fresh page.
[[nodiscard]] bufPage bufLatchPage(PageAddr page, BufMode mode);
// To share it; null when it has no good copy: for displays and repairs.
[[nodiscard]] bufPage bufTryLatchPage(PageAddr page);

void bufPrefetch(std::span<const PageAddr> pages); // will be needed soon; does not wait
void bufDiscardPages(PageAddr first,
                     std::uint32_t count); // of a dropped temporary table or a cut database: not written

// ---- Checkpoints ---------------------------------------------------------------------------------------------------

// Appends a DirtyPage record for each page that is being changed or not written yet, and makes the writer write all
// that were changed before the previous checkpoint.
void bufCheckpoint();
logLsn bufMinRecLsn(); // the oldest record that a restart would need for a page; the log's head: none
void bufFullFlush();   // every change logged before the call is on the volumes when it returns

// ---- Start, size, figures ------------------------------------------------------------------------------------------

[[nodiscard]] int bufInit(std::uint32_t frames); // 0, or -1 after a message: not enough memory
void bufEnd();                                   // writes everything, ends the threads. The process can start it again.

// 0; 3: not enough memory, the old size stays; 97: not all of it could be given back yet.
[[nodiscard]] int bufChangeEmptyList(std::uint32_t sizeKB);
void bufAdjustBufPoolSize(); // makes the pool larger when too many pages had to be read

struct BufStats {
    std::uint32_t frames;
    std::uint64_t requests, reads, waits;
    double hitPercent, waitPercent;
};
BufStats bufGetStats();
void bufResetStats();
void bufShowStats(outStreamDesc* out);
void bufShowGlobals(outStreamDesc* out);
void bufShowDirtyPages(outStreamDesc* out);
void bufShowCleanPages(outStreamDesc* out);
