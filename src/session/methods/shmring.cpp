// Filling and emptying a ring that another process can write.
#include <algorithm>
#include <cstring>

#include "session/methods/shm_private.h"

// Copies a stretch of the ring, which can pass the ring's end.
template <typename Copy> static void copyParts(std::uint64_t position, std::size_t count, Copy copy)
{
    const std::size_t at = position % ShmRing::size;
    const std::size_t first = std::min(count, ShmRing::size - at);
    copy(at, 0, first);
    copy(0, first, count - first);
}

// Shows the other process this one's position. True: the other process must be woken.
static bool showPosition(std::atomic<std::uint64_t>& shared, std::uint64_t position,
                         std::atomic<std::uint32_t>& otherWaits)
{
    shared = position; // before otherWaits is read: the other process sets otherWaits and then looks again
    return otherWaits && otherWaits.exchange(0);
}

// ---- Writing -------------------------------------------------------------------------------------------------------

std::size_t ShmWriter::room()
{
    if (filled - emptied < ShmRing::size) return ShmRing::size - (filled - emptied);
    const std::uint64_t seen = ring.emptied;
    isBroken = isBroken || filled - seen > ShmRing::size;
    if (isBroken) return 0;
    emptied = seen;
    return ShmRing::size - (filled - emptied);
}

std::size_t ShmWriter::put(std::span<const std::byte> data)
{
    const std::size_t count = std::min(data.size(), room());
    copyParts(filled, count, [&](std::size_t to, std::size_t from, std::size_t size) {
        std::memcpy(ring.bytes + to, data.data() + from, size);
    });
    filled += count;
    return count;
}

bool ShmWriter::show() { return showPosition(ring.filled, shown = filled, ring.readerWaits); }

// ---- Reading -------------------------------------------------------------------------------------------------------

std::size_t ShmReader::waiting()
{
    if (filled != emptied) return filled - emptied;
    const std::uint64_t seen = ring.filled;
    isBroken = isBroken || seen - emptied > ShmRing::size;
    if (isBroken) return 0;
    filled = seen;
    return filled - emptied;
}

std::size_t ShmReader::take(std::span<std::byte> data)
{
    const std::size_t count = std::min(data.size(), waiting());
    copyParts(emptied, count, [&](std::size_t from, std::size_t to, std::size_t size) {
        std::memcpy(data.data() + to, ring.bytes + from, size);
    });
    emptied += count;
    return count;
}

bool ShmReader::show() { return showPosition(ring.emptied, shown = emptied, ring.writerWaits); }
