// Audits stored headers: an object's beginning is compared with the inventory.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>

struct SmAudit {
    // Finds the header's size in the inventory: 0 none, -1 not known. Returns 0, or an error code.
    std::function<int(std::uint64_t objId, int& headerSize)> recordedSize;
    bool reports = false; // true: faults are logged

    // The object that is being checked, and how much of it has been read.
    std::uint64_t objId = 0;
    int headerSize = 0;
    std::array<std::byte, 4> start{};
    std::size_t startSize = 0, passed = 0; // bytes in `start`; bytes of the header that were read
    bool isAtStart = false;
};

enum class AuditStatus : std::uint8_t { data = 1, needsMore = 2, headerPassed = 3 };
enum SmAuditRc { auditOk = 0, auditNoSize = 4, auditBadHeader = 14 };

// Checks the next piece of an object. correctedSize: the size of the object's header, if the inventory has a wrong one.
SmAuditRc smAuditObjectData(SmAudit& audit, std::uint64_t objId, std::span<const std::byte> piece, AuditStatus& status,
                            std::optional<int>& correctedSize);
