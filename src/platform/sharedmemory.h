// Memory that two processes share. It has no name: it goes to the other one through a local connection, and the system
// takes it back when both have let go, however they end. What lies in it, the other process can change at any moment.
#pragma once

#include <cstddef>

#include "platform/socket.h"

class SharedMemory
{
public:
    SharedMemory() = default;
    ~SharedMemory();
    SharedMemory(const SharedMemory&) = delete;
    SharedMemory& operator=(const SharedMemory&) = delete;

    // Makes it, full of zeros, and hands it over; the mark tells the other side what to expect in it.
    [[nodiscard]] int share(const Socket& connection, std::size_t bytes, std::byte mark);
    // EPROTO: what has come is something else.
    [[nodiscard]] int accept(const Socket& connection, std::size_t bytes, std::byte mark);

    std::byte* data() const { return memory; }

private:
    int map(int file, std::size_t bytes);

    std::byte* memory = nullptr;
    std::size_t size = 0;
};
