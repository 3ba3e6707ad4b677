// A tape in a drive, shared by all its users. The drive stays open, and keeps its place, from the reading of the label
// until the tape is given up.
#pragma once

#include <optional>
#include <string>
#include <utility>

#include "device/bydevice.h"
#include "device/loadedmedium.h"
#include "device/scsi/tapedrive.h"
#include "device/tape/tapelabel.h"
#include "device/tapetypes.h"
#include "platform/crypto.h"
#include "platform/mutex.h"

class LoadedTape final : public LoadedMedium<TapeDrive>
{
public:
    explicit LoadedTape(std::string device) : LoadedMedium(std::move(device), "loaded tape") {}
    static ByDevice<LoadedTape>& all();

    // Finds out what is in the drive. pvrNoVolume: no tape is ready; pvrBlank: the tape is blank; pvrWrongBlock: the
    // tape is no volume.
    [[nodiscard]] PvrRc look() REQUIRES(mutex);
    const TapeLabels& labels() const REQUIRES(mutex) { return itsLabels; }
    std::string name() const REQUIRES(mutex) { return itsLabels.name(); }
    const TapeMedium& medium() const REQUIRES(mutex) { return itsMedium; }
    const TapeType& type() const REQUIRES(mutex);                 // a generic type until the drive is open
    std::uint64_t capacity(std::uint32_t format) REQUIRES(mutex); // bytes

    // Reads a block. `block`: the drive's number for the block. pvrFailed: the key for the data is missing;
    // pvrUnreachable: the fault is not the tape's. With mayEnd, a missing block gives pvrEndOfVolume.
    [[nodiscard]] PvrRc read(std::uint32_t block, std::span<std::byte> data, std::size_t& size, bool mayEnd)
        REQUIRES(mutex);
    // Writes a block. pvrEndOfVolume: no part of the block is on the tape. `volume`: the volume's id, which all its
    // blocks contain. isNearEnd: little more fits.
    [[nodiscard]] PvrRc write(std::uint32_t block, std::span<const std::byte> data, std::uint32_t volume,
                              bool& isNearEnd) REQUIRES(mutex);
    [[nodiscard]] PvrRc force() REQUIRES(mutex); // returns when written data are on the tape
    // Labels a new volume; all data are lost. `scalePercent` 0: uses as much of the tape as before.
    [[nodiscard]] PvrRc label(const TapeLabels& labels, std::uint32_t format, unsigned scalePercent = 0)
        REQUIRES(mutex);
    // Makes the tape a write-once one; all data are lost.
    bool makeWorm() REQUIRES(mutex);
    [[nodiscard]] PvrRc findEnd(std::uint32_t& block) REQUIRES(mutex);
    void useFormat(std::uint32_t wanted) REQUIRES(mutex) { dataFormat = wanted; } // for appended data
    [[nodiscard]] PvrRc guard() REQUIRES(mutex); // has the drive refuse to write over data
    TapeEncryption encryption() REQUIRES(mutex); // isOn: the drive has a key that this server has not set
    bool endEncryption() REQUIRES(mutex);        // removes other systems' keys; false: none was removed
    bool hasLostKey() const REQUIRES(mutex) { return itsLostKey; } // reading labels has removed another system's key
    // This server's key for data that are read and written from now on.
    void useKey(const SecretKey& wanted) REQUIRES(mutex) { dataKey = wanted; }
    void close(bool ejects) REQUIRES(mutex); // writes a trailer first, if one is needed
    void revoke() REQUIRES(mutex);           // closes the drive, and never opens it again

    // Whether the numbers in the blocks count the labels, too. One of the first three blocks tells, since the class may
    // have had another type when they were written. If none can be read, the class decides.
    bool countsLabels(bool ofClass) REQUIRES(mutex);
    // `first`: the difference between the drive's number of a block and the number that is written in it.
    void useNumbering(std::uint32_t first) REQUIRES(mutex) { firstNumber = first; }

    // Since the last call: the bytes read and written, and whether the drive asks for cleaning.
    std::uint64_t takeProcessed() REQUIRES(mutex) { return std::exchange(itsProcessed, 0); }
    bool takeDirt() REQUIRES(mutex);

private:
    [[nodiscard]] PvrRc open() REQUIRES(mutex);
    bool isSame() REQUIRES(mutex);
    [[nodiscard]] PvrRc readLabels() REQUIRES(mutex);
    PvrRc verify() REQUIRES(mutex) override;
    int setKey(const SecretKey& wanted) REQUIRES(mutex);
    bool isNear(std::uint32_t block) const REQUIRES(mutex);
    int moveTo(std::uint32_t block) REQUIRES(mutex);
    int checkBefore(std::uint32_t block, std::uint32_t volume) REQUIRES(mutex);
    int moveToWrite(std::uint32_t block, std::uint32_t volume) REQUIRES(mutex);
    int prepareWrite(std::uint32_t block, std::uint32_t volume) REQUIRES(mutex);
    void endGuard() REQUIRES(mutex);
    PvrRc fail(const char* operation, int code) REQUIRES(mutex) override;
    PvrRc report(const char* operation, int code) REQUIRES(mutex);
    bool readFirst(PvrBlock& header, std::uint32_t skipped = 0) REQUIRES(mutex);
    bool canReadFirstBlock() REQUIRES(mutex);
    std::uint32_t firstNumber GUARDED_BY(mutex) = 0;
    void writeTrailer() REQUIRES(mutex);
    void tellAlerts() REQUIRES(mutex);

    bool isRevoked GUARDED_BY(mutex) = false;
    TapeLabels itsLabels GUARDED_BY(mutex);
    TapeMedium itsMedium GUARDED_BY(mutex);
    std::optional<std::uint32_t> place GUARDED_BY(mutex);       // the next block; none: not known
    SecretKey key GUARDED_BY(mutex), dataKey GUARDED_BY(mutex); // key: set in the drive; dataKey: for the data
    std::uint32_t format GUARDED_BY(mutex) = 0, dataFormat GUARDED_BY(mutex) = 0;
    bool itsLostKey GUARDED_BY(mutex) = false, isGuarded GUARDED_BY(mutex) = false;
    std::uint64_t itsProcessed GUARDED_BY(mutex) = 0;
    bool isDirty GUARDED_BY(mutex) = false;
    struct Written { // the end of data that still need a trailer
        std::uint32_t end, volume;
    };
    std::optional<Written> written GUARDED_BY(mutex);
    std::optional<std::uint32_t> tapeEnd GUARDED_BY(mutex); // where the data end
};
