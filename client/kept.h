// What the server keeps of a node's files. Each folder that was backed up is a filespace; the names in it begin with a
// slash.
#pragma once

#include <array>
#include <functional>

#include "client/session.h"
#include "kernel/pattern.h"

struct Attributes { // kept with each version
    std::uint32_t mode = 0, owner = 0, group = 0;
    std::int64_t changedNs = 0;
    std::uint64_t size = 0;
    std::string more{};     // of a link: its target; of a file: its ctime
    std::string extended{}; // extended attributes, ACLs among them: "NAME\0LENGTH VALUE" each

    bool readExtended(const std::string& path); // false: some had no room
    // False: some cannot be set. Without its ACL, only the owner of the file gets rights.
    bool setExtended(const std::string& path);
    std::string text() const;
    static Attributes of(std::string_view text);
    static Attributes of(const struct stat& status);
};

struct Folder {
    std::string name;
    std::uint32_t number = 0;
    Date lastBackup{}; // when the last backup ended
    std::string type{};
    static constexpr const char *onDisk = "DISK",
                                *ordinary = "FOLDER";            // types; a disk is no part of the folder around it
    std::string root() const { return name == "/" ? "" : name; } // root() + the name of a file is its path
};
std::vector<Folder> keptFolders(ClientSession& session);
int daysBetween(Date from, Date to);
std::string textOf(Date date); // as the client takes dates

struct Version {
    std::string name;
    bool isFolder = false;
    std::uint64_t id = 0;
    std::array<std::uint64_t, 3> place{}; // where the server stores the data; restoring in this order is fastest
    std::uint32_t copyGroup = 0;
    Date stored, until;
    std::string attributes;
};
struct VersionsWanted {
    std::string high{anyCharacters}, low{anyCharacters}; // patterns
    bool all = false;                                    // also versions that were replaced or deleted
    Date at{};              // finds the versions of this time; noDate: the current versions
    bool hasPlaces = false; // fills in Version::place
};
void keptVersions(ClientSession& session, const Folder& folder, const VersionsWanted& wanted,
                  const std::function<void(Version)>& take);

struct BackupSet {
    std::string name;
    std::uint8_t type = 0; // 24: only what has changed since another set
    Date made{};
    std::string folders; // for display
};
std::vector<BackupSet> keptSets(ClientSession& session);
