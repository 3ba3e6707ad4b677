// Object sets: backups of nodes that were put together once, on volumes of their own. A set has an object for each node
// whose data it holds, all of the same name.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "inventory/im.h"

inline constexpr std::uint32_t imKeepSetForever = 32767; // days

struct ImSetOfNode {
    std::uint32_t node = 0;
    std::uint64_t id = 0;
    std::uint64_t base = 0;                            // of a differential set: the one that it is based on
    std::string filespace{};                           // as people see it
    std::map<std::string, std::uint32_t> filespaces{}; // their ids, by the names that they have on the volumes
    std::uint8_t data = 1;                             // see ArchiveObject::setData
    bool lacksFiles = false;
    std::optional<std::uint32_t> stream{};
    std::optional<std::string> streamPlace{};
};
struct ImObjectSet {
    std::string name{}, description{}, owner{}, info{};
    ImObject type = ImObject::objectSet;
    Date date{};
    std::uint32_t volumeTime = 0;          // in seconds: the key of its volumes in the history
    std::uint32_t days = imKeepSetForever; // from now on
    std::uint64_t container = 0;           // under this id the volumes are known
    std::uint32_t copyGroup = 0, managementClass = 0;
    bool hasContents = false; // a table of them
    std::vector<ImSetOfNode> nodes{};
};
// imNameTooLong: the texts are, all together; ...
[[nodiscard]] ImRc imInsertObjectSet(tmTxnDesc* txn, const ImObjectSet& set);

// The first one with that name, and with data of that kind. imNotFound.
[[nodiscard]] ImRc imGetObjectSetAttrs(tmTxnDesc* txn, std::uint32_t node, ImObject type, const std::string& name,
                                       std::optional<std::uint8_t> data, ArchiveObject& set);
[[nodiscard]] ImRc imGetObjectSetFilespaces(tmTxnDesc* txn, const ArchiveObject& set, std::vector<std::uint32_t>& ids);
// As they were called when it was made.
[[nodiscard]] ImRc imGetObjectSetFilespaceNames(tmTxnDesc* txn, std::uint64_t id, std::vector<std::string>& names);
// What they are called today, by their names of then. Those that are gone keep these, and so does whoever has got the
// name of one since.
using ImSetNames = std::map<std::string, std::string>;
[[nodiscard]] ImRc imGetObjectSetNames(tmTxnDesc* txn, const ArchiveObject& set, ImSetNames& names);

[[nodiscard]] ImRc imUpdateObjectSet(tmTxnDesc* txn, std::uint64_t id, std::uint32_t days); // how long it is kept

struct ImSetKey { // of its volumes in the history
    std::uint32_t time = 0;
    std::uint64_t object = 0;
};
ImSetKey imVolumesKey(const ArchiveObject& set);

struct ImSetVolumes { // in their order
    std::string deviceClass{};
    std::vector<std::string> names{};
};
// None: the volume history does not know them any more.
[[nodiscard]] ImRc imGetObjectSetVolumes(tmTxnDesc* txn, const ArchiveObject& set, ImSetVolumes& volumes);

struct ImSetStream { // the numbers that a set and a node's part of it have on the volumes
    std::uint64_t set = 0, part = 0;
    std::string place{}; // where the part begins, in the words of whoever reads it; empty: nobody has noted it
};
bool imLacksFiles(const ArchiveObject& set); // that it should have: no difference can build on it
ImSetStream imStreamOf(const ArchiveObject& set);
std::string imStreamPlace(const ImSetStream& stream); // for ImSetOfNode
