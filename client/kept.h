// What the server keeps of a node's files.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "client/attributes.h"
#include "client/session.h"

struct Name { // as the server keeps it, in a filespace; "" and "/" is the folder itself
    std::string high, low;
};

struct Folder { // a filespace
    std::string name;
    std::uint32_t number = 0;
    Date lastBackup{};      // when the last backup ended
    std::string disk{};     // where the disk was mounted on which it lay
    bool isOfOther = false; // another machine has backed it up last
    Date machineSince{};    // when a machine took the place of another one
    bool isRenamed = false; // by RENAME FILESPACE, which gives it up

    std::string prefix() const { return name == "/" ? "" : name; }
    bool isAway() const; // it lies on a disk of this machine that is not mounted now, whatever lies in its place
    bool contains(const std::string& path) const { return (path + "/").starts_with(prefix() + "/"); } // or is the path
    Name nameOf(const std::string& path) const;
    std::string pathOf(const Name& kept) const;
};
std::string infoOf(const Folder& folder); // what the server keeps of a folder for this machine
std::vector<Folder> keptFolders(ClientSession& session);

std::string textOf(Date date);                       // as the client takes dates
std::optional<Date> dateOf(const std::string& text); // a day ends with its last second

struct Version {
    std::string path;
    bool isFolder = false;
    std::uint64_t id = 0;
    std::array<std::uint64_t, 3> place{}; // where the server stores the data; restoring in this order is fastest
    Date stored, until;
    std::string attributes;
    std::optional<std::int64_t> replacedNs{}; // the time of the file that it replaces in a restore
};
constexpr std::uint32_t copyGroup = 1; // fixed: sent; all copy groups have this id
struct VersionsWanted {
    bool all = false;       // also versions that were replaced or deleted
    Date at{};              // finds the versions of this time; noDate: the current versions
    bool hasPlaces = false; // fills in Version::place
    bool isFolder = false;  // finds folders only
    bool isAround = false;  // finds the path itself and what it lies in, but nothing below
};
// The versions that a folder has of a path, and of all below it.
void keptVersions(ClientSession& session, const Folder& folder, const std::string& path, const VersionsWanted& wanted,
                  const std::function<void(Version)>& take);

struct BackupSet {
    std::string name;
    std::uint8_t type = 0; // 24: only what has changed since another set
    Date made{};
    std::string folders; // for display
};
std::vector<BackupSet> keptSets(ClientSession& session);
