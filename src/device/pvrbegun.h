// Marks for files that may belong to no volume. A volume that is a file has a mark beside it while it is made, until
// its owner has recorded it, and again while it is given up. After a crash the mark tells the next start to remove
// both.
#pragma once

#include <functional>

#include "device/pvrclass.h"
#include "platform/file.h"

class PvrBegun // while it exists, the volume may have no owner
{
public:
    PvrBegun() = default;                                          // for no volume
    PvrBegun(const DevClass& devClass, const std::string& volume); // for an existing volume
    ~PvrBegun();
    PvrBegun(PvrBegun&&) = default;
    PvrBegun& operator=(PvrBegun&&) = default;
    [[nodiscard]] int reserve(const std::string& volume); // before the volume is created; EEXIST: its name is in use

private:
    File mark;
};

// Removes such volumes of all device classes. Those that are needed only lose their marks.
void pvrRemoveMarkedFiles(const std::function<bool(const std::string& volume)>& isNeeded);
