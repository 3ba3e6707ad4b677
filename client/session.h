// The client's side of a node's session with a server. Errors that end the session are thrown as a Failure.
#pragma once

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
struct Disconnected : Failure { // no server answers, or no longer: another session may succeed
    using Failure::Failure;
};

class ClientSession
{
public:
    // `certificate` is a file with the server's certificate, or that of the authority that signed it. Without a
    // certificate, everything but the password travels in clear text.
    ClientSession(const std::string& host, const std::string& port, const std::string& certificate);
    void signOn(const std::string& node, const std::string& password); // Disconnected: not now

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

    const std::string place;    // port and host, for messages
    Date begun;                 // by the server's clock
    std::string node;           // in upper case
    bool isAfterCancel = false; // an administrator has cancelled the node's last session
    std::size_t mostInTxn = 0;

private:
    void sendBytes(std::span<const std::byte> bytes, std::span<const std::byte> more = {});
    void fill(std::size_t size);
    void prove(const std::string& password);

    Socket socket;
    TlsContext context;
    std::optional<TlsConnection> tls;
    std::vector<std::byte> sent, received;
    std::size_t begin = 0, end = 0, lastVerb = 0; // the used part of `received`, and the size of the last verb
    std::uint64_t lastHeardNs = 0;
};

// Counts what was sent or received, and shows the sums once a second, on a terminal only.
void addProgress(std::size_t files, std::size_t bytes);

std::string wordsFor(int reason); // the text for a reason code of the server
