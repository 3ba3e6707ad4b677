// A volume that is a file gets a mark beside it before it is made, until somebody knows it, and again while it is given
// up. Who ends suddenly leaves both, and the next start removes them: nobody else would know that the file belongs to
// nothing.
#pragma once

#include <functional>

#include "device/pvrclass.h"
#include "platform/file.h"

class PvrBegun // until it ends, the volume may belong to nothing
{
public:
    PvrBegun() = default;                                          // of nothing
    PvrBegun(const DevClass& devClass, const std::string& volume); // of one that is there
    ~PvrBegun();
    PvrBegun(PvrBegun&&) = default;
    PvrBegun& operator=(PvrBegun&&) = default;
    [[nodiscard]] int reserve(const std::string& volume); // before it is made; EEXIST: another one has the name

private:
    File mark;
};

// Of all device classes; those that are needed all the same only lose their marks.
void pvrRemoveBegun(const std::function<bool(const std::string& volume)>& isNeeded);
