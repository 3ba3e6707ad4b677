// A node's session with a server, from the client's side. Whatever ends it is thrown as a Failure, with a sentence for
// the person who waits.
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

class ClientSession
{
public:
    // The certificate is a file with the one that the server shows, or with that of whoever vouches for it. With one
    // the connection is enciphered or does not come about; without one everything but the password travels in clear
    // text.
    ClientSession(const std::string& host, const std::string& port, const std::string& certificate);
    void signOn(const std::string& node, const std::string& password);

    void send(VerbBuilder& verb); // goes out with the next receive() at the latest
    void send(VerbCode code);
    void sendData(std::span<const std::byte> data); // as one verb
    Verb receive();                                 // it is valid until the next one
    void stayAwake();                               // between transactions, when the client has much else to do

    void ask(VerbBuilder& question); // in a transaction of its own
    Verb answer();                   // to that; none: there are no more
    int endTxn();                    // the reason for which the server has undone the transaction; 0: it is stored

    void flush();

    std::string node;          // in upper case
    std::size_t mostInTxn = 0; // files that the server takes in a transaction

private:
    void sendBytes(std::span<const std::byte> bytes, std::span<const std::byte> more = {});
    void fill(std::size_t size);
    void prove(const std::string& password);

    const std::string place; // for messages
    Socket socket;
    TlsContext context;
    std::optional<TlsConnection> tls;
    std::vector<std::byte> sent, received;        // the first one is still to go out
    std::size_t begin = 0, end = 0, lastVerb = 0; // of what has come
    std::uint64_t lastHeardNs = 0;
};

std::string wordsFor(int reason); // for which the server refuses something
