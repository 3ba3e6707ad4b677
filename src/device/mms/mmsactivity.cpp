// Which work can go on at the same time in a library that moves its cartridges itself.
#include <algorithm>
#include <array>
#include <list>
#include <map>
#include <set>

#include "device/mms/mms_private.h"
#include "device/mms/mmsrobot.h"
#include "device/mms/mmsvolumes.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"

static constexpr std::size_t kinds = 7;
// Rows: the work that is to begin. Columns: the work that goes on, or waits.
static constexpr bool compatibleWork[kinds][kinds] = {
    //                                 alone  audit  checkin search checkout mount dismount
    /* alone */ {false, false, false, false, false, false, false},
    /* audit */ {false, false, false, false, false, false, true},
    /* checkin */ {false, false, false, false, false, true, true},
    /* search */ {false, false, false, false, false, true, true},
    /* checkout */ {false, false, false, false, false, true, true},
    /* mount */ {false, false, true, true, true, true, true},
    /* dismount */ {false, true, true, true, true, true, true}};

namespace
{
struct State { // of a library
    std::array<int, kinds> running{};
    std::list<MmsWork> waiting{};
    std::uint64_t auditFirstUntilNs = 0; // until then a waiting audit comes before stores
    int mounted = 0;
    unsigned preparedIn = 0; // mmsRun() when the library was last prepared
};
} // namespace

static PkMutex mutex("work in libraries");
static PkCondition changed;
static std::map<std::string, State> states GUARDED_BY(mutex);

static bool goTogether(MmsWork wanted, MmsWork other)
{
    return compatibleWork[static_cast<std::size_t>(wanted)][static_cast<std::size_t>(other)];
}

// Whether the work can begin: no work that excludes it is running, or waits before `last`. A mount does not wait for an
// audit that has not begun: the audit waits for the users of mount points, who may need this mount. A dismount waits
// only for running work, since the audit itself dismounts idle volumes while it waits.
static bool mayStart(const State& state, MmsWork work, std::list<MmsWork>::const_iterator last)
{
    for (std::size_t i = 0; i < kinds; i++)
        if (state.running[i] && !goTogether(work, static_cast<MmsWork>(i))) return false;
    for (auto one = state.waiting.begin(); one != last && work != MmsWork::dismount; ++one)
        if (!goTogether(work, *one) && !(work == MmsWork::mount && *one == MmsWork::audit)) return false;
    return work != MmsWork::audit || !state.mounted;
}

static MmsRc waitForTurn(const std::string& library, MmsWork work, const std::function<void()>& meanwhile)
{
    static constexpr std::uint32_t lookAgainMs = 500;
    const Locked lock(mutex);
    State& state = states[library];
    const auto me = state.waiting.insert(state.waiting.end(), work);
    if (work == MmsWork::audit && std::count(state.waiting.begin(), state.waiting.end(), work) == 1)
        state.auditFirstUntilNs = clockMonotonicNs() + 5 * nsPerMinute;
    bool isCancelled = false;
    while (!isCancelled && !mayStart(state, work, me)) {
        (void)changed.waitFor(mutex, lookAgainMs);
        const Unlocked unlocked(mutex);
        if (meanwhile) meanwhile();
        isCancelled = tmCanLeave();
    }
    state.waiting.erase(me);
    if (!isCancelled) state.running[static_cast<std::size_t>(work)]++;
    changed.broadcast();
    return isCancelled ? mmsCancelled : mmsOk;
}

static bool isPrepared(const std::string& library)
{
    const Locked lock(mutex);
    return states[library].preparedIn == mmsRun();
}

// Corrects which volumes are scratch volumes, by the pools and the volume history. This is only done before the first
// work after a start: later, a volume that is recorded nowhere can belong to a backup that is still being written.
static MmsRc findScratch(const std::string& library)
{
    std::vector<LibVolume> all;
    std::set<std::string> used;
    if (const MmsRc rc = mmsListLibVolumes(library, all)) return rc;
    if (const MmsRc rc = mmsHasTables() ? mmsListUsedVolumes(library, used) : mmsOk) return rc;
    for (const LibVolume& volume : all) {
        if (volume.status == LibVolumeStatus::scratch && used.contains(volume.name))
            (void)mmsUpdateInvEntry(library, volume.name, mmsMakePrivate);
        const bool wasScratch = volume.statusBefore == static_cast<std::uint32_t>(LibVolumeStatus::scratch);
        const bool isWritten = volume.mediaCode == mmsWormMedium && volume.lastUse; // and can be so only once
        if (!wasScratch || volume.status != LibVolumeStatus::inPrivate || isWritten) continue;
        if (!mmsIsVolumeUsed(volume.name)) (void)mmsUpdateInvEntry(library, volume.name, mmsMakeScratch);
    }
    return mmsOk;
}

MmsRc MmsActivity::prepare(const std::string& ofLibrary)
{
    if (isPrepared(ofLibrary)) return mmsOk;
    MmsActivity start;
    if (const MmsRc rc = start.enter(ofLibrary, MmsWork::alone)) return rc;
    if (isPrepared(ofLibrary)) return mmsOk; // another thread has prepared the library
    const LibraryPointer found = mmsFindLibDesc(ofLibrary);
    if (!found) return mmsNoLibrary;
    if (const MmsRc rc = mmsTypeOf(found->type).prepare(ofLibrary)) return rc;
    if (const MmsRc rc = findScratch(ofLibrary)) return rc;
    const Locked lock(mutex);
    states[ofLibrary].preparedIn = mmsRun();
    return mmsOk;
}

MmsRc MmsActivity::enter(const std::string& ofLibrary, MmsWork what, const std::function<void()>& meanwhile)
{
    if (const MmsRc rc = waitForTurn(ofLibrary, what, meanwhile)) return rc;
    library = ofLibrary;
    work = what;
    return mmsOk;
}

MmsRc MmsActivity::begin(const std::string& ofLibrary, MmsWork what, const std::function<void()>& meanwhile)
{
    end();
    if (const MmsRc rc = prepare(ofLibrary)) return rc;
    return enter(ofLibrary, what, meanwhile);
}

void MmsActivity::end()
{
    if (library.empty()) return;
    const Locked lock(mutex);
    states[std::exchange(library, {})].running[static_cast<std::size_t>(work)]--;
    changed.broadcast();
}

void mmsCountMounted(const std::string& library, int more)
{
    const Locked lock(mutex);
    states[library].mounted += more;
    changed.broadcast();
}

bool mmsIsAuditFirst(const std::string& library)
{
    const Locked lock(mutex);
    const State& state = states[library];
    const auto mounts = state.running.begin() + static_cast<int>(MmsWork::mount);
    return clockMonotonicNs() < state.auditFirstUntilNs &&
           std::count(state.waiting.begin(), state.waiting.end(), MmsWork::audit) &&
           std::count(state.running.begin(), mounts, 0) == mounts - state.running.begin();
}

void mmsStartLibrary(const std::string& library, Message<Text> done, Message<Text, Int> again, Message<Text> failed)
{
    static constexpr int most = 2, minutes = 2;
    static constexpr std::uint32_t pauseMs = 1000, pauses = 120;
    for (int i = 1;; i++) {
        MmsActivity activity; // the first activity prepares the library
        const MmsRc rc = activity.begin(library, MmsWork::dismount);
        if (!rc) return outMsgf(done, library);
        if (rc == mmsCancelled) return;
        if (i == most || rc == mmsLibraryOffline) return outMsgf(failed, library);
        outMsgf(again, library, minutes);
        for (std::uint32_t second = 0; second < pauses; second++)
            if (pkDelayThread(pauseMs)) return;
    }
}
