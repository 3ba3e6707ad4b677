// Two connected ends in memory, for tests without a network. One end receives what the other one sends:
//
//     const auto [client, server] = MemoryConnection::pair();
//
// As with every connection, small pieces may wait for a flush or a receive. An aborted end receives nothing more, but
// the other end still receives what was on its way. Without a limit a send never waits.
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "platform/mutex.h"
#include "session/methods/comm.h"

class MemoryConnection : public SmConnection
{
    struct Pipe {
        std::vector<std::byte> bytes;
        std::size_t taken = 0; // already received
        std::size_t size() const { return bytes.size() - taken; }
    };
    struct Wire {
        explicit Wire(std::size_t limit) : limit(limit) {}
        const std::size_t limit;
        PkMutex mutex{"&memoryConnection->mutex"};
        PkCondition changed;
        Pipe pipes[2];
        int waiting = 0; // number of ends that wait for the other one
        bool isClosed[2] = {};
    };

public:
    using Ptr = std::shared_ptr<MemoryConnection>;
    static constexpr std::size_t unlimited = ~std::size_t{0};

    static std::pair<Ptr, Ptr> pair(std::size_t limit = unlimited) // `limit`: bytes on their way in one direction
    {
        const auto wire = std::make_shared<Wire>(limit);
        return {std::make_shared<MemoryConnection>(wire, 0), std::make_shared<MemoryConnection>(wire, 1)};
    }
    MemoryConnection(std::shared_ptr<Wire> wire, int end) : wire(std::move(wire)), end(end) {}
    ~MemoryConnection() override { abort(); }

    const char* methodName() const override { return "Memory"; }
    PeerAddress peer() const override { return itsPeer; }

    bool send(std::span<const std::byte> data) override
    {
        collected.insert(collected.end(), data.begin(), data.end());
        return collected.size() < smallPiece || flush();
    }
    bool flush() override
    {
        const Locked lock(wire->mutex);
        for (std::size_t sent = 0; sent < collected.size();) {
            while (!isClosed() && outgoing().size() >= wire->limit) wait();
            if (isClosed()) return false;
            const std::size_t piece = std::min(collected.size() - sent, wire->limit - outgoing().size());
            outgoing().bytes.insert(outgoing().bytes.end(), collected.data() + sent, collected.data() + sent + piece);
            sent += piece;
            wire->changed.broadcast();
        }
        collected.clear();
        return !wire->isClosed[end];
    }
    std::size_t receiveSome(std::span<std::byte> data) override
    {
        (void)flush(); // even if it fails, there can be something to receive
        const Locked lock(wire->mutex);
        while (!isClosed() && incoming().size() == 0) wait();
        return wire->isClosed[end] ? 0 : take(data);
    }
    void abort() override
    {
        const Locked lock(wire->mutex);
        wire->isClosed[end] = true;
        wire->changed.broadcast();
    }

    // What tests can set and see at this end.
    PeerAddress itsPeer{"127.0.0.1", "1500"};
    std::size_t arrived() // bytes that can be received here
    {
        const Locked lock(wire->mutex);
        return incoming().size();
    }
    void damage(std::size_t position)
    {
        const Locked lock(wire->mutex);
        incoming().bytes.at(incoming().taken + position) ^= std::byte{1};
    }
    void awaitWaitingEnd() // until either end waits for the other one
    {
        const Locked lock(wire->mutex);
        while (wire->waiting == 0) wire->changed.wait(wire->mutex);
    }

private:
    static constexpr std::size_t smallPiece = 4096;

    Pipe& outgoing() { return wire->pipes[end]; }
    Pipe& incoming() { return wire->pipes[1 - end]; }
    bool isClosed() const override { return wire->isClosed[0] || wire->isClosed[1]; }
    void wait() REQUIRES(wire->mutex)
    {
        wire->waiting++;
        wire->changed.broadcast();
        wire->changed.wait(wire->mutex);
        wire->waiting--;
    }
    std::size_t take(std::span<std::byte> data)
    {
        Pipe& pipe = incoming();
        const std::size_t count = std::min(data.size(), pipe.size());
        std::memcpy(data.data(), pipe.bytes.data() + pipe.taken, count);
        pipe.taken += count;
        if (pipe.taken * 2 > pipe.bytes.size()) {
            pipe.bytes.erase(pipe.bytes.begin(), pipe.bytes.begin() + static_cast<std::ptrdiff_t>(pipe.taken));
            pipe.taken = 0;
        }
        wire->changed.broadcast();
        return count;
    }

    const std::shared_ptr<Wire> wire;
    const int end;
    std::vector<std::byte> collected;
};
