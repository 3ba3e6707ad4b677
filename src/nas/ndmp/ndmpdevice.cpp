/*
 * Drives tape drives and changers that are attached to a file server, by wrapping SCSI commands in
 * NDMP requests. ndmpOpenDevice splits a name into data mover and device, looks up the mover and
 * opens a FilerDevice, which signs on with a session of its own. Opening also settles whether the
 * device is a changer or a tape; isTape keeps this, and later commands and the closing message
 * depend on it. NDMP results reach the caller as errno values.
 */
#include "nas/ndmp/ndmpdevice.h"

#include <cerrno>

#include "db/tmwaits.h"
#include "nas/ndmp/ndmpconnection.h"
#include "output/trace.h"
#include "platform/clock.h"

static constexpr std::string_view mark = "//";

std::string ndmpDeviceName(const std::string& mover, const std::string& device)
{
    return std::string(mark) + mover + "/" + device;
}

// The search starts behind the leading mark: in "//NAS1/rst0" it finds the slash at index 6 and
// returns "rst0". Further slashes stay in the device's name. Without a second slash, npos + 1 is 0
// and the whole name comes back.
std::string ndmpNameAtFiler(const std::string& name) { return name.substr(name.find('/', mark.size()) + 1); }

namespace
{
class FilerDevice final : public ScsiLink
{
public:
    // The session is a member, so it is destroyed after this body and the connection object still
    // exists for the closing message.
    ~FilerDevice() override
    {
        (void)session.connection().call(isTape ? NdmpMessage::tapeClose : NdmpMessage::scsiClose);
    }
    int open(const DataMover& mover, const std::string& device);
    int execute(const ScsiCommand& command, ScsiReply& reply) override;
    int reset() override { return ENOTSUP; }

private:
    NdmpSession session;
    bool isTape = true;
};
} // namespace

static int errorOf(NdmpRc rc)
{
    switch (rc) {
    case ndmpOk:
        return 0;
    case ndmpDeviceBusy:
        return EBUSY;
    case ndmpNoDevice:
        return ENOENT;
    case ndmpNotAuthorized:
        return EACCES;
    case ndmpNotConnected:
        return ENOTCONN;
    default:
        return EIO;
    }
}

// Opens a tape drive. Without a cartridge it can only be opened in raw mode, which not all file servers know.
static NdmpRc openTape(NdmpConnection& peer, const std::string& device)
{
    enum : std::uint32_t { forReading = 0, forWriting = 1, raw = 2 }; // fixed: sent
    NdmpRc rc = ndmpFailed;
    // Raw mode comes first because it needs no cartridge. Reading comes last, as it can still work
    // where writing is refused, such as with a write-protected cartridge. The loop ends early on
    // results that another mode would not change: no such device, device busy, or a lost
    // connection.
    for (const std::uint32_t mode : {raw, forWriting, forReading}) {
        if (mode == raw && peer.version() < 4) continue;
        rc = peer.call(NdmpMessage::tapeOpen, XdrWriter().text(device).number(mode));
        if (!rc || rc == ndmpNoDevice || rc == ndmpDeviceBusy || !peer.isOpen()) break;
    }
    return rc;
}

static bool isChanger(const DataMover& mover, const std::string& device)
{
    std::vector<PathPointer> paths;
    // The defined paths decide. A device without a library path from this mover counts as a tape
    // drive, also if the paths can't be listed.
    return naListPathsFrom({mover.name, PathSource::dataMover}, paths) == naOk &&
           std::any_of(paths.begin(), paths.end(), [&device](const PathPointer& path) {
               return path->destinationType == PathDestination::library && path->device == device;
           });
}

int FilerDevice::open(const DataMover& mover, const std::string& device)
{
    if (const NdmpRc rc = session.open(mover)) return errorOf(rc);
    isTape = !isChanger(mover, device);
    return errorOf(isTape ? openTape(session.connection(), device)
                          : session.connection().call(NdmpMessage::scsiOpen, XdrWriter().text(device)));
}

// Has the file server send a command to the device.
int FilerDevice::execute(const ScsiCommand& command, ScsiReply& reply)
{
    enum : std::uint32_t { noData = 0, dataIn = 1, dataOut = 2 }; // fixed: sent
    static constexpr std::uint32_t graceSeconds = 60;
    XdrWriter request;
    request.number(!command.in.empty()    ? dataIn
                   : !command.out.empty() ? dataOut
                                          : noData)
        .number(command.seconds * 1000);
    request.number(static_cast<std::uint32_t>(command.in.size()))
        .text(bytesAsText(command.cdb))
        .text(bytesAsText(command.out));
    NdmpReply answer;
    NdmpConnection& peer = session.connection();
    const NdmpMessage message = isTape ? NdmpMessage::tapeExecuteCdb : NdmpMessage::scsiExecuteCdb;
    // A tape command that returns no data may move or change the tape, so a cancel does not
    // interrupt it. Other commands can be left: those for a changer at once, those for a tape
    // after 60 seconds.
    const bool isQuestion = !isTape || !command.in.empty();
    const std::uint64_t leavesAtNs = clockMonotonicNs() + (isTape ? graceSeconds * std::uint64_t{1'000'000'000} : 0);
    peer.goesOn = [=] { return !isQuestion || !tmCanLeave() || clockMonotonicNs() < leavesAtNs; };
    // The file server gets the command's own limit in milliseconds, and this side waits longer so
    // that its answer can still arrive: 30 seconds are sent as 30000, and the call waits for 90.
    const NdmpRc rc = peer.call(message, request, answer, command.seconds + graceSeconds);
    if (rc == ndmpCancelled) peer.close(); // the file server still works on the command
    if (rc) return errorOf(rc);
    reply.status = static_cast<std::uint8_t>(answer.body.number());
    reply.bytes = std::min<std::size_t>(answer.body.number(), command.out.size());
    const std::string_view data = answer.body.text(), sense = answer.body.text();
    // This check must come before the copy, which has no limit of its own and would write past the
    // caller's buffer.
    if (!answer.body.isComplete() || data.size() > command.in.size()) return EIO;
    const auto bytes = std::as_bytes(std::span(data)), why = std::as_bytes(std::span(sense));
    std::copy(bytes.begin(), bytes.end(), command.in.begin());
    if (!command.in.empty()) reply.bytes = data.size();
    reply.sense.assign(why.begin(), why.end());
    return 0;
}

// False means that the name has another form or its data mover is not found. True means that the
// name was handled here: then `error` holds the result, and `link` is set only if that is 0.
bool ndmpOpenDevice(const std::string& name, std::unique_ptr<ScsiLink>& link, int& error)
{
    const std::size_t end = name.find('/', mark.size());
    if (!name.starts_with(mark) || end == name.npos) return false;
    MoverPointer mover;
    if (naObtainDmAttr(name.substr(mark.size(), end - mark.size()), mover) != naOk) return false;
    auto device = std::make_unique<FilerDevice>();
    error = device->open(*mover, ndmpNameAtFiler(name));
    TRACE(SPI, "Device %s is opened through its file server: error %d.", name.c_str(), error);
    if (!error) link = std::move(device);
    return true;
}
