// The inventory as a tree of folders that can only be read: two roots, for backups and for archives, then the nodes,
// their filespaces, and in these the stored objects.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class BfSession;
class OutStreamDesc;

inline constexpr std::uint64_t kvsBackupRoot = 0x8000000000000000, kvsArchiveRoot = 0x4000000000000000; // fixed: sent

enum class KvsType : std::uint8_t { directory = 1, file = 2, link = 3 };

struct KvsObject {
    std::uint64_t id = 0;
    KvsType type = KvsType::directory;
    std::uint32_t node = 0; // the node that the object belongs to; 0: the object is a root
    std::uint32_t mode = 0555, uid = 0, gid = 0, links = 1;
    std::uint64_t size = 0;
    std::int64_t accessed = 0, modified = 0, changed = 0; // seconds since 1970
    std::string target{};                                 // of a link; empty: kvs_readLink finds it
};
std::uint32_t imfsifEncodeIno32(std::uint64_t id); // the number in 32 bits, as NFS clients get it

// Finds a folder or file by its number. False: there is none, or it cannot be read.
[[nodiscard]] bool kvs_lookupObject(std::uint64_t id, KvsObject& object);
[[nodiscard]] bool lookupInParent(std::uint64_t parent, std::string_view name, std::uint64_t& child);

struct KvsEntry {
    std::uint64_t id = 0;
    std::string name{};
    std::uint64_t cookie = 0; // rises from entry to entry; a client that gives it gets the entries behind this one
};
using KvsEntries = std::shared_ptr<const std::vector<KvsEntry>>;
// Lists a folder. A client that reads the list in pieces gives the cookie of the last entry that it has. Null: the
// folder cannot be read.
[[nodiscard]] KvsEntries kvs_openDirScan(std::uint64_t directory, std::uint64_t cookie);

[[nodiscard]] bool kvs_getFileContents(BfSession& storage, std::uint64_t id, std::uint64_t offset,
                                       std::span<std::byte> buffer, std::size_t& got, bool& isEnd);
[[nodiscard]] bool kvs_readLink(BfSession& storage, std::uint64_t id, std::string& target);

void imfsifShowStatistics(OutStreamDesc* out);
void imfsifHalt(); // releases the listings and files that are kept for readers
