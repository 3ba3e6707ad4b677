// The pages of the database as they were at one moment, for somebody who reads them for long while others change them.
// What a page held is kept in a file without a name before the page is written over.
#pragma once

#include <span>
#include <unordered_map>

#include "log/lvm.h"
#include "platform/file.h"
#include "platform/mutex.h"

class DbSnapshot // one at a time
{
public:
    DbSnapshot();  // now: nobody changes the database, and all changes are on its volumes
    ~DbSnapshot(); // others can have gone on long before
    DbSnapshot(const DbSnapshot&) = delete;
    DbSnapshot& operator=(const DbSnapshot&) = delete;

    // What the page held then, if it has been written since. Asked after the page was read: false: that is it.
    bool fetch(std::uint32_t page, std::byte* buffer);
    bool isWhole(); // false after a message: something could not be kept

    static void keep(std::span<const lvmPage> pages); // whoever is about to write them

private:
    void add(std::uint32_t page) REQUIRES(mutex);

    static pkMutex mutex; // whoever has it can read and write pages
    File file;
    int error GUARDED_BY(mutex) = 0;
    std::unordered_map<std::uint32_t, std::uint64_t> places GUARDED_BY(mutex); // in the file
};
