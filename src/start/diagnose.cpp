// The start mode DIAGNOSE, for a server that does not start.
#include "start/diagnose.h"

#include "command/operands.h"
#include "db/dbshow.h"
#include "log/lvm.h"
#include "start/engine.h"
#include "start/startmode.h"

namespace
{
struct Diagnosis {
    unsigned action = 0;
    // Optional because page 0 can be asked for, so no number is left to mean that none was given.
    std::optional<std::uint32_t> dbPage, logPage;
    std::string lsn;
    unsigned count = 5;
};
} // namespace

static int showVolumes(const Diagnosis& wanted)
{
    // The table is shown only when no page is wanted. If both pages are, the database page comes
    // first, and a failure there ends with 1 before the log page is read.
    if (!wanted.dbPage && !wanted.logPage) lvmShowTable(nullptr, LvmTable::all);
    if (wanted.dbPage && lvmShowPage(nullptr, lvDb, *wanted.dbPage) != lvmOk) return 1;
    return wanted.logPage && lvmShowPage(nullptr, lvLog, *wanted.logPage) != lvmOk;
}

static int show(const Diagnosis& wanted)
{
    switch (wanted.action) {
    case 0:
        return showVolumes(wanted);
    case 1:
        dbShowCheckpointRecords(nullptr);
        return 0;
    case 2:
        lvmShowPageLsns(nullptr, wanted.lsn);
        return 0;
    // This is action 3, as runDiagnose() admits only 0 to 3.
    default:
        dbShowActivityLogPages(nullptr, wanted.count);
        return 0;
    }
}

int runDiagnose(StartRequest& request)
{
    // lvmNullPage is no page that can be shown, so the highest number allowed is one less.
    constexpr std::uint32_t most = lvmNullPage - 1;
    AdmCmdDesc cmd;
    cmd.name = "DIAGNOSE";
    Diagnosis wanted;
    // All operands are checked before lookAtVolumes() is called, so that a wrong one gives 2
    // without a look at the volumes.
    if (readModeCommand(request, cmd) != RC_OK || admOperands(cmd, 1, {aNumber(wanted.action, 0, 3)},
                                                              {{"DBPAGE", aNumber(wanted.dbPage, 0, most)},
                                                               {"LOGPAGE", aNumber(wanted.logPage, 0, most)},
                                                               {"LSN", aText(wanted.lsn, 40)},
                                                               {"COUNT", aNumber(wanted.count, 1, 9999)}}) != RC_OK)
        return 2;
    return lookAtVolumes(request, [&] { return show(wanted); });
}
