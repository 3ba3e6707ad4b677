// The part of the configuration manager in the audit of the database.
#pragma once

#include "db/audit.h"

[[nodiscard]] int ccAudit(AuditControl& control); // 0, or a TbRc: why the audit could not go on
