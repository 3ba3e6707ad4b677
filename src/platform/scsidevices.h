// The SCSI devices that the operating system knows: tape drives, medium changers and others, and how they are attached.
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
    int type = 31; // not known
    std::string vendor{}, product{}, serial{};
    std::string name{}; // under which programs open it; empty: it has no driver
    unsigned port = 0, bus = 0, target = 0, lun = 0;
    std::string nodeWwn{}, portWwn{}; // 16 hexadecimal digits; empty: it is not in a storage network
    std::uint32_t portId = 0;
    std::string library{}; // the name of the changer that has this drive; empty: not known
    std::uint16_t element = 0;
};
// What a device says of itself, without the blanks around it.
std::string scsiText(std::string_view field);
// Of a device that a special driver has, the name by which programs can send it any command; empty: it has none.
std::string scsiGenericName(unsigned major, unsigned minor, const std::string& systemFolder = "/sys");
std::vector<ScsiDevice> scsiListDevices(const std::string& systemFolder = "/sys/class"); // by their addresses
