// The list of mount points, mounts and volumes for which sessions and processes wait, and of the volumes that they use.
// An entry exists as long as its MediaNote.
//
//     MediaNote note({MediaState::outputAccessWait, poolName, volumeName}); // for the calling thread
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "kernel/pkthread.h"

enum class MediaState : std::uint8_t { // in the order in which they are shown
    mountPointWait = 1,
    inputMountWait = 2,
    outputMountWait = 3,
    inputAccessWait = 4, // for a volume that another session or process uses
    outputAccessWait = 5,
    inputInUse = 6,
    outputInUse = 7,
};

struct Media {
    MediaState state{};
    std::string pool{};
    std::string name{};                   // device class of a mount point, else the volume; empty: any scratch volume
    std::string other{};                  // the class of a second mount point that is needed at the same time
    std::vector<ThreadContext> holders{}; // sessions and processes that have the awaited volume
    ThreadContext user{};
    std::uint64_t sinceNs = 0; // by clockMonotonicNs
    std::string volume{};      // the volume that the mount point is for; empty: unknown

    bool isWait() const { return state < MediaState::inputInUse; }
};

class MediaNote
{
public:
    explicit MediaNote(Media what);
    ~MediaNote();
    MediaNote(const MediaNote&) = delete;
    MediaNote& operator=(const MediaNote&) = delete;
    void tellHolders(std::vector<ThreadContext> holders);
    const std::string& volume() const { return entry->volume; }

private:
    std::list<Media>::iterator entry;
};

std::vector<Media> mediaOf(const ThreadContext& user); // ordered by state
std::vector<Media> mediaWaitersFor(const std::string& volume);
bool mediaIsAwaited(const ThreadContext& user);
std::uint64_t mediaWaitedMs(const ThreadContext& user); // total time of all waits; simultaneous waits count once
void mediaForget(const ThreadContext& user);            // for the end of a session or process
std::string mediaText(const ThreadContext& user);       // a line for each entry
std::string mediaHoldersText(const Media& what);        // empty: no holder is known

// While the result exists, the drives that the calling thread gives back are kept for its next use.
extern std::shared_ptr<void> (*const mediaKeepDrives)();
