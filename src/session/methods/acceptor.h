// The common part of the communication methods: a thread that accepts the connections of one listening socket. The
// thread goes on after a lack of memory, descriptors or threads.
#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "kernel/message.h"
#include "kernel/pkthread.h"
#include "platform/socket.h"

struct AcceptorKind {
    const char* threadName;
    // Serves a connection, or starts a thread for it. False, after a message: no resources.
    std::function<bool(Socket connected)> serve;
    std::function<void(int error)> tellShortage; // called once when a shortage begins
    Message<> noMemory, noThread;
};

class Acceptor
{
public:
    static std::unique_ptr<Acceptor> start(Socket listening, AcceptorKind kind); // null after a message
    ~Acceptor(); // waits for the thread; the sessions go on
    Acceptor(const Acceptor&) = delete;
    Acceptor& operator=(const Acceptor&) = delete;

    const Socket& listening() const { return socket; }

private:
    Acceptor(Socket listening, AcceptorKind kind) : kind(std::move(kind)), socket(std::move(listening)) {}
    int acceptConnections();
    bool serve(Socket connected) const;

    const AcceptorKind kind;
    Socket socket;
    std::atomic<bool> isClosing{false};
    ThreadIndex thread = -1;
};

bool startSessionThread(std::function<int()> runSession); // false after a message
