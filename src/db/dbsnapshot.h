// The pages of the database as they were at one moment. The old content of pages is kept in a file.
#pragma once

#include <span>
#include <unordered_map>

#include "log/lvm.h"
#include "platform/file.h"
#include "platform/mutex.h"

class DbSnapshot // only one may exist at a time
{
public:
    // Takes the snapshot. Meanwhile no thread may change the database, and all changes must be on its volumes.
    DbSnapshot();
    ~DbSnapshot();
    DbSnapshot(const DbSnapshot&) = delete;
    DbSnapshot& operator=(const DbSnapshot&) = delete;

    // Call it after reading a page. If the page has been written since the snapshot, puts the old content into the
    // buffer. False: nothing was replaced.
    bool fetch(std::uint32_t page, std::byte* buffer);
    bool isWhole(); // false after a message

    static void keep(std::span<const LvmPage> pages); // call it before these pages are written

private:
    void add(std::uint32_t page) REQUIRES(mutex);

    static PkMutex mutex; // also held while the file is read or written
    File file;
    int error GUARDED_BY(mutex) = 0;
    std::unordered_map<std::uint32_t, std::uint64_t> places GUARDED_BY(mutex);
};
