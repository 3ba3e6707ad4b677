// Stored names for people: names in Unicode are converted.
#include "output/displayname.h"

#include "kernel/convert.h"
#include "kernel/unicode.h"

std::string outDisplayName(std::string_view storedName)
{
    std::string result(storedName);
    if (hasUnicodeTag(storedName) && psConvertStr(storedName, TextForm::unicode, TextForm::local, result)) return "...";
    return result;
}
