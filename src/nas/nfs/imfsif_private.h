// Shared by the tree of folders (imfsif.cpp) and the contents of files (imfsdata.cpp).
#pragma once

#include "db/tm.h"
#include "inventory/im.h"
#include "nas/nfs/imfsif.h"

struct KvsStored { // a backup or an archive
    StoredObject object{};
    Date inserted{};
    std::string info{};            // as its client sent it
    std::uint64_t storedBytes = 0; // with the description that stands before the data
};
[[nodiscard]] bool kvsReadStored(TmTxnDesc* txn, std::uint64_t id, KvsStored& stored);

// Reads the attributes that a client has stored with an object. Two forms are known, from UNIX and Windows clients,
// which store files as streams of blocks.
class KvsAttributes
{
public:
    enum Form : std::uint8_t { none = 0, unixForm = 12, windowsForm = 22 }; // fixed: sent
    explicit KvsAttributes(std::string_view info) : info(info) {}
    Form form() const;
    bool isLink() const { return form() != none && number16(16) == 593; }
    std::uint64_t size() const { return number64(8); }
    std::uint32_t number32(std::size_t place) const; // in the part that depends on the platform
    std::uint64_t time(std::size_t place) const;     // in units of 100 nanoseconds, since 1601

private:
    std::uint64_t number64(std::size_t offset) const;
    std::uint16_t number16(std::size_t offset) const;
    const std::string_view info;
};
std::uint64_t kvsSizeOf(const KvsStored& stored); // of the file
void kvsCloseFiles();
