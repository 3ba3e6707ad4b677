// Backs up a file system of a file server as an image.
#include "inventory/imchange.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imtables.h"
#include "messages/bitfile.h"
#include "messages/nas.h"
#include "movement/toc/tochistory.h"
#include "nas/images/nasprocess.h"
#include "output/displayname.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/point.h"
#include "session/verbs/verbs.h"
#include "storage/ssformat.h"

// ---- Identification of the image -----------------------------------------------------------------------------------

// The object information, in the form that clients store.
static std::string infoOf(const NasBackup& backup, const std::string& token)
{
    // The fixed part is 22 bytes, and the token follows it at once. Offset 3 takes the token's
    // length, offset 8 the occupancy and offset 16 the kind of image, all big-endian: a token of
    // 10 characters gives 32 bytes, with 10 at offset 3.
    static constexpr std::size_t fixedSize = 22;
    static constexpr unsigned char form[fixedSize] = {7, 9, fixedSize, 0, 0, 24, '-', 3};
    std::string info(reinterpret_cast<const char*>(form), sizeof form);
    putBe16(&info[3], static_cast<std::uint16_t>(token.size()));
    putBe64(&info[8], backup.occupancy);
    putBe16(&info[16], backup.isFull ? 13 : 14);
    return info + token;
}

static std::string_view lowNameOf(const NasWork& work) { return work.isSnapMirror ? nasMirrorLow : nasImageLow; }
static ImObject typeOf(const NasBackup& backup) { return backup.isFull ? ImObject::imageBase : ImObject::imageDelta; }

static std::string headerOf(const NasBackup& backup, std::uint64_t base)
{
    namespace V = vb::BackInsNormEnhanced;
    // The token is left empty because this header is built before the image is stored, while the
    // token comes back with the stored image. record() writes the information with the token.
    const std::string info = infoOf(backup, "");
    VerbBuilder header(VB_BackInsNormEnhanced);
    header.set(V::version, 1)
        .set(V::node, backup.nodeName)
        .set(V::platform, "NAS")
        .set(V::domain, backup.domain)
        .set(V::filespace, backup.filespace)
        .set(V::objType, smObjTypeToWire(static_cast<std::uint8_t>(typeOf(backup))))
        .set(V::hl, nasImageHigh)
        .set(V::ll, lowNameOf(backup))
        .set(V::copyGroup, "STANDARD")
        .set(V::mgmtClass, backup.className)
        .set(V::objInfo, std::as_bytes(std::span(info)))
        .set(V::size, backup.occupancy)
        .set(V::insertDate, localDate())
        .set(V::hasBase, base != 0)
        .set(V::baseObjId, base);
    return std::string(bytesAsText(header.finish()));
}

// ---- The process ---------------------------------------------------------------------------------------------------

namespace
{
struct Base { // the full image that a differential one is based on
    std::uint64_t id = 0;
    std::string token{};
};

// Passes the file history of the running backup on to the table of contents. An entry that cannot
// be added counts as a failure only if the contents are required; otherwise the image goes on, and
// storeContents() checks isGood() at the end.
class History final : public NdmpHistory
{
public:
    History(const NasBackup& backup)
        : contents(backup.nodeName, backup.filespace, backup.out), isNeeded(backup.toc == NasToc::yes)
    {
    }
    bool entry(std::uint64_t number, std::uint64_t parent, std::string_view name) override
    {
        return contents.addName(number, parent, name) || !isNeeded;
    }
    bool node(std::uint64_t number, const Node& node) override
    {
        TocFile file;
        file.isDirectory = node.isFolder;
        file.size = node.size;
        file.number = node.node;
        file.position = node.hasPosition ? node.position : tocNoPosition;
        file.modified = node.modified;
        file.changed = node.changed;
        file.accessed = node.accessed;
        return contents.addFile(number, file) || !isNeeded;
    }
    TocHistory contents;

private:
    const bool isNeeded;
};

// One backup, from the new object id to the commit. run() calls storeAll(), which stores the
// image, records it and, if required, stores its contents in a single transaction; contents that
// are merely preferred follow in a transaction of their own.
class Backup final : public NasProcess
{
public:
    Backup(const NasWords& words, std::unique_ptr<const NasBackup> what, Base base)
        : NasProcess(*what, words, false), backup(std::move(what)), base(std::move(base))
    {
        if (backup->toc != NasToc::no) history.emplace(*backup);
    }
    std::string text() override;
    BfRc run() override;

private:
    [[nodiscard]] BfRc store(TmTxnDesc* txn, NdmpStored& stored);
    [[nodiscard]] BfRc record(TmTxnDesc* txn, const NdmpStored& stored);
    [[nodiscard]] bool storeContents(TmTxnDesc* txn);
    [[nodiscard]] BfRc storeAll();
    void addContents();

    const std::unique_ptr<const NasBackup> backup;
    const Base base;
    std::optional<History> history;
    std::uint64_t id = 0;
    // Set by store() for record(); images in pools that are not native get no header.
    std::uint16_t headerSize = 0;
};
} // namespace

std::string Backup::text()
{
    const std::string fs = outDisplayName(backup->filespace), moved = outFmtNumber64(bytes);
    const int percent = history ? history->contents.percent() : -1;
    if (percent < 0)
        return outGetMsgText(backup->isFull ? BF_BACKUP_NAS_FULL_STATUS : BF_BACKUP_NAS_DIFF_STATUS, backup->nodeName,
                             fs, backup->pool, moved);
    return outGetMsgText(backup->isFull ? BF_BACKUP_NAS_FULL_TOC_STATUS : BF_BACKUP_NAS_DIFF_TOC_STATUS,
                         backup->nodeName, fs, backup->pool, moved, percent);
}

BfRc Backup::store(TmTxnDesc* txn, NdmpStored& stored)
{
    StoragePool pool{backup->pool};
    MoverPointer mover;
    const bool isMissing = ssFindPool(txn, pool) != ssOk;
    // A pool that is not native must have the format of the data mover, so the mover is looked up
    // only for such a pool. Setting isToldAlready keeps tellEnd() from adding a general message to
    // the one given here.
    isToldAlready = isMissing || (!ssIsNative(pool) && naObtainDmAttr(backup->mover, mover) == naOk &&
                                  pool.format != static_cast<std::uint16_t>(mover->format));
    if (isToldAlready) {
        outTextLogf(backup->out, isMissing ? BF_REMOTE_POOL_NOT_DEFINED : SPI_NAS_OTHER_FORMAT, pool.name,
                    backup->mover);
        return bfNoPool;
    }
    NdmpBackup image;
    image.path = backup->place.path();
    image.baseToken = base.token;
    image.isSnapMirror = backup->isSnapMirror;
    if (ssIsNative(pool)) image.header = headerOf(*backup, base.id);
    image.history = history ? &*history : nullptr;
    image.progress = [this](std::uint64_t soFar) { return advance(soFar); };
    headerSize = static_cast<std::uint16_t>(image.header.size());
    BfNewObject object{id, backup->occupancy, backup->node, backup->fs, backup->pool};
    object.joinsOthers = false;
    const BfRc rc = ndmpStoreImage(storage, txn, backup->mover, object, image, stored);
    if (!rc) bytes = stored.bytes;
    return rc ? rc : bfEndObject(storage, txn);
}

BfRc Backup::record(TmTxnDesc* txn, const NdmpStored& stored)
{
    ImBackupInsert image{{backup->node, backup->fs, typeOf(*backup), std::string(nasImageHigh),
                          std::string(lowNameOf(*backup)), backup->copyGroup}};
    image.id = id;
    image.size = stored.bytes;
    image.info = infoOf(*backup, stored.token);
    image.managementClass = backup->managementClass;
    image.headerSize = headerSize;
    NasPlace now; // another one after UPDATE VIRTUALFSMAPPING: no image may build on this one
    (void)nasFindPlace(txn, backup->node, backup->filespace, now);
    // nasFindPlace() fills in `now` even for a filespace without a mapping, so imNotFound does no
    // harm here. If the place changed during the backup, the image is still recorded, but without
    // its token.
    if (now.path() == backup->place.path()) image.recognitionToken = stored.token;
    if (base.id) image.group = {ImGroup::delta, base.id};
    ImChanges changes({backup->node, "", pmOpenDomain(backup->node)});
    changes.add(std::move(image));
    ImRc rc = changes.apply(txn);
    // The occupancy counts as known only for a whole file system and if it is not 0. Otherwise the
    // size of the full image serves instead; a differential image holds only changes and cannot
    // stand for the filespace.
    const bool isSizeKnown = backup->place.folder.empty() && backup->occupancy;
    if (!rc && backup->isFull && !isSizeKnown) rc = imUpdateFsOccupancy(txn, backup->node, backup->fs, stored.bytes);
    return nasResultOf(rc);
}

bool Backup::storeContents(TmTxnDesc* txn)
{
    const TocOf of{id, backup->node, backup->nodeName, backup->contents, backup->fs, backup->filespace};
    return history->contents.isGood() && tocStoreWith(txn, storage, of, history->contents, backup->out) == tocOk;
}

BfRc Backup::storeAll()
{
    NdmpStored stored;
    const bool needsContents = backup->toc == NasToc::yes;
    // Image, inventory entry and required contents share this transaction, so that they stand or
    // fall together. Only the last line calls end(); every earlier return skips it.
    TmTxn txn(HERE);
    BfRc rc = nasResultOf(imAssignObjId(id));
    if (!rc) rc = store(txn, stored);
    (void)POINT("nas.backup.stored");
    if (!rc) rc = record(txn, stored);
    // After a failure the contents are not stored, but a required history is still examined: if
    // addName() failed, entry() returned false, and the message below can name the contents as the
    // cause. `history` is touched only if contents are required, and then the constructor has made
    // it.
    const bool hasContents = !needsContents || (rc ? history->contents.isGood() : storeContents(txn));
    // Comes before the message and the commit, so a cancelled backup neither blames the contents
    // nor commits an image that was already stored.
    if (isCancelled()) return bfCancelled;
    if (!hasContents) {
        outTextLogf(backup->out, BF_TOCCREATE_FAILED_STOP, backup->nodeName, outDisplayName(backup->filespace));
        isToldAlready = true;
        // rc is 0 here if the image went well and only its contents failed, which must not look
        // like success.
        return rc ? rc : bfInternal;
    }
    if (rc) return rc;
    return txn.end() == tmOk ? bfOk : bfAborted;
}

void Backup::addContents()
{
    // The image is committed by now, so a failure here costs only the contents, and run() still
    // reports success.
    TmTxn txn(HERE);
    if (storeContents(txn) && txn.end() == tmOk) return;
    outTextLogf(backup->out, BF_TOCCREATE_FAILED, backup->nodeName, outDisplayName(backup->filespace),
                backup->contents.pool);
}

BfRc Backup::run()
{
    static constexpr int mostTries = 3;
    BfRc rc = storeAll();
    // Only a failed write is tried again. `tries` counts the calls already made, so the loop runs
    // for 1 and 2, and storeAll() is called 3 times at most.
    for (int tries = 1; rc == bfWriteFailed && tries < mostTries; tries++) {
        // The next try brings a history of its own; entries of the failed one must not stay.
        if (history) history->contents.begin();
        rc = storeAll();
    }
    if (rc) return rc;
    items = 1;
    if (backup->toc == NasToc::preferred) addContents();
    return bfOk;
}

// ---- The begin -----------------------------------------------------------------------------------------------------

// Finds the full image for a differential one. If a table of contents is wanted, the full image must have one, too.
static ImRc findBase(const NasBackup& backup, Base& base)
{
    TmTxn txn(HERE);
    // Looks under the low name of ordinary images, so a SnapMirror image, which is recorded under
    // another name, is not taken as a base.
    const ImObjectDesc image{
        backup.node,     backup.fs, ImObject::imageBase, std::string(nasImageHigh), std::string(nasImageLow),
        backup.copyGroup};
    ImRc rc = imGetImageBaseObjectId(txn, image, base.id, base.token);
    std::uint64_t contents;
    if (!rc && base.token.empty()) {
        outTextLogf(backup.out, SPI_NAS_NO_DATE, backup.nodeName, outDisplayName(backup.filespace));
        rc = imNoBase;
    }
    if (!rc && backup.toc != NasToc::no)
        rc = imGetObjAttr(txn, {backup.node, backup.fs, base.id}, ImObject::tableOfContents, contents);
    if (rc) base = {};
    // Having no usable base is no error: `base` then has id 0, and nasBegin() makes the backup a
    // full one. Other errors go back to the caller.
    return rc == imNoBase || rc == imNotFound ? imOk : rc;
}

// Warns before the images of a filespace, which all have one class, get another one by this backup.
static void warnOfClass(const NasBackup& backup)
{
    TmTxn txn(HERE);
    BackupObject last;
    for (const ImObject type : {ImObject::imageBase, ImObject::imageDelta})
        if (backupObjects.first(txn, last, backup.node, backup.fs, ImState::active, type, std::string(nasImageHigh),
                                std::string(lowNameOf(backup))) == tbOk &&
            last.managementClass != backup.managementClass)
            outTextLogf(backup.out, SPI_NAS_CLASS_CHANGES, backup.nodeName, outDisplayName(backup.filespace),
                        backup.className);
}

// SnapMirror is tested first, as its words are the same for full and differential backups. The
// words are static because a reference to them is handed out.
static const NasWords& wordsOf(const NasBackup& backup)
{
    static constexpr NasWords full{"NAS Backup", BF_BACKUP_NAS_FULL, BF_BACKUP_NAS_FULL_STARTED},
        differential{"NAS Backup", BF_BACKUP_NAS_DIFF, BF_BACKUP_NAS_DIFF_STARTED},
        mirror{"NAS SnapMirror Backup", BF_NASSMT_BACKUP, BF_NASSMT_BACKUP_STARTED};
    return backup.isSnapMirror ? mirror : backup.isFull ? full : differential;
}

BfRc nasBegin(NasBackup backup, NasProcessPointer& process)
{
    Base base;
    if (!backup.isFull)
        if (const ImRc rc = findBase(backup, base)) return nasResultOf(rc);
    // A differential backup without a base becomes full here. This must come before wordsOf()
    // picks the messages, and both before `backup` is moved away.
    backup.isFull = base.id == 0;
    warnOfClass(backup);
    const NasWords& words = wordsOf(backup);
    process = std::make_shared<Backup>(words, std::make_unique<const NasBackup>(std::move(backup)), std::move(base));
    return process->begin(process);
}
