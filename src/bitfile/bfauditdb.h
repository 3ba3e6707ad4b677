// The audit of stored files in the database, while the server does nothing else.
#pragma once

#include "db/audit.h"

[[nodiscard]] int bfAudit(AuditControl& control); // 0, or why it could not go on
