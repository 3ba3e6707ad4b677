// Tells storage agents how options of this server are set.
#include "kernel/optiontable.h"
#include "peers/agentdatabase_private.h"

using namespace vb::QueryServerOptionResp;

enum ValueType : std::uint16_t { valueText = 1, valueNumber = 2, valueFlag = 4 }; // fixed: sent

static void setValue(VerbBuilder& answer, const OptionRow& option)
{
    if (const auto* const number = std::get_if<NumberOption*>(&option.field))
        answer.set(valueType, valueNumber).set(intValue, static_cast<std::uint32_t>(**number));
    else if (const auto* const flag = std::get_if<FlagOption*>(&option.field))
        answer.set(valueType, valueFlag).set(boolValue, **flag);
    else
        answer.set(valueType, valueText).set(stringValue, optShown(option));
}

bool doGetServerOption(SmSession& sess, const Verb& verb)
{
    constexpr std::uint32_t notFound = 802;
    const std::string_view name = verb[vb::QueryServerOption::option];
    std::string_view line = name;
    const OptionRow* const found = optFindRow(line);
    VerbBuilder answer(VB_QueryServerOptionResp);
    answer.set(option, name);
    if (found)
        setValue(answer, *found);
    else
        answer.set(rc, notFound);
    return smSendVerb(sess, answer);
}
