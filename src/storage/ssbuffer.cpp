// The buffers of transfers are reused.
#include "storage/ss_private.h"

static constexpr std::size_t mostKept = 64;
static constexpr std::align_val_t ofDisks{4096};

static PkMutex mutex("buffers");
static std::byte* kept[mostKept] GUARDED_BY(mutex);
static std::size_t count GUARDED_BY(mutex);

std::byte* SsBuffer::take()
{
    {
        const Locked lock(mutex);
        // Every buffer has ssLargestFrame bytes, so whichever was returned last will do.
        if (count) return kept[--count];
    }
    return static_cast<std::byte*>(::operator new[](ssLargestFrame, ofDisks));
}

void SsBuffer::giveBack(std::byte* at)
{
    {
        const Locked lock(mutex);
        // With 64 buffers kept, the next is freed, outside the lock and with the alignment it was
        // allocated with.
        if (count < mostKept) {
            kept[count++] = at;
            return;
        }
    }
    ::operator delete[](at, ofDisks);
}
