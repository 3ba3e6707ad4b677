// Describes libraries, device classes and pools to a storage agent that asks for them, each in a verb of its own.
#include <set>

#include "accounts/settings.h"
#include "device/mms/mms.h"
#include "device/pvrlanfree.h"
#include "kernel/strings.h"
#include "node/nodesession.h"
#include "peers/agentdatabase_private.h"
#include "session/agentattr.h"
#include "storage/ss.h"

using namespace vb::LFConfigMgr;
using Record = std::vector<std::byte>;

static VerbBuilder part(ConfigPart what)
{
    VerbBuilder verb(VB_LFConfigMgr);
    verb.set(version, 1).set(kind, static_cast<std::uint16_t>(what));
    return verb;
}

static void putNumbers(Record& record, std::initializer_list<std::pair<std::size_t, std::uint32_t>> numbers)
{
    for (const auto& [field, number] : numbers) putBe32(&record[field], number);
}

static const std::string& agentOf(const SmSession& sess) { return sess.agentName.empty() ? sess.id : sess.agentName; }

// ---- Devices -------------------------------------------------------------------------------------------------------

static bool reaches(const SmSession& sess, const DevClass& devClass)
{
    return pvrTestLanFreePath(agentOf(sess), devClass);
}

// Describes a library to the agent as a shared one, unless the agent has a manager of its own there.
static bool sendLibrary(SmSession& sess, const std::string& name)
{
    const LibraryPointer known = mmsFindLibDesc(name);
    const std::string manager = known ? known->primaryManager.value_or("") : "";
    constexpr std::uint32_t isKnown = 1, isShared = 0x100;
    const bool isExternal = known && known->type == LibraryType::external;
    const auto type = static_cast<std::uint32_t>(isExternal ? LibraryType::external : LibraryType::shared);
    namespace L = AgentLibrary;
    Record record(L::fixedSize);
    record[0] = std::byte{1};
    putNumbers(record, {{L::flags, isExternal ? isKnown : isKnown | isShared}, {L::type, type}});
    agentPutText(record, L::name, L::fixedSize, name);
    agentPutText(record, L::manager, L::fixedSize, manager.empty() ? admGetServerName() : manager);
    VerbBuilder verb = part(ConfigPart::library);
    return smSendVerb(sess, verb.set(libCount, 1).set(library, record));
}

static bool doSendLibraryInfo(SmSession& sess)
{
    std::set<std::string> names;
    for (const DevClassPointer& one : pvrAllDevClasses())
        if (!one->library.empty() && reaches(sess, *one)) names.insert(one->library);
    return std::all_of(names.begin(), names.end(),
                       [&sess](const std::string& name) { return sendLibrary(sess, name); });
}

static bool sendDevClass(SmSession& sess, const DevClass& one)
{
    enum : std::uint32_t { // flags of the fields that are set
        format = 0x4,
        mountWait = 0x8,
        mountLimit = 0x10,
        mountRetention = 0x20,
        estimatedCapacity = AgentClass::hasEstimatedCapacity,
        greatestCapacity = 0x80,
        prefix = 0x100,
        ofLibrary = 0x400,
        directory = 0x800,
        isShared = 0x10000,
        isWorm = 0x20000,
        scaleCapacity = 0x40000,
        encryption = 0x800000,
    };
    namespace C = AgentClass;
    const bool isFile = one.type == DeviceType::file;
    const std::uint32_t ownCapacity = one.hasOwnCapacity ? estimatedCapacity : 0U;
    Record record(C::allSize);
    record[0] = std::byte{C::version};
    record[C::fixedSize] = std::byte{3};
    putNumbers(record, {{C::id, one.id},
                        {C::fields, format | mountWait | mountLimit | mountRetention | prefix | ofLibrary | directory |
                                        isShared | isWorm | scaleCapacity | encryption |
                                        (isFile ? greatestCapacity : ownCapacity)},
                        {C::type, static_cast<std::uint32_t>(one.type)},
                        {C::mountLimit, one.mountLimit},
                        {C::mountWait, one.mountWaitMinutes},
                        {C::mountRetention, one.mountRetentionMinutes},
                        {C::format, one.format},
                        {C::isShared, one.isShared},
                        {C::isWorm, one.isWorm},
                        {C::scaleCapacity, one.scalePercent}});
    putBe64(&record[isFile ? C::greatestCapacity : C::estimatedCapacity], one.capacity);
    putBe16(&record[C::encryption], static_cast<std::uint16_t>(one.encryption));
    agentPutText(record, C::name, C::fixedSize, one.name);
    agentPutText(record, C::prefix, C::fixedSize, one.prefix);
    agentPutText(record, C::library, C::fixedSize, one.library);
    agentPutText(record, C::directories, C::fixedSize, strJoin(one.directories, ","));
    VerbBuilder verb = part(ConfigPart::devClass);
    return smSendVerb(sess, verb.set(devClassCount, 1).set(vb::LFConfigMgr::devClass, record));
}

static bool doSendDevClassInfo(SmSession& sess)
{
    const std::vector<DevClassPointer> all = pvrAllDevClasses();
    return std::all_of(all.begin(), all.end(), [&sess](const DevClassPointer& one) {
        return one->type == DeviceType::none || sendDevClass(sess, *one);
    });
}

// ---- Pools ---------------------------------------------------------------------------------------------------------

// The offset from which the places of texts are counted.
static std::size_t textsFrom(const SmSession& sess)
{
    constexpr std::size_t fixedSize = 123;
    const bool isOld = sess.clientLevel.version == 5 && sess.clientLevel.release == 2;
    return isOld ? fixedSize - 2 : fixedSize;
}

static bool sendPool(SmSession& sess, TmTxnDesc* txn, const StoragePool& one, const DevClass& devClass)
{
    constexpr std::uint32_t usualFields = 0x47FFB9E, hasNext = 1;
    const std::size_t base = textsFrom(sess);
    const auto number = [](auto value) { return static_cast<std::uint32_t>(value); };
    Record record(123);
    record[0] = std::byte{1};
    putNumbers(record, {{5, number(one.id)},
                        {9, usualFields | (one.next ? hasNext : 0)},
                        {13, number(one.strategy)},
                        {17, one.classId},
                        {25, one.format},
                        {29, number(one.next)},
                        {33, number(one.reclaimPool)},
                        {45, one.highMig},
                        {49, one.lowMig},
                        {73, number(one.collocation)},
                        {77, one.reclaimPct},
                        {81, one.maxScratch},
                        {85, one.reuseDelayDays},
                        {93, one.migrationDelayDays},
                        {97, one.migrationContinues},
                        {105, one.copyContinues},
                        {109, number(one.access)},
                        {113, 1}}); // the volumes can be written again
    putBe64(&record[61], one.maxSize);
    putBe16(&record[117], one.hasCrc);
    putBe16(&record[121], one.reclamationType);
    agentPutText(record, 1, base, one.name);
    agentPutText(record, 21, base, devClass.name);
    agentPutText(record, 37, base, one.next ? ssPoolName(txn, one.next) : std::string());
    agentPutText(record, 41, base, one.reclaimPool ? ssPoolName(txn, one.reclaimPool) : std::string());
    agentPutText(record, 89, base, one.overflowLocation);
    VerbBuilder verb = part(ConfigPart::pool);
    return smSendVerb(sess, verb.set(poolCount, 1).set(pool, record));
}

enum ConfigRc : std::uint16_t { configSent = 0, configFailed = 2, configNoTxn = 257 }; // fixed: sent

static ConfigRc doSendStgPoolInfo(SmSession& sess)
{
    const TmTxn txn(HERE);
    TbRc rc;
    for (const StoragePool& one : storagePools.scan(txn, rc)) {
        const DevClassPointer devClass = pvrFindDevClass(one.classId);
        if (one.strategy != Strategy::sequential || !devClass || !reaches(sess, *devClass)) continue;
        if (!sendPool(sess, txn, one, *devClass)) return configFailed;
    }
    return rc ? configFailed : configSent;
}

// ---- The question --------------------------------------------------------------------------------------------------

bool doSendConfigInfo(SmSession& sess, const Verb& verb)
{
    if (verb[version] > 1 || verb[kind] != static_cast<std::uint16_t>(ConfigPart::question))
        return smOutOfSequence(sess, verb);
    if (!doSendLibraryInfo(sess) || !doSendDevClassInfo(sess)) return false;
    VerbBuilder end = part(ConfigPart::end);
    end.set(rc, doSendStgPoolInfo(sess));
    return smSendVerb(sess, end) && smFlushVerb(sess);
}

static int doConfigMgr(NodeSession& session, const Verb& verb)
{
    if (session.sess.agentName.empty()) return nodeRefuse(session, verb);
    return doSendConfigInfo(session.sess, verb) ? nodeOk : nodeSessionLost;
}
static const NodeVerbs verbs{{VB_LFConfigMgr, NodeRule::always, doConfigMgr}};
