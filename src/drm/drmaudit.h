// Audits machines and recovery media in the database. The directory of nodes must be loaded.
#pragma once

#include "db/audit.h"

[[nodiscard]] int drmAudit(AuditControl& control); // 0, or why the audit could not go on
