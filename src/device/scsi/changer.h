// A medium changer, for one thread at a time. Every request returns a completion code (device/scsi/scsidevice.h).
#pragma once

#include "device/scsi/scsidevice.h"
#include "platform/scsidevices.h"

enum class ElementKind : std::uint8_t { robot = 1, slot = 2, port = 3, drive = 4 }; // fixed: changers use these numbers
struct Element {
    ElementKind kind = ElementKind::slot;
    std::uint16_t address = 0;
    std::uint32_t abnormal = 0; // conditions, a bit each: abnormalCleaner, ...
    bool isFull = false, isAccessible = true;
    bool wasPutByOperator = false;
    std::uint16_t source = 0; // the element from which the cartridge came; 0: not reported
    std::string barcode{};
    std::string serial{}; // of a drive
    int mediaType = -1;   // medium type code; -1: not known
};
enum : std::uint32_t { abnormalCleaner = 0x200, abnormalUnknown = 0x80000000 };

class Changer
{
public:
    virtual ~Changer() = default;
    // 0 or the system's error number. ENODEV: the device is no changer.
    [[nodiscard]] static int open(const std::string& device, std::unique_ptr<Changer>& changer, bool waits = true);
    virtual const DeviceIdentity& identity() const = 0;
    virtual const DeviceError& error() const = 0; // of the last request

    [[nodiscard]] virtual int elements(std::vector<Element>& elements) = 0; // ordered by kind
    [[nodiscard]] virtual int elements(ElementKind kind, std::vector<Element>& elements) = 0;
    [[nodiscard]] virtual int audit() = 0; // looks into every element again
    [[nodiscard]] virtual int auditPorts() = 0;
    // Moves a cartridge. With `turns`, its other side is up afterwards.
    [[nodiscard]] virtual int move(std::uint16_t from, std::uint16_t to, bool turns = false) = 0;
    // Opens the ports for people, or gives them back to the robot.
    [[nodiscard]] virtual int openPorts(bool areOpen) = 0;
    [[nodiscard]] virtual int logPage(unsigned page, std::vector<std::byte>& data) = 0;
};

// For each tape drive among the devices, finds its library. Does not wait for a changer that is in use.
void scsiFindLibraries(std::vector<ScsiDevice>& devices);
