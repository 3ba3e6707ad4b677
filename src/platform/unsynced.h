// For tests of power failures: a journal of what files held before the writes that are not synced yet. It is a file
// itself, so that it outlives a process that is killed.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "platform/mutex.h"

struct UnsyncedRecord;

class UnsyncedJournal
{
public:
    explicit UnsyncedJournal(const std::string& path); // an old one is overwritten
    ~UnsyncedJournal();                                // the file stays
    UnsyncedJournal(const UnsyncedJournal&) = delete;
    UnsyncedJournal& operator=(const UnsyncedJournal&) = delete;

    void keepNew(const std::string& file);
    void keep(int handle, const std::string& file, off_t offset, off_t bytes); // before they change, or its size does
    std::uint64_t mark();                                                      // before a sync
    void drop(const std::string& file, std::uint64_t mark); // after it: what was kept before the mark is safe now
    void rename(const std::string& from, const std::string& to);
    void forget(const std::string& file); // it is removed

    // Puts all files back to what was synced. With a seed, about half of the pages that were not synced stay as they
    // are.
    static void undo(const std::string& path, unsigned seed);

private:
    void append(UnsyncedRecord record, const std::string& file, std::string_view bytes) REQUIRES(mutex);

    const int journal;
    pkMutex mutex{"unsynced files"};
    std::uint64_t number GUARDED_BY(mutex) = 0;                    // of the last record
    std::map<std::string, std::uint64_t> lastOf GUARDED_BY(mutex); // by file, for those that have something unsynced
};
