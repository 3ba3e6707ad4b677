// SHOW SPIVARS: the pools that the Centera module has open.
#include "command/operands.h"
#include "device/centera/spicentera.h"

static AdmRc showModules(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    spiCenteraShow(cmd.out);
    return RC_OK;
}

static const AdmCommands commands{{"SHOW SPIVARS", showModules}};
