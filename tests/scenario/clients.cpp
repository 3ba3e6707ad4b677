// Lets many clients work with a server that is often disturbed, and checks that it loses and invents nothing:
//
//     korbclients [sessions] [seconds] [seed] [WORDS...]
//
// All files are in a new folder in /tmp or TMPDIR.
//
//     pools             a small disk pool, which migrates to FILE volumes and has copies there
//     shred             deleted data of the disk pool is overwritten
//     full              small volumes
//     crowded           a small database and a small log
//     calm              no disturbances
//     powercut=FILE     disturbs by power failures, not by kills; FILE is a library that loses what is not synced
//     rounds=COUNT      needs pools; at the end each process that moves or copies data is begun COUNT times, and each
//                       time the server is killed
//     only=WORD         limits the rounds to processes with the word in their name
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <map>
#include <random>
#include <set>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "buildfolder.h"
#include "kernel/options.h"
#include "kernel/optiontable.h"
#include "kernel/pattern.h"
#include "kernel/pkthread.h"
#include "messages/bitfile.h"
#include "messages/inventory.h"
#include "node/nodesession.h"
#include "output/repository.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/socket.h"
#include "scenario/versionmodel.h"
#include "session/methods/tcp.h"
#include "support/adminclient.h"

namespace
{
// Client n belongs to node n / 3, so clients 0, 1 and 2 share NODE0. The constructor of Client
// picks the owner with number % sessionsOfNode, so sessionsOfNode must not get larger than the
// list of users.
constexpr int volumeCount = 3, sessionsOfNode = 3;
constexpr const char* users[] = {"mary", "bob", "zoe"}; // of each node
const std::string nodePassword = "secret", adminPassword = "admins";

struct Settings {
    int sessions = 12, seconds = 15;
    unsigned seed = static_cast<unsigned>(getpid());
    bool isFull = false, isCrowded = false, isCalm = false, usesPools = false, shreds = false;
    int rounds = 0;
    std::string only{};
    std::string powercut{};
} settings;

pid_t server = 0;
std::string folder, port;

// Ends the whole program from whichever thread finds a fault. The exchange lets one thread
// through, and another that fails meanwhile waits in pause() until the process is gone. The server
// is killed first, the folder stays for inspection, and _Exit skips destructors that other threads
// may still need.
[[noreturn]] void fail(const std::string& what)
{
    static std::atomic<bool> hasFailed{false};
    if (hasFailed.exchange(true)) pause(); // only the first failure is reported
    std::fprintf(stderr, "%s\nseed %u, see %s\n", what.c_str(), settings.seed, folder.c_str());
    if (server) kill(server, SIGKILL);
    std::_Exit(1);
}
void must(bool works, const std::string& what)
{
    if (!works) fail("It failed to " + what + ".");
}

// ---- Disturbances of the server ------------------------------------------------------------------------------------

// `disturbanceCount` is odd during a disturbance.
std::atomic<unsigned> disturbanceCount{0}, starts{0};
std::atomic<bool> ends{false};

// The counter goes up at both ends of a disturbance, so it is odd while one runs. This holds as
// long as disturbances do not overlap: two at once would make it even again. They are begun on the
// main thread, one after the other.
struct Disturbance {
    Disturbance() { disturbanceCount++; }
    ~Disturbance() { disturbanceCount++; }
};
// Remembers the counter at its construction, so it must be made before the request whose answer it
// is to judge. With before == 4, lasts() is true as long as the counter is 4. If it is 5 or 6 by
// then, a disturbance has begun and perhaps ended, and a refusal proves nothing. With before == 5
// it is false from the start.
class Calm
{
public:
    bool lasts() const { return before % 2 == 0 && before == disturbanceCount; }

private:
    const unsigned before = disturbanceCount;
};

// ---- Stored data ----------------------------------------------------------------------------------------------------

// The content of a version is a part of the noise.
constexpr std::size_t largest = 4 << 20;
std::vector<std::byte> noise(32 << 20);
// Computes the expected bytes from the version's number, so no client has to keep what it stored.
// Version 1 begins at byte 4099, and version 1000001 at 1000001 * 4099 % 29360128 = 17946307. The
// product is made with 64 bits because it exceeds 32 bits from version 1047808 on or so.
std::span<const std::byte> contentOf(std::uint32_t number, std::uint64_t size)
{
    return std::span(noise).subspan(std::uint64_t{number} * 4099 % (noise.size() - largest), size);
}

// ---- Versions to delete --------------------------------------------------------------------------------------------

// A client only marks versions as deleted; an administrator removes them.
PkMutex wasteMutex("waste");
// Filled by Client::accept on the clients' threads and emptied by deleteMarkedObjects on the main
// thread.
std::vector<std::uint64_t> waste GUARDED_BY(wasteMutex); // ids

// ---- Objects of other sessions -------------------------------------------------------------------------------------

// Sessions of a node also read each other's objects.
struct Seen {
    int node = 0;
    std::uint64_t id = 0, size = 0;
    std::uint32_t version = 0;
};
PkMutex seenMutex("seen");
// A fixed table in which note() overwrites a random slot, so it cannot grow. All nodes share it,
// and peek() skips slots of other nodes. A slot with id 0 has not been filled yet.
std::vector<Seen> seen GUARDED_BY(seenMutex) = std::vector<Seen>(256);

AdminReply command(const std::string& text);

// ---- A client ------------------------------------------------------------------------------------------------------

struct Lost { // the session has ended
    int line = 0;
};
// Turns a failed step with the server into a Lost, which Client::attempt catches. As a default
// argument, __builtin_LINE gives the line of the caller, so the report names the step that failed
// and not this function.
void need(bool works, int line = __builtin_LINE())
{
    if (!works) throw Lost{line};
}

// One client with its own thread, random numbers and folder on the server. It keeps a model of
// what the server must have: transactions change the copy `next`, which becomes the model when the
// server confirms them. If the answer is lost, `doubt` holds the second possible state until
// compare() finds out which one is true. All this outlives the session, so a new session goes on
// where the last one broke off.
class Client
{
public:
    // Client 1 gets the filespace /own1 and no owner; client 2 gets /data and the owner zoe;
    // client 10 gets /data without an owner, since 10 % 5 is 0. The initializer of owner reads
    // fsName, so fsName must stay declared before owner.
    explicit Client(int number)
        : number(number), random(settings.seed * 1000 + static_cast<unsigned>(number)),
          node("NODE" + std::to_string(number / sessionsOfNode)),
          fsName(number % 4 == 1 ? "/own" + std::to_string(number) : "/data"),
          owner(fsName == "/data" && number % 5 ? users[number % sessionsOfNode] : "")
    {
        enterFolder();
    }
    void run();
    void removeAll();

    // Counts stored and restored content together. The main thread reads this and the outcomes
    // after the client's thread has been joined, so neither needs a lock.
    std::uint64_t bytes = 0;
    std::map<int, unsigned> outcomes; // of transactions, by the server's reason

private:
    void attempt(const std::function<void()>& work);
    void enter();
    std::uint32_t findFs();
    void addFs();
    void dropFs();
    void enterFolder();
    int takeAnswer();
    void dropFiles();
    void vanish();
    void misbehave();

    void transact();
    void change();
    void store(bool isArchive);
    void sendContent(std::uint32_t version, std::uint64_t size);
    void removeVersion(std::uint32_t version);
    void takeOutcome(int reason, bool isCalm);
    void accept(Model next);

    Model query();
    int queryBackups(Model& found);
    int queryArchives(Model& found);
    void note(Model& found, std::span<const std::byte> info, Version version, std::uint64_t id);
    void compare();

    void restore(bool all);
    void restoreSome(const std::vector<std::uint32_t>& wanted, bool isArchive);
    int receive(std::vector<std::byte>& data);
    void receive(std::uint32_t version, std::uint64_t from, std::uint64_t size, const Calm& sinceRequest);
    int askForActive(std::uint8_t mode);
    void restoreActive();
    void peek();

    // Gives 0 to sides - 1. Sides must not be 0, so callers that roll the size of a container
    // check first that it is not empty.
    unsigned roll(unsigned sides) { return static_cast<unsigned>(random()) % sides; }
    // With just 12 names per folder, a new backup often meets an active version of the same name
    // and replaces it.
    std::string someName() { return "/f" + std::to_string(roll(12)); }

    const int number;
    std::mt19937 random;
    const std::string node, fsName, owner; // owner: a user of the node; empty: all of them
    std::string path;
    unsigned folderCount = 0;
    std::unique_ptr<TestClient> peer;
    std::string session; // the session's name in the server's output
    unsigned sessionCount = 0, weatherAtSignOn = 0;
    // droppedFs is the id of a filespace whose deletion is not finished, or 0. fewClass is the id
    // of the second management class, which is 0 until a query shows a version bound to it.
    // lastVersion goes on counting over folders and sessions, so a number is not used twice.
    std::uint32_t fs = 0, droppedFs = 0, fewClass = 0, lastVersion = 0;
    bool mayVanish = true, takesLongVerbs = false, hasGrown = false; // hasGrown: an object was larger than announced

    // Between transactions, `next` has no meaning: transact(), dropFiles() and removeAll() set it
    // from the model before they use it.
    Model model, next;          // committed, and including the open transaction
    std::optional<Model> doubt; // perhaps committed
    std::string doubtfulSession;
    // Filled by note() from the server's answers. A version that was stored since the last query
    // has no entry, and removeVersion() leaves it alone.
    std::map<std::uint32_t, std::uint64_t> ids; // by version, if known

    bool isRestoring = false;         // a restore led by the server has not ended
    Date restoreTime{};               // names this restore to the server
    std::set<std::uint32_t> restored; // versions that it has brought and the client has confirmed
};

bool isServing() // without a server, tcpOpen would write a message
{
    Socket socket;
    return socketConnect("127.0.0.1", port, 1000, socket) == 0;
}

// Signs on with a new session and makes sure that the filespace exists. The counter is read before
// the connection is made, so a disturbance during the sign-on makes it differ, and attempt() does
// not take the loss for a fault.
void Client::enter()
{
    weatherAtSignOn = disturbanceCount;
    Connection connection = isServing() ? tcpOpen("127.0.0.1", port) : nullptr;
    need(static_cast<bool>(connection));
    peer = std::make_unique<TestClient>(std::move(connection));
    FunctionMap functions = newClient;
    // Three of four sessions take the longer data verbs; sendContent() chooses its verb by this,
    // so it must agree with the functions told to the server.
    takesLongVerbs = roll(4) != 0;
    functions.set(canExtendedData, takesLongVerbs);
    functions.set(knowsProgress, number % 3 != 2);
    // The name goes to the server as the platform, as "S7.2" for the second session of client 7.
    // hasEnded() finds the session by it, so it must differ for each sign-on.
    session = "S" + std::to_string(number) + "." + std::to_string(++sessionCount);
    const int answer = peer->signOn({.name = node, .functions = functions, .owner = owner, .platform = session});
    need(answer == signOnAccepted || answer == signOnAfterCancel);
    need(peer->prove(nodePassword) == AuthVerdict::accepted);
    peer->sess.funcMap = functions;
    addFs();
}

std::uint32_t Client::findFs() // returns the filespace's id, or 0
{
    VerbBuilder question(VB_FSQry);
    question.set(vb::FSQry::node, node).set(vb::FSQry::name, encodePattern(fsName));
    need(peer->send(VB_BeginTxn) && peer->send(std::move(question)));
    std::uint32_t found = 0;
    // Each answer before the EndTxn is one filespace. The check for an empty answer is what ends
    // the loop when the connection breaks, as no EndTxn would come then.
    for (Verb answer = peer->receive(); answer.code() != VB_EndTxn; answer = peer->receive()) {
        need(static_cast<bool>(answer));
        found = answer[vb::FSQryResp::fsId];
    }
    return found;
}

// Adds the filespace unless it exists. Waits while an older filespace of that name is being deleted.
void Client::addFs()
{
    // The id is taken from a query and not from the addition, so a successful addition is followed
    // by one more turn. A refusal is tried again after a short wait; a negative result counts as a
    // lost session.
    while (!(fs = findFs())) {
        VerbBuilder add(VB_FSAdd);
        add.set(vb::FSAdd::name, fsName).set(vb::FSAdd::fsType, "TEST").set(vb::FSAdd::dirDelimiter, '/');
        need(peer->send(VB_BeginTxn) && peer->send(std::move(add)));
        const int reason = peer->endTxn();
        need(reason >= 0);
        if (reason) pkDelayThread(20);
    }
}

// The server deletes the filespace in the background.
void Client::dropFs()
{
    // addFs() gives the id of the filespace that exists now. If the session broke off in an
    // earlier try, droppedFs still has the old id: with droppedFs == 5 and a new filespace 8, the
    // loop below is skipped and the new one is kept.
    addFs();
    if (!droppedFs) droppedFs = fs;
    // The deletion is asked for again until the name leads to another id. addFs() refreshes fs at
    // the end of each turn, which is what ends the loop.
    while (fs == droppedFs) {
        VerbBuilder drop(VB_FSDel);
        need(peer->send(VB_BeginTxn) && peer->send(std::move(drop.set(vb::FSDel::fsId, fs))));
        need(peer->endTxn() >= 0);
        pkDelayThread(20);
        addFs();
    }
    // Cleared last, so a loss before this point makes run() call dropFs() again. A doubtful
    // transaction was in the deleted filespace, so its outcome no longer matters.
    droppedFs = 0;
    doubt.reset();
    enterFolder();
}

// Goes on in an empty folder.
void Client::enterFolder()
{
    // Client 7 gets "/s7.1/" with 700 times x, then "/s7.2/" and so on; client 4 gets the short
    // "/s4.1". The count only rises, so what an old folder still holds cannot appear in a query
    // for the new one.
    path = "/s" + std::to_string(number) + "." + std::to_string(++folderCount) +
           (number % 4 == 3 ? "/" + std::string(700, 'x') : "");
    // Model and ids must be emptied together: an id without its version in the model would be of
    // no use, and the new folder begins with no versions.
    model = {};
    ids.clear();
}

int Client::takeAnswer() // to an EndTxn: the reason why it was undone, or 0
{
    const Verb answer = peer->receive();
    need(answer.code() == VB_EndTxn);
    return answer[vb::EndTxn::reason];
}

// Deletes this user's files. A new one in another folder is sent at once: it must be refused, or stay.
void Client::dropFiles()
{
    // Two transactions are sent before the first answer is read, so the file arrives while the
    // deletion is beginning. That takes a new folder first: the model is empty there, whatever the
    // deletion does to the old files.
    const Calm calm;
    const VerbBuilder drop = VerbBuilder(VB_FSDel).set(vb::FSDel::fsId, fs),
                      end = VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, 1);
    enterFolder();
    doubt = next = model; // without an answer, the deletion can still begin as long as the session exists
    doubtfulSession = session;
    need(peer->send(VB_BeginTxn) && peer->send(drop) && peer->send(end) && peer->send(VB_BeginTxn));
    store(false);
    // From here the new file may be there or not. compare() accepts either the empty model or this
    // one if the answers are lost.
    doubt = next;
    need(peer->send(end));
    // The answers come in the order of the transactions, so the deletion's must be taken first.
    // Once both are known there is nothing left to doubt.
    const int dropped = takeAnswer(), stored = takeAnswer();
    doubt.reset();
    // A restore that another session of the node runs may hold up the deletion. Any other refusal
    // counts as a fault if no disturbance came between.
    if (dropped && dropped != nodeRestoreRuns && calm.lasts())
        fail(path + ": a deletion was refused with reason " + std::to_string(dropped));
    takeOutcome(stored, calm.lasts());
}

// Closes the connection without a goodbye. Since peer is empty when Lost is thrown, attempt()
// knows that the client went by itself and reports nothing. It does not return to its caller.
void Client::vanish()
{
    peer.reset();
    throw Lost{};
}

// Sends bytes or a verb that do not fit the protocol, and leaves. The results of the sends are not
// checked, since the server may close the connection at once. Rows with fewer than 12 values are
// filled up with zeros, and all 12 bytes are sent.
void Client::misbehave()
{
    static constexpr std::uint8_t impossible[][12] = {{0, 3, 0x18, 0xA5},
                                                      {0xFF, 0xFF, 0x48, 0xA5},
                                                      {0, 0, 8, 0xA5, 0, 0, 1, 0, 0xFF, 0xFF, 0xFF, 0xFF},
                                                      {0, 12, 0x48, 0xA5, 11, 0, 0x7F, 0xFF, 0x7F, 0xFF, 0, 0}};
    static constexpr VerbCode misplaced[] = {VB_EndTxn, VB_BackDel, VB_ObjRtrv,
                                             VB_Data,   VB_SignOn,  VB_BackQryRespEnhanced3};
    if (roll(2)) peer->send(VB_BeginTxn);
    if (roll(2))
        peer->sendBytes(std::as_bytes(std::span(impossible[roll(4)])));
    else
        peer->send(misplaced[roll(6)]);
    vanish();
}

// ---- Transactions --------------------------------------------------------------------------------------------------

void Client::sendContent(std::uint32_t version, std::uint64_t size)
{
    const std::span<const std::byte> content = contentOf(version, size);
    const VerbCode code = takesLongVerbs ? VB_ExtendedData : VB_Data;
    // One object in 200 breaks off after half of its content. The transaction has no EndTxn then,
    // so nothing of it may be found later.
    if (mayVanish && roll(200) == 0) {
        peer->sendObject(content.first(size / 2), code);
        vanish();
    }
    need(peer->sendObject(content, code));
    bytes += size;
}

// Picks a limit and then a size below it. The limit 1 gives an empty file in one of eight cases,
// and limits that stand twice are taken twice as often. The result stays below `largest`, as
// contentOf() requires.
static std::uint64_t someSize(std::mt19937& random)
{
    static constexpr std::uint64_t limits[] = {1, 2000, 2000, 30'000, 30'000, 300'000, 300'000, largest};
    return random() % limits[random() % std::size(limits)];
}

// Sends one backup or archive within the open transaction and records it in `next`. It does not
// wait for an answer; whether the object stays is known with the EndTxn.
void Client::store(bool isArchive)
{
    // Each client has a million numbers of its own: the 17th version of client 4 is 4000017. More
    // than that would run into the numbers of the next client.
    const std::uint32_t id = static_cast<std::uint32_t>(number) * 1'000'000 + ++lastVersion;
    const Version stored{someName(), someSize(random), isArchive, !isArchive,
                         isArchive ? 0 : static_cast<int>(roll(2))};
    // The server keeps this text with the object, and readInfo() reads it back from queries and
    // restores. It is how a version is recognised, for example "4000017 2500".
    const std::string info = std::to_string(id) + " " + std::to_string(stored.size);
    // Now and then just half of the size is announced, so 5001 bytes are announced as 2500. Size 1
    // is left out because its half would be 0. takeOutcome() needs hasGrown, as a pool may then
    // lack the space for the rest.
    const bool grows = stored.size > 1 && roll(8) == 0;
    hasGrown |= grows;
    const std::uint64_t announced = grows ? stored.size / 2 : stored.size;
    struct Form { // what differs here between the insert verbs for backups and archives
        VerbCode code;
        VerbBlock info;
        VerbNumber<std::uint64_t> size;
    };
    static constexpr Form forms[] = {
        {VB_BackInsNormEnhanced, vb::BackInsNormEnhanced::objInfo, vb::BackInsNormEnhanced::size},
        {VB_ArchInsNorm, vb::ArchInsNorm::objInfo, vb::ArchInsNorm::size}};
    // The bool is the index, so the form for backups must stay first. The fields set through V
    // below are used for both verbs; what differs between them is in the form.
    const Form& form = forms[isArchive];
    namespace V = vb::ArchInsNorm;
    VerbBuilder insert(form.code);
    insert.set(V::version, 2).set(V::node, node).set(V::filespace, fsName).set(V::objType, 1);
    insert.set(V::hl, path).set(V::ll, stored.name).set(V::owner, owner).set(V::mgmtClass, rules[stored.rule].name);
    need(peer->send(std::move(insert.set(form.info, std::as_bytes(std::span(info))).set(form.size, announced))));
    // An empty object is sent as its insert verb alone, without any data verb.
    if (stored.size) sendContent(id, stored.size);
    next.store(id, stored);
}

// Marks a version as deleted, for archives by one of two verbs at random. The version goes from
// `next` at once, but its id reaches the waste list only when accept() takes over the committed
// state.
void Client::removeVersion(std::uint32_t version)
{
    const auto id = ids.find(version);
    if (id == ids.end()) return;
    const bool isArchive = next.versions.at(version).isArchive;
    if (isArchive && roll(2)) {
        need(peer->send(std::move(VerbBuilder(VB_ArchDel).set(vb::ArchDel::objId, id->second))));
    } else {
        VerbBuilder gone(VB_ObjectDel);
        gone.set(vb::ObjectDel::repository, isArchive ? 10 : 11).set(vb::ObjectDel::objId, id->second);
        need(peer->send(std::move(gone)));
    }
    next.remove(version);
}

// Up to 60 versions the roll has 20 sides: 0 to 9 is a backup, 10 to 12 an archive, 13 a change of
// the class, 14 and 15 a deactivation, and 16 to 19 a removal. Above 60 versions it has 60 sides,
// so 44 of 60 rolls are removals and the folder shrinks again.
void Client::change()
{
    const unsigned what = roll(next.versions.size() > 60 ? 60 : 20);
    if (what < 10 || next.versions.empty()) return store(false);
    if (what < 13) return store(true);
    if (what >= 16) return removeVersion(std::next(next.versions.begin(), roll(next.versions.size()))->first);
    const std::string name = someName();
    const Version* const active = next.findActive(name);
    if (!active) return;
    // Until a query has shown the id of the second class, a 13 falls through to the deactivation
    // below.
    if (what == 13 && fewClass) {
        const int rule = static_cast<int>(roll(2));
        VerbBuilder rebind(VB_BackRebind);
        rebind.set(vb::BackRebind::fsId, fs).set(vb::BackRebind::objType, 1).set(vb::BackRebind::copyGroupId, 1);
        rebind.set(vb::BackRebind::hl, path).set(vb::BackRebind::ll, name);
        need(peer->send(std::move(rebind.set(vb::BackRebind::mgmtClassId, rule ? fewClass : pmDefaultClass))));
        return next.rebind(name, rule);
    }
    VerbBuilder gone(VB_BackDel);
    gone.set(vb::BackDel::fsId, fs).set(vb::BackDel::objType, 1).set(vb::BackDel::copyGroupId, 1);
    need(peer->send(std::move(gone.set(vb::BackDel::hl, path).set(vb::BackDel::ll, name))));
    next.deactivate(name);
}

// Makes a committed state the model. A version that was in the old model and is not in the new one
// goes to the waste list, whether the client removed it or a rule on the number of versions did.
// The old entry stays in ids, but the test against the model keeps it from being listed twice.
void Client::accept(Model committed)
{
    const Locked lock(wasteMutex);
    for (const auto& [version, id] : ids)
        if (!committed.versions.contains(version) && model.versions.contains(version)) waste.push_back(id);
    model = std::move(committed);
}

// Takes over `next` if the transaction was committed; otherwise the model stays as it is. A
// refusal is a fault only in calm times, and only if its reason is not among those that the
// settings or other sessions can cause.
void Client::takeOutcome(int reason, bool isCalm)
{
    outcomes[reason]++;
    if (reason == nodeOk) return accept(std::move(next));
    const bool isClosed = fsName == "/data" && reason == nodeNoFs, // another user deletes files there
        isFull = (settings.isFull || (settings.usesPools && hasGrown)) &&
                 (reason == nodeNoSpace || reason == nodeWriteFailed), // a pool can be full or busy for a moment
        isCrowded = settings.isCrowded && (reason == nodeNoDbSpace || reason == nodeNoLogSpace);
    if (isCalm && reason != nodeByClient && !isClosed && !isFull && !isCrowded)
        fail(path + ": a transaction was refused with reason " + std::to_string(reason));
}

// Runs one transaction of 1 to 12 changes and lets it end in different ways: committed, withdrawn
// by the client, or cut off before or after the EndTxn is sent.
void Client::transact()
{
    const Calm calm;
    next = model;
    hasGrown = false;
    need(peer->send(VB_BeginTxn));
    for (unsigned i = roll(12) + 1; i > 0; i--) change();
    // No EndTxn has been sent here and doubt is empty, so the server must have kept nothing of
    // this transaction.
    if (mayVanish && roll(60) == 0) vanish();
    const bool aborts = roll(15) == 0;
    if (!aborts) {
        // Must be set before the EndTxn leaves: the server can commit and be killed before its
        // answer arrives. For a transaction to be withdrawn there is no doubt, since it must not
        // be there in any case.
        doubt = next;
        doubtfulSession = session;
    }
    if (mayVanish && roll(60) == 0) {
        peer->send(std::move(VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, aborts ? 2 : 1)));
        vanish();
    }
    const int reason = peer->endTxn(aborts ? 2 : 1);
    need(reason >= 0);
    if (aborts && reason == nodeOk) fail(path + ": a transaction was committed against its client's will");
    // Reached only with an answer. If the session was lost, need() has thrown above, and doubt
    // stays for compare().
    doubt.reset();
    takeOutcome(reason, calm.lasts());
}

// ---- Comparing -----------------------------------------------------------------------------------------------------

// Reads a version's number and size.
static std::pair<std::uint32_t, std::uint64_t> readInfo(std::span<const std::byte> info)
{
    // The copy gives sscanf the zero at the end that the server's bytes need not have.
    const std::string text(reinterpret_cast<const char*>(info.data()), info.size());
    unsigned about = 0;
    unsigned long long size = 0;
    if (std::sscanf(text.c_str(), "%u %llu", &about, &size) != 2) fail("What is \"" + text + "\"?");
    return {about, size};
}

// Adds one answer of a query to the state found. The size comes from the text that the client
// stored with the object. If the number is already there, the server holds a version twice.
void Client::note(Model& found, std::span<const std::byte> info, Version version, std::uint64_t id)
{
    const auto [about, size] = readInfo(info);
    version.size = size;
    if (!found.versions.emplace(about, version).second) fail(path + ": " + std::to_string(about) + " is there twice");
    ids[about] = id;
    // One in four backups that have content is offered to the other sessions of the node. Archives
    // are left out because peek() asks the backup repository.
    if (version.isArchive || !size || roll(4)) return;
    const Locked lock(seenMutex);
    seen[roll(seen.size())] = {number / sessionsOfNode, id, size, about};
}

// Fills in the backups of the folder and returns the reason in the EndTxn. Each answer before it
// is one version.
int Client::queryBackups(Model& found)
{
    using namespace vb::BackQryRespEnhanced3;
    VerbBuilder question(VB_BackQry);
    question.set(vb::BackQry::node, node).set(vb::BackQry::fsId, fs).set(vb::BackQry::objType, 255);
    question.set(vb::BackQry::hl, path)
        .set(vb::BackQry::ll, encodePattern("*"))
        .set(vb::BackQry::owner, encodePattern("*"));
    need(peer->send(VB_BeginTxn) && peer->send(std::move(question)));
    for (;;) {
        const Verb answer = peer->receive();
        need(static_cast<bool>(answer));
        if (answer.code() == VB_EndTxn) return answer[vb::EndTxn::reason];
        // These clients bind versions to two classes, so an id other than the default one is that
        // of the second class. change() needs it, as the rebind takes ids and not names.
        const std::uint32_t managed = answer[mgmtClassId];
        if (managed != pmDefaultClass) fewClass = managed;
        note(found, answer[objInfo], {std::string(answer[ll]), 0, false, answer[state] == 1, managed != pmDefaultClass},
             answer[objId]);
    }
}

int Client::queryArchives(Model& found)
{
    using namespace vb::ArchQryResp;
    const std::string all = encodePattern("*");
    VerbBuilder question(VB_ArchQry);
    question.set(vb::ArchQry::node, node).set(vb::ArchQry::fsId, fs).set(vb::ArchQry::objType, 1);
    question.set(vb::ArchQry::hl, path).set(vb::ArchQry::ll, all).set(vb::ArchQry::owner, all);
    question.set(vb::ArchQry::description, all);
    question.set(vb::ArchQry::insertTo, foreverDate).set(vb::ArchQry::expireTo, foreverDate);
    need(peer->send(VB_BeginTxn) && peer->send(std::move(question)));
    for (;;) {
        const Verb answer = peer->receive();
        need(static_cast<bool>(answer));
        if (answer.code() == VB_EndTxn) return answer[vb::EndTxn::reason];
        note(found, answer[objInfo], {std::string(answer[ll]), 0, true}, answer[objId]);
    }
}

// Asks for backups and then archives, both into the same model. That model is new in each turn, so
// answers from a query that broke off are not counted twice. Finding nothing is a good result, not
// an error.
Model Client::query()
{
    for (;;) {
        const Calm calm;
        Model found;
        int reason = queryBackups(found);
        if (reason == nodeOk || reason == nodeNotFound) reason = queryArchives(found);
        if (reason == nodeOk || reason == nodeNotFound) return found;
        if (calm.lasts()) fail(path + ": a query ended with reason " + std::to_string(reason));
    }
}

// The server must answer that no such session exists. If it does not run, the result is -1 and the
// session counts as not ended, so compare() goes on waiting.
static bool hasEnded(const std::string& session)
{
    return command("select session_id from sessions where client_platform='" + session + "'").rc == RC_NOTFOUND;
}

// Compares what the server has with the model. A transaction without an answer can still be running as long as its
// session exists.
void Client::compare()
{
    // Asking too early could show the old state just before the commit. isServed() is checked in
    // each turn, so that the client leaves when its own session is lost instead of waiting for a
    // server that is gone.
    for (; doubt && !hasEnded(doubtfulSession); pkDelayThread(20)) need(peer->isServed());
    // If the model has version A and the open transaction added B and C, the server may have A, or
    // A, B and C. A and B alone is a transaction in parts. Without a doubt, just the model is
    // right.
    const Model found = query();
    if (doubt && found == *doubt)
        accept(std::move(*doubt));
    else if (found != model)
        fail(path + (doubt ? ": a transaction is there in parts\n" : ": what is there was not committed\n") +
             differences(found, model));
    doubt.reset();
}

// ---- Restoring -----------------------------------------------------------------------------------------------------

int Client::receive(std::vector<std::byte>& data)
{
    // A client may go away between asking for an object and taking it, while the server still
    // sends.
    if (mayVanish && roll(200) == 0) vanish();
    Verb end = peer->receive();
    // Collects the pieces up to the EndObjData. The length of the header depends on the verb, so
    // each piece is cut by its own code.
    for (; end && end.code() != VB_EndObjData; end = peer->receive()) {
        const std::span<const std::byte> piece = end.bytes().subspan(verbHeaderSize(end.code()));
        data.insert(data.end(), piece.begin(), piece.end());
    }
    need(static_cast<bool>(end));
    bytes += data.size();
    return end[vb::EndObjData::result];
}

static void compareContent(const std::vector<std::byte>& data, std::uint32_t version, std::uint64_t from,
                           std::uint64_t size)
{
    const std::string what = "Version " + std::to_string(version) + " ";
    // For a part, the content is computed from the version's beginning and then cut, since the
    // start in the noise belongs to the whole version.
    const std::span<const std::byte> expected = contentOf(version, from + size).subspan(from);
    // The size must be compared first: memcmp and mismatch below read as many bytes of one side as
    // of the other.
    if (data.size() != size) fail(what + "comes back with " + std::to_string(data.size()) + " bytes");
    if (std::memcmp(data.data(), expected.data(), size) == 0) return;
    const auto differs = std::mismatch(data.begin(), data.end(), expected.begin()).first;
    fail(what + "differs from byte " + std::to_string(from + static_cast<std::uint64_t>(differs - data.begin())));
}

// Takes one object and checks it. Calm comes from the caller, from before the request, since one
// request can bring many objects. A disturbance excuses an object that does not come, but not one
// that comes with wrong bytes.
void Client::receive(std::uint32_t version, std::uint64_t from, std::uint64_t size, const Calm& sinceRequest)
{
    std::vector<std::byte> data;
    const int result = receive(data);
    if (result && sinceRequest.lasts())
        fail(path + ": version " + std::to_string(version) + " does not come back: " + std::to_string(result));
    if (!result) compareContent(data, version, from, size);
}

// Reads an object that any session of the node has stored. It must come completely or not at all.
void Client::peek()
{
    // The lock is held just for the copy and not during the transfer. The object may be deleted in
    // the meantime, so a bad result is accepted here without a look at the disturbances.
    Seen other;
    {
        const Locked lock(seenMutex);
        other = seen[roll(seen.size())];
    }
    if (!other.id || other.node != number / sessionsOfNode) return;
    std::vector<std::byte> id(sizeof other.id), data;
    putBe64(id.data(), other.id);
    VerbBuilder request(VB_ObjRtrv);
    request.set(vb::ObjRtrv::repository, 11).set(vb::ObjRtrv::objIds, id);
    need(peer->send(VB_BeginTxn) && peer->send(std::move(request)) && peer->receive().code() == VB_BeginObjData);
    if (receive(data) == 0) compareContent(data, other.version, 0, other.size);
    need(peer->receive().code() == VB_EndTxn);
}

// Asks for all wanted versions in one request. Each must have a known id and a size above 0, since
// the size is used as a divisor below; restore() picks only those with content.
void Client::restoreSome(const std::vector<std::uint32_t>& wanted, bool isArchive)
{
    if (wanted.empty()) return;
    struct Part {
        std::uint64_t from, size;
    };
    const bool isPartial = roll(3) == 0;
    std::vector<Part> parts;
    std::vector<std::byte> list;
    // Numbers go into the list as 8 bytes, high byte first. An entry has 8 bytes with the id
    // alone, and 24 with the id, start and length of a part.
    const auto append = [&list](std::uint64_t value) {
        list.resize(list.size() + sizeof value);
        putBe64(&list[list.size() - sizeof value], value);
    };
    for (const std::uint32_t version : wanted) {
        Part part{0, model.versions.at(version).size};
        append(ids.at(version));
        if (isPartial) {
            // With a size of 1000 and a start of 400, the length is 1 to 600. A part thus has at
            // least one byte and ends within the version.
            part.from = random() % part.size;
            part.size = random() % (part.size - part.from) + 1;
            append(part.from);
            append(part.size);
        }
        parts.push_back(part);
    }
    VerbBuilder request(isPartial ? VB_ObjRtrvPartial : VB_ObjRtrv);
    request.set(vb::ObjRtrv::repository, isArchive ? 10 : 11).set(vb::ObjRtrv::objIds, list);
    const Calm calm;
    need(peer->send(VB_BeginTxn) && peer->send(std::move(request)));
    // The objects are checked against the list by position, so they must come in the order in
    // which they were asked for.
    for (std::size_t i = 0; i < wanted.size(); i++) {
        need(peer->receive().code() == VB_BeginObjData);
        receive(wanted[i], parts[i].from, parts[i].size, calm);
    }
    need(peer->receive().code() == VB_EndTxn);
}

// Sends the request for a restore led by the server, and takes what comes. Returns the server's result.
int Client::askForActive(std::uint8_t mode)
{
    namespace V = vb::NoQueryRestore;
    // Each name gets its length in two bytes before it, high byte first: a path of 707 bytes
    // begins with 2 and 195, since 2 * 256 + 195 = 707.
    std::string names;
    for (const std::string& name : {path, encodePattern("*")})
        names.append({static_cast<char>(name.size() >> 8), static_cast<char>(name.size())}).append(name);
    VerbBuilder request(VB_NoQueryRestore);
    request.set(V::options, std::as_bytes(std::span(names))).set(V::pathOffset, 0); // what is set first is at 0
    request.set(V::node, node).set(V::fsId, fs).set(V::objType, 1).set(V::owner, encodePattern("*"));
    // A random limit varies how many objects come between two confirmations, and so how much is
    // sent again after a loss.
    request.set(V::txnByteLimit, roll(1 << 20)).set(V::confirmSize, UINT32_MAX);
    request.set(V::restartMode, mode).set(V::restartTime, restoreTime);
    // Objects of the server's current transaction. If the session ends before its EndTxn, this set
    // is lost with the call, and the server has to bring them again.
    std::set<std::uint32_t> unconfirmed;
    const Calm calm;
    need(peer->send(std::move(request)));
    for (;;) {
        const Verb verb = peer->receive();
        need(static_cast<bool>(verb));
        if (verb.code() == VB_EndNoQueryRestore) return verb[vb::EndNoQueryRestore::result];
        // Kept in the client and not just here, because the next session needs it to go on with
        // the same restore.
        if (verb.code() == VB_RestoreObjectInfo) restoreTime = verb[vb::RestoreObjectInfo::restartTime];
        if (verb.code() == VB_BackInsNormEnhanced) {
            const auto [version, size] = readInfo(verb[vb::BackInsNormEnhanced::objInfo]);
            receive(version, 0, size, calm);
            unconfirmed.insert(version);
        } else if (verb.code() == VB_EndTxn) {
            // Recorded before the confirmation is sent. If that gets lost, the server brings these
            // versions once more, which a set takes without harm.
            restored.merge(unconfirmed);
            need(peer->send(std::move(VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1))));
        }
    }
}

// Restores all active versions. After an interruption the server sends what the client has not confirmed.
void Client::restoreActive()
{
    enum : std::uint8_t { begin = 1, end = 2 };
    // A restore that was interrupted keeps its time and the versions brought so far; just a new
    // one begins without a time.
    if (!std::exchange(isRestoring, true)) restoreTime = {};
    for (int reason = -1; reason && reason != nodeNotFound;) {
        const Calm calm;
        reason = askForActive(begin);
        const bool isHeldUp = reason == nodeNoFs || reason == nodeRestoreRuns; // by a deletion, or by a lost session
        if (isHeldUp) pkDelayThread(20);
        if (reason && reason != nodeNotFound && !isHeldUp && calm.lasts())
            fail(path + ": a restore ended with reason " + std::to_string(reason));
    }
    // Empty versions count here too, unlike in restoreSome(). The sets must be equal, so a version
    // too many is as wrong as a missing one. The exchange also leaves `restored` empty for the
    // next restore.
    std::set<std::uint32_t> active;
    for (const auto& [version, stored] : model.versions)
        if (stored.isActive) active.insert(version);
    if (std::exchange(restored, {}) != active) fail(path + ": a restore did not bring all active versions");
    isRestoring = false;
    // Without a time the server has not named a restore, so there is none to end.
    if (!restoreTime.isNone() && askForActive(end)) fail(path + ": a restore could not be ended");
}

// With `all`, everything is fetched; otherwise about one version in eight. It relies on compare()
// for the ids and a settled model.
void Client::restore(bool all)
{
    if (all || roll(4) == 0) restoreActive();
    std::vector<std::uint32_t> wanted[2];
    for (const auto& [version, stored] : model.versions)
        if (stored.size && (all || roll(8) == 0)) wanted[stored.isArchive].push_back(version);
    for (const bool isArchive : {false, true}) {
        // Shuffled half of the time, so the order of the request is not that of the version
        // numbers.
        if (roll(2)) std::shuffle(wanted[isArchive].begin(), wanted[isArchive].end(), random);
        restoreSome(wanted[isArchive], isArchive);
    }
}

// ---- A client's life -----------------------------------------------------------------------------------------------

void Client::attempt(const std::function<void()>& work)
{
    try {
        if (!peer) enter();
        work();
    } catch (const Lost& lost) {
        // The server is at fault only if there was no disturbance since before the sign-on. An
        // empty peer means that the client left by itself or that no connection came about.
        if (peer && disturbanceCount == weatherAtSignOn && disturbanceCount % 2 == 0)
            fail(path + ": the server has ended the session, line " + std::to_string(lost.line));
        peer.reset();
        pkDelayThread(10);
    }
}

void Client::run()
{
    while (!ends)
        attempt([&] {
            // An interrupted restore must end before anything else: its versions are compared with
            // the active ones of the model, and a transaction or a new folder would change those.
            if (isRestoring) restoreActive();
            if (droppedFs || (fsName != "/data" && roll(50) == 0)) dropFs();
            // Comes before restoring and new transactions, because it settles a doubt and fills
            // the ids that both of them use.
            compare();
            restore(false);
            for (unsigned i = roll(8); i > 0; i--) peek();
            if (!owner.empty() && roll(5) == 0) dropFiles();
            for (unsigned i = roll(4); i > 0; i--) transact();
            if (mayVanish && roll(50) == 0) misbehave();
        });
    // The last round must succeed as a whole, so the client no longer leaves by itself, and the
    // round is repeated until it gets to its end. Then all content has been read once more.
    mayVanish = false;
    for (bool isDone = false; !isDone;)
        attempt([&] {
            if (isRestoring) restoreActive();
            if (droppedFs) dropFs();
            compare();
            restore(true);
            isDone = true;
        });
    // Gives up the session, so that the checks and restarts that follow do not meet an open one. A
    // later call of run() or removeAll() signs on anew.
    peer.reset();
}

void Client::removeAll()
{
    if (settings.isCrowded) return; // deleting also needs space
    attempt([&] {
        // Goes on until the model is empty. That takes an id for each version, which the last
        // compare() of run() has found; without one, removeVersion() would leave the version and
        // the loop would not end.
        while (!model.versions.empty()) {
            next = model;
            need(peer->send(VB_BeginTxn));
            for (int i = 0; i < 100 && !next.versions.empty(); i++) removeVersion(next.versions.begin()->first);
            // Counts as calm in any case: the administrator has been joined and no disturbance
            // runs at this time, so the deletion has no excuse to fail.
            takeOutcome(peer->endTxn(), true);
        }
        compare();
    });
}

// ---- The server ----------------------------------------------------------------------------------------------------

const std::string program = KORB_BUILD_FOLDER "/korbserver";

// Runs the server's program for one task and waits for its end. The calls are made while no server
// runs on the same files. The output goes into the same log, so mustHaveNoDiagnostics() sees it as
// well.
void runMode(const std::string& words)
{
    const std::string command = program + " -r " + folder + "/registry " + words + " >>" + folder + "/log 2>&1";
    must(std::system(command.c_str()) == 0, words);
}

std::string volumeName(int number) { return folder + "/volume" + std::to_string(number); }

// Prepares everything before the first start: installation, options, database, volumes, and a file
// of commands that define pools, classes, the administrator and the nodes.
void setUp()
{
    std::string lines, commands;
    // Process 4321 begins with port 30321 and goes up until it can listen on one, so runs side by
    // side rarely meet.
    port = std::to_string(30'000 + getpid() % 2'000); // below the ports that the system gives out
    for (Socket socket; socket.listen(static_cast<std::uint16_t>(std::stoi(port))) != 0;)
        port = std::to_string(std::stoi(port) + 1);
    runMode("INSTALL PATH=" + folder + "/home");
    must(fileReadAll(folder + "/home/zoruzev.opt", lines) == 0, "read the options");
    lines += "\nTCPPORT " + port + "\nSHMPORT " + port + "\nMAXSESSIONS 1000\n";
    // An odd or even seed decides between a small and a large batch, so a series of seeds covers
    // both.
    if (settings.rounds) lines += settings.seed % 2 ? "MOVEBATCHSIZE 3\n" : "MOVEBATCHSIZE 40\n";
    must(fileReplace(folder + "/home/zoruzev.opt", lines) == 0, "write the options");
    runMode(settings.isCrowded ? "FORMAT 1 log=13 1 db=9" : "FORMAT 1 log=257 1 db=513");
    for (int i = volumeCount - 1; i >= 0; i--) {
        File file;
        must(file.open(volumeName(i), fileWrite | fileCreate) == 0, "make a volume");
        // truncate gives the file its size without writing it. In small pools each session adds 1
        // MiB: with 12 sessions each of the three volumes has 12 MiB, and otherwise 4 GiB.
        must(truncate(volumeName(i).c_str(),
                      settings.isFull || settings.usesPools ? settings.sessions << 20 : 4LL << 30) == 0,
             "make a volume");
        commands += "define volume backuppool " + volumeName(i) + "\n";
    }
    must(mkdir((folder + "/files").c_str(), 0700) == 0, "make a folder");
    commands += "define devclass files devtype=file directory=" + folder + "/files maxcapacity=5m mountlimit=999\n";
    // The pools come first, as the last command refers to two of them by name.
    if (settings.usesPools)
        commands += "define stgpool copies files pooltype=copy maxscratch=9999 reclaim=20 collocate=node\n"
                    "define stgpool active files pooltype=activedata maxscratch=9999 reclaim=20\n"
                    "update domain standard activedestination=active\n"
                    "define stgpool filepool files maxscratch=9999 reclaim=20 collocate=filespace\n"
                    "update stgpool backuppool nextstgpool=filepool highmig=40 lowmig=10 copystgpools=copies\n";
    if (settings.shreds) commands += "update stgpool backuppool shred=1\n";
    // The order matters: the class `few` and its limits must exist before the policy set is
    // activated, and the domain is copied after that, so that annex has the same classes. The
    // model must count versions by these same limits, or compare() would find differences.
    commands += "update copygroup standard standard standard verexists=nolimit verdeleted=nolimit\n"
                "update copygroup standard standard standard type=archive destination=backuppool\n"
                "define mgmtclass standard standard few\n"
                "define copygroup standard standard few destination=backuppool verexists=2 verdeleted=1\n"
                "activate policyset standard standard\n"
                "copy domain standard annex\n"
                "activate policyset annex standard\n"
                "register admin joe " +
                adminPassword + "\ngrant authority joe classes=system\n";
    // Counts down from sessions / 3. With 12 sessions this makes nodes 4 to 0, of which clients
    // use 0 to 3; with 13, client 12 needs node 4. Nodes with odd numbers are in the domain annex.
    for (int i = settings.sessions / sessionsOfNode; i >= 0; i--)
        commands += "register node node" + std::to_string(i) + " " + nodePassword +
                    " backdelete=yes archdelete=yes maxnummp=99 domain=" + (i % 2 ? "annex" : "standard") + "\n";
    must(fileReplace(folder + "/commands", commands) == 0, "write the commands");
    runMode("RUNFILE " + folder + "/commands");
}

// Starts the server as a child and returns when an administrator can sign on. The seed is for the
// library that makes power failures.
void startServer(unsigned seed)
{
    // Before the fork, because the child would otherwise inherit buffered output and write it a
    // second time.
    std::fflush(stdout);
    server = fork();
    if (server == 0) {
        // The kernel kills the server when the thread that forked it ends. So this function must
        // be called on the main thread, not on one that ends earlier.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        // The child holds both ends of the pipe, so a read from standard input waits instead of
        // meeting the end of the file.
        int console[2];
        if (pipe(console) != 0 || dup2(console[0], 0) < 0) std::_Exit(9); // standard input stays open and silent
        if (!freopen((folder + "/log").c_str(), "a", stdout) || dup2(1, 2) < 0) std::_Exit(9);
        // Set in the child alone, so neither this program nor the runs of runMode() lose any data
        // by the library.
        if (!settings.powercut.empty()) {
            setenv("LD_PRELOAD", settings.powercut.c_str(), 1);
            setenv("POWERCUT_UNDER", folder.c_str(), 1);
            setenv("POWERCUT_SEED", std::to_string(seed).c_str(), 1);
            setenv("POWERCUT_LOG", (folder + "/cuts").c_str(), 1);
        }
        execl(program.c_str(), "korbserver", "-r", (folder + "/registry").c_str(), nullptr);
        // Reached if the program could not be executed. The parent then sees the child's end in
        // the loop below and fails.
        std::_Exit(9);
    }
    int status;
    // An open port is not enough: the server must also accept an administrator's sign-on, or the
    // commands that follow could be refused.
    const auto takesPeople = [] {
        return isServing() && TestClient(tcpOpen("127.0.0.1", port)).signOn(asAdmin("JOE")) == signOnAccepted;
    };
    while (!takesPeople()) {
        if (waitpid(server, &status, WNOHANG) != 0) fail("The server does not start.");
        usleep(10'000);
    }
    starts++;
}

// Ends the server with a signal and waits until it is gone, so that a new one or runMode() can
// have its files. If it had already ended without a signal from here, that is a fault of the
// server.
void endServer(int signal)
{
    int status;
    if (waitpid(server, &status, WNOHANG) != 0)
        fail("The server has ended by itself, status " + std::to_string(status));
    kill(server, signal);
    waitpid(server, &status, 0);
    // The process has been waited for, so its number may be given to another one; with 0, fail()
    // does not kill that.
    server = 0;
}

// Runs a command as administrator. The result is -1 if the server does not run, or ends meanwhile.
AdminReply command(const std::string& text)
{
    const Connection connection = isServing() ? tcpOpen("127.0.0.1", port) : nullptr;
    return connection ? AdminClient(connection, asAdmin("JOE"), adminPassword).run(text) : AdminReply{};
}
void mustRun(const std::string& text)
{
    const AdminReply reply = command(text);
    if (reply.rc != RC_OK) fail(text + ": " + std::to_string(reply.rc) + "\n" + reply.text);
}

// ---- Work of an administrator --------------------------------------------------------------------------------------

std::vector<std::string> select(const std::string& what)
{
    std::vector<std::string> found;
    for (const AdminReply reply = command("select " + what); const auto& row : reply.rows) found.push_back(row.front());
    return found;
}

std::string someWork(std::mt19937& random)
{
    static constexpr const char* always[] = {"expire inventory wait=yes", "backup db devclass=files type=full wait=yes",
                                             "backup db devclass=files wait=yes",
                                             "delete volhistory type=dbbackup todate=today"};
    static constexpr const char* ofPools[] = {
        "migrate stgpool backuppool lowmig=0 wait=yes", "reclaim stgpool filepool threshold=5 wait=yes",
        "reclaim stgpool copies threshold=5 wait=yes",
        "backup stgpool backuppool copies maxprocess=2 shredtonoshred=yes wait=yes",
        "backup stgpool filepool copies maxprocess=2 wait=yes"};
    // Rolls 0 and 1 take general work, and 2 to 5 work on pools if there are some. The rest, or
    // everything from 2 on without pools, goes to a random volume: a quarter audits, a quarter
    // repairs, and half moves data.
    const unsigned what = static_cast<unsigned>(random()) % 10;
    if (what < 2) return always[random() % std::size(always)];
    if (what < 6 && settings.usesPools) return ofPools[random() % std::size(ofPools)];
    const std::vector<std::string> volumes = select("volume_name from volumes");
    if (volumes.empty()) return "query process";
    const std::string volume = volumes[random() % volumes.size()];
    switch (random() % 4) {
    case 0:
        return "audit volume " + volume + " fix=yes";
    case 1:
        return "repair stgvols volname=" + volume;
    default:
        return "move data " + volume + " wait=yes";
    }
}

// Tells whether a reply can come up when clients, processes and administrators work at the same
// time. The -1 of a server that does not run is not in the list, so it is excused by a disturbance
// alone.
bool isExpected(const AdminReply& reply)
{
    static constexpr AdmRc expected[] = {RC_OK, RC_NOTFOUND, RC_INUSE, RC_ISREFERENCED, RC_NOTAVAILABLE, RC_CANCELED};
    return std::find(std::begin(expected), std::end(expected), reply.rc) != std::end(expected) ||
           reply.says(IM_EXPIRE_RUNNING) || reply.says(BF_RESTORE_IN_PROGRESS);
}

void administrate()
{
    // A seed of its own, so that the work does not repeat the sequence of the main thread.
    std::mt19937 random(settings.seed + 1);
    while (!ends) {
        pkDelayThread(static_cast<int>(random() % 300));
        const std::string work = someWork(random);
        // Made after the work has been chosen, since just the command is judged. With a small
        // database any reply is accepted; with small pools, a lack of storage is too.
        const Calm calm;
        const AdminReply reply = command(work);
        const bool isFull = ((settings.isFull || settings.usesPools) && reply.rc == RC_NOSTORAGE) || settings.isCrowded;
        if (!isExpected(reply) && !isFull && calm.lasts())
            fail(work + ": " + std::to_string(reply.rc) + "\n" + reply.text);
    }
}

// Any result other than RC_OK ends the wait, also that of a server that does not run.
void awaitProcesses()
{
    while (command("query process").rc == RC_OK) pkDelayThread(50);
}

// ---- Life of the server --------------------------------------------------------------------------------------------

void deleteMarkedObjects()
{
    std::vector<std::uint64_t> ids;
    {
        // Takes up to 10 ids from the front and gives the lock back before the slow commands, so
        // clients can go on marking.
        const Locked lock(wasteMutex);
        const auto some = waste.begin() + static_cast<std::ptrdiff_t>(std::min<std::size_t>(waste.size(), 10));
        ids.assign(waste.begin(), some);
        waste.erase(waste.begin(), some);
    }
    if (ids.empty()) return;
    AdminClient admin(tcpOpen("127.0.0.1", port), asAdmin("JOE"), adminPassword);
    // The command wants the two halves of the id: 4294967301, which is 2^32 + 5, becomes "1 5".
    // Disturbances come from this same thread, so none can run now, and other errors than a
    // missing object are faults.
    for (const std::uint64_t id : ids) {
        const AdminReply reply =
            admin.run("delete object " + std::to_string(id >> 32) + " " + std::to_string(id & UINT32_MAX));
        if (reply.rc != RC_OK && reply.rc != RC_NOTFOUND) // the object may have gone with its filespace
            fail("Object " + std::to_string(id) + " cannot be deleted: " + reply.text);
    }
}

// Does one disturbance from beginning to end: a volume offline or read-only for a while, all
// sessions cancelled, or in two of five cases the server killed and started again. Each case puts
// things right before it returns, so the time counted as disturbed covers the repair too.
void disturb(std::mt19937& random)
{
    const Disturbance disturbance;
    const std::string volume = volumeName(static_cast<int>(random() % volumeCount));
    switch (random() % 5) {
    case 0:
        mustRun("vary offline " + volume + " wait=yes");
        usleep(300'000);
        return mustRun("vary online " + volume + " wait=yes");
    case 1:
        mustRun("update volume " + volume + " access=readonly");
        usleep(300'000);
        return mustRun("update volume " + volume + " access=readwrite");
    case 2:
        (void)command("cancel session all");
        return void(usleep(300'000)); // time for the sessions to end
    default:
        endServer(settings.powercut.empty() ? SIGKILL : SIGRTMIN + 9);
        startServer(static_cast<unsigned>(random()));
    }
}

// Keeps the main thread busy while the clients work. It deletes marked objects about every 50 ms,
// and disturbs first after a second and then 0 to 3 seconds after the last disturbance has ended.
// In calm runs it just deletes.
void live()
{
    std::mt19937 random(settings.seed);
    const std::uint64_t second = 1'000'000'000,
                        end = clockMonotonicNs() + static_cast<std::uint64_t>(settings.seconds) * second;
    std::uint64_t next = clockMonotonicNs() + second;
    while (clockMonotonicNs() < end) {
        deleteMarkedObjects();
        usleep(50'000);
        if (settings.isCalm || clockMonotonicNs() < next) continue;
        disturb(random);
        next = clockMonotonicNs() + random() % (3 * second);
    }
}

// ---- Interrupted processes -----------------------------------------------------------------------------------------

struct Interrupted { // "$POOL" stands for a volume of that pool, the same in all three commands
    const char *name, *before, *work, *after;
};
// The commands in the third place have no wait=yes: they must return while their process still
// runs, or the kill would come after its end.
constexpr Interrupted processes[] = {
    {"migration", "move data $FILEPOOL stgpool=backuppool wait=yes", "migrate stgpool backuppool lowmig=0", ""},
    {"move data", "", "move data $FILEPOOL stgpool=backuppool", ""},
    {"move data on disks", "", "move data $BACKUPPOOL", ""},
    {"reclamation", "", "reclaim stgpool filepool threshold=1", ""},
    {"move nodedata", "", "move nodedata * fromstgpool=filepool maxprocess=2", ""},
    {"backup", "delete volume $COPIES discarddata=yes wait=yes", "backup stgpool filepool copies maxprocess=2", ""},
    {"copy activedata", "delete volume $ACTIVE discarddata=yes wait=yes", "copy activedata filepool active", ""},
    {"reclamation of active data", "copy activedata filepool active wait=yes", "reclaim stgpool active threshold=1",
     ""},
    {"offsite move", "update volume $COPIES access=offsite", "move data $COPIES",
     "update volume * access=readwrite whereaccess=offsite wherestgpool=copies"},
    {"offsite reclamation", "update volume $COPIES access=offsite", "reclaim stgpool copies threshold=1",
     "update volume * access=readwrite whereaccess=offsite wherestgpool=copies"},
    {"restore", "backup stgpool filepool copies wait=yes", "restore volume $FILEPOOL",
     "restore stgpool filepool wait=yes"}};

// Without a volume that holds data it gives the name "none". The command then fails, and
// interrupt() does not count the round as a hit.
std::string someVolume(std::mt19937& random, const std::string& pool)
{
    const std::vector<std::string> volumes =
        select("volume_name from volumes where stgpool_name='" + pool + "' and pct_utilized>0");
    return volumes.empty() ? "none" : volumes[random() % volumes.size()];
}

// Begins a process, kills the server at a random moment, checks the database as the kill left it,
// and starts the server again.
void interrupt(std::mt19937& random, const Interrupted& process)
{
    std::map<std::string, std::string> chosen; // volumes by pool
    const auto give = [&](std::string text) {
        // Replaces one name per command. In "move data $FILEPOOL stgpool=backuppool" the sign is
        // at 10, the pool is FILEPOOL, and 9 characters give way to the volume. At the end of the
        // text the search for a space finds nothing, and substr takes the rest.
        if (const std::size_t at = text.find('$'); at != std::string::npos) {
            const std::string pool = text.substr(at + 1, text.find(' ', at) - at - 1);
            // A reference into the map, so the volume chosen first is used by the later commands
            // too, even if the server was restarted in between.
            std::string& volume = chosen[pool];
            if (volume.empty()) volume = someVolume(random, pool);
            text.replace(at, pool.size() + 1, volume);
        }
        return text.empty() ? AdminReply{} : command(text);
    };
    static constexpr unsigned longestUs = 300'000;
    static std::map<std::string, unsigned> lives; // about how long the processes last
    unsigned& life = lives.emplace(process.name, longestUs).first->second;
    give(process.before);
    const bool hasBegun = give(process.work).rc == RC_OK;
    usleep(static_cast<unsigned>(random() % life));
    const bool isInside = command("query process").rc == RC_OK;
    // Fits the wait to the process: still running at 150000 gives 225000, and ended too early
    // gives 75000. The lower limit is 2, because 1 * 3 / 2 is 1 again and would never grow, and 0
    // cannot be a divisor above.
    if (hasBegun) life = isInside ? std::min(life * 3 / 2, longestUs) : std::max(life / 2, 2u);
    endServer(SIGKILL);
    // Must run between the kill and the start, since it looks at the database while no server uses
    // it.
    runMode("AUDITDB ALL FIX=NO");
    startServer(static_cast<unsigned>(random()));
    give(process.after);
    // Counts the kills that met a running process; the others prove nothing about interruptions.
    if (!hasBegun || !isInside) return;
    static std::map<std::string, int> counts;
    std::printf("%s: killed inside, %d\n", process.name, ++counts[process.name]);
    std::fflush(stdout);
}

void interruptProcesses()
{
    std::mt19937 random(settings.seed + 2);
    // setUp() has set this threshold to 40. At 100 the disk pool no longer migrates so early by
    // itself, which leaves the processes to the rounds.
    if (settings.rounds) mustRun("update stgpool backuppool highmig=100");
    for (int round = 0; round < settings.rounds; round++)
        for (const Interrupted& process : processes)
            if (std::strstr(process.name, settings.only.c_str())) interrupt(random, process);
}

// mustHaveNoDiagnostics looks for the faults that AUDIT VOLUME has reported.
void mustBeSound()
{
    const Disturbance disturbance;
    // What still runs would hold volumes, so the audits wait for it. They run as processes
    // themselves and must end before the server does.
    awaitProcesses();
    for (const std::string& pool : select("distinct stgpool_name from volumes"))
        mustRun("audit volume stgpool=" + pool + " maxprocesses=4");
    awaitProcesses();
    // An orderly end this time, not a kill. The database is checked offline, and the server is
    // needed again for the last deletions.
    endServer(SIGTERM);
    runMode("AUDITDB ALL FIX=NO");
    startServer(settings.seed);
}

void mustBeEmpty()
{
    deleteMarkedObjects();
    // Goes through the same nodes that setUp() has registered. The results are ignored, since a
    // node without a filespace gives an error too; the query of the occupancy below decides.
    for (int i = 0; i <= settings.sessions / sessionsOfNode; i++)
        (void)command("delete filespace node" + std::to_string(i) + " * wait=yes");
    const AdminReply stored = command("select * from occupancy");
    if (!stored.rows.empty()) fail("Something is left:\n" + stored.text);
    std::vector<std::string> left;
    // Waits up to 200 turns for the empty volumes to go. `left` keeps the last answer, so the
    // message can name one of them.
    for (int i = 0; i < 200; i++, pkDelayThread(50)) { // written volumes are deleted soon after they get empty
        left = select("volume_name from volumes where devclass_name<>'DISK' and write_pass>0");
        if (left.empty()) break;
    }
    if (!left.empty()) fail(left.front() + " is left, but nothing is stored.");
    // Goes on until the server says that no object waits to be overwritten. An empty answer is not
    // equal to "0", so a failed query does not end the wait.
    while (settings.shreds && select("objects_waiting from shredstatus") != std::vector<std::string>{"0"})
        pkDelayThread(200);
    for (int i = 0; i < volumeCount; i++) mustRun("delete volume " + volumeName(i));
}

// The server's log must have no messages about internal errors and damaged files.
void mustHaveNoDiagnostics()
{
    const std::string found = folder + "/found",
                      numbers = "9999D|1161W|1162W|1165E|1168W|1175W|1257W|1260W|2317W|2327E|2333W|2335E|3521E";
    // grep ends with 0 if it has found a line, so anything else means that the log has none of
    // these messages. The option -a makes it read the log as text even if it contains odd bytes.
    // The server must have ended, so that its last messages are there.
    if (std::system(("grep -aE 'KVQ(" + numbers + ")' " + folder + "/log >" + found).c_str()) != 0) return;
    std::string lines;
    must(fileReadAll(found, lines) == 0, "read what the server said");
    fail("The server has met what cannot be:\n" + lines.substr(0, 3000));
}

// The first three words are numbers by position, so all three must be given before the other
// words. A word that is not known is ignored.
void readWords(int count, char** words)
{
    if (count > 1) settings.sessions = std::atoi(words[1]);
    if (count > 2) settings.seconds = std::atoi(words[2]);
    if (count > 3) settings.seed = static_cast<unsigned>(std::atoi(words[3]));
    for (int i = 4; i < count; i++) {
        const std::string word = words[i];
        settings.isFull |= word == "full";
        settings.isCrowded |= word == "crowded";
        settings.isCalm |= word == "calm";
        settings.usesPools |= word == "pools";
        settings.shreds |= word == "shred";
        if (word.starts_with("powercut=")) settings.powercut = word.substr(9);
        if (word.starts_with("rounds=")) settings.rounds = std::atoi(word.c_str() + 7);
        if (word.starts_with("only=")) settings.only = word.substr(5);
    }
}

// Runs one method of all clients, each on its own thread, while the calling thread does
// `meanwhile`. It returns when all threads have been joined. For run(), something must have set
// `ends` by then, or the joins would wait forever.
void runAll(std::vector<std::unique_ptr<Client>>& clients, void (Client::*work)(),
            const std::function<void()>& meanwhile)
{
    std::vector<ThreadIndex> threads(clients.size());
    for (std::size_t i = 0; i < threads.size(); i++) {
        // The comma gives the thread its result 0, since the method itself returns nothing.
        const auto run = [client = clients[i].get(), work] { return (client->*work)(), 0; };
        must(pkCreateThread("client", run, &threads[i]) == 0, "start a client");
    }
    meanwhile();
    for (const ThreadIndex thread : threads) must(pkJoinThread(thread) == 0, "end a client");
}
} // namespace

int main(int count, char** words)
{
    optSetDefaults();
    readWords(count, words);
    // Writing to a connection that the server has closed would otherwise end this program. Like
    // this the write fails, and the client can treat it as a lost session.
    signal(SIGPIPE, SIG_IGN);
    (void)outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt");
    pkInitThreads();
    const char* const parent = std::getenv("TMPDIR");
    folder = std::string(parent ? parent : "/tmp") + "/korbclientsXXXXXX";
    // mkdtemp writes the name it has found into the string itself, so `folder` is right from here
    // on for all other functions.
    must(mkdtemp(folder.data()), "make a folder");
    std::printf("seed %u\n", settings.seed);
    // The noise has a fixed seed and is the same in each run, whatever the seed of the settings.
    // It must be complete before the clients start, as they read it without a lock.
    std::mt19937_64 random(1);
    for (std::size_t at = 0; at < noise.size(); at += 8) putBe64(&noise[at], random());

    setUp();
    startServer(settings.seed);
    std::vector<std::unique_ptr<Client>> clients;
    for (int i = 0; i < settings.sessions; i++) clients.push_back(std::make_unique<Client>(i));
    ThreadIndex administrator;
    const auto work = [] { return administrate(), 0; };
    must(pkCreateThread("administrator", work, &administrator) == 0, "start an administrator");
    // live() returns when the time is up, and setting `ends` then sends the clients into their
    // last round and stops the administrator.
    runAll(clients, &Client::run, [] {
        live();
        ends = true;
    });
    must(pkJoinThread(administrator) == 0, "end an administrator");
    if (settings.rounds) {
        // Held over all rounds, and made after the administrator has been joined, so that no work
        // of his mixes with the processes that are interrupted.
        const Disturbance disturbance;
        interruptProcesses();
    }
    // `ends` is still set, so run() skips its loop and just does the last round: compare
    // everything and restore it.
    if (settings.rounds) runAll(clients, &Client::run, [] {}); // everything must still be there
    // The order counts: volumes and database are checked while they still hold data, then the
    // clients delete their versions, then the server must be empty. The log is searched last, when
    // the server has written all of it.
    mustBeSound();
    runAll(clients, &Client::removeAll, [] {});
    mustBeEmpty();
    endServer(SIGTERM);
    mustHaveNoDiagnostics();

    std::map<int, unsigned> outcomes;
    std::uint64_t bytes = 0;
    for (const auto& client : clients) {
        bytes += client->bytes;
        for (const auto& [reason, times] : client->outcomes) outcomes[reason] += times;
    }
    std::printf("%u starts, %.1f GB stored and restored; transactions by their outcome:", starts.load(),
                static_cast<double>(bytes) / 1e9);
    for (const auto& [reason, times] : outcomes) std::printf(" %d: %u", reason, times);
    std::puts("");
    // Just a successful run gets here and removes its folder; fail() leaves it where its message
    // says.
    return std::system(("rm -r " + folder).c_str());
}
