// The models of devices, as numbers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

int dd_find_model(std::span<const std::byte> inquiry); // -1: not known
inline constexpr int scsiAnyLto = 76;                  // an LTO drive that only its densities have shown to be one

enum class DeviceFamily : std::uint8_t { // fixed: shown by displays
    none = 0,
    tape8mm = 1,
    tape4mm = 2,
    qic = 3,
    dlt = 4,
    changer = 6,
    opticalOld = 7,
    optical = 8,
    worm12 = 9,
    worm14 = 10,
    dtf = 11,
    k5x2 = 12,
    k7x4 = 13,
    ecartridge = 14,
    lto = 15,
    k7x6 = 16,
};
DeviceFamily scsiFamilyOf(int model);

enum class PortDoor : std::uint8_t { // how people get at the ports of a changer
    locked,                          // the server locks and unlocks the door
    unlocked,                        // the changer locks the door by itself
    readied,                         // the server has the door opened, and the changer shuts it by itself
    turned,                          // the server turns the ports to the outside or the inside
    pushed,                          // the ports go out and in when a move from the first port to itself is requested
    exchanged,                       // the port inside and the one outside have an address each
    magazine,                        // only the magazine with all slots goes through the door
};
PortDoor scsiDoorOf(int model);

struct ScsiTimeouts { // in seconds
    unsigned move = 300, elementStatus = 300, initialise = 300;
    unsigned load = 900, writeFilemark = 900, readWrite = 900, rewind = 900, locate = 900;
};
const ScsiTimeouts& scsiTimeoutsOf(int model);
