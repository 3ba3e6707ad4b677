// SHOW commands without operands, such as SHOW LOCKS.
#pragma once

#include "command/operands.h"

template <auto display> AdmRc show(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    display(cmd.out);
    return RC_OK;
}
