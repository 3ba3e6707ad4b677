// Marks for volumes that may have no owner. A volume that is a file has a mark, a second file, beside it until its
// owner has recorded it, and again while it is deleted. What an interruption leaves, the next start removes.
#pragma once

#include <functional>

#include "device/pvrclass.h"
#include "platform/file.h"

class PvrBegun // a volume's mark; the destructor removes the mark
{
public:
    PvrBegun() = default;                                          // for no volume
    PvrBegun(const DevClass& devClass, const std::string& volume); // marks an existing volume
    ~PvrBegun();
    PvrBegun(PvrBegun&&) = default;
    PvrBegun& operator=(PvrBegun&&) = default;
    [[nodiscard]] int reserve(const std::string& volume); // before the volume is created; EEXIST: its name is taken

private:
    File mark;
};

// Removes the marked volumes of all device classes. A volume that is needed stays, and loses its mark.
void pvrRemoveMarkedFiles(const std::function<bool(const std::string& volume)>& isNeeded);
