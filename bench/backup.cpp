// A small backup client, to try a server with and to measure it:
//
//     bench/backup SERVER[:PORT] NODE FOLDER        backs the folder up, but for what has not changed
//     bench/backup SERVER[:PORT] NODE FOLDER TO     restores it into another folder
//
// Names, attributes, links and contents come back as they were.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>

#include "buildfolder.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "node/node.h"
#include "output/repository.h"
#include "platform/clock.h"
#include "session/data/smdata.h"
#include "session/methods/tcp_private.h"
#include "session/verbs/smtrans_private.h"
#include "support/client.h"

namespace fs = std::filesystem;

namespace
{
[[noreturn]] void fail(const std::string& what)
{
    std::fprintf(stderr, "%s\n", what.c_str());
    std::exit(1);
}
void need(bool works, const char* what)
{
    if (!works) fail(std::string("It failed to ") + what + ".");
}
// The message takes its reason from errno, so call this straight after the system call that may
// have failed.
void needFile(bool works, const std::string& path)
{
    if (!works) fail(path + " cannot be used: " + std::strerror(errno) + ".");
}
void needSession(bool isServed)
{
    if (!isServed) fail("The server has ended the session. Its messages tell why: QUERY ACTLOG shows them.");
}

// The words complete the sentence that needAccepted begins. Reasons without a case of their own
// get the general text, so an unlisted one still gives a message.
const char* wordsFor(int reason)
{
    switch (reason) {
    case nodeNoMountPoint:
    case nodeMountLimit:
        return "the node already uses as many mount points as it may, or needs more than MAXNUMMP allows it";
    case nodeTooLarge:
        return "a file is too large for its storage pools";
    case nodeNoSpace:
        return "the storage pool has no space left";
    case nodeUnavailable:
    case nodeDataUnavailable:
        return "a volume or a drive that it needs cannot be used now";
    case nodeWriteFailed:
        return "the data could not be written";
    case nodeNoLogSpace:
        return "its recovery log is full";
    case nodeNoDbSpace:
        return "its database is full";
    case nodeNoDestination:
        return "the node's policy names no place for them";
    case nodeNotWritable:
        return "the storage pool does not exist, or nothing may be written there";
    case nodeReadFailed:
        return "the data could not be read";
    case nodeNoCopy:
        return "the copy in another storage pool cannot be written";
    default:
        return "something went wrong there";
    }
}

std::string wordsForSignOn(int code)
{
    switch (code) {
    case signOnUnknown:
        return "it is not registered";
    case signOnExpired:
        return "its password has expired, and UPDATE NODE gives it a new one";
    case signOnLocked:
        return "it is locked";
    case signOnNoRoom:
        return "too many others work there now";
    case signOnNotNow:
        return "no nodes may work there now";
    case signOnNoDbSpace:
        return "the database is full";
    case signOnNoLogSpace:
        return "the recovery log is full";
    default:
        return "docs/protocol.md tells what result " + std::to_string(code) + " means";
    }
}

// A reason of 0 means that the server has accepted; any other ends the program.
void needAccepted(int reason, const char* what)
{
    if (!reason) return;
    fail(std::string("The server refused ") + what + ": " + wordsFor(reason) +
         ". Its messages tell more: QUERY ACTLOG shows them.");
}

// ---- Files as the client describes them ----------------------------------------------------------------------------

struct Attributes { // kept with each object; the server does not look at them
    std::uint32_t mode = 0, owner = 0, group = 0;
    std::int64_t changedNs = 0;
    std::uint64_t size = 0;
    std::string link{};

    // The text is both what the server keeps and what backUp compares to find changes, so a new
    // format makes all files look changed. A file of 5 bytes may give "100644 1000 1000
    // 1700000000000000000 5 ", with the space at the end even when there is no link.
    std::string text() const
    {
        char numbers[128];
        std::snprintf(numbers, sizeof numbers, "%o %u %u %lld %llu ", mode, owner, group,
                      static_cast<long long>(changedNs), static_cast<unsigned long long>(size));
        return numbers + link;
    }
    static Attributes of(std::string_view text)
    {
        Attributes read;
        long long changed = 0;
        unsigned long long size = 0;
        int end = 0;
        const std::string all(text);
        // %n puts the position after the size into end. The link begins one character later and is
        // taken whole, so that spaces in its target survive. The min below keeps the start within
        // the text.
        std::sscanf(all.c_str(), "%o %u %u %lld %llu%n", &read.mode, &read.owner, &read.group, &changed, &size, &end);
        read.changedNs = changed;
        read.size = size;
        read.link = all.substr(std::min<std::size_t>(static_cast<std::size_t>(end) + 1, all.size()));
        return read;
    }
};

Attributes attributesOf(const std::string& path)
{
    struct stat status {
    };
    // lstat describes a link itself and not what it points to.
    needFile(lstat(path.c_str(), &status) == 0, path);
    Attributes read{status.st_mode, status.st_uid, status.st_gid,
                    status.st_mtim.tv_sec * 1'000'000'000LL + status.st_mtim.tv_nsec};
    // Other kinds keep size 0, so store sends no contents for folders, links and pipes.
    if (S_ISREG(status.st_mode)) read.size = static_cast<std::uint64_t>(status.st_size);
    if (S_ISLNK(status.st_mode)) read.link = fs::read_symlink(path).string();
    return read;
}

struct Stored {
    std::uint64_t id = 0;
    std::string attributes{};
};

// ---- The client ----------------------------------------------------------------------------------------------------

class BackupClient
{
public:
    // The session is ready for use when the constructor returns, since each failure on the way
    // ends the program. Sign-on comes first, then the proof of the password. In this body, node is
    // the parameter as it was typed; later verbs carry the member in upper case.
    BackupClient(Connection connection, const std::string& ownAddress, const std::string& node,
                 const std::string& folder)
        : client(std::move(connection)), node(strUpper(node)), fsName(folder)
    {
        const char* const password = std::getenv("KORB_PASSWORD");
        FunctionMap functions = newClient;
        for (const int function : {7, 31}) functions.set(static_cast<Capability>(function)); // large verbs, long names
        const int code = client.signOn(
            {.name = node, .functions = functions, .hostName = socketHostName(), .hostAddress = ownAddress});
        needSession(code >= 0);
        if (code != signOnAccepted && code != signOnAfterCancel)
            fail("The server does not let node " + node + " in: " + wordsForSignOn(code) + ".");
        const AuthVerdict verdict = client.prove(password ? password : "");
        // A verdict that equals the default value means that the session has ended, which is told
        // apart from a wrong password.
        needSession(verdict != AuthVerdict{});
        if (verdict != AuthVerdict::accepted) fail("The password is wrong: is the node's in KORB_PASSWORD?");
        client.sess.funcMap = functions;
    }

    // The folder is one of the node's filespaces; false: it has never been backed up.
    bool findFs()
    {
        VerbBuilder question(VB_FSQry);
        question.set(vb::FSQry::node, node).set(vb::FSQry::name, EncodePattern(fsName));
        ask(std::move(question));
        // All answers must be heard up to the end verb, or the next question would read what is
        // left of this one. The number stays 0 if none came.
        for (Verb answer = hear(); !isEnd(answer); answer = hear()) fsNumber = answer[vb::FSQryResp::fsId];
        return fsNumber != 0;
    }

    // Call this before store, forget and note: it also sets fsNumber, which they use. The result
    // is empty for a filespace that is not known yet. Its keys join both parts of the name and so
    // equal the names that backUp cuts from its paths.
    std::map<std::string, Stored> query()
    {
        std::map<std::string, Stored> found;
        if (!findFs()) return found;
        using namespace vb::BackQry;
        VerbBuilder question(VB_BackQry);
        const std::string all = EncodePattern("*");
        question.set(vb::BackQry::node, node).set(fsId, fsNumber).set(objType, 255).set(hl, all).set(ll, all);
        question.set(owner, all).set(state, 1);
        ask(std::move(question));
        for (;;) {
            const Verb answer = hear();
            if (isEnd(answer)) return found;
            need(answer.code() == VB_BackQryRespEnhanced3, "read the list of backups");
            namespace V = vb::BackQryRespEnhanced3;
            const std::span<std::byte> info = answer[V::objInfo];
            // The attributes are copied out of the verb into a string of their own, since the verb
            // lives only until the next answer.
            found[std::string(answer[V::hl]) + std::string(answer[V::ll])] = {
                answer[V::objId], {reinterpret_cast<const char*>(info.data()), info.size()}};
        }
    }

    // Names are given within the folder, with a slash in front of each part.
    void store(const std::string& name, const Attributes& attributes)
    {
        // The first object after an end opens a new transaction; for the others this does nothing.
        beginTxn();
        const bool isFolder = S_ISDIR(attributes.mode);
        const std::string info = attributes.text();
        // The slash goes with the last part: "/a/b.txt" becomes "/a" and "/b.txt", and "/b.txt"
        // becomes an empty first part and "/b.txt". The function forget must split names in the
        // same way to reach the same object.
        const std::size_t end = name.rfind('/');
        namespace V = vb::BackInsNormEnhanced;
        VerbBuilder insert(VB_BackInsNormEnhanced);
        insert.set(V::node, node).set(V::filespace, fsName).set(V::objType, isFolder ? 2 : 1);
        insert.set(V::hl, name.substr(0, end)).set(V::ll, name.substr(end)).set(V::mgmtClass, "DEFAULT");
        insert.set(V::objInfo, std::as_bytes(std::span(info))).set(V::size, attributes.size);
        needSession(SmSendVerb(client.sess, insert) == 0);
        // The insert has announced the size, so exactly as many bytes must follow it.
        if (attributes.size) sendContents(fsName + name, attributes.size);
        bytes += attributes.size;
        // The limits are checked after a whole object, so a file is never divided between
        // transactions. A transaction may thus exceed 256 MiB by almost the size of its last file.
        if (++inTxn == most || bytes - bytesBefore > mostBytes) endTxn();
    }
    void forget(const std::string& name, const Attributes& attributes)
    {
        beginTxn();
        const std::size_t end = name.rfind('/');
        namespace V = vb::BackDel;
        VerbBuilder gone(VB_BackDel);
        gone.set(V::fsId, fsNumber).set(V::objType, S_ISDIR(attributes.mode) ? 2 : 1).set(V::copyGroupId, 1);
        gone.set(V::hl, name.substr(0, end)).set(V::ll, name.substr(end));
        needSession(SmSendVerb(client.sess, gone) == 0);
        // Deletions carry no contents, so only their number counts here.
        if (++inTxn == most) endTxn();
    }
    // The next files are on their way while the server commits these.
    void endTxn()
    {
        if (!inTxn) return;
        // The answer to the transaction before is taken first. So at most one end is unanswered at
        // a time, and each answer belongs to a known transaction.
        awaitAnswer();
        VerbBuilder end(VB_EndTxn);
        needSession(client.send(std::move(end.set(vb::EndTxn::vote, 1))));
        isAwaiting = true;
        inTxn = 0;
        // The next transaction measures its contents from here, while the total goes on for the
        // report.
        bytesBefore = bytes;
    }
    void awaitAnswer()
    {
        // The flag is cleared as it is read, so a second call returns at once instead of waiting
        // for an answer that will not come.
        if (!std::exchange(isAwaiting, false)) return;
        const Verb answer = hear();
        need(answer.code() == VB_EndTxn, "hear whether the files are stored");
        needAccepted(answer[vb::EndTxn::reason], "the files");
    }

    // The files come back without a name that is looked at here. They are matched by position, so
    // ids and files must follow the same order.
    void restore(const std::vector<std::pair<std::string, Stored>>& files, const std::string& to)
    {
        std::vector<std::byte> ids;
        for (const auto& [name, stored] : files) {
            const std::uint64_t id = bytes::big(stored.id);
            const auto* const from = reinterpret_cast<const std::byte*>(&id);
            // Each id takes eight bytes, so a full request of 4,000 ids holds 32,000 bytes of
            // them.
            ids.insert(ids.end(), from, from + sizeof id);
        }
        VerbBuilder request(VB_ObjRtrv);
        request.set(vb::ObjRtrv::repository, 11).set(vb::ObjRtrv::objIds, ids);
        ask(std::move(request));
        for (const auto& [name, stored] : files) receiveFile(to + name);
        // One end verb follows the last file and has to be taken off the session before anything
        // else is asked.
        need(isEnd(hear()), "end the restore");
    }
    void signOff() { client.send(VB_SignOff); }

    // The server tells its people when each filespace was backed up.
    enum Backup : std::uint16_t { begins = 8, isComplete = 16 };
    void note(Backup what)
    {
        // On a first backup query has found no number, so the filespace is added in a transaction
        // of its own and then looked up, because the update below needs its number.
        if (!fsNumber) {
            VerbBuilder add(VB_FSAdd);
            add.set(vb::FSAdd::name, fsName).set(vb::FSAdd::fsType, "FOLDER").set(vb::FSAdd::dirDelimiter, '/');
            change(std::move(add));
            need(findFs(), "find the new filespace");
        }
        VerbBuilder update(VB_FSUpd);
        change(std::move(update.set(vb::FSUpd::fsId, fsNumber).set(vb::FSUpd::updateFlags, what)));
    }

    static constexpr std::size_t mostIds = 4000;
    std::uint64_t bytes = 0;

private:
    // The answer is left to the caller, who must hear it up to its end.
    void ask(VerbBuilder question) { needSession(client.send(VB_BeginTxn) && client.send(std::move(question))); }
    void change(VerbBuilder filespace)
    {
        ask(std::move(filespace));
        // The call returns a negative number if the session has ended, 0 if the change is
        // accepted, and otherwise the reason for the refusal.
        const int reason = client.endTxn();
        needSession(reason >= 0);
        needAccepted(reason, "the filespace");
    }
    Verb hear()
    {
        const Verb answer = client.receive();
        needSession(static_cast<bool>(answer));
        return answer;
    }
    static bool isEnd(const Verb& answer) // of the answers to a question
    {
        // An empty result is a normal end of a question and not a failure. With any other reason
        // except 0, the program ends here, so true always means success.
        constexpr int nothingFound = 2;
        if (answer.code() != VB_EndTxn) return false;
        const int reason = answer[vb::EndTxn::reason];
        needAccepted(reason == nothingFound ? 0 : reason, "the request");
        return true;
    }
    void beginTxn()
    {
        VerbBuilder begin(VB_BeginTxn);
        if (!inTxn) needSession(SmSendVerb(client.sess, begin) == 0);
    }
    void sendContents(const std::string& path, std::uint64_t size)
    {
        const int file = open(path.c_str(), O_RDONLY);
        needFile(file >= 0, path);
        for (std::uint64_t left = size; left > 0;) {
            const auto count = static_cast<std::size_t>(std::min<std::uint64_t>(left, buffer.size()));
            // The size is already announced, so a file that has become shorter cannot be completed
            // and ends the program. Of a file that has grown, only the announced bytes are sent.
            if (read(file, buffer.data(), count) != static_cast<ssize_t>(count))
                fail(path + " changes while it is read.");
            std::array<std::byte, longVerbHeader> header{};
            // The length in the header counts the header too. Contents of 1,200,000 bytes go out
            // as three verbs with 524,288, 524,288 and 151,424 bytes. The header is passed as a
            // separate part, so the buffer holds contents only.
            verbWriteHeader(header.data(), VB_ExtendedData, header.size() + count);
            needSession(smSendParts(client.sess, header, std::span(buffer).first(count)));
            left -= count;
        }
        close(file);
    }
    void receiveFile(const std::string& path)
    {
        need(hear().code() == VB_BeginObjData, "get a file");
        const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
        needFile(file >= 0, path);
        needSession(SmBeginDataRecv(client.sess) == 0);
        // A part that does not fill the buffer is the last one. The start value only lets the loop
        // begin. Contents of exactly 1 MiB take two full parts and then an empty one.
        for (std::size_t got = buffer.size(); got == buffer.size();) {
            needSession(SmRecvNextData(client.sess, buffer, got) == 0);
            // A short write does not set errno, and needFile would otherwise report an old error.
            errno = ENOSPC; // when not all is written
            needFile(write(file, buffer.data(), got) == static_cast<ssize_t>(got), path);
            bytes += got;
        }
        close(file);
        const Verb end = hear();
        need(end.code() == VB_EndObjData, "get a whole file");
        // The server can report a failure after data has already arrived, so the file counts as
        // whole only after this check.
        needAccepted(end[vb::EndObjData::result], "a whole file");
    }

    static constexpr unsigned most = 250;
    static constexpr std::uint64_t mostBytes = 256 << 20;
    TestClient client;
    const std::string node, fsName;
    // 0 stands for a filespace that the server does not know yet.
    std::uint32_t fsNumber = 0;
    // This counts the objects in the open transaction; at 0, none is open.
    unsigned inTxn = 0;
    bool isAwaiting = false; // the end of the transaction before
    std::uint64_t bytesBefore = 0;
    // One buffer serves both directions, so a session sends or receives one file at a time.
    std::vector<std::byte> buffer = std::vector<std::byte>(512 * 1024);
};

// ---- Whole folders -------------------------------------------------------------------------------------------------

bool canComeBack(std::uint32_t mode) // sockets and devices belong to who has made them
{
    return S_ISREG(mode) || S_ISDIR(mode) || S_ISLNK(mode) || S_ISFIFO(mode);
}

// The map starts as everything the server holds, and each path that is still there is taken out of
// it. What is left has vanished from the folder and is forgotten at the end. Only new and changed
// objects are sent.
std::size_t backUp(BackupClient& client, const std::string& folder)
{
    std::map<std::string, Stored> old = client.query();
    client.note(BackupClient::begins);
    std::size_t sent = 0;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
        // The folder has no slash at its end, so the name keeps the one in front: "/home/joe/a/b"
        // in "/home/joe" gives "/a/b".
        const std::string name = entry.path().string().substr(folder.size());
        const Attributes attributes = attributesOf(entry.path().string());
        // A skipped path stays in the map. If a file was stored under that name before, it is
        // forgotten below.
        if (!canComeBack(attributes.mode)) continue;
        auto known = old.find(name);
        // Treating the object as unknown stores the new kind and leaves the old one in the map, to
        // be forgotten below.
        if (known != old.end() && S_ISDIR(Attributes::of(known->second.attributes).mode) != S_ISDIR(attributes.mode))
            known = old.end(); // a file and a folder are two objects
        // Mode, owner, group, time, size and link decide; contents are not read. A change that
        // keeps all of these goes unnoticed.
        const bool isSame = known != old.end() && known->second.attributes == attributes.text();
        // This must follow the comparison, which still reads the entry.
        if (known != old.end()) old.erase(known);
        if (isSame) continue;
        client.store(name, attributes);
        sent++;
    }
    for (const auto& [name, stored] : old) client.forget(name, Attributes::of(stored.attributes));
    // The last transaction is usually not full, so it is ended here. Its answer must be heard
    // before note asks anything, or note would take it for its own. Completion is noted only once
    // all files are accepted.
    client.endTxn();
    client.awaitAnswer();
    client.note(BackupClient::isComplete);
    return sent;
}

void setAttributes(const std::string& path, const Attributes& as)
{
    // The time is split for the system call: 1,700,000,000,250,000,000 ns become 1,700,000,000 s
    // and 250,000,000 ns.
    const timespec changed{as.changedNs / 1'000'000'000, as.changedNs % 1'000'000'000};
    const timespec times[] = {changed, changed};
    // Only root can usually give files away, so for other users a failure here is expected and
    // ignored.
    if (lchown(path.c_str(), as.owner, as.group) != 0 && geteuid() == 0) fail("The owner of a file cannot be set.");
    // The mode follows the owner, as a change of owner can clear the set-user-ID and set-group-ID
    // bits. Links are left out because chmod would change their target.
    if (!S_ISLNK(as.mode)) chmod(path.c_str(), as.mode & 07777);
    utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

void makeEmpty(const std::string& path)
{
    // No contents were sent for an empty file, so it is made here without asking the server.
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    needFile(file >= 0, path);
    close(file);
}

// A first pass makes folders, links, pipes and empty files and collects the files with contents.
// These are then fetched in groups, and attributes come last, when nothing more is written.
std::size_t restore(BackupClient& client, const std::string& to)
{
    const std::map<std::string, Stored> stored = client.query();
    if (stored.empty()) fail("Nothing is stored of this folder. Name it as it was when you backed it up.");
    std::vector<std::pair<std::string, Stored>> files;
    fs::create_directories(to);
    for (const auto& [name, one] : stored) { // folders come before what is in them
        const Attributes as = Attributes::of(one.attributes);
        if (S_ISLNK(as.mode) || S_ISFIFO(as.mode)) fs::remove(to + name); // of a restore that was interrupted
        if (S_ISDIR(as.mode))
            fs::create_directories(to + name);
        else if (S_ISLNK(as.mode))
            fs::create_symlink(as.link, to + name);
        else if (S_ISFIFO(as.mode))
            needFile(mkfifo((to + name).c_str(), 0600) == 0, to + name);
        else if (as.size == 0)
            makeEmpty(to + name);
        else
            files.emplace_back(name, one);
    }
    std::sort(files.begin(), files.end(), [](const auto& a, const auto& b) { return a.second.id < b.second.id; });
    // 9,000 files are fetched in groups of 4,000, 4,000 and 1,000.
    for (std::size_t at = 0; at < files.size(); at += BackupClient::mostIds) {
        const auto first = files.begin() + static_cast<std::ptrdiff_t>(at);
        const std::size_t count = std::min(BackupClient::mostIds, files.size() - at);
        client.restore({first, first + static_cast<std::ptrdiff_t>(count)}, to);
    }
    // A path sorts before the paths within it, so going backwards reaches a folder last. Its final
    // mode thus cannot bar the way to what it holds.
    for (auto one = stored.rbegin(); one != stored.rend(); ++one) // a folder's time changes with what is put into it
        setAttributes(to + one->first, Attributes::of(one->second.attributes));
    return stored.size();
}
} // namespace

int main(int argc, char** argv)
{
    constexpr std::uint32_t patienceMs = 10'000, signOnSeconds = 30;
    if (argc < 4) fail("bench/backup SERVER[:PORT] NODE FOLDER [TO]");
    if (const std::string fault = outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"); !fault.empty())
        fail(fault);
    pkInitThreads();
    // Adding "/." and taking the parent gives one spelling with or without a slash at the end:
    // "data" and "data/" in "/home/joe" both become "/home/joe/data". The server knows the
    // filespace by this name, so a restore must arrive at the same one.
    const std::string server = argv[1],
                      folder = fs::absolute(argv[3] + std::string("/.")).lexically_normal().parent_path();
    const bool restores = argc > 4;
    if (!restores && !fs::is_directory(folder)) fail("There is no such folder: " + folder);
    const std::size_t colon = server.find(':');
    const std::string host = server.substr(0, colon),
                      port = colon == std::string::npos ? "1500" : server.substr(colon + 1);
    Socket socket;
    if (socketConnect(host, port, patienceMs, socket)) fail("No server answers at port " + port + " of " + host + ".");
    const std::string ownAddress = socketOwnAddress(socket);
    const auto connection = std::make_shared<TcpConnection>(std::move(socket), "Tcp/Ip", std::nullopt);
    connection->prepare(host);
    // The constructor waits for the server's answers, and a port that accepts connections but
    // never answers would hold it forever. The alarm is switched off after sign-on, so a long
    // backup is not cut short.
    std::signal(SIGALRM, [](int) { fail("No client is served there: the options file tells the TCPPORT for them."); });
    alarm(signOnSeconds);
    BackupClient client(connection, ownAddress, argv[2], folder);
    alarm(0);
    // The time starts after sign-on, so the rates leave out connecting but include the query of
    // what is stored.
    const std::uint64_t start = clockMonotonicNs();
    std::size_t files = 0;
    try {
        files = restores ? restore(client, argv[4]) : backUp(client, folder);
    } catch (const fs::filesystem_error& error) {
        fail(error.path1().string() + " cannot be used: " + error.code().message() + ".");
    }
    const double seconds = static_cast<double>(clockMonotonicNs() - start) / 1e9;
    client.signOff();
    std::printf("%s %zu files with %.1f MB in %.2f s: %.0f files/s, %.0f MB/s\n", restores ? "Restored" : "Backed up",
                files, static_cast<double>(client.bytes) / 1e6, seconds, static_cast<double>(files) / seconds,
                static_cast<double>(client.bytes) / 1e6 / seconds);
}
