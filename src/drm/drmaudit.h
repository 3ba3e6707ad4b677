// The part of disaster recovery in the audit of the database. Nodes are known.
#pragma once

#include "db/audit.h"

[[nodiscard]] int drmAudit(AuditControl& control); // 0, or why it could not go on
