// Sends the answers to a client's queries on the inventory.
#pragma once

#include "node/nodesession.h"
#include "platform/file.h"

// The reason that tells a client how its query has ended.
inline int nodeEndQuery(const NodeSession& session, ImRc rc, bool hasAnswered)
{
    switch (rc) {
    case imEnd:
        return hasAnswered ? nodeOk : nodeNotFound;
    case imNoFs:
        return nodeNoFs;
    case imLockConflict:
        return nodeFsLocked;
    default:
        return nodeReasonOf(session, rc);
    }
}

class NodeAnswers
{
public:
    void add(std::span<const std::byte> verb) { newest.insert(newest.end(), verb.begin(), verb.end()); }
    bool isEmpty() const { return newest.empty() && pieces.empty(); }
    bool keep(); // moves many answers to a file; false: it cannot keep more
    [[nodiscard]] int send(SmSession& sess);

private:
    std::vector<std::byte> newest;
    File file;                       // holds the answers before `newest`
    std::vector<std::size_t> pieces; // sizes of the pieces in the file
};

// Sends all that a query finds. Answers are kept until the query has released its lock, so that a slow client does not
// block other sessions.
template <typename Query, typename Send>
int nodeAnswerAll(NodeSession& session, Query& query, bool mayBeEmpty, const Send& send)
{
    constexpr int rowsAtOnce = 256;
    ImRc rc = imOk;
    int failed = nodeOk;
    for (bool hasAnswered = mayBeEmpty;;) {
        NodeAnswers answers;
        session.answers = &answers;
        do {
            for (int i = 0; i < rowsAtOnce && !failed && !(rc = query.next()); i++) failed = send(query.row());
        } while (!query.pause() && !failed && !rc && !smHasEnded(session.sess) && answers.keep());
        session.answers = nullptr;
        if (const int lost = answers.send(session.sess)) return lost;
        if (failed) return failed;
        hasAnswered |= !answers.isEmpty();
        if (rc) return nodeEndQuery(session, rc, hasAnswered);
    }
}
