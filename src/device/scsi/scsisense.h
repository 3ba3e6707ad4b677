// What to do about a command that a device has refused: its sense data lead to an action, and the action to the steps
// by which the command may succeed after all, and to the completion code that stays when it does not.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

enum class RecoveryStep : std::uint8_t {
    end,       // of the steps: the last one tells whether it has succeeded
    settle,    // the same when it has; else the next step follows
    fail,      // nothing more can be done
    retry,     // the command, once
    retryLoop, // the command, as often as the action says
    testReady, // until the device is ready
    setModes,  // as they were before somebody reset the device
    delay,     // two seconds
    start,     // of the disk, which stands still
};

struct RecoveryAction {
    int failed = 0; // the completion code when the steps have not helped
    std::array<RecoveryStep, 4> steps{RecoveryStep::fail};
    unsigned waitSeconds = 0, attempts = 0; // of the loops
};

// In the fixed format, whichever the device has used: all that is read of sense data stands where that has it.
std::vector<std::byte> scsiFixedSense(std::vector<std::byte> sense);

// By the device type (platform/scsidevices.h; what is no changer and no optical drive counts as a tape drive) and its
// sense data, of any length.
const RecoveryAction& scsiActionFor(int deviceType, std::span<const std::byte> sense);
