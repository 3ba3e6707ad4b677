// NFS, version 3, of a read-only file system.
#include <algorithm>
#include <optional>

#include "bitfile/bf.h"
#include "device/pvr.h"
#include "kernel/bytes.h"
#include "nas/nfs/imfsif.h"
#include "nas/nfs/nfs.h"
#include "platform/clock.h"

namespace
{
// Serves files, folders and links to NFS clients and refuses the procedures that would change
// them. nfsDispatch finds the row of the procedure, turns the handle at the head of the arguments
// into an object that the client's machine may see, and passes it on in an NfsCall. The machine's
// rights are checked there by node; the user's rights are checked later by nfsAccessCheck, from
// the mode bits. Between calls only a storage session is kept, with the connection, so reading of
// a folder goes on from a cookie that the client sends back.
enum NfsStatus : std::uint32_t { // fixed: sent
    nfsOk = 0,
    nfsNoEntry = 2,
    nfsIo = 5,
    nfsNoAccess = 13,
    nfsNotFolder = 20,
    nfsInvalid = 22,
    nfsReadOnly = 30,
    nfsStale = 70,
    nfsBadHandle = 10001,
    nfsBadCookie = 10003,
    nfsTryLater = 10008, // clients then try again by themselves
};
enum NfsType : std::uint32_t { nfsFile = 1, nfsFolder = 2, nfsLink = 5 }; // fixed: sent
enum NfsAccess : std::uint32_t { accessRead = 1, accessLookUp = 2, accessExecute = 32 };

struct NfsCall {
    RpcCall& rpc;
    XdrReader& arguments;
    XdrWriter& results;
    KvsObject object{}; // the object that the handle names
};
using Procedure = void (*)(NfsCall& call);
} // namespace

// ---- Handles and attributes ----------------------------------------------------------------------------------------

std::string nfsHandleOf(std::uint64_t object) // the lowest byte first
{
    std::string handle(8, '\0');
    for (char& byte : handle) {
        byte = static_cast<char>(object);
        object >>= 8;
    }
    return handle;
}

// Undoes nfsHandleOf() by reading from the last byte down: 02 01 and six zero bytes give 0x0102. A
// handle that is not 8 bytes long gives nothing. The unsigned cast keeps bytes from 0x80 up from
// spreading their sign.
static std::optional<std::uint64_t> nfsDecodeHandle(std::string_view handle)
{
    std::uint64_t object = 0;
    if (handle.size() != sizeof object) return {};
    for (std::size_t i = handle.size(); i-- > 0;) object = object << 8 | static_cast<std::uint8_t>(handle[i]);
    return object;
}

static NfsType typeOf(const KvsObject& object)
{
    if (object.type == KvsType::directory) return nfsFolder;
    return object.type == KvsType::link ? nfsLink : nfsFile;
}

static void writeTime(XdrWriter& to, std::int64_t seconds) { to.number(static_cast<std::uint32_t>(seconds)).number(0); }

static void nfsWriteAttributes(XdrWriter& to, const KvsObject& object)
{
    constexpr std::uint64_t fileSystem = 8675309;
    to.number(typeOf(object)).number(object.mode).number(object.links).number(object.uid).number(object.gid);
    to.number64(object.size).number64(object.size).number64(0).number64(fileSystem);
    // writeEntry() encodes ids in the same way, so a file has the same number in listings and in
    // its attributes.
    to.number64(imfsifEncodeIno32(object.id));
    for (const std::int64_t time : {object.accessed, object.modified, object.changed}) writeTime(to, time);
}

static void nfsWritePostOpAttr(XdrWriter& to, const KvsObject& object)
{
    to.number(true);
    nfsWriteAttributes(to, object);
}

// The false says that no attributes follow the status.
static void fail(NfsCall& call, NfsStatus status) { call.results.number(status).number(false); }
static void failWithAttributes(NfsCall& call, NfsStatus status)
{
    call.results.number(status);
    nfsWritePostOpAttr(call.results, call.object);
}
static void succeed(NfsCall& call) { failWithAttributes(call, nfsOk); }

// ---- Rights --------------------------------------------------------------------------------------------------------

static std::uint32_t nfsAccessCheck(const RpcCall& rpc, const KvsObject& object, std::uint32_t requested)
{
    constexpr std::uint32_t nobody = 1'000'000, mayRead = 4, mayExecute = 1;
    const std::string_view credential = rpc.credential;
    XdrReader reader(std::as_bytes(std::span(credential)));
    (void)reader.number(); // a stamp
    (void)reader.text();   // the client machine's own name
    const std::uint32_t uid = reader.number(), gid = reader.number();
    const bool isRoot = uid == 0; // root of the client machine, who has only the rights of all users
    bool isInGroup = gid == object.gid;
    // The count comes from the client; stopping at the end of the credential keeps a huge count
    // from looping on.
    for (std::uint32_t more = reader.number(); more > 0 && reader.isComplete(); more--)
        isInGroup |= reader.number() == object.gid;
    if (!reader.isComplete()) return 0;

    // The three bits that apply are moved to the bottom. With mode 0640 the owner gets 6 and may
    // read, the group gets 4 and may read, and others get 0. The first match decides: an owner
    // without the read bit does not get it through the group.
    std::uint32_t rights = object.mode;
    if (!isRoot && object.uid != nobody && uid == object.uid)
        rights >>= 6;
    else if (!isRoot && object.uid != nobody && isInGroup)
        rights >>= 3;
    std::uint32_t granted = 0;
    if (rights & mayRead) granted |= accessRead;
    if (rights & mayExecute) granted |= object.type == KvsType::directory ? accessLookUp : accessExecute;
    return granted & requested;
}

// Finds an object that the client's machine may read.
static bool findObject(const RpcCall& rpc, std::uint64_t id, KvsObject& object)
{
    NfsRights rights;
    // The order matters: coversNode() needs both the rights and the node of the object, which the
    // calls before it fill in.
    return nfsRightsOf(rpc.client, rights) && !rights.paths.empty() && kvs_lookupObject(id, object) &&
           rights.coversNode(object.node);
}

// ---- Procedures ----------------------------------------------------------------------------------------------------

static void getAttributes(NfsCall& call)
{
    call.results.number(nfsOk);
    nfsWriteAttributes(call.results, call.object);
}

static void lookUp(NfsCall& call)
{
    if (call.object.type != KvsType::directory) return fail(call, nfsNotFolder);
    if (!nfsAccessCheck(call.rpc, call.object, accessLookUp)) return failWithAttributes(call, nfsNoAccess);
    std::uint64_t id;
    KvsObject child;
    // A child that the client's machine may not see is answered like a name that does not exist.
    if (!lookupInParent(call.object.id, call.arguments.text(), id) || !findObject(call.rpc, id, child))
        return failWithAttributes(call, nfsNoEntry);
    call.results.number(nfsOk).text(nfsHandleOf(id));
    nfsWritePostOpAttr(call.results, child);
    nfsWritePostOpAttr(call.results, call.object);
}

static void access(NfsCall& call)
{
    const std::uint32_t requested = call.arguments.number();
    succeed(call);
    call.results.number(nfsAccessCheck(call.rpc, call.object, requested));
}

// The storage session of a connection, kept for all files that the connection reads.
static BfSession& storageOf(RpcCall& rpc)
{
    if (!rpc.kept.what) rpc.kept.what = std::make_shared<BfSession>();
    rpc.kept.usedAtNs = clockMonotonicNs();
    // The cast holds as long as nothing else in this program stores another type in kept.what. For
    // a datagram, kept lasts for one call, and so does the session.
    return *static_cast<BfSession*>(rpc.kept.what.get());
}

// To be asked after a storage call has failed, while its noWait still exists: a refusal makes the
// client come back later, anything else is reported as an error.
static NfsStatus failureOf(const PvrNoWait& noWait) { return noWait.hasRefused ? nfsTryLater : nfsIo; }

static void readLink(NfsCall& call)
{
    std::string target = call.object.target;
    if (call.object.type != KvsType::link) return fail(call, nfsInvalid);
    const PvrNoWait noWait;
    if (target.empty() && !kvs_readLink(storageOf(call.rpc), call.object.id, target))
        return fail(call, failureOf(noWait));
    succeed(call);
    call.results.text(target);
}

static void read(NfsCall& call)
{
    const std::uint64_t offset = call.arguments.number64();
    // The client names the size, so it is capped before memory is taken: a request for 1,000,000
    // bytes over UDP, where mostData is 8192, gets a buffer of 8192.
    std::vector<std::byte> buffer(std::min(call.arguments.number(), call.rpc.mostData));
    std::size_t got = 0;
    bool isEnd = false;
    if (call.object.type != KvsType::file) return fail(call, nfsInvalid);
    if (!nfsAccessCheck(call.rpc, call.object, accessRead)) return fail(call, nfsNoAccess);
    const PvrNoWait noWait;
    if (!kvs_getFileContents(storageOf(call.rpc), call.object.id, offset, buffer, got, isEnd))
        return fail(call, failureOf(noWait));
    succeed(call);
    // The protocol wants the length twice: as a count here, and again in front of the data.
    call.results.number(static_cast<std::uint32_t>(got)).number(isEnd);
    call.results.text({reinterpret_cast<const char*>(buffer.data()), got});
}

// ---- Reading folders -----------------------------------------------------------------------------------------------

static KvsEntries openFolder(NfsCall& call, std::uint64_t cookie, std::string_view verifier)
{
    // Null tells the caller that the failure has already been written to the reply.
    if (call.object.type != KvsType::directory) return fail(call, nfsNotFolder), nullptr;
    if (!nfsAccessCheck(call.rpc, call.object, accessRead)) return fail(call, nfsNoAccess), nullptr;
    if (verifier != std::string_view("\0\0\0\0\0\0\0\0", 8)) return fail(call, nfsBadCookie), nullptr;
    KvsEntries entries = kvs_openDirScan(call.object.id, cookie);
    if (!entries) fail(call, nfsIo);
    return entries;
}

static void writeEntry(NfsCall& call, const KvsEntry& entry, bool isPlus)
{
    call.results.number(true).number64(imfsifEncodeIno32(entry.id)).text(entry.name).number64(entry.cookie);
    if (!isPlus) return;
    KvsObject object;
    // An entry that cannot be looked up is still listed, with two false flags in place of its
    // attributes and handle.
    const bool isFound = findObject(call.rpc, entry.id, object);
    if (isFound)
        nfsWritePostOpAttr(call.results, object);
    else
        call.results.number(false);
    call.results.number(isFound);
    if (isFound) call.results.text(nfsHandleOf(entry.id));
}

template <bool isPlus> static void readFolder(NfsCall& call)
{
    constexpr std::size_t numbersSize = 20, endSize = 8;
    const std::uint64_t cookie = call.arguments.number64();
    const std::string_view verifier = call.arguments.fixed(8);
    // READDIRPLUS sends two limits, first for the names and then for the whole reply; READDIR
    // sends one, which serves as both.
    std::size_t nameRoom = call.arguments.number();
    const std::size_t room = std::min<std::size_t>(isPlus ? call.arguments.number() : nameRoom, call.rpc.mostData);
    const KvsEntries entries = openFolder(call, cookie, verifier);
    if (!entries) return;
    succeed(call);
    call.results.fixed(std::string_view("\0\0\0\0\0\0\0\0", 8));
    // This needs entries sorted by cookie. It finds the first one behind the client's last: with
    // cookies 3, 5 and 9, a call with 5 starts at 9, even if the entry with 5 has gone since.
    auto entry = std::upper_bound(entries->begin(), entries->end(), cookie,
                                  [](std::uint64_t behind, const KvsEntry& other) { return behind < other.cookie; });
    for (std::vector<std::byte>& answer = call.results.bytes; entry != entries->end(); ++entry) {
        // A name of 5 letters counts as 8 + 20 = 28. A nameRoom of 100 takes three such entries,
        // and the fourth fails against the remaining 16.
        const std::size_t before = answer.size(), name = xdrPadded(entry->name.size()) + numbersSize;
        writeEntry(call, *entry, isPlus);
        // The size with attributes is known only once the entry is written, so one that does not
        // fit is cut off again. Testing name before the subtraction below keeps nameRoom from
        // wrapping.
        if (name > nameRoom || answer.size() + endSize > room) {
            answer.resize(before);
            break;
        }
        nameRoom -= name;
    }
    // The second number is the end flag: false makes the client call again with the last cookie it
    // got.
    call.results.number(false).number(entry == entries->end());
}

// ---- The file system -----------------------------------------------------------------------------------------------

static void fsStatus(NfsCall& call)
{
    succeed(call);
    for (const std::uint64_t value : {0x7FFFFFFF, 0x7FFFEFFF, 0x7FFFEFFF, 0x7FFFFFFF, 0x7FFFFFFC, 0x7FFFFFFC})
        call.results.number64(value);
    call.results.number(0xFFFFFFFF);
}

static void fsInfo(NfsCall& call)
{
    const std::uint32_t most = call.rpc.mostData;
    succeed(call);
    // These limits follow mostData, to which read() also cuts requests.
    for (int i = 0; i < 2; i++) call.results.number(most).number(most).number(1); // reading, writing
    call.results.number(most).number64(0x7FFFFFFF00000000).number(0).number(1).number(0);
}

static void pathLimits(NfsCall& call)
{
    succeed(call);
    for (const std::uint32_t value : {16, 256, 0, 1, 0, 1}) call.results.number(value);
}

// ---- The table of procedures ---------------------------------------------------------------------------------------

namespace
{
struct ProcedureRow {
    Procedure serve;     // null: the procedure would change something
    unsigned emptyFlags; // number of empty flags behind the refusal
};
} // namespace
// The index is the procedure number, so a row must not be moved or left out. Row 0 is a
// placeholder, as nfsDispatch() answers that procedure itself. The empty flags stand for
// attributes before and after a change: RENAME concerns two folders and so has 4.
static constexpr ProcedureRow procedures[] = {
    // the procedures by their numbers
    {},
    {getAttributes, 0},
    {nullptr, 2}, // SETATTR
    {lookUp, 0},
    {access, 0},
    {readLink, 0},
    {read, 0},
    {nullptr, 2}, // WRITE
    {nullptr, 2}, // CREATE
    {nullptr, 2}, // MKDIR
    {nullptr, 2}, // SYMLINK
    {nullptr, 2}, // MKNOD
    {nullptr, 2}, // REMOVE
    {nullptr, 2}, // RMDIR
    {nullptr, 4}, // RENAME
    {nullptr, 3}, // LINK
    {readFolder<false>, 0},
    {readFolder<true>, 0},
    {fsStatus, 0},
    {fsInfo, 0},
    {pathLimits, 0},
    {nullptr, 2}, // COMMIT
};

static void refuse(NfsCall& call, const ProcedureRow& procedure, NfsStatus status)
{
    call.results.number(status);
    // A failed GETATTR consists of the status alone; the other replies also have the flag for
    // missing attributes.
    if (procedure.serve != getAttributes) call.results.number(false);
}

static RpcResult nfsDispatch(RpcCall& rpc)
{
    constexpr std::uint32_t authUnix = 1;
    if (rpc.procedure >= std::size(procedures)) return rpcNoProcedure;
    if (rpc.procedure == 0) return rpcDone;
    const ProcedureRow& procedure = procedures[rpc.procedure];
    NfsCall call{rpc, rpc.arguments, rpc.results};
    if (!procedure.serve) {
        rpc.results.number(nfsReadOnly);
        for (unsigned i = 0; i < procedure.emptyFlags; i++) rpc.results.number(false);
        return rpcDone;
    }
    // nfsAccessCheck() reads the credential in the Unix layout, so other kinds must stop here.
    if (rpc.credentialKind != authUnix) return rpcDenied;
    const std::optional<std::uint64_t> id = nfsDecodeHandle(rpc.arguments.text());
    // A handle of the wrong length is bad; one whose object is gone, or is not for this machine,
    // is stale.
    if (!id)
        refuse(call, procedure, nfsBadHandle);
    else if (!findObject(rpc, *id, call.object))
        refuse(call, procedure, nfsStale);
    else
        procedure.serve(call);
    return rpc.arguments.isComplete() ? rpcDone : rpcBadArguments;
}

const RpcProgram nfsProgram{"NFS", 100003, 3, 3, nfsDispatch};
