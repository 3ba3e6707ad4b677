// Audits policy in the database, while nothing else uses the database. The directory of nodes must be loaded.
#pragma once

#include "db/audit.h"

[[nodiscard]] int pmAudit(AuditControl& control); // 0, or a TbRc: then nothing was changed
