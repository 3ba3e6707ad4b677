/*
 * Keeps a list of recent failures and judges each new one by it. pvrBlame() compares a failure
 * with the list and adds it unless the volume is to blame; pvrHasWorked() takes back what a later
 * success disproves; pvrIsDoubtful() looks for entries of a volume. The marks isAgainstDrive and
 * isAgainstVolume of an entry are cleared separately, and one mutex guards the list.
 */
#include "device/blame.h"

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/mutex.h"

namespace
{
struct Failure : PvrFailure {
    bool isAgainstDrive = !isOfCartridge, isAgainstVolume = true; // whether the failure still counts against them
    bool isProven = false;                                        // the volume is known to be bad
    bool wasAsked = false;
    std::uint64_t sinceNs = clockMonotonicNs();

    bool isSame(const PvrFailure& now) const { return volume == now.volume && work == now.work && block == now.block; }
    bool proves(const PvrFailure& now) const
    {
        if (volume.empty() || volume != now.volume) return false;
        if (isProven && now.isOfCartridge) return true; // a volume that is known to be bad is to blame at once
        // In the same drive a repeated failure proves nothing while the drive is suspected or
        // another drive could try the volume.
        return isAgainstVolume && isSame(now) && (device != now.device || !(isAgainstDrive || now.hasOtherDrive));
    }
};
} // namespace

static PkMutex mutex("failures of drives");
static std::vector<Failure> all GUARDED_BY(mutex);

PvrBlame pvrBlame(const PvrFailure& now)
{
    static constexpr std::size_t most = 2; // with more failed volumes than this the drive is bad
    const Locked lock(mutex);
    if (std::any_of(all.begin(), all.end(), [&now](const Failure& one) { return one.proves(now); })) {
        // Failures of a proven volume no longer count against the drives that met them.
        for (Failure& one : all)
            if (one.volume == now.volume) one.isProven = true, one.isAgainstDrive = false;
        return PvrBlame::volume;
    }
    // A repeated failure replaces its older entry, which renews its time.
    std::erase_if(all, [&now](const Failure& one) { return one.device == now.device && one.isSame(now); });
    all.push_back({now});
    std::set<std::string> volumes;
    for (const Failure& one : all)
        if (one.isAgainstDrive && one.device == now.device) volumes.insert(one.volume);
    if (volumes.size() <= most) return PvrBlame::nobody;
    // The count for this drive starts afresh after the verdict.
    std::erase_if(all, [&now](const Failure& one) { return one.device == now.device; });
    return PvrBlame::drive;
}

void pvrHasWorked(const std::string& device, const std::string& volume, PvrWork work, std::uint32_t block)
{
    static constexpr std::uint64_t hourNs = 3'600'000'000'000;
    const Locked lock(mutex);
    for (Failure& one : all) {
        // A read does not clear a failed write, but a write clears both.
        if (one.work > work) continue;
        if (one.device == device) one.isAgainstDrive = false;
        if (one.volume == volume && (one.block == block || !one.block)) one.isAgainstVolume = false;
    }
    std::erase_if(all, [](const Failure& one) {
        return !(one.isAgainstDrive || one.isAgainstVolume) || clockMonotonicNs() - one.sinceNs > hourNs;
    });
}

bool pvrIsDoubtful(const std::string& volume, bool once)
{
    const Locked lock(mutex);
    // count_if visits the whole list, so one call marks each matching failure as asked; stopping
    // at the first would leave others for later calls.
    return std::count_if(all.begin(), all.end(), [&](Failure& one) {
        return one.isAgainstDrive && one.volume == volume && (!std::exchange(one.wasAsked, true) || !once);
    });
}
