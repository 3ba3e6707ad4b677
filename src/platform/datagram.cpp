/*
 * Receives and sends datagrams through one IPv4 socket. listen() makes and binds the socket, and
 * receive() waits on it and fills in a Sender, which send() takes as the address for an answer.
 * shutdown() ends the waiting but keeps the handle, which the destructor closes.
 */
#include "platform/datagram.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

// Sender keeps the system's address as plain bytes, so the sizes must agree for the copies and
// casts below.
static_assert(sizeof(sockaddr_in) == sizeof(DatagramSocket::Sender::storage));

std::string DatagramSocket::Sender::address() const
{
    sockaddr_in from;
    std::memcpy(&from, storage.data(), sizeof from);
    std::array<char, INET_ADDRSTRLEN> text{};
    inet_ntop(AF_INET, &from.sin_addr, text.data(), text.size());
    return text.data();
}

int DatagramSocket::Sender::port() const
{
    sockaddr_in from;
    std::memcpy(&from, storage.data(), sizeof from);
    return ntohs(from.sin_port);
}

DatagramSocket::~DatagramSocket()
{
    if (handle >= 0) close(handle);
}

int DatagramSocket::listen(std::uint16_t port)
{
    // The address stays zero, which means all of the machine's IPv4 addresses.
    sockaddr_in any{};
    any.sin_family = AF_INET;
    any.sin_port = htons(port);
    handle = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (handle < 0) return errno;
    return bind(handle, reinterpret_cast<const sockaddr*>(&any), sizeof any) == 0 ? 0 : errno;
}

std::size_t DatagramSocket::receive(std::span<std::byte> buffer, Sender& sender) const
{
    for (;;) {
        // recvfrom overwrites the size, so it is set again for each attempt.
        socklen_t size = sizeof sender.storage;
        const ssize_t got = recvfrom(handle, buffer.data(), buffer.size(), 0,
                                     reinterpret_cast<sockaddr*>(sender.storage.data()), &size);
        if (got > 0) return static_cast<std::size_t>(got);
        // An empty datagram has a sender. Without a sender, the socket was shut down.
        if (got == 0 && size == 0) return 0;
        // A signal or a refused earlier datagram does not end the waiting.
        if (got < 0 && errno != EINTR && errno != ECONNREFUSED) return 0;
    }
}

void DatagramSocket::send(std::span<const std::byte> data, const Sender& to) const
{
    (void)sendto(handle, data.data(), data.size(), MSG_NOSIGNAL, reinterpret_cast<const sockaddr*>(to.storage.data()),
                 sizeof to.storage);
}

void DatagramSocket::shutdown() { ::shutdown(handle, SHUT_RDWR); }
