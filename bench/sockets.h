// A plain copy between two sockets, as a measure for the server's connections and sessions.
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "bench.h"
#include "platform/socket.h"

// Connects two local sockets and pushes `total` bytes, 512 MB, through them with bare system
// calls; a failed step aborts the program.
inline constexpr std::size_t total = std::size_t{512} << 20;

inline void require(bool works)
{
    if (!works) std::abort();
}

struct Ends {
    Socket server, client;
};

inline Ends connect()
{
    Socket listening;
    Ends ends;
    // Port 0 lets the system choose a free port.
    require(listening.listen(0) == 0);
    // One thread can connect before it accepts, because the system queues the connection.
    require(socketConnect("localhost", std::to_string(listening.port()), 1000, ends.client) == 0);
    require(listening.accept(ends.server) == 0);
    return ends;
}

inline void sendPlainly(Socket& socket, std::size_t size)
{
    const std::vector<std::byte> data(size);
    for (std::size_t sent = 0; sent < total; sent += size) {
        // A write may take only part of the data, so the rest is offered again.
        for (std::size_t at = 0; at < size;) {
            const ssize_t count = write(socket.number(), data.data() + at, size - at);
            require(count > 0);
            at += static_cast<std::size_t>(count);
        }
    }
    socket.shutdown();
}

inline void receivePlainly(const Socket& socket, std::size_t size)
{
    std::vector<std::byte> data(size);
    while (read(socket.number(), data.data(), size) > 0) {
    }
}
