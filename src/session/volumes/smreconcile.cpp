// Groups objects into volumes by their names. Ids do not tell: an export to another server gives objects new ones.
#include "session/volumes/reconcile.h"

#include <algorithm>
#include <map>

#include "kernel/pattern.h"
#include "messages/session.h"
#include "output/outmsg.h"

// ---- Volumes -------------------------------------------------------------------------------------------------------

static bool isFirst(const VolumeObject& object) { return object.low.ends_with(".1") && object.info.count != 0; }

static void describe(ReconcileVolume& volume)
{
    std::stable_partition(volume.objects.begin(), volume.objects.end(), isFirst);
    const VolumeObject& head = volume.objects.front();
    const std::size_t slash = std::min(head.high.find('/'), head.high.size());
    volume.prefix = head.high.substr(0, slash);
    volume.name = head.high.substr(std::min(slash + 1, head.high.size()));
    volume.use = head.low.substr(0, head.low.find('.'));
    volume.deviceClass = head.info.deviceClass;
    volume.marked = head.info.marked;
    volume.isMarked = head.info.isMarked;
    for (const VolumeObject& one : volume.objects) {
        volume.size += one.info.size;
        volume.isDamaged = volume.isDamaged || one.info.isDamaged;
    }
    // There can be more than the first object tells: later exports bring new objects, and leave it as it is.
    volume.isWhole = std::count_if(volume.objects.begin(), volume.objects.end(), isFirst) == 1 &&
                     head.info.count <= volume.objects.size();
}

std::vector<ReconcileVolume> smGroupVolumes(std::vector<VolumeObject> objects)
{
    using ByName = std::map<std::string, VolumeObject>;
    std::map<std::pair<std::string, bool>, ByName> grouped;
    std::vector<ReconcileVolume> volumes;
    for (VolumeObject& one : objects) {
        VolumeObject& same = grouped[{one.high, one.info.isMarked}][one.low];
        if (same.id < one.id) same = std::move(one);
    }
    for (auto& [key, byName] : grouped) {
        ReconcileVolume& volume = volumes.emplace_back();
        for (auto& [name, one] : byName) volume.objects.push_back(std::move(one));
        describe(volume);
    }
    return volumes;
}

// ---- The other server ----------------------------------------------------------------------------------------------

VolumeReconciliation::~VolumeReconciliation()
{
    static constexpr std::uint32_t restMinutes = 2;
    if (session && !session->isLost()) smRestVolumeSession(std::move(session), restMinutes);
}

ServRc VolumeReconciliation::provideSession()
{
    if (session && session->isLost()) session.reset();
    if (session) return servOk;
    if (const ServRc rc = smTakeVolumeSession(server, pkGetThreadContext(), session)) return rc;
    {
        const Locked lock(mutex);
        conversation = session->server->sess;
    }
    if (session->mayChange()) return servOk;
    outMsgf(SESS_VVOL_NOT_AUTHORIZED, server);
    return servRefused;
}

ServRc VolumeReconciliation::end(ServRc rc) { return rc && session->isLost() ? servUnreachable : rc; }

void VolumeReconciliation::cancel()
{
    const Locked lock(mutex);
    const Session ended = conversation;
    const Unlocked unlocked(mutex);
    if (ended) smAbortSession(*ended, TermReason::cancelled);
}

ServRc VolumeReconciliation::beginReconcile(const std::string& name)
{
    const std::string all(1, anyCharacters);
    std::vector<VolumeObject> objects;
    server = name;
    volumes.clear();
    if (const ServRc rc = provideSession()) return rc;
    const ServRc rc = session->sendArchQry(all, all, true, objects);
    if (rc && rc != servNotFound) return end(rc);
    volumes = smGroupVolumes(std::move(objects));
    return servOk;
}

ServRc VolumeReconciliation::markReconcileVolume(const ReconcileVolume& volume, bool isMarked)
{
    if (const ServRc rc = provideSession()) return rc;
    return end(session->setObjectsDeletionMark(volume.objects, isMarked));
}

ServRc VolumeReconciliation::renameReconcileVolume(const ReconcileVolume& volume, const std::string& prefix)
{
    if (const ServRc rc = provideSession()) return rc;
    if (session->server->beginTxn() != servOk) return end(servFailed);
    for (const VolumeObject& one : volume.objects)
        if (const ServRc rc = session->sendArchRename(one, prefix + "/" + volume.name)) return end(rc);
    return end(session->commit());
}
