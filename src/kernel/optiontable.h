// The one table of all options.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "kernel/options.h"

struct OptionWord { // a word that stands for a number
    std::string_view text;
    unsigned least; // shortest abbreviation
    std::int64_t value;
};

enum class OptionValue { one, none }; // none: a keyword without a value

struct OptionRow {
    std::string_view keyword; // one or two words
    unsigned least = 0;       // shortest abbreviation; 0: only the whole keyword
    std::variant<NumberOption*, FlagOption*, TextOption*, ListOption*> field{};
    std::int64_t minimum = 0, maximum = 0; // limits of a number, or of a text's length
    std::int64_t number = 0;               // default of numbers and flags
    std::string_view text{};               // default of texts
    std::span<const OptionWord> words{};   // words for a number or flag; of a list: all allowed values
    bool canChange = false;                // may change while the server runs
    bool zeroStays = false;                // the server must be restarted to change from 0 or to 0
    bool isSecret = false;
    OptionValue takes = OptionValue::one;
    const FlagOption* loosens = nullptr; // while this flag is on, loosenedMinimum is the minimum
    std::int64_t loosenedMinimum = 0;
};

std::span<const OptionRow> optTable();
void optSetDefaults();

// Finds the option that a line begins with, and takes its keyword off the line; null: there is none.
const OptionRow* optFindRow(std::string_view& line);
std::string_view optFindWithoutEffect(std::string_view line); // a known option without effect; empty: unknown

// Checks and stores a value as it was typed. False: the value is not allowed.
bool optStore(const OptionRow& row, std::string_view value);
std::optional<std::int64_t> optParseNumber(const OptionRow& row, std::string_view value); // for numbers and flags

std::string optAllowed(const OptionRow& row); // the allowed values for people
std::string optShown(const OptionRow& row);   // the current value, for people and for the options file
