// Who waits for what and who uses what, of all that media need: mount points, mounts and volumes. An entry stands as
// long as its note lives. All displays read this one list, and so do the accounting and the watch over silent clients.
//
//     MediaNote note({MediaState::outputAccessWait, poolName, volumeName}); // of the calling thread
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <vector>

#include "kernel/pkthread.h"

enum class MediaState : std::uint8_t { // in the order in which they are shown
    mountPointWait = 1,
    inputMountWait = 2,
    outputMountWait = 3,
    inputAccessWait = 4, // for a volume that others use
    outputAccessWait = 5,
    inputInUse = 6,
    outputInUse = 7,
};

struct Media {
    MediaState state{};
    std::string pool{};
    std::string name{};  // of a mount point its device class, else the volume; empty: any scratch volume
    std::string other{}; // the class of a second mount point that is waited for with the first one
    std::vector<ThreadContext> holders{}; // who has what is waited for
    ThreadContext user{};
    std::uint64_t sinceNs = 0; // clockMonotonicNs
    std::string volume{};      // for which a mount point is waited for, if that is known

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

// A process has its own, also when a session has begun it.
std::vector<Media> mediaOf(const ThreadContext& user); // by state
std::vector<Media> mediaWaitersFor(const std::string& volume);
bool mediaIsAwaited(const ThreadContext& user);
std::uint64_t mediaWaitedMs(const ThreadContext& user); // all its waits so far; those at the same time count once
void mediaForget(const ThreadContext& user);            // at its end
std::string mediaText(const ThreadContext& user);       // a line for each entry
std::string mediaHoldersText(const Media& what);        // empty: nobody whom the server knows
