#include "platform/scsi.h"

#include <fcntl.h>
#include <scsi/sg.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/mtio.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "platform/scsidevices.h"

namespace
{
class SystemLink final : public ScsiLink
{
public:
    explicit SystemLink(int opened) : handle(opened) {}
    ~SystemLink() override
    {
        close(handle);
        if (generic >= 0) close(generic);
    }
    int execute(const ScsiCommand& command, ScsiReply& reply) override;
    int reset() override
    {
        int what = SG_SCSI_RESET_DEVICE;
        return ioctl(handle, SG_SCSI_RESET, &what) < 0 ? errno : 0;
    }

private:
    int send(sg_io_hdr& request);
    const int handle;
    int generic = -1; // the same device through the generic driver
};
} // namespace

// The error number for a host status.
static int errorOfHost(unsigned status)
{
    static constexpr std::array errors = {0, /* not connected */ ENXIO, EBUSY, ETIMEDOUT, /* no such device */ ENXIO};
    return status < errors.size() ? errors[status] : EIO;
}

// Sends a command. Tape and disk drivers refuse some commands of programs without privileges. After the first refusal
// all commands go through the generic driver.
int SystemLink::send(sg_io_hdr& request)
{
    int to = generic >= 0 ? generic : handle;
    if (ioctl(to, SG_IO, &request) >= 0) return 0;
    const int error = errno;
    if (error != EPERM || generic >= 0) return error;
    struct stat device {
    };
    const std::string name =
        fstat(handle, &device) ? "" : scsiGenericName(major(device.st_rdev), minor(device.st_rdev));
    if (name.empty() || (generic = open(name.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)) < 0) return error;
    return ioctl(generic, SG_IO, &request) < 0 ? errno : 0;
}

int SystemLink::execute(const ScsiCommand& command, ScsiReply& reply)
{
    std::array<unsigned char, 252> sense{};
    std::vector<unsigned char> cdb(command.cdb.size());
    std::transform(command.cdb.begin(), command.cdb.end(), cdb.begin(),
                   [](std::byte one) { return std::to_integer<unsigned char>(one); });
    const bool isIn = !command.in.empty(), isOut = !command.out.empty();
    sg_io_hdr request{};
    request.interface_id = 'S';
    request.dxfer_direction = isIn ? SG_DXFER_FROM_DEV : isOut ? SG_DXFER_TO_DEV : SG_DXFER_NONE;
    request.cmd_len = static_cast<unsigned char>(cdb.size());
    request.cmdp = cdb.data();
    request.mx_sb_len = static_cast<unsigned char>(sense.size());
    request.sbp = sense.data();
    request.dxfer_len = static_cast<unsigned>(isIn ? command.in.size() : command.out.size());
    request.dxferp = isIn ? command.in.data() : const_cast<std::byte*>(command.out.data()); // the system only reads it
    request.timeout = command.seconds * 1000;
    reply = {};
    if (const int error = send(request)) return error;
    if (const int error = errorOfHost(request.host_status)) return error;
    reply.status = request.status & 0x3E;
    const unsigned left = request.resid > 0 ? static_cast<unsigned>(request.resid) : 0;
    reply.bytes = request.dxfer_len - std::min(left, request.dxfer_len);
    reply.sense.resize(request.sb_len_wr);
    std::transform(sense.begin(), sense.begin() + request.sb_len_wr, reply.sense.begin(),
                   [](unsigned char one) { return std::byte{one}; });
    return 0;
}

// Asks whether the driver takes SCSI commands. After a reset, a tape drive refuses them until a rewind has been tried.
static int askDriver(int handle)
{
    int version = 0;
    if (ioctl(handle, SG_GET_VERSION_NUM, &version) >= 0) return 0;
    if (errno != EIO) return errno;
    mtop rewind{.mt_op = MTREW, .mt_count = 1};
    ioctl(handle, MTIOCTOP, &rewind); // fails in an empty drive
    return ioctl(handle, SG_GET_VERSION_NUM, &version) < 0 ? errno : 0;
}

// A file lock keeps out other servers and agents.
int scsiOpen(const std::string& name, std::unique_ptr<ScsiLink>& link)
{
    constexpr int flags = O_NONBLOCK | O_CLOEXEC; // O_NONBLOCK: opens an empty drive, too
    int handle = open(name.c_str(), O_RDWR | flags);
    if (handle < 0 && errno == EROFS) handle = open(name.c_str(), O_RDONLY | flags); // a write-protected cartridge
    if (handle < 0) return errno;
    const int error = flock(handle, LOCK_EX | LOCK_NB) ? EBUSY : askDriver(handle);
    if (error)
        close(handle);
    else
        link = std::make_unique<SystemLink>(handle);
    return error;
}
