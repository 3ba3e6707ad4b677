// Audits the tables of libraries, of drives, and of the volumes in libraries.
#pragma once

#include "db/audit.h"

[[nodiscard]] int pvrAudit(AuditControl& control); // 0, or why the audit could not go on
