// The communication methods by which this server can reach other servers.
#include <array>

#include "platform/mutex.h"
#include "session/methods/comm.h"

namespace
{
struct Method {
    CommMethod method;
    CommOpen open = nullptr; // null: the entry is free
};
} // namespace

static PkMutex mutex{"communication methods"};
static std::array<Method, 7> methods GUARDED_BY(mutex);

// The entry found may be used only while the mutex is held, since a registration can overwrite it.
static Method* find(CommMethod method) REQUIRES(mutex)
{
    for (Method& entry : methods)
        if (entry.open && entry.method == method) return &entry;
    return nullptr;
}

bool smIsCommMethodRegistered(CommMethod method)
{
    const Locked locked(mutex);
    return find(method);
}

// A method already registered gets the new function in its old entry; another one takes the first
// free entry. With all seven in use, the result is 3.
int smRegisterCommMethod(CommMethod method, CommOpen open)
{
    const Locked locked(mutex);
    Method* entry = find(method);
    for (Method& other : methods)
        if (!entry && !other.open) entry = &other;
    if (!entry) return 3;
    *entry = {method, open};
    return 0;
}

int smCallCommOpen(CommMethod method, const std::string& highAddress, const std::string& lowAddress, Connection& opened)
{
    // The function is copied under the lock and called after it, so that a slow connection does
    // not hold up other users of the table. Results: 0 opened, 1 failed, 2 not registered.
    CommOpen open = nullptr;
    {
        const Locked locked(mutex);
        if (const Method* const entry = find(method)) open = entry->open;
    }
    if (!open) return 2;
    opened = open(highAddress, lowAddress);
    return opened ? 0 : 1;
}
