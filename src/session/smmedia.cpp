// Keeps what a session waits for, one entry a storage pool. The time counts once, however many waits there are: it
// begins with the first of them and ends when the last one is over, be it that the volume came into use.
#include "session/smmedia.h"

#include <algorithm>
#include <tuple>

#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"

// ---- The entries ---------------------------------------------------------------------------------------------------

MediaWait* smMediaWaits::find(std::uint32_t pool)
{
    // The pointer leads into the vector, so it holds until an entry is added or removed or `note`
    // sorts.
    for (MediaWait& entry : pools)
        if (entry.pool == pool) return &entry;
    return nullptr;
}

// A new entry has no state and no waits yet; `begin` or `use` fills them in. The name is copied,
// since the record's views are good for the call alone.
MediaWait& smMediaWaits::findOrAdd(const MediaRecord& record)
{
    if (MediaWait* const entry = find(record.pool)) return *entry;
    MediaWait& entry = pools.emplace_back();
    entry.pool = record.pool;
    entry.poolName = record.poolName;
    return entry;
}

void smMediaWaits::remove(std::uint32_t pool)
{
    std::erase_if(pools, [pool](const MediaWait& entry) { return entry.pool == pool; });
}

// ---- Events --------------------------------------------------------------------------------------------------------

namespace
{
struct EventRow {
    enum { begins, ends, uses, releases } what;
    MediaState state;
};
} // namespace
// Indexed by the value of MediaEvent, so the rows must keep the order of that enum: useInput is 10
// and finds {uses, inputInUse}.
static constexpr EventRow events[] = {
    {EventRow::begins, MediaState::mountPointWait},   {EventRow::ends, MediaState::mountPointWait},
    {EventRow::begins, MediaState::inputMountWait},   {EventRow::ends, MediaState::inputMountWait},
    {EventRow::begins, MediaState::outputMountWait},  {EventRow::ends, MediaState::outputMountWait},
    {EventRow::begins, MediaState::inputAccessWait},  {EventRow::ends, MediaState::inputAccessWait},
    {EventRow::begins, MediaState::outputAccessWait}, {EventRow::ends, MediaState::outputAccessWait},
    {EventRow::uses, MediaState::inputInUse},         {EventRow::releases, MediaState::inputInUse},
    {EventRow::uses, MediaState::outputInUse},        {EventRow::releases, MediaState::outputInUse},
};

// False for mountPointWait as well, which has no direction of its own; `begin` therefore takes the
// direction of such a wait from the record.
static bool isInput(MediaState state)
{
    return state == MediaState::inputMountWait || state == MediaState::inputAccessWait ||
           state == MediaState::inputInUse;
}

// One entry can wait for input and output at once. Its state and start are then those of the later
// wait, while the two flags keep both directions.
const char* smMediaWaits::begin(MediaState state, const MediaRecord& record, std::uint64_t nowNs)
{
    const bool isMountPoint = state == MediaState::mountPointWait;
    const bool forInput = isMountPoint ? record.forInput : isInput(state);
    const bool forOutput = isMountPoint ? record.forOutput : !isInput(state);
    const MediaWait* const present = find(record.pool);
    // Both checks come before findOrAdd, so that a refused event leaves no new or half-changed
    // entry behind.
    if (present && forInput && present->waitsForInput) return "it waits for input from this pool already";
    if (present && forOutput && present->waitsForOutput) return "it waits for output to this pool already";

    MediaWait& entry = findOrAdd(record);
    entry.state = state;
    entry.sinceNs = nowNs;
    entry.waitsForInput |= forInput;
    entry.waitsForOutput |= forOutput;
    if (forInput) entry.input = isMountPoint ? record.inputClass : record.volume;
    if (forOutput) entry.output = isMountPoint ? record.outputClass : record.volume;
    return nullptr;
}

// The end of a wait for a mount point can come when the volume in it is in use already, which then stays noted.
void smMediaWaits::end(MediaState state, const MediaRecord& record)
{
    const MediaWait* const entry = find(record.pool);
    if (!entry) return;
    // `use` clears the flag of its direction. When useInput came before endMountPointWait for
    // input, this is false and the entry stays as inputInUse.
    const bool waits = (record.forInput && entry->waitsForInput) || (record.forOutput && entry->waitsForOutput);
    if (state != MediaState::mountPointWait || waits) remove(record.pool);
}

void smMediaWaits::use(MediaState state, const MediaRecord& record, std::uint64_t nowNs)
{
    MediaWait& entry = findOrAdd(record);
    // A further volume in the same state keeps the old start, so the time shown is that of the
    // state and not of the volume.
    if (entry.state != state) entry.sinceNs = nowNs;
    entry.state = state;
    (isInput(state) ? entry.waitsForInput : entry.waitsForOutput) = false;
    (isInput(state) ? entry.input : entry.output) = record.volume;
}

// Has no lock of its own: SmMediaEvent calls it under the session's mutex. The table picks the
// step, and the order of the entries and the waiting time are then brought up to date in one
// place.
const char* smMediaWaits::note(MediaEvent event, const MediaRecord& record, std::uint64_t nowNs)
{
    const EventRow& row = events[static_cast<std::size_t>(event)];
    const char* fault = nullptr;
    switch (row.what) {
    case EventRow::begins:
        fault = begin(row.state, record, nowNs);
        break;
    case EventRow::ends:
        end(row.state, record);
        break;
    case EventRow::uses:
        use(row.state, record, nowNs);
        break;
    case EventRow::releases:
        remove(record.pool);
        break;
    }
    // There is one entry a pool, so state and pool together give a definite order. References from
    // findOrAdd are stale after this.
    std::sort(pools.begin(), pools.end(), [](const MediaWait& first, const MediaWait& second) {
        return std::tie(first.state, first.pool) < std::tie(second.state, second.pool);
    });
    keepTime(nowNs);
    return fault;
}

// ---- The time ------------------------------------------------------------------------------------------------------

void smMediaWaits::keepTime(std::uint64_t nowNs)
{
    // A volume in use has its flag cleared and does not count as a wait, though its entry remains.
    const bool waits = std::any_of(pools.begin(), pools.end(),
                                   [](const MediaWait& entry) { return entry.waitsForInput || entry.waitsForOutput; });
    // Nothing to do while waits merely overlap. With one from second 5 to 9 and another from 7 to
    // 12, the clock starts at 5 and stops at 12, which adds 7 seconds and not 9.
    if (waits == isWaiting()) return;
    if (isWaiting()) pastWaitsNs += nowNs - waitStartNs;
    // Zero means that there is no wait, so `nowNs` must not be 0 when one begins.
    waitStartNs = waits ? nowNs : 0;
}

std::uint64_t smMediaWaits::waitedMs(std::uint64_t nowNs) const
{
    constexpr std::uint64_t millisecond = 1'000'000;
    // Divided after adding, so that parts of a millisecond add up: two waits of 0.6 ms give 1, not
    // 0. `nowNs` must not lie before the start of the present wait, or the unsigned difference
    // wraps.
    return (pastWaitsNs + (isWaiting() ? nowNs - waitStartNs : 0)) / millisecond;
}

// ---- Of a session --------------------------------------------------------------------------------------------------

static smMediaWaits& waitsOf(SESSDESC& sess)
{
    // Made when first needed; the caller holds the session's mutex, so two threads cannot both
    // make one.
    if (!sess.mediaWaits) sess.mediaWaits = std::make_shared<smMediaWaits>();
    return *sess.mediaWaits;
}

void SmMediaEvent(SESSDESC& sess, MediaEvent event, const MediaRecord& record)
{
    TRACE(SESSION, "session %u: media event %d for pool %u", sess.sessNum, static_cast<int>(event), record.pool);
    const char* fault = nullptr;
    {
        const Locked locked(sess.mutex);
        // The clock is read under the lock, so that events are noted in the order of their times
        // and keepTime never subtracts a later time from an earlier one.
        fault = waitsOf(sess).note(event, record, clockMonotonicNs());
    }
    // Written after the lock is released, so that output does not hold up others who need the
    // session.
    if (fault) outDiagf(HERE, "Session %u, media event %d: %s.~", sess.sessNum, static_cast<int>(event), fault);
}

smMediaWaits smGetMediaWaits(const SESSDESC& sess)
{
    const Locked locked(sess.mutex);
    return sess.mediaWaits ? *sess.mediaWaits : smMediaWaits();
}

void smSetWaitsForMounts(SESSDESC& sess, bool waits)
{
    const Locked locked(sess.mutex);
    // A session without an entry list has the default, true, so there is nothing to store; false
    // does need the object.
    if (waits && !sess.mediaWaits) return; // it does
    waitsOf(sess).waitsForMounts = waits;
}

bool SmInMediaWait(const SESSDESC& sess)
{
    const Locked locked(sess.mutex);
    return sess.mediaWaits && sess.mediaWaits->isWaiting();
}
