// Questions of storage agents that no table answers. Each kind has its row; an agent that asks for another one is too
// new.
#include "command/admnode.h"
#include "command/admsettings.h"
#include "server/smdbserver_private.h"
#include "session/agentattr.h"

using Record = std::vector<std::byte>;

static std::uint32_t answerSettings(const Verb&, Record& record)
{
    using namespace AgentSettings;
    const ServerSettings settings = admGetSettings();
    record.resize(fixedSize);
    putBe16(&record[authentication], settings.authentication);
    putBe16(&record[accounting], settings.accounting);
    putBe16(&record[subfile], settings.subfile);
    putBe16(&record[serverName + 2], static_cast<std::uint16_t>(settings.serverName.size()));
    putBe16(&record[webAuthTimeoutMinutes], settings.webAuthTimeoutMinutes);
    const auto name = std::as_bytes(std::span(settings.serverName));
    record.insert(record.end(), name.begin(), name.end());
    return 0;
}

static std::uint32_t noteCancelled(const Verb& question, Record&)
{
    return admSetNodeSessCanceled(nullptr, question[vb::LFAttrMgr::reqName], question[vb::LFAttrMgr::owner]);
}

struct QuestionRow {
    AgentQuestion kind;
    std::uint32_t (*answer)(const Verb& question, Record& record); // 0, or the result that the agent gets instead
};
static constexpr QuestionRow questions[] = {{AgentQuestion::settings, answerSettings},
                                            {AgentQuestion::sessionCancelled, noteCancelled}};

bool smServerGetLFAttrs(SESSDESC& sess, const Verb& verb)
{
    constexpr std::uint8_t version = 2;
    const std::uint16_t kind = verb[vb::LFAttrMgr::kind];
    const auto* const row = std::find_if(std::begin(questions), std::end(questions), [kind](const QuestionRow& each) {
        return static_cast<std::uint16_t>(each.kind) == kind;
    });
    if (row == std::end(questions) || verb[vb::LFAttrMgr::version] > version) {
        smOutOfSequence(sess, verb);
        return false;
    }
    Record record;
    VerbBuilder answer(VB_LFAttrMgr);
    answer.set(vb::LFAttrMgr::version, version)
        .set(vb::LFAttrMgr::rc, row->answer(verb, record))
        .set(vb::LFAttrMgr::kind, answerTo(row->kind))
        .set(agentRecord, record);
    return SmSendVerb(sess, answer) == 0;
}
