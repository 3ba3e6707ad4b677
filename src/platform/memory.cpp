#include "platform/memory.h"

#include <sys/mman.h>

void memPreferLargePages(void* start, std::size_t bytes) { (void)madvise(start, bytes, MADV_HUGEPAGE); }
