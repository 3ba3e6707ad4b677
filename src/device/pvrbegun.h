// A volume that is a file gets a mark beside it while it is being made or given up. Who ends suddenly leaves both, and
// the next start removes them: nobody else would know that the file belongs to nothing.
#pragma once

#include <functional>

#include "device/pvrclass.h"
#include "platform/file.h"

class PvrBegun // until it ends, the volume may belong to nothing
{
public:
    PvrBegun(const DevClass& devClass, const std::string& volume);
    ~PvrBegun();
    PvrBegun(const PvrBegun&) = delete;
    PvrBegun& operator=(const PvrBegun&) = delete;

private:
    File mark;
};

// Of all device classes; those that are needed all the same only lose their marks.
void pvrRemoveBegun(const std::function<bool(const std::string& volume)>& isNeeded);
