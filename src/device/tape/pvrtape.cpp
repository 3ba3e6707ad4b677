// Tape volumes: labels, followed by the blocks. See docs/volumes.md.
#include "device/tape/pvrtape.h"

#include <atomic>
#include <cstdio>

#include "db/db.h"
#include "db/icvolhist.h"
#include "device/labelledmedia.h"
#include "device/mms/mms.h"
#include "device/tape/loadedtape.h"
#include "device/tape/tapekey.h"
#include "kernel/bytes.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/scsidevices.h"

// ---- Positions and attributes --------------------------------------------------------------------------------------

// A position, big-endian, sizes in brackets: version (4), 0 (4), block number (4), offset of the data (4), zeros.
static constexpr std::size_t positionSize = 48;
// seek() refuses a position that starts with another number, so raising this makes the positions
// handed out before unusable.
static constexpr std::uint32_t positionVersion = 5;

// `number` is the number written in the block, not the drive's number; position() and seek()
// convert between the two. Bytes that are not set here stay zero.
static std::string positionOf(std::uint32_t number)
{
    std::string text(positionSize, '\0');
    putBe32(text.data(), positionVersion);
    putBe32(text.data() + 8, number);
    putBe32(text.data() + 12, pvrBlockHeader);
    return text;
}

// A position of any other size counts as block 0, so moving an empty one by 3 gives block 3. A
// negative count moves back: from block 10, -4 gives block 6.
static std::string movePosition(std::string_view position, std::int64_t blocks)
{
    const std::int64_t number = position.size() == positionSize ? be32(position.data() + 8) : 0;
    return positionOf(static_cast<std::uint32_t>(number + blocks));
}

// ---- Contents of tapes ---------------------------------------------------------------------------------------------

// Each block contains the number of the volume's first block, and the installation id of the server that wrote it.
static constexpr std::size_t homeAt = 22, serverAt = 32;

// Atomic, since ownId() reads it without a lock.
static std::atomic<std::uint32_t> writesFor{0}; // the server of this storage agent, by its installation id
void pvrWriteTapesFor(std::uint32_t server) { writesFor = server; }
// The same id goes into the blocks that are written and decides in whatIsOn() whose blocks are
// found, so both must come from here.
static std::uint32_t ownId() { return isStorageAgent() ? writesFor.load() : dbGetInstallId(); }

// Looks through the whole volume history. Without a transaction, or if the scan fails, even after
// a match, the answer is false, and whatIsOn() then takes unreadable data for somebody's encrypted
// data and not for our own.
static bool wasOurs(const std::string& volume)
{
    const TmTxn txn(HERE);
    TbRc rc = tbOk;
    bool isFound = false;
    if (txn)
        for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) isFound |= entry.volume == volume;
    return !rc && isFound;
}

static constexpr std::uint32_t idInLabel = 0xFFFFFFF; // the bits of a volume's id that its label shows

// Whether an encrypted volume is newer than the restored database. Its label ends in its id, as in KORB.BFS.V0000001;
// behind a longer prefix the id is cut off.
static bool isNewer(const TapeLabels& labels)
{
    static constexpr std::size_t lastPlace = 12;
    // Finds the last ".V" that starts at place 12 or before. In KORB.BFS.V0000001 it is at 8, and
    // the seven hexadecimal digits behind it give id 1. Names without a number, such as those of
    // use EXP, give id 0 and mask 0.
    const std::size_t at = labels.first.rfind(".V", lastPlace);
    unsigned id = 0;
    const bool isWhole = at != labels.first.npos && std::sscanf(labels.first.c_str() + at, ".V%7x", &id) == 1;
    return icIsNewerVolume(id, isWhole ? idInLabel : 0);
}

// Judges a tape by its first block behind the labels. look() must have read the labels before. The
// tape's data key is empty afterwards; TapeVolume::take() sets the right one again before the next
// block is read or written.
static PvrHolds whatIsOn(LoadedTape& tape) REQUIRES(tape.mutex)
{
    // With a key left from an earlier use, encrypted data might be readable. Without one,
    // pvrFailed tells that the data are encrypted, which the cases below rely on.
    tape.useKey({});
    std::vector<std::byte> first(pvrBlockSize);
    std::size_t size = 0;
    PvrBlock header;
    // The labels take blocks 0 to blocks - 1 by the drive's count, so this is the first block of
    // data. With mayEnd, a tape that has only labels is an answer and no error.
    const PvrRc rc = tape.read(tape.labels().blocks, first, size, true);
    if (rc == pvrEndOfVolume) return PvrHolds::nothing;
    // The name alone does not prove that the data are ours: if the id in the label is newer than
    // the restored database, the volume counts as another's.
    if (rc == pvrFailed && wasOurs(tape.labels().name()))
        return isNewer(tape.labels()) ? PvrHolds::othersData : PvrHolds::ownData;
    if (rc == pvrFailed) return PvrHolds::encryptedData;
    // The order matters: the size is checked before the header is read from the buffer, and the
    // header is used only if it was valid. Other read errors and short blocks end as unknown.
    const bool isBlock = !rc && size >= pvrBlockHeader && pvrReadBlock(first.data(), header);
    return isBlock ? pvrOwnerOf(header, ownId()) : PvrHolds::unknown;
}

// ---- Reading and writing -------------------------------------------------------------------------------------------

namespace
{
// One user's view of a volume. The tape object is shared with other users of the drive, so the
// place, the key and the numbering are kept here, and take() hands key and numbering to the tape
// before each block. The members that touch the tape hold its mutex; those marked REQUIRES expect
// the caller to hold it.
class TapeVolume final : public PvrVolume
{
public:
    // Only stores its arguments and finds the shared tape. open() must succeed before the other
    // methods are used, which openVolume() ensures. The class's type must be one that tapeTypeOf()
    // knows.
    TapeVolume(const DevClass& devClass, const PvrRequest& request)
        : devClass(devClass), classType(*tapeTypeOf(devClass.type)), request(request),
          tape(LoadedTape::all().in(request.device))
    {
    }
    PvrRc open();
    std::string position() const override;
    PvrRc seek(std::string_view position) override;
    PvrRc skip(std::uint64_t blocks) override;
    PvrRc write(std::span<std::byte> block) override;
    PvrRc read(std::span<std::byte> block) override;
    PvrRc readNext(std::span<std::byte> block, std::size_t& size) override;
    PvrRc flush() override;
    // Stays 0 unless the volume was opened with writeEmpty; the same holds for the attributes,
    // which stay empty.
    std::uint64_t capacity() const override { return itsCapacity; }
    std::string attributes() const override { return itsAttributes; }

private:
    PvrRc take() REQUIRES(tape->mutex);
    PvrRc prepare() REQUIRES(tape->mutex);
    PvrRc writeLabels() REQUIRES(tape->mutex);
    PvrRc checkEncryption(TapeKeyMethod method) REQUIRES(tape->mutex);
    PvrRc readKey() REQUIRES(tape->mutex);
    PvrRc makeAttributes() REQUIRES(tape->mutex);
    std::uint32_t chooseFormat() const REQUIRES(tape->mutex);
    PvrRc endVolume();
    // Takes the mutex itself, so the caller must not hold it.
    PvrRc load(std::span<std::byte> block, PvrBlock& header, bool mayEnd);

    const DevClass devClass;
    const TapeType& classType;
    // Not const, because readNext() learns the volume's id from the blocks.
    PvrRequest request;
    // Shared ownership keeps the object alive for this volume even after endUse() has had it
    // forgotten.
    const std::shared_ptr<LoadedTape> tape;
    // Example: behind 3 blocks of labels that are not counted, firstNumber is 3, and the first
    // block of data has the drive's number 3 and contains the number 0. If labels are counted,
    // firstNumber is 0 and both numbers are 3.
    std::uint32_t next = 0;        // the next block, by the drive's number
    std::uint32_t firstNumber = 0; // the difference between the drive's number of a block and the number in the block
    std::uint32_t home = 0;        // the first block of data
    std::uint64_t itsCapacity = 0;
    std::string itsAttributes{};
    SecretKey key{};
    unsigned lossesBefore = 0;
    bool needsLabels = false; // before the first block is written
    bool isFull = false;
};
} // namespace

// Checks that the wanted volume is in the drive, and sets the key for its data.
PvrRc TapeVolume::take()
{
    const std::string label = tape->labels().name();
    // Set at every call, since whatIsOn() and other users of the drive may have changed them. In
    // open() the key is still empty here; prepare() sets the final one.
    tape->useKey(key);
    tape->useNumbering(firstNumber);
    if (label == request.name) return pvrOk;
    outMsgf(VOLUME_SWITCHED, tape->type().name, request.name, request.device, label);
    return pvrNoVolume;
}

// The format for a new volume. For LTO, the device class decides on compression, and the cartridge on the generation.
std::uint32_t TapeVolume::chooseFormat() const
{
    static constexpr std::uint32_t plainOnes = 0x55555555; // the formats without compression; with it, they are doubled
    const std::uint32_t wanted = devClass.format, ofMedium = tape->medium().format;
    // Without a format in the class or on the medium there is nothing to combine, so the class's
    // value is used as it is.
    if (devClass.type != DeviceType::lto || !wanted || !ofMedium) return wanted;
    // Example: 8 is not among the plain bits, so it is halved to 4. A class that wants a plain
    // format then gets 4, one that wants compression gets 8.
    const std::uint32_t plain = ofMedium & plainOnes ? ofMedium : ofMedium >> 1;
    return wanted & plainOnes ? plain : plain << 1;
}

// Checks that the drive's encryption fits the volume. Removes keys that other systems have set, unless the device class
// wants them, or is of a type without encryption.
PvrRc TapeVolume::checkEncryption(TapeKeyMethod method)
{
    // With keys managed outside, or a type without encryption, everything fits and no key is
    // touched.
    if (options.externalEncryption || !classType.canEncrypt) return pvrOk;
    const bool isExternal = devClass.encryption == DriveEncryption::external;
    const TapeEncryption now = tape->encryption();
    const bool isManaged = now.isOn && now.isManaged, writes = request.mode != PvrMode::read;
    const bool leaves = isExternal || devClass.encryption == DriveEncryption::allow;
    // Managed data need a managed key in the drive, and data with another kind of key need its
    // absence. The next line replaces this for data without a key.
    bool fits = isManaged == (method == TapeKeyMethod::managed);
    // Data without a key can be read in spite of a managed key. Writing would encrypt them, so it
    // is refused unless the class leaves such keys in place.
    if (method == TapeKeyMethod::none) fits = !isManaged || !writes || leaves;
    if (isExternal && writes && tape->hasLostKey()) fits = false; // data would be written unencrypted
    if (!fits) {
        outMsgf(MMS_ENCRYPT_METHOD_MISMATCH, request.device);
        return pvrUnreachable;
    }
    // Comes after the check, which needs the state as it was found. Whether there was a key to
    // remove makes no difference.
    if (!isExternal) (void)tape->endEncryption();
    return pvrOk;
}

// Reads the key of a volume that has data.
PvrRc TapeVolume::readKey()
{
    const std::string_view kept = request.attributes;
    // The key record follows the attributes of fixed size. The minimum keeps substr() from
    // throwing if the attributes are shorter; the record is then empty.
    const std::string_view record = kept.substr(std::min(kept.size(), pvrAttributesSize));
    if (const PvrRc rc = checkEncryption(tapeKeyMethodOf(record))) return rc;
    if (tapeReadKey(request.name, record, key)) return pvrOk;
    outDiagf(HERE, "The encryption key of volume %s cannot be used.", request.name.c_str());
    return pvrFailed;
}

// Makes the attributes of a new volume, with a key if its device class wants one.
PvrRc TapeVolume::makeAttributes()
{
    // A new volume has no key record yet, so it is checked like data without a key.
    if (const PvrRc rc = checkEncryption(TapeKeyMethod::none)) return rc;
    itsAttributes = pvrAttributesOf(chooseFormat(), 2, devClass.scalePercent);
    if (!classType.canEncrypt) return pvrOk;
    // Asked after checkEncryption(), which may have removed a key.
    const TapeEncryption now = tape->encryption();
    if (now.isOn && now.isManaged && devClass.encryption == DriveEncryption::allow) {
        outMsgf(MMS_ENCRYPT_DISABLED, request.device);
        // Goes behind the fixed part, where readKey() looks for the record when the volume is
        // opened again.
        itsAttributes += tapeManagedKey();
    }
    if (devClass.encryption != DriveEncryption::on || options.externalEncryption) return pvrOk;
    // Only volumes of the default use get a key. Others are written unencrypted, with a message,
    // and the open goes on.
    if (request.use != PvrRequest().use) {
        outMsgf(MMS_ENCRYPT_NON_BITFILE, request.name);
        return pvrOk;
    }
    std::string record;
    if (!now.isCapable) {
        outMsgf(MMS_ENCRYPT_INCAPABLE, request.device);
        return pvrUnreachable;
    }
    // Without a key the open fails, so that data of a class that wants encryption are not written
    // in the clear.
    if (!tapeMakeKey(request.name, key, record)) {
        outMsgf(MMS_ENCRYPT_UNSUPPORTED);
        return pvrUnreachable;
    }
    itsAttributes += record;
    return pvrOk;
}

// Whether the device class has a shared library, in which a scratch volume can hold another server's data.
static bool isOfSharedLibrary(const DevClass& devClass)
{
    // An unknown library counts as not shared, which makes prepare() look at the tape's contents.
    const LibraryPointer library = mmsFindLibDesc(devClass.library);
    return library && (library->isShared.value_or(0) || library->type == LibraryType::shared);
}

// The format of the volume's first data, if the drive did not compress them; else 0.
static std::uint32_t plainFormatOf(const TapeType& type, std::string_view attributes)
{
    const std::uint32_t format = pvrFormatOf(attributes);
    const TapeFormatRow* const row = tapeFindFormat(type, format);
    return row && row->factor == 1 ? format : 0;
}

// Prepares for the first block. Nothing is written yet.
PvrRc TapeVolume::prepare()
{
    // Reading ends after the numbering is known; appending also sets the format and the guard.
    // Only a new volume goes on to the capacity and to the question whether the tape may be
    // overwritten.
    const bool isNew = request.mode == PvrMode::writeEmpty;
    home = next = tape->labels().blocks;
    // readKey() or makeAttributes() has set the key since take() ran, and countsLabels() may need
    // it to read blocks.
    tape->useKey(key);
    // A new volume follows its class. On an existing one the blocks decide, since they may have
    // been written under another type.
    firstNumber = (isNew ? classType.countsLabels : tape->countsLabels(classType.countsLabels)) ? 0 : home;
    lossesBefore = tape->losses();
    if (request.mode == PvrMode::write) {
        tape->useFormat(plainFormatOf(tape->type(), request.attributes));
        return tape->guard();
    }
    if (!isNew) return pvrOk;
    // A capacity given in the class is not scaled. Otherwise 50 percent of 1000 bytes gives 500;
    // multiplying first keeps the division from losing more than a fraction of a byte.
    itsCapacity =
        devClass.hasOwnCapacity ? devClass.capacity : tape->capacity(chooseFormat()) * devClass.scalePercent / 100;
    // A write-once tape keeps its labels, so writing starts where its data end, and needsLabels
    // stays false.
    if (tape->medium().isWorm) return tape->findEnd(next);
    // In a shared library a scratch volume may hold another server's data, so its contents are not
    // held against it unless the request demands a blank tape.
    const PvrHolds holds = request.mustBeBlank || !isOfSharedLibrary(devClass) ? whatIsOn(*tape) : PvrHolds::nothing;
    if (const PvrRc rc = pvrMayOverwrite(holds, request, tape->type().name)) return rc;
    needsLabels = true;
    // The new labels may take another number of blocks than the old ones, so the values from above
    // are replaced. The count must not depend on the data set name or block size, since
    // writeLabels() passes other ones.
    home = next = tapeMakeLabels(request.name, "", 0).blocks;
    firstNumber = classType.countsLabels ? 0 : home;
    return pvrOk;
}

PvrRc TapeVolume::open()
{
    const Locked lock(tape->mutex);
    // The order is fixed: the labels must be read before take() can compare the name, and the key
    // must be known before prepare() reads blocks. A blank tape or one that is no volume becomes
    // pvrNoVolume; pvrUnreachable is passed on without the label message.
    if (const PvrRc rc = tape->look()) {
        if (rc != pvrUnreachable) outMsgf(LABEL_IO_ERROR, request.name, request.device);
        return rc == pvrUnreachable ? rc : pvrNoVolume;
    }
    if (const PvrRc rc = take()) return rc;
    if (const PvrRc rc = pvrCheckMedium(tape->medium(), devClass, request, tape->type().name)) return rc;
    if (const PvrRc rc = request.mode == PvrMode::writeEmpty ? makeAttributes() : readKey()) return rc;
    return prepare();
}

// Gives the number in the block, so with firstNumber 3 and next 10 the position says 7, and seek()
// turns 7 into 10 again.
std::string TapeVolume::position() const { return positionOf(next - firstNumber); }

// Does not move the tape: it only sets the place that the next read or write names to the drive.
PvrRc TapeVolume::seek(std::string_view position)
{
    if (position.size() != positionSize || be32(position.data()) != positionVersion) {
        outDiagf(HERE, "A position on volume %s is none.", request.name.c_str());
        return pvrWrongBlock;
    }
    const Locked lock(tape->mutex);
    next = be32(position.data() + 8) + firstNumber;
    // Labels written now would destroy the data that the position points into.
    needsLabels = false;
    isFull = false;
    // Written blocks of a write-once tape cannot be replaced, so appending goes to the end of the
    // data, whatever the position says.
    return request.mode == PvrMode::write && tape->medium().isWorm ? tape->findEnd(next) : pvrOk;
}

PvrRc TapeVolume::skip(std::uint64_t blocks)
{
    next += static_cast<std::uint32_t>(blocks);
    return pvrOk;
}

static std::string dataSetOf(const DevClass& devClass, const PvrRequest& request)
{
    // The mask keeps the number at seven digits, as isNewer() expects: id 0x12345678 becomes
    // .V2345678.
    const std::string number = strFormat(".V%07X", request.id & idInLabel);
    return devClass.prefix + "." + request.use + (request.use == "EXP" || request.use == "OST" ? "" : number);
}

PvrRc TapeVolume::writeLabels()
{
    TapeLabels labels = tapeMakeLabels(request.name, dataSetOf(devClass, request), pvrBlockSize);
    labels.areCounted = classType.countsLabels;
    PvrRc rc = tape->label(labels, chooseFormat(), devClass.scalePercent);
    // The guard must follow the labels, since with it the drive would refuse to write them over
    // old data.
    if (!rc) rc = tape->guard();
    // Stays true after a failure, so that the next write tries the labels again before any data.
    needsLabels = rc != pvrOk;
    return rc;
}

PvrRc TapeVolume::endVolume()
{
    // Every later write ends here, too, until seek() clears this.
    isFull = true;
    outMsgf(END_OF_VOLUME, classType.name, request.name);
    return pvrEndOfVolume;
}

PvrRc TapeVolume::write(std::span<std::byte> block)
{
    const auto lastBlock = static_cast<std::uint64_t>(platformOptions.endOfTapeBlock);
    // The limit is compared with the drive's number: with 1000, block 999 is the last one written.
    // 0 means no limit.
    if (isFull || (lastBlock && next >= lastBlock)) return endVolume();
    pvrPutBlock(block.data(),
                {request.id, next - firstNumber, static_cast<std::uint32_t>(block.size() - pvrBlockHeader)});
    // Only blocks that count the labels name the first block of data; with uncounted labels the
    // numbers start at 0.
    putBe16(&block[homeAt], static_cast<std::uint16_t>(firstNumber ? 0 : home));
    putBe32(&block[serverAt], ownId());
    const Locked lock(tape->mutex);
    // Checked before each block, since the tape in the drive may have been changed between two
    // calls.
    if (const PvrRc rc = take()) return rc;
    if (needsLabels)
        if (const PvrRc rc = writeLabels()) return rc;
    // Near the end the block is still written and isFull is set, so it is the next write that
    // reports the end.
    const PvrRc rc = tape->write(next, block, request.id, isFull);
    // Advances only on success, so that a block that failed can be written again at the same
    // place.
    if (!rc) next++;
    return rc == pvrEndOfVolume ? endVolume() : rc;
}

PvrRc TapeVolume::load(std::span<std::byte> block, PvrBlock& header, bool mayEnd)
{
    for (int tries = 0; tries < 2; tries++) { // the second try: the drive may have missed the place
        std::size_t size = 0;
        const Locked lock(tape->mutex);
        if (const PvrRc rc = take()) return rc;
        // Errors of the drive are returned at once; only a block with the wrong contents is read a
        // second time.
        if (const PvrRc rc = tape->read(next, block, size, mayEnd)) return rc;
        // The length comes first, since it guards both the header and the subtraction. An id of 0,
        // in the block or in the request, fits any volume.
        const bool isRight = size >= pvrBlockHeader && pvrReadBlock(block.data(), header) &&
                             header.number == next - firstNumber && header.bytes <= size - pvrBlockHeader &&
                             (!header.volume || !request.id || header.volume == request.id);
        if (!isRight) continue;
        next++;
        return pvrOk;
    }
    outDiagf(HERE, "Block %u of volume %s does not hold what was written there.", next, request.name.c_str());
    return pvrWrongBlock;
}

PvrRc TapeVolume::read(std::span<std::byte> block)
{
    PvrBlock header;
    if (const PvrRc rc = load(block, header, false)) return rc;
    // load() accepts blocks that are shorter than the buffer, but here the caller knows the size.
    // `next` has already moved on, hence next - 1 in the message.
    if (header.bytes == block.size() - pvrBlockHeader) return pvrOk;
    outDiagf(HERE, "Volume %s lacks a part of block %u.", request.name.c_str(), next - 1);
    return pvrWrongBlock;
}

PvrRc TapeVolume::readNext(std::span<std::byte> block, std::size_t& size)
{
    PvrBlock header;
    if (const PvrRc rc = load(block, header, true)) return rc;
    // If the volume was opened without an id, the first block supplies it, and load() compares
    // later blocks with it.
    request.id = header.volume;
    size = pvrBlockHeader + header.bytes;
    return pvrOk;
}

PvrRc TapeVolume::flush()
{
    const Locked lock(tape->mutex);
    const PvrRc rc = tape->force();
    // Losses since prepare() fail every flush, even if this force() succeeds, because lossesBefore
    // is not renewed.
    return rc || tape->losses() == lossesBefore ? rc : pvrUnreachable;
}

static PvrRc openVolume(const DevClass& devClass, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    auto opened = std::make_unique<TapeVolume>(devClass, request);
    // On failure `volume` is left as it was, and the half-opened object is destroyed.
    if (const PvrRc rc = opened->open()) return rc;
    volume = std::move(opened);
    return pvrOk;
}

// ---- Labels --------------------------------------------------------------------------------------------------------

template <bool encrypts> static PvrRc writeLabel(const std::string& device, const std::string& label)
{
    if (!pvrFitsLabel(label)) return pvrIoError;
    const std::shared_ptr<LoadedTape> tape = LoadedTape::all().in(device);
    const Locked lock(tape->mutex);
    const PvrRc rc = tape->look();
    // Blank tapes and those that are no volume can be labelled, so only the other results stop
    // here.
    if (rc && rc != pvrBlank && rc != pvrWrongBlock) return rc;
    if (tape->medium().isProtected) return pvrInUse;
    if (encrypts) (void)tape->endEncryption(); // labels are not to be encrypted
    return tape->label(tapeMakeLabels(label, " ", pvrBlockSize), 0);
}

static bool makeWorm(const std::string& device, const std::string& label)
{
    // Must come first, because making the tape a write-once one loses everything on it, including
    // the label that is written anew below. The inner scope releases the mutex before writeLabel()
    // locks it.
    if (!pvrIsFree(pvrWhatIsIn<LoadedTape, whatIsOn>(device))) return false;
    {
        const std::shared_ptr<LoadedTape> tape = LoadedTape::all().in(device);
        const Locked lock(tape->mutex);
        if (!tape->makeWorm()) return false;
    }
    return writeLabel<true>(device, label) == pvrOk;
}

void pvrTellTapeUse(const std::string& device)
{
    if (!LoadedTape::all().isOpen(device)) return;
    const std::shared_ptr<LoadedTape> tape = LoadedTape::all().in(device);
    std::uint64_t processed = 0;
    bool isDirty = false;
    {
        // Counts are taken and reset under the lock, so that each is told once; the calls to mms
        // follow without it.
        const Locked lock(tape->mutex);
        processed = tape->takeProcessed();
        isDirty = tape->takeDirt();
    }
    // In units of 1024 bytes, rounded down: 5000 bytes are told as 4.
    mmsLogBytesProcessed(device, processed >> 10);
    if (isDirty) mmsDriveWantsCleaning(device);
}

static void endUse(const std::string& device, bool ejects)
{
    if (!LoadedTape::all().isOpen(device)) return;
    {
        const std::shared_ptr<LoadedTape> tape = LoadedTape::all().in(device);
        const Locked lock(tape->mutex);
        // The scope ends before pvrTellTapeUse(), which locks the same mutex. Forgetting comes
        // last, since the report finds the tape and its counts through all().
        tape->close(ejects);
    }
    pvrTellTapeUse(device);
    LoadedTape::all().forget(device);
}

static DeviceType identify(const std::string&, const DeviceIdentity& found)
{
    if (found.type != scsiTape) return DeviceType::none;
    // The numbers that the device scan gives must match those of DeviceType, as they are converted
    // without a table.
    return static_cast<DeviceType>(found.can.deviceType);
}

void pvrRevokeTape(const std::string& device)
{
    if (!LoadedTape::all().isOpen(device)) return;
    const std::shared_ptr<LoadedTape> tape = LoadedTape::all().in(device);
    const Locked lock(tape->mutex);
    // The tape is not forgotten here, so later users of the device find the revoked object.
    tape->revoke();
}

// ---- The rows ------------------------------------------------------------------------------------------------------

std::span<const PvrTypeRow> pvrTapeTypes()
{
    // Built once, at the first call, and not changed afterwards, so the returned span stays valid.
    static const std::vector<PvrTypeRow> rows = pvrLabelledMedia(tapeTypes(), [](PvrTypeRow& row) {
        row.open = openVolume;
        row.move = movePosition;
        row.readLabel = pvrReadLabel<LoadedTape>;
        row.identify = identify;
        // Reads row.type, which must be filled in before this function is called.
        row.writeLabel = tapeTypeOf(row.type)->canEncrypt ? writeLabel<true> : writeLabel<false>;
        row.whatIsIn = pvrWhatIsIn<LoadedTape, whatIsOn>;
        row.fits = pvrFits<LoadedTape>;
        row.makeWorm = makeWorm;
        row.endUse = endUse;
    });
    return rows;
}

// ---- Tapes of file servers -----------------------------------------------------------------------------------------

// File servers write no blocks of ours: what was on a volume of this server is its own.
static PvrHolds whatFilerHas(const std::string& device)
{
    const std::shared_ptr<LoadedTape> tape = LoadedTape::all().in(device);
    const Locked lock(tape->mutex);
    // Any failure, even a blank tape, counts as unknown.
    if (tape->look() != pvrOk) return PvrHolds::unknown;
    const PvrHolds holds = whatIsOn(*tape);
    return holds == PvrHolds::unknown && wasOurs(tape->labels().name()) ? PvrHolds::ownData : holds;
}

// Refuses to open a file server's volume. The result is pvrUnreachable, so that the volume is not taken for damaged.
static PvrRc refuse(const DevClass&, const PvrRequest& request, std::unique_ptr<PvrVolume>&)
{
    outDiagf(HERE, "Volume %s can only be read and written by a file server.", request.name.c_str());
    return pvrUnreachable;
}

const PvrTypeRow& pvrFilerType()
{
    static const PvrTypeRow row = [] {
        // Starts as a copy of the first tape type, so whatever is not replaced below, such as the
        // reading and writing of labels, works as for that type.
        PvrTypeRow made = pvrTapeTypes().front();
        made.type = filerTapes;
        made.name = "NAS";
        made.open = refuse;
        made.move = nullptr;
        made.identify = nullptr;
        made.whatIsIn = whatFilerHas;
        return made;
    }();
    return row;
}
