// Patterns held against a column of texts: "A*,B?1" names all values that fit at least one of its items.
#pragma once

#include <string>
#include <string_view>
#include <vector>

enum class tbNames { plain, unicode }; // unicode: only values with the Unicode tag fit

class tbPatterns
{
public:
    tbPatterns(std::string_view list, tbNames names); // as typed; items that have no Unicode form fit nothing
    bool match(std::string_view value) const;

private:
    std::vector<std::string> items;
};
