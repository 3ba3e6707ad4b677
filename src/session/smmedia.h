// What a session waits for while its data is stored or fetched: mount points, mounts, volumes that others use. The
// storage services tell of each wait, and of each volume that the session uses.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "session/session.h"

enum class MediaState : std::uint8_t { // in the order in which they are shown
    none = 0,
    mountPointWait = 1,
    inputMountWait = 2,
    outputMountWait = 3,
    inputAccessWait = 4, // for a volume that another session or process uses
    outputAccessWait = 5,
    inputInUse = 6,
    outputInUse = 7,
};

enum class MediaEvent : std::uint8_t {
    beginMountPointWait,
    endMountPointWait,
    beginInputMount,
    endInputMount,
    beginOutputMount,
    endOutputMount,
    beginInputAccess,
    endInputAccess,
    beginOutputAccess,
    endOutputAccess,
    useInput, // the session has the volume now, so it no longer waits for one
    releaseInput,
    useOutput,
    releaseOutput,
};

struct MediaRecord { // what an event is about; read during the call alone
    std::uint32_t pool = 0;
    std::string_view poolName{};
    std::string_view volume{};                    // empty: any scratch volume
    bool forInput = false, forOutput = false;     // mount points alone
    std::string_view inputClass{}, outputClass{}; // their device classes
};

struct MediaWait { // one storage pool
    std::uint32_t pool = 0;
    std::string poolName;
    MediaState state = MediaState::none;
    std::uint64_t sinceNs = 0; // in this state; clockMonotonicNs
    bool waitsForInput = false, waitsForOutput = false;
    std::string input, output; // the device class while it waits for a mount point, else the volume
};

struct smMediaWaits {
    // Null, or what the storage services did wrong: then nothing has changed.
    const char* note(MediaEvent event, const MediaRecord& record, std::uint64_t nowNs);
    bool isWaiting() const { return waitStartNs != 0; }
    std::uint64_t waitedMs(std::uint64_t nowNs) const; // in all, the present wait included

    std::vector<MediaWait> pools;  // by state, then by pool
    std::uint64_t waitStartNs = 0; // when the first of the present waits began; 0: there is none
    bool waitsForMounts = true;    // false: the client wants to be told when no mount point is free

private:
    MediaWait* find(std::uint32_t pool);
    MediaWait& findOrAdd(const MediaRecord& record);
    void remove(std::uint32_t pool);
    const char* begin(MediaState state, const MediaRecord& record, std::uint64_t nowNs);
    void end(MediaState state, const MediaRecord& record);
    void use(MediaState state, const MediaRecord& record, std::uint64_t nowNs);
    void keepTime(std::uint64_t nowNs);

    std::uint64_t pastWaitsNs = 0;
};

void SmMediaEvent(SESSDESC& sess, MediaEvent event, const MediaRecord& record);
smMediaWaits smGetMediaWaits(const SESSDESC& sess); // a copy
bool SmInMediaWait(const SESSDESC& sess);
void smSetWaitsForMounts(SESSDESC& sess, bool waits); // for what the session stores or fetches from now on
