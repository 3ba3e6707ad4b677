/*
 * Accepts connections on a thread and passes each to the `serve` function of its kind. Failures do
 * not end the loop: it rests for a second and tries again. Destroying the Acceptor ends the
 * thread.
 */
#include "session/methods/acceptor.h"

#include <new>

#include "messages/session.h"
#include "output/outmsg.h"
#include "session/smunauthenticated.h"

Acceptor::~Acceptor()
{
    // Set before the shutdown, so that the loop, once accept returns, sees the flag and does not
    // report a shortage.
    isClosing = true;
    socket.shutdown();
    pkJoinThread(thread);
}

std::unique_ptr<Acceptor> Acceptor::start(Socket listening, AcceptorKind kind)
{
    std::unique_ptr<Acceptor> made(new Acceptor(std::move(listening), std::move(kind)));
    // The thread uses the bare pointer, which stays valid because the destructor joins the thread.
    const auto run = [acceptor = made.get()] { return acceptor->acceptConnections(); };
    if (pkCreateThread(made->kind.threadName, run, &made->thread) == 0) return made;
    made->thread = -1;
    outMsgf(made->kind.noThread);
    return nullptr;
}

int Acceptor::acceptConnections()
{
    static constexpr std::uint32_t restMilliseconds = 1000;
    bool isShort = false;
    while (!isClosing) {
        Socket connected;
        const int error = socket.accept(connected);
        if (isClosing) break;
        if (error && !isShort) kind.tellShortage(error);
        // The next connection accepted ends the shortage, and a later one is reported again.
        isShort = error != 0;
        if (error || !serve(std::move(connected))) socket.pause(restMilliseconds);
    }
    return 0;
}

bool Acceptor::serve(Socket connected) const
try {
    smNotePeer(socketPeer(connected).address);
    // A peer turned away is no lack of resources, so true: the acceptor need not rest.
    if (!smHasRoomForPeer()) return true;
    return kind.serve(std::move(connected));
} catch (const std::bad_alloc&) {
    outMsgf(kind.noMemory);
    return false;
}

bool startSessionThread(std::function<int()> runSession)
{
    if (pkCreateThread("SessionThread", smAsUnauthenticated(std::move(runSession))) == 0) return true;
    outMsgf(TCP_THREAD_CREATIONS);
    return false;
}
