// A medium changer: slots, drives, ports and the robot between them, each with its element address. Only one thread at
// a time may use it. Every request returns a completion code (device/scsi/scsidevice.h).
#pragma once

#include "device/scsi/scsidevice.h"
#include "platform/scsidevices.h"

enum class ElementKind : std::uint8_t { robot = 1, slot = 2, port = 3, drive = 4 }; // fixed: as changers tell it
struct Element {
    ElementKind kind = ElementKind::slot;
    std::uint16_t address = 0;
    std::uint32_t abnormal = 0; // conditions, a bit each: abnormalCleaner, ...
    bool isFull = false, isAccessible = true;
    bool wasPutByOperator = false; // only told of ports
    std::uint16_t source = 0;      // the element from which the cartridge came; 0: not told
    std::string barcode{};         // empty: none, or not read
    std::string serial{};          // of a drive, if the library reports it
    int mediaType = -1;            // medium type code, if it can be told from outside; -1: not known
};
enum : std::uint32_t { abnormalCleaner = 0x200, abnormalUnknown = 0x80000000 };

class Changer
{
public:
    virtual ~Changer() = default;
    // 0 or the system's error number: ENOENT, EBUSY, ENODEV if the device is no changer.
    [[nodiscard]] static int open(const std::string& device, std::unique_ptr<Changer>& changer, bool waits = true);
    virtual const DeviceIdentity& identity() const = 0;
    virtual const DeviceError& error() const = 0; // of the last request

    [[nodiscard]] virtual int elements(std::vector<Element>& elements) = 0; // ordered by kind
    [[nodiscard]] virtual int elements(ElementKind kind, std::vector<Element>& elements) = 0;
    [[nodiscard]] virtual int audit() = 0; // looks into every element again
    [[nodiscard]] virtual int auditPorts() = 0;
    // Moves a cartridge. With `turns`, its other side is up afterwards.
    [[nodiscard]] virtual int move(std::uint16_t from, std::uint16_t to, bool turns = false) = 0;
    // Opens the ports for people, or gives them back to the robot. Changers whose ports are always open to both can
    // refuse the request. If the changer has a magazine, which people have put back, closing the ports loads it.
    [[nodiscard]] virtual int openPorts(bool areOpen) = 0;
    [[nodiscard]] virtual int logPage(unsigned page, std::vector<std::byte>& data) = 0; // 0x2E: its alerts
};

// For each tape drive among the devices, finds its library: by serial numbers, or else by the number of drives. A
// message reports a library whose drives cannot be found. Does not wait for a changer that is in use.
void scsiFindLibraries(std::vector<ScsiDevice>& devices);
