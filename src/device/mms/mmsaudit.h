// Libraries, drives and the volumes in libraries in the audit of the database.
#pragma once

#include "db/audit.h"

[[nodiscard]] int pvrAudit(AuditControl& control); // 0, or why it could not go on
