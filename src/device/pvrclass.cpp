/*
 * Keeps the device classes in one map under one mutex and hands out shared pointers to constant
 * objects. A caller can go on using a class without the lock after it was replaced or dropped, but
 * sees the old values until it looks the class up again.
 */
#include "device/pvrclass.h"

#include "platform/mutex.h"

static PkMutex mutex{"device classes", LockRank::deviceClasses};
static std::map<std::uint32_t, DevClassPointer> classes GUARDED_BY(mutex);

DevClassPointer pvrFindDevClass(std::uint32_t id)
{
    const Locked locked(mutex);
    const auto found = classes.find(id);
    return found == classes.end() ? nullptr : found->second;
}

DevClassPointer pvrFindDevClass(std::string_view name)
{
    const Locked locked(mutex);
    for (const auto& [id, one] : classes)
        if (one->name == name) return one;
    return nullptr;
}

std::vector<DevClassPointer> pvrAllDevClasses()
{
    const Locked locked(mutex);
    std::vector<DevClassPointer> all;
    for (const auto& [id, one] : classes) all.push_back(one);
    return all;
}

void pvrPutDevClass(DevClass changed)
{
    auto one = std::make_shared<const DevClass>(std::move(changed));
    const Locked locked(mutex);
    // std::move alone moves nothing: one->id is read before the assignment empties `one`.
    classes[one->id] = std::move(one);
}

void pvrDropDevClass(std::uint32_t id)
{
    const Locked locked(mutex);
    classes.erase(id);
}

void pvrDropAllDevClasses()
{
    const Locked locked(mutex);
    classes.clear();
}
