// Stores, finds and reads plans that one server keeps for another. A plan is a stream with this header:
//
//    at 0 "RPFID1"; at 10 the size of the text, up to 32 digits; at 42 the platform that has written the plan
//
// 255 bytes in all; the rest is zeros.
#include "drm/drmremote.h"

#include <algorithm>
#include <map>

#include "accounts/accounts.h"
#include "bitfile/bfquery.h"
#include "db/icvolhist.h"
#include "device/pvrblock.h"
#include "drm/drmplan.h"
#include "inventory/imfs.h"
#include "kernel/bytes.h"
#include "kernel/pattern.h"
#include "messages/command.h"
#include "messages/drm.h"
#include "messages/export.h"
#include "messages/log.h"
#include "policy/pmset.h"
#include "session/volumes/reconcile.h"
#include "storage/sequential/assdstream.h"

// Stores a plan's text on another server behind a fixed header, lists the plans that are kept
// there or are kept here for others, and reads their text back. The header carries the length of
// the text, and both ways of reading count it down to learn whether the plan is complete.
// drmReadPlanThere needs just a device class and a name, and the stream takes care of the blocks.
// drmReadPlanHere instead needs an entry from drmListPlansHere, whose objects it feeds in order to
// one Unpacking, which takes the blocks apart itself.
static constexpr std::size_t headerSize = 255, sizePlace = 10, platformPlace = 42;
static constexpr std::string_view mark = "RPFID";
static constexpr std::size_t streamHeader = 8; // bytes in front of the plan's header

namespace
{
struct Header {
    std::uint64_t bytes = 0;
    std::string platform{};
};
} // namespace

static std::span<const std::byte> bytesOf(std::string_view text) { return std::as_bytes(std::span(text)); }
static std::string_view textOf(std::span<const std::byte> bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Makes the header of a stored plan. The platform "NT" means that the stanzas have their usual names.
static std::string putHeader(std::uint64_t bytes)
{
    // Each replacement has the length of what it replaces, so the header keeps its 255 bytes. The
    // zeros that remain end the fields as C strings. A 64-bit size has at most 20 digits and so
    // stays clear of the platform at 42.
    std::string header(headerSize, '\0');
    header.replace(0, mark.size() + 1, std::string(mark) + "1");
    const std::string digits = std::to_string(bytes);
    header.replace(sizePlace, digits.size(), digits);
    return header.replace(platformPlace, 2, "NT");
}

static bool getHeader(std::string_view text, Header& header)
{
    if (text.size() != headerSize || !text.starts_with(mark)) return false;
    const auto field = [text](std::size_t from) { return std::string(text.substr(from).data()); };
    // The fields are read up to their first zero byte. The last byte must therefore be zero before
    // a field is read, or the reading could run past the header.
    if (text.back() != '\0') return false;
    header = {std::strtoull(field(sizePlace).c_str(), nullptr, 10), field(platformPlace)};
    return true;
}

// ---- Storing -------------------------------------------------------------------------------------------------------

static SsRc write(AsSdOutput& stream, const DrmPrParms& parms, std::string_view text)
{
    // Running out of space before the stream has got a single volume is reported as a volume in
    // use; with volumes already there, it stays a lack of space.
    if (const SsRc rc = stream.open()) return rc == ssNoSpace && stream.volumes().empty() ? ssVolInUse : rc;
    // The text goes out in pieces of pvrBlockSize, the last one shorter, and cancelling is noticed
    // between them. An empty text writes no piece, but the stream is still opened and closed.
    for (std::size_t at = 0; at < text.size(); at += pvrBlockSize) {
        if (parms.isCancelled()) return ssCancelled;
        if (const SsRc rc = stream.write(bytesOf(text.substr(at, pvrBlockSize)))) return rc;
    }
    return stream.close();
}

// A cause that is told here comes back as drmPrTold, so the caller does not name it again. A code
// without a message of its own becomes drmPrFailed, for which the caller has a general one.
static DrmPrRc tellFailure(const DrmPrParms& parms, SsRc rc)
{
    static constexpr std::pair<SsRc, Message<Text>> messages[] = {{ssVolInUse, DRM_RPF_VOLUME_IN_USE},
                                                                  {ssWriteFailed, XI_OUTPUT_ERROR_BITFILE},
                                                                  {ssUnavailable, XI_MEDIA_INACCESSIBLE_BITFILE},
                                                                  {ssNoMountPoint, XI_MP_NOT_GRANTED_BITFILE},
                                                                  {ssCancelled, XI_OP_CANCELLED},
                                                                  {ssLockConflict, ADM_CMD_LOCK_CONFLICT}};
    if (rc == ssNoSpace) {
        parms.tell(DRM_RPF_NO_SPACE, parms.devClass->name, std::to_string(parms.devClass->capacity));
        return drmPrTold;
    }
    for (const auto& [code, message] : messages) {
        if (code != rc) continue;
        parms.tell(message);
        return drmPrTold;
    }
    return drmPrFailed;
}

// Makes one row per volume; the rows share time, series and device class and differ in volume and
// sequence number.
static DrmPrRc enterInHistory(const DrmPlan& plan, const std::vector<std::string>& volumes)
{
    const DevClass& devClass = *plan.parms.devClass;
    VolHistRow entry;
    entry.time = static_cast<std::uint32_t>(dateToTime(plan.date));
    entry.type = plan.parms.isSnapshot ? VolHistType::rpfSnapshot : VolHistType::rpFile;
    entry.series = plan.backupSeries;
    entry.stream = 1;
    entry.deviceClass = devClass.name;
    entry.location = devClass.server;
    TmTxn txn(HERE);
    TbRc rc = icLockVolHist(txn) != lockGranted ? tbNotAvailable : tbOk;
    for (const std::string& volume : volumes) {
        entry.sequence++;
        entry.volume = volume;
        // After the first error the remaining volumes are passed over, and the transaction's end()
        // below is not called.
        if (!rc) rc = icInsertVolHist(txn, entry);
    }
    return !rc && txn.end() == tmOk ? drmPrOk : drmPrFailed;
}

DrmPrRc drmPrStoreRPFInVirtualVol(const DrmPlan& plan, const std::string& text, std::string& name)
{
    const DrmPrParms& parms = plan.parms;
    name = parms.devClass->server + "." + drmPrStamp(plan.date);
    // The suffix ends up as the use of the volumes, by which plansIn later recognizes plans and
    // tells snapshots from others.
    AsSdOutput stream({parms.devClass, {name}, false, parms.isSnapshot ? ".RPFS" : ".RPF"},
                      bytesOf(putHeader(text.size())));
    if (const SsRc rc = write(stream, parms, text)) return tellFailure(parms, rc);
    if (const DrmPrRc rc = enterInHistory(plan, stream.volumes())) return rc;
    // The volumes are kept only after the history knows them. Every failure above returns without
    // this call.
    stream.keep();
    for (std::size_t i = 0; i < stream.volumes().size(); i++) parms.tell(DL_DUMP_VOL_USED, i + 1, stream.volumes()[i]);
    return drmPrOk;
}

// ---- Finding -------------------------------------------------------------------------------------------------------

// Computes the size of a plan's text from its stored size. Every block has a header; the first holds no text.
static std::uint64_t sizeOfText(std::uint64_t stored)
{
    static constexpr std::uint64_t first = pvrBlockHeader + streamHeader + headerSize;
    if (stored <= first) return 0;
    // The division rounds up, since the last block has a header too. If blocks had 1000 bytes with
    // 20 of header, a rest of 2100 would make 3 blocks and 2100 - 60 = 2040 bytes of text.
    const std::uint64_t rest = stored - first, blocks = (rest + pvrBlockSize - 1) / pvrBlockSize;
    // The minimum keeps the unsigned difference from wrapping around when the rest is smaller than
    // the headers: the result is then 0.
    return rest - std::min(rest, blocks * pvrBlockHeader);
}

static std::vector<DrmStoredPlan> plansIn(std::vector<VolumeObject> objects, const std::string& node)
{
    std::vector<DrmStoredPlan> plans;
    for (const ReconcileVolume& volume : smGroupVolumes(std::move(objects))) {
        if (volume.use != "RPF" && volume.use != "RPFS") continue;
        DrmStoredPlan& plan = plans.emplace_back(DrmStoredPlan{volume.name, node, volume.deviceClass});
        plan.isSnapshot = volume.use == "RPFS";
        plan.isMarked = volume.isMarked;
        plan.marked = volume.marked;
        plan.bytes = sizeOfText(volume.size);
        for (const VolumeObject& one : volume.objects) plan.objects.push_back(one.id);
        // Ascending ids give the order in which drmReadPlanHere reads the objects; in another
        // order the blocks would not fit together.
        std::sort(plan.objects.begin(), plan.objects.end());
    }
    return plans;
}

int drmListPlansThere(const DevClass& devClass, std::vector<DrmStoredPlan>& plans)
{
    const std::string any(1, anyCharacters);
    VolumeSessionPointer session;
    std::vector<VolumeObject> objects;
    if (const int rc = smTakeVolumeSession(devClass.server, pkGetThreadContext(), session)) return rc;
    const int rc = session->sendArchQry(any, "RPF" + any, true, objects);
    // The name is copied now because the session may be handed back on the next line and is gone
    // from here afterwards.
    const std::string node = session->server->request.connectAs;
    // A lost session is not handed back for further use; it ends with this function.
    if (!session->isLost()) smRestVolumeSession(std::move(session), devClass.mountRetentionMinutes);
    // The query covers plans of all device classes on that server, so the others are dropped here.
    // Plans that arrived before an error are still added.
    for (DrmStoredPlan& plan : plansIn(std::move(objects), node))
        if (plan.deviceClass == devClass.name) plans.push_back(std::move(plan));
    return rc == servNotFound ? servOk : rc;
}

// Finds plans among the volumes that another server keeps here.
static ImRc readObjects(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::vector<VolumeObject>& objects,
                        std::map<std::uint64_t, std::uint32_t>& classes)
{
    TbRc rc;
    for (const ArchiveObject& row : archiveObjects.scan(txn, rc, node, fs)) {
        VolumeObject object{row.id, fs, 0, row.high, row.low};
        if (!row.low.starts_with("RPF") || !parseObjInfo(row.info, object.info)) continue;
        classes[row.id] = row.managementClass;
        objects.push_back(std::move(object));
    }
    if (rc) {
        tbTell(HERE, rc);
        return imInternal;
    }
    // The sizes are looked up after the scan has ended. An object that the bitfile side does not
    // know is no error here and stays in the list.
    for (VolumeObject& object : objects) {
        StoredObject stored;
        BfObjectState state;
        if (const ImRc failed = imGetObject(txn, object.id, stored)) return failed;
        if (const BfRc failed = bfGetObjectState(txn, object.id, state); failed && failed != bfNotFound)
            return imInternal;
        // The object's own header does not belong to the volume's bytes. The minimum keeps the
        // difference from wrapping around if the stored size is smaller.
        object.info.size = state.size - std::min<std::uint64_t>(state.size, stored.headerSize.value_or(0));
    }
    return imOk;
}

ImRc drmListPlansHere(TmTxnDesc* txn, const std::string& name, std::vector<DrmStoredPlan>& plans)
{
    const auto node = nodeDirectory.find(name);
    std::uint32_t fs = 0;
    std::vector<VolumeObject> objects;
    std::map<std::uint64_t, std::uint32_t> classes; // by object
    // An unknown node, or one that is not a server, simply has no plans: the list stays as it is
    // and the result is success. The same holds for a missing filespace below.
    if (!node || node->type != NodeType::server) return imOk;
    if (const ImRc rc = imGetFsId(txn, node->id, smVolumeFilespace, fs)) return rc == imNoFs ? imOk : rc;
    if (const ImRc rc = readObjects(txn, node->id, fs, objects, classes)) return rc;
    for (DrmStoredPlan& plan : plansIn(std::move(objects), name)) {
        // The class of the object with the lowest id stands for the whole plan, which relies on
        // every group having at least one object.
        plan.managementClass = pmGetMcName(txn, classes[plan.objects.front()]);
        plans.push_back(std::move(plan));
    }
    return imOk;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

SsRc drmReadPlanThere(const DevClassPointer& devClass, const std::string& name, DrmPlanText& text)
{
    Header header;
    AsSdInput stream(devClass, {name});
    if (const SsRc rc = stream.open()) return rc;
    if (!getHeader(textOf(stream.header()), header)) return ssDamaged;
    text.setPlatform(header.platform);
    std::vector<std::byte> piece(pvrBlockSize);
    while (header.bytes) {
        // The last piece shrinks to what is left: with pieces of 1000 bytes, a text of 2500 is
        // read as 1000, 1000 and 500. Asking for more would run past the text.
        piece.resize(std::min<std::uint64_t>(piece.size(), header.bytes));
        // The header has promised more text, so an early end means a damaged plan and not a normal
        // finish.
        if (const SsRc rc = stream.read(piece)) return rc == ssPastEnd ? ssDamaged : rc;
        text.take(textOf(piece));
        header.bytes -= piece.size();
    }
    return ssOk;
}

namespace
{
// Pieces may end anywhere, even inside a block header, so the unfinished part waits in `held` for
// the next piece. The first block must be the plan's header; all later ones are text.
class Unpacking // unpacks the bytes of a volume as they come
{
public:
    explicit Unpacking(DrmPlanText& text) : text(text) {}
    bool take(std::span<const std::byte> piece); // false: the volume is no plan
    // Bytes that still wait in `held` count as damage, just like missing text or a missing header.
    bool isComplete() const { return hasHeader && !header.bytes && held.empty(); }

private:
    bool takeBlock(std::string_view block);

    DrmPlanText& text;
    std::string held; // a block that has not ended
    bool hasHeader = false;
    Header header; // `bytes`: how much of the text is still to come
};
} // namespace

bool Unpacking::takeBlock(std::string_view block)
{
    if (hasHeader) {
        // More text than the header has announced is refused; the subtraction below would
        // otherwise wrap around.
        if (block.size() > header.bytes) return false;
        header.bytes -= block.size();
        text.take(block);
        return true;
    }
    // The length is tested first, so the reads at offset 4 and behind the stream's header stay
    // inside the block. It must be exactly 8 + 255 = 263 bytes.
    hasHeader = block.size() == streamHeader + headerSize && le32(&block[4]) == headerSize &&
                getHeader(block.substr(streamHeader), header);
    if (hasHeader) text.setPlatform(header.platform);
    return hasHeader;
}

bool Unpacking::take(std::span<const std::byte> piece)
{
    held += textOf(piece);
    std::size_t at = 0;
    while (held.size() - at >= pvrBlockHeader) {
        PvrBlock block;
        // A block longer than the format allows is refused at once; waiting for its end would pile
        // up the rest of the volume in `held`.
        if (!pvrReadBlock(bytesOf(held).data() + at, block) || block.bytes > pvrBlockSize - pvrBlockHeader)
            return false;
        if (held.size() - at < pvrBlockHeader + block.bytes) break;
        if (!takeBlock(std::string_view(held).substr(at + pvrBlockHeader, block.bytes))) return false;
        at += pvrBlockHeader + block.bytes;
    }
    // The finished blocks are removed in one step after the loop, so the bytes behind them are
    // moved once per piece and not once per block.
    held.erase(0, at);
    return true;
}

BfRc drmReadPlanHere(const DrmStoredPlan& plan, DrmPlanText& text)
{
    BfSession session;
    // One object serves for all parts of the plan, because a block may begin in one stored object
    // and end in the next.
    Unpacking volume(text);
    for (const std::uint64_t id : plan.objects) {
        StoredObject object;
        if (imGetObject(TmTxn(HERE), id, object) != imOk) return bfNotFound;
        const BfSink sink{[&](std::span<const std::byte> piece) { return volume.take(piece) ? 0 : 1; }};
        // Reading starts behind the object's own header. A refusal by the unpacking stops the
        // retrieval as a sink failure, which here means that the content is damaged.
        if (const BfRc rc = bfRtrv(session, id, {object.headerSize.value_or(0)}, sink))
            return rc == bfSinkFailed ? bfDamaged : rc;
    }
    return volume.isComplete() ? bfOk : bfDamaged;
}
