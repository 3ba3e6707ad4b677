// The images of a test's file server: an entry for each folder and file, with all that it needs to come back.
//
//     12 bytes kind and length, path, names in it or data
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

struct FilerEntry {
    std::string path{}; // from the root, which has none
    bool isFolder = false;
    std::int64_t modified = 0;
    std::uint64_t size = 0, position = 0; // in the image
    std::uint64_t node = 0, parent = 0;
};

// Writes the image of a folder; false from either routine ends it. With a base only what has changed since then.
bool filerDump(const std::string& folder, std::int64_t base, const std::function<bool(const FilerEntry&)>& tell,
               const std::function<bool(std::span<const std::byte>)>& put);
std::int64_t filerNow(); // what is changed from now on is newer, and all else older

// Restores entries to where `place` says; empty: not at all.
class FilerRestore
{
public:
    using Get = std::function<bool(std::span<std::byte>)>; // so many bytes; false: there are none
    using Place = std::function<std::string(const std::string& path)>;
    FilerRestore(Get get, Place place, bool isDifferential) : get(get), place(place), isDifferential(isDifferential) {}
    enum Result { one, end, failed };
    Result next(); // takes one entry

private:
    Get get;
    Place place;
    bool isDifferential;
};
