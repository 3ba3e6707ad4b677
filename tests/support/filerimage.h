// Images of the test's file server. The entry of a folder or file is:
//
//     12 bytes kind and length, path, number, names in the folder or data
#pragma once

#include <functional>
#include <span>
#include <string>

struct FilerEntry {
    std::string path{}; // empty for the root
    bool isFolder = false;
    std::int64_t modified = 0;
    std::uint64_t size = 0, position = 0; // position: in the image
    std::uint64_t node = 0, parent = 0;
};

// Writes the image of a folder, until `tell` or `put` answers false. The image has all folders, and the
// files that have changed since `base`.
bool filerDump(const std::string& folder, std::int64_t base, const std::function<bool(const FilerEntry&)>& tell,
               const std::function<bool(std::span<const std::byte>)>& put);
std::int64_t filerNow();

// Restores each entry to the path that `place` returns; empty: leaves it out.
class FilerRestore
{
public:
    using Get = std::function<bool(std::span<std::byte>)>; // fills the buffer, or returns false
    using Place = std::function<std::string(const std::string& path, std::uint64_t node)>;
    FilerRestore(Get get, Place place, bool isDifferential) : get(get), place(place), isDifferential(isDifferential) {}
    enum Result { one, end, failed };
    Result next();

private:
    Get get;
    Place place;
    bool isDifferential;
};
