#pragma once

#include "db/audit.h"
#include "process/process.h"

// Audits the inventory in the database, while the server does nothing else. The audit of stored files must run first.
// Returns 0, or the reason why the audit stopped.
[[nodiscard]] int imAudit(AuditControl& control);

// Checks in a background process whether a node's archives have correct entries under their descriptions.
[[nodiscard]] ProcRc imBeginDescriptionAudit(std::uint32_t node, bool fixes, ProcessNumber& process);

// Tells the audit of stored files which objects exist.
class AuditOwners;
class AuditTables;
std::unique_ptr<AuditOwners> imAuditOwners(AuditTables& tables);
