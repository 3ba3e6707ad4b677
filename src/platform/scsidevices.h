// The SCSI devices that the operating system knows, and how they are attached.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum ScsiDeviceType { // fixed: as devices tell it
    scsiTape = 1,
    scsiWriteOnce = 4,
    scsiOptical = 7,
    scsiChanger = 8,
    scsiGateway = 12,
};

struct ScsiDevice {
    int type = 31; // unknown
    std::string vendor{}, product{}, serial{};
    std::string name{}; // the device file for programs; empty: no driver
    unsigned port = 0, bus = 0, target = 0, lun = 0;
    std::string nodeWwn{}, portWwn{}; // 16 hexadecimal digits; empty: not in a storage network
    std::uint32_t portId = 0;
    std::string library{}; // the name of the changer with this drive; empty: unknown
    std::uint16_t element = 0;
};
// A text field of the device's answer, without the blanks around it.
std::string scsiText(std::string_view field);
// The generic driver's file for the device with these numbers; empty: none.
std::string scsiGenericName(unsigned major, unsigned minor, const std::string& systemFolder = "/sys");
std::vector<ScsiDevice> scsiListDevices(const std::string& systemFolder = "/sys/class");
