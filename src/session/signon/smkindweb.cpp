// The page that web browsers get while the web interface has not started.
#include "messages/session.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "session/signon/smkind_private.h"

// Reads a browser's request. It ends with a piece that does not fill the buffer.
static bool readRequest(SESSDESC& sess)
{
    constexpr std::size_t pieceSize = 32768, longestRequest = 524288;
    std::vector<std::byte> piece(pieceSize);
    for (std::size_t all = 0; all < longestRequest; all += pieceSize) {
        const std::size_t size = sess.connection->receiveSome(piece);
        if (size == 0) return false;
        if (size < pieceSize) return true;
    }
    return true;
}

void smRefuseBrowser(SESSDESC& sess, const Verb&)
{
    sess.state = SessState::recvWait;
    const bool isRead = readRequest(sess);
    sess.state = SessState::sendWait;
    const std::string page = "HTTP/1.0 200 OK\r\nServer: KORB_HTTP/0.1\r\nContent-type: text/html\r\n\r\n"
                             "<html><head><title>" +
                             outGetMsgText(HD_SRVADMIN) + "</title></head><body><h1>" + outGetMsgText(HD_NOTSUPP) +
                             "</h1><p>" + outGetMsgText(HT_HTTP_NOTSUPP) + "</p></body></html>";
    if (!isRead || !sess.connection->send(std::as_bytes(std::span(page))) || !sess.connection->flush())
        SmAbortSession(sess, TermReason::severed);
}
