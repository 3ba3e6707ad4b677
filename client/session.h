// The client's side of a node's session with a server. Errors are thrown as a Failure or as Disconnected.
#pragma once

#include <ctime>
#include <functional>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/socket.h"
#include "platform/tls.h"
#include "session/verbs/verbs.h"

struct Failure : std::runtime_error {
    using std::runtime_error::runtime_error;
};
struct Disconnected { // no server answers, or no longer: another session may succeed
    std::string why;
};

class ClientSession
{
public:
    ClientSession(const std::string& server, const std::string& node); // asks for the password if nothing tells it
    // Does work in a session, and again in another one when it is lost. In all it waits an hour for the server.
    void run(const std::function<void()>& work);
    bool signOn(); // in a new session. True: an administrator has cancelled the node's last one

    void send(VerbBuilder& verb); // goes out with the next receive() at the latest
    void send(VerbCode code);
    void sendData(std::span<const std::byte> data);
    Verb receive();        // valid until the next receive()
    void stayAwake();      // keeps the session open during long work between transactions
    bool isSilent() const; // the server may soon give up waiting

    void ask(VerbBuilder& question); // begins a transaction that asks the server a question
    Verb answer();                   // the next answer to the question; empty after the last one
    // Waits for the answer to VB_EndTxn: 0, or why the transaction was undone. What can pass ends the session.
    int awaitEndTxn();
    bool commit(); // ends a transaction that stores no files. False: another backup has deleted one of its files first

    void flush();

    const std::string node;    // in upper case
    std::string place;         // port and host, for messages
    Date begun;                // by the server's clock
    std::time_t begunHere = 0; // by this machine's
    std::size_t mostInTxn = 0;

private:
    [[noreturn]] void disconnected() const; // by the other side
    void sendBytes(std::span<const std::byte> bytes, std::span<const std::byte> more = {});
    void fill(std::size_t size);
    void connect();
    void prove();

    std::string host, port, password;
    Socket socket;
    TlsContext context;
    std::optional<TlsConnection> tls;
    std::vector<std::byte> sent, received = std::vector<std::byte>(2 * longVerbLimit);
    std::size_t begin = 0, end = 0, lastVerb = 0; // the used part of `received`, and the size of the last verb
    std::uint64_t lastHeardNs = 0;
};

// Counts what was sent or received, and shows the sums once a second, on a terminal only.
void addProgress(std::size_t files, std::size_t bytes);

std::string wordsFor(int reason); // the text for a reason code of the server
