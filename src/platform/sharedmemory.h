// Memory that two processes share. The other process can change the content at any moment.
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

    // Sends new, zeroed memory to the other process, which must expect the same size and layout version (`mark`).
    [[nodiscard]] int share(const Socket& connection, std::size_t bytes, std::byte mark);
    // Receives the memory that the other process shares.
    [[nodiscard]] int accept(const Socket& connection, std::size_t bytes, std::byte mark);

    std::byte* data() const { return memory; }

private:
    int map(int file, std::size_t bytes);

    std::byte* memory = nullptr;
    std::size_t size = 0;
};
