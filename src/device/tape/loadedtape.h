// A tape in a drive, for all who use it. From the reading of its label until its drive is given up it stays open here
// and keeps its place, so that one use goes on where the last one has stopped. Before anything is written, the tape is
// known to be the same as when its label was read, and the block in front to be of the same volume.
#pragma once

#include <memory>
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

    // What is in the drive now: its labels are read when it may be another tape than before. pvrNoVolume: nothing;
    // pvrBlank: nothing was ever written on it; pvrWrongBlock: something else than a volume.
    [[nodiscard]] PvrRc look() REQUIRES(mutex);
    const TapeLabels& labels() const REQUIRES(mutex) { return itsLabels; }
    std::string name() const REQUIRES(mutex) { return itsLabels.name(); }
    const TapeMedium& medium() const REQUIRES(mutex) { return itsMedium; }
    const TapeType& type() const REQUIRES(mutex);                 // when it has been opened
    std::uint64_t capacity(std::uint32_t format) REQUIRES(mutex); // bytes, as far as the drive or its type can tell

    // Blocks go by the drive's numbers. All after a message when they fail; pvrUnreachable: it was not the tape's
    // fault. pvrEndOfVolume: nothing is there, and that may be.
    [[nodiscard]] PvrRc read(std::uint32_t block, std::span<std::byte> data, std::size_t& size, bool mayEnd)
        REQUIRES(mutex);
    // pvrEndOfVolume: nothing of it is there. The volume's id stands in all of its blocks. isNearEnd: little more fits.
    [[nodiscard]] PvrRc write(std::uint32_t block, std::span<const std::byte> data, std::uint32_t volume,
                              bool& isNearEnd) REQUIRES(mutex);
    [[nodiscard]] PvrRc force() REQUIRES(mutex); // what was written is on the tape
    // A new volume, in the place of all that was there. `scalePercent`: 0: as much of the tape as before.
    [[nodiscard]] PvrRc label(const TapeLabels& labels, std::uint32_t format, unsigned scalePercent = 0)
        REQUIRES(mutex);
    // From now on it can be written only once; all that it holds is lost. False: it stays as it was.
    bool makeWorm() REQUIRES(mutex);
    [[nodiscard]] PvrRc findEnd(std::uint32_t& block) REQUIRES(mutex);            // of the data
    void useFormat(std::uint32_t wanted) REQUIRES(mutex) { dataFormat = wanted; } // of what is appended
    void guard() REQUIRES(mutex); // from now on the drive itself sees to it that nothing is written over, if it can
    TapeEncryption encryption() REQUIRES(mutex); // by keys of others
    bool endEncryption() REQUIRES(mutex);        // the same; false: there was none that could be ended
    bool hasLostKey() const REQUIRES(mutex) { return itsLostKey; } // others had set one; the labels needed none
    // For the data that are read and written from now on; none: in the clear, as labels always are.
    void useKey(const SecretKey& wanted) REQUIRES(mutex) { dataKey = wanted; }
    void close(bool ejects) REQUIRES(mutex); // with a trailer, if it needs one
    void revoke() REQUIRES(mutex);           // closed, and never opened again

    // The number that stands in a block is its own less this one.
    std::uint32_t firstNumber() const REQUIRES(mutex) { return type().countsLabels ? 0 : itsLabels.blocks; }

    // Since it was asked last: bytes of blocks, read and written, and whether the drive wants to be cleaned.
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
    bool readsFirst() REQUIRES(mutex);
    void writeTrailer() REQUIRES(mutex);
    void tellAlerts() REQUIRES(mutex);

    bool isRevoked GUARDED_BY(mutex) = false;
    TapeLabels itsLabels GUARDED_BY(mutex);
    TapeMedium itsMedium GUARDED_BY(mutex);
    std::optional<std::uint32_t> place GUARDED_BY(mutex);       // the next block; none: not known
    SecretKey key GUARDED_BY(mutex), dataKey GUARDED_BY(mutex); // that the drive has, and that of the data
    std::uint32_t format GUARDED_BY(mutex) = 0, dataFormat GUARDED_BY(mutex) = 0; // likewise
    bool itsLostKey GUARDED_BY(mutex) = false, isGuarded GUARDED_BY(mutex) = false;
    std::uint64_t itsProcessed GUARDED_BY(mutex) = 0;
    bool isDirty GUARDED_BY(mutex) = false;
    struct Written { // up to here, without a trailer
        std::uint32_t end, volume;
    };
    std::optional<Written> written GUARDED_BY(mutex);
    std::optional<std::uint32_t> tapeEnd GUARDED_BY(mutex); // behind which nothing is, as far as that is known
};
