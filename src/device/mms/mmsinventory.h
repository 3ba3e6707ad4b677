// The volumes that are in libraries: their rows, and who works with one of them just now. Each routine that changes
// rows does so in a transaction of its own.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "device/mms/mms.h"

[[nodiscard]] MmsRc MmsFetchLibVolume(tmTxnDesc* txn, LibVolume& row); // by its key; mmsVolumeIsNotThere
[[nodiscard]] MmsRc MmsFindLibVolume(LibVolume& row);                  // the same, without a transaction of the caller
[[nodiscard]] MmsRc MmsListLibVolumes(const std::string& library, std::vector<LibVolume>& all); // by their names
[[nodiscard]] MmsRc MmsInsertInvEntry(const LibVolume& row);                                    // mmsVolumeIsThere
[[nodiscard]] MmsRc MmsUpdateInvEntry(const std::string& library, const std::string& volume,
                                      const std::function<void(LibVolume&)>& change); // mmsVolumeIsNotThere
void MmsFollowStatus(const LibVolume& row); // for who has changed it without that: tells the library's manager
[[nodiscard]] MmsRc MmsDeleteInvEntry(const std::string& library, const std::string& volume);

void MmsAgeSwapPriorities(); // once a day

enum class MmsVolumeUse { checkin, checkout, update, label, mount, cleaning };

class MmsVolReservation // nobody else moves or changes the volume while somebody has it
{
public:
    MmsVolReservation() = default;
    ~MmsVolReservation() { release(); }
    MmsVolReservation(MmsVolReservation&& other) noexcept
        : library(std::exchange(other.library, {})), volume(std::exchange(other.volume, {}))
    {
    }
    MmsVolReservation& operator=(MmsVolReservation&& other) noexcept;

    // mmsVolumeMoves: it is being checked in or out; mmsVolumeInUse. A volume that is idle in a drive is dismounted for
    // its check-out.
    [[nodiscard]] MmsRc obtain(const std::string& library, const std::string& volume, MmsVolumeUse use);
    // The same; tells the operators when it cannot be had, as refused to `operation`.
    [[nodiscard]] bool obtainFor(const char* operation, const std::string& library, const std::string& volume,
                                 MmsVolumeUse use);
    void release();
    void keep(); // it lasts longer than this object, until endKept
    static void endKept(const std::string& library, const std::string& volume);

private:
    std::string library{}, volume{};
};
// From the device configuration file, for a server without its database.
void MmsPutLibVolume(LibVolume row);
bool MmsIsVolumeCheckingInOut(const std::string& library, const std::string& volume);
