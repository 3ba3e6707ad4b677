// The format of a database backup: a header, database pages, then records of the recovery log, and a trailer. See
// docs/volumes.md.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "db/ic.h"
#include "db/page.h"
#include "kernel/pkmem.h"

struct IcBackupId {         // stored on each of a backup's volumes
    std::uint32_t date = 0; // seconds since 1970
    std::uint32_t series = 0, number = 0;
    IcBackupType type = IcBackupType::full;
    friend bool operator==(const IcBackupId&, const IcBackupId&) = default;
};
std::vector<std::byte> icPutVolumeHeader(const IcBackupId& id);
[[nodiscard]] bool icGetVolumeHeader(std::span<const std::byte> header, IcBackupId& id);

class IcOutput // the destination of a backup or a dump
{
public:
    virtual ~IcOutput() = default;
    [[nodiscard]] virtual bool write(std::span<const std::byte> data) = 0;
};
class IcInput // the source of a backup or a dump
{
public:
    virtual ~IcInput() = default;
    [[nodiscard]] virtual bool read(std::span<std::byte> data) = 0; // fills the whole buffer; false after a message
    // Reads data and passes it on in pieces.
    using Use = std::function<void(std::span<const std::byte>)>;
    [[nodiscard]] virtual bool look(std::size_t size, const Use& use);
    virtual void noteSound() {}   // all data so far was valid
    virtual void tellDamaged() {} // the data since the last noteSound() is invalid
};

enum class IcRecordType : std::uint8_t { // fixed: stored
    header = 1,
    pages = 2,
    pagesEnd = 3,
    redo = 4,
    redoEnd = 5,
    undo = 6,
    trailer = 7
};
inline constexpr std::size_t icRecordHeader = 276, icLargestData = 262'144, icMostItems = 128;

struct IcContent { // the content of the stream's first record
    IcBackupId id;
    LogMode logMode = LogMode::normal;
    std::uint32_t logEpoch = 0, logPages = 0;
    LogLsn redoLsn = 0;
    std::uint32_t databasePages = 0, copiedPages = 0;
    std::uint32_t databaseVersion = 0, installId = 0;
};
std::array<std::byte, 88> icPutContent(const IcContent& content);
[[nodiscard]] bool icGetContent(std::span<const std::byte> item, IcContent& content);

class IcRecordWriter
{
public:
    explicit IcRecordWriter(IcOutput& output) : output(output) { data.reserve(icLargestData); }
    // The put routines and flush() return false when the output has failed.
    [[nodiscard]] bool putPages(std::span<const PageAddr> addresses, std::span<const std::byte> pages);
    // Adds an item. Successive items of the same type share a record.
    [[nodiscard]] bool putItem(IcRecordType type, LogLsn lsn, std::span<const std::byte> item);
    [[nodiscard]] bool flush();

private:
    bool put(IcRecordType type, std::size_t count, std::span<const std::byte> bytes);

    IcOutput& output;
    std::array<std::byte, icRecordHeader> head{};
    std::uint32_t sequence = 0;
    IcRecordType type = IcRecordType::header;
    std::vector<std::uint16_t> lengths;
    std::vector<std::byte> data;
};

class IcRecordReader
{
public:
    explicit IcRecordReader(IcInput& input);
    // False after a message. Without `wantsPages`, pages are checked but not kept.
    [[nodiscard]] bool next(bool wantsPages = true);

    IcRecordType type = IcRecordType::header;
    std::vector<PageAddr> pages; // for a record of pages
    std::byte* page(std::size_t i) const { return data.data() + i * lvmPageSize; }
    // Lets a caller keep the pages: it takes their buffer and gives another one of icLargestData bytes.
    void exchangeBuffer(CheckedBuffer& other) { std::swap(data, other); }
    struct Item {
        LogLsn lsn;
        std::span<const std::byte> bytes;
    };
    std::vector<Item> items; // for all other records

private:
    bool isSound() const;
    bool readData(std::size_t size, bool isWanted, std::uint32_t& checksum);
    void take();

    IcInput& input;
    CheckedBuffer data;
    std::array<std::byte, icRecordHeader> head{};
    std::uint32_t sequence = 0;
};
