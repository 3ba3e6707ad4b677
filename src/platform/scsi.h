// Devices that take SCSI commands, under the names that this machine has for them.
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
    std::span<std::byte> in{};        // what the device sends, or
    std::span<const std::byte> out{}; // what it gets; at most one of both
    unsigned seconds = 300;
};
struct ScsiReply {
    std::uint8_t status = scsiGood;
    std::size_t bytes = 0; // of the data that were moved
    std::vector<std::byte> sense{};
};

class ScsiLink // to one device; for one thread at a time
{
public:
    virtual ~ScsiLink() = default;
    // The system's error number when the device gave no answer (ETIMEDOUT, EIO, ...); else 0, and the reply tells how
    // the command ended.
    [[nodiscard]] virtual int execute(const ScsiCommand& command, ScsiReply& reply) = 0;
    // What others have reserved and set there is forgotten. 0 or the system's error number.
    [[nodiscard]] virtual int reset() = 0;
};
// ENOENT; EBUSY: somebody else has it open; ENOTTY: it takes no such commands; EACCES, ...
[[nodiscard]] int scsiOpen(const std::string& name, std::unique_ptr<ScsiLink>& link);
