// One long stream of bytes on volumes of a device class that belong to no storage pool, one after the other: backups of
// the database, exports and the like.
//
//     AsSdOutput output({devClass, names, true, ".DBB"}, header);
//     if (SsRc rc = output.open()) return rc;
//     if (SsRc rc = output.write(data)) return rc; // as often as there is some
//     if (SsRc rc = output.close()) return rc;     // now all of it is on the volumes
//     ... the volume history names output.volumes(), which has lasted ...
//     output.keep();
//
// Each volume begins with its number in the stream and the caller's header, by which the volumes of a stream know each
// other: number (4), length of the header (4), both little-endian, then the header.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "device/pvr.h"
#include "kernel/pipeline.h"
#include "storage/ss.h"

struct AsSdVolumes {
    DevClassPointer devClass;
    std::vector<std::string> names{}; // to be used first, in this order
    bool takesScratch = true;         // new ones when these are full
    const char* ending = ".DBB";      // of the names of new ones
    bool hasDatabase = true; // which gives volumes their numbers; false: start modes, which take empty ones only
};

// The volumes of streams that are being written: the volume history knows them only when they are kept.
std::vector<std::string> asListSdVolumes();
bool asIsSdVolume(const std::string& name);       // one of these
bool asIsSdClass(const std::string& deviceClass); // a stream is being written there, or waits for its first volume

struct AsSdPlace {            // in a stream
    std::uint32_t volume = 0; // from 0
    std::string position{};   // of a block there; empty: the stream's begin
    std::uint32_t offset = 0; // in the block
};

class AsSdOutput
{
public:
    AsSdOutput(AsSdVolumes wanted, std::span<const std::byte> header);
    ~AsSdOutput(); // what is not kept is given up
    AsSdOutput(const AsSdOutput&) = delete;
    AsSdOutput& operator=(const AsSdOutput&) = delete;

    // After any failure the stream is of no use, but for one: ssNoMountPoint, ssNoSpace: no volume is left. Then
    // close() keeps what the last endBlock() has made sure of.
    [[nodiscard]] SsRc open(); // can wait for a mount point
    [[nodiscard]] SsRc write(std::span<const std::byte> data);
    // Of what is written next. It is filled in when that is on its volume: at the latest by endBlock() and close().
    void tellPlace(AsSdPlace& place) { awaited.push_back({&place, filled}); }
    [[nodiscard]] SsRc endBlock();
    [[nodiscard]] SsRc close();
    const std::vector<std::string>& volumes() const { return written; }
    bool awaitsVolume() const { return takesNext; } // the next one; any thread may ask
    void keep();

private:
    SsRc openNext();
    SsRc assignId(std::uint32_t& id) const;
    SsRc take(const std::string& name);
    SsRc openVolume(const std::string& name, bool isNew);
    void leaveVolume(); // its mount point stays, for the next one
    SsRc endVolume();
    SsRc writeBlock();

    const AsSdVolumes wanted;
    const std::vector<std::byte> header;
    std::size_t nextName = 0;
    std::vector<std::string> written; // and what was made for it
    std::vector<std::string> failed;  // new ones that could not be begun
    PvrMountPoint mountPoint;         // between two volumes
    std::unique_ptr<PvrVolume> volume;
    std::optional<MediaNote> use; // of the open one
    std::vector<std::byte> block;
    std::size_t filled = pvrBlockHeader;
    struct Awaited {
        AsSdPlace* place;
        std::size_t offset;
    };
    std::vector<Awaited> awaited; // in this block
    bool isKept = false;
    std::atomic<bool> takesNext{false};
};

// What is damaged there alone: who reads on comes to what lies behind it.
inline bool asIsSpot(SsRc rc) { return rc == ssDamaged || rc == ssReadFailed; }

class AsSdInput // works without the database, too
{
public:
    // Who will read all of it has the next blocks read by threads.
    AsSdInput(DevClassPointer devClass, std::vector<std::string> names, bool readsAhead = false);
    ~AsSdInput();

    // A volume that is missing, damaged or of another stream has been named. ssPastEnd: more would have to follow.
    [[nodiscard]] SsRc open(const AsSdPlace& from = {}); // volumes in front of it are not needed
    AsSdPlace place() const;                             // of what is read next
    std::span<const std::byte> header() const { return itsHeader; }
    [[nodiscard]] SsRc read(std::span<std::byte> data); // all of it
    // The same, piece by piece where it lies, for who needs no copy.
    [[nodiscard]] SsRc look(std::size_t size, const std::function<void(std::span<const std::byte>)>& use);
    [[nodiscard]] SsRc peek(std::span<const std::byte>& rest); // of the block; it is still to be read

    // Who understands the stream says up to where it makes sense, and then that it does not.
    void noteSound();
    void tellDamaged() const; // names the volumes that were read from since

private:
    SsRc openNext();
    SsRc checkHeader();
    void startAhead();
    SsRc take(PvrRc rc, std::span<const std::byte> from, std::size_t size);
    SsRc readBlock();
    SsRc goOn();

    const DevClassPointer devClass;
    const std::vector<std::string> names;
    std::size_t next = 0;      // of the names
    std::size_t soundUpTo = 0; // the volume that was open then
    std::vector<std::byte> itsHeader;
    PvrMountPoint mountPoint;
    std::unique_ptr<PvrVolume> volume;
    std::optional<MediaNote> use; // of the open one
    std::vector<std::byte> block;
    std::string position;            // of the block
    std::span<const std::byte> left; // of it

    struct Ahead {
        std::vector<std::byte> block = std::vector<std::byte>(pvrBlockSize);
        std::uint64_t number = 0; // from the first one on
        std::size_t size = 0;
        PvrRc rc = pvrOk;
    };
    const bool readsAhead; // then nobody asks for places
    std::uint64_t nextAhead = 0;
    std::unique_ptr<Pipeline<Ahead>> ahead; // of the open volume
};

// What one volume says of itself, whatever place it has in its stream.
[[nodiscard]] SsRc asReadSdHeader(const DevClassPointer& devClass, const std::string& name, std::uint32_t& number,
                                  std::vector<std::byte>& header);

// Somebody does not need a volume any more that the volume history has named: it is given up when the transaction that
// takes its entry away has committed.
[[nodiscard]] SsRc asGiveUpSdVolume(tmTxnDesc* txn, const std::string& className, const std::string& volume);
