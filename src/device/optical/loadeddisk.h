// An optical disk in a drive, for all who use it. From the reading of its label until its drive is given up it stays
// open here. Nothing is written before the disk is known to be the same as when its label was read.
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

    // What is in the drive now: its label is read when it may be another disk, or another side, than before.
    // pvrNoVolume: nothing; pvrBlank: nothing was ever written on it; pvrWrongBlock: something else than a volume.
    [[nodiscard]] PvrRc look() REQUIRES(mutex);
    const OpticalLabel& label() const REQUIRES(mutex) { return itsLabel; }
    const std::string& name() const REQUIRES(mutex) { return itsLabel.name; }
    const OpticalMedium& medium() const REQUIRES(mutex) { return itsMedium; }
    const TapeType& type() const REQUIRES(mutex);
    bool hasTwoSides() const REQUIRES(mutex);
    // The first sector of its data; a block takes whole sectors.
    std::uint32_t home() const REQUIRES(mutex) { return itsLabel.begin / itsMedium.sectorSize; }
    std::uint32_t sectorsOf(std::size_t bytes) const REQUIRES(mutex);

    // All after a message when they fail; pvrUnreachable: it was not the disk's fault. What is read beyond the last
    // written sector is zeros. pvrEndOfVolume: nothing was ever written there.
    [[nodiscard]] PvrRc read(std::uint32_t sector, std::span<std::byte> data) REQUIRES(mutex);
    [[nodiscard]] PvrRc write(std::uint32_t sector, std::span<const std::byte> data) REQUIRES(mutex);
    [[nodiscard]] PvrRc force() REQUIRES(mutex); // what was written is on the disk
    // From here on a disk that can be written only once is blank; perhaps nowhere, behind its last sector.
    [[nodiscard]] PvrRc findBlank(std::uint32_t& sector) REQUIRES(mutex);
    [[nodiscard]] PvrRc write(const OpticalLabel& label) REQUIRES(mutex); // on the side that is up
    void close(bool ejects) REQUIRES(mutex);

    std::uint64_t processed() const REQUIRES(mutex) { return itsProcessed; } // bytes since it was loaded

private:
    [[nodiscard]] PvrRc open() REQUIRES(mutex);
    [[nodiscard]] PvrRc readLabel() REQUIRES(mutex);
    PvrRc verify() REQUIRES(mutex) override;
    PvrRc fail(const char* operation, int code) REQUIRES(mutex) override;

    std::optional<PvrRc> found GUARDED_BY(mutex); // by the last look; none: it counts no more
    OpticalLabel itsLabel GUARDED_BY(mutex);
    OpticalMedium itsMedium GUARDED_BY(mutex);
    std::uint64_t itsProcessed GUARDED_BY(mutex) = 0;
};
