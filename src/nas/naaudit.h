// The part of paths and data movers in the audit of the database. Servers and nodes are known.
#pragma once

#include "db/audit.h"

[[nodiscard]] int naAudit(AuditControl& control); // 0, or why it could not go on
