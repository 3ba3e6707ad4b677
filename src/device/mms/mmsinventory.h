// The volumes in libraries: their rows and reservations. Each routine that changes rows does so in its own transaction.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "device/mms/mms.h"

// Does the work in a transaction of its own that has locked the tables of all libraries, and `before` that it does so.
using MmsTxnWork = std::function<MmsRc(TmTxnDesc*)>;
[[nodiscard]] MmsRc mmsInTxn(LockMode mode, const MmsTxnWork& work, const MmsTxnWork& before = {});

[[nodiscard]] MmsRc mmsFetchLibVolume(TmTxnDesc* txn, LibVolume& row); // by its key
[[nodiscard]] MmsRc mmsFindLibVolume(LibVolume& row);                  // the same, without a transaction of the caller
[[nodiscard]] MmsRc mmsListLibVolumes(const std::string& library, std::vector<LibVolume>& all); // ordered by name
[[nodiscard]] MmsRc mmsInsertInvEntry(const LibVolume& row);
[[nodiscard]] MmsRc mmsUpdateInvEntry(const std::string& library, const std::string& volume,
                                      const std::function<void(LibVolume&)>& change);
void mmsFollowStatus(const LibVolume& row); // tells the library's manager the volume's status
[[nodiscard]] MmsRc mmsDeleteInvEntry(const std::string& library, const std::string& volume);

void mmsAgeSwapPriorities(); // called once a day
// Lets this server write over all free volumes in libraries that it shares, whatever they hold.
void mmsCountAllAsMounted();

enum class MmsVolumeUse { checkin, checkout, update, label, mount, cleaning };

class MmsVolReservation // while it exists, the volume cannot be reserved again
{
public:
    MmsVolReservation() = default;
    ~MmsVolReservation() { release(); }
    MmsVolReservation(MmsVolReservation&& other) noexcept
        : library(std::exchange(other.library, {})), volume(std::exchange(other.volume, {}))
    {
    }
    MmsVolReservation& operator=(MmsVolReservation&& other) noexcept;

    // Reserves the volume. mmsVolumeMoves: it is being checked in or out. For a check-out or a mount, a volume that is
    // idle in a drive is dismounted first. A mount waits until `untilNs` for others that use the volume, but not for
    // this server: a client that is refused can have the server read it.
    [[nodiscard]] MmsRc obtain(const std::string& library, const std::string& volume, MmsVolumeUse use,
                               std::uint64_t untilNs = 0);
    // Reserves the volume. If that fails, tells the operators that `operation` is refused.
    [[nodiscard]] bool obtainFor(const char* operation, const std::string& library, const std::string& volume,
                                 MmsVolumeUse use, std::uint64_t untilNs = 0);
    void release();
    void keep(); // keeps the reservation when this object ends, until endKept() is called
    static void endKept(const std::string& library, const std::string& volume);

private:
    std::string library{}, volume{};
};
// Stores the row in memory, for a server without its database.
void mmsPutLibVolume(LibVolume row);
bool mmsIsVolumeCheckingInOut(const std::string& library, const std::string& volume);
