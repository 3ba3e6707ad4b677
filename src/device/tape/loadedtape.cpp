/*
 * Does all work on the tape in a drive: recognizing it by its labels, moving, reading, writing,
 * labelling and unloading it. look() or label() comes first, as they establish the labels and the
 * place where data begin. The steps of a request run in a lambda that sets the key, moves the tape
 * and then transfers the block. They share place, the block where the tape is known to stand,
 * which is cleared before steps that may leave it uncertain. Written blocks count as unforced
 * until force() has flushed them; if they vanish before that, itsLosses grows.
 */
#include "device/tape/loadedtape.h"

#include <set>

#include "db/tmwaits.h"
#include "device/blame.h"
#include "device/devicefailure.h"
#include "device/pvralerts.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/instrument.h"
#include "output/outmsg.h"

// ---- The tapes of all drives ---------------------------------------------------------------------------------------

ByDevice<LoadedTape>& LoadedTape::all()
{
    // Created at the first call, so it does not depend on the order in which static objects of
    // other files are initialized.
    static ByDevice<LoadedTape> tapes;
    return tapes;
}

// ---- Failures ------------------------------------------------------------------------------------------------------

PvrRc LoadedTape::report(const char* operation, int code)
{
    // Copied before canReadFirstBlock() sends further requests to the drive, so that the report
    // describes the failure itself and not the outcome of that test.
    const DeviceError error = drive->error();
    return pvrReportFailure(device, itsLabels.name(), operation, code, error, reads, canReadFirstBlock());
}

bool LoadedTape::readFirst(PvrBlock& header, std::uint32_t skipped)
{
    std::vector<std::byte> data(pvrBlockSize);
    std::size_t size = 0;
    const bool isRead = setKey(dataKey) == 0 && moveTo(itsLabels.blocks + skipped) == 0 && drive->read(data, size) == 0;
    // The tape has moved, whether or not the read succeeded, so the next moveTo() must position it
    // anew.
    place.reset();
    return isRead && size >= pvrBlockHeader && pvrReadBlock(data.data(), header);
}

// Whether the drive can still read the first block of the data.
bool LoadedTape::canReadFirstBlock()
{
    PvrBlock header;
    const bool isOther = reads && reads != itsLabels.blocks;
    // With unforced data, moveTo() would flush in the middle of handling a failure, so the test is
    // left out then. It is also pointless if the failed read was that of the first block itself.
    return isOther && !isUnforced && !drive->error().systemError && !tmIsUnwanted() && readFirst(header);
}

PvrRc LoadedTape::fail(const char* operation, int code)
{
    place.reset();
    // Encrypted data without a data key give pvrFailed without any report.
    if (reads && !dataKey.size() && (code == compEncryptionFailure || code == compDecryptionFailure)) return pvrFailed;
    if (pvrIsProtection(code)) {
        outMsgf(PVR_WRITE_PROTECT_ERROR, type().name, itsLabels.name());
        return pvrIoError;
    }
    const PvrRc rc = report(operation, code);
    // Once written is empty, writeTrailer() leaves this tape alone.
    if (rc == pvrUnreachable) written.reset();
    isDirty |= code == compCleaner || code == compCleaningRequired;
    // The medium need not be write-once: a guarded drive refuses to overwrite with the same code,
    // and this message is added to the report.
    if (isGuarded && code == compWormIsWritten) outMsgf(PVR_APPEND_ONLY_WRITE_PROTECT, itsLabels.name(), device);
    return rc;
}

PvrRc LoadedTape::verify()
{
    // Copies are needed, because readLabels() empties itsLabels.
    const std::string name = itsLabels.name(), typeName = type().name;
    const bool loses = std::exchange(isUnforced, false);
    if (loses) {
        itsLosses++;
        written.reset();
    }
    outMsgf(VERIFYING_LABEL, typeName, name, device);
    // Blank tapes and those with foreign labels are certainly not the expected volume, so these
    // results become pvrNoVolume; only errors of the drive are passed on.
    if (const PvrRc rc = readLabels()) return rc == pvrIoError || rc == pvrUnreachable ? rc : pvrNoVolume;
    // Even with the right volume, lost blocks must not go unnoticed, so the caller then gets
    // pvrUnreachable.
    if (itsLabels.name() == name) return loses ? pvrUnreachable : pvrOk;
    outMsgf(VOLUME_SWITCHED, typeName, name, device, itsLabels.name());
    return pvrNoVolume;
}

// ---- The tape in the drive -----------------------------------------------------------------------------------------

const TapeType& LoadedTape::type() const
{
    const TapeType* const found =
        drive ? tapeTypeOf(static_cast<DeviceType>(drive->identity().can.deviceType)) : nullptr;
    // Without a drive, or with a device type that has no entry, the generic type serves; it must
    // therefore be in the table.
    return found ? *found : *tapeTypeOf(DeviceType::genericTape);
}

// Checks by the tape's position whether it is still the same tape.
bool LoadedTape::isSame()
{
    std::uint32_t now = 0;
    // An empty place gives false, and look() then reads the labels again.
    return drive && place && drive->testReady() == 0 && drive->position(now) == 0 && now == *place;
}

PvrRc LoadedTape::open()
{
    if (isRevoked) return pvrUnreachable;
    if (const PvrRc rc = openDrive()) return rc;
    const int code = ask([&]() REQUIRES(mutex) { return drive->testReady(); });
    if (!code) return pvrOk;
    drive.reset();
    return pvrNoVolume;
}

TapeEncryption LoadedTape::encryption()
{
    TapeEncryption now = drive && drive->info().knowsEncryption ? drive->encryption() : TapeEncryption();
    // Leaves isOn set only for encryption that was not turned on here with a key of its own.
    now.isOn &= !key.size();
    return now;
}

// Turns off encryption that somebody else left on in the drive. Returns true only if it was turned
// off just now; it does nothing if the keys are managed elsewhere or the option for external
// encryption is set.
bool LoadedTape::endEncryption()
{
    const TapeEncryption now = options.externalEncryption ? TapeEncryption() : encryption();
    if (!now.isOn || now.isManaged) return false;
    const int code = drive->setEncryption({});
    if (code) (void)report("Set Encryption Status", code);
    return !code;
}

PvrRc LoadedTape::readLabels()
{
    itsLabels = {};
    itsMedium = {};
    place.reset();
    tapeEnd.reset();
    const int code = ask([&]() REQUIRES(mutex) {
        int answer = setKey({});
        // Recording format 0 makes prepareWrite() set the data format again before the next write,
        // if that differs.
        if (!answer) answer = drive->setMode(format = 0, 0);
        if (!answer) answer = drive->medium(itsMedium);
        if (!answer) answer = tapeReadLabels(*drive, itsLabels);
        if (answer == compEndOfData) answer = tapeReadLabels(*drive, itsLabels); // to be sure: blank tapes are reused
        if (answer != compDecryptionFailure || !endEncryption()) return answer;
        itsLostKey = true;
        // Replaces the decryption failure, since the drive's encryption is now off and the labels
        // have to be read anew.
        return int{compUnitAttention};
    });
    if (code && code != compEndOfData) return fail("RDLABEL", code);
    if (code) return pvrBlank;
    if (itsLabels.volume.empty()) return pvrWrongBlock;
    // The tape now stands behind the labels, where the data begin: if the labels take 4 blocks,
    // that is block 4.
    place = itsLabels.blocks;
    return pvrOk;
}

// Asks the drive for its position first, which spares reading the labels. Otherwise unforced
// blocks count as lost, the drive is opened and the labels are read; if they show another volume,
// written is cleared so that no trailer lands on it.
PvrRc LoadedTape::look()
{
    if (isSame()) return pvrOk;
    if (std::exchange(isUnforced, false)) itsLosses++;
    const std::string before = itsLabels.name();
    PvrRc rc = open();
    if (!rc) rc = readLabels();
    if (rc || itsLabels.name() != before) written.reset();
    return rc;
}

bool LoadedTape::countsLabels(bool ofClass)
{
    PvrBlock first;
    // Tries up to three blocks, at offsets 0, 1 and 2 from the start of the data, and keeps the
    // answer of the first readable one. If none can be read, nothing is kept, so the next call
    // tries again, and ofClass decides for now.
    for (int tries = 0; !itsLabels.areCounted && tries < 3; tries++)
        if (readFirst(first, static_cast<std::uint32_t>(tries))) itsLabels.areCounted = first.home != 0;
    return itsLabels.areCounted.value_or(ofClass);
}

std::uint64_t LoadedTape::capacity(std::uint32_t format)
{
    std::uint64_t megabytes = 0;
    const TapeFormatRow* const found = tapeFindFormat(type(), format);
    // The drive's own answer goes before the table. It is in megabytes: 100 with a factor of 2
    // gives 209715200 bytes.
    if (drive && drive->capacity(format, megabytes) == 0 && megabytes)
        return (megabytes << 20) * (found ? found->factor : 1);
    return tapeCapacity(type(), format);
}

// ---- Blocks --------------------------------------------------------------------------------------------------------

int LoadedTape::setKey(const SecretKey& wanted)
{
    if (equalSecrets(key.bytes(), wanted.bytes())) return compOk;
    const int code = drive->setEncryption(wanted.bytes());
    // Recorded only after success, so that a failed request is repeated at the next call instead
    // of being skipped as already done.
    if (!code) key = wanted;
    return code;
}

// Whether the block is so near that it is quicker to skip blocks than to locate it.
bool LoadedTape::isNear(std::uint32_t block) const
{
    const auto kilobytes = static_cast<std::uint64_t>(options.ltoLocateThresholdKB);
    // If blocks had 256 KB and the threshold were 10240, up to 40 blocks would be skipped. The
    // product is computed in 64 bits so that it cannot overflow. Backward moves and other tape
    // types use locate.
    return type().type == DeviceType::lto && place && block > *place &&
           std::uint64_t{block - *place} * (pvrBlockSize >> 10) <= kilobytes;
}

// Moves the tape to the block. Flushes written data first, so that their loss is not reported to another user.
int LoadedTape::moveTo(std::uint32_t block)
{
    if (place == block) return compOk;
    // Other failures of force() do not stop the move, since the loss has been counted by then.
    if (force() == pvrNoVolume) return compNoMedium;
    const Instrumented timing(instrTapePosition);
    std::uint32_t now = 0;
    // isNear() must be asked after force(), which may have cleared place; it is true only if there
    // is a place to count from.
    const int rc = isNear(block) ? drive->spaceRecords(static_cast<int>(block - *place)) : drive->locate(block);
    place.reset();
    if (rc) return rc;
    if (const int code = drive->position(now)) return code;
    // The drive's own position has to confirm the move. Otherwise place stays empty and the
    // request fails, so that nothing is read or written at a wrong block.
    if (now == block) place = block;
    return place ? compOk : compDriverFailure;
}

static bool isEndOf(int code) { return code == compTapemark || code == compEndOfData; }

PvrRc LoadedTape::read(std::uint32_t block, std::span<std::byte> data, std::size_t& size, bool mayEnd)
{
    bool isEnd = false;
    const PvrRc rc = performRead(itsLabels.name(), block, [&]() REQUIRES(mutex) {
        if (const int code = setKey(dataKey)) return code;
        if (const int code = moveTo(block)) return code;
        readsSinceNs = clockMonotonicNs();
        place.reset();
        const Instrumented timing(instrTapeRead, data.size());
        const int code = drive->read(data, size);
        isEnd = mayEnd && isEndOf(code);
        // An expected end is no failure, so it is hidden from performRead() and returned as
        // pvrEndOfVolume below.
        return isEnd ? compOk : code;
    });
    // The drive is asked because the new position depends on the end: a tapemark counts as a block
    // that has been passed, the end of data does not.
    if (std::uint32_t now = 0; isEnd && drive->position(now) == 0) place = now;
    if (rc || isEnd) return rc ? rc : pvrEndOfVolume;
    itsProcessed += size;
    place = block + 1;
    return pvrOk;
}

// Reads the block in front of the one to be written and compares it with what must be there. With
// firstNumber 4, writing block 10 needs number 5 in block 9. A header without a volume number fits
// any volume, while a tapemark or the end of data counts as corruption.
int LoadedTape::checkBefore(std::uint32_t block, std::uint32_t volume)
{
    std::vector<std::byte> before(pvrBlockSize);
    std::size_t size = 0;
    PvrBlock header;
    int code = moveTo(block - 1);
    place.reset();
    if (!code) code = drive->read(before, size);
    if (code && !isEndOf(code)) return code;
    if (code || size < pvrBlockHeader || !pvrReadBlock(before.data(), header) ||
        header.number != block - 1 - firstNumber || (header.volume && header.volume != volume)) {
        outDiagf(HERE, "In front of block %u volume %s does not hold what was written there last.", block,
                 itsLabels.name().c_str());
        return compMediumCorrupted;
    }
    // Reading the block in front has brought the tape exactly to the block, so no further move is
    // needed.
    place = block;
    return compOk;
}

// Moves the tape to the place where the block is to be written.
int LoadedTape::moveToWrite(std::uint32_t block, std::uint32_t volume)
{
    if (place == block) return compOk;
    if (!itsMedium.isWorm) return checkBefore(block, volume);
    // Write-once media can only be appended to, so the block must be exactly at the end of the
    // data; any other block is out of range.
    std::uint32_t end = 0;
    place.reset();
    if (const int code = drive->spaceToEnd()) return code;
    if (const int code = drive->position(end)) return code;
    if (end == block) place = end;
    return place ? compOk : compOutOfRange;
}

PvrRc LoadedTape::guard()
{
    static PkMutex toldMutex("unguarded drives");
    static std::set<std::string> told GUARDED_BY(toldMutex);
    const bool isWanted = options.tapePositionCheck == tapeCheckBoth || options.tapePositionCheck == tapeCheckDrive;
    if (!drive || isGuarded || !isWanted || !drive->info().guardsData || itsMedium.isWorm) return pvrOk;
    int code = compOk;
    const PvrRc rc = perform("MODE SELECT", [&]() REQUIRES(mutex) {
        code = drive->guardData(true);
        return code == compUnitAttention ? code : int{compOk}; // the tape can be used without the guard
    });
    if (rc) return rc;
    isGuarded = !code;
    const Locked lock(toldMutex);
    // The set is shared by all tapes and needs its own mutex. It limits the message to one for
    // each drive while the program runs.
    if (!code || !told.insert(device).second) return pvrOk;
    if (code == compIllegalRequest)
        outMsgf(PVR_APPEND_ONLY_NOT_SUPPORTED, device);
    else
        outMsgf(PVR_APPEND_ONLY_FAILED, device);
    return pvrOk;
}

void LoadedTape::endGuard()
{
    if (!std::exchange(isGuarded, false)) return;
    place.reset();
    // The drive lifts the guard only at the beginning of the tape, so a failed rewind leaves it as
    // it is.
    if (drive->rewind() == 0) (void)drive->guardData(false);
}

// The order matters: permission to overwrite holds once and for the block where the tape stands,
// so it comes after the key, the format and the move. Appending at tapeEnd overwrites nothing and
// needs no permission.
int LoadedTape::prepareWrite(std::uint32_t block, std::uint32_t volume)
{
    if (const int code = setKey(dataKey)) return code;
    if (const int code = format == dataFormat ? int{compOk} : drive->setMode(dataFormat, 0)) return code;
    format = dataFormat;
    if (const int code = moveToWrite(block, volume)) return code;
    if (!isGuarded || tapeEnd == block) return compOk;
    const int code = drive->allowOverwrite(block);
    if (code != compIllegalRequest) return code;
    endGuard(); // the drive cannot allow a single block to be overwritten
    // endGuard() has rewound the tape, so it must be moved to the block again.
    return moveTo(block);
}

PvrRc LoadedTape::write(std::uint32_t block, std::span<const std::byte> data, std::uint32_t volume, bool& isNearEnd)
{
    bool isFull = false;
    const PvrRc rc = perform("WRITE", [&]() REQUIRES(mutex) {
        if (const int code = prepareWrite(block, volume)) return code;
        const Instrumented timing(instrTapeWrite, data.size());
        const int code = drive->write(data, isNearEnd);
        isFull = code == compEndOfMedium;
        return isFull ? compOk : code;
    });
    if (rc || isFull) return rc ? rc : pvrEndOfVolume;
    itsProcessed += data.size();
    // Whatever lay behind the block can no longer be read, so the tape now ends here.
    place = tapeEnd = block + 1;
    // The block may still be in the drive's buffer; only force() makes sure that it is on the
    // medium.
    isUnforced = true;
    written = {block + 1, volume};
    return pvrOk;
}

PvrRc LoadedTape::force()
{
    if (!isUnforced) return pvrOk;
    const Instrumented timing(instrTapeFlush);
    std::uint32_t now = 0;
    const bool checks = options.tapePositionCheck == tapeCheckBoth || options.tapePositionCheck == tapeCheckServer;
    const PvrRc rc = perform("FLUSH", [&]() REQUIRES(mutex) {
        if (const int code = drive->writeTapemarks(0)) return code;
        return checks ? drive->position(now) : int{compOk};
    });
    // If place is 120 but the drive reports 118, blocks are missing although the flush succeeded.
    // An empty place counts as missing too, as there is nothing to compare.
    const bool isThere = !rc && place && (!checks || now == *place);
    // verify() and look() also clear isUnforced when they count a loss, so the exchange keeps the
    // same loss from being counted twice.
    if (std::exchange(isUnforced, false) && !isThere) itsLosses++;
    if (rc || isThere) return rc;
    if (place)
        outDiagf(HERE, "Volume %s in drive %s stands at block %u instead of %u.", itsLabels.name().c_str(),
                 device.c_str(), now, *place);
    place.reset();
    return pvrIoError;
}

PvrRc LoadedTape::findEnd(std::uint32_t& block)
{
    return perform("LOCATE", [&]() REQUIRES(mutex) {
        place.reset();
        if (const int code = drive->spaceToEnd()) return code;
        if (const int code = drive->position(block)) return code;
        place = block;
        return int{compOk};
    });
}

// ---- Labels --------------------------------------------------------------------------------------------------------

PvrRc LoadedTape::label(const TapeLabels& labels, std::uint32_t wanted, unsigned scalePercent)
{
    std::uint32_t now = 0;
    written.reset();
    const PvrRc rc = perform("WRITE", [&]() REQUIRES(mutex) {
        place.reset();
        // Labels are written without encryption, so that they can be read before the key of the
        // data is known.
        if (const int code = setKey({})) return code;
        if (const int code = drive->rewind()) return code;
        if (drive->info().guardsData) (void)drive->guardData(false); // another system may have guarded the tape
        isGuarded = false;
        // A refusal to scale to 100 percent is ignored, since that is the whole capacity; a
        // refusal of 50 percent ends the labelling. With 0 the drive is not asked.
        if (drive->info().knowsScaling && scalePercent)
            if (const int code = drive->scale(scalePercent); code && scalePercent != 100) return code;
        if (const int code = drive->setMode(wanted, 0)) return code;
        if (const int code = tapeWriteLabels(*drive, labels)) return code;
        return drive->position(now);
    });
    if (rc) return rc;
    // Data will be addressed from labels.blocks on, so a tape that stands elsewhere after its
    // labels is unusable.
    if (now != labels.blocks) return fail("WRITE", compDriverFailure);
    pvrHasWorked(device, labels.name(), PvrWork::write);
    itsLabels = labels;
    place = tapeEnd = now;
    format = dataFormat = wanted;
    return pvrOk;
}

bool LoadedTape::makeWorm()
{
    if (!drive || !drive->info().makesWorm || itsMedium.isProtected) return false;
    place.reset();
    written.reset();
    return itsMedium.isWorm =
               perform("Create WORM Media", [&]() REQUIRES(mutex) { return drive->makeWorm(); }) == pvrOk;
}

// Writes a trailer, for other programs that read the tape.
void LoadedTape::writeTrailer()
{
    static constexpr DeviceType withoutTrailer[] = {DeviceType::qic, DeviceType::genericTape, DeviceType::dtf};
    const bool isLast = std::count(std::begin(withoutTrailer), std::end(withoutTrailer), type().type) > 0;
    // Without written blocks there is nothing to close off. On write-once media a trailer could
    // not be overwritten when more data are appended.
    if (!written || itsMedium.isWorm || isLast) return;
    const PvrRc rc = perform("WRITE", [&]() REQUIRES(mutex) {
        if (const int code = setKey(dataKey)) return code;
        if (const int code = moveToWrite(written->end, written->volume)) return code;
        place.reset();
        // The trailer is unencrypted like the labels, but the key may go only now: moveToWrite()
        // may have to read the data block in front.
        if (const int code = setKey({})) return code;
        return tapeWriteTrailer(*drive, itsLabels, written->end);
    });
    if (rc) outDiagf(HERE, "Volume %s has no trailer.", itsLabels.name().c_str());
}

void LoadedTape::tellAlerts()
{
    static constexpr unsigned alertPage = 0x2E;
    std::vector<std::byte> page;
    if (drive->logPage(alertPage, page) == 0) isDirty |= pvrReportTapeAlerts(device, itsLabels.name(), page, isGuarded);
}

bool LoadedTape::takeDirt()
{
    if (drive) tellAlerts();
    // The request for cleaning is handed over once; later failures or alerts can raise it again.
    return std::exchange(isDirty, false);
}

// The trailer comes first, while the labels, the key and written still exist. Alerts are read
// before endGuard() clears isGuarded, which they are judged by, and the guard must end before the
// medium leaves. Without a drive nothing happens.
void LoadedTape::close(bool ejects)
{
    if (!drive) return;
    writeTrailer();
    if (ejects) tellAlerts();
    endGuard(); // another system may use the drive next
    if (ejects) {
        const Instrumented timing(instrTapeUnload);
        // A medium that is already gone is no failure here; others are only reported, and closing
        // goes on.
        if (const int code = drive->unload(); code && code != compNoMedium) (void)report("OFFL", code);
    }
    key = dataKey = SecretKey();
    itsLabels = {};
    place.reset();
    written.reset();
    drive.reset();
}

// Unlike close(), this writes no trailer and neither rewinds nor unloads the tape. Unforced blocks
// count as lost, and open() refuses the drive while isRevoked is set.
void LoadedTape::revoke()
{
    isRevoked = true;
    if (std::exchange(isUnforced, false)) itsLosses++;
    place.reset();
    written.reset();
    drive.reset();
}
