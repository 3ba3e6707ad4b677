// Commands that write changes of the database to its volumes, or hold changes back while the volumes are copied.
#include "admin/database/dbcommands.h"

#include <map>

#include "command/operands.h"
#include "db/buf.h"
#include "db/db.h"
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "output/stream.h"
#include "platform/mutex.h"
#include "session/session.h"

// Writes the database's changes to its volumes, or holds them back so that the volumes can be
// copied. QUIESCE TXNS stores its hold in a map under the session's number, so the hold outlives
// the command. RESTART TXNS, the end of the session or the halt takes it out again. The mutex
// guards only the map: a hold is moved out under it and destroyed after it is released.
static AdmRc takeCheckpoint(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    dbRequestCheckpoint();
    return RC_OK;
}

static AdmRc flush(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    bufFullFlush();
    outPrintf(cmd.out, "All changes are on the volumes of the database.~");
    return RC_OK;
}

// ---- QUIESCE TXNS, RESTART TXNS ------------------------------------------------------------------------------------

using Hold = std::unique_ptr<DbHold>;

static PkMutex mutex("holds of the database");
// The hold of each session; session 0 is the console. Null: another session has ended the hold.
static std::map<std::uint32_t, Hold> holders GUARDED_BY(mutex);

// Returns false at the halt. The test is made under the mutex, so that once the halt has begun and
// admEndHolds has emptied the map, no hold can be added behind it.
static bool keep(Hold& hold)
{
    const Locked lock(mutex);
    if (pkIsHalting()) return false;
    // If the session already had a hold, the swap passes it back to the caller, which destroys it
    // outside the mutex.
    holders[pkGetThreadContext().session].swap(hold);
    return true;
}

static AdmRc quiesce(AdmCmdDesc& cmd)
{
    static constexpr int tries = 3;
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    for (int i = 1; i <= tries && !pkIsHalting(); i++) {
        auto hold = std::make_unique<DbHold>();
        if (*hold && keep(hold)) {
            // The hold must come first: then no change can follow the flush, and the volumes stay
            // as they are while they are copied.
            bufFullFlush();
            outPrintf(cmd.out,
                      "All changes of the database are held back until RESTART TXNS, or until you leave. Until "
                      "then, give no command in this session that changes anything: it would wait for itself.~");
            return RC_OK;
        }
        hold = nullptr; // ends the hold: some transactions must make further changes before they can end
        outPrintf(cmd.out, "Some transactions have not ended yet (attempt %d of %d).~", i, tries);
    }
    outPrintf(cmd.out, "You hold nothing back.~");
    return RC_ERROR;
}

// Takes all holds from their sessions, so that the caller can end them without the mutex.
static std::map<std::uint32_t, Hold> takeAll()
{
    std::map<std::uint32_t, Hold> taken;
    const Locked lock(mutex);
    // The entries stay behind as nulls. If session 7 ends the hold of session 5, session 5 learns
    // of it at its own RESTART TXNS.
    for (auto& [session, hold] : holders) taken[session].swap(hold);
    return taken;
}

enum class Holding { none, ended, endedByOthers };

static Holding endHoldOf(std::uint32_t session, std::size_t& others)
{
    // Declared before the lock, so it is destroyed after the lock: the hold ends without the
    // mutex.
    Hold hold;
    const Locked lock(mutex);
    const auto at = holders.find(session);
    const bool isThere = at != holders.end();
    if (isThere) {
        hold = std::move(at->second);
        holders.erase(at);
    }
    others = static_cast<std::size_t>(
        std::count_if(holders.begin(), holders.end(), [](const auto& holder) { return holder.second != nullptr; }));
    return !isThere ? Holding::none : hold ? Holding::ended : Holding::endedByOthers;
}

static AdmRc restart(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    std::size_t others = 0;
    switch (endHoldOf(pkGetThreadContext().session, others)) {
    case Holding::endedByOthers:
        outPrintf(cmd.out, "Somebody else has let the changes go on before: what you copied may not fit together.~");
        return RC_ERROR;
    case Holding::ended:
        break;
    case Holding::none:
        // A session without an entry of its own ends everybody's holds. The count was taken before
        // that, so it is set to 0 for the message.
        takeAll();
        others = 0;
    }
    if (others > 0)
        outPrintf(cmd.out, "You hold nothing back any more, but %zu others still do.~", others);
    else
        outPrintf(cmd.out, "Work with the database goes on.~");
    return RC_OK;
}

// Removes the entry too, so that a later session with the same number finds nothing.
static void restartAtEnd(SmSession& sess)
{
    std::size_t others;
    endHoldOf(sess.sessNum, others);
}

void admEndHolds()
{
    // The returned map is a temporary and dies in this statement, so the holds end before the
    // mutex is locked again.
    takeAll();
    const Locked lock(mutex);
    holders.clear();
}

static const AdmCommands commands{
    {"CKPT", takeCheckpoint}, {"FLUSH", flush}, {"QUIESCE TXNS", quiesce}, {"RESTART TXNS", restart}};
static const bool isWatching = (smAtSessionEnd(restartAtEnd), true);
