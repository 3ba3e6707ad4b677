// Lists that the server writes under names that somebody has typed. A slip in such a name costs nobody a file, let
// alone a volume: only what is empty, or begins as such a list does, is written over.
#pragma once

#include <string>
#include <string_view>

using psListStart = bool(std::string_view start); // whether such a list can begin so

bool psIsText(std::string_view start); // for commands and the like, which begin in many ways; no volume does

// 0, or the system's error number; EEXIST: the file holds something else. The mode is that of fileReplace.
[[nodiscard]] int psCheckList(const std::string& path, psListStart* isSuch);
[[nodiscard]] int psWriteList(const std::string& path, std::string_view text, psListStart* isSuch, unsigned mode = 0);

// The name of a volume's file, be it for a pool, the database or the log: from the command to the definition nobody
// else can take it.
class psVolumeName
{
public:
    explicit psVolumeName(const std::string& path);
    ~psVolumeName() { release(); }
    psVolumeName(const psVolumeName&) = delete;
    psVolumeName& operator=(const psVolumeName&) = delete;
    explicit operator bool() const { return !name.empty(); } // false: somebody else has it
    void release();

private:
    std::string name;
};
