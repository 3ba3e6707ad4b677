// Audits profiles and subscriptions in the database.
#pragma once

#include "db/audit.h"

[[nodiscard]] int ccAudit(AuditControl& control); // 0, or a TbRc
