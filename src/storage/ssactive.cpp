/*
 * Keeps the list of running stores and retrievals. An SsActive enters itself when constructed and
 * leaves when destroyed; one mutex guards the list, the numbering and the segments.
 */
#include "storage/ssactive.h"

#include <list>

#include "platform/mutex.h"

static PkMutex mutex("active transfers");
static std::list<const SsActive*> active GUARDED_BY(mutex);

SsActive::SsActive(bool isStored, std::int32_t pool, std::uint64_t group)
    : activity{0, isStored, pool, group, 0, pkGetThreadContext()}
{
    static std::uint32_t last GUARDED_BY(mutex) = 0;
    const Locked lock(mutex);
    activity.number = ++last;
    active.push_back(this);
}

SsActive::~SsActive()
{
    const Locked lock(mutex);
    active.remove(this);
}

void SsActive::read(const SsSegment& segment)
{
    const Locked lock(mutex);
    activity.segment = segment;
}

std::vector<SsActivity> ssListActivities()
{
    std::vector<SsActivity> all;
    const Locked lock(mutex);
    for (const SsActive* const one : active) {
        all.push_back(one->activity);
        // The byte count is a separate atomic, so that counting needs no mutex.
        all.back().bytes = one->moved;
    }
    return all;
}
