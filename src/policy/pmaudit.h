// The part of policy in the audit of the database. Nothing else works with the database meanwhile; nodes are known.
#pragma once

#include "db/audit.h"

[[nodiscard]] int pmAudit(AuditControl& control); // 0, or a TbRc: then nothing was changed
