#pragma once

struct StartRequest;

int runAuditDb(StartRequest& request); // 0: the database is in order, or is now
