// The page shadow: a file with the last batch of database pages, which repairs pages that a power failure leaves half
// written on the volumes.
//
// The shadow is valid only if it has the token of the volume definition file, which gets a new token when the server
// starts, and when the shadow fails.
//
// The shadow's layout, little-endian: a page with these fields, by offset: 0 version, 4 sequence number of the batch,
// 8 number of pages, 12 their addresses, 268 and 272 keys of the database, 276 token; then the pages as on the volumes,
// and a page that repeats the first 8 bytes. In the older version that last page always follows 64 pages.
#include <cerrno>
#include <cstring>

#include "kernel/bytes.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "log/lvm_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/point.h"

static constexpr std::uint32_t shadowVersion = 3, oldVersion = 2;
static constexpr std::size_t sequenceAt = 4, countAt = 8, addressesAt = 12, firstKeyAt = 268, secondKeyAt = 272;
static constexpr std::size_t tokenAt = 276, tokenRoom = 14;
static constexpr std::size_t batchMark = 8; // bytes of the head that the last page repeats
static constexpr std::size_t fileSize = (1 + lvmMaxBatch + 1) * lvmPageSize;

enum class ShadowState { waiting, on, failed }; // waiting: not needed so far

struct LvmShadow {
    LvmShadow(std::uint32_t key1, std::uint32_t key2) : key1(key1), key2(key2) {}
    const std::uint32_t key1, key2;
    Latch latch;
    ShadowState state = ShadowState::waiting; // guarded by the volume manager's mutex; changed only with the latch held

    // Used only with the latch held.
    File file;
    const CheckedBuffer buffer{HERE, fileSize};
    std::uint32_t sequence = 0;
};

static std::string shadowFileName()
{
    const std::string name = options.databasePageShadowFile.get();
    return pkIsAbsolutePath(name) ? name : psGetInstancePath() + name;
}

static std::byte* shadowPage(std::byte* contents, std::size_t index) { return contents + (1 + index) * lvmPageSize; }

// ---- The token -----------------------------------------------------------------------------------------------------

static std::string newToken()
{
    auto number = static_cast<std::uint64_t>(clockMilliseconds());
    (void)randomBytes(std::as_writable_bytes(std::span(&number, 1)));
    constexpr std::uint64_t least = 1'000'000'000'000; // a number of 13 digits
    return std::to_string(least + number % (9 * least));
}

// Makes the shadow's content invalid.
static void renewToken() REQUIRES(LVMV->mutex)
{
    LVMV->shadowTokenOut = newToken();
    std::vector<std::string> volumes;
    if (lvmWriteDefFile() != lvmOk) (void)lvmReadDiskDefFile(volumes, LVMV->shadowTokenOut);
}

// ---- Writing -------------------------------------------------------------------------------------------------------

static bool hasTwoGoodCopies(const LvmCopySet& set)
{
    return std::count_if(set.disks.begin(), set.disks.end(), [](int disk) {
               return disk >= 0 && LVMV->disks[static_cast<std::size_t>(disk)]->state == LvmCopyState::synced;
           }) >= 2;
}

// Whether one copy of each page is always valid.
static bool isProtected()
{
    return LVMV->volumes[lvDb]->writeMode == LvmWriteMode::sequential &&
           std::all_of(LVMV->copySets.begin(), LVMV->copySets.end(),
                       [](const auto& set) { return !set || set->volume != lvDb || hasTwoGoodCopies(*set); });
}

// Prepares the buffer with the batch, and returns the number of bytes to write.
static std::size_t fill(LvmShadow& shadow, std::span<const LvmPage> pages)
{
    std::byte* const head = shadow.buffer.data();
    putLe32(head + sequenceAt, ++shadow.sequence);
    putLe32(head + countAt, static_cast<std::uint32_t>(pages.size()));
    for (std::size_t i = 0; i < pages.size(); i++) {
        putLe32(head + addressesAt + 4 * i, pages[i].page);
        std::memcpy(shadowPage(head, i), pages[i].buffer, lvmPageSize);
        lvmSealPage(shadowPage(head, i), pages[i].page);
    }
    std::memcpy(shadowPage(head, pages.size()), head, batchMark);
    return (1 + pages.size() + 1) * lvmPageSize;
}

static int write(LvmShadow& shadow, std::size_t bytes)
{
    const int error = shadow.file.writeAt(0, shadow.buffer.bytes().first(bytes));
    return error ? error : shadow.file.sync();
}

// Writes the file in its full size, so that no later write needs disk space.
static int openFile(LvmShadow& shadow, const std::string& name, const std::string& token)
{
    const unsigned direct = platformOptions.directIo ? fileDirect : 0u;
    if (const int error = shadow.file.open(name, fileWrite | fileCreate | direct)) return error;
    if (!shadow.file.lock()) return EBUSY;
    std::byte* const head = shadow.buffer.data();
    putLe32(head, shadowVersion);
    putLe32(head + firstKeyAt, shadow.key1);
    putLe32(head + secondKeyAt, shadow.key2);
    token.copy(reinterpret_cast<char*>(head + tokenAt), tokenRoom - 1);
    (void)fill(shadow, {});
    return write(shadow, fileSize);
}

static void giveUp(LvmShadow& shadow, int error) REQUIRES(LVMV->mutex)
{
    TRACE(LVM, "The page shadow has failed: %s.\n", fileErrorText(error).c_str());
    shadow.state = ShadowState::failed;
    renewToken();
    outMsgf(LVM_DB_PAGESHADOW_DISABLED);
}

static void begin(LvmShadow& shadow) REQUIRES(LVMV->mutex)
{
    const std::string name = shadowFileName(), token = LVMV->shadowTokenOut;
    int error;
    {
        const Unlocked unlocked(LVMV->mutex);
        error = openFile(shadow, name, token);
    }
    if (error) return giveUp(shadow, error);
    shadow.state = ShadowState::on;
    outMsgf(LVM_DB_PAGESHADOW_STARTED, name);
}

static void writeBatch(LvmShadow& shadow, std::span<const LvmPage> pages) REQUIRES(LVMV->mutex)
{
    int error;
    {
        const Unlocked unlocked(LVMV->mutex);
        error = write(shadow, fill(shadow, pages));
        if (!error) error = POINT("lvm.shadow.written");
    }
    if (error) giveUp(shadow, error);
}

// Whether a batch must be written to the shadow. Once used, the shadow stays in use, so that it has the last batch.
static bool isNeeded(const LvmShadow& shadow)
{
    return shadow.state == ShadowState::on || (shadow.state == ShadowState::waiting && !isProtected());
}

LvmShadowed::LvmShadowed(std::span<const LvmPage> pages)
{
    const Locked lock(LVMV->mutex);
    LvmShadow* const shadow = LVMV->shadow.get();
    if (!shadow || !isNeeded(*shadow)) return;
    latch.emplace(shadow->latch, latchExclusive, LVMV->mutex, HERE);
    if (shadow->state == ShadowState::waiting) begin(*shadow);
    if (shadow->state == ShadowState::on) writeBatch(*shadow, pages);
}

LvmShadowed::~LvmShadowed() = default;

void lvmShadowHalt() { LVMV->shadow.reset(); }

std::string lvmDescribeShadow()
{
    static constexpr const char* states[] = {"waiting", "on", "failed"};
    const LvmShadow* const shadow = LVMV->shadow.get();
    return std::string("DB Page Shadow: ") + (shadow ? states[static_cast<std::size_t>(shadow->state)] : "off") +
           ", In token " + LVMV->shadowTokenIn + ", Out token " + LVMV->shadowTokenOut;
}

// ---- The start -----------------------------------------------------------------------------------------------------

static bool holdsWholeBatch(std::byte* contents)
{
    const std::uint32_t version = le32(contents), count = le32(contents + countAt);
    if ((version != shadowVersion && version != oldVersion) || count > lvmMaxBatch) return false;
    const std::size_t pagesBefore = version == oldVersion ? lvmMaxBatch : count;
    if (std::memcmp(shadowPage(contents, pagesBefore), contents, batchMark) != 0) return false;
    for (std::uint32_t i = 0; i < count; i++)
        if (lvmCheckPage(shadowPage(contents, i), le32(contents + addressesAt + 4 * i)) != LvmPageFault::none)
            return false;
    return true;
}

static bool isOfDatabase(const std::byte* contents, std::uint32_t key1, std::uint32_t key2, const std::string& token)
{
    const char* const itsToken = reinterpret_cast<const char*>(contents + tokenAt);
    return le32(contents + firstKeyAt) == key1 && le32(contents + secondKeyAt) == key2 &&
           std::string(itsToken, strnlen(itsToken, tokenRoom)) == token;
}

static int readFile(const std::string& name, std::span<std::byte> contents)
{
    File file;
    std::size_t got = 0;
    const int error = file.open(name, fileRead);
    return error ? error : file.readAt(0, contents, got);
}

// Whether all readable copies have this version of the page, or one has a newer version.
static bool isOnVolumes(std::uint32_t address, std::uint64_t version)
{
    const std::vector<LvmImage> images = lvmReadImages(lvDb, address);
    const auto isThere = [=](const LvmImage& image) { return image.isGood && le64(image.bytes) >= version; };
    const auto isNewer = [=](const LvmImage& image) { return image.isGood && le64(image.bytes) > version; };
    return std::any_of(images.begin(), images.end(), isNewer) ||
           (!images.empty() && std::all_of(images.begin(), images.end(), isThere));
}

// Writes the pages that did not reach the database.
static LvmRc completeBatch(std::byte* contents)
{
    std::vector<LvmPage> missing;
    for (std::uint32_t i = 0; i < le32(contents + countAt); i++) {
        const std::uint32_t address = le32(contents + addressesAt + 4 * i);
        std::byte* const page = shadowPage(contents, i);
        if (address >= lvmGetAllocatedPages(lvDb) || isOnVolumes(address, le64(page))) continue;
        lvmToggleStamp(page);
        missing.push_back({address, page});
    }
    if (missing.empty()) return lvmOk;
    outMsgf(LVM_DB_PAGESHADOW_CORRECTIVE_ACTION_NEEDED);
    const LvmRc rc = lvmBatchWrite(lvDb, missing);
    if (rc)
        outMsgf(LVM_DB_PAGESHADOW_FIX_FAILED);
    else
        outMsgf(LVM_DB_PAGESHADOW_FIX_OK);
    return rc;
}

// Repairs the database with the last batch, if the file has it.
static LvmRc useFile(std::uint32_t key1, std::uint32_t key2, bool isExpected)
{
    const std::string name = shadowFileName();
    const CheckedBuffer contents(HERE, fileSize);
    const int error = readFile(name, contents.bytes());
    if (!error && isOfDatabase(contents.data(), key1, key2, LVMV->shadowTokenIn) && holdsWholeBatch(contents.data()))
        return completeBatch(contents.data());
    TRACE(LVM, "Page shadow file %s is not used: %s.\n", name.c_str(),
          error ? fileErrorText(error).c_str() : "invalid");
    if (isExpected && error == ENOENT) outMsgf(LVM_DB_PAGESHADOW_NO_FILE, name);
    if (isExpected && error != ENOENT) outMsgf(LVM_DB_PAGESHADOW_CONTENTS_INVALID, name);
    return lvmOk;
}

void lvmValidateDBPageShadowFile(std::uint32_t key1, std::uint32_t key2)
{
    bool isNew, isExpected;
    {
        const Locked lock(LVMV->mutex);
        if (!LVMV->updateAllowed) return;
        isNew = LVMV->volumes[lvDb]->mode == LvmMode::format;
        isExpected = options.databasePageShadow && !isProtected();
    }
    if (!isNew && useFile(key1, key2, isExpected) != lvmOk) return; // the next start tries again
    {
        const Locked lock(LVMV->mutex);
        renewToken();
        if (options.databasePageShadow)
            LVMV->shadow = {new LvmShadow(key1, key2), [](LvmShadow* shadow) { delete shadow; }};
    }
    const LvmShadowed nothing({}); // creates the file now, if it is needed
}
