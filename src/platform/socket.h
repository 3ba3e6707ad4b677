// Connections over TCP, IPv4 and IPv6, and within this machine. Results are 0 or the system's error number. Who waits
// here, waits until shutdown() wakes him, from whatever thread; only the owner closes a socket, so that its number
// never means another connection to a thread that still uses it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

struct LocalAccess { // who may connect within this machine
    unsigned mode = 0666;
    std::int64_t group = -1; // whom the mode's second digit means; -1: the group of this process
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

    // Waits at all addresses of this machine, those of IPv6 too if it has any. Port 0: one that is free.
    [[nodiscard]] int listen(std::uint16_t port);
    // Waits within this machine, at a file that the caller removes at the end, before the socket closes. The file of a
    // process that was killed is taken over. A name that begins with "@" has no file, and everybody may connect.
    [[nodiscard]] int listenLocal(const std::string& name, LocalAccess access = {});
    std::uint16_t port() const; // of this side
    bool hasVersion6() const;
    // The next connection. An error concerns this machine, not the one who connects: it lacks something, or the socket
    // was shut down.
    [[nodiscard]] int accept(Socket& connection);
    void pause(std::uint32_t milliseconds) const; // ends at once when the socket is shut down

    [[nodiscard]] int send(std::span<const std::byte> data, std::span<const std::byte> more = {}); // all of it
    static constexpr std::size_t mostPieces = 64;
    [[nodiscard]] int send(std::span<const std::span<const std::byte>> pieces); // no more than that, all of them
    // Waits until some bytes are there, and fills `ahead` when more have come than `data` takes. 0 bytes: the other
    // side sends no more.
    [[nodiscard]] int receive(std::span<std::byte> data, std::span<std::byte> ahead, std::size_t& got);
    std::size_t receiveNow(std::span<std::byte> data); // what has come already; 0: nothing, or the connection has ended
    bool isClosed() const; // by the other side, and there is nothing left to receive; never waits
    [[nodiscard]] int sendIfRoom(std::byte byte); // never waits; a byte that finds no room is left out
    [[nodiscard]] int sendSome(std::span<const std::byte> data, std::size_t& sent); // what finds room now; never waits
    void shutdown();
    bool isLeft() const; // the other side has closed the connection, or it has broken; bytes may still wait

    [[nodiscard]] int setReceiveTimeout(std::uint32_t milliseconds); // afterwards EAGAIN; 0: none
    [[nodiscard]] int setNoDelay();
    // The system asks a silent peer from time to time whether it is still there. Calls fail when its machine is gone.
    [[nodiscard]] int setKeepAlive(int silentSeconds);
    // The system lets buffers grow as a connection needs it, but never again after they were set. So only those are set
    // that begin smaller.
    [[nodiscard]] int setBufferSizes(int bytes);

private:
    explicit Socket(int handle) : handle(handle) {}
    friend int socketConnect(const std::string& host, const std::string& port, std::uint32_t milliseconds,
                             Socket& connection);
    friend int socketConnectLocal(const std::string& name, std::uint32_t milliseconds, Socket& connection);

    int handle = -1;
};

// Tries the addresses of a host one after the other, each as long as that. The last one's error, or socketNoHost.
inline constexpr int socketNoHost = -1; // nobody knows its address
[[nodiscard]] int socketConnect(const std::string& host, const std::string& port, std::uint32_t milliseconds,
                                Socket& connection);

struct SocketPeer {
    std::string address, port; // in digits; empty when the connection is broken
};
SocketPeer socketPeer(const Socket& connection);
// All addresses of which its machine can take as many as it likes: with IPv6 those that begin with the same 64 bits.
std::string socketNetworkOf(const std::string& address);
std::string socketOwnAddress(const Socket& connection); // of this side, in digits
std::string
socketPeerName(const Socket& connection); // as the name service knows it; empty when it does not answer within seconds
std::string socketHostName();             // of this machine, as others know it

struct SocketEvent { // something to receive or to accept, or room for what is to be sent; or the connection has ended
    const Socket* socket = nullptr;
    bool isForSending = false;
    bool hasCome = false;
};
void socketAwait(std::span<SocketEvent> events, std::uint32_t milliseconds); // until one of them has come

[[nodiscard]] int socketConnectLocal(const std::string& name, std::uint32_t milliseconds, Socket& connection);
// Under which account the other side has connected or listens; the system vouches for it.
[[nodiscard]] int socketPeerAccount(const Socket& connection, std::uint32_t& account);

// Lets the process have as many open files, and so connections, as the system gives it. Answers how many.
std::uint64_t socketAllowMany();
