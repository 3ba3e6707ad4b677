// Checks of operands. No message shows a password.
#include "admin/admoperand.h"

#include <algorithm>

#include "accounts/settings.h"
#include "command/change.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "platform/file.h"

// Refuses faulty words and passwords, and builds readers that store an operand's text in a
// variable of the caller. The readers keep references, so those variables must outlive them.
// Volume lists take two steps: admVolumeList stores either the names or the single FILE: operand,
// and admReadVolumeList must run afterwards to replace that operand by the names in the file.
// addVolume limits the length of a name from either source.
AdmRc admOneWordAtMost(const AdmCmdDesc& cmd)
{
    constexpr std::size_t allowed = 4; // verb, object, name and password
    // Five plain words, such as verb, object, name and a password of two words, are refused. A
    // keyword among the first four words, or as the fifth, lets the command pass.
    const bool isTooLong = cmd.tokens.size() > allowed && !cmd.tokens[allowed].isKeyword &&
                           std::none_of(cmd.tokens.begin(), cmd.tokens.begin() + allowed,
                                        [](const AdmToken& token) { return token.isKeyword; });
    return isTooLong ? admRefuse(cmd, RC_SYNTAX, ADM_PASSWORD_WORDS) : RC_OK;
}

AdmRc admCheckNewPassword(const AdmCmdDesc& cmd, std::string_view password)
{
    const std::string fault = password.empty() ? "" : admCheckPassword(password);
    return fault.empty() ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_PASSWORD, fault);
}

AdmValue noting(bool& isGiven, AdmValue value)
{
    // The flag follows the result, so a refused value leaves it false.
    return [&isGiven, value = std::move(value)](std::string_view text) { return isGiven = value(text); };
}

AdmValue aClearable(std::string& to, std::size_t longest)
{
    return [&to, longest](std::string_view text) {
        to = strTrim(text);
        return to.size() <= longest;
    };
}

// ---- Volumes without a pool -----------------------------------------------------------------------------------------

static constexpr std::string_view fileMark = "FILE:";

static bool addVolume(std::vector<std::string>& names, std::string_view name)
{
    if (name.empty() || name.size() > ssLongestVolName) return false;
    names.emplace_back(name);
    return true;
}

static bool isFile(std::string_view value) { return strUpper(value.substr(0, fileMark.size())) == fileMark; }

AdmValue admVolumeList(std::vector<std::string>& names)
{
    return [&names](std::string_view value) {
        names.clear();
        // The whole value is stored as one name here, so a comma in the file's name does not split
        // it.
        if (isFile(value)) return addVolume(names, value);
        for (std::string_view item; psNextListItem(value, item);)
            if (!addVolume(names, item)) return false;
        return !names.empty();
    };
}

AdmRc admReadVolumeList(const AdmCmdDesc& cmd, std::vector<std::string>& names)
{
    if (names.size() != 1 || !isFile(names.front())) return RC_OK;
    if (const AdmRc rc = admDemandFiles(cmd)) return rc;
    std::string lines;
    // typed is a copy, because names is emptied below and the refusal of a file without names
    // still shows it.
    const std::string typed = names.front(), file = typed.substr(fileMark.size());
    if (fileReadAll(psInInstance(file), lines)) return admTell(cmd, RC_IFILEOPEN, ADM_LIST_FILE_OPEN_FAILED, file);
    names.clear();
    std::string_view rest = lines;
    for (std::string_view line; strTokenize(rest, "\n", line);)
        if (!line.empty() && line.front() != '*' && !addVolume(names, line))
            return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, line);
    return names.empty() ? admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, typed) : RC_OK;
}

AdmValue aFileList(std::vector<std::string>& to)
{
    return [&to](std::string_view list) {
        // Appends to what the vector already holds, and knows no FILE: form.
        for (std::string_view item; psNextListItem(list, item);)
            if (!addVolume(to, item)) return false;
        return !to.empty();
    };
}
