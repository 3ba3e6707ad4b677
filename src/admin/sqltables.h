// Who declares SQL tables: one routine for each group of them. Each gives 0, or a code after a diagnostic.
#pragma once

class SqlDb;

int sqlDeclarePolicy(SqlDb& db);
