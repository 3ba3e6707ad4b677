// The audit of the scheduler's tables.
#pragma once

#include "db/audit.h"

[[nodiscard]] int csAudit(AuditControl& control); // 0, or a TbRc: why it could not go on
