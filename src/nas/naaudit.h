// Audits paths and data movers in the database. The directories of servers and nodes must be loaded.
#pragma once

#include "db/audit.h"

[[nodiscard]] int naAudit(AuditControl& control); // 0, or why it could not go on
