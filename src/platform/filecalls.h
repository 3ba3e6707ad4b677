// The system's file calls, in a table that tests can replace by failing ones.
#pragma once

#include <sys/types.h>

#ifdef KORB_POINTS
#include <atomic>
#endif

struct iovec;
struct statvfs;

struct FileCalls {
    int (*open)(const char* path, int flags, mode_t permissions);
    ssize_t (*read)(int handle, const iovec* buffers, int count, off_t offset, int flags);
    ssize_t (*write)(int handle, const iovec* buffers, int count, off_t offset, int flags);
    int (*sync)(int handle);
    int (*awaitWrites)(int handle, off_t end); // reports each write error once: sync does not repeat it
    int (*resize)(int handle, off_t bytes);
    int (*allocate)(int handle, off_t offset, off_t bytes); // returns the error's number
    int (*rename)(const char* from, const char* to);
    int (*link)(int handle, const char* path);
    int (*remove)(const char* path);
    int (*space)(const char* path, struct statvfs* space);
};

extern const FileCalls systemFileCalls;

#ifdef KORB_POINTS
extern std::atomic<const FileCalls*> fileCallsInUse;
inline const FileCalls& fileCalls() { return *fileCallsInUse.load(std::memory_order_acquire); }
#else
inline const FileCalls& fileCalls() { return systemFileCalls; }
#endif
