// Messages over UDP, IPv4. Results are 0 or the system's error number.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

class DatagramSocket
{
public:
    struct Sender {
        std::array<std::byte, 16> storage{}; // in the system's form
        std::string address() const;         // in digits
        int port() const;
    };

    DatagramSocket() = default;
    ~DatagramSocket();
    DatagramSocket(const DatagramSocket&) = delete;
    DatagramSocket& operator=(const DatagramSocket&) = delete;

    [[nodiscard]] int listen(std::uint16_t port);
    int number() const { return handle; }
    // Waits for a datagram and cuts it to the buffer. Several threads may wait. 0 bytes: after shutdown() or an error.
    std::size_t receive(std::span<std::byte> buffer, Sender& sender) const;
    void send(std::span<const std::byte> data, const Sender& to) const;
    void shutdown();

private:
    int handle = -1;
};
