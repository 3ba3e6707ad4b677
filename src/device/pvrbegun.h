// Marks for volumes that are files: a second file beside a volume that is not in the database yet, or is being deleted.
// If the server stops before it removes the mark, its next start deletes the volume.
#pragma once

#include <functional>

#include "device/pvrclass.h"
#include "platform/file.h"

class PvrBegun // a volume's mark; the destructor removes the mark
{
public:
    PvrBegun() = default;
    PvrBegun(const DevClass& devClass, const std::string& volume); // marks an existing volume
    ~PvrBegun();
    PvrBegun(PvrBegun&&) = default;
    PvrBegun& operator=(PvrBegun&&) = default;
    [[nodiscard]] int reserve(const std::string& volume); // before the volume is created; EEXIST: its name is taken

    std::function<bool(const std::string& volume)> isTaken{}; // whether a volume whose file may be lost has the name

private:
    File mark;
};

bool pvrIsBegun(const std::string& volume); // whether the volume has a mark

// Removes the marked volumes of all device classes. A volume that is needed stays, and loses its mark.
void pvrRemoveMarkedFiles(const std::function<bool(const std::string& volume)>& isNeeded);
