/*
 * Plays a file server that speaks NDMP, with a folder as its disk and virtual tapes as its drives.
 * Each accepted connection gets a thread that reads requests, finds the handler in a table and
 * sends its error and results back. Backups, restores and tape transfers over a socket run in a
 * worker thread, which posts notifications over the same connection. Data passes either through a
 * data socket or straight through the session's mover, which cuts it into tape records and waits
 * when the client has to act. Ending work means waking what the worker may wait for, then joining
 * it.
 */
#include "support/filer.h"

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "device/scsi/tapedrive.h"
#include "device/virtual/virtuallibrary.h"
#include "nas/ndmp/ndmpconnection.h"
#include "nas/rpc.h"
#include "platform/crypto.h"
#include "platform/md5.h"
#include "platform/point.h"
#include "support/filerimage.h"

namespace fs = std::filesystem;
using Arguments = XdrReader;

// ---- Tapes ---------------------------------------------------------------------------------------------------------

namespace
{
// Moves data between the file server and a tape.
class Mover
{
public:
    // begin() leads to listening, go() to active, pause() to paused and end() to halted. Tape work
    // waits in listening and paused; halted makes it fail instead of wait.
    enum State { idle = 0, listening = 1, active = 2, paused = 3, halted = 4 }; // sent, so these never change
    enum Pause { atEndOfTape = 1, atTapemark = 2, toSeek = 3 };

    std::unique_ptr<TapeDrive> drive;
    std::atomic<std::uint32_t> records{0};
    std::function<void(Pause, std::uint64_t position)> tellPaused;
    // Range of positions that seek() accepts without a pause; the default begins at 0 and has no
    // practical end.
    std::atomic<std::uint64_t> windowBegin{0}, windowSize{~0ULL};
    std::atomic<bool> isTapeBroken{false};

    void begin(std::size_t recordSize, bool breaks)
    {
        // Needed before each transfer: it drops bytes left from an earlier one and sets the record
        // size that put() and readBlock() work with.
        const Locked lock(mutex);
        isTapeBroken = breaks;
        size = recordSize;
        block.clear();
        records = 0;
        state = listening;
    }
    void go()
    {
        const Locked lock(mutex);
        state = active;
        changed.broadcast();
    }
    void end()
    {
        const Locked lock(mutex);
        state = halted;
        changed.broadcast();
    }
    State now()
    {
        const Locked lock(mutex);
        return state;
    }

    bool put(std::span<const std::byte> data)
    {
        // Only full records are written. With records of 10240 bytes, two calls with 6000 leave
        // 6000 in the block after the first; the second adds 4240, writes the record and keeps
        // 1760 for the next call or finish().
        while (!data.empty()) {
            const std::size_t part = std::min(data.size(), size - block.size());
            block.insert(block.end(), data.begin(), data.begin() + static_cast<std::ptrdiff_t>(part));
            data = data.subspan(part);
            if (block.size() < size) return true;
            if (!writeBlock()) return false;
            block.clear();
        }
        return true;
    }
    bool finish() // fills up the last record
    {
        if (block.empty()) return true;
        // The new bytes are zero: 1760 bytes left over become a record of 10240 with 8480 zeros at
        // its end.
        block.resize(size);
        return writeBlock();
    }
    bool get(std::span<std::byte> to)
    {
        while (!to.empty()) {
            // What a record holds beyond this request stays in the block for the next call, so
            // requests need not match the record size.
            if (block.empty() && !readBlock()) return false;
            const std::size_t part = std::min(to.size(), block.size());
            std::copy_n(block.begin(), part, to.begin());
            block.erase(block.begin(), block.begin() + static_cast<std::ptrdiff_t>(part));
            to = to.subspan(part);
        }
        return true;
    }

    bool seek(std::uint64_t position)
    {
        if (!waitUntilActive()) return false;
        // Outside the window the client is told the position, and it has to move the window, and
        // the tape to its begin, before it continues. The difference is compared, since
        // windowBegin + windowSize could overflow with the default size; the first test keeps the
        // difference from wrapping.
        while (position < windowBegin || position - windowBegin >= windowSize)
            if (!pause(toSeek, position)) return false;
        // The tape is taken to stand at the window's begin, so the bytes before the position are
        // read and dropped: with a window from 1000000 and position 1000512 these are 512.
        std::vector<std::byte> passed(position - windowBegin);
        return get(passed);
    }

private:
    bool waitUntilActive()
    {
        // end() wakes the waiters too, and then the answer is false, so callers give up.
        const Locked lock(mutex);
        while (state != active && state != halted) changed.wait(mutex);
        return state == active;
    }
    bool pause(Pause why, std::uint64_t position = 0)
    {
        {
            const Locked lock(mutex);
            // A halt must not be undone by a pause that comes just after it.
            if (state == halted) return false;
            // The state changes before the client is told, so its go() cannot come too early and
            // be overwritten. The lock is released before the message is sent, because go() and
            // end() need it in the session's thread.
            state = paused;
        }
        tellPaused(why, position);
        return waitUntilActive();
    }
    bool writeBlock()
    {
        bool isNearEnd = false;
        if (!waitUntilActive() || isTapeBroken) return false;
        for (;;) {
            const int code = drive ? drive->write(block, isNearEnd) : compNoMedium;
            if (!code) records++;
            if (!code) return true;
            // At the end of the tape the client gets a chance to load another one; after go() the
            // loop writes the same block again, so the record goes to the next tape. Other errors
            // end the transfer.
            if (code != compEndOfMedium || !pause(atEndOfTape)) return false;
        }
    }
    bool readBlock()
    {
        if (!waitUntilActive() || isTapeBroken) return false;
        for (;;) {
            std::size_t got = 0;
            // read() is given a full record's room each time, and the block then shrinks to what
            // came, or to nothing after an error.
            block.resize(size);
            const int code = drive ? drive->read(block, got) : compNoMedium;
            block.resize(code ? 0 : got);
            if (!code) return true;
            // A tapemark or the end of the data may only mean that the next tape is due, so the
            // client decides: go() reads on, end() makes this return false.
            if ((code != compTapemark && code != compEndOfData) || !pause(atTapemark)) return false;
        }
    }

    std::vector<std::byte> block;
    std::size_t size = 0;
    PkMutex mutex{"&mover->mutex"};
    PkCondition changed;
    State state GUARDED_BY(mutex) = idle;
};

// ---- A session -----------------------------------------------------------------------------------------------------

class Session
{
public:
    Session(TestFiler& filer, Socket& socket) : filer(filer), socket(socket), version(filer.kind.version)
    {
        // Called in the worker's thread; send() has its own lock for that reason.
        mover.tellPaused = [this](Mover::Pause why, std::uint64_t position) {
            post(NdmpMessage::notifyMoverPaused, XdrWriter().number(why).number64(position));
        };
    }
    // The worker uses the members, so it has to be joined before they are destroyed.
    ~Session() { endWork(); }
    void run();

private:
    using Serve = NdmpError (Session::*)(Arguments&, XdrWriter&);
    struct Row {
        NdmpMessage message;
        Serve serve;
        bool isForAll = false; // allowed before the sign-on
    };
    static const Row rows[];

    void send(std::uint32_t kind, NdmpMessage message, std::uint32_t answers, const XdrWriter& body);
    void post(NdmpMessage message, const XdrWriter& body) { send(0, message, 0, body); }
    void endWork();
    void halt(bool isGood);

    NdmpError openConnection(Arguments& in, XdrWriter&);
    NdmpError serverInfo(Arguments&, XdrWriter& out);
    NdmpError authAttribute(Arguments& in, XdrWriter& out);
    NdmpError signOn(Arguments& in, XdrWriter&);
    NdmpError hostInfo(Arguments&, XdrWriter& out);
    NdmpError backupTypes(Arguments&, XdrWriter& out);
    NdmpError fileSystems(Arguments&, XdrWriter& out);
    NdmpError tapeInfo(Arguments&, XdrWriter& out);
    NdmpError changerInfo(Arguments&, XdrWriter& out);
    enum : std::uint32_t { local = 0, tcp = 1 }; // kinds of addresses
    NdmpError connectTo(std::uint32_t kind, Arguments& in);
    NdmpError connectData(Arguments& in, XdrWriter&);
    NdmpError connectMover(Arguments& in, XdrWriter&);
    NdmpError readMover(Arguments&, XdrWriter&);
    void moverEnded();
    // The assignment empties filer.breaks and its size is then 0, so the fault hits one transfer
    // and the next one works.
    bool breaksTape() const { return filer.breaks == "tape" && !(filer.breaks = {}).size(); }
    NdmpError startBackup(Arguments& in, XdrWriter&);
    NdmpError startRecover(Arguments& in, XdrWriter&);
    NdmpError abortData(Arguments&, XdrWriter&);
    NdmpError stopData(Arguments&, XdrWriter&);
    NdmpError values(Arguments&, XdrWriter& out);
    NdmpError openTape(Arguments& in, XdrWriter&);
    NdmpError closeTape(Arguments&, XdrWriter&);
    NdmpError moveTape(Arguments& in, XdrWriter& out);
    NdmpError writeTape(Arguments& in, XdrWriter& out);
    NdmpError readTape(Arguments& in, XdrWriter& out);
    NdmpError setRecordSize(Arguments& in, XdrWriter&);
    NdmpError listenMover(Arguments& in, XdrWriter& out);
    NdmpError continueMover(Arguments&, XdrWriter&);
    NdmpError endMover(Arguments&, XdrWriter&);
    NdmpError setWindow(Arguments& in, XdrWriter&);
    NdmpError openChanger(Arguments& in, XdrWriter&);
    NdmpError closeChanger(Arguments&, XdrWriter&);
    NdmpError changerState(Arguments&, XdrWriter& out);
    NdmpError runChanger(Arguments& in, XdrWriter& out);
    NdmpError runTape(Arguments& in, XdrWriter& out);
    NdmpError moverState(Arguments&, XdrWriter& out);
    static NdmpError run(ScsiLink* device, Arguments& in, XdrWriter& out);

    using Values = std::map<std::string, std::string>;
    static Values takeValues(Arguments& in);
    std::string folderOf(const std::string& fileSystem) const { return filer.disk.path() + fileSystem; }
    void backUp(const Values& given);
    struct Wanted {
        std::string path, target;
        // 0 and ~0 stand for an unknown node, ~0 for an unknown position.
        std::uint64_t node = 0, position = ~0ULL;
    };
    void restore(const Values& given, const std::vector<Wanted>& wanted);
    bool tell(const FilerEntry& entry);
    bool put(std::span<const std::byte> bytes);
    bool get(std::span<std::byte> bytes);

    TestFiler& filer;
    Socket& socket;
    const int version;
    PkMutex sending{"&filerSession->sending"};
    bool isOpen = false, isSignedOn = false, tellsHistory = false;
    std::string challenge;
    std::uint32_t sequence = 0;

    Socket data, moverListening;
    bool isLocal = false; // the session's own mover moves the data
    std::thread worker;
    std::atomic<bool> isUnwanted{false};
    Values result;
    Mover mover;
    std::size_t recordSize = 10240;
    std::unique_ptr<ScsiLink> changer, link;
    const std::string* tape = nullptr; // the open drive
};
} // namespace

void Session::send(std::uint32_t kind, NdmpMessage message, std::uint32_t answers, const XdrWriter& body)
{
    // The worker and the session's thread both send, so the lock covers the sequence number and
    // the whole record.
    const Locked lock(sending);
    XdrWriter whole;
    // kind is 0 for a notification and 1 for a reply; answers is the sequence number of the
    // request that a reply belongs to.
    whole.number(++sequence).number(0).number(kind).number(static_cast<std::uint32_t>(message)).number(answers);
    whole.number(0);
    whole.bytes.insert(whole.bytes.end(), body.bytes.begin(), body.bytes.end());
    (void)rpcSendRecord(socket, whole.bytes);
}

void Session::run()
{
    post(NdmpMessage::notifyConnectionStatus,
         XdrWriter().number(0).number(static_cast<std::uint32_t>(version)).text(""));
    for (std::vector<std::byte> request; rpcReceiveRecord(socket, 1 << 20, request);) {
        XdrReader in(request);
        const std::uint32_t number = in.number();
        (void)in.number64();
        const auto message = static_cast<NdmpMessage>(in.number());
        (void)in.number64();
        if (message == NdmpMessage::connectClose) return;
        XdrWriter out, answer;
        NdmpError error = NdmpError::notSupported;
        // The table ends with a row without a function. A message that matches no row keeps
        // notSupported.
        for (const Row* row = rows; row->serve; row++)
            if (row->message == message)
                error = isSignedOn || row->isForAll ? (this->*row->serve)(in, out) : NdmpError::notAuthorized;
        answer.number(static_cast<std::uint32_t>(error));
        answer.bytes.insert(answer.bytes.end(), out.bytes.begin(), out.bytes.end());
        send(1, message, number, answer);
    }
}

// ---- Information ---------------------------------------------------------------------------------------------------

NdmpError Session::openConnection(Arguments& in, XdrWriter&)
{
    isOpen = in.number() == static_cast<std::uint32_t>(version);
    return isOpen ? NdmpError::none : NdmpError::illegalArguments;
}

NdmpError Session::serverInfo(Arguments&, XdrWriter& out)
{
    out.text(filer.kind.vendor).text("Filer").text("1.2").number(1).number(filer.kind.takesDigest ? 2 : 1);
    return isOpen ? NdmpError::none : NdmpError::illegalState;
}

NdmpError Session::authAttribute(Arguments& in, XdrWriter& out)
{
    std::array<std::byte, 64> bytes;
    if (in.number() != 2 || !randomBytes(bytes)) return NdmpError::illegalArguments;
    challenge.assign(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    out.number(2).fixed(challenge);
    return NdmpError::none;
}

NdmpError Session::signOn(Arguments& in, XdrWriter&)
{
    const std::uint32_t way = in.number();
    const std::string user(in.text());
    if (way != (filer.kind.takesDigest ? 2u : 1u) || user != filer.user) return NdmpError::notAuthorized;
    const std::string password = filer.password;
    if (way == 1) isSignedOn = in.text() == password;
    if (way == 2) {
        // The text is the password, zeros, the challenge and the password again, 128 bytes in all:
        // a password of 6 gives 6 + 52 + 64 + 6. It may have at most 32 characters, or the count
        // of zeros would wrap.
        const std::string whole = password + std::string(64 - 2 * password.size(), '\0') + challenge + password;
        Md5 digest;
        (void)md5(std::as_bytes(std::span(whole)), digest);
        isSignedOn = in.fixed(16) == std::string_view(reinterpret_cast<const char*>(digest.data()), digest.size());
    }
    return isSignedOn ? NdmpError::none : NdmpError::notAuthorized;
}

NdmpError Session::hostInfo(Arguments&, XdrWriter& out)
{
    out.text("filer1").text("TestOS").text("7.3").text("0815");
    return NdmpError::none;
}

NdmpError Session::backupTypes(Arguments&, XdrWriter& out)
{
    out.number(1).text(filer.kind.tellsPaths ? "tar" : "dump").number(1).text("HIST").text("y").number(0);
    return NdmpError::none;
}

NdmpError Session::fileSystems(Arguments&, XdrWriter& out)
{
    std::vector<std::string> names;
    for (const auto& one : fs::directory_iterator(filer.disk.path()))
        names.push_back("/" + one.path().filename().string());
    std::sort(names.begin(), names.end());
    out.number(static_cast<std::uint32_t>(names.size()));
    for (const std::string& name : names) {
        // Being 0 or 1, it makes the shifts below give either 1 GiB and 1 MiB or zeros.
        const std::uint64_t isTold = filer.kind.tellsSizes;
        out.number(isTold ? 0 : 3).text("UFS").text(name).text("disk");
        out.number64(isTold << 30).number64(isTold << 20).number64(0).number64(0);
        out.number64(0).number(0).text("online");
    }
    return NdmpError::none;
}

// Devices are named by prefix and index, such as rst0 and rst1, which find() turns back into a
// device.
static void putDevices(XdrWriter& out, const char* model, const char* name, std::size_t count)
{
    out.number(count ? 1 : 0);
    if (!count) return;
    out.text(model).number(static_cast<std::uint32_t>(count));
    for (std::size_t i = 0; i < count; i++)
        out.text(name + std::to_string(i)).number(0).number(1).text("EXECUTE_CDB").text("t");
}

NdmpError Session::tapeInfo(Arguments&, XdrWriter& out)
{
    putDevices(out, "LTO5", "rst", filer.kind.drives.size());
    return NdmpError::none;
}
NdmpError Session::changerInfo(Arguments&, XdrWriter& out)
{
    putDevices(out, "VL", "mc", filer.kind.changers.size());
    return NdmpError::none;
}

// ---- Data ----------------------------------------------------------------------------------------------------------

NdmpError Session::connectData(Arguments& in, XdrWriter&)
{
    const std::uint32_t kind = in.number();
    isLocal = kind == local;
    // With a local connection there is no socket: the mover, which must be listening already,
    // starts at once, and the worker calls it directly.
    if (isLocal) return mover.now() == Mover::listening ? (mover.go(), NdmpError::none) : NdmpError::illegalState;
    return connectTo(kind, in);
}

NdmpError Session::connectTo(std::uint32_t kind, Arguments& in)
{
    if (kind != tcp) return NdmpError::illegalArguments;
    if (version >= 4) (void)in.number();
    const std::uint32_t address = in.number(), port = in.number();
    std::string host;
    // The shifts 24, 16, 8 and 0 take the bytes of the address from the highest to the lowest.
    for (int shift = 24; shift >= 0; shift -= 8)
        host += (host.empty() ? "" : ".") + std::to_string(address >> shift & 255);
    return socketConnect(host, std::to_string(port), 5000, data) ? NdmpError::illegalArguments : NdmpError::none;
}

Session::Values Session::takeValues(Arguments& in)
{
    Values values;
    for (std::uint32_t count = in.number(); count && in.isComplete(); count--) {
        const std::string name(in.text());
        values[name] = in.text();
    }
    return values;
}

void Session::halt(bool isGood)
{
    enum : std::uint32_t { successful = 1, internalError = 3 };
    // The data connection closes before the client hears of the halt, so the receiving side sees
    // the end of the data.
    data = {};
    XdrWriter body;
    body.number(isGood ? successful : internalError);
    post(NdmpMessage::notifyDataHalted, version >= 4 ? body : body.text(isGood ? "" : "it broke"));
    // The local mover belongs to this job and halts with it; over a socket the mover's own session
    // reports its end.
    if (isLocal) moverEnded();
}

void Session::moverEnded()
{
    enum : std::uint32_t { dataHasEnded = 1, mediumError = 5 };
    const XdrWriter why = XdrWriter().number(mover.isTapeBroken ? mediumError : dataHasEnded);
    mover.end();
    post(NdmpMessage::notifyMoverHalted, version >= 4 ? why : XdrWriter(why).text(""));
}

bool Session::put(std::span<const std::byte> bytes)
{
    return !isUnwanted && (isLocal ? mover.put(bytes) : data.send(bytes) == 0);
}

static void putDescription(XdrWriter& to, const FilerEntry& entry)
{
    to.number(1).number(0).number(0).number(entry.isFolder ? 0 : 4).number(static_cast<std::uint32_t>(entry.modified));
    to.number(0).number(0).number(0).number(0).number(0644).number64(entry.size).number(1);
    to.number64(entry.node).number64(entry.position);
}

bool Session::tell(const FilerEntry& entry)
{
    // The return value tells the dump whether to go on, so an abort stops it here as well as in
    // put().
    if (!tellsHistory) return !isUnwanted;
    XdrWriter name, node;
    if (filer.kind.tellsPaths) {
        name.number(1).number(1).number(0).text("/" + entry.path);
        putDescription(name, entry);
        post(NdmpMessage::historyFile, name);
        return !isUnwanted;
    }
    // Without paths the client has to build them from node numbers: a/b.txt with node 7 in folder
    // 5 is told as b.txt, 7 and 5, followed by the description of node 7. The top folder has an
    // empty path and is told as a dot.
    const std::string last = entry.path.empty() ? "." : fs::path(entry.path).filename().string();
    post(NdmpMessage::historyFolder,
         name.number(1).number(1).number(0).text(last).number64(entry.node).number64(entry.parent));
    putDescription(node.number(1), entry);
    post(NdmpMessage::historyNode, node);
    return !isUnwanted;
}

void Session::backUp(const Values& given)
{
    const auto at = [&given](const char* name) {
        const auto found = given.find(name);
        return found == given.end() ? std::string() : found->second;
    };
    // The time is taken before the dump, so a file changed while it runs is not older than
    // DUMP_DATE and can be found by a later backup that uses it as BASE_DATE. Level 0 uses base 0
    // whatever BASE_DATE says.
    const std::int64_t now = filerNow(), base = at("LEVEL") == "0" ? 0 : std::atoll(at("BASE_DATE").c_str());
    tellsHistory = at("HIST") == "y";
    const bool breaks = filer.breaks == "backup";
    bool isGood = filerDump(
        folderOf(at("FILESYSTEM")), base, [this](const FilerEntry& entry) { return tell(entry); },
        [this](std::span<const std::byte> bytes) { return put(bytes); });
    if (isGood && isLocal) isGood = mover.finish();
    if (breaks)
        post(NdmpMessage::logMessage, XdrWriter().number(2).number(1).text("The disk\nis broken").number(0).number(0));
    // Stored before halt(), since the client may ask for the values as soon as it hears of the
    // end.
    result = given;
    if (!filer.kind.tellsPaths) result["DUMP_DATE"] = std::to_string(now);
    halt(isGood && !breaks);
}

NdmpError Session::startBackup(Arguments& in, XdrWriter&)
{
    const std::string type(in.text());
    Values given = takeValues(in);
    if (type != (filer.kind.tellsPaths ? "tar" : "dump") || !fs::exists(folderOf(given["FILESYSTEM"])))
        return NdmpError::illegalArguments;
    // The values are copied, as the handler returns while the worker runs. An earlier worker must
    // have been joined by an abort or a stop: assigning to a joinable std::thread terminates the
    // process.
    worker = std::thread([this, given] { backUp(given); });
    return NdmpError::none;
}

bool Session::get(std::span<std::byte> bytes)
{
    if (isUnwanted) return false;
    if (isLocal) return mover.get(bytes);
    // A receive may bring fewer bytes than asked for, so the loop goes on behind them; 0 bytes
    // mean that the sender has closed.
    for (std::size_t got = 0; !bytes.empty(); bytes = bytes.subspan(got))
        if (data.receive(bytes, {}, got) || got == 0) return false;
    return true;
}

static bool isIn(const std::string& path, const std::string& folder)
{
    // The slash keeps neighbours apart: a/bc is not in a/b, but a/b/c is.
    return folder.empty() || path == folder || path.starts_with(folder + "/");
}

void Session::restore(const Values& given, const std::vector<Wanted>& wanted)
{
    // Over a socket the client has to make the mover send from this offset; a local mover is moved
    // by seek() instead.
    const auto ask = [this](std::uint64_t offset) {
        if (!isLocal) post(NdmpMessage::notifyDataRead, XdrWriter().number64(offset).number64(~0ULL));
    };
    const Wanted* before = nullptr;
    bool hasPassed = false;
    // Tells where an entry goes; an empty path skips it. The first matching request counts. For a
    // request docs with target /fs/new, the entry docs/a/b goes to a/b below the folder of
    // /fs/new.
    const auto place = [&](const std::string& path, std::uint64_t node) -> std::string {
        for (const Wanted& one : wanted) {
            if (!isIn(path, one.path)) continue;
            before = &one;
            // The same path can belong to another file than the one asked for, so a known node has
            // to match as well.
            const bool isOther = path == one.path && one.node && one.node != ~0ULL && one.node != node;
            if (isOther) return {};
            if (path == one.path) return folderOf(one.target);
            return fs::path(folderOf(one.target)) /
                   fs::path(path).lexically_relative(one.path.empty() ? "." : one.path);
        }
        // With a single request, the first entry outside it after one inside means that the rest
        // of the backup need not be read; several requests can lie anywhere, so those read to the
        // end.
        hasPassed = before != nullptr;
        return {};
    };
    const auto level = given.find("LEVEL");
    FilerRestore restoring([this](std::span<std::byte> bytes) { return get(bytes); }, place,
                           level != given.end() && level->second != "0");
    // Only a single request with a known position can start in the middle; several may come in any
    // order, so they start at 0.
    const std::uint64_t begin = wanted.size() == 1 && wanted[0].position != ~0ULL ? wanted[0].position : 0;
    ask(begin);
    if (isLocal && !mover.seek(begin)) return halt(false);
    FilerRestore::Result step = FilerRestore::one;
    while (step == FilerRestore::one && !(hasPassed && wanted.size() == 1)) step = restoring.next();
    if (filer.breaks == "file" && !wanted.empty())
        post(NdmpMessage::logFile, XdrWriter().text("/" + wanted[0].path).number(2));
    halt(step != FilerRestore::failed);
}

NdmpError Session::startRecover(Arguments& in, XdrWriter&)
{
    const Values given = takeValues(in);
    std::vector<Wanted> wanted;
    for (std::uint32_t count = in.number(); count && in.isComplete(); count--) {
        Wanted one;
        // Paths come with a leading slash, which the dump's own paths lack.
        one.path = std::string(in.text()).substr(1);
        one.target = in.text();
        // With the name x, a target /fs/dir becomes /fs/dir/x. Without a name, versions before 4
        // append the path asked for, and later ones take the target as it is.
        if (const std::string name(in.text()); !name.empty())
            one.target += "/" + name;
        else if (version < 4)
            one.target += "/" + one.path;
        (void)in.text();
        one.node = in.number64();
        one.position = in.number64();
        wanted.push_back(one);
    }
    if (in.text() != (filer.kind.tellsPaths ? "tar" : "dump")) return NdmpError::illegalArguments;
    worker = std::thread([this, given, wanted] { restore(given, wanted); });
    return NdmpError::none;
}

void Session::endWork()
{
    // The order matters: the flag stops new transfers, the shutdowns and end() wake a worker that
    // is blocked on a socket, in accept or in the mover, and only then can join() return. The flag
    // is cleared for the next job.
    isUnwanted = true;
    if (data.isOpen()) data.shutdown();
    if (moverListening.isOpen()) moverListening.shutdown();
    mover.end();
    if (worker.joinable()) worker.join();
    isUnwanted = false;
}

NdmpError Session::abortData(Arguments&, XdrWriter&)
{
    endWork();
    return NdmpError::none;
}
NdmpError Session::stopData(Arguments&, XdrWriter&)
{
    endWork();
    data = {};
    return NdmpError::none;
}

NdmpError Session::values(Arguments&, XdrWriter& out)
{
    out.number(static_cast<std::uint32_t>(result.size()));
    for (const auto& [name, value] : result) out.text(name).text(value);
    return NdmpError::none;
}

// ---- Tapes and changers --------------------------------------------------------------------------------------------

static NdmpError errorOf(int code)
{
    switch (code) {
    case compOk:
        return NdmpError::none;
    case compTapemark:
    case compEndOfData:
        return NdmpError::endOfFile;
    case compEndOfMedium:
        return NdmpError::endOfMedium;
    case compNoMedium:
        return NdmpError::noTapeLoaded;
    case compWriteProtected:
        return NdmpError::writeProtected;
    default:
        return NdmpError::inputOutput;
    }
}

static const std::string* find(const std::vector<std::string>& devices, const char* prefix, std::string_view name)
{
    for (std::size_t i = 0; i < devices.size(); i++)
        if (name == prefix + std::to_string(i)) return &devices[i];
    return nullptr;
}

NdmpError Session::openTape(Arguments& in, XdrWriter&)
{
    const std::string* const device = find(filer.kind.drives, "rst", in.text());
    if (!device) return NdmpError::noDevice;
    if (tape) return NdmpError::deviceOpened;
    // In raw mode no drive is opened for data; runTape() opens its link with the first command.
    const bool isRaw = in.number() == 2;
    if (!isRaw && TapeDrive::open(*device, mover.drive)) return NdmpError::deviceBusy;
    const int code = isRaw ? int{compOk} : mover.drive->testReady();
    if (code)
        mover.drive.reset();
    else
        tape = device;
    return errorOf(code);
}

NdmpError Session::closeTape(Arguments&, XdrWriter&)
{
    link.reset();
    mover.drive.reset();
    return std::exchange(tape, nullptr) ? NdmpError::none : NdmpError::deviceNotOpen;
}

// Runs a SCSI command, for which the drive is opened in another way than for data.
NdmpError Session::runTape(Arguments& in, XdrWriter& out)
{
    int error = 0;
    // The drive for data is given up for the link, which then stays until closeTape(). Moving data
    // again needs a close and a new open, because openTape() refuses while tape is set.
    mover.drive.reset();
    if (tape && !link && (!virtualOpen(*tape, link, error) || error)) return NdmpError::deviceBusy;
    return run(link.get(), in, out);
}

NdmpError Session::moveTape(Arguments& in, XdrWriter& out)
{
    enum : std::uint32_t { forwardMarks = 0, backwardMarks = 1, rewind = 4, writeMarks = 5, unload = 6 };
    if (!mover.drive) return NdmpError::deviceNotOpen;
    (void)POINT("filer.tape");
    const std::uint32_t operation = in.number();
    std::uint32_t count = in.number();
    int code = compIllegalRequest;
    if (operation == rewind) code = mover.drive->rewind();
    if (operation == writeMarks) code = mover.drive->writeTapemarks(count);
    if (operation == unload) code = mover.drive->unload();
    if (operation == forwardMarks)
        for (code = compOk; count && !code; count--) {
            // Passes record by record until something else than a record comes. With files of 5
            // and 3 records and a count of 2 this takes 6 and 4 calls, the last of each meeting
            // the tapemark, which counts as success.
            while (!(code = mover.drive->spaceRecords(1))) {
            }
            if (code == compTapemark) code = compOk;
        }
    out.number(count);
    return errorOf(code);
}

NdmpError Session::writeTape(Arguments& in, XdrWriter& out)
{
    const std::string_view bytes = in.text();
    bool isNearEnd = false;
    const int code = mover.drive ? mover.drive->write(std::as_bytes(std::span(bytes)), isNearEnd) : compNoMedium;
    out.number(code ? 0 : static_cast<std::uint32_t>(bytes.size()));
    return errorOf(code);
}

NdmpError Session::readTape(Arguments& in, XdrWriter& out)
{
    std::vector<std::byte> block(std::min<std::uint32_t>(in.number(), 1 << 20));
    std::size_t size = 0;
    const int code = mover.drive ? mover.drive->read(block, size) : compNoMedium;
    out.text({reinterpret_cast<const char*>(block.data()), code ? 0 : size});
    return errorOf(code);
}

NdmpError Session::setRecordSize(Arguments& in, XdrWriter&)
{
    recordSize = in.number();
    return recordSize ? NdmpError::none : NdmpError::illegalArguments;
}

NdmpError Session::setWindow(Arguments& in, XdrWriter&)
{
    mover.windowBegin = in.number64();
    mover.windowSize = in.number64();
    return NdmpError::none;
}

NdmpError Session::listenMover(Arguments& in, XdrWriter& out)
{
    (void)in.number(); // the direction
    const std::uint32_t kind = in.number();
    if (!mover.drive) return NdmpError::deviceNotOpen;
    mover.begin(recordSize, breaksTape());
    out.number(kind);
    if (kind == local) return NdmpError::none;
    // Port 0 lets the system choose a free port, which the reply then reports.
    if (moverListening.listen(0)) return NdmpError::inputOutput;
    if (version >= 4) out.number(1);
    out.number(0x7F000001).number(moverListening.port());
    if (version >= 4) out.number(0);
    worker = std::thread([this] {
        std::vector<std::byte> piece(65536);
        std::size_t got = 0;
        // accept() also fails when endWork() shuts the listening socket down; the client still
        // hears that the mover has halted.
        if (moverListening.accept(data)) return moverEnded();
        mover.go();
        while (data.receive(piece, {}, got) == 0 && got > 0 && mover.put(std::span(piece).first(got))) {
        }
        (void)mover.finish();
        moverEnded();
    });
    return NdmpError::none;
}

NdmpError Session::connectMover(Arguments& in, XdrWriter&)
{
    (void)in.number(); // the direction
    if (!mover.drive) return NdmpError::deviceNotOpen;
    mover.begin(recordSize, breaksTape());
    return connectTo(in.number(), in);
}

NdmpError Session::readMover(Arguments&, XdrWriter&)
{
    mover.go();
    // Without a data socket the mover is local: restore() reads from it in its own worker, and
    // this only sets it going.
    if (!data.isOpen()) return NdmpError::none;
    worker = std::thread([this] {
        std::vector<std::byte> record(recordSize);
        // At a tapemark get() waits in the mover, so this ends when the client halts the mover,
        // when the receiver has closed, or after a tape error.
        while (mover.get(record) && data.send(record) == 0) {
        }
        data = {};
        moverEnded();
    });
    return NdmpError::none;
}

NdmpError Session::moverState(Arguments&, XdrWriter& out)
{
    if (version >= 4) out.number(0);
    out.number(mover.now()).number(0).number(0).number(static_cast<std::uint32_t>(recordSize)).number(mover.records);
    for (int i = 0; i < 5; i++) out.number64(0);
    out.number(0);
    return NdmpError::none;
}

NdmpError Session::continueMover(Arguments&, XdrWriter&)
{
    mover.go();
    return NdmpError::none;
}
NdmpError Session::endMover(Arguments&, XdrWriter&)
{
    mover.end();
    return NdmpError::none;
}

NdmpError Session::openChanger(Arguments& in, XdrWriter&)
{
    const std::string* const device = find(filer.kind.changers, "mc", in.text());
    int error = 0;
    if (!device) return NdmpError::noDevice;
    return virtualOpen(*device, changer, error) && !error ? NdmpError::none : NdmpError::deviceBusy;
}
NdmpError Session::closeChanger(Arguments&, XdrWriter&)
{
    changer.reset();
    return NdmpError::none;
}
NdmpError Session::changerState(Arguments&, XdrWriter& out)
{
    out.number(0).number(3).number(0);
    return changer ? NdmpError::none : NdmpError::deviceNotOpen;
}

NdmpError Session::runChanger(Arguments& in, XdrWriter& out)
{
    (void)POINT("filer.changer");
    return run(changer.get(), in, out);
}

NdmpError Session::run(ScsiLink* device, Arguments& in, XdrWriter& out)
{
    (void)in.number();
    (void)in.number();
    std::vector<std::byte> answer(std::min<std::uint32_t>(in.number(), 1 << 20));
    const std::string_view cdb = in.text(), sent = in.text();
    if (cdb.starts_with('\x08')) (void)POINT("filer.label"); // a label is being read
    if (!device) return NdmpError::deviceNotOpen;
    ScsiReply reply;
    ScsiCommand command{.cdb = std::as_bytes(std::span(cdb))};
    if (sent.empty())
        command.in = answer;
    else
        command.out = std::as_bytes(std::span(sent));
    // Only a failed execute() is an error here; the device's own status and sense go back for the
    // client to judge.
    if (device->execute(command, reply)) return NdmpError::inputOutput;
    out.number(reply.status).number(sent.empty() ? 0 : static_cast<std::uint32_t>(reply.bytes));
    out.text({reinterpret_cast<const char*>(answer.data()), sent.empty() ? reply.bytes : 0});
    out.text({reinterpret_cast<const char*>(reply.sense.data()), reply.sense.size()});
    return NdmpError::none;
}

// Each message needs a single row, as run() goes through the whole table and would call both
// functions of a double one.
const Session::Row Session::rows[] = {
    {NdmpMessage::connectOpen, &Session::openConnection, true},
    {NdmpMessage::configGetServerInfo, &Session::serverInfo, true},
    {NdmpMessage::configGetAuthAttr, &Session::authAttribute, true},
    {NdmpMessage::connectClientAuth, &Session::signOn, true},
    {NdmpMessage::configGetHostInfo, &Session::hostInfo},
    {NdmpMessage::configGetButypeInfo, &Session::backupTypes},
    {NdmpMessage::configGetFsInfo, &Session::fileSystems},
    {NdmpMessage::configGetTapeInfo, &Session::tapeInfo},
    {NdmpMessage::configGetScsiInfo, &Session::changerInfo},
    {NdmpMessage::dataConnect, &Session::connectData},
    {NdmpMessage::dataStartBackup, &Session::startBackup},
    {NdmpMessage::dataStartRecover, &Session::startRecover},
    {NdmpMessage::dataAbort, &Session::abortData},
    {NdmpMessage::dataStop, &Session::stopData},
    {NdmpMessage::dataGetEnv, &Session::values},
    {NdmpMessage::tapeOpen, &Session::openTape},
    {NdmpMessage::tapeClose, &Session::closeTape},
    {NdmpMessage::tapeMtio, &Session::moveTape},
    {NdmpMessage::tapeWrite, &Session::writeTape},
    {NdmpMessage::tapeRead, &Session::readTape},
    {NdmpMessage::tapeExecuteCdb, &Session::runTape},
    {NdmpMessage::moverGetState, &Session::moverState},
    {NdmpMessage::moverSetRecordSize, &Session::setRecordSize},
    {NdmpMessage::moverSetWindow, &Session::setWindow},
    {NdmpMessage::moverRead, &Session::readMover},
    {NdmpMessage::moverConnect, &Session::connectMover},
    {NdmpMessage::moverListen, &Session::listenMover},
    {NdmpMessage::moverContinue, &Session::continueMover},
    {NdmpMessage::moverAbort, &Session::endMover},
    {NdmpMessage::moverClose, &Session::endMover},
    {NdmpMessage::moverStop, &Session::endMover},
    {NdmpMessage::scsiOpen, &Session::openChanger},
    {NdmpMessage::scsiClose, &Session::closeChanger},
    {NdmpMessage::scsiGetState, &Session::changerState},
    {NdmpMessage::scsiExecuteCdb, &Session::runChanger},
    {},
};

// ---- The file server -----------------------------------------------------------------------------------------------

TestFiler::TestFiler(Kind given) : kind(std::move(given))
{
    if (listening.listen(0)) std::abort();
    server = std::thread([this] { serve(); });
}

void TestFiler::serve()
{
    for (Socket next; listening.accept(next) == 0;) {
        const Locked lock(mutex);
        Session& session = sessions.emplace_back();
        session.socket = std::move(next);
        // The thread keeps a reference to its element, so the elements must stay where they are
        // while others are added. ::Session is the class above, which talks to the client; the
        // Session of TestFiler holds the socket and the thread. The former is destroyed, with its
        // worker joined, before the shutdown.
        session.thread = std::thread([this, &session] {
            ::Session(*this, session.socket).run();
            session.socket.shutdown();
        });
    }
}

TestFiler::~TestFiler()
{
    // First the accepting thread ends, so that no session is added any more.
    listening.shutdown();
    server.join();
    const Locked lock(mutex);
    // All sockets are shut down before the first join, since one session may be waiting for data
    // from another.
    for (Session& session : sessions) session.socket.shutdown();
    for (Session& session : sessions) session.thread.join();
}

void TestFiler::write(const std::string& fileSystem, const std::string& path, const std::string& text) const
{
    const fs::path file = disk.path() + fileSystem + "/" + path;
    fs::create_directories(file.parent_path());
    std::ofstream(file, std::ios::binary) << text;
}

void TestFiler::remove(const std::string& fileSystem, const std::string& path) const
{
    fs::remove_all(disk.path() + fileSystem + "/" + path);
}

void TestFiler::clear(const std::string& fileSystem) const
{
    fs::remove_all(disk.path() + fileSystem);
    fs::create_directories(disk.path() + fileSystem);
}

std::map<std::string, std::string> TestFiler::content(const std::string& fileSystem) const
{
    const fs::path root = disk.path() + fileSystem;
    std::map<std::string, std::string> files;
    for (const auto& one : fs::recursive_directory_iterator(root)) {
        std::ostringstream text;
        // An empty file sets failbit in text, which does no harm: str() still gives an empty
        // string, and text is new for each entry.
        if (!one.is_directory()) text << std::ifstream(one.path(), std::ios::binary).rdbuf();
        // Folders end in a slash and have no text: a file b in folder a gives a/ and a/b.
        files[one.path().lexically_relative(root).string() + (one.is_directory() ? "/" : "")] = text.str();
    }
    return files;
}
