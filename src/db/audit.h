// The audit of the database: every component looks whether its tables agree with each other, and puts them right if it
// may. What it finds it tells by messages, each in two forms: as a fault, and as one that it has corrected.
#pragma once

#include <cstdint>
#include <functional>
#include <type_traits>

#include "output/outmsg.h"

struct AuditControl {
    const char* name = ""; // in front of all messages
    bool fix = false;
    bool detail = false; // values too, not only what belongs to what
    int faults = 0;      // that are left
    int corrections = 0; // of others: what builds on them is looked at again

    // Tells a fault; true: the caller corrects it now.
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
    // Something that an administrator should know, though the database is sound.
    template <typename... I> void tell(Message<Text, I...> message, const std::type_identity_t<I>&... inserts) const
    {
        outMsgf(message, name, inserts...);
    }
};

// For values: whether one was wrong, and has the standard one now.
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

// Lets the audit begin anew for as long as it corrects something: what one part puts right can show another, which came
// before it, that there is more to do. False: it could not go on, or faults are left.
[[nodiscard]] bool auditUntilSound(AuditControl& control, const std::function<bool()>& audit);

[[nodiscard]] int dbAudit(AuditControl& control); // of the space maps; 0, or why it could not go on
