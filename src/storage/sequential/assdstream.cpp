// Byte streams on volumes without a pool. The first block of each volume has only the header.
#include "storage/sequential/assdstream.h"

#include <algorithm>
#include <list>
#include <map>

#include "db/icvolhist.h"
#include "device/pvrbegun.h"
#include "kernel/bytes.h"
#include "messages/storage.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "process/process.h"
#include "storage/sequential/as_private.h"

// Writes a byte stream over one or more volumes and reads it back in the same order. The writer
// collects data in a block and passes full blocks to the volume, moving to the next volume when
// one is full; the reader hands out pieces of its current block and changes volumes in the same
// way. Each volume's header holds its number, counted from 1, and the caller's header, by which
// the reader detects foreign or misplaced volumes. Until keep() or the destructor, the volumes of
// an output stand in a map under the mutex, so that nobody else takes them. An output needs
// open(), write(), close() and then keep(); without keep() its volumes are removed.
static constexpr std::size_t numbers = 8, longestHeader = 32'768;

namespace
{
// The entry of one output, from its constructor until keep() or the destructor. The marks in
// `begun` last exactly as long.
struct Stream {
    std::string deviceClass{};
    std::vector<std::string> volumes{};
    std::list<PvrBegun> begun{}; // new volumes that are not in the volume history yet
};
} // namespace

static PkMutex mutex("streams being written");
// The key is the address of the output, so the entry must be gone before the object is. Erasing it
// a second time does no harm.
static std::map<const AsSdOutput*, Stream> beingWritten GUARDED_BY(mutex);

std::vector<std::string> asListSdVolumes()
{
    const Locked lock(mutex);
    std::vector<std::string> all;
    for (const auto& [output, stream] : beingWritten)
        all.insert(all.end(), stream.volumes.begin(), stream.volumes.end());
    return all;
}

// The creation of scratch volumes asks this after locking the volume's name, and take() registers
// a name while its own transaction is open, so one of the two notices the other.
bool asIsSdVolume(const std::string& name)
{
    const Locked lock(mutex);
    return std::any_of(beingWritten.begin(), beingWritten.end(), [&](const auto& one) {
        const std::vector<std::string>& taken = one.second.volumes;
        return std::find(taken.begin(), taken.end(), name) != taken.end();
    });
}

// A class counts from the construction of an output, even before the output has taken a volume.
bool asIsSdClass(const std::string& deviceClass)
{
    const Locked lock(mutex);
    return std::any_of(beingWritten.begin(), beingWritten.end(),
                       [&](const auto& one) { return one.second.deviceClass == deviceClass; });
}

// ---- Writing -------------------------------------------------------------------------------------------------------

AsSdOutput::AsSdOutput(AsSdVolumes wanted, std::span<const std::byte> header)
    : wanted(std::move(wanted)), header(header.begin(), header.end()), block(pvrBlockSize)
{
    const Locked lock(mutex);
    // The parameter of the same name has been moved from, so the name must come from the member.
    beingWritten[this].deviceClass = this->wanted.devClass->name;
}

// Without keep(), the volumes written so far are removed together with those in `failed`. After
// keep(), only the failed ones are.
AsSdOutput::~AsSdOutput()
{
    // The volume must be closed before its file or medium is removed below.
    volume = nullptr;
    const PvrTypeRow* const type = pvrTypeOf(*wanted.devClass);
    if (!isKept) failed.insert(failed.end(), written.begin(), written.end());
    // Acts in just one of the two calls below, depending on whether the device type has labels to
    // read.
    const auto giveUp = [&](bool areMedia) {
        if (!type || areMedia != (type->readLabel != nullptr)) return;
        for (const std::string& name : failed) type->remove(*wanted.devClass, name, true);
    };
    giveUp(false); // deletes files before other streams can use their names
    {
        const Locked lock(mutex);
        beingWritten.erase(this);
    }
    giveUp(true); // returns media only now: libraries check whether a stream uses them
}

// Called when the volumes are in the volume history.
void AsSdOutput::keep()
{
    // Stops the destructor from removing the written volumes. Erasing the entry drops their names
    // and marks, so from here on only the volume history shows that they are in use.
    isKept = true;
    const Locked lock(mutex);
    beingWritten.erase(this);
}

// Whether the volume may be written: it is new or empty. An unreachable volume is refused: it may have data.
static SsRc measure(const DevClass& devClass, const std::string& name)
{
    std::uint64_t bytes = 0;
    const PvrRc rc = pvrTypeOf(devClass)->measure(devClass, name, bytes);
    if (rc == pvrUnreachable) return asMapRc(rc);
    // Other errors also count as "in use", so that openNext() passes over this name and tries the
    // next one.
    return rc == pvrNoVolume || (!rc && !bytes) ? ssOk : ssVolInUse;
}

// Checks and registers the volume in one step, under the lock of its name.
SsRc AsSdOutput::take(const std::string& name)
{
    // Lives until the function returns, and the lock of the name with it. If it ended before the
    // name is in the list, another transaction could find the volume free.
    std::optional<TmTxn> txn;
    if (wanted.hasDatabase ? ssCheckVolumeFree(txn.emplace(HERE), name, true) != ssOk : ssIsUsedWithoutDatabase(name))
        return ssVolInUse;
    const Locked lock(mutex);
    beingWritten[this].volumes.push_back(name);
    return ssOk;
}

SsRc AsSdOutput::assignId(std::uint32_t& id) const
{
    if (wanted.hasDatabase) return ssAssignVolId(id);
    // The count separates volumes begun in the same second: at clock 1000 with two volumes
    // written, the id is 1002.
    id = static_cast<std::uint32_t>(clockSeconds() + static_cast<std::int64_t>(written.size()));
    return ssOk;
}

// Opens a volume and writes its header. A volume named by the administrator stays unchanged if it cannot be opened.
SsRc AsSdOutput::openVolume(const std::string& name, bool isNew)
{
    std::uint32_t id = 0;
    // A new volume is noted before it is opened, so that the destructor removes it even if opening
    // fails. A named one is noted only after pvrOpen() has succeeded.
    if (isNew) written.push_back(name);
    if (const SsRc rc = assignId(id)) return rc;
    PvrRequest request{name, id, PvrMode::writeEmpty, wanted.devClass->capacity};
    request.use = wanted.ending + 1;
    request.mustBeBlank = !wanted.hasDatabase;
    request.isNamed = !isNew;
    if (const PvrRc rc = pvrOpen(std::move(mountPoint), request, volume)) return asMapRc(rc);
    use.emplace(Media{MediaState::outputInUse, {}, name});
    if (!isNew) written.push_back(name);
    // Behind the space for the block header come the volume's number, the length of the caller's
    // header and that header. With 100 bytes of header, the length field is 100 and the block has
    // 108 bytes after its own header.
    std::vector<std::byte> first(pvrBlockHeader + numbers);
    putLe32(&first[pvrBlockHeader], static_cast<std::uint32_t>(written.size()));
    putLe32(&first[pvrBlockHeader + 4], static_cast<std::uint32_t>(header.size()));
    first.insert(first.end(), header.begin(), header.end());
    // A volume too small for its header ends the search, since openNext() does not try again after
    // ssNoSpace.
    if (const PvrRc rc = volume->write(first)) return rc == pvrEndOfVolume ? ssNoSpace : ssWriteFailed;
    outMsgf(SS_EXPORT_VOL_OPEN, name, static_cast<int>(written.size()));
    return ssOk;
}

// Uses up the administrator's names first, each at most once, and then scratch volumes if they are
// allowed. Needs the mount point that open() or leaveVolume() has provided.
SsRc AsSdOutput::openNext()
{
    const PvrTypeRow* const type = pvrTypeOf(*wanted.devClass);
    while (nextName < wanted.names.size()) {
        const std::string name = type->fullName(*wanted.devClass, wanted.names[nextName++]);
        SsRc rc = measure(*wanted.devClass, name);
        if (!rc) rc = take(name);
        // A named volume that has been taken but cannot be opened is an error. Only volumes in use
        // are skipped.
        if (!rc) return openVolume(name, false);
        if (rc != ssVolInUse) return rc;
        outTextLogf(procListener(), SS_VOL_IN_USE_SKIPPED, name);
    }
    if (!wanted.takesScratch) return ssNoSpace;
    static constexpr int mostTries = 3; // another stream may take the volume first, or the volume or drive may be bad
    SsRc unopened = ssVolInUse;
    for (int i = 0; i < mostTries && (unopened == ssVolInUse || unopened == ssWriteFailed); i++) {
        std::string name;
        std::uint32_t seed = 0;
        if (const SsRc rc = assignId(seed)) return rc;
        PvrBegun begun;
        const PvrRc rc = type->makeScratch(*wanted.devClass, seed, wanted.ending, name, begun);
        if (rc) return rc == pvrNoVolume ? ssNoSpace : asMapRc(rc);
        {
            const Locked lock(mutex);
            // The mark must outlast this function: the volume is not in the volume history until
            // the caller has put it there.
            beingWritten[this].begun.push_back(std::move(begun));
        }
        // `continue` also serves success and final errors, as the loop's condition then ends it.
        // Only a failed write goes on below.
        if ((unopened = take(name)) || (unopened = openVolume(name, true)) != ssWriteFailed) continue;
        // The bad volume must leave `written`, whose size gives the next volume its number. If the
        // third volume fails, the size returns to 2 and the replacement becomes number 3 again.
        // The destructor removes the bad one.
        failed.push_back(std::move(written.back()));
        written.pop_back();
        leaveVolume();
        if (!mountPoint) break; // the drive is no longer available
    }
    return unopened;
}

SsRc AsSdOutput::open()
{
    // measure() and openNext() use the type without checking it, so they depend on this test.
    if (!pvrTypeOf(*wanted.devClass)) return ssBadForClass;
    if (const PvrRc rc = mountPoint.acquire(wanted.devClass, PvrRank::stream, true)) return asMapRc(rc);
    return openNext();
}

void AsSdOutput::leaveVolume()
{
    // The mount point must be taken back before the volume is destroyed, or the next volume could
    // not use the same drive.
    mountPoint = std::move(volume->mountPoint);
    volume = nullptr;
    use.reset();
}

SsRc AsSdOutput::endVolume()
{
    // Data may still be on their way to the device. If they cannot be written, the volume stays
    // open and the stream has failed.
    if (volume->flush() != pvrOk) return ssWriteFailed;
    leaveVolume();
    return ssOk;
}

// Writes the collected bytes as one block, on the other side or the next volume if they no longer
// fit. A block is never split between volumes.
SsRc AsSdOutput::writeBlock()
{
    const std::span<std::byte> full = std::span(block).first(filled);
    // Taken before writing, so that it denotes the start of this block. It is read again whenever
    // the block goes elsewhere.
    std::string position = volume->position();
    PvrRc rc = volume->write(full);
    if (rc == pvrEndOfSide) {
        position = volume->position();
        rc = volume->write(full);
    }
    if (rc == pvrEndOfVolume) {
        if (const SsRc failed = endVolume()) return failed;
        outMsgf(SS_EXPORT_VOL_CLOSE_FULL, written.back());
        takesNext = true;
        const SsRc unopened = openNext();
        takesNext = false;
        if (unopened) return unopened;
        position = volume->position();
        rc = volume->write(full);
    }
    // Counted from 0, unlike the number in the volume's header: the third volume is 2 here.
    const auto last = static_cast<std::uint32_t>(written.size() - 1);
    // Only now is it certain where the block went, so places within it are filled in here. The
    // pointers must stay valid until then. Offsets count from the start of the block, including
    // its header.
    for (const auto& [place, offset] : awaited) *place = {last, position, static_cast<std::uint32_t>(offset)};
    awaited.clear();
    // The next block begins behind the space for its header.
    filled = pvrBlockHeader;
    return !rc ? ssOk : rc == pvrEndOfVolume ? ssNoSpace : ssWriteFailed;
}

SsRc AsSdOutput::write(std::span<const std::byte> data)
{
    while (!data.empty()) {
        const std::size_t part = std::min(data.size(), block.size() - filled);
        std::copy_n(data.begin(), part, &block[filled]);
        filled += part;
        data = data.subspan(part);
        // A full block is written at once, so after success there is always room for at least one
        // more byte.
        if (filled < block.size()) continue;
        if (const SsRc rc = writeBlock()) return rc;
    }
    return ssOk;
}

// Writes a partly filled block, so that following data begin a new one. With nothing behind the
// header, no block is written.
SsRc AsSdOutput::endBlock() { return filled > pvrBlockHeader ? writeBlock() : ssOk; }

// Ends the stream but does not keep it: without keep(), the destructor still removes the volumes.
// At least one must have been opened, since the last one is reported.
SsRc AsSdOutput::close()
{
    if (volume) {
        if (const SsRc rc = endBlock()) return rc;
        if (const SsRc rc = endVolume()) return rc;
    }
    mountPoint.release();
    outMsgf(SS_EXPORT_VOL_CLOSE, written.back());
    return ssOk;
}

SsRc asGiveUpSdVolume(TmTxnDesc* txn, const std::string& className, const std::string& volume)
{
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    // The caller must already have removed its own history entry in this transaction, or that
    // entry would count as a use.
    if (ssCheckVolumeFree(txn, volume, false) != ssOk) return ssOk; // still used by another entry or a pool
    const DevClassPointer devClass = pvrFindDevClass(className);
    if (!devClass || devClass->isWorm) return ssOk;
    const auto mark = std::make_shared<const PvrBegun>(*devClass, volume); // to release it after a crash
    // The volume is removed only once the transaction has committed. After an abort the history
    // entry is still there and needs its volume. The callback holds the mark until then.
    part->atEnd([devClass, volume, mark](bool aborts) {
        if (const PvrTypeRow* const type = aborts ? nullptr : pvrTypeOf(*devClass))
            type->remove(*devClass, volume, true);
    });
    return ssOk;
}

// Releases the volumes of a backup set. Defined here, since the volume history has no access to devices.
int icDelObjectSetVols(TmTxnDesc* txn, std::uint32_t time, std::uint64_t object, std::string& deviceClass)
{
    static constexpr int noDatabaseRoom = 1, noLogRoom = 2, failed = 6, noClass = 19, noVolumes = 26;
    const auto answer = [](TbRc rc) {
        return rc == tbNoDbSpace ? noDatabaseRoom : rc == tbNoLogSpace ? noLogRoom : failed;
    };
    if (icLockVolHist(txn) != lockGranted) return failed;
    // Collected first, so that rows are not removed from the table while it is being scanned.
    std::vector<VolHistRow> entries;
    TbRc rc;
    for (const VolHistRow& entry :
         volumeHistory.scan(txn, rc, time, VolHistType::backupSet, static_cast<std::uint32_t>(object >> 32),
                            static_cast<std::uint32_t>(object)))
        entries.push_back(entry);
    if (rc) return answer(rc);
    for (const VolHistRow& entry : entries) {
        deviceClass = entry.deviceClass;
        // On this and later errors, the rows of earlier entries are already removed in the
        // transaction, so they return only if the caller aborts it. `deviceClass` then names the
        // class concerned.
        if (!pvrFindDevClass(deviceClass)) return noClass;
        if ((rc = volumeHistory.remove(txn, entry))) return answer(rc);
        if (asGiveUpSdVolume(txn, deviceClass, entry.volume) != ssOk) return failed;
    }
    icNoteHistoryChange(txn);
    return entries.empty() ? noVolumes : 0;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

AsSdInput::AsSdInput(DevClassPointer devClass, std::vector<std::string> names, bool readsAhead)
    : devClass(std::move(devClass)), names(std::move(names)), block(pvrBlockSize), readsAhead(readsAhead)
{
}

AsSdInput::~AsSdInput()
{
    if (volume) outMsgf(SS_IMPORT_VOL_CLOSE, volume->name);
}

// Begins to read ahead, but not into the last piece: the caller always uses the data of one piece.
void AsSdInput::startAhead()
{
    static constexpr std::size_t pieces = 8;
    ahead = std::make_unique<Pipeline<Ahead>>("AsReadAhead", 4, pieces, [this](Ahead& piece) {
        piece.rc = volume->readAhead(piece.number, piece.block, piece.size);
    });
    // Requests blocks 0 to 6 and leaves `nextAhead` at 7, with one of the eight pieces free.
    for (nextAhead = 0; nextAhead + 1 < pieces; ahead->give()) ahead->next().number = nextAhead++;
}

SsRc AsSdInput::take(PvrRc rc, std::span<const std::byte> from, std::size_t size)
{
    // After an error nothing is left to read, but the pointer is no longer null, which place()
    // takes to mean that no block has been read.
    left = from.subspan(pvrBlockHeader, rc ? 0 : size - pvrBlockHeader);
    return rc == pvrEndOfVolume ? ssPastEnd : asMapRc(rc);
}

SsRc AsSdInput::readBlock()
{
    if (ahead) {
        // Reuses the piece whose data the caller has finished, then takes the oldest one
        // requested. The first call requests block 7 and returns block 0. Spans from the previous
        // block become invalid here.
        ahead->next().number = nextAhead++;
        ahead->give();
        const Ahead& piece = ahead->next();
        return take(piece.rc, piece.block, piece.size);
    }
    std::size_t size = 0;
    // Taken before reading, so that goOn() can return to this block if it is damaged.
    position = volume->position();
    const PvrRc rc = volume->readNext(block, size);
    return take(rc, block, size);
}

static SsRc readHeader(PvrVolume& volume, const std::string& name, std::uint32_t& number,
                       std::vector<std::byte>& header)
{
    header.resize(pvrBlockSize);
    std::size_t size = 0;
    const PvrRc rc = volume.readNext(header, size);
    if (rc == pvrUnreachable) outMsgf(SS_MOUNT_DENIED_VOL_UNAV, name);
    if (rc == pvrUnreachable || rc == pvrIoError) return asMapRc(rc);
    const std::byte* const at = header.data() + pvrBlockHeader;
    // Errors other than the two above leave 0 bytes, so the volume is reported as invalid. The
    // length field is read only if both numbers are present, and must match the rest exactly.
    const std::size_t left = rc ? 0 : size - pvrBlockHeader;
    if (left < numbers || left > numbers + longestHeader || le32(at + 4) != left - numbers) {
        outMsgf(SS_IMPORT_VOL_INVALID, name);
        return ssDamaged;
    }
    number = le32(at);
    // Builds a new vector before replacing the old one, into which `at` points.
    header = {at + numbers, at + left};
    return ssOk;
}

static PvrRequest toRead(const std::string& name)
{
    PvrRequest request{name};
    request.use.clear();
    return request;
}

// Compares neither number nor header with anything, so it also suits a volume whose stream is not
// known yet.
SsRc asReadSdHeader(const DevClassPointer& devClass, const std::string& name, std::uint32_t& number,
                    std::vector<std::byte>& header)
{
    PvrMountPoint mountPoint;
    std::unique_ptr<PvrVolume> volume;
    if (const PvrRc rc = mountPoint.acquire(devClass, PvrRank::stream, true)) return asMapRc(rc);
    if (const PvrRc rc = pvrOpen(std::move(mountPoint), toRead(name), volume)) return asMapRc(rc);
    return readHeader(*volume, name, number, header);
}

SsRc AsSdInput::checkHeader()
{
    // openNext() has already advanced `next`, so it equals the number that this volume must have:
    // names[2] must be number 3.
    const std::string& name = names[next - 1];
    std::uint32_t number = 0;
    std::vector<std::byte> header;
    if (const SsRc rc = readHeader(*volume, name, number, header)) return rc;
    // The first volume opened sets the header that all later ones must match, even if reading
    // began in the middle of the stream.
    if (itsHeader.empty()) itsHeader = header;
    if (header != itsHeader) {
        outMsgf(SS_IMPORT_VOL_DIFF_EXPORT, name);
        return ssDamaged;
    }
    if (number == next) return ssOk;
    outMsgf(SS_IMPORT_VOL_OUTOFSEQ, name, static_cast<int>(number), static_cast<int>(next));
    return ssDamaged;
}

SsRc AsSdInput::openNext()
{
    // Must end first, since its reads use the volume that is closed below.
    ahead = nullptr;
    if (volume) mountPoint = std::move(volume->mountPoint);
    volume = nullptr;
    use.reset();
    if (next == names.size()) return ssPastEnd;
    if (const PvrRc rc = mountPoint ? pvrOk : mountPoint.acquire(devClass, PvrRank::stream, true)) return asMapRc(rc);
    // `next` advances even if opening fails, so another call goes on to the following volume.
    if (const PvrRc rc = pvrOpen(std::move(mountPoint), toRead(names[next++]), volume)) return asMapRc(rc);
    use.emplace(Media{MediaState::inputInUse, {}, names[next - 1]});
    if (const SsRc rc = checkHeader()) {
        volume = nullptr; // it may belong to another stream
        return rc;
    }
    outMsgf(SS_IMPORT_VOL_OPEN, names[next - 1], static_cast<int>(next));
    if (readsAhead && volume->canReadAhead()) startAhead();
    return ssOk;
}

SsRc AsSdInput::open(const AsSdPlace& from)
{
    if (!pvrTypeOf(*devClass)) return ssBadForClass;
    // Place counts volumes from 0, as `next` does before opening. A number that is too large leads
    // to ssPastEnd.
    next = std::min<std::size_t>(from.volume, names.size());
    if (const SsRc rc = openNext(); rc || from.position.empty()) return rc;
    if (volume->seek(from.position) != pvrOk) return ssDamaged;
    // A noted place lies within a block, so the end of the volume here means that the place does
    // not fit the volume.
    if (const SsRc rc = readBlock()) return rc == ssPastEnd ? ssDamaged : rc;
    // Offsets include the block header, which `left` does not. An offset at the very end is valid:
    // the next read then fetches another block.
    if (from.offset < pvrBlockHeader || from.offset - pvrBlockHeader > left.size()) return ssDamaged;
    left = left.subspan(from.offset - pvrBlockHeader);
    return ssOk;
}

AsSdPlace AsSdInput::place() const
{
    // No block has been read yet, so the volume alone describes the place. Otherwise `position`
    // and `block` are needed, which only reading without `ahead` sets.
    const bool isAtBegin = left.data() == nullptr;
    if (isAtBegin) return {static_cast<std::uint32_t>(next - 1)};
    return {static_cast<std::uint32_t>(next - 1), position, static_cast<std::uint32_t>(left.data() - block.data())};
}

// Reads the next block, if necessary from the next volume.
SsRc AsSdInput::goOn()
{
    if (!volume) return ssUnavailable;
    SsRc rc = readBlock();
    if (rc == ssPastEnd) {
        outMsgf(SS_IMPORT_VOL_CLOSE_END, names[next - 1]);
        rc = openNext();
    } else if (rc) {
        outMsgf(SS_IMPORT_VOL_INVALID, names[next - 1]);
        // Moves behind the damaged block, so that the caller can go on after the error. Blocks
        // read ahead have their own numbers and need no move. If the move fails, the volume is
        // given up and further calls return ssUnavailable until skipVolume().
        if (asIsLocalDamage(rc) && !ahead && (volume->seek(position) != pvrOk || volume->skip(1) != pvrOk))
            volume = nullptr;
    }
    return rc;
}

SsRc AsSdInput::skipVolume()
{
    // This value makes the loop run at least once. Volumes that are unavailable or damaged are
    // passed over.
    SsRc rc = ssUnavailable;
    while (rc == ssUnavailable || asIsLocalDamage(rc)) rc = openNext();
    // The caller asked for another volume, so having none is an error here and not the normal end
    // of the stream.
    return rc == ssPastEnd ? ssUnavailable : rc;
}

SsRc AsSdInput::peek(std::span<const std::byte>& rest)
{
    // Repeats, since goOn() may only have opened the next volume without reading data. The bytes
    // returned are not consumed, and stay valid only until another block is read.
    while (left.empty())
        if (const SsRc rc = goOn()) return rc;
    rest = left;
    return ssOk;
}

// Passes the data on in pieces without copying: 100 bytes with 30 left in the block arrive as 30
// and then up to 70. Pieces before an error have already been used.
SsRc AsSdInput::look(std::size_t size, const std::function<void(std::span<const std::byte>)>& use)
{
    while (size > 0) {
        std::span<const std::byte> rest;
        if (const SsRc rc = peek(rest)) return rc;
        const std::size_t part = std::min(size, rest.size());
        use(rest.first(part));
        size -= part;
        left = left.subspan(part);
    }
    return ssOk;
}

SsRc AsSdInput::read(std::span<std::byte> data)
{
    std::byte* to = data.data();
    // `to` is captured by reference, since it must advance from piece to piece.
    return look(data.size(), [&to](std::span<const std::byte> part) { to = std::copy(part.begin(), part.end(), to); });
}

void AsSdInput::noteSound() { soundUpTo = next; }

void AsSdInput::tellDamaged() const
{
    // Includes the volume last noted as sound, since damage may follow the point where it was
    // noted. With 2 noted and volume 4 open, volumes 2, 3 and 4 are reported. If none was noted,
    // it begins with the first.
    for (std::size_t i = std::max<std::size_t>(soundUpTo, 1); i <= next; i++)
        outMsgf(SS_IMPORT_VOL_INVALID, names[i - 1]);
}
