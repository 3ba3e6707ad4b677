// An executable expression. Its value changes in place with each row.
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
    SqlValue value;
    int cost = 2;                      // conditions with a lower cost are tested first
    bool hasAggregate = false;         // is an aggregate or contains one
    bool isConstant = false;           // computed when bound
    bool isFixed = false;              // unchanged until the next reset()
    const SqlColumn* column = nullptr; // for a plain column reference
    std::vector<SqlNodePtr> operands;  // of a comparison: in the order of SqlTree::operands

    // Computes the value for the current row. False: the status has the reason.
    bool get() { return isConstant || isFixed || evaluate(); }

    // Adds the current row to the aggregates. With `start` it begins a new group instead.
    virtual bool accumulate(bool start)
    {
        for (const SqlNodePtr& operand : operands)
            if (operand && operand->hasAggregate && !operand->isConstant && !operand->accumulate(start)) return false;
        return true;
    }
    virtual void reset() // called when its row source is closed
    {
        for (const SqlNodePtr& operand : operands)
            if (operand) operand->reset();
    }

protected:
    virtual bool evaluate() = 0;
};

struct SqlPlace {
    bool inAggregate = false;
};

// Null: the status has the error.
SqlNodePtr sqlBind(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place = {});

SqlNodePtr sqlBindColumn(const SqlColumn& column, int token, SqlRun& run, SqlPlace place = {});

bool sqlHasAggregate(const SqlTree& tree); // ignores subqueries

inline bool sqlIsTrue(const SqlValue& value) { return !value.isNull() && value.boolean(); }
