// The audit of the database: every component checks whether its tables match each other, and corrects them if it may.
#pragma once

#include <cstdint>
#include <functional>
#include <type_traits>

#include "output/outmsg.h"

struct AuditControl {
    const char* name = ""; // begins every message
    bool fix = false;
    bool detail = false; // the audit checks values, not only references
    int faults = 0;      // number of remaining faults
    int corrections = 0;

    // Reports a fault; true: the caller must correct it now.
    template <typename... I>
    bool found(Message<Text, I...> fault, Message<Text, I...> corrected, const std::type_identity_t<I>&... inserts)
    {
        outMsgf(fix ? corrected : fault, name, inserts...);
        (fix ? corrections : faults)++;
        return fix;
    }
    template <typename... I> void found(Message<Text, I...> fault, const std::type_identity_t<I>&... inserts)
    {
        outMsgf(fault, name, inserts...);
        faults++;
    }
    // Reports something that an administrator should know although the database is correct.
    template <typename... I> void tell(Message<Text, I...> message, const std::type_identity_t<I>&... inserts) const
    {
        outMsgf(message, name, inserts...);
    }
};

// Replaces a wrong value by the standard one. True: the value was wrong.
template <typename T> bool correct(T& value, bool isGood, std::type_identity_t<T> standard)
{
    if (isGood) return false;
    value = standard;
    return true;
}
inline bool isIn(std::uint64_t value, std::uint64_t least, std::uint64_t most)
{
    return value >= least && value <= most;
}

// Repeats the audit a few times, as long as it corrects something. False: it had to stop, or faults may remain.
[[nodiscard]] bool auditUntilSound(AuditControl& control, const std::function<bool()>& audit);

[[nodiscard]] int dbAudit(AuditControl& control); // audits tables and space maps; 0, or why it could not continue
