#include "admin/nodes/emailoperand.h"

#include <algorithm>

#include "kernel/strings.h"
#include "messages/command.h"

static bool isAddress(std::string_view address)
{
    constexpr std::size_t longestUser = 64, longestHost = 255;
    const std::size_t at = address.find('@');
    if (at == std::string_view::npos || at == 0 || at > longestUser) return false;
    const std::size_t host = address.size() - at - 1;
    return host > 0 && host <= longestHost;
}

AdmRc admParseEmails(const AdmCmdDesc& cmd, std::string_view text, std::vector<std::string>& addresses)
{
    constexpr std::size_t longest = 320;
    for (std::string_view item; strNextCommaItem(text, item);) {
        const std::string address = strLower(strTrim(item));
        if (address.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
        if (address.size() > longest) return admRefuse(cmd, RC_SYNTAX, ADM_EMAIL_TOO_LONG, longest);
        if (!isAddress(address)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_EMAIL);
        if (std::find(addresses.begin(), addresses.end(), address) == addresses.end()) addresses.push_back(address);
    }
    return RC_OK;
}
