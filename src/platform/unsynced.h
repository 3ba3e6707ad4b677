// For tests of power failures: a journal with what files contained before the writes that are not synced yet.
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
    explicit UnsyncedJournal(const std::string& path); // overwrites an old journal
    ~UnsyncedJournal();                                // the file stays
    UnsyncedJournal(const UnsyncedJournal&) = delete;
    UnsyncedJournal& operator=(const UnsyncedJournal&) = delete;

    void keepNew(const std::string& file);
    void keep(int handle, const std::string& file, off_t offset, off_t bytes); // before a write or a change of size
    std::uint64_t mark();                                                      // before a sync
    void drop(const std::string& file, std::uint64_t mark);                    // after the sync
    void cutPower();                                                           // no later write stays
    void rename(const std::string& from, const std::string& to);
    void forget(const std::string& file);

    // Undoes the unsynced changes. With a seed, some of the changed pages stay as they are.
    static void undo(const std::string& path, unsigned seed);

private:
    void append(UnsyncedRecord record, const std::string& file, std::string_view bytes) REQUIRES(mutex);

    const int journal;
    PkMutex mutex{"unsynced files"};
    bool isCut GUARDED_BY(mutex) = false;
    std::uint64_t number GUARDED_BY(mutex) = 0;                    // of the last record
    std::map<std::string, std::uint64_t> lastOf GUARDED_BY(mutex); // last record of each file with unsynced changes
};
