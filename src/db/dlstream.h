// The format of a database dump: a header, records with the rows of a leaf or the bits of a bit vector's page, a
// summary, and a trailer. See docs/volumes.md.
#pragma once

#include <string>
#include <vector>

#include "db/icstream.h"
#include "db/tbnode.h"
#include "kernel/date.h"

struct DlDumpId {           // stored on each of a dump's volumes
    std::uint32_t date = 0; // seconds since 1970
    std::uint32_t install = 0;
    LogMode logMode = LogMode::normal;
    friend bool operator==(const DlDumpId&, const DlDumpId&) = default;
};
std::vector<std::byte> dlPutVolumeHeader(const DlDumpId& id);
[[nodiscard]] bool dlGetVolumeHeader(std::span<const std::byte> header, DlDumpId& id);

enum class DlRecordType : std::uint8_t { header = 1, trailer = 2, rows = 3, bits = 4, summary = 5 }; // fixed: stored

struct DlCounts {
    std::uint64_t rows = 0, bitPages = 0;
    friend bool operator==(const DlCounts&, const DlCounts&) = default;
};

class DlWriter
{
public:
    // isConsistent: the dump is complete and has no uncommitted changes.
    DlWriter(IcOutput& output, bool isConsistent) : output(output), isConsistent(isConsistent) {}

    // The put routines return false when the output has failed. The pages that they write must be valid.
    [[nodiscard]] bool putHeader();
    [[nodiscard]] bool putRows(const TbNode& leaf);
    [[nodiscard]] bool putBits(const std::byte* page);
    [[nodiscard]] bool putEnd();
    void noteMissing() { isConsistent = false; }

    DlCounts counts;
    std::uint64_t bytes = 0;

private:
    void begin(DlRecordType type, std::size_t size);
    bool write();
    bool putDate(DlRecordType type);

    IcOutput& output;
    bool isConsistent;
    std::uint32_t sequence = 0;
    std::vector<std::byte> record;
};

class DlReader
{
public:
    DlReader(IcInput& input, const char* command) : input(input), command(command) {}
    [[nodiscard]] bool next(); // false after a message

    DlRecordType type = DlRecordType::header;
    bool isConsistent = false;
    Date date;       // date in the header and the trailer
    DlCounts counts; // numbers in the summary
    std::string name;
    struct Rows { // rows of a table; valid until the next record is read
        std::uint8_t columns, keyColumns, partitionColumns;
        TbBytes partitionKey;
        std::vector<TbRecord> records;
    } rows{};
    struct Bits {
        std::uint32_t capacity, first, count;
        TbBytes map;
    } bits{};

private:
    [[nodiscard]] bool readHeader();
    [[nodiscard]] bool take();
    [[nodiscard]] bool takeRows();
    [[nodiscard]] bool takeBits();

    IcInput& input;
    const char* const command;
    std::uint32_t sequence = 0;
    std::vector<std::byte> record;
};
