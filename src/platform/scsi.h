// Devices that take SCSI commands, by their names on this machine.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

enum ScsiStatus : std::uint8_t { scsiGood = 0, scsiCheckCondition = 2, scsiBusy = 8, scsiReservationConflict = 24 };

struct ScsiCommand {
    std::span<const std::byte> cdb;
    std::span<std::byte> in{};        // data from the device
    std::span<const std::byte> out{}; // data to the device; a command has at most one of the two
    unsigned seconds = 300;
};
struct ScsiReply {
    std::uint8_t status = scsiGood;
    std::size_t bytes = 0;
    std::vector<std::byte> sense{};
};

class ScsiLink // for one thread at a time
{
public:
    virtual ~ScsiLink() = default;
    // Sends a command. 0: `reply` has the device's answer; else the system's error number.
    [[nodiscard]] virtual int execute(const ScsiCommand& command, ScsiReply& reply) = 0;
    // Resets the device, which drops reservations and settings, also of other machines. 0 or the system's error number.
    [[nodiscard]] virtual int reset() = 0;
};
// Opens a device. 0 or the system's error number; EBUSY: the device is in use; ENOTTY: it takes no SCSI commands.
[[nodiscard]] int scsiOpen(const std::string& name, std::unique_ptr<ScsiLink>& link);
