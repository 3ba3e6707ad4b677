// The machine's language settings, for texts that people read. The process itself stays in the "C" locale, so that
// numbers in files and protocols do not depend on the settings.
#include "platform/locale.h"

#include <cerrno>
#include <iconv.h>
#include <langinfo.h>
#include <locale.h>

static SystemLocale readSystemLocale()
{
    locale_t settings = newlocale(LC_ALL_MASK, "", nullptr);
    if (!settings) settings = newlocale(LC_ALL_MASK, "C", nullptr); // the language is not installed
    const auto text = [&](nl_item item) { return std::string(nl_langinfo_l(item, settings)); };
    SystemLocale result{text(CODESET), text(D_FMT), text(T_FMT), text(THOUSEP), text(RADIXCHAR)};
    if (result.codePage == "ANSI_X3.4-1968") result.codePage = "UTF-8";
    freelocale(settings);
    return result;
}

const SystemLocale& systemLocale()
{
    static const SystemLocale settings = readSystemLocale();
    return settings;
}

int convertCodePage(std::string_view text, const std::string& from, const std::string& to, std::string& result)
{
    const iconv_t converter = iconv_open(to.c_str(), from.c_str());
    if (converter == reinterpret_cast<iconv_t>(-1)) return errno;
    result.assign(text.size() * 4, '\0'); // room for four bytes a character
    char* source = const_cast<char*>(text.data());
    char* target = result.data();
    std::size_t sourceLeft = text.size(), targetLeft = result.size();
    const bool isDone = iconv(converter, &source, &sourceLeft, &target, &targetLeft) != static_cast<std::size_t>(-1);
    const int error = isDone ? 0 : errno;
    iconv_close(converter);
    result.resize(result.size() - targetLeft);
    return error;
}
