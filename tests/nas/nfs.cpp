// Machines read the backups of their nodes as files over NFS.
#include "nas/nfs/nfs.h"
#include "accounts/tables.h"
#include "device/pvr.h"
#include "device/pvrclass.h"
#include "messages/nas.h"
#include "node/nodefixture.h"
#include "platform/pointcontrol.h"
#include "platform/socket.h"
#include "process/process.h"

namespace
{
// ONC RPC assigns these numbers to the two services. `call` also chooses the connection and the
// port by them.
constexpr std::uint32_t nfs = 100003, mount = 100005;

// Speaks the protocol over real connections: `call` sends one request and returns a reader of the
// answer, and the helpers after it unpack the answers of single procedures. Before its first call
// a test has to register the address of ANN, export something and start the service. The next call
// overwrites the bytes of an answer, so read what you need before asking again.
class Nfs : public NodeRequests
{
protected:
    Nfs()
    {
        // A server on port 1500 would give 1503 and 1504. Both must be set before a test runs `nfs
        // start`.
        nfsPorts = {static_cast<std::uint16_t>(server.port + 3), static_cast<std::uint16_t>(server.port + 4)};
        command("define volume backuppool vol1 formatsize=5");
        // The volume is formatted by a background process. Waiting until no process is listed
        // keeps the tests from storing data before there is room for it.
        EXPECT_TRUE(untilTrue([] {
            ProcInfo info;
            return !procNextInfo(1, info);
        }));
    }
    // Runs before the base class takes down the server, so the service ends while what it reads
    // from still exists.
    ~Nfs() override { nfsServiceHalt(); }

    // The tests connect over the loopback address. This row makes the server take such requests as
    // coming from the machine of ANN.
    static void registerAddressOfAnn()
    {
        // Removing first lets the insert succeed whether or not ANN already has such a row, which
        // is why the result of the removal is ignored.
        TmTxn txn(HERE);
        const NodeAddress here{.node = "ANN", .hostName = "here", .hostAddress = "127.0.0.1"};
        (void)nodeAddresses.remove(txn, here);
        EXPECT_EQ(nodeAddresses.insert(txn, here), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }

    // Returns the reply without its header.
    XdrReader call(std::uint32_t program, std::uint32_t procedure, const XdrWriter& arguments, std::uint32_t uid = 7)
    {
        XdrWriter identity, whole;
        // Body of the Unix credentials: stamp, machine name, user, group and an empty list of
        // further groups. The group is given the number of the user.
        identity.number(0).text("there").number(uid).number(uid).number(0);
        // In order: transaction number, the mark of a call, RPC version 2, program, program
        // version 3, procedure and the kind of credentials, 1 for Unix.
        whole.number(1).number(0).number(2).number(program).number(3).number(procedure).number(1);
        // The credentials go in as one counted block, followed by an empty verifier, that is kind
        // 0 and length 0. The arguments come straight after it.
        whole.text({reinterpret_cast<const char*>(identity.bytes.data()), identity.bytes.size()}).number(0).number(0);
        whole.bytes.insert(whole.bytes.end(), arguments.bytes.begin(), arguments.bytes.end());
        Socket& socket = program == nfs ? files : mounts;
        const std::uint16_t port = program == nfs ? nfsPorts.nfs : nfsPorts.mount;
        pointFail("rpc.userPort", 1); // this request is accepted from an ordinary user's port
        // Connects on first use and after a test has assigned an empty socket to `files`;
        // otherwise the connection of the earlier calls is used again.
        if (!socket.isOpen()) {
            EXPECT_EQ(socketConnect("127.0.0.1", std::to_string(port), 5000, socket), 0);
        }
        std::array<std::byte, 4> head;
        // Over TCP each piece of a message starts with a word whose top bit marks the last piece
        // and whose other 31 bits hold the length: 100 bytes give 0x80000064. The answer is read
        // as a single piece too, hence the mask below.
        putBe32(head.data(), 0x80000000 | static_cast<std::uint32_t>(whole.bytes.size()));
        EXPECT_EQ(socket.send(head, whole.bytes), 0);
        take(socket, head);
        reply.assign(be32(head.data()) & 0x7FFFFFFF, {});
        take(socket, reply);
        // Five words are skipped: transaction number, mark of a reply, its status, and kind and
        // length of the verifier, which is taken to be empty. The sixth is checked, and the reader
        // then stands at the results of the procedure.
        XdrReader reader(reply);
        (void)reader.fixed(5 * 4);
        EXPECT_EQ(reader.number(), 0u); // accepted
        return reader;
    }
    // For procedures of the NFS program whose arguments begin with a handle. XDR encodes counted
    // bytes and strings alike, so `text` serves for binary handles.
    XdrReader call(std::uint32_t procedure, const std::string& handle, const XdrWriter& more = {})
    {
        XdrWriter arguments;
        arguments.text(handle);
        arguments.bytes.insert(arguments.bytes.end(), more.bytes.begin(), more.bytes.end());
        return call(nfs, procedure, arguments);
    }
    // Returns the handle of the mounted folder. Callers that expect a refusal ignore what is
    // returned.
    std::string mountPath(std::string_view path, std::uint32_t expected = 0)
    {
        XdrReader answer = call(mount, 1, XdrWriter().text(path));
        EXPECT_EQ(answer.number(), expected) << path;
        return std::string(answer.text());
    }
    // A refusal carries no handle, so the answer is read no further and the result is empty.
    std::string lookUp(const std::string& folder, std::string_view name, std::uint32_t expected = 0)
    {
        XdrReader answer = call(3, folder, XdrWriter().text(name));
        EXPECT_EQ(answer.number(), expected) << name;
        return expected ? std::string() : std::string(answer.text());
    }
    // Returns fewer bytes than asked for at the end of the file and none beyond it, which callers
    // use to end their loops.
    std::string read(const std::string& file, std::uint64_t offset, std::uint32_t count)
    {
        // Five words, then size, space used, device, file system, file number and three times of 8
        // bytes each: 20 + 64 = 84. A word in front tells whether they are present.
        constexpr std::size_t attributes = 84;
        XdrReader answer = call(6, file, XdrWriter().number64(offset).number(count));
        EXPECT_EQ(answer.number(), 0u);
        (void)answer.fixed(4 + attributes);
        (void)answer.number64(); // number of bytes and mark of the end
        return std::string(answer.text());
    }
    std::string list(const std::string& folder)
    {
        std::string names;
        std::uint64_t cookie = 0;
        for (bool isEnd = false; !isEnd;) { // in small pieces
            // The limit forces several rounds: attributes and verifier take 96 bytes, an entry
            // with a name of up to four letters 28 and the end 8, so three entries would need 188.
            XdrReader answer = call(16, folder, XdrWriter().number64(cookie).number64(0).number(180));
            EXPECT_EQ(answer.number(), 0u);
            (void)answer.fixed(4 + 84 + 8);
            while (answer.number()) {
                (void)answer.number64();
                names += std::string(answer.text()) + " ";
                // The cookie of the last entry read is where the next request goes on.
                cookie = answer.number64();
            }
            isEnd = answer.number();
            // The question mark makes the comparison in the test fail, and returning here prevents
            // endless requests after a damaged answer.
            if (!answer.isComplete()) return names + "?";
        }
        return names;
    }

private:
    // A stream may deliver a 4-byte head as 1 and then 3 bytes, so this repeats with the part
    // still to be filled. If the connection fails or ends, the rest of the buffer stays as it was.
    static void take(Socket& from, std::span<std::byte> to)
    {
        for (std::size_t got = 0; !to.empty(); to = to.subspan(got))
            if (from.receive(to, {}, got) != 0 || got == 0) return;
    }
    std::vector<std::byte> reply;
    Socket mounts;

protected:
    Socket files; // stays open from call to call
};

// Stores one object in a transaction of its own. Folders and links have no data, and then no data
// verb is sent at all.
void store(NodeClient& client, VerbBuilder object, std::string_view data)
{
    client.send(VB_BeginTxn);
    client.send(std::move(object));
    if (!data.empty()) client.sendObject(std::as_bytes(std::span(data)), VB_Data);
    EXPECT_EQ(client.endTxn(), 0);
}

// Writes each byte as a code of its own.
std::string compressed(std::string_view data)
{
    std::string packed("\xF1\xD9\x50", 3); // codes of up to 16 bits
    unsigned bits = 9, inGroup = 0;
    std::string group;
    // Eight codes of `bits` bits fill exactly `bits` bytes, so codes are collected in groups of
    // eight.
    group.assign(bits, '\0');
    for (std::size_t k = 0; k < data.size(); k++) {
        // The width depends on how many codes were written, although each code is a plain byte
        // below 256. At k = 256 the sum 512 exceeds 511 and the width goes from 9 to 10; the next
        // step is at k = 768. Both are multiples of 8, so the group written out is full.
        const bool grows = k > 0 && 256 + k > (std::size_t{1} << bits) - 1 && bits < 16;
        if (grows || inGroup == 8) {
            packed += group;
            inGroup = 0;
            bits += grows;
            group.assign(bits, '\0');
        }
        const unsigned code = static_cast<std::uint8_t>(data[k]);
        // Codes are laid down lowest bit first. With 9 bits the second code starts at bit 9 of the
        // group, which is bit 1 of byte 1. The upper bits of a code stay zero from `assign`.
        for (unsigned i = 0, at = inGroup * bits; i < 8; i++, at++)
            if (code >> i & 1) group[at / 8] = static_cast<char>(group[at / 8] | 1 << at % 8);
        inGroup++;
    }
    // The last group is cut to the bytes in use: three codes of 9 bits are 27 bits, hence 4 bytes.
    return packed + group.substr(0, (inGroup * bits + 7) / 8);
}

// Highest byte first: the value 258 in 2 bytes becomes 1, 2.
std::string numberBytes(std::uint64_t value, int bytes)
{
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(value >> (8 * bytes));
    return text;
}

void storeBlocks(NodeClient& client, const char* name, const std::string& text, bool isCompressed)
{
    // The block with "abc" comes before the contents and must not show up in the file: the tests
    // compare from offset 0 with `text` alone.
    const std::string blocks =
        std::string(1, '\0') + '\x0E' + numberBytes(3, 8) + "abc" + '\x02' + numberBytes(text.size(), 8) + text;
    // The fixed part is followed by permissions, owner, group and dates.
    const std::string info = std::string("\1\0\x12\0\0\x0C\0\0", 8) + numberBytes(text.size(), 8) + numberBytes(0, 2) +
                             numberBytes(0, 5) + numberBytes(1, 4) + numberBytes(7, 4) + numberBytes(7, 4) +
                             numberBytes(1'000'000'000, 4) + numberBytes(0, 12);
    const std::string record = std::string(2, '\0') + static_cast<char>(isCompressed) + std::string(7, '\0');
    // The record with the flag stays readable in front; only the blocks after it are compressed.
    const std::string data = record + (isCompressed ? compressed(blocks) : blocks);
    using namespace vb::BackInsNormEnhanced;
    // The size announced here counts the bytes sent, whereas the one inside `info` is that of the
    // expanded file.
    store(client, newBackup(name, data.size()).set(hl, "").set(objInfo, std::as_bytes(std::span(info))), data);
}
} // namespace

TEST_F(Nfs, ANodesMachineReadsWhatIsExportedToItAndNothingElse)
{
    NodeClient ann(server.connect(), {.name = "ANN"}, "secret");
    registerAddressOfAnn();
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    using namespace vb::BackInsNormEnhanced;
    store(ann, newBackup("/dir", 0).set(objType, 2).set(hl, ""), "");
    // The numbers make 48,890 bytes, so pieces of 8192 need six reads, and a piece from a wrong
    // place is noticed.
    const std::string text = [] {
        std::string all;
        for (int i = 0; i < 10'000; i++) all += std::to_string(i) + " ";
        return all;
    }();
    store(ann, newBackup("/letter", text.size()), text);
    store(ann, newBackup("/other", 5), "hello");

    command("nfs export ann ann");
    command("nfs start");
    EXPECT_TRUE(server.says(NFS_STARTED));
    // Status 2 means that there is no such entry, 13 that access is denied.
    mountPath("/elsewhere", 2);
    mountPath("/kvs", 13);
    EXPECT_TRUE(server.says(ADM_NFS_MATCHING_EXPORT_NOT_FOUND));
    const std::string own = mountPath("/kvs/ANN/");
    EXPECT_EQ(list(own), ". .. filespace-1 ");
    const std::string home = lookUp(own, "filespace-1"), folder = lookUp(home, "dir");
    EXPECT_EQ(list(home), ". .. dir ");
    EXPECT_EQ(list(folder), ". .. letter other ");
    EXPECT_EQ(lookUp(folder, ".."), home);
    lookUp(folder, "nothing", 2);
    // The same folder has the same handle whether it is reached by mounting or by looking it up.
    EXPECT_EQ(mountPath("/kvs/ANN/filespace-1/dir"), folder);
    mountPath("/kvs/ANN/../BOB", 2);
    std::vector<Socket> silent(110); // idle connections must not block other connections
    for (Socket& one : silent) EXPECT_EQ(socketConnect("127.0.0.1", std::to_string(nfsPorts.nfs), 5000, one), 0);
    // Drops the connection opened earlier, so that the next call has to get a new one behind all
    // the idle ones.
    files = {};
    const std::string letter = lookUp(folder, "letter");
    std::string got;
    for (std::string piece; !(piece = read(letter, got.size(), 8192)).empty();) got += piece;
    EXPECT_EQ(got == text, true) << got.size() << " " << text.size();
    EXPECT_EQ(read(letter, 0, 65536) == text, true); // in one piece
    EXPECT_EQ(read(letter, 3, 4), text.substr(3, 4));

    // Handles of other nodes can be guessed, but are refused.
    EXPECT_EQ(call(1, nfsHandleOf(std::uint64_t{1} << 63)).number(), 70u);
    // Here the guess also names an existing node, whose number lies from bit 32 upwards. Status 70
    // is a stale handle; 10001 below is one that is malformed.
    EXPECT_EQ(call(1, nfsHandleOf(std::uint64_t{1} << 63 | std::uint64_t{idOf("BOB")} << 32)).number(), 70u);
    EXPECT_EQ(call(1, "short").number(), 10001u);
    // Procedure 12 removes a file, and 30 is the status of a read-only file system.
    EXPECT_EQ(call(12, folder, XdrWriter().text("letter")).number(), 30u);
    command("nfs unexport ann ann");
    // The handle was valid a moment ago on this very connection, so withdrawing an export must
    // also affect handles already given out.
    EXPECT_EQ(call(1, letter).number(), 70u);
    command("nfs status");
}

TEST_F(Nfs, FilesOfClientsThatSendBlocksAreExpanded)
{
    NodeClient ann(server.connect(), {.name = "ANN"}, "secret");
    registerAddressOfAnn();
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    std::string text;
    for (int i = 0; i < 3000; i++) text += std::to_string(i * i) + "\n";
    storeBlocks(ann, "/plain", text, false);
    storeBlocks(ann, "/packed", text, true);
    command("nfs export * *");
    command("nfs start");
    const std::string home = lookUp(mountPath("/kvs/ANN"), "filespace-1");
    for (const char* name : {"plain", "packed"}) {
        const std::string file = lookUp(home, name);
        EXPECT_EQ(read(file, 0, 100), text.substr(0, 100)) << name;
        // Only 10 bytes are left here, so the answer is shorter than the 100 asked for.
        EXPECT_EQ(read(file, text.size() - 10, 100), text.substr(text.size() - 10)) << name;
        // Goes back after the read at the end, so expanding cannot simply continue from where it
        // stopped.
        EXPECT_EQ(read(file, 5000, 3000), text.substr(5000, 3000)) << name;
    }
}

TEST_F(Nfs, KorbBackupsFilesKeepTheirModeAndOwner)
{
    NodeClient ann(server.connect(), {.name = "ANN"}, "secret");
    registerAddressOfAnn();
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    // Each `info` starts with the octal mode including the file type, then owner and group:
    // "100600 9 9" must appear as type 1, mode 0600 and owner 9, closed to user 7. For the link
    // the text after the fifth number is its target, blanks included. The array hides the
    // connection `files` of the fixture.
    static constexpr struct {
        const char *name, *info;
        std::uint32_t type, mode, uid, access; // of user 7
    } files[] = {{"open", "100644 9 9 1700000000000000000 5 1700000000000000001", 1, 0644, 9, 1},
                 {"letter", "100600 7 7 1700000000000000000 5 1700000000000000001", 1, 0600, 7, 1},
                 {"diary", "100600 9 9 1700000000000000000 5 1700000000000000001", 1, 0600, 9, 0},
                 {"by", "120777 9 9 1700000000000000000 0 a b/letter", 5, 0777, 9, 1}};
    using namespace vb::BackInsNormEnhanced;
    for (const auto& file : files) {
        const std::string data = file.type == 1 ? "hello" : "", info = file.info;
        store(ann,
              newBackup("/" + std::string(file.name), data.size())
                  .set(hl, "")
                  .set(objInfo, std::as_bytes(std::span(info))),
              data);
    }
    const std::string_view itself = "40700 7 9 1700000000000000000 0 ";
    store(ann, newBackup("/", 0).set(objType, 2).set(hl, "").set(objInfo, std::as_bytes(std::span(itself))), "");
    command("nfs export ann ann");
    command("nfs start");
    const std::string home = lookUp(mountPath("/kvs/ANN"), "filespace-1");
    XdrReader folder = call(1, home);
    (void)folder.fixed(4 + 4);
    EXPECT_EQ(folder.number(), 0700u) << "whoever the folder keeps out could read its open files";
    for (const auto& file : files) {
        const std::string handle = lookUp(home, file.name);
        XdrReader answer = call(1, handle);
        EXPECT_EQ(answer.number(), 0u);
        EXPECT_EQ(answer.number(), file.type) << file.name;
        EXPECT_EQ(answer.number(), file.mode) << file.name;
        (void)answer.number();
        EXPECT_EQ(answer.number(), file.uid) << file.name;
        // Asks for the right to read, bit 1. The answer holds it after the status and the
        // attributes.
        XdrReader access = call(4, handle, XdrWriter().number(1));
        (void)access.fixed(4 + 4 + 84);
        EXPECT_EQ(access.number(), file.access) << file.name;
        // The link comes first in this choice because its access is granted, yet reading it as a
        // file is an invalid request, 22.
        EXPECT_EQ(call(6, handle, XdrWriter().number64(0).number(9)).number(), file.type == 5 ? 22u
                                                                               : file.access  ? 0u
                                                                                              : 13u);
    }
    XdrReader link = call(5, lookUp(home, "by"));
    EXPECT_EQ(link.number(), 0u);
    (void)link.fixed(4 + 84);
    EXPECT_EQ(link.text(), "a b/letter");
}

// A machine sends all its reads over one connection.
TEST_F(Nfs, AFileWhoseVolumeCannotBeMountedNowHoldsUpNoOther)
{
    constexpr std::uint32_t tryLater = 10008;
    // With a mount limit of 1 the test can take the only mount point itself and leave none to the
    // service.
    command("define devclass files devtype=file mountlimit=1 directory=" + server.folder.path());
    command("define stgpool files files maxscratch=3");
    command("update copygroup standard standard standard destination=files");
    command("activate policyset standard standard");
    NodeClient ann(server.connect(), {.name = "ANN"}, "secret");
    registerAddressOfAnn();
    EXPECT_EQ(ann.change(newFs("/home")), nodeOk);
    const std::string text(400'000, 'x');
    storeBlocks(ann, "/plain", text, false);
    storeBlocks(ann, "/packed", text, true);
    command("nfs export ann ann");
    command("nfs start");
    const std::string home = lookUp(mountPath("/kvs/ANN"), "filespace-1");
    for (const char* const name : {"plain", "packed"}) {
        const std::string file = lookUp(home, name);
        std::uint64_t at = 0;
        for (int held = 0; held < 2; held++) { // the second time, a part of the file is already cached
            files = {};
            PvrMountPoint only;
            ASSERT_EQ(only.acquire(pvrFindDevClass("FILES"), PvrRank::store, true), pvrOk);
            std::uint32_t status = 0;
            // Goes on through the pieces that can still be read without the volume and checks
            // each. It stops at the first refusal, with `at` at the piece refused.
            while (!(status = call(6, file, XdrWriter().number64(at).number(8192)).number()) && at < text.size()) {
                EXPECT_EQ(read(file, at, 8192), text.substr(at, 8192)) << name << at;
                at += 8192;
            }
            EXPECT_EQ(status, tryLater) << name << at;
            only.release();
            // The same piece must be readable once the mount point is free. `at` is not advanced,
            // so the second round starts with this piece.
            EXPECT_EQ(read(file, at, 8192), text.substr(at, 8192)) << name << at;
        }
    }
}
