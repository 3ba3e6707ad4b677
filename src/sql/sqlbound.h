// Base of literals, operators and functions.
#pragma once

#include "sql/sqlnode.h"

class SqlBound : public SqlNode
{
public:
    SqlBound(SqlRun& run, int token, SqlType type = {}) : SqlNode(run, token) { this->type = type; }

    virtual bool prepare() = 0; // called when the operands are bound

protected:
    bool fail(SqlCode code) { return run.fail(code, token); }
    bool failAt(const SqlNode& operand, SqlCode code); // reports an operand of a wrong type
    bool failConversion(const SqlNode& operand, const SqlType& target);
    bool failIncompatible(const SqlType& a, const SqlType& b);
    bool failArgument(std::size_t operand); // reports an operand with a wrong value

    bool wantText(const SqlNode& operand) { return operand.type.isText() || failAt(operand, sqlWantsText); }
    bool wantWhole(const SqlNode& operand);
    bool wantSame(const SqlNode& a, const SqlNode& b); // reports operands that cannot be compared

    // If the operand is null, this node becomes null, too, and `known` is false.
    bool read(std::size_t operand, bool& known);
    void giveText(std::string_view text);
    std::string textOf(const SqlNode& operand) const { return sqlText(operand.value, operand.type, run.settings); }
    const std::string& word() const { return run.tokens[token].text; }
};

using SqlBoundPtr = std::unique_ptr<SqlBound>;

// Converts a constant text to the type of the other operand, if this type is a date, a time, an interval or an
// enumerated type. False: the status has the error.
bool sqlCoerce(SqlNode& a, SqlNode& b);

SqlBoundPtr sqlMakeComparison(const SqlTree& tree, SqlRun& run); // comparisons and all other conditions
SqlBoundPtr sqlMakeCase(const SqlTree& tree, SqlRun& run);
SqlBoundPtr sqlMakeArithmetic(SqlRun& run, int token, SqlArithmetic operation, const SqlType* qualifier);
SqlBoundPtr sqlMakeCast(SqlRun& run, int token, const SqlType& type);
SqlBoundPtr sqlMakeCurrent(const SqlTree& tree, SqlRun& run);
SqlBoundPtr sqlMakeAggregate(const SqlTree& tree, SqlRun& run);

// A function that depends only on its operands, and is null if one of them is null.
class SqlScalar final : public SqlBound
{
public:
    struct Function {
        const char* name;
        std::size_t least, most;     // number of operands
        bool (*prepare)(SqlScalar&); // chooses the type
        bool (*compute)(SqlScalar&); // sets the value
        int variant = 0;             // selects the function in a routine that implements several
    };

    SqlScalar(SqlRun& run, int token, const Function& function)
        : SqlBound(run, token), function(function), variant(function.variant)
    {
    }

    const Function& function;
    const int variant;

    bool prepare() override { return function.prepare(*this); }

    // For the routines in Function.
    const SqlNode& operator[](std::size_t operand) const { return *operands[operand]; }
    bool has(std::size_t operand) const { return operand < operands.size(); }
    using SqlBound::fail;
    using SqlBound::failArgument;
    using SqlBound::failAt;
    using SqlBound::failConversion;
    using SqlBound::failIncompatible;
    using SqlBound::giveText;
    using SqlBound::textOf;
    using SqlBound::wantText;
    using SqlBound::wantWhole;
    using SqlBound::word;
    bool failText(std::size_t operand, SqlCode code, const char* example); // reports a text that is no date or time

protected:
    bool evaluate() override;
};

std::span<const SqlScalar::Function> sqlTextFunctions();
std::span<const SqlScalar::Function> sqlNumberFunctions();
std::span<const SqlScalar::Function> sqlDateFunctions();

bool sqlReadConstant(SqlNode& operand, int& number);
