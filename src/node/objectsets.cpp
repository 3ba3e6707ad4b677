// Queries on backup sets.
#include "accounts/accounts.h"
#include "inventory/imarchivequery.h"
#include "inventory/imobjectset.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "node/queryend.h"

namespace
{
// Answers two queries on backup sets, one by the properties of the sets and one by a file space
// that they contain. Each handler fills a SetsWanted, and `answer` completes it with the node and
// runs an archive query. What that query is not given, namely the kind of data, the table of
// contents and the file space, is tested on each set found before it is sent.
struct SetsWanted {
    ImArchiveWanted sets{};
    std::uint8_t data = 1;         // see ArchiveObject::setData
    bool onlyWithContents = false; // with a table of contents
    std::string filespace{};       // empty: any
};
} // namespace

static constexpr std::uint8_t anyData = 128;

static bool hasContents(const ArchiveObject& set) { return set.attribute.value_or(0) == 1; }

static int fits(const NodeSession& session, const SetsWanted& wanted, const ArchiveObject& set, bool& does)
{
    // A set without a stored kind of data counts as kind 1, here and in the answer to the client.
    does = (wanted.data == anyData || set.setData.value_or(1) == wanted.data) &&
           (!wanted.onlyWithContents || hasContents(set));
    // The names need a lookup for each set, so they are read only if the cheaper tests passed and
    // a file space was given.
    if (!does || wanted.filespace.empty()) return nodeOk;
    ImSetNames names;
    const ImRc rc = imGetObjectSetNames(*session.txn, set, names);
    does = std::any_of(names.begin(), names.end(), [&](const auto& one) { return one.second == wanted.filespace; });
    // If the lookup failed, `does` means nothing; the caller looks at the reason first.
    return nodeReasonOf(session, rc);
}

static int send(NodeSession& session, const Node& owner, const ArchiveObject& set)
{
    using namespace vb::ObjectSetInsNorm;
    VerbBuilder answer(VB_ObjectSetInsNorm);
    answer.set(version, 2)
        .set(vb::ObjectSetInsNorm::node, owner.name)
        .set(platform, owner.platform)
        .set(domain, owner.domain)
        .set(setName, set.high)
        .set(objType, smObjTypeToWire(static_cast<std::uint8_t>(set.type)))
        .set(hasToc, hasContents(set))
        .set(vb::ObjectSetInsNorm::filespaces, set.low)
        .set(description, set.description)
        .set(language, std::as_bytes(std::span(set.info)))
        .set(retention, set.setDays.value_or(0))
        .set(date, set.inserted)
        .set(objId, set.id)
        .set(dataType, smDataTypeToWire(set.setData.value_or(1)));
    return nodeSend(session, answer);
}

static int answer(NodeSession& session, std::string_view name, SetsWanted wanted)
{
    // The name is looked up in upper case, so the client may send it in any case.
    const auto owner = nodeDirectory.find(strUpper(name));
    if (!owner) return nodeNoNode;
    wanted.sets.node = owner->id;
    wanted.sets.fs = imObjectSetFs;
    // Matches all values, as the file spaces of a set are compared later, in `fits`.
    wanted.sets.low = encodePattern("*");
    ImArchiveQuery query(*session.txn, {session.sess.nodeId, session.sess.owner}, wanted.sets);
    bool hasAnswered = false;
    ImFoundArchive set;
    ImRc rc;
    while (!(rc = query.next(set))) {
        bool isWanted = false;
        if (const int reason = fits(session, wanted, set, isWanted)) return reason;
        if (!isWanted) continue;
        if (const int reason = send(session, *owner, set)) return reason;
        hasAnswered = true;
    }
    // A regular end without a single set sent has its own reason, even if the query found sets
    // that `fits` turned down. Failures and ends after an answer go to nodeEndQuery.
    return rc == imEnd && !hasAnswered ? int{nodeNoSet} : nodeEndQuery(session, rc, hasAnswered);
}

static std::vector<ImObject> typesOf(std::uint8_t wire)
{
    const auto type = static_cast<ImObject>(smObjTypeFromWire(wire));
    if (imIsObjectSet(type)) return {type};
    // A type that is not a set does not give an empty result but widens the query to both kinds of
    // sets.
    return {ImObject::objectSet, ImObject::objectSetDifference};
}

static int doObjectSetQuery(NodeSession& session, const Verb& verb)
{
    using namespace vb::ObjectSetQuery;
    SetsWanted wanted;
    wanted.sets.types = typesOf(verb[objType]);
    wanted.sets.high = verb[setName];
    wanted.sets.owner = verb[vb::ObjectSetQuery::owner];
    wanted.sets.description = verb[description];
    wanted.sets.insertedFrom = verb[insertFrom];
    wanted.sets.insertedTo = verb[insertTo];
    wanted.sets.expiresFrom = verb[expireFrom];
    wanted.sets.expiresTo = verb[expireTo];
    // Older requests do not have these two fields. They keep the defaults: data of kind 1, with or
    // without a table of contents.
    if (verb[version] >= 2) {
        wanted.data = smDataTypeFromWire(verb[dataType]);
        wanted.onlyWithContents = verb[tocOnly] != 0;
    }
    return answer(session, verb[vb::ObjectSetQuery::node], std::move(wanted));
}

static int doObjectSetforFSQuery(NodeSession& session, const Verb& verb)
{
    using namespace vb::ObjectSetforFSQuery;
    SetsWanted wanted;
    const std::string any = encodePattern("*");
    wanted.sets.types = typesOf(0);
    wanted.sets.high = wanted.sets.owner = wanted.sets.description = any;
    // Lifts the limit to kind 1, so that sets with any kind of data are searched for the file
    // space.
    wanted.data = anyData;
    wanted.filespace = verb[filespace];
    // An empty name would switch off the test in `fits` and return all sets of the node, so it is
    // turned down here.
    return wanted.filespace.empty() ? int{nodeNoFs} : answer(session, verb[vb::ObjectSetforFSQuery::node], wanted);
}

static const NodeVerbs verbs{{VB_ObjectSetQuery, NodeRule::query, doObjectSetQuery},
                             {VB_ObjectSetforFSQuery, NodeRule::query, doObjectSetforFSQuery}};
