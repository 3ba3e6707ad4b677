// Operands of commands, declared by the handler:
//
//     std::string name;
//     std::optional<unsigned> days;
//     bool wait = false;
//     if (AdmRc rc = admOperands(cmd, 1, {aName(name)},                                   // 1 = how many are required
//                                {{"PASSEXP", aNumber(days, 0, 9999)}, {"WAIT", aYesNo(wait)}}))
//         return rc;
//
// A variable keeps its value when its operand is not given. Keywords are read in the order of the list, so that a time
// can be relative to the date before it. A keyword that the catalogue of commands lacks is refused.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "command/command.h"
#include "kernel/date.h"
#include "kernel/message.h"
#include "output/outmsg.h"
#include "process/process.h"

// Stores the value of an operand in a variable. False: the value is not valid.
using AdmValue = std::function<bool(std::string_view)>;

struct AdmRefusal { // the message for a wrong value
    constexpr AdmRefusal() = default;
    constexpr AdmRefusal(Message<Text, Text> message) : message(message) {}
    constexpr AdmRefusal(Message<Text, Text, Text> message) : withKeyword(message) {}
    Message<Text, Text> message{0};
    Message<Text, Text, Text> withKeyword{0};
};

struct AdmKeyword {
    const char* name;
    AdmValue value;
    AdmRefusal refusal{};
};

// Splits the command's text into its tokens, or says what is wrong with it.
AdmRc admSplitCommand(AdmCmdDesc& cmd);

// Whether the token is this keyword of the command.
bool admIsKeyword(const AdmCmdDesc& cmd, const AdmToken& token, std::string_view keyword);

AdmRc admOperands(AdmCmdDesc& cmd, std::size_t required, std::initializer_list<AdmValue> positional,
                  std::span<const AdmKeyword> keywords); // for keywords that several commands share
inline AdmRc admOperands(AdmCmdDesc& cmd, std::size_t required, std::initializer_list<AdmValue> positional,
                         std::initializer_list<AdmKeyword> keywords = {})
{
    return admOperands(cmd, required, positional, std::span(keywords.begin(), keywords.size()));
}

// ---- Kinds of values -----------------------------------------------------------------------------------------------

bool admTakeNumber(std::string_view text, std::uint64_t least, std::uint64_t most, std::uint64_t& number);
bool admIsObjectName(std::string_view name, std::size_t longest); // `name` is in capitals already

AdmValue aText(std::string& to, std::size_t longest); // as it was typed
AdmValue aText(std::optional<std::string>& to, std::size_t longest);
AdmValue aName(std::string& to, std::size_t longest = 64); // an object's name, converted to capitals
AdmValue aPattern(std::string& to);                        // a name in capitals, perhaps with the wildcards * and ?
AdmValue aPatternList(std::vector<std::string>& to);
AdmValue aNameList(std::vector<std::string>& to, std::size_t longest = 64);
AdmValue aDate(Date& to);     // leaves the time as it is
AdmValue aTime(Date& to);     // leaves the date, unless a relative time passes midnight
AdmValue anEndTime(Date& to); // a short time such as 12:30 means the end of that minute

template <typename T> AdmValue aNumber(T& to, std::uint64_t least, std::uint64_t most)
{
    return [&to, least, most](std::string_view text) {
        std::uint64_t number = 0;
        if (!admTakeNumber(text, least, most, number)) return false;
        if constexpr (std::is_integral_v<T>)
            to = static_cast<T>(number);
        else
            to = static_cast<typename T::value_type>(number);
        return true;
    };
}

// One word of a list of allowed values. The first word that fits counts.
template <typename T> struct AdmWord {
    const char* word;
    unsigned least;
    T value;
};
bool admFits(std::string_view typed, const char* word, unsigned least); // whether `typed` is the word or shortens it

template <typename T, typename To> AdmValue aWord(To& to, std::initializer_list<AdmWord<T>> words)
{
    return [&to, words = std::vector<AdmWord<T>>(words)](std::string_view text) {
        for (const AdmWord<T>& word : words)
            if (admFits(text, word.word, word.least)) {
                to = word.value;
                return true;
            }
        return false;
    };
}
template <typename To> AdmValue aYesNo(To& to) { return aWord<bool>(to, {{"YES", 1, true}, {"NO", 1, false}}); }

enum class AdmFormat { standard, detailed, gui };
AdmValue aFormat(AdmFormat& to);
template <typename To> AdmValue aShortFormat(To& to)
{
    return aWord<AdmFormat>(to, {{"STANDARD", 1, AdmFormat::standard}, {"DETAILED", 1, AdmFormat::detailed}});
}

// ---- Answers -------------------------------------------------------------------------------------------------------

// The message and the return code for a component's answer. The message gets the command's name and the object.
struct AdmReply {
    constexpr AdmReply(int answer, Message<Text, Text> message, AdmRc rc) : answer(answer), message(message), rc(rc) {}
    constexpr AdmReply(int answer, Message<Text> message, AdmRc rc) : answer(answer), shortMessage(message), rc(rc) {}
    int answer;
    Message<Text, Text> message{0};
    Message<Text> shortMessage{0}; // does not name the object
    AdmRc rc;
};
// Reports a component's answer. An answer that is not in the list is taken as an AdmAnswer.
AdmRc admReply(const AdmCmdDesc& cmd, int answer, std::initializer_list<AdmReply> replies, std::string_view object);
AdmRc admReply(const AdmCmdDesc& cmd, int answer);

// Shows the message, and returns `rc`.
template <typename... I>
AdmRc admTell(const AdmCmdDesc& cmd, AdmRc rc, Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    outTextf(cmd.out, message, inserts...);
    return rc;
}
// The same for a message that begins with the command's name.
template <typename... I>
AdmRc admRefuse(const AdmCmdDesc& cmd, AdmRc rc, Message<Text, I...> message, const std::type_identity_t<I>&... inserts)
{
    return admTell(cmd, rc, message, cmd.name, inserts...);
}

// Refuses WAIT=YES to a person at the server's own console.
[[nodiscard]] AdmRc admMayWait(const AdmCmdDesc& cmd, bool waits);
// Ends a command that has started a process or waited for its end. Reports the process if its number is given.
[[nodiscard]] AdmRc admReplyProcess(const AdmCmdDesc& cmd, ProcRc rc, ProcessNumber process = 0);
