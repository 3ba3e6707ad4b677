// Parses a statement: SELECT with ORDER BY, and the level of optimization.
#pragma once

#include "sql/sqlrun.h"
#include "sql/sqltree.h"

class SqlEnumNames : public SqlEnumTexts
{
public:
    virtual int findType(std::string_view name) const = 0;                            // number of the type, or -1
    virtual bool findValue(std::string_view name, int& type, int& ordinal) const = 0; // type -1: several types have it
};

// False: the run's status has the first error and its place.
bool sqlParseStatement(SqlRun& run, const SqlEnumNames& enums, SqlStatementTree& tree);
