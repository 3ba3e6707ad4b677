/*
 * Asks the server for device classes and libraries and stores the descriptions where the mount
 * code looks them up. lfFindClass() is the way in: it judges whether the stored descriptions are
 * fresh enough, and if not has ask() put one question, whose answer comes as a series of verbs.
 * Records are decoded by kind and stored as they arrive, so a broken exchange keeps what had
 * already come.
 */
#include "lanfree/agentdevices.h"

#include "device/mms/mms.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "lanfree/dbsession.h"
#include "platform/clock.h"
#include "session/agentattr.h"
#include "session/verbs/verbs.h"

using namespace vb::LFConfigMgr;
using Record = std::span<const std::byte>;

// ---- Descriptions --------------------------------------------------------------------------------------------------

static void doUpdLibDesc(Record record)
{
    using namespace AgentLibrary;
    if (record.size() < fixedSize) return;
    Library one{agentText(record, name, fixedSize)};
    one.type = static_cast<LibraryType>(be32(&record[type]));
    one.primaryManager = agentText(record, manager, fixedSize);
    // Volumes of an EXTERNAL library are lent by the server, as in a shared library, and mounted by a program on this
    // machine.
    if (one.type == LibraryType::external) {
        one.type = LibraryType::shared;
        one.externalManager = "";
    }
    mmsPutLibrary(std::move(one));
}

static std::vector<std::string> listOf(std::string_view text)
{
    std::vector<std::string> all;
    for (std::string_view item; strNextCommaItem(text, item);) all.emplace_back(item);
    return all;
}

static void doUpdDevCDesc(Record record)
{
    using namespace AgentClass;
    // A record with another layout version, or too short for the fields read below, is skipped. A
    // class that was never stored stays unknown, and lfFindClass() returns null for it.
    if (record.size() < allSize || record[0] != std::byte{AgentClass::version}) return;
    DevClass one;
    one.id = be32(&record[AgentClass::id]);
    one.name = agentText(record, AgentClass::name, fixedSize);
    one.type = static_cast<DeviceType>(be32(&record[AgentClass::type]));
    one.mountLimit = be32(&record[mountLimit]);
    one.mountWaitMinutes = be32(&record[mountWait]);
    one.mountRetentionMinutes = be32(&record[mountRetention]);
    one.format = be32(&record[AgentClass::format]);
    one.capacity = be64(&record[one.type == DeviceType::file ? greatestCapacity : estimatedCapacity]);
    // For a FILE class this is true whatever the record says; for other types the bit in the
    // fields word decides.
    one.hasOwnCapacity = one.type == DeviceType::file || be32(&record[fields]) & hasEstimatedCapacity;
    one.isShared = be32(&record[AgentClass::isShared]) != 0;
    one.prefix = agentText(record, AgentClass::prefix, fixedSize);
    one.library = agentText(record, AgentClass::library, fixedSize);
    one.directories = listOf(agentText(record, AgentClass::directories, fixedSize));
    one.isWorm = be32(&record[AgentClass::isWorm]) != 0;
    one.scalePercent = be32(&record[scaleCapacity]);
    one.encryption = static_cast<DriveEncryption>(be16(&record[AgentClass::encryption]));
    pvrPutDevClass(std::move(one));
}

// ---- The question --------------------------------------------------------------------------------------------------

static bool ask()
{
    DbExchange exchange;
    VerbBuilder question(VB_LFConfigMgr);
    question.set(version, 1)
        .set(kind, static_cast<std::uint16_t>(ConfigPart::question))
        .set(vb::LFConfigMgr::serverName, options.agentServerName.get());
    // The first verb comes from ask(), the following ones from receiveMore(). Only the end part
    // gives true; a verb with another code or a lost session gives false.
    for (Verb verb = exchange.ask(question, VB_LFConfigMgr); verb; verb = exchange.receiveMore()) {
        const auto part = static_cast<ConfigPart>(verb[kind]);
        if (verb.code() != VB_LFConfigMgr || part == ConfigPart::end) return verb.code() == VB_LFConfigMgr;
        if (part == ConfigPart::library) doUpdLibDesc(verb[vb::LFConfigMgr::library]);
        if (part == ConfigPart::devClass) doUpdDevCDesc(verb[vb::LFConfigMgr::devClass]);
    }
    return false;
}

DevClassPointer lfFindClass(std::uint32_t id)
{
    static constexpr std::uint64_t validNs = 60 * nsPerSecond;
    static PkMutex mutex("question for devices");
    static std::uint64_t askAgainNs GUARDED_BY(mutex) = 0;
    const Locked lock(mutex); // held during the question: other threads need the same answer
    const DevClassPointer known = pvrFindDevClass(id);
    const bool isNew = !known || (!known->library.empty() && !mmsFindLibDesc(known->library)); // or has a path only now
    // An answer at second 100 lets known classes be used without a question until second 160. A
    // failed question sets the time to 0, so the next call asks again. An id that is still unknown
    // causes a question on every call, whatever the time.
    if (isNew || clockMonotonicNs() >= askAgainNs) askAgainNs = ask() ? clockMonotonicNs() + validNs : 0;
    return pvrFindDevClass(id);
}
