// For whoever writes all of the database or the recovery log anew, and begins again when he is broken off.
#pragma once

#include "log/lvm.h"

class LvmCached // as long as this lives, the machine's memory keeps the logical volume's pages for who reads them next
{
public:
    explicit LvmCached(LvId volume);
    ~LvmCached();
    LvmCached(const LvmCached&) = delete;
    LvmCached& operator=(const LvmCached&) = delete;

private:
    const LvId volume;
};

void logReadAhead(); // what logFormat and logInit will look at, while the recovery log is cached

class LvmBulkWrite // until end() its pages are written without what makes each write last by itself
{
public:
    explicit LvmBulkWrite(LvId volume);
    ~LvmBulkWrite();
    LvmBulkWrite(const LvmBulkWrite&) = delete;
    LvmBulkWrite& operator=(const LvmBulkWrite&) = delete;
    [[nodiscard]] bool end(); // from now on all is on the disks; false after a message

private:
    const LvId volume;
    const LvmCached cached{volume};
};
