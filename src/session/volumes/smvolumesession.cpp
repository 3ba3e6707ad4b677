// Requests about volumes on another server.
#include <algorithm>
#include <functional>

#include "kernel/pattern.h"
#include "kernel/product.h"
#include "messages/policy.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "session/verbs/smtrans_private.h"
#include "session/verbs/verbs.h"
#include "session/volumes/volumesession.h"

// Carries out requests about volumes on a session to another server, where each volume is an
// archive object. start() prepares the rest: it checks the node, learns the domain, management
// class and copy group, and looks for the filespace. Questions run through ask() in a transaction
// of their own. Changes are only sent at first, and commit() tells what came of them. While fs is
// 0 no filespace is known, and provideFilespace() has to add or find one before objects can be
// stored.
static constexpr std::uint8_t noFilespace = 20; // why the other server aborts a transaction

// ---- The information in an archive ---------------------------------------------------------------------------------

enum ObjInfoPlace : std::size_t { // fixed: stored
    // Each value is the offset where a field begins. For example, the size takes bytes 1 to 8, the
    // count 19 to 26, and the text of the device class follows the 45 fixed bytes.
    infoVersion = 0,
    infoSize = 1,
    infoDamaged = 9,
    infoMark = 10,
    infoFirst = 11,
    infoCount = 19,
    infoWritten = 27,
    infoMarked = 34,
    infoClassSize = 43,
    infoClass = 45,
};
static constexpr char objInfoVersion = 1, isMarkedForDeletion = 1, isNotMarked = 2;

static std::string buildObjInfo(const VolumeObjInfo& info)
{
    std::string bytes(infoClass, '\0');
    const auto at = [&bytes](std::size_t place) { return reinterpret_cast<std::byte*>(&bytes[place]); };
    bytes[infoVersion] = objInfoVersion;
    putBe64(at(infoSize), info.size);
    bytes[infoMark] = info.isMarked ? isMarkedForDeletion : isNotMarked;
    putBe64(at(infoFirst), info.first);
    putBe64(at(infoCount), info.count);
    smDateToVerb(info.written, at(infoWritten));
    smDateToVerb(info.isMarked ? info.marked : foreverDate, at(infoMarked));
    putBe16(at(infoClassSize), static_cast<std::uint16_t>(info.deviceClass.size()));
    return bytes + info.deviceClass;
}

bool parseObjInfo(std::string_view bytes, VolumeObjInfo& info)
{
    const auto at = [bytes](std::size_t place) { return reinterpret_cast<const std::byte*>(&bytes[place]); };
    // The length is tested first, so the fixed fields below can be read without further checks. An
    // empty text is reported as version -1.
    if (bytes.size() < infoClass || bytes[infoVersion] != objInfoVersion) {
        outMsgf(SESS_VVOL_INTERNAL_ERROR);
        outDiagf(HERE, "Invalid version in OBJINFO %d", bytes.empty() ? -1 : bytes[infoVersion]);
        return false;
    }
    info.size = be64(at(infoSize));
    info.isDamaged = bytes[infoDamaged] == 1;
    info.isMarked = bytes[infoMark] == isMarkedForDeletion;
    info.first = be64(at(infoFirst));
    info.count = be64(at(infoCount));
    info.written = smVerbToDate(at(infoWritten));
    info.marked = info.isMarked ? smVerbToDate(at(infoMarked)) : noDate;
    // substr stops at the end of the text: if 5 bytes follow the fixed part and the stored length
    // is 9, the class gets those 5.
    info.deviceClass = bytes.substr(infoClass, be16(at(infoClassSize)));
    return true;
}

static std::string buildFsInfo(std::uint32_t graceDays)
{
    // The first byte stays 1 and the other four take the number, high byte first: 30 days give 1,
    // 0, 0, 0, 30. start() compares these bytes with the stored ones.
    std::string bytes(5, '\1');
    putBe32(&bytes[1], graceDays);
    return bytes;
}

// ---- Questions -----------------------------------------------------------------------------------------------------

// Sends a question in a transaction of its own.
ServRc VolumeSession::ask(VerbBuilder& question, const std::function<void(const Verb&)>& take)
{
    if (server->beginTxn() != servOk || !server->send(question)) return servFailed;
    // Any number of answers can come before VB_EndTxn. The loop reads on to that verb, so that
    // none is left for the next question to receive.
    for (;;) {
        const Verb answer = server->receiveAny();
        if (!answer) return servFailed;
        if (answer.code() != VB_EndTxn) {
            take(answer);
            continue;
        }
        std::uint8_t reason = 0;
        const ServRc rc = server->takeEnd(answer, reason);
        if (!rc || reason != noFilespace) return rc;
        // The number of the filespace no longer holds, so it is forgotten. After that, sendArchQry
        // asks nothing and provideFilespace tries to add the filespace again.
        fs = 0;
        return servNotFound;
    }
}

ServRc VolumeSession::sendArchQry(const std::string& high, const std::string& low, bool withMarked,
                                  std::vector<VolumeObject>& found)
{
    enum : std::uint8_t { files = 1, filesWithMarked = 4 };
    static constexpr std::string_view any(&anyCharacters, 1);
    using namespace vb::ArchQry;
    found.clear();
    if (!fs) return servNotFound;
    VerbBuilder question(VB_ArchQry);
    question.set(node, server->toTarget(server->request.connectAs))
        .set(fsId, fs)
        .set(objType, withMarked ? filesWithMarked : files)
        .set(hl, server->toTarget(high))
        .set(ll, server->toTarget(low))
        .set(owner, any) // an earlier name of the node owns what was stored then
        .set(insertTo, foreverDate)
        .set(expireTo, foreverDate)
        .set(description, any)
        .set(constant66, 1);
    bool isSound = true;
    const ServRc rc = ask(question, [&](const Verb& answer) {
        using namespace vb::ArchQryResp;
        VolumeObject one{answer[objId], answer[vb::ArchQryResp::fsId], answer[vb::ArchQryResp::objType],
                         server->fromTarget(answer[vb::ArchQryResp::hl]),
                         server->fromTarget(answer[vb::ArchQryResp::ll])};
        // After the first unreadable information the rest is not parsed, so one message appears
        // instead of one for each object. The answers are still received to the end.
        isSound = isSound && parseObjInfo(answer[VerbText{objInfo.offset}], one.info);
        found.push_back(std::move(one));
    });
    // An error of the transaction goes before unreadable information. In both cases found may
    // already hold objects.
    return rc || isSound ? rc : servFailed;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

ServRc VolumeSession::sendArchInsNorm(const VolumeObject& object, std::uint64_t dataSize)
{
    using namespace vb::ArchInsNorm;
    const auto there = [this](const std::string& text) { return server->toTarget(text); };
    const std::string& self = server->request.connectAs;
    // The domain, class and copy group come from checkNodePolicy and the filespace from
    // findFilespace, so these must have run before. The caller begins the transaction.
    VerbBuilder verb(VB_ArchInsNorm);
    verb.set(version, 2)
        .set(hl, there(object.high))
        .set(ll, there(object.low))
        .set(node, there(self))
        .set(platform, there(product.platform))
        .set(vb::ArchInsNorm::domain, there(domain))
        .set(vb::ArchInsNorm::filespace, there(filespace))
        .set(vb::ArchInsNorm::copyGroup, there(copyGroup))
        .set(mgmtClass, there(managementClass))
        .set(owner, there(self))
        .set(description, there("   "))
        .set(objInfo, textAsBytes(buildObjInfo(object.info)))
        .set(objType, 1)
        .set(size, dataSize)
        .set(insertDate, localDate())
        .set(objAttr, 2)
        .set(mountWait, 1);
    return server->send(verb) ? servOk : servFailed;
}

ServRc VolumeSession::sendData(std::span<const std::byte> data)
{
    while (!data.empty()) {
        std::byte header[shortVerbHeader];
        // The limit counts the header too. If it were 100 bytes and the header 4, 250 bytes of
        // data would go as 96, 96 and 58.
        const std::span<const std::byte> part = data.first(std::min(data.size(), shortVerbLimit - sizeof header));
        verbWriteHeader(header, VB_Data, sizeof header + part.size());
        if (!smSendParts(*server->sess, header, part)) {
            server->isLost = true;
            return servFailed;
        }
        data = data.subspan(part.size());
    }
    return servOk;
}

// Sends the whole information anew, not single fields, so object.info must be complete. The caller
// begins the transaction and commits it.
ServRc VolumeSession::sendArchUpd(const VolumeObject& object)
{
    constexpr std::uint16_t information = 2;
    VerbBuilder verb(VB_ArchUpd);
    verb.set(vb::ArchUpd::objId, object.id)
        .set(vb::ArchUpd::updateFlags, information)
        .set(vb::ArchUpd::objInfo, textAsBytes(buildObjInfo(object.info)));
    return server->send(verb) ? servOk : servFailed;
}

// Only the high part of the name changes; the low part is sent again as it is. The filespace is
// the one noted in the object, not fs.
ServRc VolumeSession::sendArchRename(const VolumeObject& object, const std::string& high)
{
    using namespace vb::ArchRename;
    VerbBuilder verb(VB_ArchRename);
    verb.set(fsId, object.fs)
        .set(objType, object.type)
        .set(objId, object.id)
        .set(newHl, server->toTarget(high))
        .set(newLl, server->toTarget(object.low));
    return server->send(verb) ? servOk : servFailed;
}

ServRc VolumeSession::commit()
{
    std::uint8_t reason = 0;
    const ServRc rc = server->endTxn(true, reason);
    if (rc && reason == noFilespace) fs = 0;
    return rc;
}

// Works on a copy, so the caller's objects keep their old marks. Batches committed before a
// failure stay changed on the other server.
ServRc VolumeSession::setObjectsDeletionMark(std::vector<VolumeObject> objects, bool isMarked)
{
    // A limit of 0 is raised to 1, as the remainders below need a divisor.
    const std::size_t atOnce = std::max<std::size_t>(server->maxTxnObjects, 1);
    for (std::size_t i = 0; i < objects.size(); i++) {
        VolumeObjInfo& info = objects[i].info;
        info.isMarked = isMarked;
        info.marked = isMarked ? localDate() : noDate;
        // Of 5 objects, 2 at once, transactions begin at i = 0, 2 and 4 and are committed after i
        // = 1, 3 and 4. The second condition ends an incomplete last batch.
        const bool isLast = (i + 1) % atOnce == 0 || i + 1 == objects.size();
        if (i % atOnce == 0 && server->beginTxn() != servOk) return servFailed;
        if (const ServRc rc = sendArchUpd(objects[i])) return rc;
        if (isLast)
            if (const ServRc rc = commit()) return rc;
    }
    return servOk;
}

// ---- The sign-on ---------------------------------------------------------------------------------------------------

ServRc VolumeSession::checkNode()
{
    VerbBuilder question(VB_ServerQry);
    question.set(vb::ServerQry::node, server->toTarget(server->request.connectAs));
    return ask(question, [](const Verb&) {});
}

// Calls `take` for each field. A field has its total length, a code and a value, which can contain further fields.
static void forEachField(std::string_view fields,
                         const std::function<void(std::uint16_t code, std::string_view value)>& take)
{
    static constexpr std::size_t head = 4;
    while (fields.size() >= head) {
        // The length includes the head: the bytes 0, 6, 7, 218, 65, 66 are code 2010 with the
        // value "AB". A length of 0 would keep the loop in place for ever, and one beyond the text
        // would read past it, so a wrong length ends the walk without an error.
        const std::size_t size = be16(fields.data());
        if (size < head || size > fields.size()) return;
        take(be16(fields.data() + 2), fields.substr(head, size - head));
        fields.remove_prefix(size);
    }
}

ServRc VolumeSession::checkNodePolicy()
{
    enum : std::uint16_t { // fixed: sent
        domainName = 2010,
        defaultClass = 2040,
        aClass = 3000,
        className = 3010,
        archiveGroup = 4001,
        groupName = 4010,
        groupPool = 4110,
    };
    std::string pool;
    VerbBuilder question(VB_PSQry);
    question.set(vb::PSQry::node, server->toTarget(server->request.connectAs));
    const ServRc rc = ask(question, [&](const Verb& answer) {
        const auto text = [this](std::string_view value) { return server->fromTarget(value); };
        forEachField(answer[VerbText{vb::PSQryResp::policySet.offset}],
                     [&](std::uint16_t code, std::string_view value) {
                         if (code == domainName) domain = text(value);
                         // The classes below are compared with the default class as known so far,
                         // so its name has to arrive before the class itself.
                         if (code == defaultClass) managementClass = text(value);
                         if (code != aClass) return;
                         // Collected first and kept only if this proves to be the default class,
                         // so its name and group can come in either order.
                         std::string name, group, itsPool;
                         forEachField(value, [&](std::uint16_t inner, std::string_view part) {
                             if (inner == className) name = text(part);
                             if (inner != archiveGroup) return;
                             forEachField(part, [&](std::uint16_t last, std::string_view field) {
                                 if (last == groupName) group = text(field);
                                 if (last == groupPool) itsPool = text(field);
                             });
                         });
                         if (name != managementClass) return;
                         copyGroup = group;
                         pool = itsPool;
                     });
    });
    if (rc) return rc;
    // Only the first gap is reported, and it does not make start() fail. The pool is just tested
    // for being there and not kept.
    if (managementClass.empty())
        outMsgf(SESS_VVOL_POLICY_ERROR, name(), HD_SET_DEFMGMTCLASS);
    else if (copyGroup.empty())
        outMsgf(SESS_VVOL_POLICY_ERROR, name(), HD_COPYGROUP_NAME);
    else if (pool.empty())
        outMsgf(SESS_VVOL_POLICY_ERROR, name(), HD_DESTINATION);
    return servOk;
}

// Finds this server's filespace on the other server by its name or, if it was renamed, by its type.
ServRc VolumeSession::getVolumeFilespace(std::string& info)
{
    const ServRc rc = findFilespace(smVolumeFilespace, info);
    return rc || fs ? rc : findFilespace(std::string(1, anyCharacters), info);
}

ServRc VolumeSession::findFilespace(const std::string& pattern, std::string& info)
{
    VerbBuilder question(VB_FSQry);
    question.set(vb::FSQry::node, server->toTarget(server->request.connectAs))
        .set(vb::FSQry::name, server->toTarget(pattern));
    const ServRc rc = ask(question, [&](const Verb& answer) {
        // Filespaces of other types are skipped. If several fit, the last one answered is kept.
        if (server->fromTarget(answer[VerbText{vb::FSQryResp::fsType.offset}]) != imServerFsType) return;
        fs = answer[vb::FSQryResp::fsId];
        filespace = server->fromTarget(answer[VerbText{vb::FSQryResp::name.offset}]);
        info = answer[VerbText{vb::FSQryResp::fsInfo.offset}];
    });
    // Finding none is no error here; callers see it by fs being 0.
    return rc == servNotFound ? servOk : rc;
}

ServRc VolumeSession::updateFilespace()
{
    constexpr std::uint16_t information = 4;
    VerbBuilder verb(VB_FSUpd);
    verb.set(vb::FSUpd::fsId, fs)
        .set(vb::FSUpd::updateFlags, information)
        .set(vb::FSUpd::fsInfo, textAsBytes(buildFsInfo(server->definition.graceDays)));
    return server->beginTxn() != servOk || !server->send(verb) ? servFailed : commit();
}

ServRc VolumeSession::start()
{
    std::string info;
    if (const ServRc rc = checkNode()) return rc;
    if (const ServRc rc = checkNodePolicy()) return rc;
    if (const ServRc rc = getVolumeFilespace(info)) return rc;
    if (!fs || !mayChange() || info == buildFsInfo(server->definition.graceDays)) return servOk;
    // A failed update is only logged, and the session can still be used with the old grace days
    // there. Only a lost session makes start() fail.
    if (updateFilespace() != servOk) outDiagf(HERE, "Unable to update filespace information");
    return isLost() ? servFailed : servOk;
}

ServRc VolumeSession::provideFilespace()
{
    constexpr std::uint8_t exists = 19, alsoExists = 31; // some servers answer one, some the other
    if (fs) return servOk;
    using namespace vb::FSAdd;
    VerbBuilder verb(VB_FSAdd);
    verb.set(vb::FSAdd::name, server->toTarget(smVolumeFilespace))
        .set(fsType, server->toTarget(imServerFsType))
        .set(fsInfo, textAsBytes(buildFsInfo(server->definition.graceDays)))
        .set(dirDelimiter, '/');
    std::uint8_t reason = 0;
    std::string info;
    if (server->beginTxn() != servOk || !server->send(verb)) return servFailed;
    const ServRc rc = server->endTxn(true, reason);
    // A filespace that exists already is as good as a new one. In both cases the search below
    // finds its number.
    if (rc && reason != exists && reason != alsoExists) return rc;
    if (const ServRc failed = getVolumeFilespace(info)) return failed;
    // fs can still be 0 here, for example if the name exists there with another type.
    return fs ? servOk : servFailed;
}
