// Patterns for a column of texts. They are converted once, so that each row costs only the match.
#include "db/tbpattern.h"

#include <algorithm>

#include "kernel/convert.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"

tbPatterns::tbPatterns(std::string_view list, tbNames names)
{
    const std::string encoded = EncodePattern(list);
    std::string_view rest = encoded;
    for (std::string_view item; strNextCommaItem(rest, item);) {
        std::string pattern(item);
        const bool isUsable =
            names == tbNames::plain || psConvertStr(item, TextForm::local, TextForm::unicode, pattern) == 0;
        if (isUsable) items.push_back(pattern);
    }
}

bool tbPatterns::match(std::string_view value) const
{
    return std::any_of(items.begin(), items.end(),
                       [&](const std::string& pattern) { return MatchPattern(value, pattern); });
}
