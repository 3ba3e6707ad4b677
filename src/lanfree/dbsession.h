// A storage agent's sessions with its server's database. They stay open in a pool, so that a question costs one round
// trip and no sign-on. A DbExchange takes a session from the pool for one exchange of verbs:
//
//     DbExchange exchange;
//     const Verb answer = exchange.ask(question, VB_TbOp);
//     if (!answer) return tbBadHandle;
//
// A session returns to the pool only when all questions are answered: a late answer would confuse the next exchange.
#pragma once

#include "session/signon/outbound.h"

class DbExchange
{
public:
    DbExchange(); // takes an idle session, or opens a new one
    ~DbExchange();
    DbExchange(const DbExchange&) = delete;
    DbExchange& operator=(const DbExchange&) = delete;

    explicit operator bool() const { return server != nullptr; }

    // Asks the server. The answer is valid until the next one comes or the exchange ends. Empty: the session is lost.
    [[nodiscard]] Verb ask(VerbBuilder& question, VerbCode expected);
    [[nodiscard]] Verb tryToAsk(VerbBuilder& question, VerbCode expected); // as ask(), without its message
    [[nodiscard]] bool tell(VerbBuilder& verb);                            // sends a verb that has no answer

    // send() and receive() are the halves of tryToAsk(). Several questions can be sent before the first answer is
    // received, if they fit into the connection's buffers.
    [[nodiscard]] bool send(VerbBuilder& question); // may go out only with the next receive() or flush()
    [[nodiscard]] bool flush();
    [[nodiscard]] Verb receive(VerbCode expected);
    void rest(); // until receive() the caller does other work, and a halt does not wait for this exchange
    // The exchange ends when the session for which the thread works is ended.
    void endWithSession();
    // Receives the next verb of an answer that has several; the caller must receive all. Empty: the session is lost.
    [[nodiscard]] Verb receiveMore();
    void spoil() { isClean = false; } // the session must not be used again

    SmServSess& session() { return *server; }

private:
    ServerSession server;
    bool isClean = true;
    bool isResting = false, endsWithSession = false;
    int awaited = 0;

    bool resume(); // ends rest(); false: the pool was closed meanwhile
};

// Pings the server on each idle session, and closes the sessions that no longer work.
void lfTbCheckSessionPool();

int lfStartTbSessPool();   // opens the pool of sessions with the server
void lfLimitTbSessWaits(); // called when the agent halts: from now on, waits for the server are short
void lfHaltTbSessPool();   // closes the sessions; the server undoes the transactions that are still open
