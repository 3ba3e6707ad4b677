// The one table of all options. The options file, the change of options at run time and the queries work from it.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "kernel/options.h"

struct OptionWord { // stands for a number
    std::string_view text;
    unsigned least; // shortest abbreviation
    std::int64_t value;
};

enum class OptionValue { one, none }; // none: the keyword alone says it

struct OptionRow {
    std::string_view keyword; // may have two words
    unsigned least = 0;       // shortest abbreviation; 0: only the whole keyword
    std::variant<NumberOption*, FlagOption*, TextOption*, ListOption*> field{};
    std::int64_t minimum = 0, maximum = 0; // of a number; of a text: of its length
    std::int64_t number = 0;               // default of numbers and flags
    std::string_view text{};               // default of texts
    std::span<const OptionWord> words{};   // that a number or flag can be given as; of a list: all that it takes
    bool canChange = false;                // while the server runs
    bool zeroStays = false;                // but neither from 0 nor to it
    bool isSecret = false;                 // queries show stars
    OptionValue takes = OptionValue::one;
    const FlagOption* loosens = nullptr; // while it is on, the minimum is this one:
    std::int64_t loosenedMinimum = 0;
};

std::span<const OptionRow> optTable();
void optSetDefaults();

// Finds the option that a line names and takes its keyword off the line; null when there is none.
const OptionRow* optFindRow(std::string_view& line);
std::string_view optFindWithoutEffect(std::string_view line); // a known one that changes nothing; empty: it is none

// Checks a value as it was typed and stores it; false when it is not allowed, and nothing has changed.
bool optStore(const OptionRow& row, std::string_view value);
std::optional<std::int64_t> optParseNumber(const OptionRow& row, std::string_view value); // of numbers and flags

std::string optAllowed(const OptionRow& row); // "a number from 1 to 1000", for people
std::string optShown(const OptionRow& row);   // the value in force, as it could stand in the options file
