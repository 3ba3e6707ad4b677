/*
 * Has a file server write, read and copy images on tapes in its own drives over NDMP. This server
 * mounts a volume; the file server then opens the drive, winds to a tape file and moves the bytes
 * itself. An image is a chain of parts on one or more volumes, and the stored position of a part
 * holds its tape file and the image offset where it begins, from which reading derives its
 * windows. Writing and reading repeat mount, open, start or continue, and wait for a pause. A copy
 * uses two sessions with one file server, and its source advances inside the target's progress
 * callback.
 */
#include "nas/ndmp/ndmptape.h"

#include "bitfile/bfcopy.h"
#include "db/tmwaits.h"
#include "device/mms/mmsmounted.h"
#include "device/pvr.h"
#include "device/tape/pvrtape.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "nas/nacatalogue.h"
#include "nas/ndmp/ndmpdevice.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "storage/sequential/aslfstore.h"
#include "storage/sequential/asshared.h"

// ---- Places --------------------------------------------------------------------------------------------------------

// A position has 2 bytes for its version (the lower one first), 2 without a meaning, 4 for the number of the file on
// the tape, and 8 for the place in the image where this file begins. File 0 has the labels.
static constexpr std::size_t positionSize = 16;

// Numbers behind the version have their high byte first. For example, file 2 at offset 1048576
// gives the bytes 01 00, 00 00, 00 00 00 02 and 00 00 00 00 00 10 00 00.
static std::string positionOf(std::uint32_t file, std::uint64_t offset)
{
    std::string text(positionSize, '\0');
    putLe16(text.data(), 1);
    putBe32(text.data() + 4, file);
    putBe64(text.data() + 8, offset);
    return text;
}
static std::uint32_t fileOf(std::string_view position)
{
    // A position of any other length, such as an empty one, counts as file 1, the first behind the
    // labels. offsetOf() then gives 0, so both together mean an image that begins at the start of
    // that file.
    return position.size() == positionSize ? be32(position.data() + 4) : 1;
}
static std::uint64_t offsetOf(std::string_view position)
{
    return position.size() == positionSize ? be64(position.data() + 8) : 0;
}

// ---- A volume in a drive -------------------------------------------------------------------------------------------

namespace
{
// The order of use is mount(), open(), then data and perhaps writeMark(). The destructor closes
// the tape, so the scope of the object decides when the drive is free for the next volume.
class FilerTape // a volume in a drive of the file server
{
public:
    explicit FilerTape(NdmpConnection& peer) : peer(peer) {}
    ~FilerTape() { close(); }

    PvrRc mount(const std::string& mover, const AgentVolume& volume, bool writes, bool waits = true);
    const std::string& volume() const { return name; } // a new volume has a name only when it is mounted
    // Whether the volume is at fault, which is then reported.
    bool isAtFault(NdmpRc rc) const;
    [[nodiscard]] NdmpRc open(bool writes, std::uint32_t file); // the tape then stands at the file's beginning
    [[nodiscard]] NdmpRc writeMark() { return move(writeMarks, 1); }
    void close();

private:
    enum Movement : std::uint32_t { forwardMarks = 0, rewind = 4, writeMarks = 5 }; // fixed: sent
    NdmpRc move(Movement movement, std::uint32_t count)
    {
        return peer.call(NdmpMessage::tapeMtio, XdrWriter().number(movement).number(count));
    }

    NdmpConnection& peer;
    PvrMountPoint mountPoint;
    std::shared_ptr<MmsDrive> drive;
    std::string name{};
    bool isOpen = false;
};
} // namespace

static BfRc bfRcOf(PvrRc rc)
{
    // Callers test for pvrOk first, since it would also become bfUnavailable here.
    return rc == pvrCancelled ? bfCancelled : rc == pvrNoMountPoint ? bfNoMountPoint : bfUnavailable;
}

// Mounts the volume. This server opens the drive to read the label, and closes it before the file server uses it.
PvrRc FilerTape::mount(const std::string& mover, const AgentVolume& volume, bool writes, bool waits)
{
    const DevClassPointer devClass = pvrFindDevClass(volume.classId);
    if (!devClass) return pvrFailed;
    // The mode sets the rank for the mount point as well as the kind of mount, so an empty volume
    // must be told apart before acquire().
    const PvrMode mode = !writes ? PvrMode::read : volume.isEmpty ? PvrMode::writeEmpty : PvrMode::write;
    if (const PvrRc rc = mountPoint.acquire(devClass, pvrRankOf(mode), waits, volume.name)) return rc;
    DevClass ofMover = *devClass;
    ofMover.server = mover; // only drives with a path from this data mover will do
    MmsMount wanted{.devClass = std::make_shared<const DevClass>(ofMover), .volume = volume.name, .writes = writes};
    wanted.isEmpty = mode == PvrMode::writeEmpty;
    if (const PvrRc rc = pvrMount(mountPoint, wanted, false, drive)) return rc;
    // The name comes from `wanted`, because a new volume gets its name during the mount.
    // writeVolume() copies it back into its own record before it tells the store.
    name = wanted.volume;
    mountPoint.tellVolume(name, mode);
    pvrFilerType().endUse(drive->device(), false);
    return pvrOk;
}

NdmpRc FilerTape::open(bool writes, std::uint32_t file)
{
    const XdrWriter wanted = XdrWriter().text(ndmpNameAtFiler(drive->device())).number(writes ? 1 : 0);
    if (const NdmpRc rc = peer.call(NdmpMessage::tapeOpen, wanted)) return rc;
    // Set as soon as the file server has the drive open, so that close() also sends tapeClose if
    // the winding below fails.
    isOpen = true;
    // The count of marks is from the beginning of the tape, hence the rewind first. File 0 ends
    // with the first mark, so file 3 begins behind 3 marks and file 1 behind one.
    if (const NdmpRc rc = move(rewind, 1)) return rc;
    return move(forwardMarks, file);
}

bool FilerTape::isAtFault(NdmpRc rc) const
{
    // Just these three results blame the volume; for others the callers blame the source or the
    // sink. The drive is used below, so a mount must have succeeded before such a result is passed
    // in.
    if (rc != ndmpIoError && rc != ndmpWriteProtected && rc != ndmpNoTape) return false;
    const Drive& in = drive->definition();
    outMsgf(PVR_MEDIA_FAULT, pvrFilerType().name, name, in.name, in.library);
    return true;
}

void FilerTape::close()
{
    // The file server must let go of the drive before this server gives up the drive and then the
    // mount point. The exchange makes a second close() harmless, as when the destructor follows an
    // explicit call.
    if (std::exchange(isOpen, false)) (void)peer.call(NdmpMessage::tapeClose);
    drive.reset();
    mountPoint.release();
}

// ---- Writing -------------------------------------------------------------------------------------------------------

// Writes the next part of the image to a volume, and a tapemark behind it.
BfRc NdmpTapeImage::writeVolume(AsAgentStore& store, bool isFirst, bool& isLast)
{
    AgentVolume volume;
    FilerTape tape(session.connection());
    PvrRc unmounted = pvrNoVolume;
    while (unmounted == pvrNoVolume) { // the store lends each volume once, and no scratch ones when none is left
        if (const BfRc failed = bfStorageRc(store.lend(true, volume))) return failed;
        unmounted = tape.mount(mover, volume, true);
        volume.name = tape.volume();
        if (store.noteOpened(volume, unmounted) != ssOk) return bfInternal;
    }
    if (unmounted) return bfRcOf(unmounted);
    // An empty volume has nothing but its labels, so data starts in file 1. A used one goes on at
    // the file in its position, which an earlier image has set to the one behind its own last
    // file.
    const std::uint32_t file = volume.isEmpty ? 1 : fileOf(volume.position);
    // `written` counts over all volumes of the image. Its value here is the image offset of this
    // part, and the difference at the end is the part's size.
    const std::uint64_t before = written;
    NdmpData::Pause pause = NdmpData::Pause::none;
    std::uint64_t wanted = 0;
    rc = tape.open(true, file);
    // begin() starts the whole operation and may run just once per image. Later volumes let the
    // paused file server go on at the byte where the last one stopped.
    if (!rc) rc = isFirst ? begin() : data.continueTape({before, ndmpUnknown});
    if (!rc) rc = data.awaitTape(pause, wanted);
    // No pause means that the file server has finished the image. This also holds when an earlier
    // step failed and awaitTape() was skipped, but then `rc` makes store() leave its loop anyway.
    isLast = pause == NdmpData::Pause::none;
    // The end of the tape is the one pause after which writing goes on with another volume. A
    // medium error becomes ndmpIoError so that isAtFault() blames the volume.
    if (!rc && !isLast && pause != NdmpData::Pause::endOfTape)
        rc = pause == NdmpData::Pause::mediumError ? ndmpIoError : ndmpFailed;
    // Must come before the next volume is started, because the window of the next part begins at
    // the new value of `written`.
    if (!rc) rc = data.countRecords(written);
    if (!rc && isLast) rc = data.awaitEnd();
    if (!rc && (rc = tape.writeMark()) == ndmpEndOfTape) rc = ndmpOk; // behind the end there is room for a tapemark
    // The file server's work is stopped on any failure, while the tape is still open; the tape is
    // closed when `tape` goes out of scope.
    if (rc) data.stop();
    if (tape.isAtFault(rc)) {
        store.noteError();
        return bfWriteFailed;
    }
    // Not the volume's fault. ndmpCopyImage() looks for this code to find out which of its two
    // tapes failed.
    if (rc) return bfSourceFailed;
    TRACE(SPI, "File server %s has written %llu bytes to file %u of volume %s.", mover.c_str(),
          static_cast<unsigned long long>(written - before), file, volume.name.c_str());
    // The next image on this volume starts in the file behind the tapemark: after data in file 4
    // the position is file 5, offset 0.
    position = positionOf(file + 1, 0);
    // A volume that took no bytes gets no part, since a part of length 0 would only cost a mount
    // when the image is read.
    if (written > before)
        parts.push_back({volume.id, volume.nextSegment, 0, written - before, positionOf(file, before)});
    if (isLast) return bfOk;
    // Only a volume that the image has outgrown is noted as full; the last one keeps room, and its
    // position goes to the store in close().
    return store.noteFull(volume.id, position) != ssOk ? bfInternal : bfOk;
}

BfRc NdmpTapeImage::store(AsAgentStore& store, const BfAgentObject&, std::uint64_t& bytes)
{
    // Each turn fills one volume. `isLast` is set by writeVolume(), so an image that ends on its
    // third volume takes three turns.
    for (bool isFirst = true, isLast = false; !isLast; isFirst = false)
        if (const BfRc failed = writeVolume(store, isFirst, isLast)) return failed;
    bytes = written;
    store.count(bytes);
    // An image without bytes is a failure here, which also means that `parts` has at least one
    // entry whenever this succeeds.
    return bytes ? bfOk : bfNoData;
}

// Ends the image. Its size must be as if the data were in frames, so the last part also counts all frame headers.
BfRc NdmpTapeImage::close(AsAgentStore& store, std::uint64_t bytes, SsStored& stored)
{
    static const std::uint64_t dataOfFrame = ssDataOfFrame(ssGetFrameSize(SsFormat::blocks256K));
    // Needs a store() that returned bfOk, or there is no last part. The count is the frames
    // rounded up, plus one: data for exactly one frame gives 1 + 1 = 2 headers, and one byte more
    // gives 3.
    parts.back().size += ((bytes + dataOfFrame - 1) / dataOfFrame + 1) * ssFrameHeader;
    return store.close(parts, position, bytes, stored) != ssOk ? bfWriteFailed : bfOk;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

namespace
{
// `window` is the range of the image in this part, by image offset and not by place on the tape.
struct Part {
    AgentVolume volume{};
    std::uint32_t file = 0;
    NdmpRange window{};
};
} // namespace

static std::vector<Part> partsOf(const std::vector<AgentSegment>& segments, const std::vector<AgentVolume>& volumes)
{
    std::vector<Part> parts;
    for (const AgentSegment& segment : segments)
        for (const AgentVolume& volume : volumes)
            if (volume.id == segment.volume)
                parts.push_back({volume, fileOf(segment.position), {offsetOf(segment.position), ndmpUnknown}});
    // A part reaches to where the next one begins, so segments must come in image order or the
    // subtraction wraps. Offsets 0, 700 and 1500 give lengths 700 and 800; the last length stays
    // ndmpUnknown.
    for (std::size_t i = 1; i < parts.size(); i++)
        parts[i - 1].window.length = parts[i].window.offset - parts[i - 1].window.offset;
    return parts;
}

static std::size_t findPart(const std::vector<Part>& parts, std::uint64_t position)
{
    // Finds the last part that begins at or before the position. With offsets 0, 700 and 1500,
    // position 699 is in part 0, 700 in part 1, and 5000 in part 2. A position before the first
    // offset also gives part 0.
    std::size_t found = 0;
    while (found + 1 < parts.size() && parts[found + 1].window.offset <= position) found++;
    return found;
}

// Reads a part, and sets `next` to the part that the file server needs next, or to parts.size() if it needs none.
static NdmpRc readPart(const std::vector<Part>& parts, std::size_t& next, FilerTape& tape, NdmpData& data,
                       const std::function<NdmpRc()>& begin)
{
    const Part& part = parts[next];
    NdmpData::Pause pause = NdmpData::Pause::none;
    std::uint64_t wanted = 0;
    NdmpRc rc = tape.open(false, part.file);
    // On the first part `begin` is set: the tape is connected first, and then the file server's
    // work is started, so that its data has somewhere to come from. Later parts just resume the
    // paused tape.
    if (!rc) rc = begin ? data.connectTape(false, part.window) : data.continueTape(part.window);
    if (!rc && begin) rc = begin();
    if (!rc) rc = data.awaitTape(pause, wanted);
    if (rc) return rc;
    if (pause == NdmpData::Pause::mediumError) return ndmpIoError;
    // A seek can lead to any part, also an earlier one or the same. Other pauses mean that this
    // part is used up, so the next in order follows.
    next = pause == NdmpData::Pause::none   ? parts.size()
           : pause == NdmpData::Pause::seek ? findPart(parts, wanted)
                                            : next + 1;
    if (next < parts.size() || pause == NdmpData::Pause::none) return ndmpOk;
    // The file server wants more, but the last part is used up. It is told that the image ends
    // here, and is then awaited until it has finished.
    rc = data.endTape();
    return rc ? rc : data.awaitTape(pause, wanted);
}

static BfRc readParts(const std::vector<Part>& parts, NdmpSession& session, NdmpData& data, const std::string& mover,
                      const std::function<NdmpRc()>& begin, NdmpRc& rc)
{
    bool isFirst = true;
    for (std::size_t next = 0; next < parts.size(); isFirst = false) {
        // Lives for one turn, so a volume is closed and its mount point released before the next
        // one is mounted, which may need the same drive.
        FilerTape tape(session.connection());
        // Bound before readPart() changes `next`, so a read error is noted against the volume that
        // was in the drive.
        const AgentVolume& volume = parts[next].volume;
        if (const PvrRc failed = tape.mount(mover, volume, false)) return bfRcOf(failed);
        // An empty function tells readPart() that the work has been started already.
        rc = readPart(parts, next, tape, data, isFirst ? begin : nullptr);
        if (!rc) continue;
        data.stop();
        if (!tape.isAtFault(rc)) return bfSinkFailed;
        asNoteReadError(volume.id);
        return bfReadFailed;
    }
    return bfOk;
}

std::optional<BfRc> ndmpReadTapes(const BfPlace& place, NdmpSession& session, NdmpData& data, const std::string& mover,
                                  const std::function<NdmpRc()>& begin, NdmpRc& failure)
{
    std::vector<AgentSegment> segments;
    std::vector<AgentVolume> volumes;
    // No value, rather than an error, lets the caller tell an image that does not fit this way of
    // reading from one whose reading failed. The class of the first volume stands for all of them.
    if (asDescribeShared(place.txn, place.stored, segments, volumes) != ssOk || volumes.empty()) return {};
    const DevClassPointer devClass = pvrFindDevClass(volumes.front().classId);
    if (!devClass || devClass->type != filerTapes) return {};
    return readParts(partsOf(segments, volumes), session, data, mover, begin, failure);
}

// ---- Copying -------------------------------------------------------------------------------------------------------

namespace
{
// Members are declared in the order they depend on each other: `data` uses `session` and `mover`,
// and `tape` closes over the session's connection, so it must be destroyed first. `mover` is a
// reference and must outlive the object.
class TapeSource // the source of a copy; goesOn() is called while the target is awaited
{
public:
    TapeSource(const std::string& mover, std::vector<Part> parts) : mover(mover), parts(std::move(parts)) {}
    ~TapeSource() { data->stop(); }
    NdmpRc open(const DataMover& definition) { return session.open(definition); }
    [[nodiscard]] NdmpRc begin(std::span<const std::byte> place);
    // A failure stays: later calls return false without touching the tape again.
    bool goesOn() { return !(failed = failed || !work()); }
    bool hasFailed() const { return failed; }
    bool isWhole() const { return next == parts.size(); }

private:
    NdmpRc mountNext();
    bool work();

    bool failed = false;
    const std::string& mover;
    const std::vector<Part> parts;
    std::size_t next = 0;
    NdmpSession session;
    const std::unique_ptr<NdmpData> data = std::make_unique<NdmpData>(session, mover, noProgress);
    std::optional<FilerTape> tape;
    static const inline std::function<bool(std::uint64_t)> noProgress{};
};
} // namespace

// Mounts the next volume of the source, without a wait for a mount point: the copy already has one for the other tape.
NdmpRc TapeSource::mountNext()
{
    // emplace() destroys the old tape first, which closes it and releases its mount point. Without
    // this the mount below, which does not wait, could find the drive still in use.
    tape.emplace(session.connection());
    return tape->mount(mover, parts[next].volume, false, false) != pvrOk ? ndmpNoDevice
                                                                         : tape->open(false, parts[next].file);
}

NdmpRc TapeSource::begin(std::span<const std::byte> place)
{
    NdmpRc rc = mountNext();
    // `place` is where the target listens, so the target must have been set up before this is
    // called.
    if (!rc) rc = data->sendTape(parts[next].window, place);
    failed = rc != ndmpOk;
    return rc;
}

bool TapeSource::work()
{
    NdmpData::Pause pause = NdmpData::Pause::none;
    // Everything has been sent, and the target may still be writing, so there is nothing left to
    // poll.
    if (isWhole()) return true;
    if (data->pollTape(pause) != ndmpOk || pause == NdmpData::Pause::mediumError) return false;
    // Here no pause just means that the tape is still being read, since this polls and does not
    // wait.
    if (pause == NdmpData::Pause::none) return true;
    // With two parts, the first pause makes `next` 1 and mounts the second volume; the second
    // pause makes it 2, and the end is announced instead.
    if (++next == parts.size()) return data->endTape() == ndmpOk;
    return mountNext() == ndmpOk && data->continueTape(parts[next].window) == ndmpOk;
}

static bool reaches(const DataMover& mover, const std::string& library, int drives)
{
    std::vector<PathPointer> paths;
    DriveView drive;
    // A path counts if both it and its drive are online and it leads into this library. For a copy
    // within one library two such paths are needed, one per tape.
    return naListPathsFrom({mover.name, PathSource::dataMover}, paths) == naOk &&
           std::count_if(paths.begin(), paths.end(), [&](const PathPointer& path) {
               return path->isOnline && path->library == library &&
                      mmsFindDriveDesc(library, path->to().drive, drive) && drive.drive->isOnline;
           }) >= drives;
}

// Signs on at the first file server that answers and has a drive for each of the two tapes. `rc`: how the last one
// failed.
static MoverPointer openMover(std::uint32_t fromClass, std::uint32_t toClass, NdmpSession& session, NdmpRc& rc)
{
    const DevClassPointer from = pvrFindDevClass(fromClass), to = pvrFindDevClass(toClass);
    if (!from || !to) return nullptr;
    const int drives = from->library == to->library ? 2 : 1;
    for (const MoverPointer& mover : moverDirectory.all()) {
        // Movers that are passed over here leave `rc` as it was. The caller can thus tell "none
        // has the drives" (no mover, `rc` still ok) from "none could be signed on to".
        if (!mover->isOnline || !reaches(*mover, from->library, drives) || !reaches(*mover, to->library, drives))
            continue;
        rc = session.open(*mover);
        ndmpTellOpen(nullptr, *mover, rc);
        if (!rc) return mover;
    }
    return nullptr;
}

// Waits until two drives are free, before any tape is mounted: none can be waited for once the other one is in use.
static BfRc awaitDrives(TmTxnDesc* txn, std::uint32_t fromClass, std::int32_t to)
{
    StoragePool pool;
    std::vector<PvrMountPoint> both;
    if (const SsRc rc = ssFindPool(txn, to, pool)) return bfStorageRc(rc);
    const DevClassPointer from = pvrFindDevClass(fromClass), target = pvrFindDevClass(pool.classId);
    if (!from || !target) return bfUnavailable;
    // Both mount points are asked for in one call, so this never holds one while it waits for the
    // other. They are local and are not handed on: the tapes acquire their own later.
    const PvrRc rc = PvrMountPoint::acquireAll({from, target}, pvrRankOf(PvrMode::write), true, both);
    return rc == pvrCancelled ? bfCancelled : rc ? bfNoDrive : bfOk;
}

BfRc ndmpCopyImage(TmTxnDesc* txn, std::uint64_t id, const SsStored& from, std::int32_t pool, SsStored& copy)
{
    std::vector<AgentSegment> segments;
    std::vector<AgentVolume> volumes;
    std::unique_ptr<AsAgentStore> store;
    const std::uint64_t size = ssStoredToDataSize(from);
    if (asDescribeShared(txn, from, segments, volumes) != ssOk || volumes.empty()) return bfUnavailable;
    if (const BfRc rc = awaitDrives(txn, volumes.front().classId, pool)) return rc;
    if (const SsRc rc = AsAgentStore::open(txn, pool, id, size, store, volumes)) return bfStorageRc(rc);
    NdmpSession session;
    NdmpRc rc = ndmpOk;
    const MoverPointer mover = openMover(volumes.front().classId, store->destination().classId, session, rc);
    // No error means that no sign-on was tried, so the lack of drives is reported here; failed
    // sign-ons were already told in openMover().
    if (!mover && !rc) outMsgf(SPI_NAS_NO_DRIVE, "?", store->destination().name);
    if (!mover) return rc ? bfUnavailable : bfNoDrive;
    TapeSource source(mover->name, partsOf(segments, volumes));
    rc = source.open(*mover);
    ndmpTellOpen(nullptr, *mover, rc);
    if (rc) return bfUnavailable;
    // Drives the source while the target is awaited. A false result, from a failed source or an
    // unwanted process, ends the wait for the target.
    const std::function<bool(std::uint64_t)> both = [&](std::uint64_t) { return source.goesOn() && !tmIsUnwanted(); };
    NdmpData data(session, mover->highAddress, both);
    // The function runs once the target's first tape is open: the target starts to listen, and the
    // source then mounts its own tape and sends to that place.
    NdmpTapeImage image(session, data, mover->name, [&] {
        std::vector<std::byte> place;
        const NdmpRc failed = data.listenForTape({0, ndmpUnknown}, place);
        return failed ? failed : source.begin(place);
    });
    std::uint64_t bytes = 0;
    // Cancellation is asked first, because it also ends the target's wait and would look like a
    // failure of the file server. For bfSourceFailed, the state of the source decides whether
    // reading or writing is to blame.
    if (const BfRc failed = image.store(*store, {}, bytes))
        return tmIsUnwanted()             ? bfCancelled
               : failed != bfSourceFailed ? failed
               : source.hasFailed()       ? bfUnavailable
                                          : bfWriteFailed;
    // The target ending without an error is not enough: all parts must have been sent and the size
    // must match, or the copy is not closed in the store.
    if (!source.isWhole() || bytes != size) {
        outDiagf(HERE, "A copy of image %llu has %llu bytes instead of %llu.", static_cast<unsigned long long>(id),
                 static_cast<unsigned long long>(bytes), static_cast<unsigned long long>(size));
        return bfWriteFailed;
    }
    return image.close(*store, bytes, copy);
}
