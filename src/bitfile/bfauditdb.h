// The part of stored files in the audit of the database. Nothing else works with the database meanwhile. It never
// deletes objects: what has lost its data is told by name.
#pragma once

#include "db/audit.h"

[[nodiscard]] int bfAudit(AuditControl& control); // 0, or why it could not go on
