#include "client/sender.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <ctime>
#include <utility>

#include "client/checksum.h"
#include "kernel/atend.h"
#include "session/verbs/nodereason.h"

void Sender::begin(Tree& given)
{
    tree = &given;
    // The last session may have stored its last files and ended before it said so: then none of them is to be sent.
    const bool isStored = std::ranges::none_of(awaited.paths, [this](const std::string& path) {
        const auto file = tree->files.find(path);
        return file != tree->files.end() && file->second.sum.empty();
    });
    if (isStored) outcome.files += awaited.files, outcome.bytes += awaited.bytes;
    current = awaited = {};
    again.clear();
    bytesStored = 0;
}

void Sender::stayAwake() // only where the open transaction can end
{
    if (session.isSilent()) awaitAll();
    session.stayAwake();
}

// Opens a file, and takes its attributes anew. -1: it was deleted, or cannot be stored.
int Sender::open(const std::string& path, Attributes& now)
{
    static constexpr int flags = O_RDONLY | O_NOFOLLOW | O_CLOEXEC;
    int file = ::open(path.c_str(), flags | O_NONBLOCK);
    if (file < 0 && errno == EWOULDBLOCK) file = ::open(path.c_str(), flags); // a file server gives up its lease
    struct stat status = {};
    if (file < 0 && errno == ENOKEY) tree->unseen.insert(""); // fscrypt shows other names until the folder is open
    if (file < 0 || fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) {
        const bool isDeleted = file < 0 && errno == ENOENT;
        if (!isDeleted) tree->miss(path, file < 0 ? std::strerror(errno) : "it is no file any more");
        if (file >= 0) close(file);
        return -1;
    }
    now = Attributes::of(status);
    // Within a tick of the file system's clock a later change can have the same ctime.
    if (status.st_ctim.tv_sec >= std::time(nullptr) - 2) now.more = "0";
    return file;
}

// Hands a file over in pieces, exactly `size` bytes: zeros stand for what is no longer there. An empty file is one
// empty piece. False: errno tells why it cannot be read.
bool Sender::read(int file, const std::string& path, std::uint64_t size, const Take& take)
{
    std::uint64_t at = 0;
    do {
        std::span<std::byte> piece = std::span(buffer).first(std::min(size - at, buffer.size()));
        const ssize_t got = pread(file, piece.data(), piece.size(), static_cast<off_t>(at));
        if (got < 0) return false;
        if (got) {
            piece = piece.first(static_cast<std::size_t>(got));
        } else if (size) {
            tree->tell(path, "it became shorter while it was read; zeros fill it up");
            std::ranges::fill(piece, std::byte{0});
        }
        take(piece);
        at += piece.size();
    } while (at < size);
    return true;
}

// Whether the server has the contents of a file, and only its ctime is new, as after `chown -R`, a hard link or a
// restore.
bool Sender::isStored(int file, const std::string& path, Attributes& now)
{
    Attributes kept = tree->files.at(path);
    const std::string keptSum = std::exchange(kept.sum, "");
    kept.more = now.more;
    if (keptSum.empty() || now != kept) return false;
    Checksum sum;
    const auto take = [&](std::span<const std::byte> piece) {
        sum.add(piece);
        stayAwake();
    };
    if (!read(file, path, now.size, take) || sum.text() != keptSum) return false;
    now.sum = keptSum;
    return true;
}

void Sender::insert(const std::string& path, const Attributes& attributes) // as a new version; its contents follow
{
    namespace V = vb::BackInsNormEnhanced;
    const auto [high, low] = folder.nameOf(path);
    const std::string info = attributes.text();
    session.send(VerbBuilder(VB_BackInsNormEnhanced)
                     .set(V::version, 1)
                     .set(V::node, session.node)
                     .set(V::filespace, folder.name)
                     .set(V::objType, S_ISDIR(attributes.mode) ? 2 : 1)
                     .set(V::hl, high)
                     .set(V::ll, low)
                     .set(V::mgmtClass, "DEFAULT")
                     .set(V::objInfo, std::as_bytes(std::span(info)))
                     .set(V::size, attributes.size));
    current.changes++;
    current.files++;
    current.bytes += attributes.size;
}

void Sender::tellAttributes(const std::string& path, const Attributes& attributes) // of the newest version
{
    namespace V = vb::BackUpd;
    static constexpr std::uint16_t info = 2;
    const auto [high, low] = folder.nameOf(path);
    const std::string text = attributes.text();
    session.send(VerbBuilder(VB_BackUpd)
                     .set(V::fsId, folder.number)
                     .set(V::objType, 1)
                     .set(V::copyGroupId, copyGroup)
                     .set(V::hl, high)
                     .set(V::ll, low)
                     .set(V::updateFlags, info)
                     .set(V::objInfo, std::as_bytes(std::span(text))));
    current.changes++;
}

// Sends exactly as many bytes as the server was told, and tells the checksum of a large file behind them. False: the
// file could not be read to the end, and the transaction must be undone.
bool Sender::sendContents(int file, const std::string& path, Attributes now)
{
    Checksum sum;
    bool isBegun = false;
    const auto take = [&](std::span<const std::byte> piece) {
        sum.add(piece);
        if (piece.size() == now.size) now.sum = sum.text();
        if (!std::exchange(isBegun, true)) insert(path, now);
        if (!piece.empty()) session.sendData(piece);
    };
    if (!read(file, path, now.size, take)) {
        tree->miss(path, std::strerror(errno));
        return !isBegun;
    }
    addProgress(1, 0);
    if (now.sum.empty()) {
        now.sum = sum.text();
        tellAttributes(path, now);
    }
    struct stat status = {};
    (void)fstat(file, &status);
    const Attributes after = Attributes::of(status);
    if (after.size == now.size && after.changedNs != now.changedNs) // a log that only grew is sound
        tree->tell(path, "it was written while it was read, so that old and new parts of it may be mixed");
    return true;
}

bool Sender::store(const std::string& path) // in the open transaction; false: it must be undone
{
    Attributes now = tree->files.at(path);
    if (now.isUnfinished()) { // a restore has made it, and gives it its rights at the end
        struct stat status = {};
        if (tree->isRestored(path)) return true;
        if (lstat(path.c_str(), &status) == 0) now = Attributes::of(status); // it has ended just now
    }
    const bool isFile = S_ISREG(now.mode);
    const int file = isFile ? open(path, now) : -1;
    const AtEnd closes([=] { close(file); });
    if (isFile && file < 0) return true;
    if (!now.readExtended(path)) tree->tell(path, "it has too many or too long extended attributes: some are left out");
    const bool isKnown = isFile && isStored(file, path, now);
    if (current.paths.empty()) session.send(VB_BeginTxn);
    current.paths.push_back(path);
    if (isFile && !isKnown) return sendContents(file, path, now);
    isFile ? tellAttributes(path, now) : insert(path, now);
    return true;
}

void Sender::send(const std::string& path)
{
    if (current.bytes + tree->files.at(path).size > mostBytes()) endTxn();
    if (!store(path))
        endTxn(undoes);
    else if (current.changes + 2 > session.mostInTxn || session.isSilent())
        endTxn();
}

void Sender::settle()
{
    awaitAll();
    for (std::size_t together = 30; !again.empty(); together = 1) {
        for (const std::string& path : std::exchange(again, {})) {
            send(path);
            if (current.paths.size() % together == 0) awaitAll();
        }
        awaitAll();
    }
}

void Sender::endTxn(Vote vote) // but does not wait for the server's answer
{
    if (current.paths.empty()) return;
    awaitAnswer();
    session.send(VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, vote));
    session.flush();
    awaited = std::exchange(current, {});
}

void Sender::awaitAnswer()
{
    if (awaited.paths.empty()) return;
    const int reason = session.awaitEndTxn();
    const Transaction ended = std::exchange(awaited, {});
    if (!reason) {
        outcome.files += ended.files, outcome.bytes += ended.bytes, bytesStored += ended.bytes;
        return;
    }
    if (reason != nodeByClient && reason != nodeTooLarge && reason != nodeNoActive)
        throw Failure("The server refuses " + ended.paths[0] + (ended.paths.size() > 1 ? " and others" : "") + ": " +
                      wordsFor(reason) + ". QUERY ACTLOG shows its messages.");
    for (const std::string& path : ended.paths) {
        std::string& sum = tree->files.at(path).sum;
        if (ended.paths.size() > 1 || (reason == nodeNoActive && !sum.empty()))
            again.push_back(path);
        else if (reason != nodeByClient)
            tree->miss(path, wordsFor(reason));
        if (reason == nodeNoActive) sum.clear(); // the server no longer has the contents
    }
}

void Sender::awaitAll()
{
    endTxn();
    awaitAnswer();
}
