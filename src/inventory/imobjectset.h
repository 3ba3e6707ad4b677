// Object sets: copies of nodes' backups on volumes of their own. A set has an object for each node and kind of data.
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
    std::uint64_t base = 0;                            // the set on which a differential set is based
    std::string filespace{};                           // for display
    std::map<std::string, std::uint32_t> filespaces{}; // ids by their names on the volumes
    std::uint8_t data = 1;                             // see ArchiveObject::setData
    bool lacksFiles = false;
    std::optional<std::uint32_t> stream{};
    std::optional<std::string> streamPlace{};
};
struct ImObjectSet {
    std::string name{}, description{}, owner{}, info{};
    ImObject type = ImObject::objectSet;
    Date date{};
    std::uint32_t volumeTime = 0;          // the time of its volumes in the volume history
    std::uint32_t days = imKeepSetForever; // retention from now on
    std::uint64_t container = 0;           // the id under which the volumes are recorded
    std::uint32_t copyGroup = 0, managementClass = 0;
    bool hasContents = false; // the set has a table of contents
    std::vector<ImSetOfNode> nodes{};
};
[[nodiscard]] ImRc imInsertObjectSet(TmTxnDesc* txn, const ImObjectSet& set);

// Finds the node's first object set with this name and kind of data (null: any kind).
[[nodiscard]] ImRc imGetObjectSetAttrs(TmTxnDesc* txn, std::uint32_t node, ImObject type, const std::string& name,
                                       std::optional<std::uint8_t> data, ArchiveObject& set);
[[nodiscard]] ImRc imGetObjectSetFilespaces(TmTxnDesc* txn, const ArchiveObject& set, std::vector<std::uint32_t>& ids);
// The filespaces' names when the set was made.
[[nodiscard]] ImRc imGetObjectSetFilespaceNames(TmTxnDesc* txn, std::uint64_t id, std::vector<std::string>& names);
// Maps the filespaces' names in the set to their present ones.
using ImSetNames = std::map<std::string, std::string>;
[[nodiscard]] ImRc imGetObjectSetNames(TmTxnDesc* txn, const ArchiveObject& set, ImSetNames& names);

[[nodiscard]] ImRc imUpdateObjectSet(TmTxnDesc* txn, std::uint64_t id, std::uint32_t days); // changes the retention

struct ImSetKey { // finds a set's volumes in the volume history
    std::uint32_t time = 0;
    std::uint64_t object = 0;
};
ImSetKey imVolumesKey(const ArchiveObject& set);

struct ImSetVolumes {
    std::string deviceClass{};
    std::vector<std::string> names{};
};
// `volumes`: empty if they are no longer in the volume history.
[[nodiscard]] ImRc imGetObjectSetVolumes(TmTxnDesc* txn, const ArchiveObject& set, ImSetVolumes& volumes);

struct ImSetStream { // ids of a set and of a node's part, as written on the volumes
    std::uint64_t set = 0, part = 0;
    std::string place{}; // where the part begins; empty: unknown
};
bool imLacksFiles(const ArchiveObject& set); // files are missing, so no differential set can be based on it
// Notes that files are missing in the set's table of contents, which then can be made again.
[[nodiscard]] ImRc imNoteLackingEntries(TmTxnDesc* txn, ArchiveObject set);
ImSetStream imStreamOf(const ArchiveObject& set);
std::string imStreamPlace(const ImSetStream& stream); // for ImSetOfNode::streamPlace
