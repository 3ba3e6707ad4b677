// Connections over TCP and within this machine. int results are 0 or the system's error number.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

struct LocalAccess { // who may connect within this machine
    unsigned mode = 0666;
    std::int64_t group = -1; // -1: the group of this process
};

class Socket
{
public:
    Socket() = default;
    ~Socket();
    Socket(Socket&& other) noexcept;
    Socket& operator=(Socket&& other) noexcept;

    bool isOpen() const { return handle >= 0; }
    int number() const { return handle; }

    // Listens at all addresses of this machine. Port 0: any free port.
    [[nodiscard]] int listen(std::uint16_t port);
    // Listens within this machine, at a file that the caller removes before the socket is closed. A name that begins
    // with "@" has no file, and every process may connect.
    [[nodiscard]] int listenLocal(const std::string& name, LocalAccess access = {});
    std::uint16_t port() const;
    bool hasVersion6() const;
    // Waits for the next connection. Errors are this machine's: a resource is exhausted, or the socket was shut down.
    [[nodiscard]] int accept(Socket& connection);
    void pause(std::uint32_t milliseconds) const; // ends at once when the socket is shut down

    [[nodiscard]] int send(std::span<const std::byte> data, std::span<const std::byte> more = {}); // sends all bytes
    static constexpr std::size_t mostPieces = 64;
    [[nodiscard]] int send(std::span<const std::span<const std::byte>> pieces); // at most mostPieces pieces
    // Waits until bytes arrive. Those that do not fit into `data` go to `ahead`. 0 bytes: the other side sends no more.
    [[nodiscard]] int receive(std::span<std::byte> data, std::span<std::byte> ahead, std::size_t& got);
    std::size_t receiveNow(std::span<std::byte> data); // received bytes; 0: none yet, or the connection has ended
    bool isClosed() const;                             // the other side has closed, and no data is left
    [[nodiscard]] int sendIfRoom(std::byte byte);      // without room the byte is dropped
    [[nodiscard]] int sendSome(std::span<const std::byte> data, std::size_t& sent); // as much as has room
    void shutdown();                                                                // wakes waiting threads
    bool isLeft() const; // the other side has closed the connection, or it is broken

    [[nodiscard]] int setReceiveTimeout(std::uint32_t milliseconds); // receive() then fails with EAGAIN; 0: no limit
    [[nodiscard]] int setSendTimeout(std::uint32_t milliseconds);    // the same for send()
    [[nodiscard]] int setNoDelay();
    // Lets the system check a silent connection from time to time.
    [[nodiscard]] int setKeepAlive(int silentSeconds);
    // Enlarges the buffers that are smaller than this. The system then no longer adapts their sizes.
    [[nodiscard]] int setBufferSizes(int bytes);

private:
    explicit Socket(int handle) : handle(handle) {}
    friend int socketConnect(const std::string& host, const std::string& port, std::uint32_t milliseconds,
                             Socket& connection);
    friend int socketConnectLocal(const std::string& name, std::uint32_t milliseconds, Socket& connection);

    int handle = -1;
};

inline constexpr int socketNoHost = -1; // the host has no known address
// Tries the host's addresses one after the other, each for this time. 0, the last address's error, or socketNoHost.
[[nodiscard]] int socketConnect(const std::string& host, const std::string& port, std::uint32_t milliseconds,
                                Socket& connection);

struct SocketPeer {
    std::string address, port; // in digits; empty when the connection is broken
};
SocketPeer socketPeer(const Socket& connection);
// The network part of an IPv6 address, since a machine can change the rest at will; any other address as it is.
std::string socketNetworkOf(const std::string& address);
std::string socketOwnAddress(const Socket& connection);
std::string socketPeerName(const Socket& connection); // asks the name service, for seconds at most; empty: unknown
std::string socketHostName();

struct SocketEvent { // data or a connection to receive, room for sending, or the end of the connection
    const Socket* socket = nullptr;
    bool isForSending = false;
    bool hasCome = false;
};
void socketAwait(std::span<SocketEvent> events, std::uint32_t milliseconds);

[[nodiscard]] int socketConnectLocal(const std::string& name, std::uint32_t milliseconds, Socket& connection);
// The account of the process on the other side.
[[nodiscard]] int socketPeerAccount(const Socket& connection, std::uint32_t& account);

// Raises the limit of open files. Returns the limit.
std::uint64_t socketAllowMany();
