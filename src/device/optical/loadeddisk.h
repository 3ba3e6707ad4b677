// An optical disk in a drive, shared by all its users. The drive stays open from the reading of the label until the
// disk is given up.
#pragma once

#include <optional>

#include "device/bydevice.h"
#include "device/loadedmedium.h"
#include "device/optical/opticallabel.h"
#include "device/scsi/opticaldrive.h"
#include "device/tapetypes.h"

class LoadedDisk final : public LoadedMedium<OpticalDrive>
{
public:
    explicit LoadedDisk(std::string device) : LoadedMedium(std::move(device), "loaded disk") {}
    static ByDevice<LoadedDisk>& all();

    // Finds what is in the drive. pvrNoVolume: the drive is empty; pvrBlank: no data are in the label's place;
    // pvrWrongBlock: data other than a label are in its place.
    [[nodiscard]] PvrRc look() REQUIRES(mutex);
    const OpticalLabel& label() const REQUIRES(mutex) { return itsLabel; }
    const std::string& name() const REQUIRES(mutex) { return itsLabel.name; }
    const OpticalMedium& medium() const REQUIRES(mutex) { return itsMedium; }
    const TapeType& type() const REQUIRES(mutex);
    bool hasTwoSides() const REQUIRES(mutex);
    // The first sector of the data on this side.
    std::uint32_t home() const REQUIRES(mutex) { return itsLabel.begin / itsMedium.sectorSize; }
    std::uint32_t sectorsOf(std::size_t bytes) const REQUIRES(mutex);

    // Reads from `sector` on. pvrUnreachable: the fault is not the disk's. pvrEndOfVolume: the first sector is blank.
    [[nodiscard]] PvrRc read(std::uint32_t sector, std::span<std::byte> data) REQUIRES(mutex);
    [[nodiscard]] PvrRc write(std::uint32_t sector, std::span<const std::byte> data) REQUIRES(mutex);
    [[nodiscard]] PvrRc force() REQUIRES(mutex); // returns when all written data are on the disk
    // Moves `sector` on to a write-once disk's first blank sector, or to the number of sectors if the disk is full.
    [[nodiscard]] PvrRc findBlank(std::uint32_t& sector) REQUIRES(mutex);
    [[nodiscard]] PvrRc write(const OpticalLabel& label) REQUIRES(mutex); // on the side that is up
    void close(bool ejects) REQUIRES(mutex);

    std::uint64_t processed() const REQUIRES(mutex) { return itsProcessed; } // bytes read and written

private:
    [[nodiscard]] PvrRc open() REQUIRES(mutex);
    [[nodiscard]] PvrRc readLabel() REQUIRES(mutex);
    PvrRc verify() REQUIRES(mutex) override;
    PvrRc fail(const char* operation, int code) REQUIRES(mutex) override;

    std::optional<PvrRc> found GUARDED_BY(mutex); // what look() returns; none: the label must be read first
    OpticalLabel itsLabel GUARDED_BY(mutex);
    OpticalMedium itsMedium GUARDED_BY(mutex);
    std::uint64_t itsProcessed GUARDED_BY(mutex) = 0;
};
