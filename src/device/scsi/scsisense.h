// Decides what to do when a device answers a command with sense data.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

enum class RecoveryStep : std::uint8_t {
    end,    // no more steps: the result of the last step counts
    settle, // ends the action if the last step has succeeded; else the next step follows
    fail,
    retry,     // repeats the command once
    retryLoop, // repeats the command as often as the action says
    testReady, // waits until the device is ready
    setModes,  // sets the modes as they were before the reset
    delay,     // waits for two seconds
    start,     // starts the disk
};

struct RecoveryAction {
    int failed = 0; // the completion code when the steps have not helped
    std::array<RecoveryStep, 4> steps{RecoveryStep::fail};
    unsigned waitSeconds = 0, attempts = 0;
};

// Converts sense data to the fixed format.
std::vector<std::byte> scsiFixedSense(std::vector<std::byte> sense);

// The action for sense data. `deviceType`: as in platform/scsidevices.h.
const RecoveryAction& scsiActionFor(int deviceType, std::span<const std::byte> sense);
