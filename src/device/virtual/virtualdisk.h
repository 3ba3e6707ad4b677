// A virtual optical disk is a file (sizes in brackets):
//
//    0  KORBDISK (8); 8 version 1 (4); 12 whether it can be written only once: 1 (4); 16 bytes of a sector (4);
//   20  sectors of a side (4); 24 sides (4); big-endian
//
// From 4096 on, each side has a bit for each of its sectors, lowest first, in whole pages: whether the sector was
// written. The sectors follow. Only disks that can be written only once use the bits.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "platform/file.h"

class OpticalDisk
{
public:
    enum Result { done, blank, isWritten, isProtected, failed };
    struct Kind {
        std::uint32_t sectorSize = 0, sectors = 0, sides = 1;
        bool isWorm = false;
    };
    // A file that no drive has used yet is a new disk.
    [[nodiscard]] int open(const std::string& path, const Kind& ofNew);
    void close() { (void)file.close(); }
    bool isOpen() const { return file.isOpen(); }
    const Kind& kind() const { return itsKind; }
    bool isReadOnly = false;

    // Read and write whole sectors. If the result is `blank` or `isWritten`, `at` is the first such sector.
    Result read(unsigned side, std::uint32_t sector, std::span<std::byte> data, std::uint32_t& at);
    Result write(unsigned side, std::uint32_t sector, std::span<const std::byte> data, std::uint32_t& at);
    // Finds the first of `count` sectors that was written, or was not. False: there is none.
    bool find(unsigned side, std::uint32_t sector, std::uint32_t count, bool isWritten, std::uint32_t& at);
    Result flush() { return file.sync() ? failed : done; }

private:
    std::uint64_t mapBytes() const;
    std::uint64_t offsetOf(unsigned side, std::uint32_t sector) const;
    Result mark(unsigned side, std::uint32_t sector, std::uint32_t count);

    File file;
    Kind itsKind;
};
