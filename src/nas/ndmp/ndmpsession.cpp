// Signs on at a file server, and queries its attributes.
#include <algorithm>

#include "accounts/settings.h"
#include "kernel/options.h"
#include "messages/nas.h"
#include "nas/ndmp/ndmpconnection.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/crypto.h"
#include "platform/md5.h"

NdmpSession::NdmpSession() : peer(std::make_unique<NdmpConnection>()) {}
NdmpSession::~NdmpSession() { peer->close(); }

// ---- Signing on ----------------------------------------------------------------------------------------------------

namespace
{
enum NdmpAuth : std::uint32_t { authNone = 0, authText = 1, authMd5 = 2 }; // fixed: sent

struct ServerInfo {
    std::string vendor{}, product{}, revision{};
    std::vector<std::uint32_t> ways{}; // to sign on
    bool has(NdmpAuth way) const { return std::find(ways.begin(), ways.end(), way) != ways.end(); }
};
} // namespace

static NdmpRc getServerInfo(NdmpConnection& peer, ServerInfo& info)
{
    NdmpReply reply;
    if (const NdmpRc rc = peer.call(NdmpMessage::configGetServerInfo, {}, reply)) return rc;
    XdrReader& body = reply.body;
    info.vendor = body.text();
    info.product = body.text();
    info.revision = body.text();
    for (std::uint32_t count = body.number(); count && body.isComplete(); count--) info.ways.push_back(body.number());
    return ndmpOk;
}

// Makes the digest of a message that begins and ends with the password, and has the challenge in the middle.
static bool digestOf(std::string_view password, std::string_view challenge, Md5& digest)
{
    // The message has 128 bytes. With a password of 8 characters, it stands at 0 to 7 and again at
    // 120 to 127, the challenge at 56 to 119, and the gap stays zero. The limit of 32 makes the
    // longest case fit exactly: 32 + 64 + 32. The challenge must have 64 bytes, which the caller
    // checks.
    static constexpr std::size_t half = 64, longest = 32;
    std::array<std::byte, 2 * half> message{};
    const auto bytes = std::as_bytes(std::span(password.substr(0, longest)));
    std::copy(bytes.begin(), bytes.end(), message.begin());
    const auto middle = std::as_bytes(std::span(challenge));
    std::copy(middle.begin(), middle.end(), message.end() - half - static_cast<std::ptrdiff_t>(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), message.end() - static_cast<std::ptrdiff_t>(bytes.size()));
    const bool isMade = md5(message, digest);
    // Wiped whether or not the digest was made, as the message holds the password twice.
    wipeMemory(message);
    return isMade;
}

static NdmpRc signOnByDigest(NdmpConnection& peer, const std::string& user, std::string_view password)
{
    static constexpr std::size_t challengeSize = 64;
    NdmpReply reply;
    if (const NdmpRc rc = peer.call(NdmpMessage::configGetAuthAttr, XdrWriter().number(authMd5), reply)) return rc;
    // The answer names the method that it describes. With another method there is no challenge to
    // read, so the sign-on fails here.
    if (reply.body.number() != authMd5) return ndmpNotAuthorized;
    const std::string_view challenge = reply.body.fixed(challengeSize);
    Md5 digest;
    if (challenge.size() != challengeSize || !digestOf(password, challenge, digest)) return ndmpNotAuthorized;
    return peer.call(NdmpMessage::connectClientAuth, XdrWriter().number(authMd5).text(user).fixed(bytesAsText(digest)));
}

static NdmpRc signOnByText(NdmpConnection& peer, const std::string& user, std::string_view password)
{
    XdrWriter request;
    // In XDR the method and the two lengths take 4 bytes each, 12 together, so the 16 extra bytes
    // suffice. If the buffer had to grow, its old memory would be released with the password still
    // in it.
    request.bytes.reserve(xdrPadded(user.size()) + xdrPadded(password.size()) + 16); // no copy of the password stays
    request.number(authText).text(user).text(password);
    const NdmpRc rc = peer.call(NdmpMessage::connectClientAuth, request);
    wipeMemory(request.bytes);
    return rc;
}

static NdmpRc signOn(NdmpConnection& peer, const DataMover& mover)
{
    AdmSecret password;
    if (naReadDmPassword(mover, password.text) != naOk) return ndmpNotAuthorized;
    ServerInfo info;
    const NdmpRc rc = getServerInfo(peer, info); // some file servers answer this only after the sign-on
    // An error with the connection still open may only mean that the question came too early, so
    // the sign-on goes on. With a lost connection there is nothing left to try.
    if (!peer.isOpen()) return rc;
    // The digest is tried first, also when the methods are unknown, because it does not send the
    // password itself. A server that offers text and digest gets the digest, one with text alone
    // gets the text, and one with neither is asked for a sign-on without a password.
    if (rc || info.has(authMd5)) return signOnByDigest(peer, mover.user, password.text);
    if (info.has(authText)) return signOnByText(peer, mover.user, password.text);
    return peer.call(NdmpMessage::connectClientAuth, XdrWriter().number(authNone));
}

NdmpRc NdmpSession::open(const DataMover& mover)
{
    if (const NdmpRc rc = peer->open(mover.highAddress, mover.port)) return rc;
    const NdmpRc rc = signOn(*peer, mover);
    TRACE(SPI, "Sign-on at file server %s with NDMP version %d: rc=%d.", mover.highAddress.c_str(), peer->version(),
          rc);
    if (!rc) return ndmpOk;
    // Must be read before close(). If the connection is still open, the file server answered and
    // turned the sign-on down, whatever its code. A lost connection or a lack of memory keeps its
    // own result.
    const bool isRefused = peer->isOpen() && rc != ndmpNoMemory;
    peer->close();
    return isRefused ? ndmpNotAuthorized : rc;
}

// Prints a message for refused or failed connections, a wrong level and missing support; other
// results, success among them, print nothing.
void ndmpTellOpen(OutStreamDesc* out, const DataMover& mover, NdmpRc rc)
{
    if (rc == ndmpNotAuthorized || rc == ndmpNotConnected) outTextf(out, SPI_NAS_CONNECTION_FAILED, mover.highAddress);
    if (rc == ndmpBadLevel) outTextf(out, SPI_NAS_INVALID_OS_LEVEL, mover.highAddress);
    if (rc == ndmpNotSupported) outTextf(out, SPI_NAS_FUNC_NOT_SUPPORTED, mover.highAddress);
}

// ---- Properties of the file server ---------------------------------------------------------------------------------

static bool names(std::string_view text, std::string_view word) // ignores upper and lower case
{
    // Setting bit 0x20 turns an upper-case ASCII letter into its lower-case form: 'N' is 0x4E and
    // becomes 0x6E, 'n'.
    const auto isSame = [](char one, char other) { return (one | 0x20) == (other | 0x20); };
    return std::search(text.begin(), text.end(), word.begin(), word.end(), isSame) != text.end();
}

static FilerVendor vendorOf(const ServerInfo& info)
{
    struct Row {
        const char* word;
        FilerVendor vendor;
    };
    static constexpr Row rows[] = {{"netapp", FilerVendor::netapp},
                                   {"network appliance", FilerVendor::netapp},
                                   {"quenby", FilerVendor::quenby},
                                   {"celerra", FilerVendor::celerra}};
    // The word may stand anywhere in the vendor's or the product's name, and the first matching
    // row decides. With the option ndmpGenericCelera, a match on "celerra" is treated as an
    // unknown vendor.
    for (const Row& row : rows)
        if (names(info.vendor, row.word) || names(info.product, row.word))
            return row.vendor == FilerVendor::celerra && options.ndmpGenericCelera ? FilerVendor::other : row.vendor;
    return FilerVendor::other;
}

NdmpRc NdmpSession::getBackupTypes(std::vector<std::string>& types)
{
    NdmpReply reply;
    if (const NdmpRc rc = peer->call(NdmpMessage::configGetButypeInfo, {}, reply)) return rc;
    XdrReader& body = reply.body;
    for (std::uint32_t count = body.number(); count && body.isComplete(); count--) {
        types.emplace_back(body.text());
        // These pairs are not used, but must be read to reach the next type in the message.
        for (std::uint32_t values = body.number(); values && body.isComplete(); values--) {
            (void)body.text();
            (void)body.text();
        }
        (void)body.number(); // the abilities of this type
    }
    return ndmpOk;
}

NdmpRc NdmpSession::getNasInfo(FilerInfo& info)
{
    ServerInfo server;
    // Asked again here, after the sign-on, because some file servers don't answer this question
    // earlier.
    if (const NdmpRc rc = getServerInfo(*peer, server)) return rc;
    NdmpReply reply;
    if (const NdmpRc rc = peer->call(NdmpMessage::configGetHostInfo, {}, reply)) return rc;
    info.vendor = vendorOf(server);
    info.hostName = reply.body.text();
    info.osType = reply.body.text();
    info.osVersion = reply.body.text();
    info.hostId = reply.body.text();
    // `platform` and `osDetail` must be derived before the moves below, which leave the strings of
    // `server` without a usable value. The detail stays empty if it would only repeat the version.
    info.platform = server.product.empty() ? info.osType : server.product;
    info.osLevel = info.osVersion;
    info.osDetail = server.revision == info.osVersion ? "" : server.revision;
    info.vendorName = std::move(server.vendor);
    info.productName = std::move(server.product);
    info.revision = std::move(server.revision);
    info.version = peer->version();
    std::vector<std::string> types;
    // A file server that can't list its types still gives valid information; it then counts as one
    // without SnapMirror.
    if (const NdmpRc rc = getBackupTypes(types); rc && rc != ndmpNotSupported) return rc;
    info.canSnapMirror = std::find(types.begin(), types.end(), ndmpSnapMirrorType) != types.end();
    return ndmpOk;
}

static std::string upTo(std::size_t most, std::string_view text) { return std::string(text.substr(0, most)); }

NdmpRc NdmpSession::listFileSystems(std::vector<FilerFileSystem>& systems)
{
    static constexpr std::size_t longestName = 1024, longestType = 34;
    static constexpr std::uint32_t noTotal = 1, noUsed = 2;
    NdmpReply reply;
    if (const NdmpRc rc = peer->call(NdmpMessage::configGetFsInfo, {}, reply)) return rc;
    XdrReader& body = reply.body;
    for (std::uint32_t count = body.number(); count && body.isComplete(); count--) {
        FilerFileSystem system;
        // A bit in this mask says that a number below holds no valid value. The number is still in
        // the message and must be read, and is set to 0 afterwards: a mask of 3 clears both
        // capacity and occupancy.
        const std::uint32_t invalid = body.number();
        system.type = upTo(longestType, body.text());
        system.name = body.text();
        (void)body.text(); // the device's name
        system.capacity = body.number64();
        system.occupancy = body.number64();
        for (int i = 0; i < 3; i++) (void)body.number64(); // free room, and numbers of files
        for (std::uint32_t values = body.number(); values && body.isComplete(); values--) {
            (void)body.text();
            (void)body.text();
        }
        const std::string_view status = body.text();
        system.isRestricted = names(status, "restricted");
        system.isOffline = names(status, "offline");
        if (invalid & noTotal) system.capacity = 0;
        if (invalid & noUsed) system.occupancy = 0;
        // A type that is too long is cut, but a system whose name is too long is left out, since a
        // cut name would no longer lead to it.
        if (body.isComplete() && system.name.size() <= longestName) systems.push_back(std::move(system));
    }
    return body.isComplete() ? ndmpOk : ndmpFailed;
}

// ---- Devices of the file server ------------------------------------------------------------------------------------

NdmpRc NdmpSession::getDevices(NdmpDeviceKind kind, std::vector<NdmpDevice>& devices)
{
    const NdmpMessage question =
        kind == NdmpDeviceKind::tape ? NdmpMessage::configGetTapeInfo : NdmpMessage::configGetScsiInfo;
    NdmpReply reply;
    // A missing answer to this question gives success with an empty list, which validateDevice
    // takes to mean that names can't be checked.
    if (const NdmpRc rc = peer->call(question, {}, reply)) return rc == ndmpNotSupported ? ndmpOk : rc;
    XdrReader& body = reply.body;
    for (std::uint32_t count = body.number(); count && body.isComplete(); count--) {
        const std::string model(body.text());
        // A model can have several device names. Each becomes an entry of its own with the same
        // model, and the abilities that follow go to the entry just added.
        for (std::uint32_t names = body.number(); names && body.isComplete(); names--) {
            devices.push_back({kind, std::string(body.text()), model, {}});
            (void)body.number();
            for (std::uint32_t values = body.number(); values && body.isComplete(); values--) {
                // Read in a statement of its own, because C++ does not fix the order in which the
                // operands of + are evaluated, and the name comes before its value in the message.
                const std::string name(body.text());
                devices.back().abilities.emplace_back(name + "=" + std::string(body.text()));
            }
        }
    }
    return body.isComplete() ? ndmpOk : ndmpFailed;
}

// Accepts an exact match at once. Otherwise a name that differs only in upper and lower case is
// replaced by the file server's spelling, so "RST0" becomes "rst0". If several differ only in this
// way, the last one is taken.
NdmpRc NdmpSession::validateDevice(NdmpDeviceKind kind, std::string& name)
{
    std::vector<NdmpDevice> devices;
    if (const NdmpRc rc = getDevices(kind, devices)) return rc;
    const NdmpDevice* similar = nullptr;
    for (const NdmpDevice& one : devices) {
        if (one.name == name) return ndmpOk;
        // names() finds a word anywhere in a text; the equal length turns this into a comparison
        // of the whole name.
        if (one.name.size() == name.size() && names(one.name, name)) similar = &one;
    }
    if (similar) name = similar->name;
    // An empty list proves nothing about the name, so it is accepted unchanged.
    return devices.empty() || similar ? ndmpOk : ndmpNoDevice;
}
