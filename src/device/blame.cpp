#include "device/blame.h"

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/mutex.h"

namespace
{
struct Suspicion : PvrFailure {
    bool isAgainstDrive = !isOfCartridge, isAgainstVolume = !volume.empty();
    bool isProven = false; // the volume is bad: nothing speaks against the drive, and other places need no second one
    bool wasAsked = false;
    std::uint64_t sinceNs = clockMonotonicNs();

    std::uint64_t ageNs() const { return clockMonotonicNs() - sinceNs; }
    bool isDrives() const { return isAgainstDrive && !isProven; }
    bool isOf(const PvrFailure& now) const { return volume == now.volume && work == now.work; }
};
} // namespace

static constexpr std::uint64_t minuteNs = 60'000'000'000;
static pkMutex mutex("suspected drives");
static std::vector<Suspicion> all GUARDED_BY(mutex);

// One that cannot be written loses little by that: its files are still there.
static bool isVolumes(const PvrFailure& now) REQUIRES(mutex)
{
    const bool needsOther = now.work != PvrWork::write && now.hasOtherDrive;
    return std::any_of(all.begin(), all.end(), [&](const Suspicion& one) {
        const bool isProof = one.device != now.device || (!one.isAgainstDrive && !needsOther);
        const bool isBad = (one.isProven && now.isOfCartridge) || (one.block == now.block && isProof);
        return one.isAgainstVolume && one.isOf(now) && isBad;
    });
}

static bool isDrives(const PvrFailure& now) REQUIRES(mutex)
{
    if (now.work == PvrWork::write && !now.isOfDrive) return false; // it can still read
    const std::size_t most = now.isOfDrive ? 1 : 2;                 // volumes that may be bad one after the other
    std::set<std::string> volumes;
    for (const Suspicion& one : all)
        if (one.isDrives() && one.device == now.device) volumes.insert(one.volume);
    return volumes.size() > most;
}

PvrBlame pvrBlame(const PvrFailure& now)
{
    const Locked lock(mutex);
    std::erase_if(all, [](const Suspicion& one) { return one.ageNs() > 10 * minuteNs; });
    const bool isBad = isVolumes(now);
    std::erase_if(all, [&now](const Suspicion& one) {
        return one.device == now.device && one.isOf(now) && one.block == now.block;
    });
    all.push_back({now});
    if (isBad) {
        for (Suspicion& one : all)
            if (one.volume == now.volume) one.isProven = true, one.sinceNs = all.back().sinceNs;
        return PvrBlame::volume;
    }
    if (!isDrives(now)) return PvrBlame::nobody;
    std::erase_if(all, [&now](const Suspicion& one) { return one.device == now.device; });
    return PvrBlame::drive;
}

void pvrHasWorked(const std::string& device, const std::string& volume, PvrWork work, std::uint32_t block)
{
    const Locked lock(mutex);
    for (Suspicion& one : all) {
        if (one.device == device && one.work <= work) one.isAgainstDrive = false;
        if (one.volume == volume && one.work <= work && one.block == block) one.isAgainstVolume = false;
    }
    std::erase_if(all, [](const Suspicion& one) { return !one.isAgainstDrive && !one.isAgainstVolume; });
}

bool pvrIsDoubtful(const std::string& volume, bool once)
{
    const Locked lock(mutex);
    bool is = false;
    for (Suspicion& one : all)
        if (one.volume == volume && one.isDrives() && one.ageNs() < minuteNs)
            is |= !std::exchange(one.wasAsked, true) || !once;
    return is;
}
