// Audits paths and data movers in the database. The directory of servers must be loaded.
#pragma once

#include "db/audit.h"

[[nodiscard]] int naAudit(AuditControl& control); // 0, or the reason why the audit ended early
