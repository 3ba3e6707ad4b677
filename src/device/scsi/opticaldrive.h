// A drive for optical disks, for one thread at a time. Requests return completion codes (device/scsi/scsidevice.h).
#pragma once

#include "device/scsi/mediumdrive.h"

struct OpticalMedium { // the side of a disk that is up
    std::uint32_t sectorSize = 0, sectors = 0;
    std::uint32_t format = 0; // a single bit, as in TapeFormatRow::code
    bool isProtected = false, isWorm = false;
};

class OpticalDrive : public MediumDrive
{
public:
    // Returns 0 or an error number, like MediumDrive::open.
    [[nodiscard]] static int open(const std::string& device, std::unique_ptr<OpticalDrive>& drive);
    virtual std::uint32_t deviceType() const = 0;

    // Starts the disk if need be, and finds out what it is.
    [[nodiscard]] virtual int prepare(OpticalMedium& medium) = 0;
    // Reads whole sectors, after `prepare`. compEndOfData: the first sector was never written.
    [[nodiscard]] virtual int read(std::uint32_t sector, std::span<std::byte> data) = 0;
    // Writes whole sectors. compWormIsWritten: write-once sectors were written before.
    [[nodiscard]] virtual int write(std::uint32_t sector, std::span<const std::byte> data) = 0;
    [[nodiscard]] virtual int force() = 0; // returns when written data are on the disk
    // Finds where the blank part of a write-once disk begins, from `from` on. compEndOfMedium: the disk is full.
    [[nodiscard]] virtual int findBlank(std::uint32_t from, std::uint32_t& sector) = 0;
};
