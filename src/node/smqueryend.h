// How queries of the inventory end for the client that asked.
#pragma once

#include "node/node.h"

// The answer with which the query had no more to give; whether it has given anything.
inline int nodeEndQuery(const NodeSession& node, ImRc rc, bool hasAnswered)
{
    switch (rc) {
    case imEnd:
        return hasAnswered ? nodeOk : nodeNotFound;
    case imNoFs:
        return nodeNoFs;
    case imLockConflict:
        return nodeFsLocked;
    default:
        return nodeReasonOf(node, rc);
    }
}

// Sends all that a query finds. A client takes that as slowly as it likes, and nobody waits for it: each piece leaves
// when the query has given its lock back. One that keeps it to its end fills larger pieces, of up to some 50 MB.
template <typename Query, typename Send>
int nodeAnswerAll(NodeSession& node, Query& query, bool mayBeEmpty, const Send& send)
{
    constexpr std::size_t pieceSize = 256, largestPiece = 128 * 1024;
    ImRc rc = imOk;
    int failed = nodeOk;
    for (bool hasAnswered = mayBeEmpty;; hasAnswered = true) {
        std::vector<VerbBuilder> piece;
        node.piece = &piece;
        for (std::size_t end = pieceSize; end <= largestPiece && !failed && !rc; end += pieceSize) {
            while (piece.size() < end && !failed && !(rc = query.next())) failed = send(query.row());
            if (query.pause()) break;
        }
        node.piece = nullptr;
        for (VerbBuilder& answer : piece)
            if (const int lost = nodeSend(node, answer)) return lost;
        if (failed) return failed;
        if (rc) return nodeEndQuery(node, rc, hasAnswered || !piece.empty());
    }
}
