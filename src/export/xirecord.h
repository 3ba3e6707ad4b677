// Records form export streams, on volumes and between servers. Their fields are declared once, for writing and reading:
//
//     struct XiDomain { std::string name{}, description{}; std::uint16_t backupDays = 0, archiveDays = 0; };
//     const XiLayout<XiDomain> domains{XiType::domain, 16,
//         {{4, &XiDomain::name}, {8, &XiDomain::description},
//          {12, &XiDomain::backupDays}, {14, &XiDomain::archiveDays}}};
//
//     const std::vector<std::byte> record = domains.put(domain);
//     if (!domains.get(record, version, domain)) ... // damaged
//
// A record has a fixed part, followed by an area for texts. The fixed part begins with the record's length in two
// bytes, its type and xiMagic. It also has the offset and length of each text.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "kernel/date.h"

enum class XiType : std::uint8_t { // fixed: stored and sent
    header = 16,
    trailer = 19,
    node = 32,
    admin = 33,
    systemAuthority = 34,
    policyAuthority = 35,
    storageAuthority = 36,
    operatorAuthority = 37,
    analystAuthority = 38,
    domain = 39,
    policySet = 40,
    schedule = 41,
    association = 48,
    oldManagementClass = 49, // without space management
    copyGroup = 50,
    managementClass = 51,
    adminSchedule = 52,
    optionSet = 53,
    clientOption = 54,
    accessAuthority = 55,
    ownerAuthority = 56,
    filespace = 64,
    accessRule = 65,
    archive = 66,
    backup = 67,
    data = 68, // of an object, behind its record
    spaceManaged = 70,
    // Only between servers.
    beginTxn = 144,
    endTxn = 145,
    endTxnAnswer = 146,
    suspend = 147,
    cancel = 148,
    filespaceAnswer = 149
};

inline constexpr std::size_t xiRecordHeader = 4, xiLongestRecord = 32768;
inline constexpr std::byte xiMagic{0xE7};
inline constexpr int xiVersion = 17, xiOldestVersion = 2; // of streams

class XiRecordBuilder
{
public:
    XiRecordBuilder(XiType type, std::size_t fixedSize);

    void put(std::size_t offset, std::uint8_t value) { bytes[offset] = std::byte{value}; }
    void put(std::size_t offset, std::uint16_t value);
    void put(std::size_t offset, std::uint32_t value);
    void put(std::size_t offset, std::uint64_t value);
    void put(std::size_t offset, const Date& value);             // 7 bytes
    void put(std::size_t offset, std::string_view text);         // in EBCDIC or Unicode
    void putBytes(std::size_t offset, std::string_view content); // without conversion

    std::vector<std::byte> finish(); // empty: the record is too long

private:
    std::vector<std::byte> bytes;
    const std::size_t fixedSize;
};

class XiRecordFields
{
public:
    XiRecordFields(std::span<const std::byte> record, std::size_t fixedSize) : record(record), fixedSize(fixedSize) {}

    void get(std::size_t offset, std::uint8_t& value);
    void get(std::size_t offset, std::uint16_t& value);
    void get(std::size_t offset, std::uint32_t& value);
    void get(std::size_t offset, std::uint64_t& value);
    void get(std::size_t offset, Date& value);
    void get(std::size_t offset, std::string& text);
    void getBytes(std::size_t offset, std::string& content);
    bool isSound = true; // false: a field lies outside of the record

private:
    const std::byte* at(std::size_t offset, std::size_t size);
    const std::span<const std::byte> record;
    const std::size_t fixedSize;
};

template <typename Row> struct XiField {
    std::uint16_t offset;
    std::variant<std::string Row::*, std::uint8_t Row::*, std::uint16_t Row::*, std::uint32_t Row::*,
                 std::uint64_t Row::*, Date Row::*>
        member;
    bool isBytes = false; // copied without conversion
};

struct XiOlder { // in streams below version `below` the fixed part is `less` bytes shorter
    int below;
    std::uint16_t less;
};

template <typename Row> class XiLayout
{
public:
    XiLayout(XiType type, std::uint16_t fixedSize, std::initializer_list<XiField<Row>> fields,
             std::initializer_list<XiOlder> older = {})
        : type(type), fixedSize(fixedSize), fields(fields), older(older)
    {
    }

    std::vector<std::byte> put(const Row& row, int version = xiVersion) const // empty: too long
    {
        const std::size_t size = fixedSizeOf(version);
        XiRecordBuilder record(type, size);
        for (const XiField<Row>& field : fields)
            if (field.offset < size)
                std::visit([&](auto member) { putField(record, field, row.*member); }, field.member);
        return record.finish();
    }
    [[nodiscard]] bool get(std::span<const std::byte> record, int version, Row& row) const
    {
        const std::size_t size = fixedSizeOf(version);
        XiRecordFields from(record, size);
        for (const XiField<Row>& field : fields)
            if (field.offset < size) std::visit([&](auto member) { getField(from, field, row.*member); }, field.member);
        return from.isSound;
    }
    std::size_t fixedSizeOf(int version) const
    {
        std::size_t size = fixedSize;
        for (const XiOlder& one : older)
            if (version < one.below) size -= one.less;
        return size;
    }
    const XiType type;

private:
    template <typename T> static void putField(XiRecordBuilder& record, const XiField<Row>& field, const T& value)
    {
        if constexpr (std::is_same_v<T, std::string>)
            if (field.isBytes) return record.putBytes(field.offset, value);
        record.put(field.offset, value);
    }
    template <typename T> static void getField(XiRecordFields& record, const XiField<Row>& field, T& value)
    {
        if constexpr (std::is_same_v<T, std::string>)
            if (field.isBytes) return record.getBytes(field.offset, value);
        record.get(field.offset, value);
    }

    const std::uint16_t fixedSize;
    const std::vector<XiField<Row>> fields;
    const std::vector<XiOlder> older;
};

// ---- Secrets -------------------------------------------------------------------------------------------------------

enum class XiCipher : std::uint8_t { none = 0, des = 1, aes = 2 }; // fixed: stored

// Enciphers a password or another secret for a record, and deciphers it. `owner`: the name of the node, administrator
// or schedule. False: failed, without a message.
[[nodiscard]] bool xiProtect(std::string_view owner, XiCipher cipher, std::string_view secret, std::string& content);
[[nodiscard]] bool xiRecover(std::string_view owner, XiCipher cipher, std::string_view content, std::size_t size,
                             std::string& secret); // has `size` bytes; the caller wipes it
