// Faster transfers for code that writes the whole database or recovery log anew, and starts over after an interruption.
#pragma once

#include "log/lvm.h"

class LvmCached // while this exists, the page cache keeps the logical volume's pages for later reads
{
public:
    explicit LvmCached(LvId volume);
    ~LvmCached();
    LvmCached(const LvmCached&) = delete;
    LvmCached& operator=(const LvmCached&) = delete;

private:
    const LvId volume;
};

// Reads pages for logFormat and logInit into the page cache. Call it while an LvmCached for the recovery log exists.
void logReadAhead();

class LvmBulkWrite // until end(), writes to the logical volume are not synced one by one
{
public:
    explicit LvmBulkWrite(LvId volume);
    ~LvmBulkWrite();
    LvmBulkWrite(const LvmBulkWrite&) = delete;
    LvmBulkWrite& operator=(const LvmBulkWrite&) = delete;
    [[nodiscard]] bool end(); // syncs all pages; false after a message

private:
    const LvId volume;
    const LvmCached cached{volume};
};
