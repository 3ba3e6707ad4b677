// Volumes that another server keeps for this one. Each is written in order, and read from any place:
//
//     VirtualVolume volume({.server = "FAR", .prefix = "KORB", .name = name, .deviceClass = "REMOTE"});
//     if (ServRc rc = volume.open(VirtualVolume::Mode::create)) return rc;
//     if (ServRc rc = volume.write(data)) return rc;
//     if (ServRc rc = volume.endVirtualVolumeObject()) return rc; // now the other server has all of it
//
// If the session is lost while a volume is open, the volume goes on in a new session: the caller only has to wait.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "kernel/pkthread.h"

enum ServRc : int;
class VolumeSession;
struct VolumeObject;

struct VirtualVolumeName {
    std::string server{}, prefix{}, name{};
    std::string deviceClass{};
    std::string use = "BFS"; // what the volume holds; empty: not known
    std::uint32_t retryMinutes = 10, retrySeconds = 30;
    std::uint32_t restMinutes = 2; // how long an unused session is kept
};

struct VirtualPlace { // the object's number, from 1, and the offset in that object
    std::uint64_t object = 1, offset = 0;
    friend bool operator==(const VirtualPlace&, const VirtualPlace&) = default;
};

class VirtualVolume
{
public:
    enum class Mode { create, append, read }; // create: deletes an existing volume of that name
    explicit VirtualVolume(VirtualVolumeName name);
    ~VirtualVolume(); // data since the last endVirtualVolumeObject can be lost
    VirtualVolume(const VirtualVolume&) = delete;
    VirtualVolume& operator=(const VirtualVolume&) = delete;

    [[nodiscard]] ServRc open(Mode mode); // servNotFound: there is no such volume
    [[nodiscard]] ServRc isNew(bool& is); // instead of open(): whether no volume has the name, not even a deleted one
    VirtualPlace place() const { return at; }
    [[nodiscard]] ServRc smServSetPos(VirtualPlace place, std::uint64_t skip = 0);

    [[nodiscard]] ServRc write(std::span<const std::byte> data);
    [[nodiscard]] ServRc endVirtualVolumeObject();
    [[nodiscard]] ServRc read(std::span<std::byte> data); // fills all of `data`; servNotFound: the volume has ended
    bool isUnreachable() const { return !session; }

private:
    struct Known;
    template <typename Work> ServRc persist(const Work& work);
    ServRc connect();
    ServRc restartVolumeSession(std::uint64_t lostNs, bool isFirst);
    std::string highName() const;
    std::string lowName(std::uint64_t object) const;
    ServRc specificArchiveQuery(std::uint64_t object, VolumeObject& found);
    ServRc findFirst();
    ServRc markVolumeForDeletion();
    ServRc markLeftoversForDeletion();
    ServRc storeObject();
    ServRc recordFirstObject();
    ServRc locate(std::uint64_t& size);
    ServRc startRetrieve(std::uint64_t needed);
    ServRc receive();
    ServRc drain();
    ServRc readNow(std::span<std::byte> data);

    const VirtualVolumeName name;
    const ThreadContext user = pkGetThreadContext();
    Mode mode = Mode::read;
    std::unique_ptr<VolumeSession> session;
    VirtualPlace at;
    std::unique_ptr<Known> known;

    std::vector<std::byte> held;

    bool isSending = false;
    int sendFailure = 0;
    std::span<const std::byte> piece; // received data in the session's buffer that was not read yet
    std::uint64_t ahead = 0;          // bytes per request; grows while the volume is read in order
    VirtualPlace coming;              // the place of the next byte that `piece` or the other server gives
};

// Deletes a volume, and returns at once. The data stays on the other server for the grace period.
void smDeleteVirtualVolumeSoon(const VirtualVolumeName& name);
void smEndVolumeDeletions(); // called when the server halts
