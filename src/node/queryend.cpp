// Keeps answers until their query has released its lock.
#include "node/queryend.h"

#include "kernel/paths.h"
#include "output/outmsg.h"

bool NodeAnswers::keep()
{
    static constexpr std::size_t mostInMemory = 256 * 1024;
    static constexpr std::uint64_t leftToOthers = 64 << 20;
    if (newest.size() < mostInMemory) return true;
    const std::string folder = psGetInstancePath();
    std::uint64_t free = 0;
    if (folderFreeBytes(folder, free) || free < leftToOthers) return false;
    if (!file.isOpen() && fileOpenTemporary(folder, file)) return false;
    if (file.write(newest)) return false;
    pieces.push_back(newest.size());
    newest.clear();
    return true;
}

static int sendAll(SmSession& sess, std::span<std::byte> verbs)
{
    while (!verbs.empty()) {
        const std::span<std::byte> verb = Verb(verbs).bytes();
        if (!smSendVerb(sess, verb)) return nodeSessionLost;
        verbs = verbs.subspan(verb.size());
    }
    return nodeOk;
}

int NodeAnswers::send(SmSession& sess)
{
    std::vector<std::byte> piece;
    std::uint64_t place = 0;
    for (const std::size_t size : pieces) {
        std::size_t got = 0;
        piece.resize(size);
        if (const int error = file.readAt(place, piece, got); error || got != size) {
            outDiagf(HERE, "Session %u: the answers cannot be read again: %s.", sess.sessNum,
                     fileErrorText(error).c_str());
            smAbortSession(sess, TermReason::internal);
            return nodeSessionLost;
        }
        if (const int rc = sendAll(sess, piece)) return rc;
        place += size;
    }
    return sendAll(sess, newest);
}
