// What a version tells of its file besides the contents.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>
#include <string_view>

struct Attributes {
    std::uint32_t mode = 0, owner = 0, group = 0;
    std::int64_t changedNs = 0;
    std::uint64_t size = 0;
    std::string more{};     // of a link: its target; of a file: its ctime, or "0" if later changes can have the same
    std::string sum{};      // of a file: a checksum of its contents
    std::string extended{}; // extended attributes, ACLs among them: "NAME\0LENGTH VALUE" each

    bool operator==(const Attributes&) const = default;

    // The mode of a folder that a restore has made, until it gets its own. S_ISGID can come from the one around it.
    static constexpr std::uint32_t unfinished = S_ISVTX | S_IRWXU;
    bool isUnfinished() const { return (mode & ~S_ISGID) == (S_IFDIR | unfinished); }

    bool readExtended(const std::string& path); // false: some had no room
    // False: some cannot be set. Without its ACL, only the owner of the file gets rights.
    bool setExtended(const std::string& path);
    std::string text() const;
    static Attributes of(std::string_view text);
    static Attributes of(const struct stat& status);
};
