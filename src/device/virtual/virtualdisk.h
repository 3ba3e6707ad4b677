// A virtual optical disk is a file. It begins with KORBDISK and five big-endian numbers of 4 bytes: the version (1),
// whether the disk is write-once (1) or rewritable (0), the bytes in a sector, the sectors on a side, and the sides.
//
// At 4096, the bitmaps begin, one for each side, in whole pages. They show which sectors were written, lowest bit
// first, and are used only for write-once disks. The sectors follow.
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

    // Read and write whole sectors. If the result is `blank` or `isWritten`, `at` is the first sector with this fault.
    Result read(unsigned side, std::uint32_t sector, std::span<std::byte> data, std::uint32_t& at);
    Result write(unsigned side, std::uint32_t sector, std::span<const std::byte> data, std::uint32_t& at);
    // Finds the first written or the first blank sector among `count` sectors. False: there is no such sector.
    bool find(unsigned side, std::uint32_t sector, std::uint32_t count, bool wantsWritten, std::uint32_t& at);
    Result flush() { return file.sync() ? failed : done; }

private:
    std::uint64_t mapBytes() const;
    std::uint64_t offsetOf(unsigned side, std::uint32_t sector) const;
    Result mark(unsigned side, std::uint32_t sector, std::uint32_t count);

    File file;
    Kind itsKind;
};
