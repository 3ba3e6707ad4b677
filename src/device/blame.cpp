#include "device/blame.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "platform/clock.h"
#include "platform/mutex.h"

namespace
{
struct Suspicion : PvrFailure {
    bool isAgainstDrive = false, isAgainstVolume = false;
    bool isProven = false; // the volume was to blame
    std::uint64_t sinceNs = clockMonotonicNs();

    std::uint64_t ageNs() const { return clockMonotonicNs() - sinceNs; }
};
} // namespace

static constexpr std::uint64_t minuteNs = 60'000'000'000, weekNs = 7 * 24 * 60 * minuteNs;
static pkMutex mutex("&PVRV->blame");
static std::vector<Suspicion> all GUARDED_BY(mutex);

// Of the volume: in two drives, or again in the only one, which has worked with others meanwhile.
static bool isProof(const Suspicion& before, const PvrFailure& now)
{
    if (!before.isAgainstVolume || before.volume != now.volume || before.work != now.work) return false;
    return before.isProven || before.device != now.device || (now.hasNoOtherDrive && !before.isAgainstDrive);
}

PvrBlame pvrBlame(const PvrFailure& now)
{
    const auto isAny = [](auto is) REQUIRES(mutex) { return std::any_of(all.begin(), all.end(), is); };
    const Locked lock(mutex);
    std::erase_if(all, [](const Suspicion& one) { return one.ageNs() > weekNs; });
    const bool isVolumes = isAny([&](const Suspicion& one) { return isProof(one, now); });
    const bool isDrives = !isVolumes && !now.isOfCartridge && isAny([&](const Suspicion& one) {
        return one.isAgainstDrive && one.device == now.device && one.volume != now.volume;
    });
    std::erase_if(all, [&](const Suspicion& one) { // what it says now, and all that is explained
        return one.device == now.device && (isDrives || (one.volume == now.volume && one.work == now.work));
    });
    if (isDrives) return PvrBlame::drive;
    all.push_back({now, !now.isOfCartridge, !now.volume.empty(), isVolumes});
    return isVolumes ? PvrBlame::volume : PvrBlame::nobody;
}

void pvrHasWorked(const std::string& device, const std::string& volume, PvrWork work)
{
    const Locked lock(mutex);
    for (Suspicion& one : all) {
        if (one.work > work) continue;
        if (one.device == device) one.isAgainstDrive = false;
        if (one.volume == volume && one.work != PvrWork::read) one.isAgainstVolume = false;
    }
    std::erase_if(all, [](const Suspicion& one) { return !one.isAgainstDrive && !one.isAgainstVolume; });
}

bool pvrIsDoubtful(const std::string& volume)
{
    const Locked lock(mutex);
    return std::any_of(all.begin(), all.end(), [&volume](const Suspicion& one) {
        return one.volume == volume && one.hasNoOtherDrive && one.isAgainstDrive && one.ageNs() < minuteNs;
    });
}
