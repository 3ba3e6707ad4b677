// An expression that can run. It is bound once, when its statement is prepared; what does not depend on a row is
// computed then. Its value changes in place with every row.
#pragma once

#include <memory>

#include "sql/sqlrun.h"
#include "sql/sqlscope.h"
#include "sql/sqltree.h"

class SqlNode;
using SqlNodePtr = std::unique_ptr<SqlNode>;

class SqlNode
{
public:
    SqlNode(SqlRun& run, int token) : run(run), token(token) {}
    SqlNode(const SqlNode&) = delete;
    virtual ~SqlNode() = default;

    SqlRun& run;
    const int token;
    SqlType type;
    SqlValue value;                    // of the current row
    int cost = 2;                      // cheap conditions are tried first
    bool hasAggregate = false;         // is one or contains one
    bool isConstant = false;           // computed when bound
    bool isFixed = false;              // stays until the next reset
    const SqlColumn* column = nullptr; // of a plain column reference
    std::vector<SqlNodePtr> operands;  // as the tree has them, so that a FROM list finds what can narrow its scans

    // Makes the value that of the current row. False: the status tells why not.
    bool get() { return isConstant || isFixed || evaluate(); }

    // A group begins, or has one more row.
    virtual bool accumulate(bool start)
    {
        for (const SqlNodePtr& operand : operands)
            if (operand && operand->hasAggregate && !operand->isConstant && !operand->accumulate(start)) return false;
        return true;
    }
    virtual void reset() // before the statement runs again
    {
        for (const SqlNodePtr& operand : operands)
            if (operand) operand->reset();
    }

protected:
    virtual bool evaluate() = 0;
};

struct SqlPlace {
    bool inAggregate = false; // within the argument of an aggregate
};

// Null: the status tells the error.
SqlNodePtr sqlBind(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place = {});

// A reference to a column that is known already, as a star has them.
SqlNodePtr sqlBindColumn(const SqlColumn& column, int token, SqlRun& run, SqlPlace place = {});

bool sqlHasAggregate(const SqlTree& tree); // outside of subqueries

// A truth value: true, false, or null when it is unknown.
inline bool sqlIsTrue(const SqlValue& value) { return !value.isNull() && value.boolean(); }
