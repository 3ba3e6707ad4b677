// Objects as messages name them, when only their ids are at hand. What cannot be found any more has a text that stands
// for it, so that a message is always complete.
#pragma once

#include <cstdint>
#include <string>

#include "inventory/im.h"

struct ImObjectNames { // ready to be shown
    ImCopy copy = ImCopy::any;
    std::uint32_t fs = 0;
    std::string node{}, filespace{}, object{};
    std::string kind{}; // "Backup"
};
[[nodiscard]] ImRc imResolveObject(tmTxnDesc* txn, std::uint64_t id, ImObjectNames& names); // imNotFound
[[nodiscard]] ImRc imResolveObject(tmTxnDesc* txn, const StoredObject& object, ImObjectNames& names);

struct ImObjectInfo : ImObjectNames { // a backup's kind also tells its state: "Backup (Active)"
    std::uint32_t version = 0;        // 1: the newest
    std::uint32_t versions = 0;
};
[[nodiscard]] ImRc imResolveObjectInfo(tmTxnDesc* txn, std::uint64_t id, ImObjectInfo& info);

std::string imBuildDisplayName(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, const StoredNames& names);

// For messages on how objects are kept. Says what it cannot find, and calls it "(?Unknown?)".
struct ImPolicyNames {
    std::string node{}, filespace{}, domain{}, managementClass{};
};
ImPolicyNames imResolveMsgNames(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::uint32_t managementClass);

// The versions of a backed-up file: all, and those that were stored with this one or after it. imNotFound.
struct ImVersionCounts {
    std::uint32_t notOlder = 0, all = 0;
};
[[nodiscard]] ImRc imCountVersionsById(tmTxnDesc* txn, std::uint64_t id, ImVersionCounts& counts);
