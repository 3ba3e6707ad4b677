// For whoever writes all of the database or the recovery log anew, and begins again when he is broken off: as long as
// this lives, pages go to its volumes without what makes each write last by itself.
#pragma once

#include "log/lvm.h"

class LvmBulkWrite
{
public:
    explicit LvmBulkWrite(LvId volume);
    ~LvmBulkWrite();
    LvmBulkWrite(const LvmBulkWrite&) = delete;
    LvmBulkWrite& operator=(const LvmBulkWrite&) = delete;
    [[nodiscard]] bool end(); // from now on all is on the disks; false after a message
};
