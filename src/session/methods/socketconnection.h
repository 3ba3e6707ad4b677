// The base of connections whose data goes through sockets. Small pieces of data are collected before they are sent.
#pragma once

#include <array>
#include <atomic>
#include <vector>

#include "output/instrument.h"
#include "output/trace.h"
#include "platform/socket.h"
#include "session/methods/comm.h"

std::uint32_t commTimeoutMilliseconds(); // COMMTIMEOUT, but at most an hour

struct SocketBuffer {                          // the bytes from `begin` to `end` are in use
    static constexpr std::size_t size = 16384; // a record of TLS holds as much
    std::size_t begin = 0, end = 0;
    std::array<std::byte, size> bytes;

    std::span<std::byte> waiting() { return {bytes.data() + begin, end - begin}; }
    std::size_t room() const { return size - end; }
    void add(std::span<const std::byte> data);
    std::size_t take(std::span<std::byte> data); // returns how many bytes it has copied
};

class SocketConnection : public SmConnection
{
public:
    bool begin(std::uint32_t sessNum) override;
    bool send(std::span<const std::byte> data) override;
    bool sendAll(std::span<const std::span<const std::byte>> pieces) override;
    bool flush() override;
    std::size_t receiveSome(std::span<std::byte> data) override;
    void abort() override;
    bool hasPeer() const override { return !socket.isLeft(); }
    bool awaitsPeer() override;
    bool isClosed() const override;
    virtual void close() { abort(); } // ends an accepted connection when its session is over

protected:
    struct Diagnosis { // where a method's calls are counted and traced
        TraceClass info, errors;
        InstrCategory sends, receives;
    };
    SocketConnection(Socket socket, const Diagnosis& diagnosis) : socket(std::move(socket)), diagnosis(diagnosis) {}

    // Send and receive. False or 0: the connection is broken or has ended.
    virtual bool write(std::span<const std::byte> data, std::span<const std::byte> more);
    virtual std::size_t read(std::span<std::byte> data, std::span<std::byte> ahead); // `ahead`: for further bytes
    virtual std::size_t readNow(std::span<std::byte> data) { return socket.receiveNow(data); } // 0: nothing has come

    Socket socket;
    std::uint32_t sessNum = 0;
    std::atomic<bool> isAborted{false};
    bool canSend = true;
    SocketBuffer collected;

private:
    std::size_t takeEarly(std::span<std::byte> data);
    void trace(TraceClass traceClass, SourceLine place, const char* event, int error = 0) const;

    const Diagnosis diagnosis;
    SocketBuffer ahead;             // bytes received and not yet asked for
    std::vector<std::byte> early{}; // the bytes after `ahead`, received by awaitsPeer()
    std::size_t earlyBegin = 0;
};
