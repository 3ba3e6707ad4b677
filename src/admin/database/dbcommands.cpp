// Commands that write the database out, and hold back all work with it while somebody copies its volumes. Who holds it
// back must not forget that: his session's end lets the work go on, as does the halt.
#include <atomic>

#include "command/operands.h"
#include "db/buf.h"
#include "db/db.h"
#include "kernel/pkthread.h"
#include "output/stream.h"
#include "session/session.h"

static AdmRc takeCheckpoint(admCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    dbRequestCheckpoint();
    return RC_OK;
}

static AdmRc flush(admCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    bufFullFlush();
    outPrintf(cmd.out, "All changes are on the volumes of the database.~");
    return RC_OK;
}

// ---- QUIESCE TXNS, RESTART TXNS ------------------------------------------------------------------------------------

static std::atomic<std::uint32_t> holder; // the session that holds the work back; 0: none, or the server's console

static AdmRc quiesce(admCmdDesc& cmd)
{
    static constexpr int tries = 3;
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    holder = pkGetThreadContext().session;
    for (int i = 1; i <= tries; i++) {
        if (dbQuiesceTxns()) {
            bufFullFlush();
            outPrintf(cmd.out, "All work with the database is held back until RESTART TXNS, or until you leave.~");
            return RC_OK;
        }
        outPrintf(cmd.out, "Some transactions have not ended yet (attempt %d of %d).~", i, tries);
    }
    outPrintf(cmd.out, "Nothing is held back.~");
    return RC_ERROR;
}

static AdmRc restart(admCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    dbResumeTxns();
    outPrintf(cmd.out, "Work with the database goes on.~");
    return RC_OK;
}

static void restartAtEnd(SESSDESC& sess)
{
    std::uint32_t number = sess.sessNum;
    if (holder.compare_exchange_strong(number, 0)) dbResumeTxns();
}

static constexpr AdmCommandRow rows[] = {
    {"CKPT", takeCheckpoint}, {"FLUSH", flush}, {"QUIESCE TXNS", quiesce}, {"RESTART TXNS", restart}};
static const bool areRegistered = (admRegisterCommands(rows), smAtSessionEnd(restartAtEnd), true);
