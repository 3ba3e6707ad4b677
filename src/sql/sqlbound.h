// What the kinds of expressions are made of. An expression is bound in three steps: its operands are bound, it checks
// their types and chooses its own, and it is computed at once when all it needs is constant.
#pragma once

#include "sql/sqlnode.h"

class SqlBound : public SqlNode
{
public:
    SqlBound(SqlRun& run, int token, SqlType type = {}) : SqlNode(run, token) { this->type = type; }

    virtual bool prepare() = 0; // the operands are bound

protected:
    bool fail(SqlCode code) { return run.fail(code, token); }
    bool failAt(const SqlNode& operand, SqlCode code); // this node cannot use the type of its operand
    bool failConversion(const SqlNode& operand, const SqlType& target);
    bool failIncompatible(const SqlType& a, const SqlType& b);
    bool failArgument(std::size_t operand); // or its value

    bool wantText(const SqlNode& operand) { return operand.type.isText() || failAt(operand, sqlWantsText); }
    bool wantWhole(const SqlNode& operand);
    bool wantSame(const SqlNode& a, const SqlNode& b); // as far as comparing goes

    // Makes the operand's value that of the current row; null makes this null too, and known is then false.
    bool read(std::size_t operand, bool& known);
    void giveText(std::string_view text);
    std::string textOf(const SqlNode& operand) const { return sqlText(operand.value, operand.type, run.settings); }
    const std::string& word() const { return run.tokens[token].text; }
};

using SqlBoundPtr = std::unique_ptr<SqlBound>;

// A text that stands beside a date, a time, an interval or an enumerated value becomes one of those, when it is
// constant; so does a value name that several types have. False: it cannot.
bool sqlCoerce(SqlNode& a, SqlNode& b);

// Functions with the ordinary form name(arguments). Null: the status tells that there is none, or what it wants.
SqlBoundPtr sqlMakeCall(const SqlTree& tree, SqlRun& run);

// The kinds, each without its operands.
SqlBoundPtr sqlMakeComparison(const SqlTree& tree, SqlRun& run); // and all other conditions
SqlBoundPtr sqlMakeCase(const SqlTree& tree, SqlRun& run);
SqlBoundPtr sqlMakeArithmetic(SqlRun& run, int token, SqlArithmetic operation, const SqlType* qualifier);
SqlBoundPtr sqlMakeCast(SqlRun& run, int token, const SqlType& type);
SqlBoundPtr sqlMakeCurrent(const SqlTree& tree, SqlRun& run);
SqlBoundPtr sqlMakeAggregate(const SqlTree& tree, SqlRun& run);

// A function of its operands alone: null when one of them is null, else what its routine makes of them.
class SqlScalar final : public SqlBound
{
public:
    struct Function {
        const char* name;
        std::size_t least, most;     // operands
        bool (*prepare)(SqlScalar&); // chooses the type
        bool (*compute)(SqlScalar&); // sets the value
        int variant = 0;             // of a routine that serves several functions
    };

    SqlScalar(SqlRun& run, int token, const Function& function, int variant)
        : SqlBound(run, token), function(function), variant(variant)
    {
    }
    SqlScalar(SqlRun& run, int token, const Function& function) : SqlScalar(run, token, function, function.variant) {}

    const Function& function;
    const int variant;

    bool prepare() override { return function.prepare(*this); }

    // For the routines.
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
    bool failText(std::size_t operand, SqlCode code, const char* example); // that should be a date or a time

protected:
    bool evaluate() override;
};

// The functions by what they are about.
std::span<const SqlScalar::Function> sqlTextFunctions();
std::span<const SqlScalar::Function> sqlNumberFunctions();
std::span<const SqlScalar::Function> sqlDateFunctions();

// Whole numbers that are written out: a precision, a length, the start of a counter.
bool sqlReadConstant(SqlNode& operand, int& number);
