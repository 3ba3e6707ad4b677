// Name patterns: "*" stands for any characters, "?" for one. Patterns are stored and sent encoded, with the bytes 24
// and 25 instead.
#pragma once

#include <string>
#include <string_view>

inline constexpr char anyCharacters = 24, oneCharacter = 25; // fixed: stored and sent

[[nodiscard]] std::string encodePattern(std::string_view pattern); // for typed texts without the Unicode tag
[[nodiscard]] std::string decodePattern(std::string_view pattern);
bool textHasWildcards(std::string_view typed); // for patterns that are not encoded

// The routines below take encoded patterns.
bool matchPattern(std::string_view text, std::string_view pattern);
bool patternHasWildcards(std::string_view pattern);
int patternPrefixLen(std::string_view pattern); // bytes before the first wildcard; -1 when it starts with one

// Sets the lowest and the highest name that can match, for the scan of a table by a column of names.
enum PatternPrefixRc { PATTERN_ANY = 0, PATTERN_PREFIX = 1, PATTERN_EXACT = 2 }; // any: there are no bounds
PatternPrefixRc patternPrefix(std::string_view pattern, std::size_t columnWidth, std::string& low, std::string& high);

// Whether a directory matches a high-level pattern or can have subdirectories that do. Without `delimiter`: "/" or "\".
bool matchPathPattern(std::string_view highLevel, std::string_view lowLevel, std::string_view pattern);
bool matchUniPathPattern(std::string_view highLevel, std::string_view lowLevel, std::string_view pattern,
                         char delimiter);
