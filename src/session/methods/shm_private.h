// The memory of one connection: a ring of bytes for each direction. Positions count all bytes since the connection
// began.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

inline constexpr std::byte shmProtocol{4}; // the version of this layout

struct ShmRing {
    static constexpr std::size_t size = std::size_t{1} << 18;

    alignas(64) std::atomic<std::uint64_t> filled;
    alignas(64) std::atomic<std::uint64_t> emptied;
    alignas(64) std::atomic<std::uint32_t> readerWaits;
    alignas(64) std::atomic<std::uint32_t> writerWaits;
    alignas(64) std::byte bytes[size];
};
struct ShmMemory {
    ShmRing toServer, toClient;
};
static_assert(std::atomic<std::uint64_t>::is_always_lock_free && sizeof(ShmMemory) == 2 * (ShmRing::size + 256));

class ShmWriter
{
public:
    explicit ShmWriter(ShmRing& ring) : ring(ring) {}

    std::size_t room(); // bytes that can be put; 0 also when the reader shows an impossible position
    std::size_t put(std::span<const std::byte> data); // returns how many bytes found room
    std::size_t hidden() const { return filled - shown; }
    bool show(); // shows the position; true: the other process must be woken

    bool isBroken = false;
    ShmRing& ring;

private:
    std::uint64_t filled = 0, shown = 0;
    std::uint64_t emptied = 0; // the reader's position, as last seen
};

class ShmReader
{
public:
    explicit ShmReader(ShmRing& ring) : ring(ring) {}

    std::size_t waiting(); // bytes to read; 0 also when the writer shows an impossible position
    std::size_t take(std::span<std::byte> data);
    std::size_t hidden() const { return emptied - shown; }
    bool show();

    bool isBroken = false;
    ShmRing& ring;

private:
    std::uint64_t emptied = 0, shown = 0;
    std::uint64_t filled = 0; // the writer's position, as last seen
};

std::string shmAddress(std::int64_t port); // of the socket at which a server waits for clients
