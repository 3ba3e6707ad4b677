// The common parts of all database pages: the header, the kinds of pages, the pages at fixed addresses. Stored numbers
// are little-endian; bytes 4088 to 4095 belong to the volume manager.
#pragma once

#include <cstring>
#include <string_view>

#include "kernel/bytes.h"
#include "log/log.h"

using PageAddr = std::uint32_t;
inline constexpr PageAddr dbNullPage = 0xFFFFFFFF;

inline constexpr PageAddr dbSmpPages = 1024;   // pages of a group: a space map page and the pages that it maps
inline constexpr PageAddr dbIchpPage = 1;      // the header page of database backups
inline constexpr PageAddr dbDirectoryRoot = 2; // the root page of the table "$Object_Directory$"
inline constexpr std::size_t dbMaxObjectName = 29;

enum DbObjectType : std::uint8_t { objFree = 0, objSpaceMap = 1, objTable = 2, objBitVector = 3 }; // fixed: stored
enum DbPageType : std::uint8_t {                                                                   // fixed: stored
    pageFree = 0,
    pageSpaceMap = 1,
    pageIchp = 2,
    pageLeaf = 8,
    pageInner = 9,
    pageRoot = 10,
    pageBitVector = 16
};

// The logged part of a page: all but its LSN and the volume manager's trailer.
inline constexpr std::size_t dbLoggedFrom = 8, dbLoggedTo = 4088, dbLoggedSize = dbLoggedTo - dbLoggedFrom;

inline LogLsn dbPageLsn(const std::byte* page) { return le64(page); }
inline std::uint8_t dbObjType(const std::byte* page) { return std::uint8_t(page[8]); }
inline std::uint8_t dbPageType(const std::byte* page) { return std::uint8_t(page[9]); }
inline std::string_view dbObjName(const std::byte* page)
{
    const char* name = reinterpret_cast<const char*>(page) + 10;
    return {name, strnlen(name, dbMaxObjectName)};
}
inline void dbSetPageHeader(std::byte* page, DbObjectType object, DbPageType type, std::string_view name)
{
    page[8] = std::byte{object};
    page[9] = std::byte{type};
    std::memset(page + 10, 0, 30);
    std::memcpy(page + 10, name.data(), name.size() < dbMaxObjectName ? name.size() : dbMaxObjectName);
}
