// The memory of one connection: a ring of bytes for each direction, which one process fills and the other one empties.
// Nobody takes a lock, so none stays behind when a process is killed. Positions count all bytes since the begin. Each
// side keeps its own to itself and only shows it; it checks the other's whenever it looks at it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

inline constexpr std::byte shmProtocol{4}; // of this layout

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

    std::size_t room();                               // 0 also when the other side has shown nonsense
    std::size_t put(std::span<const std::byte> data); // how many found room
    std::size_t hidden() const { return filled - shown; }
    bool show(); // true: the other side waits for it, and has to be woken

    bool isBroken = false;
    ShmRing& ring;

private:
    std::uint64_t filled = 0, shown = 0;
    std::uint64_t emptied = 0; // as last seen
};

class ShmReader
{
public:
    explicit ShmReader(ShmRing& ring) : ring(ring) {}

    std::size_t waiting(); // bytes; 0 also when the other side has shown nonsense
    std::size_t take(std::span<std::byte> data);
    std::size_t hidden() const { return emptied - shown; }
    bool show();

    bool isBroken = false;
    ShmRing& ring;

private:
    std::uint64_t emptied = 0, shown = 0;
    std::uint64_t filled = 0; // as last seen
};

std::string shmAddress(std::int64_t port); // of the socket at which a server waits for clients
