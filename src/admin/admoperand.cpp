// Checks of operands, without a word of a password in any message.
#include "admin/admoperand.h"

#include <algorithm>

#include "admin/admchange.h"
#include "command/admsettings.h"
#include "kernel/strings.h"
#include "messages/admin.h"

AdmRc admOneWordAtMost(const admCmdDesc& cmd)
{
    constexpr std::size_t allowed = 4; // verb, object, name, password
    const bool isTooLong = cmd.tokens.size() > allowed && !cmd.tokens[allowed].isKeyword &&
                           std::none_of(cmd.tokens.begin(), cmd.tokens.begin() + allowed,
                                        [](const admToken& token) { return token.isKeyword; });
    return isTooLong ? admRefuse(cmd, RC_SYNTAX, ADM_PASSWORD_WORDS) : RC_OK;
}

AdmRc admCheckNewPassword(const admCmdDesc& cmd, std::string_view password)
{
    const std::string fault = password.empty() ? "" : admCheckPassword(password);
    return fault.empty() ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_PASSWORD, fault);
}

AdmValue aClearable(std::string& to, std::size_t longest)
{
    return [&to, longest](std::string_view text) {
        to = strTrim(text);
        return to.size() <= longest;
    };
}
