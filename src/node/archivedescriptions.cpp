// Queries of the descriptions under which a node has archives or object sets.
#include "inventory/imdescription.h"
#include "inventory/imdescriptionquery.h"
#include "inventory/imfs.h"
#include "inventory/imsorting.h"
#include "kernel/pattern.h"
#include "node/askednode.h"
#include "node/queryend.h"
#include "session/data/smdata.h"

static bool areAllMarked(const ArchiveDescription& description)
{
    return description.objectsWithoutAttribute.value_or(0) == 0;
}

template <typename Answer>
static int answerAll(NodeSession& session, const ImDescriptionWanted& wanted, Answer answerFor)
{
    ImDescriptionQuery query(*session.txn, {session.sess.nodeId, session.sess.owner}, wanted);
    ImFoundDescription found;
    bool hasAnswered = false;
    ImRc rc;
    while (!(rc = query.next(found))) {
        std::optional<VerbBuilder> answer = answerFor(found);
        if (!answer) continue;
        if (const int reason = nodeSend(session, *answer)) return reason;
        hasAnswered = true;
    }
    return nodeEndQuery(session, rc, hasAnswered);
}

// ---- Archives ------------------------------------------------------------------------------------------------------

// Sorts the node's archives by description if the client agrees to wait.
static int sortArchives(NodeSession& session, const AskedNode& asked, bool& areSorted)
{
    if (const ImRc rc = imAreArchivesSorted(*session.txn, asked.id, areSorted)) return nodeEndQuery(session, rc, false);
    if (areSorted) return nodeOk;
    if (smSendConfirm(session.sess) != 0) return smHasEnded(session.sess) ? nodeSessionLost : nodeOk;
    const ImRc rc = imSortByDescriptions(asked.id);
    areSorted = rc == imOk;
    return rc ? nodeEndQuery(session, rc, false) : nodeOk;
}

static std::optional<VerbBuilder> describe(NodeSession& session, const ImFoundDescription& found, bool withFs)
{
    const auto& [description, archive] = found;
    const bool isUnicode = description.fsCode == imUnicodeFs;
    if (isUnicode && !session.sess.funcMap.has(canLanguages)) return {};
    VerbBuilder answer(VB_ArchDescQryResp);
    answer.set(vb::ArchDescQryResp::description, description.text).set(vb::ArchDescQryResp::owner, description.owner);
    answer.set(vb::ArchDescQryResp::date, description.first.value_or(noDate));
    answer.set(vb::ArchDescQryResp::state, areAllMarked(description));
    answer.set(vb::ArchDescQryResp::codePage, description.fsCode.value_or(0));
    std::string fsName;
    if (withFs && imGetFsName(*session.txn, archive.node, archive.fs, fsName) == imOk)
        answer.set(vb::ArchDescQryResp::fsName, fsName).set(vb::ArchDescQryResp::fsId, archive.fs);
    return answer;
}

static int doArchDescQry(NodeSession& session, const Verb& verb)
{
    AskedNode asked;
    if (const int reason = nodeFindAsked(session, verb[vb::ArchDescQry::node], asked, nodeNoNode)) return reason;
    ImDescriptionWanted wanted{asked.id, std::string(verb[vb::ArchDescQry::description]),
                               std::string(verb[vb::ArchDescQry::owner]), verb[vb::ArchDescQry::dateFrom],
                               verb[vb::ArchDescQry::dateTo]};
    wanted.eachFs = !patternHasWildcards(wanted.text);
    bool areSorted = false;
    const int reason = sortArchives(session, asked, areSorted);
    if (reason || !areSorted) return reason;
    return answerAll(session, wanted,
                     [&](const ImFoundDescription& found) { return describe(session, found, wanted.eachFs); });
}

// ---- Object sets ---------------------------------------------------------------------------------------------------

static std::vector<ImObject> setsOf(std::uint8_t type)
{
    static constexpr std::uint8_t allSets = 23;
    if (type == allSets) return {ImObject::objectSet, ImObject::objectSetDifference};
    const auto one = static_cast<ImObject>(type);
    return imIsObjectSet(one) ? std::vector{one} : std::vector<ImObject>{};
}

static int doObjectDescQry(NodeSession& session, const Verb& verb)
{
    static constexpr std::uint8_t anyData = 128;
    AskedNode asked;
    if (const int reason = nodeFindAsked(session, verb[vb::ObjectDescQry::node], asked, nodeNoNode)) return reason;
    ImDescriptionWanted wanted{asked.id, std::string(verb[vb::ObjectDescQry::description]),
                               std::string(verb[vb::ObjectDescQry::owner]), verb[vb::ObjectDescQry::insertFrom],
                               verb[vb::ObjectDescQry::insertTo]};
    wanted.types = setsOf(smObjTypeFromWire(verb[vb::ObjectDescQry::objType]));
    const std::uint8_t data = smDataTypeFromWire(verb[vb::ObjectDescQry::dataType]);
    if (data != anyData && !wanted.types.empty()) wanted.setData = data;
    return answerAll(session, wanted, [](const ImFoundDescription& found) {
        const auto& [description, object] = found;
        VerbBuilder answer(VB_ObjectDescQryResp);
        answer.set(vb::ObjectDescQryResp::description, description.text);
        answer.set(vb::ObjectDescQryResp::owner, description.owner);
        answer.set(vb::ObjectDescQryResp::insertDate, description.first.value_or(noDate));
        answer.set(vb::ObjectDescQryResp::entryByte, areAllMarked(description));
        answer.set(vb::ObjectDescQryResp::objType, smObjTypeToWire(static_cast<std::uint8_t>(object.type)));
        answer.set(vb::ObjectDescQryResp::dataType, smDataTypeToWire(object.setData.value_or(1)));
        return std::optional(std::move(answer));
    });
}

static const NodeVerbs verbs{{VB_ArchDescQry, NodeRule::query, doArchDescQry},
                             {VB_ObjectDescQry, NodeRule::query, doObjectDescQry}};
