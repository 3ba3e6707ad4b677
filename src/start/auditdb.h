// The start mode AUDITDB, which checks the database and can correct it.
#pragma once

struct StartRequest;

int runAuditDb(StartRequest& request); // 0: no faults are left
