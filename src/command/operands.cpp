// Reads a command's operands as its handler declares them.
#include "command/operands.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "accounts/accounts_private.h"
#include "accounts/admin.h"
#include "command/commandinfo.h"
#include "command/mask.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "messages/lanfree.h"

// Control characters are refused: they could add lines to files that the server writes.
static bool hasControls(std::string_view text)
{
    return std::any_of(text.begin(), text.end(),
                       [](unsigned char one) { return (one < ' ' && one != '\t') || one == 0x7F; });
}

bool admIsKeyword(const AdmCmdDesc& cmd, const AdmToken& token, std::string_view keyword)
{
    const std::span<const AdmKeywordInfo> known = admKeywordsOf(cmd.name);
    return token.isKeyword && std::any_of(known.begin(), known.end(), [&](const AdmKeywordInfo& info) {
               return info.name == keyword && admFits(token.text, info.name, info.least);
           });
}

static AdmRc refuseUnknown(const AdmCmdDesc& cmd, const AdmToken& token)
{
    return token.isKeyword ? admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, token.text)
                           : admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, admShownWord(cmd, token));
}

static AdmRc takeKeyword(const AdmCmdDesc& cmd, const AdmToken& token, const AdmKeyword& keyword)
{
    if (keyword.value(token.value)) return RC_OK;
    const AdmRefusal& refusal = keyword.refusal;
    if (refusal.withKeyword.number) return admRefuse(cmd, RC_SYNTAX, refusal.withKeyword, keyword.name, token.value);
    return admRefuse(cmd, RC_SYNTAX, refusal.message.number ? refusal.message : ADM_INV_ARG, token.value);
}

AdmRc admOperands(AdmCmdDesc& cmd, std::size_t required, std::initializer_list<AdmValue> positional,
                  std::span<const AdmKeyword> keywords)
{
    const std::size_t words = 1 + (cmd.name.find(' ') != std::string::npos);
    const auto begin = cmd.tokens.begin() + static_cast<std::ptrdiff_t>(std::min(words, cmd.tokens.size()));
    const auto firstKeyword =
        std::find_if(begin, cmd.tokens.end(), [](const AdmToken& token) { return token.isKeyword; });
    const auto count = static_cast<std::size_t>(firstKeyword - begin);
    if (count < required) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (count > positional.size()) return refuseUnknown(cmd, begin[static_cast<std::ptrdiff_t>(positional.size())]);
    for (auto token = begin; token != cmd.tokens.end(); ++token)
        if (hasControls(token->text) || hasControls(token->value))
            return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, token->text);
    for (auto token = begin; token != firstKeyword; ++token)
        if (!positional.begin()[token - begin](token->text)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, token->text);
    std::multimap<const AdmKeyword*, const AdmToken*> given; // in the order of `keywords`
    for (auto token = firstKeyword; token != cmd.tokens.end(); ++token) {
        const auto keyword = std::find_if(keywords.begin(), keywords.end(),
                                          [&](const AdmKeyword& one) { return admIsKeyword(cmd, *token, one.name); });
        if (keyword == keywords.end()) return refuseUnknown(cmd, *token);
        given.emplace(&*keyword, &*token);
    }
    for (const auto& [keyword, token] : given)
        if (const AdmRc rc = takeKeyword(cmd, *token, *keyword)) return rc;
    return RC_OK;
}

// ---- Kinds of values -----------------------------------------------------------------------------------------------

bool admFits(std::string_view typed, const char* word, unsigned least)
{
    return strAbbrevMatch(strUpper(typed), word, least);
}

bool admTakeNumber(std::string_view text, std::uint64_t least, std::uint64_t most, std::uint64_t& number)
{
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() && number >= least && number <= most;
}

bool admIsObjectName(std::string_view name, std::size_t longest)
{
    return name.size() <= longest && strIsValidName(name);
}

AdmValue aText(std::string& to, std::size_t longest)
{
    return [&to, longest](std::string_view text) {
        to = text;
        return text.size() <= longest;
    };
}

AdmValue aText(std::optional<std::string>& to, std::size_t longest)
{
    return [&to, longest](std::string_view text) {
        to = text;
        return text.size() <= longest;
    };
}

AdmValue aName(std::string& to, std::size_t longest)
{
    return [&to, longest](std::string_view text) {
        to = strUpper(text);
        return admIsObjectName(to, longest);
    };
}

AdmValue aPattern(std::string& to)
{
    return [&to](std::string_view text) {
        to = strUpper(text);
        return !to.empty();
    };
}

template <typename Check> static AdmValue list(std::vector<std::string>& to, Check check)
{
    return [&to, check](std::string_view text) {
        to.clear();
        for (std::string_view item; strNextCommaItem(text, item);) {
            to.push_back(strUpper(item));
            if (to.back().empty() || !check(to.back())) return false;
        }
        return !to.empty();
    };
}

AdmValue aPatternList(std::vector<std::string>& to)
{
    return list(to, [](const std::string&) { return true; });
}

AdmValue aNameList(std::vector<std::string>& to, std::size_t longest)
{
    return list(to, [longest](const std::string& name) { return admIsObjectName(name, longest); });
}

AdmValue aDate(Date& to)
{
    return [&to](std::string_view text) { return parseDate(text, to) == 0; };
}

AdmValue aTime(Date& to)
{
    return [&to](std::string_view text) { return parseTime(text, to) == 0; };
}

AdmValue anEndTime(Date& to)
{
    return [&to](std::string_view text) { return parseEndTime(text, to) == 0; };
}

AdmValue aFormat(AdmFormat& to)
{
    return aWord<AdmFormat>(
        to, {{"STANDARD", 1, AdmFormat::standard}, {"DETAILED", 1, AdmFormat::detailed}, {"GUI", 1, AdmFormat::gui}});
}

// ---- Answers -------------------------------------------------------------------------------------------------------

AdmRc admReply(const AdmCmdDesc& cmd, int answer)
{
    struct Row {
        int answer;
        Message<Text> message;
        AdmRc rc;
    };
    static constexpr Row rows[] = {
        {admLockConflict, ADM_CMD_LOCK_CONFLICT, RC_NOLOCK},
        {admNoLogSpace, ADM_NO_LOG_SPACE, RC_NOLOG},
        {admNoDbSpace, ADM_NO_DB_SPACE, RC_NODB},
        {admNoMemory, ADM_NO_MEMORY, RC_NOMEMORY},
        {admServerAway, DBCLIENT_CMD_NO_SERVER, RC_NOTXN},
    };
    if (answer == admOk) return RC_OK;
    if (answer == admNotAuthorized) {
        outTextLogf(cmd.out, ADM_NOT_AUTHORIZED, cmd.name, cmd.administrator);
        return RC_NOAUTH;
    }
    for (const Row& row : rows)
        if (row.answer == answer) return admRefuse(cmd, row.rc, row.message);
    return admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED);
}

AdmRc admReply(const AdmCmdDesc& cmd, int answer, std::initializer_list<AdmReply> replies, std::string_view object)
{
    for (const AdmReply& reply : replies) {
        if (reply.answer != answer) continue;
        return reply.message.number ? admRefuse(cmd, reply.rc, reply.message, object)
                                    : admRefuse(cmd, reply.rc, reply.shortMessage);
    }
    return admReply(cmd, answer);
}

AdmRc admMayWait(const AdmCmdDesc& cmd, bool waits)
{
    if (!waits || cmd.administrator != serverConsole || cmd.session->mayWait) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, ADM_FOREGROUND_NOT_ALLOWED);
}

AdmRc admReplyProcess(const AdmCmdDesc& cmd, ProcRc rc, ProcessNumber process)
{
    if (rc == procNoThread) return admRefuse(cmd, RC_NOTHREAD, ADM_NO_THREAD);
    if (process) outTextf(cmd.out, ADM_PROCESS_STARTED, cmd.name, process);
    return rc ? RC_ERROR : RC_OK;
}
