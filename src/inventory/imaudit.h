// The audit of the inventory.
#pragma once

#include "db/audit.h"
#include "process/process.h"

// Its part in the audit of the database. Nothing else works with the database meanwhile. The audit of stored files
// comes before it, because what it deletes are objects without data. 0, or why it could not go on.
[[nodiscard]] int imAudit(AuditControl& control);

// Whether the archives of a node are entered under their descriptions, as a background process while others work.
[[nodiscard]] ProcRc imAuditArchConverted(std::uint32_t node, bool fixes, ProcessNumber& process);

// Whose stored files are, for their own audit, by these tables.
class AuditOwners;
class AuditTables;
std::unique_ptr<AuditOwners> imAuditOwners(AuditTables& tables);
