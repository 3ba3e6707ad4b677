// Automated libraries with a manager of their own, which is reached through the module that comes with the library.
// Fields that the server writes are little-endian; the manager's data about its library is big-endian.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

struct ManagerRequest { // fixed: the code, and the places of the answer's fields in the record; 0: no such field
    std::uint32_t code;
    std::size_t completion, requestId, senseCount, sense;
    constexpr std::size_t size() const { return code >> 16; }
};
inline constexpr std::size_t managerSenseBytes = 32;
inline constexpr ManagerRequest managerMount{0x004C6D31, 28, 36, 40, 44}, managerDemount{0x004C6D32, 28, 36, 40, 44},
    managerSetVolume{0x00506D34, 28, 36, 44, 48}, managerSetDrive{0x00406D39, 20, 0, 28, 32},
    managerQuery{0x045C6D37, 40, 0, 52, 56}, managerWait{0x00586D38, 16, 0, 32, 36};

enum class ManagerAsk : std::uint32_t { volume = 1, library = 2, inventory = 5, drive = 6 }; // fixed: types of a query

class ControlPoint // for one thread at a time
{
public:
    virtual ~ControlPoint() = default;
    [[nodiscard]] virtual bool request(std::uint32_t code,
                                       std::span<std::byte> record) = 0; // false: see the record's sense data
};

inline constexpr const char* controlPointModule = "libquenby.so";
// Connects to a manager. 0 or the system's error number; ELIBACC: no module, ELIBBAD: it has another version.
[[nodiscard]] int controlPointOpen(const std::string& name, std::unique_ptr<ControlPoint>& point);
