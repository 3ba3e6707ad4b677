// What a storage agent asks its server, or tells it, beside tables and transactions.
#include "lanfree/smattrs.h"

#include "output/outmsg.h"
#include "session/smcancel.h"
#include "session/verbs/verbs.h"

using namespace vb::LFAttrMgr;

// The caller fills in what belongs to its question; version and kind are set here. An empty verb
// means no answer, a refusal, or an answer to another kind of question.
Verb smStgAgentGetAttrs(DbExchange& exchange, AgentQuestion wanted, VerbBuilder& question)
{
    question.set(version, 2).set(kind, static_cast<std::uint16_t>(wanted));
    const Verb answer = exchange.ask(question, VB_LFAttrMgr);
    if (!answer) return {};
    if (answer[rc] == 0 && answer[kind] == answerTo(wanted)) return answer;
    outDiagf(HERE, "The server refuses question %d, result %u.", static_cast<int>(wanted), answer[rc]);
    return {};
}

// Nobody waits for a result, so a refusal leaves just the diagnostic message.
static void tellCancelled(const std::string& node, const std::string& user)
{
    VerbBuilder question(VB_LFAttrMgr);
    question.set(reqName, node).set(owner, user);
    DbExchange exchange;
    (void)smStgAgentGetAttrs(exchange, AgentQuestion::sessionCancelled, question);
}

// Passing null takes the note away again.
void smUseServersNotes(bool isUsed) { smSetCancelNote(isUsed ? tellCancelled : nullptr); }
