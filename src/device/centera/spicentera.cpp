// Calls the Centera module. If it has lost its pool, the pool is opened again.
#include "device/centera/spicentera.h"

#include <array>
#include <cstdlib>
#include <cstring>
#include <list>
#include <utility>

#include "kernel/paths.h"
#include "kernel/pkmodule.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/trace.h"
#include "platform/module.h"

// Clips are written and searched with the same tag name; with another one findTag() would no
// longer find the data of existing clips.
static constexpr const char *moduleName = "Centera", *imageTag = "KVS_IMAGE";

// ---- The module ----------------------------------------------------------------------------------------------------

static constexpr const char* names[] = {"CENTERA_Init",
                                        "CENTERA_PoolOpen",
                                        "CENTERA_PoolClose",
                                        "CENTERA_PoolGetInfo",
                                        "CENTERA_PoolGetCapabilities",
                                        "CENTERA_ClipCreateW",
                                        "CENTERA_ClipOpen",
                                        "CENTERA_ClipGetName",
                                        "CENTERA_ClipGetTopTag",
                                        "CENTERA_ClipWrite",
                                        "CENTERA_ClipClose",
                                        "CENTERA_TagCreateW",
                                        "CENTERA_TagGetTagName",
                                        "CENTERA_TagGetFirstChild",
                                        "CENTERA_TagGetSibling",
                                        "CENTERA_TagClose",
                                        "CENTERA_StreamCreateGenericStream",
                                        "CENTERA_StreamGetInfo",
                                        "CENTERA_StreamClose",
                                        "CENTERA_BlobWrite",
                                        "CENTERA_BlobRead",
                                        "CENTERA_BlobReadPartial",
                                        "CENTERA_DeleteClip",
                                        "CENTERA_GetNumTags",
                                        "CENTERA_GetTotalSize",
                                        "CENTERA_PoolSetIntOption"};

namespace
{
// Each entry belongs to one device class; classes on the same cluster have entries with the same
// handle.
struct OpenPool {
    std::uint32_t deviceClass = 0;
    std::uint64_t handle = 0;
    std::string cluster{};
};
} // namespace

static std::array<void*, std::size(names)> routines; // set before other threads run
static PkMutex mutex("&SPIV->centeraMutex");
static std::list<OpenPool> pools GUARDED_BY(mutex);
static bool isActive GUARDED_BY(mutex) = false;

static CenteraExchange& exchangeOf(void* session) { return *static_cast<CenteraExchange*>(session); }

// The module calls these with the session pointer that begin() has set. Both waits lead to
// await(), because an exchange only knows whether a buffer is given. switchBuffers has nothing to
// do, as next() takes whatever buffer is given at that time.
static constexpr CenteraServices services{
    .trace = [](const char* text) { TRACE(CENTERA, "%s", text); },
    .waitForEmpty = [](void* session) { return exchangeOf(session).await(); },
    .tellEmpty = [](void* session) { return exchangeOf(session).settle(0); },
    .waitForFull = [](void* session) { return exchangeOf(session).await(); },
    .tellFull = [](void* session, std::uint32_t count) { return exchangeOf(session).settle(count); },
    .nextBuffer = [](void* session, char** buffer,
                     std::uint32_t* length) { return exchangeOf(session).next(buffer, length); },
    .switchBuffers = [](void*) { return 0; }};

// Loads the module, unless other users can change its file.
int spiInit()
{
    const std::string file = psInInstance("centera.so");
    // All paths return 0: without the module the start goes on, but isActive stays false and
    // call() refuses.
    if (!moduleIsSafe(file)) return 0;
    if (!routines[0] && pkLoadModule(file, names, routines)) return 0;
    reinterpret_cast<CenteraInit>(routines[0])(&services);
    {
        const Locked lock(mutex);
        isActive = true;
    }
    outMsgf(SPI_MODULE_LOADED, moduleName);
    return 0;
}

static bool hasCentera()
{
    const Locked lock(mutex);
    return isActive;
}

static CenteraCall find(std::string_view operation)
{
    // Starts at 1, as CENTERA_Init has another signature. The prefix has 8 characters, so
    // "PoolOpen" matches CENTERA_PoolOpen. callOnce() does not test for null: its operation must
    // be in names.
    for (std::size_t i = 1; i < std::size(names); i++)
        if (operation == names[i] + sizeof "CENTERA_" - 1) return reinterpret_cast<CenteraCall>(routines[i]);
    return nullptr;
}

// ---- Calls ---------------------------------------------------------------------------------------------------------

static int callOnce(const char* operation, CenteraInfo& info)
{
    info.result = info.errorCode = 0;
    info.errorText[0] = '\0';
    (void)find(operation)(&info);
    info.errorText[sizeof info.errorText - 1] = '\0';
    return info.result;
}

// Opens a lost pool again, for all classes on the same storage.
static bool reopen(CenteraInfo& info)
{
    // Works on a copy, so that the clip and tag handles in info survive; only the new pool is
    // taken over.
    CenteraInfo anew = info;
    if (callOnce("PoolOpen", anew)) {
        outMsgf(CENTERA_OPEN_FAILED, info.addresses);
        return false;
    }
    if (callOnce("PoolGetInfo", anew)) return false;
    info.pool = anew.pool;
    const Locked lock(mutex);
    for (OpenPool& one : pools)
        if (one.cluster == anew.cluster) one.handle = anew.pool;
    return true;
}

static std::uint64_t handleOf(std::uint32_t deviceClass)
{
    const Locked lock(mutex);
    for (const OpenPool& one : pools)
        if (one.deviceClass == deviceClass) return one.handle;
    return 0;
}

// Runs an operation and reports its failure. A stale reference is mended once: the pool is opened
// again and the operation repeated. Once a session is set for a blob transfer this is left out,
// because buffers that are already used up cannot be supplied again.
static SpiRc call(const char* operation, CenteraInfo& info)
{
    if (!hasCentera()) return spiFailed;
    if (callOnce(operation, info) == 0) return spiOk;
    if (info.result == centeraStaleReference && !info.session && reopen(info) && callOnce(operation, info) == 0)
        return spiOk;
    // A call that ended because the server wanted no more data fails without a message.
    if (!info.isCancelled)
        outMsgf(CENTERA_ERROR, info.errorCode, info.errorText, operation, std::to_string(info.deviceClass));
    return spiFailed;
}

// ---- Pools ---------------------------------------------------------------------------------------------------------

template <std::size_t size> static void put(char (&to)[size], std::string_view text)
{
    // The rest of the field becomes zero and at least one zero stays at the end; longer text is
    // cut, a clip name after 127 characters.
    std::memset(to, 0, size);
    std::memcpy(to, text.data(), std::min(text.size(), size - 1));
}

static SpiRc checkPool(CenteraInfo& info)
{
    // atoi() reads only the main number: "2.4" gives 2 and passes, "1.9" gives 1 and is refused,
    // as is text without a number, which gives 0.
    if (std::atoi(info.version) < 2) {
        outMsgf(CENTERA_DOWNLEVEL, info.version);
        return spiFailed;
    }
    if (call("PoolGetCapabilities", info) == spiOk && info.capabilities == centeraNeededCapabilities) return spiOk;
    outMsgf(CENTERA_NO_CAPABILITY, std::to_string(info.capabilities));
    return spiFailed;
}

// Opens a pool, which all classes on the same storage share.
static SpiRc openNew(CenteraInfo& info)
{
    if (callOnce("PoolOpen", info)) {
        outMsgf(CENTERA_OPEN_FAILED, info.addresses);
        return spiFailed;
    }
    SpiRc rc = call("PoolGetInfo", info);
    if (!rc) rc = checkPool(info);
    info.option = centeraAvoidsCollisions;
    if (!rc) rc = call("PoolSetIntOption", info);
    CenteraInfo superfluous = info;
    if (!rc) {
        const Locked lock(mutex);
        // Search and entry happen under one lock, so classes that open the same cluster at once
        // end up with one handle.
        for (const OpenPool& one : pools)
            if (one.cluster == info.cluster) info.pool = one.handle;
        pools.push_front({info.deviceClass, info.pool, info.cluster});
    }
    // If class 1 holds cluster A with handle 5 and class 2 has just got handle 9 for it, class 2
    // is entered with 5 and 9 is closed. A new handle is also closed if a step failed.
    if (rc || info.pool != superfluous.pool) (void)callOnce("PoolClose", superfluous);
    return rc;
}

static SpiRc openPool(const DevClass& devClass, CenteraInfo& info)
{
    if (!hasCentera()) {
        outMsgf(SPI_MODULE_NOT_LOADED, moduleName);
        return spiFailed;
    }
    // Clears all fields, so callers fill in names and offsets only afterwards.
    info = {};
    std::memcpy(info.mark, "CENTERA1", sizeof info.mark);
    info.deviceClass = devClass.id;
    put(info.addresses, devClass.addresses);
    put(info.wantedTagName, imageTag);
    info.pool = handleOf(devClass.id);
    return info.pool ? spiOk : openNew(info);
}

void spiHalt()
{
    std::list<OpenPool> open;
    {
        const Locked lock(mutex);
        isActive = false;
        open.swap(pools);
    }
    while (!open.empty()) {
        CenteraInfo info{};
        info.pool = open.front().handle;
        // A handle shared by several classes is closed only once. callOnce() is used because
        // call() refuses work once isActive is false.
        open.remove_if([&info](const OpenPool& one) { return one.handle == info.pool; });
        (void)callOnce("PoolClose", info);
    }
}

void spiCenteraShow(OutStreamDesc* out)
{
    outPrintf(out, "~Server Plug-In Global Variables:~");
    outPrintf(out, "~Open Centera pools:~");
    const Locked lock(mutex);
    for (const OpenPool& one : pools)
        outPrintf(out, "  devClassId=%u, clusterId=%s, handle=0x%010llX.~", one.deviceClass, one.cluster.c_str(),
                  static_cast<unsigned long long>(one.handle));
}

SpiRc spiCenteraDeleteClip(const DevClass& devClass, const std::string& name)
{
    CenteraInfo info;
    if (const SpiRc rc = openPool(devClass, info)) return rc;
    put(info.clipName, name);
    return call("DeleteClip", info);
}

SpiRc spiCenteraGetUsage(const DevClass& devClass, std::uint64_t& capacity, std::uint64_t& freeSpace)
{
    CenteraInfo info;
    SpiRc rc = openPool(devClass, info);
    if (!rc) rc = call("PoolGetInfo", info);
    capacity = info.capacity;
    freeSpace = info.freeSpace;
    return rc;
}

// ---- Buffers -------------------------------------------------------------------------------------------------------

bool CenteraExchange::give(std::span<std::byte> given, std::size_t& count)
{
    const Locked lock(mutex);
    // Hands a buffer to the module's thread and waits until it is settled or the transfer has
    // ended, so the caller can reuse the memory afterwards.
    buffer = given;
    moved = 0;
    isGiven = true;
    changed.broadcast();
    while (isGiven && !isEnded) changed.wait(mutex);
    count = moved;
    return !isGiven;
}

void CenteraExchange::leave()
{
    const Locked lock(mutex);
    // Wakes await() without a buffer, whereupon next() reports length 0, the sign for the module
    // to end the transfer.
    isLeft = true;
    changed.broadcast();
}

int CenteraExchange::await()
{
    const Locked lock(mutex);
    while (!isGiven && !isLeft) changed.wait(mutex);
    return 0;
}

int CenteraExchange::next(char** to, std::uint32_t* length)
{
    const Locked lock(mutex);
    *to = isGiven ? reinterpret_cast<char*>(buffer.data()) : nullptr;
    *length = isGiven ? static_cast<std::uint32_t>(buffer.size()) : 0;
    return 0;
}

int CenteraExchange::settle(std::uint32_t count)
{
    const Locked lock(mutex);
    moved = count;
    isGiven = false;
    changed.broadcast();
    return 0;
}

void CenteraExchange::end()
{
    const Locked lock(mutex);
    // Without this, give() would wait forever for a module that has returned early.
    isEnded = true;
    changed.broadcast();
}

// ---- Clips ---------------------------------------------------------------------------------------------------------

// Starts a transfer. The module takes or fills its buffers on a thread of its own.
SpiRc CenteraClip::begin(const char* operation)
{
    // From here until endBlob() the thread uses info, so no other call may use it. The session
    // also keeps call() from opening the pool again.
    info.session = &exchange;
    const auto transfer = [this, operation] {
        blobRc = call(operation, info);
        exchange.end();
        return 0;
    };
    return pkCreateThread("CenteraBlob", transfer, &thread) ? spiFailed : spiOk;
}

void CenteraClip::endBlob()
{
    // Must come before joining: the module may be waiting for another buffer and would never
    // return.
    exchange.leave();
    // The member becomes -1, so a second call, as from closeAll() after finish(), joins nothing.
    if (thread >= 0) (void)pkJoinThread(std::exchange(thread, -1));
}

SpiRc CenteraClip::create(const DevClass& devClass, int keptDays)
{
    if (const SpiRc rc = openPool(devClass, info)) return rc;
    info.retentionDays = static_cast<std::uint16_t>(keptDays);
    if (const SpiRc rc = call("ClipCreateW", info)) return rc;
    // Each flag is set only after its call succeeded, so closeAll() closes exactly what was
    // opened.
    hasClip = true;
    if (const SpiRc rc = call("ClipGetTopTag", info)) return rc;
    hasTopTag = true;
    if (const SpiRc rc = call("TagCreateW", info)) return rc;
    hasTag = true;
    if (const SpiRc rc = call("StreamCreateGenericStream", info)) return rc;
    hasStream = true;
    return begin("BlobWrite");
}

SpiRc CenteraClip::write(std::span<std::byte> data)
{
    std::size_t unused = 0;
    // Success only means that the module has taken the data; an error in storing them may show up
    // first in finish().
    return exchange.give(data, unused) ? spiOk : spiFailed;
}

SpiRc CenteraClip::finish(std::string& name)
{
    endBlob();
    if (blobRc) return spiFailed;
    // TagClose takes its handle from info.tag. The flag falls before the call so that closeAll()
    // does not close the tag a second time.
    info.tag = info.foundTag;
    hasTag = false;
    if (const SpiRc rc = call("TagClose", info)) return rc;
    if (const SpiRc rc = call("ClipWrite", info)) return rc;
    // A name may fill the field without a terminating zero.
    name.assign(info.clipName, strnlen(info.clipName, sizeof info.clipName));
    closeAll();
    // Without a name the clip could never be found again.
    return name.empty() ? spiFailed : spiOk;
}

SpiRc CenteraClip::findTag()
{
    if (const SpiRc rc = call("ClipGetTopTag", info)) return rc;
    hasTopTag = true;
    if (const SpiRc rc = call("TagGetFirstChild", info)) return rc;
    while (info.tag) {
        if (const SpiRc rc = call("TagGetTagName", info)) return rc;
        if (!std::strncmp(info.tagName, info.wantedTagName, sizeof info.tagName)) {
            info.foundTag = info.tag;
            hasTag = true;
            return spiOk;
        }
        // The sibling must be asked for while the tag is still open, since the tag is the
        // argument.
        SpiRc rc = call("TagGetSibling", info);
        const std::uint64_t sibling = rc ? 0 : info.siblingTag;
        if (!rc) rc = call("TagClose", info);
        if (rc) return rc;
        info.tag = sibling;
    }
    outDiagf(HERE, "Could not find a centera tag with name %s.", info.wantedTagName);
    return spiFailed;
}

SpiRc CenteraClip::open(const DevClass& devClass, const std::string& name, std::uint64_t offset)
{
    // Every failure to get a pool becomes spiAway, which lets the caller tell storage that is away
    // from a clip that cannot be read.
    if (openPool(devClass, info) != spiOk) return spiAway;
    put(info.clipName, name);
    if (const SpiRc rc = call("ClipOpen", info)) return rc;
    hasClip = true;
    if (const SpiRc rc = findTag()) return rc;
    if (const SpiRc rc = call("StreamCreateGenericStream", info)) return rc;
    hasStream = true;
    info.offset = offset;
    // info.length is still 0 from openPool(), which means up to the end of the blob.
    return begin(offset ? "BlobReadPartial" : "BlobRead");
}

SpiRc CenteraClip::read(std::span<std::byte> data)
{
    std::size_t moved = 0;
    if (!exchange.give(data, moved)) return spiFailed;
    // If 300 bytes are left for a span of 500, moved is 300 and the result is spiTooShort.
    return moved == data.size() ? spiOk : spiTooShort;
}

// Closes everything in the opposite order of opening.
void CenteraClip::closeAll()
{
    // The thread must be gone first, as it uses info and the stream.
    endBlob();
    if (std::exchange(hasStream, false)) (void)call("StreamClose", info);
    info.tag = info.foundTag;
    if (std::exchange(hasTag, false)) (void)call("TagClose", info);
    info.tag = info.topTag;
    if (std::exchange(hasTopTag, false)) (void)call("TagClose", info);
    if (std::exchange(hasClip, false)) (void)call("ClipClose", info);
}
