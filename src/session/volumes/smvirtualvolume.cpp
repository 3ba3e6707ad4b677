// Volumes that another server stores as objects. The data of an object is kept in memory and sent as a whole, so that
// it can be sent again if the session is lost.
#include "session/volumes/virtualvolume.h"

#include <algorithm>

#include "kernel/bytes.h"
#include "kernel/pattern.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/point.h"
#include "session/methods/comm.h"
#include "session/verbs/verbs.h"
#include "session/volumes/volumesession.h"

static constexpr std::size_t largestObject = 16 << 20;

// ---- Known objects of volumes --------------------------------------------------------------------------------------

// What the other server has told about the volume. It is valid only as long as the session lasts.
struct VirtualVolume::Known {
    std::string use{};
    VolumeObject first{};                            // id 0: the first object is not known yet
    std::uint64_t free = 0;                          // no object has this number or a higher one; 0: not known
    std::map<std::uint64_t, VolumeObject> objects{}; // by their numbers
};

namespace
{
struct Written {
    std::string use{};
    VolumeObject first{};
    std::uint64_t free = 0;
};
} // namespace

static PkMutex mutex("virtual volumes");
static std::map<std::string, Written> written GUARDED_BY(mutex); // by server and name

static std::string keyOf(const VirtualVolumeName& name) { return name.server + ":" + name.prefix + "/" + name.name; }

static void remember(const VirtualVolumeName& name, const Written& what)
{
    static constexpr std::size_t most = 10'000;
    const Locked lock(mutex);
    if (written.size() >= most) written.clear();
    written[keyOf(name)] = what;
}

static Written recall(const VirtualVolumeName& name)
{
    const Locked lock(mutex);
    const auto found = written.find(keyOf(name));
    return found == written.end() ? Written() : found->second;
}

static void forget(const VirtualVolumeName& name)
{
    const Locked lock(mutex);
    written.erase(keyOf(name));
}

void smForgetVolumes(const std::string& server)
{
    const Locked lock(mutex);
    std::erase_if(written, [&](const auto& one) { return one.first.starts_with(server + ":"); });
}

// ---- Names ---------------------------------------------------------------------------------------------------------

static std::string highNameOf(const VirtualVolumeName& name) { return name.prefix + "/" + name.name; }

std::string VirtualVolume::highName() const { return highNameOf(name); }

std::string VirtualVolume::lowName(std::uint64_t object) const { return known->use + ".OBJ." + std::to_string(object); }

VirtualVolume::VirtualVolume(VirtualVolumeName name) : name(std::move(name)), known(std::make_unique<Known>()) {}

VirtualVolume::~VirtualVolume()
{
    if (session && !session->isLost() && drain() == servOk) smRestVolumeSession(std::move(session), name.restMinutes);
}

// ---- Lost sessions -------------------------------------------------------------------------------------------------

static bool pause(const ThreadContext& user, std::uint32_t seconds)
{
    static constexpr std::uint32_t lookMs = 250;
    const std::uint64_t until = clockMonotonicNs() + seconds * nsPerSecond;
    while (clockMonotonicNs() < until) {
        if (smIsVolumeWorkUnwanted(user)) return false;
        pkDelayThread(lookMs);
    }
    return true;
}

ServRc VirtualVolume::restartVolumeSession(std::uint64_t lostNs, bool isFirst)
{
    const std::uint64_t until = lostNs + name.retryMinutes * nsPerMinute;
    for (bool waits = !isFirst;; waits = true) {
        if (waits && clockMonotonicNs() > until) {
            outMsgf(SESS_VVOL_TIMEOUT, name.deviceClass, name.server);
            return servUnreachable;
        }
        if (smIsVolumeWorkUnwanted(user) || (waits && !pause(user, name.retrySeconds))) return servUnreachable;
        if (smTakeVolumeSession(name.server, user, session) != servOk) continue;
        outMsgf(SESS_VVOL_RETRY_SUCCESS, name.server);
        return servOk;
    }
}

// Runs `work`. If the session is lost, runs `work` again in a new session. So `work` must be repeatable, and must not
// change `at` when it fails.
template <typename Work> ServRc VirtualVolume::persist(const Work& work)
{
    std::uint64_t lostNs = 0;
    if (!session) return servUnreachable;
    for (bool isFirst = true;; isFirst = false) {
        ServRc rc = servOk;
        if (!isFirst && at.object > 1) {
            rc = findFirst();
            known->free = 0; // the object that was sent last may have been stored
        }
        if (!rc) rc = work();
        if (!rc || !session->isLost()) return rc;
        session.reset();
        isSending = false;
        piece = {};
        known->objects.clear();
        if (isFirst) {
            lostNs = clockMonotonicNs();
            outMsgf(SESS_VVOL_RETRY_PROGRESS, name.server);
        }
        if (const ServRc failed = restartVolumeSession(lostNs, isFirst)) return failed;
    }
}

// ---- Opening -------------------------------------------------------------------------------------------------------

ServRc VirtualVolume::specificArchiveQuery(std::uint64_t object, VolumeObject& found)
{
    std::vector<VolumeObject> all;
    if (const ServRc rc = session->sendArchQry(highName(), lowName(object), false, all)) return rc;
    found = *std::max_element(all.begin(), all.end(),
                              [](const VolumeObject& a, const VolumeObject& b) { return a.id < b.id; });
    return servOk;
}

ServRc VirtualVolume::findFirst()
{
    const Written before = recall(name);
    known->use = before.use.empty() ? name.use : before.use;
    known->first = before.first;
    known->free = before.free;
    if (known->first.id) return servOk;
    if (known->use.empty()) known->use = anyCharacters;
    if (const ServRc rc = specificArchiveQuery(1, known->first)) return rc;
    known->use = known->first.low.substr(0, known->first.low.find('.'));
    if (!known->first.info.first) known->first.info.first = known->first.id;
    known->objects[1] = known->first;
    remember(name, {known->use, known->first, known->free});
    return servOk;
}

ServRc VirtualVolume::markVolumeForDeletion()
{
    std::vector<VolumeObject> objects;
    known->use = name.use;
    forget(name);
    const ServRc rc = session->sendArchQry(highName(), std::string(1, anyCharacters), false, objects);
    known->free = 1;
    if (rc) return rc == servNotFound ? servOk : rc;
    TRACE(SESSION, "the volume that had the name of the new volume %s goes", name.name.c_str());
    return session->setObjectsDeletionMark(std::move(objects), true);
}

// Takes a session. Only if an idle session turns out to be lost, this tries to connect again for `retryMinutes`.
ServRc VirtualVolume::connect()
{
    const ServRc rc = smTakeVolumeSession(name.server, user, session, false);
    if (rc != servLost) return rc;
    outMsgf(SESS_VVOL_RETRY_PROGRESS, name.server);
    return restartVolumeSession(clockMonotonicNs(), false);
}

ServRc VirtualVolume::isNew(bool& is)
{
    std::vector<VolumeObject> objects;
    if (const ServRc rc = connect()) return rc;
    const ServRc rc =
        persist([&] { return session->sendArchQry(highName(), std::string(1, anyCharacters), true, objects); });
    is = rc == servNotFound;
    return is ? servOk : rc;
}

ServRc VirtualVolume::open(Mode how)
{
    mode = how;
    at = {};
    if (const ServRc rc = connect()) return rc;
    if (mode != Mode::read && !session->mayChange()) {
        outMsgf(SESS_VVOL_NOT_AUTHORIZED, name.server);
        return servRefused;
    }
    const ServRc rc = persist([this] { return mode == Mode::create ? markVolumeForDeletion() : findFirst(); });
    if (rc == servNotFound) outMsgf(SESS_VVOL_INVALID_VOLUME, name.server);
    return rc;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

ServRc VirtualVolume::write(std::span<const std::byte> data)
{
    if (mode == Mode::read || !session) return mode == Mode::read ? servFailed : servUnreachable;
    if (!held.empty() && held.size() + data.size() > largestObject)
        if (const ServRc rc = endVirtualVolumeObject()) return rc;
    held.insert(held.end(), data.begin(), data.end());
    at.offset = held.size();
    return servOk;
}

ServRc VirtualVolume::markLeftoversForDeletion()
{
    std::vector<VolumeObject> leftovers;
    for (std::uint64_t object = at.object; !known->free || object < known->free; object++) {
        std::vector<VolumeObject> found;
        const ServRc rc = session->sendArchQry(highName(), lowName(object), false, found);
        if (rc && rc != servNotFound) return rc;
        if (rc) break;
        leftovers.insert(leftovers.end(), found.begin(), found.end());
    }
    return session->setObjectsDeletionMark(std::move(leftovers), true);
}

// Writes the id of the volume's first object into that object, since the id is known only after the object is stored.
ServRc VirtualVolume::recordFirstObject()
{
    if (const ServRc rc = specificArchiveQuery(1, known->first)) return rc;
    known->first.info.first = known->first.id;
    known->first.info.count = 1;
    if (session->server->beginTxn() != servOk) return servFailed;
    if (const ServRc rc = session->sendArchUpd(known->first)) return rc;
    return session->commit();
}

ServRc VirtualVolume::storeObject()
{
    VolumeObject object{.high = highName(), .low = lowName(at.object)};
    object.info = {.first = at.object == 1 ? 0 : known->first.id, .written = localDate()};
    object.info.deviceClass = name.deviceClass;
    if (const ServRc rc = session->provideFilespace()) return rc;
    if (const ServRc rc = markLeftoversForDeletion()) return rc;
    known->free = 0;
    known->first.info.count = at.object;
    if (session->server->beginTxn() != servOk) return servFailed;
    if (const ServRc rc = session->sendArchInsNorm(object, held.size())) return rc;
    if (const ServRc rc = session->sendData(held)) return rc;
    if (POINT("volume.sent")) smAbortSession(*session->server->sess, TermReason::severed);
    if (const ServRc rc = at.object == 1 ? servOk : session->sendArchUpd(known->first)) return rc;
    if (const ServRc rc = session->commit()) return rc;
    if (POINT("volume.committed")) smAbortSession(*session->server->sess, TermReason::severed);
    if (session->isLost()) return servFailed;
    return at.object == 1 ? recordFirstObject() : servOk;
}

ServRc VirtualVolume::endVirtualVolumeObject()
{
    if (held.empty()) return servOk;
    if (const ServRc rc = persist([this] { return storeObject(); })) return rc;
    held.clear();
    at = {at.object + 1, 0};
    known->free = at.object;
    remember(name, {known->use, known->first, known->free});
    return servOk;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

ServRc VirtualVolume::locate(std::uint64_t& size)
{
    auto found = known->objects.find(at.object);
    if (found == known->objects.end()) {
        VolumeObject object;
        if (const ServRc rc = specificArchiveQuery(at.object, object)) return rc;
        found = known->objects.emplace(at.object, std::move(object)).first;
    }
    size = found->second.info.size;
    return servOk;
}

ServRc VirtualVolume::receive()
{
    constexpr int readFailed = 40;
    SmServSess& server = *session->server;
    std::uint8_t reason = 0;
    const Verb verb = server.receiveAny();
    if (!verb) return servFailed;
    switch (verb.code()) {
    case VB_PartialObjData:
        piece = verb[vb::PartialObjData::data];
        return servOk;
    case VB_EndObjData:
        sendFailure = verb[vb::EndObjData::result];
        return servOk;
    case VB_EndTxn:
        isSending = false;
        if (const ServRc rc = server.takeEnd(verb, reason)) return rc == servNotFound ? servFailed : rc;
        if (!sendFailure) return servOk;
        TRACE(SESSION, "server %s has ended an object with reason %d", name.server.c_str(), sendFailure);
        return sendFailure == readFailed ? servFailed : servRefused;
    default:
        outMsgf(SESS_PROTO_OUTOFSEQ, server.sess->sessNum, server.sess->id, server.sess->platform, verb.name());
        server.isLost = true;
        return servFailed;
    }
}

ServRc VirtualVolume::drain()
{
    while (isSending)
        if (const ServRc rc = receive(); rc && session->isLost()) return rc;
    piece = {};
    return servOk;
}

ServRc VirtualVolume::startRetrieve(std::uint64_t needed)
{
    static constexpr std::uint64_t most = 8 << 20;
    constexpr std::uint8_t archives = 10, waitsForMounts = 1;
    std::uint64_t size = 0;
    if (const ServRc rc = drain()) return rc;
    for (ServRc rc = locate(size); rc || at.offset >= size; rc = locate(size)) {
        if (rc) return rc;
        at = {at.object + 1, at.offset - size};
    }
    ahead = std::min(std::max(2 * ahead, needed), most);
    std::byte range[24];
    putBe64(range, known->objects[at.object].id);
    putBe64(range + 8, at.offset);
    putBe64(range + 16, std::min(size - at.offset, std::max(ahead, needed)));
    VerbBuilder question(VB_ObjRtrvPartial);
    question.set(vb::ObjRtrvPartial::repository, archives)
        .set(vb::ObjRtrvPartial::mountWait, waitsForMounts)
        .set(vb::ObjRtrvPartial::ranges, range);
    SmServSess& server = *session->server;
    if (server.beginTxn() != servOk || !server.send(question) || !server.receive(VB_BeginObjData)) return servFailed;
    isSending = true;
    sendFailure = 0;
    coming = at;
    return servOk;
}

ServRc VirtualVolume::readNow(std::span<std::byte> data)
{
    const bool isComing = coming == at && (isSending || !piece.empty());
    if (const ServRc rc = isComing ? servOk : startRetrieve(data.size())) return rc;
    VirtualPlace from = at;
    while (!data.empty()) {
        if (piece.empty() && isSending) {
            if (const ServRc rc = receive()) return rc;
            continue;
        }
        if (piece.empty()) {
            std::swap(at, from);
            const ServRc rc = startRetrieve(data.size());
            std::swap(at, from);
            if (rc) return rc;
            continue;
        }
        const std::size_t part = std::min(data.size(), piece.size());
        std::copy_n(piece.begin(), part, data.begin());
        piece = piece.subspan(part);
        data = data.subspan(part);
        from.offset += part;
        coming = from;
    }
    at = from;
    return servOk;
}

ServRc VirtualVolume::read(std::span<std::byte> data)
{
    return persist([this, data] { return readNow(data); });
}

// Moves to a place. For writing, `place` is the end of the valid data, and a new object begins.
ServRc VirtualVolume::smServSetPos(VirtualPlace place, std::uint64_t skip)
{
    if (mode != Mode::read) {
        held.clear();
        at = {place.object + (place.offset > 0), 0};
        return servOk;
    }
    place.offset += skip;
    if (!(place == at)) ahead = 0;
    at = place;
    return servOk;
}

// ---- Closed volumes ------------------------------------------------------------------------------------------------

static ServRc deleteVolume(const VirtualVolumeName& name)
{
    VolumeSessionPointer session;
    std::vector<VolumeObject> objects;
    forget(name);
    if (const ServRc rc = smTakeVolumeSession(name.server, pkGetThreadContext(), session)) return rc;
    if (!session->mayChange()) {
        outMsgf(SESS_VVOL_NOT_AUTHORIZED, name.server);
        return servRefused;
    }
    ServRc rc = session->sendArchQry(highNameOf(name), std::string(1, anyCharacters), false, objects);
    if (!rc) rc = session->setObjectsDeletionMark(std::move(objects), true);
    if (!session->isLost()) smRestVolumeSession(std::move(session), name.restMinutes);
    return rc == servNotFound ? servOk : rc;
}

namespace
{
struct Deletion {
    VirtualVolumeName name;
    std::uint64_t untilNs = 0;
};
} // namespace

static std::vector<Deletion> deletions GUARDED_BY(mutex);
static bool isDeleting GUARDED_BY(mutex);
static PkCondition deleted;

static int deleteVolumes()
{
    const Locked lock(mutex);
    while (!deletions.empty()) {
        Deletion one = std::move(deletions.front());
        deletions.erase(deletions.begin());
        bool isOver = true;
        {
            const Unlocked unlocked(mutex);
            const auto isStarting = [&one] {
                return !smIsCommMethodRegistered(commTcp) && clockMonotonicNs() < one.untilNs;
            };
            while (isStarting() && pause({}, 1)) continue;
            if (deleteVolume(one.name) == servOk) continue;
            isOver = clockMonotonicNs() > one.untilNs || !pause({}, one.name.retrySeconds);
            if (isOver) outMsgf(SESS_VVOL_NOT_DELETED, one.name.name, one.name.server);
        }
        if (!isOver) deletions.push_back(std::move(one));
    }
    isDeleting = false;
    deleted.broadcast();
    return 0;
}

void smDeleteVirtualVolumeSoon(const VirtualVolumeName& name)
{
    const Locked lock(mutex);
    deletions.push_back({name, clockMonotonicNs() + name.retryMinutes * nsPerMinute});
    if (isDeleting) return;
    isDeleting = pkCreateThread("SmVolumeDeletion", deleteVolumes) == 0;
    if (isDeleting) return;
    deletions.clear();
    outMsgf(SESS_VVOL_NOT_DELETED, name.name, name.server);
}

void smEndVolumeDeletions()
{
    const Locked lock(mutex);
    while (isDeleting) deleted.wait(mutex);
}
