// What the commands on paths and data movers share.
#pragma once

#include "admin/admchange.h"
#include "nas/na.h"

// How the catalogue's answers are told that any of these commands can get.
[[nodiscard]] AdmRc naReply(const admCmdDesc& cmd, NaRc rc);
