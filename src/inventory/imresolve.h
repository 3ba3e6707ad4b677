// Names of objects for messages. Missing names are replaced by a text.
#pragma once

#include <cstdint>
#include <string>

#include "inventory/im.h"

struct ImObjectNames {
    ImCopy copy = ImCopy::any;
    std::uint32_t fs = 0;
    std::string node{}, filespace{}, object{};
    std::string kind{}; // such as "Backup"
};
[[nodiscard]] ImRc imResolveObject(TmTxnDesc* txn, std::uint64_t id, ImObjectNames& names);
[[nodiscard]] ImRc imResolveObject(TmTxnDesc* txn, const StoredObject& object, ImObjectNames& names);

struct ImObjectInfo : ImObjectNames { // a backup's `kind` includes its state: "Backup (Active)"
    std::uint32_t version = 0;        // 1: the active version or, without one, the newest
    std::uint32_t versions = 0;
};
[[nodiscard]] ImRc imResolveObjectInfo(TmTxnDesc* txn, std::uint64_t id, ImObjectInfo& info);

std::string imBuildDisplayName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, const StoredNames& names);

struct ImPolicyNames {
    std::string node{}, filespace{}, domain{}, managementClass{};
};
ImPolicyNames imResolveMsgNames(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::uint32_t managementClass);

// The number of a file's versions, and how many of them are not older than the version with this id.
struct ImVersionCounts {
    std::uint32_t notOlder = 0, all = 0;
};
[[nodiscard]] ImRc imCountVersionsById(TmTxnDesc* txn, std::uint64_t id, ImVersionCounts& counts);
