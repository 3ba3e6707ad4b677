// QUERY NASBACKUP: lists the images of a file server's filespaces.
#include <algorithm>

#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/images/filers.h"
#include "bitfile/bfquery.h"
#include "command/names.h"
#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"
#include "kernel/pattern.h"
#include "messages/admin.h"
#include "messages/drm.h"
#include "messages/output.h"
#include "messages/schedule.h"
#include "output/displayname.h"
#include "output/format.h"
#include "policy/pmset.h"
#include "storage/ss.h"

namespace
{
struct Operands {
    std::string node{}, filespaces{};
    Date begin{}, end{};
    bool isSnapMirror = false;
};
struct Image {
    std::string node{}, filespace{}, className{}, pool{};
    Date inserted{};
    std::uint64_t id = 0, size = 0;
    Message<> kind = RESP_FULL_IMAGE;
    bool hasContents = false;
};
} // namespace

// The division is done in floating point to keep fractions: 1,572,864 bytes become 1.5.
static Cell megabytes(std::uint64_t bytes) { return Cell(static_cast<double>(bytes) / (1 << 20), 1); }

using I = const Image&;
// queryImages() chooses the detailed format for mirrors, so a column marked with this constant is
// left out for them.
static constexpr unsigned ofImages = inStandard; // the format of images; that of mirrors is the detailed one
static constexpr AdmColumn<Image> columns[] = {
    {{HD_NODE_NAME, 12, alignLeft, 700}, inAll, [](I i) -> Cell { return i.node; }},
    {{HD_FILESPACE_NAME, 11, alignLeft, 200}, inAll, [](I i) -> Cell { return i.filespace; }},
    {{HD_OBJECT_TYPE, 11, alignLeft, 212}, inAll, [](I i) -> Cell { return i.kind; }},
    {{HD_OBJECT_SIZE_MB, 9, alignRight, 213}, inAll, [](I i) { return megabytes(i.size); }},
    {{HD_OBJECT_CREATION_DATE, 10, alignCentre, 214}, inAll, [](I i) -> Cell { return i.inserted; }},
    {{HD_OBJECT_HAS_TOC, 9, alignLeft, 215}, ofImages, [](I i) { return admYesNo(i.hasContents); }},
    {{HD_MGMTCLASS_NAME, 10, alignLeft, 514}, inAll, [](I i) -> Cell { return i.className; }},
    {{HD_IMAGE_STGPOOL_NAME, 10, alignLeft, 400}, inAll, [](I i) { return admTextOrNone(i.pool); }},
};

static AdmRc readOperands(AdmCmdDesc& cmd, Operands& operands)
{
    // The defaults are set before the operands are read, so they hold for whatever the command
    // leaves out. On 15 May the range runs from the start of 8 May to the end of 15 May, which
    // touches eight calendar days.
    operands.end = endOfDay(localDate());
    operands.begin = beginOfDay(addDays(operands.end, -7));
    // Date and time of each limit are read into the same field, so giving only one of them leaves
    // the other at its default.
    if (const AdmRc rc = admOperands(cmd, 2, {aName(operands.node), aText(operands.filespaces, imLongestFsName)},
                                     {{"BEGINDATE", aDate(operands.begin), CS_INV_BEGINDATE},
                                      {"BEGINTIME", aTime(operands.begin), CS_INV_BEGINTIME},
                                      {"ENDDATE", aDate(operands.end), CS_INV_ENDDATE},
                                      {"ENDTIME", aTime(operands.end), CS_INV_ENDTIME},
                                      {"TYPE", aMirrorType(operands.isSnapMirror)}}))
        return rc;
    // An empty range is refused too: begin and end must not be equal.
    if (operands.begin < operands.end) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, CS_INV_TIMERANGE, dateTimeStr(operands.begin), dateTimeStr(operands.end));
}

// Fills in what the backup row itself doesn't hold. The caller sets the names, date, id and kind.
static ImRc describe(TmTxnDesc* txn, const BackupObject& row, Image& image)
{
    StoredObject stored;
    std::uint64_t contents;
    // Only the return code matters here: finding the attribute means that the image has a table of
    // contents. Not finding it is a normal result, while other errors end the query.
    const ImRc missing = imGetObjAttr(txn, {row.node, row.fs, row.id}, ImObject::tableOfContents, contents);
    if (missing && missing != imNotFound) return missing;
    if (const ImRc rc = imGetObject(txn, row.id, stored)) return rc;
    image.hasContents = !missing;
    image.size = stored.size;
    image.className = pmGetMcName(txn, row.managementClass);
    std::int32_t pool = 0;
    bool isDamaged = false;
    // A pool that can't be determined isn't an error. The name stays empty and the column shows
    // its substitute for missing text.
    if (bfGetPrimaryPool(txn, row.id, pool, isDamaged) == bfOk) image.pool = ssPoolName(txn, pool);
    return imOk;
}

// Appends the images of one filespace that were inserted within the range, oldest first. The
// caller passes an empty vector, because the sort covers all of it.
static ImRc findImages(TmTxnDesc* txn, const Operands& operands, const Filespace& fs, std::vector<Image>& images)
{
    ImBackupsWanted wanted{.node = fs.node, .fs = fs.id};
    // Mirrors are looked up as base images only and are told apart from ordinary images by the
    // low-level name. Type and name must therefore be switched together, here and in findImage()
    // of RESTORE NODE.
    wanted.types = operands.isSnapMirror ? static_cast<ImBackupTypes>(ImObject::imageBase) : ImBackupTypes::images;
    wanted.high = encodePattern(nasImageHigh);
    wanted.low = encodePattern(operands.isSnapMirror ? nasMirrorLow : nasImageLow);
    wanted.insertedFrom = operands.begin;
    wanted.insertedTo = operands.end;
    ImBackupQuery query(txn, {fs.node}, std::move(wanted));
    ImRc rc;
    // The loop ends on any nonzero code. The normal end is imEnd, which is turned into imOk below;
    // anything else reaches the caller as an error.
    while (!(rc = query.next())) {
        const BackupObject& row = query.row();
        Image image{operands.node, outDisplayName(fs.name)};
        image.inserted = row.inserted;
        image.id = row.id;
        // The mirror test comes first, since a mirror's row has the type of a base image and would
        // otherwise be shown as a full image.
        image.kind = operands.isSnapMirror              ? RESP_SMTAPE_IMAGE
                     : row.type == ImObject::imageDelta ? RESP_DIFF_IMAGE
                                                        : RESP_FULL_IMAGE;
        if ((rc = describe(txn, row, image))) return rc;
        images.push_back(std::move(image));
    }
    // The id decides between images with the same insertion date, so the order is the same on each
    // run.
    std::sort(images.begin(), images.end(),
              [](const Image& a, const Image& b) { return std::pair(a.inserted, a.id) < std::pair(b.inserted, b.id); });
    return rc == imEnd ? imOk : rc;
}

static AdmRc queryImages(AdmCmdDesc& cmd)
{
    Operands operands;
    if (const AdmRc rc = readOperands(cmd, operands)) return rc;
    const auto node = nodeDirectory.find(operands.node);
    if (!node) return admRefuse(cmd, RC_SYNTAX, ADM_NODE_NOT_DEFINED, operands.node);
    if (node->type != NodeType::nas) return admRefuse(cmd, RC_SYNTAX, ADM_NODE_BAD_TYPE, operands.node);
    TmTxn txn(HERE);
    AdmTable<Image> table(cmd, columns, operands.isSnapMirror ? AdmFormat::detailed : AdmFormat::standard);
    // The filespaces are collected first, so that the image queries start only after the walk over
    // the filespaces has ended.
    std::vector<Filespace> filespaces;
    ImRc rc = imForEachFs(txn, node->id, encodePattern(operands.filespaces), [&filespaces](const Filespace& fs) {
        filespaces.push_back(fs);
        return true;
    });
    for (const Filespace& fs : filespaces) {
        std::vector<Image> images;
        // After an error the remaining filespaces are skipped, because rc stays set. Images found
        // before the error are still listed, and the error is reported after them.
        if (!rc) rc = findImages(txn, operands, fs, images);
        // When the table takes no more rows, the command ends at once and counts as successful.
        for (const Image& image : images)
            if (!table.put(image)) return RC_OK;
    }
    if (rc) return admReplyIm(cmd, rc);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"QUERY NASBACKUP", queryImages}};
