// Audits libraries, drives and the volumes in libraries in the database.
#pragma once

#include "db/audit.h"

[[nodiscard]] int pvrAudit(AuditControl& control); // 0, or why the audit could not go on
