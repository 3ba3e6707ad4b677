// Who may work in a SCSI library at the same time as who.
#include <array>
#include <list>
#include <map>

#include "device/mms/mms_private.h"
#include "device/mms/scsi/scsilibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/mutex.h"

static constexpr std::size_t kinds = 7;
// A row for what wants to begin, a column for what others do or wait for.
static constexpr bool goesWith[kinds][kinds] = {
    //                                 start  audit  checkin search checkout mount dismount
    /* start */ {false, false, false, false, false, false, false},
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
    std::list<ScsiWork> waiting{};
    int mounted = 0;         // volumes
    unsigned preparedIn = 0; // start of the server: later ones find anything in the drives
};
} // namespace

static pkMutex mutex("&cfgP->mutex");
static pkCondition changed("&waitP->readyCond");
static std::map<std::string, State> states GUARDED_BY(mutex);

static bool goTogether(ScsiWork wanted, ScsiWork other)
{
    return goesWith[static_cast<std::size_t>(wanted)][static_cast<std::size_t>(other)];
}

// `last`: where those end who came before. An audit waits until no volume is mounted, and who has one may need another.
static bool mayStart(const State& state, ScsiWork work, std::list<ScsiWork>::const_iterator last)
{
    for (std::size_t i = 0; i < kinds; i++)
        if (state.running[i] && !goTogether(work, static_cast<ScsiWork>(i))) return false;
    for (auto one = state.waiting.begin(); one != last; ++one)
        if (!goTogether(work, *one) && !(work == ScsiWork::mount && *one == ScsiWork::audit)) return false;
    return work != ScsiWork::audit || !state.mounted;
}

static MmsRc waitForTurn(const std::string& library, ScsiWork work, const std::function<bool()>& isUnwanted)
{
    static constexpr std::uint32_t lookAgainMs = 500;
    const Locked lock(mutex);
    State& state = states[library];
    const auto me = state.waiting.insert(state.waiting.end(), work);
    bool isCancelled = false;
    while (!isCancelled && !mayStart(state, work, me)) {
        (void)changed.waitFor(mutex, lookAgainMs);
        const Unlocked unlocked(mutex);
        isCancelled = isUnwanted();
    }
    state.waiting.erase(me);
    if (!isCancelled) state.running[static_cast<std::size_t>(work)]++;
    changed.broadcast(); // others may have waited behind this one
    return isCancelled ? mmsCancelled : mmsOk;
}

static bool isPrepared(const std::string& library)
{
    const Locked lock(mutex);
    return states[library].preparedIn == mmsRun();
}

static MmsRc prepare(const std::string& library, const std::function<bool()>& isUnwanted)
{
    if (isPrepared(library)) return mmsOk;
    ScsiActivity start;
    if (const MmsRc rc = start.begin(library, ScsiWork::start, isUnwanted)) return rc;
    if (isPrepared(library)) return mmsOk; // by somebody who came before
    if (const MmsRc rc = ScsiPrepareLibrary(library)) return rc;
    if (const MmsRc rc = ScsiFindScratch(library)) return rc;
    const Locked lock(mutex);
    states[library].preparedIn = mmsRun();
    return mmsOk;
}

MmsRc ScsiActivity::begin(const std::string& ofLibrary, ScsiWork what, const std::function<bool()>& isUnwanted)
{
    end();
    if (what != ScsiWork::start)
        if (const MmsRc rc = prepare(ofLibrary, isUnwanted)) return rc;
    if (const MmsRc rc = waitForTurn(ofLibrary, what, isUnwanted)) return rc;
    library = ofLibrary;
    work = what;
    return mmsOk;
}

void ScsiActivity::end()
{
    if (library.empty()) return;
    const Locked lock(mutex);
    states[std::exchange(library, {})].running[static_cast<std::size_t>(work)]--;
    changed.broadcast();
}

void ScsiCountMounted(const std::string& library, int more)
{
    const Locked lock(mutex);
    states[library].mounted += more;
    changed.broadcast();
}
