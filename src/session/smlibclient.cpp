#include "session/smlibclient.h"

#include <utility>

#include "accounts/settings.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "messages/lanfree.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "session/verbs/verbs.h"

static constexpr std::size_t longestName = 30, longestVolume = 1024, longestServer = 64;
static constexpr std::uint8_t verbVersion = 1;

static std::string_view cut(std::string_view text, std::size_t longest) { return text.substr(0, longest); }

// ---- Exchanges -----------------------------------------------------------------------------------------------------

static constexpr int goesOn = -1;

namespace
{
struct Reply {
    VerbCode code{};
    std::function<int(const Verb& verb)> take{}; // returns the exchange's result, or goesOn
};
} // namespace

static int lose(const SmServSess& peer)
{
    outMsgf(CC_COMM_ERROR, peer.request.server);
    return libShareLost;
}

static int resultOf(const Verb& end)
{
    enum : std::uint8_t { done = 0, notFound = 8, noLibrary = 9 };
    switch (end[vb::EndTxn::reason]) {
    case done:
        return libShareOk;
    case notFound:
    case noLibrary:
        return libShareUnknown;
    default:
        return libShareRefused;
    }
}

static int exchange(SmServSess& peer, VerbBuilder& request, const std::vector<Reply>& replies = {})
{
    if (!peer.send(request)) return lose(peer);
    for (;;) {
        const Verb verb = peer.receiveAny();
        if (!verb) return lose(peer);
        if (verb.code() == VB_EndTxn) return resultOf(verb);
        const auto known = std::find_if(replies.begin(), replies.end(),
                                        [&verb](const Reply& reply) { return reply.code == verb.code(); });
        const int rc = known == replies.end() ? libShareLost : known->take(verb);
        if (rc == goesOn) continue;
        if (rc == libShareLost) {
            smOutOfSequence(*peer.sess, verb);
            peer.isLost = true;
        }
        return rc;
    }
}

// Sends a request that needs `reply`: success without it counts as a refusal.
static int exchangeForMore(SmServSess& peer, VerbBuilder& request, const Reply& reply)
{
    bool isAnswered = false;
    const int rc = exchange(peer, request, {{reply.code, [&](const Verb& verb) {
                                                 isAnswered = true;
                                                 return reply.take(verb);
                                             }}});
    return !rc && !isAnswered ? libShareRefused : rc;
}

// ---- Libraries and their volumes -----------------------------------------------------------------------------------

int smQuerySharedLib(SmServSess& manager, const std::string& library, std::vector<LibShareDrive>& drives)
{
    VerbBuilder request(VB_QueryLibVerb);
    request.set(vb::QueryLibVerb::library, cut(library, longestName));
    bool isThere = false;
    const auto takeLibrary = [&](const Verb&) { return std::exchange(isThere, true) ? libShareLost : goesOn; };
    const auto takeDrive = [&](const Verb& verb) -> int {
        using namespace vb::QueryDriveRespVerb;
        if (!isThere) return libShareLost;
        drives.push_back(
            {std::string(verb[drive]), std::string(verb[device]), std::string(verb[owner]), verb[online] != 0});
        return goesOn;
    };
    drives.clear();
    const int rc = exchange(manager, request, {{VB_QueryLibRespVerb, takeLibrary}, {VB_QueryDriveRespVerb, takeDrive}});
    return !rc && !isThere ? libShareRefused : rc;
}

int smQueryLibraryPath(SmServSess& manager, const std::string& library, const std::string& server, bool& exists)
{
    VerbBuilder request(VB_QueryLibPathVerb);
    request.set(vb::QueryLibPathVerb::srcName, cut(server, longestServer))
        .set(vb::QueryLibPathVerb::library, cut(library, longestName));
    exists = false;
    return exchangeForMore(manager, request, {VB_QueryLibPathRespVerb, [&](const Verb& verb) -> int {
                                                  using namespace vb::QueryLibPathRespVerb;
                                                  exists = !verb[rc] && verb[pathExists];
                                                  return verb[rc] ? libShareRefused : libShareOk;
                                              }});
}

int smQuerySharedLibVols(SmServSess& manager, const std::string& library, const std::string& volume, bool withHistory,
                         std::vector<LibShareVolume>& volumes)
{
    VerbBuilder request(VB_QueryLibVolVerb);
    request.set(vb::QueryLibVolVerb::library, cut(library, longestName))
        .set(vb::QueryLibVolVerb::volume, cut(volume, longestVolume))
        .set(vb::QueryLibVolVerb::checkVolHist, withHistory);
    volumes.clear();
    return exchange(manager, request, {{VB_QueryLibVolRespVerb, [&](const Verb& verb) {
                                            const std::string_view owner = verb[vb::QueryLibVolRespVerb::owner];
                                            volumes.push_back({std::string(verb[vb::QueryLibVolRespVerb::volume]),
                                                               owner.empty() ? " " : std::string(owner)});
                                            return goesOn;
                                        }}});
}

int smAcquireSharedLibVol(SmServSess& manager, const std::string& library, const std::string& volume)
{
    VerbBuilder request(VB_AcquireLibVolVerb);
    request.set(vb::AcquireLibVolVerb::library, cut(library, longestName))
        .set(vb::AcquireLibVolVerb::volume, cut(volume, longestVolume));
    return exchange(manager, request);
}

// The owner of volumes in requests. A storage agent's volumes belong to its server. Empty: the sender is the owner.
static std::string ownerOfVolumes() { return isStorageAgent() ? options.agentServerName.get() : ""; }

int smReleaseSharedLibVol(SmServSess& manager, const std::string& library, const std::string& volume)
{
    VerbBuilder request(VB_ReleaseLibVolVerb);
    request.set(vb::ReleaseLibVolVerb::library, cut(library, longestName))
        .set(vb::ReleaseLibVolVerb::volume, cut(volume, longestVolume))
        .set(vb::ReleaseLibVolVerb::owner, cut(ownerOfVolumes(), longestServer));
    return exchange(manager, request);
}

int smReportSharedVolumeUsed(SmServSess& manager, const std::string& volume, bool& isUsed)
{
    VerbBuilder request(VB_VolumeUsedVerb);
    request.set(vb::VolumeUsedVerb::volume, cut(volume, longestVolume));
    const int rc = exchange(manager, request);
    isUsed = !rc;
    return rc == libShareUnknown ? libShareOk : rc;
}

int smCheckoutSharedLibVol(SmServSess& manager, const std::string& library, const std::string& volume,
                           const LibShareCheckout& how)
{
    using namespace vb::CheckoutVolumeVerb;
    VerbBuilder request(VB_CheckoutVolumeVerb);
    request.set(vb::CheckoutVolumeVerb::library, cut(library, longestName))
        .set(vb::CheckoutVolumeVerb::volume, cut(volume, longestVolume))
        .set(option1, how.checksLabel)
        .set(option2, how.forces)
        .set(option3, how.removes)
        .set(option4, how.waitsForPort)
        .set(option5, how.isBulk);
    return exchange(manager, request);
}

int smReleaseAllSharedDrives(SmServSess& manager, const std::string& library)
{
    VerbBuilder request(VB_ReleaseAllDrivesVerb);
    request.set(vb::ReleaseAllDrivesVerb::library, cut(library, longestName));
    return exchange(manager, request);
}

// The manager sends no answer to this verb.
void smUpdatePathInfo(SmServSess& manager, const std::string& library, const std::string& drive,
                      const std::string& device)
{
    static constexpr std::uint32_t toDrive = 1;
    VerbBuilder request(VB_UpdatePathInfo);
    request.set(vb::UpdatePathInfo::srcName, cut(admGetServerName(), longestServer))
        .set(vb::UpdatePathInfo::library, cut(library, longestName))
        .set(vb::UpdatePathInfo::drive, cut(drive, longestName))
        .set(vb::UpdatePathInfo::device, cut(device, longestServer))
        .set(vb::UpdatePathInfo::destType, toDrive);
    if (!manager.send(request) || !smFlushVerb(*manager.sess)) (void)lose(manager);
}

// ---- Mount points --------------------------------------------------------------------------------------------------

namespace
{
struct ClassFields {
    VerbText devClass, library;
    VerbNumber<std::uint32_t> devType, format;
    VerbNumber<std::uint8_t> classFlag;
};
} // namespace

static VerbBuilder& setClass(VerbBuilder& request, const ClassFields& fields, const LibShareClass& of)
{
    return request.set(fields.devClass, cut(of.name, longestName))
        .set(fields.library, cut(of.library, longestName))
        .set(fields.devType, of.deviceType)
        .set(fields.format, of.format)
        .set(fields.classFlag, of.isWorm);
}

int smAcquireMountPoint(SmServSess& manager, const LibShareClass& of, const LibShareWanted& wanted,
                        std::vector<LibShareToken>& tokens, int& result)
{
    enum : std::uint32_t { server = 2 };
    VerbBuilder request(VB_AcquireMountPointVerb);
    {
        using namespace vb::AcquireMountPointVerb;
        setClass(request, {devClass, library, devType, format, classFlag}, of)
            .set(version, verbVersion)
            .set(wait, wanted.waits)
            .set(inputCount, wanted.inputs)
            .set(outputCount, wanted.outputs)
            .set(priority, wanted.priority)
            .set(owner, cut(admGetServerName(), longestServer))
            .set(srcName, cut(admGetServerName(), longestServer))
            .set(srcType, server);
    }
    const std::size_t count = wanted.inputs + wanted.outputs;
    tokens.clear();
    result = 0;
    const auto take = [&](const Verb& verb) -> int {
        using namespace vb::AcquireMountPointRespVerb;
        if (verb[version] != verbVersion || result || tokens.size() == count) return libShareLost;
        result = static_cast<int>(verb[rc]);
        if (!result) tokens.push_back({verb[mpToken], verb[mpTime]});
        return goesOn;
    };
    const int rc = exchange(manager, request, {{VB_AcquireMountPointRespVerb, take}});
    return !rc && !result && tokens.size() != count ? libShareRefused : rc;
}

int smReleaseMountPoint(SmServSess& manager, const LibShareClass& of, const LibShareToken& token)
{
    using namespace vb::ReleaseMountPointVerb;
    VerbBuilder request(VB_ReleaseMountPointVerb);
    setClass(request, {devClass, library, devType, format, classFlag}, of)
        .set(version, verbVersion)
        .set(mpToken, token.number)
        .set(mpTime, token.time)
        .set(owner, cut(admGetServerName(), longestServer));
    return exchange(manager, request);
}

int smConfirmMountPoint(SmServSess& manager, const LibShareClass& of, const LibShareToken& token,
                        const std::string& driveName, const std::string& volumeName)
{
    using namespace vb::ConfirmMountPointVerb;
    VerbBuilder request(VB_ConfirmMountPointVerb);
    setClass(request, {devClass, library, devType, format, classFlag}, of)
        .set(mpToken, token.number)
        .set(mpTime, token.time)
        .set(drive, cut(driveName, longestName))
        .set(volume, cut(volumeName, longestVolume));
    return exchange(manager, request);
}

// An answer without a drive only tells that a person must insert the volume. A further answer follows.
static int takeOpened(const SmServSess& manager, const Verb& verb, LibShareOpen& open, int& result)
{
    using namespace vb::OpenVolumeRespVerb;
    if (verb[version] != verbVersion) return libShareLost;
    result = static_cast<int>(verb[rc]);
    if (result) return libShareOk;
    if (verb[drive].empty()) {
        outMsgf(SM_MOUNT_VOL_INTERVENTION, open.volume.empty() ? std::string(verb[volume]) : open.volume,
                manager.request.server);
        return goesOn;
    }
    open.volume = verb[volume];
    open.drive = verb[drive];
    open.device = verb[device];
    open.serial = verb[serial];
    open.deviceType = verb[devType];
    open.cleanFrequency = verb[value37];
    return libShareOk;
}

int smOpenVol(SmServSess& manager, const LibShareClass& of, const LibShareToken& token, LibShareOpen& open, int& result)
{
    VerbBuilder request(VB_OpenVolumeVerb);
    {
        using namespace vb::OpenVolumeVerb;
        setClass(request, {devClass, library, devType, format, classFlag}, of)
            .set(version, verbVersion)
            .set(mpToken, token.number)
            .set(mpTime, token.time)
            .set(volume, cut(open.volume, longestVolume))
            .set(owner, cut(admGetServerName(), longestServer))
            .set(libVolOwner, cut(ownerOfVolumes(), longestServer))
            .set(mountMode, open.writes)
            .set(useCode, open.use);
    }
    return exchangeForMore(manager, request, {VB_OpenVolumeRespVerb, [&](const Verb& verb) {
                                                  return takeOpened(manager, verb, open, result);
                                              }});
}

// A reply that only confirms the success.
static Reply done(VerbCode code, VerbNumber<std::uint8_t> version)
{
    return {code, [version](const Verb& verb) { return verb[version] == verbVersion ? libShareOk : libShareLost; }};
}

int smCloseVol(SmServSess& manager, const LibShareClose& close, std::uint32_t& token)
{
    VerbBuilder request(VB_CloseVolumeVerb);
    {
        using namespace vb::CloseVolumeVerb;
        request.set(version, verbVersion)
            .set(volume, cut(close.volume, longestVolume))
            .set(owner, cut(admGetServerName(), longestServer))
            .set(value21, close.retentionMinutes)
            .set(noReuse, close.hasDriveFailed)
            .set(mpStatus, close.dismounts)
            .set(needsCleaning, close.needsCleaning)
            .set(syncDismount, close.waits)
            .set(mpTokenPlus1, token + 1)
            .set(offline, close.isDriveBroken)
            .set(kbytesHigh, static_cast<std::uint32_t>(close.kilobytes >> 32))
            .set(kbytesLow, static_cast<std::uint32_t>(close.kilobytes));
    }
    return exchangeForMore(manager, request, {VB_CloseVolumeRespVerb, [&](const Verb& verb) {
                                                  using namespace vb::CloseVolumeRespVerb;
                                                  token = verb[mpToken];
                                                  return verb[version] == verbVersion ? libShareOk : libShareLost;
                                              }});
}

int smDismountVol(SmServSess& manager, const std::string& volume, bool waits)
{
    VerbBuilder request(VB_DismountVolumeVerb2);
    request.set(vb::DismountVolumeVerb2::version, verbVersion)
        .set(vb::DismountVolumeVerb2::volume, cut(volume, longestVolume))
        .set(vb::DismountVolumeVerb2::wait, waits);
    return exchangeForMore(manager, request, done(VB_DismountVolumeRespVerb, vb::DismountVolumeRespVerb::version));
}

// ---- From a manager to its client ----------------------------------------------------------------------------------

int smGetIdleVol(SmServSess& client, const std::string& volume)
{
    VerbBuilder request(VB_GetIdleVolumeVerb);
    request.set(vb::GetIdleVolumeVerb::version, verbVersion)
        .set(vb::GetIdleVolumeVerb::volume, cut(volume, longestVolume));
    return exchangeForMore(client, request, done(VB_GetIdleVolumeRespVerb, vb::GetIdleVolumeRespVerb::version));
}

int smPreemptMP(SmServSess& client, const LibShareClass& of, std::uint32_t token)
{
    using namespace vb::PreemptMPVerb;
    VerbBuilder request(VB_PreemptMPVerb);
    request.set(version, verbVersion)
        .set(devClass, of.name)
        .set(library, of.library)
        .set(devType, of.deviceType)
        .set(format, of.format)
        .set(classFlag, of.isWorm)
        .set(mpToken, token);
    return exchange(client, request);
}
