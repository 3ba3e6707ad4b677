// The audit of the space maps: they are rebuilt from the pages of all tables and bit vectors. Pages are freed only if
// every object could be read completely.
#include <algorithm>
#include <functional>

#include "db/audit.h"
#include "db/db_private.h"
#include "db/dbsmp.h"
#include "db/tb.h"
#include "db/tbtree.h"
#include "messages/db.h"
#include "output/stream.h"

using Pages = std::vector<bool>; // by address

// Both lists must be equally long, since the second is read without a check of its size.
static std::size_t countOnlyIn(const Pages& these, const Pages& others)
{
    std::size_t count = 0;
    for (std::size_t page = 0; page < these.size(); page++) count += these[page] && !others[page];
    return count;
}

// Bit n stands for the page at the map's own address plus n, so bit 0 is the map page itself. The
// count of zero bits is set along with the bits, so that the two agree.
static void setMap(BufPage& page, const Pages& taken)
{
    DbSmp map(page.data());
    int free = 0;
    for (int bit = 0; bit < static_cast<int>(dbSmpPages); bit++) {
        const bool isTaken = taken[page.address() + static_cast<PageAddr>(bit)];
        map.setAllocated(bit, isTaken);
        free += !isTaken;
    }
    map.setZeroBits(free);
    map.setLowZero(std::max(map.firstClear(), 1));
}

static int correctMap(std::uint32_t group, const Pages& taken)
{
    TmTxn txn(HERE);
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return tmAborted;
    if (!dbLogRoom(*participant, 2 * lvmPageSize)) return dbNoLogSpace;
    {
        // At the closing brace the latch on the map goes first, then the work, so both are over
        // before txn.end().
        const DbWork work(*participant);
        BufPage map = dbLatchMap(*participant, group);
        setMap(map, taken);
        dbLogMap(*participant, map);
    }
    return txn.end();
}

// Each map that differs gets a transaction of its own, so an error leaves the earlier maps
// corrected. The size of `taken` must be a multiple of dbSmpPages, or the last comparison would
// run past its end.
static int correctMaps(const Pages& before, const Pages& taken)
{
    for (std::size_t first = 0; first < taken.size(); first += dbSmpPages) {
        const auto at = static_cast<std::ptrdiff_t>(first);
        if (std::equal(taken.begin() + at, taken.begin() + at + dbSmpPages, before.begin() + at)) continue;
        if (const int rc = correctMap(static_cast<std::uint32_t>(first / dbSmpPages), taken)) return rc;
    }
    return 0;
}

int dbAudit(AuditControl& control)
try {
    control.tell(DB_AUDIT_BEGIN);
    int damages = 0;
    const Pages used = dbUsedPages(nullptr, damages), before = dbTakenPages(nullptr, damages);
    if (damages > 0) control.found(DB_AUDIT_DAMAGED, damages);
    // After a damage `used` is incomplete: a page missing there may belong to an unreadable
    // object, so none counts as lost. Unmarked pages were seen in use and count anyway.
    const std::size_t lost = damages > 0 ? 0 : countOnlyIn(before, used), unmarked = countOnlyIn(used, before);
    if (lost + unmarked > 0 && control.found(DB_AUDIT_MAPS_WRONG, DB_AUDIT_MAPS_WRONG_FIX, lost, unmarked)) {
        Pages taken = used;
        if (damages > 0) std::transform(used.begin(), used.end(), before.begin(), taken.begin(), std::logical_or<>());
        if (const int rc = correctMaps(before, taken)) return rc;
    }
    // An error from correctMaps has returned above, so the audit stays needed then.
    if (damages == 0 && (control.fix || lost + unmarked == 0)) dbSetAuditNeeded(false);
    return 0;
} catch (const DbPageLost&) { // reported already
    return tbNotAvailable;
}

bool auditUntilSound(AuditControl& control, const std::function<bool()>& audit)
{
    static constexpr int mostRounds = 6;
    for (int round = 1;; round++) {
        // Only the last round decides: with 3 corrections in round 1 and no faults in round 2, the
        // result is true.
        control.faults = control.corrections = 0;
        if (!audit()) return false;
        if (!control.corrections) return control.faults == 0;
        if (round == mostRounds) return false;
        outPrintf(nullptr, "%s: looking again, since faults were corrected: %d.~", control.name, control.corrections);
    }
}
