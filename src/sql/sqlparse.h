// Makes a tree of a statement's words: SELECT with ORDER BY, and how much work is put into doing it well.
#pragma once

#include "sql/sqlrun.h"
#include "sql/sqltree.h"

// Names of enumerated types and their values stand where literals do.
class SqlEnumNames : public SqlEnumTexts
{
public:
    virtual int findType(std::string_view name) const = 0;                            // its number, or -1
    virtual bool findValue(std::string_view name, int& type, int& ordinal) const = 0; // both -1: of several types
};

// False: the run's status tells the first error and its place.
bool sqlParseStatement(SqlRun& run, const SqlEnumNames& enums, SqlStatementTree& tree);
