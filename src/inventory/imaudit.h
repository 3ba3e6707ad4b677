// The part of the inventory in the audit of the database. Nothing else works with the database meanwhile. The audit of
// stored files comes before it, because what it deletes are objects without data.
#pragma once

#include "db/audit.h"

[[nodiscard]] int imAudit(AuditControl& control); // 0, or why it could not go on
