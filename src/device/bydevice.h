// The media in the drives: one shared object for each device.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "platform/mutex.h"

// Hands out one shared object for each device name, making it at first use under the lock so that
// simultaneous callers get the same one.
template <typename Loaded> class ByDevice
{
public:
    std::shared_ptr<Loaded> in(const std::string& device)
    {
        const Locked lock(mutex);
        std::shared_ptr<Loaded>& one = all[device];
        if (!one) one = std::make_shared<Loaded>(device);
        return one;
    }
    bool isOpen(const std::string& device)
    {
        const Locked lock(mutex);
        return all.contains(device);
    }
    void forget(const std::string& device)
    {
        const Locked lock(mutex);
        // Holders keep the old object alive; the next in() makes a new one.
        all.erase(device);
    }

private:
    PkMutex mutex{"loaded media"};
    std::map<std::string, std::shared_ptr<Loaded>> all GUARDED_BY(mutex);
};
