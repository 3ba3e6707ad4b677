// Reads what browsers send. Every length has a limit.
#include <charconv>

#include "kernel/strings.h"
#include "platform/clock.h"
#include "web/http.h"

static constexpr std::size_t longestRequest = 2'048'000, longestLine = 8192, longestHead = 32768;
static constexpr int receivesOfLine = 4, receivesOfHead = 100;
static constexpr const char *badRequest = "400 Bad Request", *lineTooLong = "414 URI Too Long",
                            *bodyTooLong = "413 Payload Too Large";

std::string HttpRequest::cookie(const std::string& name) const
{
    const std::string sent = header("cookie");
    std::string_view left = sent;
    for (std::string_view one; strTokenize(left, ";", one);)
        if (one.starts_with(name + "=")) return std::string(one.substr(name.size() + 1));
    return {};
}

bool httpTransfer(SmSession& sess, SessState state, const std::function<bool()>& call)
{
    sess.stateNs = clockMonotonicNs();
    sess.state = state;
    const bool isDone = call();
    sess.stateNs = clockMonotonicNs();
    sess.state = SessState::run;
    return isDone && !smHasEnded(sess);
}

static bool receiveMore(SmSession& sess, std::string& received)
{
    constexpr std::size_t pieceSize = 32768;
    std::string piece(pieceSize, 0);
    const bool goesOn = httpTransfer(sess, SessState::recvWait, [&] {
        piece.resize(sess.connection->receiveSome(std::as_writable_bytes(std::span(piece))));
        return !piece.empty();
    });
    sess.bytesReceived += piece.size();
    received += piece;
    return goesOn && received.size() <= longestRequest;
}

// Takes the lines up to the first empty one. False: the head is not complete yet.
static bool takeHead(std::string& received, std::vector<std::string>& lines)
{
    lines.clear();
    for (std::size_t begin = 0, end; (end = received.find('\n', begin)) != std::string::npos; begin = end + 1) {
        std::string line = received.substr(begin, end - begin);
        if (line.ends_with('\r')) line.pop_back();
        if (line.empty()) {
            received.erase(0, end + 1);
            return true;
        }
        lines.push_back(std::move(line));
    }
    return false;
}

static bool readHead(SmSession& sess, HttpRequest& request, std::vector<std::string>& lines)
{
    for (int receives = 1; receiveMore(sess, request.body); receives++) {
        if (takeHead(request.body, lines)) return true;
        const bool isTooSlow = receives == receivesOfHead || (lines.empty() && receives >= receivesOfLine);
        if (!isTooSlow && request.body.size() <= longestHead) continue;
        request.refusal = lines.empty() ? lineTooLong : badRequest;
        return true;
    }
    return false;
}

static const char* readLines(const std::vector<std::string>& lines, HttpRequest& request)
{
    for (const std::string& line : lines) {
        if (line.size() > longestLine) return lineTooLong;
        const std::size_t colon = line.find(':');
        if (&line == lines.data()) {
            std::string_view left = line;
            request.method = strNextWord(left);
            request.url = strNextWord(left);
            if (const std::size_t host = request.url.find("://"); host < request.url.find('/')) // "http://host/path"
                request.url.erase(0, std::min(request.url.find('/', host + 3), request.url.size()));
        } else if (colon != std::string::npos)
            request.headers[strLower(line.substr(0, colon))] = strTrim(std::string_view(line).substr(colon + 1));
    }
    return request.url.empty() ? badRequest : nullptr;
}

static const char* readBodySize(const HttpRequest& request, std::size_t& size)
{
    const std::string text = request.header("content-length");
    size = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), size);
    if (text.empty()) return nullptr;
    if (error == std::errc::result_out_of_range || size > longestRequest) return bodyTooLong;
    return error == std::errc() && end == text.data() + text.size() ? nullptr : badRequest;
}

bool httpReadRequest(SmSession& sess, HttpRequest& request, const std::function<bool()>& isKnown)
{
    constexpr std::size_t longestOfStranger = 32768;
    std::vector<std::string> lines;
    std::size_t size = 0;
    if (!readHead(sess, request, lines)) return false;
    if (!request.refusal) request.refusal = readLines(lines, request);
    if (!request.refusal) request.refusal = readBodySize(request, size);
    if (!request.refusal && size > longestOfStranger && !isKnown()) request.refusal = bodyTooLong;
    if (request.refusal) return true;
    while (request.body.size() < size)
        if (!receiveMore(sess, request.body)) return false;
    request.body.resize(size);
    return true;
}
