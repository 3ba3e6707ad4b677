// Lists that the server writes to files whose names administrators type. Only an empty file, or one that begins like
// such a list, is overwritten.
#pragma once

#include <string>
#include <string_view>

using PsListStart = bool(std::string_view start); // whether such a list can begin with this text

bool psIsText(std::string_view start); // for lists that can begin with any text; false: the file is a volume

// 0, or the system's error number; EEXIST: the file has other content or, in psWriteList, its name is reserved.
[[nodiscard]] int psCheckList(const std::string& path, PsListStart* isSuch);
[[nodiscard]] int psWriteList(const std::string& path, std::string_view text, PsListStart* isSuch, unsigned mode = 0);

// Reserves a file's name, so that no other command creates or overwrites the file.
class ProcVolumeName
{
public:
    explicit ProcVolumeName(const std::string& path);
    ~ProcVolumeName() { release(); }
    ProcVolumeName(const ProcVolumeName&) = delete;
    ProcVolumeName& operator=(const ProcVolumeName&) = delete;
    explicit operator bool() const { return !name.empty(); } // false: the name is reserved already
    void release();

private:
    std::string name;
};
