// The storage agent's way to its server's database: sessions that stay open, so that an exchange costs one trip and no
// sign-on. A DbExchange takes one of them for one exchange:
//
//     DbExchange exchange;
//     const Verb answer = exchange.ask(question, VB_TbOp);
//     if (!answer) return tbBadHandle;     // has been told
//
// A session goes back only when its last question has got its answer; what is left of any other exchange would be taken
// for the answer to the next one.
#pragma once

#include "session/signon/outbound.h"

class DbExchange
{
public:
    DbExchange(); // an idle session, or a new one
    ~DbExchange();
    DbExchange(const DbExchange&) = delete;
    DbExchange& operator=(const DbExchange&) = delete;

    explicit operator bool() const { return server != nullptr; } // false: the server cannot be reached, as was told

    // The answer is valid as long as the exchange. None: the session is lost, or the answer is another one.
    [[nodiscard]] Verb ask(VerbBuilder& question, VerbCode expected);
    [[nodiscard]] Verb tryToAsk(VerbBuilder& question, VerbCode expected); // without a message: the caller tries again
    [[nodiscard]] bool tell(VerbBuilder& verb);                            // what has no answer

    // The halves of a question, without a message. Several can be on their way and are answered in their order; as long
    // as that is so, they must be few enough for the buffers between both sides, or each waits for the other to read.
    [[nodiscard]] bool send(VerbBuilder& question); // goes out with the next receive() or flush()
    [[nodiscard]] bool flush();
    [[nodiscard]] Verb receive(VerbCode expected);
    void rest(); // until receive() the caller does other work, and a halt does not wait for it
    // For an answer that can be long in coming: the exchange ends when the session for which the thread works is ended.
    void endWithSession();
    // One more verb of an answer that has several, which must all be taken. None: the session is lost.
    [[nodiscard]] Verb receiveMore();
    void spoil() { isClean = false; } // the session must not be used again

    SmServSess& session() { return *server; }

private:
    ServerSession server;
    bool isClean = true;
    bool isResting = false, endsWithSession = false;
    int awaited = 0; // answers

    bool resume(); // false: the pool was closed meanwhile
};

// Asks the idle sessions whether they still work, and closes those that do not. A thread does so from time to time,
// which shows the server that the agent lives. Also called as soon as a dead session is found.
void SmTbCheckSessionPool();

int smStartTbSessPool();   // start step; the sessions are opened when they are needed
void smLimitTbSessWaits(); // halt step: from now on, waits for the server are short
void smHaltTbSessPool();   // closes them; the server undoes what is still open
