// One long stream of bytes on a series of volumes that belong to no pool: database backups, exports and the like.
//
//     AsSdOutput output({devClass, names, true, ".DBB"}, header);
//     if (SsRc rc = output.open()) return rc;
//     if (SsRc rc = output.write(data)) return rc;
//     if (SsRc rc = output.close()) return rc; // now all of it is on the volumes
//     ... add output.volumes() to the volume history, and commit ...
//     output.keep();
//
// Each volume begins with its number in the stream and the caller's header: number (4 bytes), length of the header (4
// bytes), both little-endian, then the header.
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
    std::vector<std::string> names{}; // used first, in this order
    bool takesScratch = true;         // new volumes when the named ones are full
    const char* ending = ".DBB";      // of the names of new volumes
    bool hasDatabase = true;          // false: a start mode without the database
};

// The volumes of all streams that are being written, until their keep().
std::vector<std::string> asListSdVolumes();
bool asIsSdVolume(const std::string& name);       // being written by a stream
bool asIsSdClass(const std::string& deviceClass); // used by a stream that is being written

struct AsSdPlace {
    std::uint32_t volume = 0; // from 0
    std::string position{};   // of the block; empty: the beginning of the volume
    std::uint32_t offset = 0; // in the block
};

class AsSdOutput
{
public:
    AsSdOutput(AsSdVolumes wanted, std::span<const std::byte> header);
    ~AsSdOutput(); // deletes the volumes unless keep() was called
    AsSdOutput(const AsSdOutput&) = delete;
    AsSdOutput& operator=(const AsSdOutput&) = delete;

    // After ssNoSpace from write() or endBlock(), close() still keeps everything up to the last endBlock(). After any
    // other error the stream is useless.
    [[nodiscard]] SsRc open(); // may wait for a mount point
    [[nodiscard]] SsRc write(std::span<const std::byte> data);
    // `place` gets the place of the next data when its block is written: by endBlock() or close() at the latest.
    void tellPlace(AsSdPlace& place) { awaited.push_back({&place, filled}); }
    [[nodiscard]] SsRc endBlock();
    [[nodiscard]] SsRc close();
    const std::vector<std::string>& volumes() const { return written; }
    bool awaitsVolume() const { return takesNext; } // whether a mount of the next volume is awaited; for any thread
    void keep();

private:
    SsRc openNext();
    SsRc assignId(std::uint32_t& id) const;
    SsRc take(const std::string& name);
    SsRc openVolume(const std::string& name, bool isNew);
    void leaveVolume(); // closes the volume, but keeps its mount point
    SsRc endVolume();
    SsRc writeBlock();

    const AsSdVolumes wanted;
    const std::vector<std::byte> header;
    std::size_t nextName = 0;
    std::vector<std::string> written; // volumes of the stream
    std::vector<std::string> failed;  // new volumes that could not be written
    PvrMountPoint mountPoint;         // kept between two volumes
    std::unique_ptr<PvrVolume> volume;
    std::optional<MediaNote> use;
    std::vector<std::byte> block;
    std::size_t filled = pvrBlockHeader;
    struct Awaited {
        AsSdPlace* place;
        std::size_t offset;
    };
    std::vector<Awaited> awaited;
    bool isKept = false;
    std::atomic<bool> takesNext{false};
};

// Whether reading can continue behind the damage.
inline bool asIsLocalDamage(SsRc rc) { return rc == ssDamaged || rc == ssReadFailed; }

class AsSdInput // usable without the database
{
public:
    // `readsAhead`: threads read the next blocks, for callers that read the whole stream.
    AsSdInput(DevClassPointer devClass, std::vector<std::string> names, bool readsAhead = false);
    ~AsSdInput();

    // Opens the stream. Reports missing, damaged and foreign volumes.
    [[nodiscard]] SsRc open(const AsSdPlace& from = {}); // volumes before `from` are not needed
    AsSdPlace place() const;                             // of the next data
    std::span<const std::byte> header() const { return itsHeader; }
    [[nodiscard]] SsRc read(std::span<std::byte> data); // all bytes or an error; ssPastEnd: the stream has ended
    // Passes the data to `use` in one or more pieces.
    [[nodiscard]] SsRc look(std::size_t size, const std::function<void(std::span<const std::byte>)>& use);
    [[nodiscard]] SsRc peek(std::span<const std::byte>& rest); // the unread rest of the block, which remains unread
    // After ssUnavailable: goes on with the next volume that can be opened. ssUnavailable: there is none.
    [[nodiscard]] SsRc skipVolume();

    // Called when the data read so far was valid: tellDamaged() then only names the volumes read since.
    void noteSound();
    void tellDamaged() const;

private:
    SsRc openNext();
    SsRc checkHeader();
    void startAhead();
    SsRc take(PvrRc rc, std::span<const std::byte> from, std::size_t size);
    SsRc readBlock();
    SsRc goOn();

    const DevClassPointer devClass;
    const std::vector<std::string> names;
    std::size_t next = 0;
    std::size_t soundUpTo = 0; // volume at the last noteSound()
    std::vector<std::byte> itsHeader;
    PvrMountPoint mountPoint;
    std::unique_ptr<PvrVolume> volume;
    std::optional<MediaNote> use;
    std::vector<std::byte> block;
    std::string position;            // of the block
    std::span<const std::byte> left; // unread part of the block

    struct Ahead {
        std::vector<std::byte> block = std::vector<std::byte>(pvrBlockSize);
        std::uint64_t number = 0; // blocks between the volume's header and this one
        std::size_t size = 0;
        PvrRc rc = pvrOk;
    };
    const bool readsAhead; // if true, places are not available
    std::uint64_t nextAhead = 0;
    std::unique_ptr<Pipeline<Ahead>> ahead;
};

[[nodiscard]] SsRc asReadSdHeader(const DevClassPointer& devClass, const std::string& name, std::uint32_t& number,
                                  std::vector<std::byte>& header);

// After the commit, deletes a volume or returns it to its library, unless a pool or the volume history still has it.
[[nodiscard]] SsRc asGiveUpSdVolume(TmTxnDesc* txn, const std::string& className, const std::string& volume);
