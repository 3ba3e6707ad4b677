// Commands on recovery media, and the table DRMRECOVERYMEDIA.
#include "admin/admquery.h"
#include "admin/recovery/recoverycommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/drm.h"
#include "output/stream.h"

// Implements DEFINE, UPDATE, DELETE and QUERY RECOVERYMEDIA and offers the same table to SQL. Each
// handler parses its operands first, so malformed input is refused before any table is touched;
// the three that write then open admChange and take the exclusive lock inside it. QUERY takes a
// shared lock, collects the fitting rows with their machine names, and prints them as columns or
// as DEFINE commands. The parsers for TYPE and ACCESS are templates because DEFINE and UPDATE fill
// a field of the row, while QUERY fills an optional that stays empty when the operand is not
// given.
template <typename To> static AdmValue aMediaType(To& isBoot)
{
    return aWord<std::uint16_t>(isBoot, {{"BOOT", 2, 1}, {"OTHER", 2, 0}});
}

template <typename To> static AdmValue aMediaAccess(To& isOnsite)
{
    return aWord<std::uint16_t>(isOnsite, {{"ONSITE", 2, 1}, {"OFFSITE", 2, 0}});
}

// ---- DEFINE, UPDATE and DELETE -------------------------------------------------------------------------------------

static AdmRc readOperands(AdmCmdDesc& cmd, RecoveryMedia& media)
{
    // The texts are taken at any length here, so that drmCheckLimits below can refuse a long one
    // with the message for that field. An operand that is not given leaves its field as it was,
    // which updateMedia relies on.
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(media.name)},
                                     {{"DESCRIPTION", aText(media.description, SIZE_MAX)},
                                      {"VOLUMENAMES", aText(media.volumes, SIZE_MAX)},
                                      {"TYPE", aMediaType(media.isBoot), DRM_INV_PARAMETER_VALUE},
                                      {"LOCATION", aText(media.location, SIZE_MAX)},
                                      {"ACCESS", aMediaAccess(media.isOnsite), DRM_INV_PARAMETER_VALUE},
                                      {"PRODUCT", aText(media.product, SIZE_MAX)},
                                      {"PRODUCTINFORMATION", aText(media.productInformation, SIZE_MAX)}}))
        return rc;
    // The name is parsed with aPattern, as in QUERY, but here it must also pass as an object name
    // of at most drmLongestMedia (30) characters.
    if (!admIsObjectName(media.name, drmLongestMedia))
        return admRefuse(cmd, RC_SYNTAX, DRM_INV_RECOV_MEDIA_NAME, media.name);
    return drmCheckLimits(cmd, {{media.description, 255, DRM_DESCRIPTION_TOO_LONG},
                                {media.volumes, 255, DRM_VOLUMES_TOO_LONG},
                                {media.location, 255, DRM_LOCATION_TOO_LONG},
                                {media.product, 16, DRM_PRODUCT_NAME_TOO_LONG},
                                {media.productInformation, 255, DRM_PRODUCT_INFO_TOO_LONG}});
}

AdmRc drmLockMedia(const AdmCmdDesc& cmd, TmTxnDesc* txn, RecoveryMedia& media)
{
    // The caller sets media.name beforehand. Locking before the read keeps the row from changing
    // between this fetch and the caller's write in the same transaction.
    if (const AdmRc rc = drmLock(cmd, txn)) return rc;
    const TbRc rc = recoveryMedia.fetch(txn, media);
    // Only a missing row gets a message of its own. Every other result, success included, goes
    // through drmReply, and callers continue when they get zero back.
    return rc == tbNotFound ? admRefuse(cmd, RC_NOTFOUND, DRM_RECOV_MEDIA_NOT_DEFINED, media.name) : drmReply(cmd, rc);
}

static AdmRc defineMedia(AdmCmdDesc& cmd)
{
    RecoveryMedia media;
    if (const AdmRc rc = readOperands(cmd, media)) return rc;
    // Boot media must name their volumes. For DEFINE the operands alone decide this, so it is
    // checked before a change is opened.
    if (media.isBoot && media.volumes.empty()) return admRefuse(cmd, RC_SYNTAX, DRM_MISSING_RM_VOLUMES, media.name);
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = drmLock(cmd, change)) return rc;
        // The id is picked under the exclusive lock taken above, so two DEFINE commands cannot be
        // handed the same one. If this fails, the insert is skipped and rc carries the error to
        // drmReply.
        TbRc rc = drmNextMediaId(change, media.id);
        if (!rc) rc = recoveryMedia.insert(change, media);
        // A duplicate name is found by the insert itself; there is no lookup beforehand.
        if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, DRM_RECOV_MEDIA_ALREADY_DEFINED, media.name);
        change.tell(DRM_RECOV_MEDIA_DEFINED, media.name);
        return drmReply(cmd, rc);
    });
}

// Reads the operands twice: first to check them, then to apply them to the stored media.
static AdmRc updateMedia(AdmCmdDesc& cmd)
{
    RecoveryMedia media;
    if (const AdmRc rc = readOperands(cmd, media)) return rc;
    // If the last token is not a keyword operand, the command holds just the name and there is
    // nothing to update.
    if (!cmd.tokens.back().isKeyword) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return admChange(cmd, [&](AdmChange& change) {
        // The fetch overwrites what the first reading put into media, so from here on media holds
        // the stored row, including its id.
        if (const AdmRc rc = drmLockMedia(cmd, change, media)) return rc;
        // This must be noted before the second reading, which may replace the volumes.
        const bool hadVolumes = !media.volumes.empty();
        if (const AdmRc rc = readOperands(cmd, media)) return rc;
        // The rule for boot media applies to the merged row, not to the operands alone. Stored
        // BOOT media with volumes, updated with an empty VOLUMENAMES, get the message about
        // deletion; stored OTHER media without volumes, updated with TYPE=BOOT, get the one about
        // missing volumes.
        if (media.isBoot && media.volumes.empty())
            return admRefuse(cmd, RC_SYNTAX, hadVolumes ? DRM_INV_RM_VOLUME_DELETION : DRM_MISSING_RM_VOLUMES,
                             media.name);
        change.tell(DRM_RECOV_MEDIA_UPDATED, media.name);
        return drmReply(cmd, recoveryMedia.replace(change, media));
    });
}

static AdmRc deleteMedia(AdmCmdDesc& cmd)
{
    RecoveryMedia media;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(media.name)})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = drmLockMedia(cmd, change, media)) return rc;
        // The links to machines refer to the media by id, which drmLockMedia has just read. They
        // go first, and if that fails the media row is not removed.
        TbRc rc = machineMedia.removeIf(change, [&](const MachineMedia& row) { return row.media == media.id; });
        if (!rc) rc = recoveryMedia.remove(change, media);
        change.tell(DRM_RECOV_MEDIA_DELETED, media.name);
        return drmReply(cmd, rc);
    });
}

// ---- QUERY ---------------------------------------------------------------------------------------------------------

namespace
{
// The stored row plus the names of its machines, which readMedia fills in after the scan.
struct MediaView : RecoveryMedia {
    std::vector<std::string> machines{};
};
using View = const MediaView&;
// An empty optional places no restriction, and the name "*" is the default pattern.
struct MediaFilter {
    std::string name = "*";
    std::optional<std::string> location{};
    std::optional<std::uint16_t> isBoot{}, isOnsite{};
};
} // namespace

// The type appears twice: as a word for the detailed form and as a number for the GUI, each under
// its own heading.
static constexpr AdmColumn<MediaView> columns[] = {
    {{HD_RECOV_MEDIA_NAME, 20, alignLeft, 1114}, inAll, [](View v) -> Cell { return v.name; }},
    {{HD_RECOV_MEDIA_TYPE, 12, alignLeft, 1122},
     inDetailed,
     [](View v) -> Cell { return v.isBoot ? RESP_DRM_BOOT : RESP_DRM_OTHER; }},
    {{HD_RECOV_MEDIA_TYPE_GUI, 12, alignLeft, 1123}, inGui, [](View v) -> Cell { return int{v.isBoot}; }},
    {{HD_RECOV_MEDIA_VOLUMES, 16, alignLeft, 1116}, inAll, [](View v) { return admTextOrNone(v.volumes); }},
    {{HD_RECOV_MEDIA_LOCATION, 16, alignLeft, 1119}, inAll, [](View v) { return admTextOrNone(v.location); }},
    {{HD_RECOV_MEDIA_DESCRIPTION, 30, alignLeft, 1115}, inLong, [](View v) { return admTextOrNone(v.description); }},
    {{HD_RECOV_MEDIA_PRODUCT, 30, alignLeft, 1120}, inLong, [](View v) { return admTextOrNone(v.product); }},
    {{HD_RECOV_MEDIA_PRODUCT_INFO, 30, alignLeft, 1121},
     inLong,
     [](View v) { return admTextOrNone(v.productInformation); }},
    {{HD_MACH_NAME, 20, alignLeft, 1125}, inAll, [](View v) { return admNameList(v.machines); }},
};

// Builds a DEFINE command that would create the media again. The machines in the view are not part
// of it.
static std::string macroOf(View media)
{
    std::string text = "DEFINE RECOVERYMEDIA " + media.name;
    const std::pair<const char*, const std::string&> all[] = {{"LOCATION", media.location},
                                                              {"DESCRIPTION", media.description},
                                                              {"PRODUCT", media.product},
                                                              {"PRODUCTINFORMATION", media.productInformation},
                                                              {"VOLUMENAMES", media.volumes}};
    // Empty attributes are left out. Each one written starts with a backslash and a line break, so
    // the command continues on the next line.
    for (const auto& [keyword, value] : all)
        if (!value.empty()) text += std::string(" \\\n     ") + keyword + "=" + pkQuote(value, '\'');
    // Only OFFSITE is spelled out; for onsite media the ACCESS operand is omitted.
    text += media.isOnsite ? "" : " \\\n     ACCESS=OFFSITE";
    // TYPE is always written and comes last, so nothing is continued after it, and an empty line
    // separates the commands.
    return text + " \\\n     TYPE=" + (media.isBoot ? "BOOT" : "OTHER") + "\n\n";
}

static AdmRc readMedia(const AdmCmdDesc& cmd, const MediaFilter& filter, std::vector<MediaView>& views)
{
    const AdmNames names = admNames(filter.name);
    // All given conditions must hold. Locations are compared in upper case, so "Vault 1" finds
    // "VAULT 1", but the whole text has to match.
    const auto fits = [&](const RecoveryMedia& media) {
        return names.fits(media.name) && (!filter.location || strUpper(media.location) == strUpper(*filter.location)) &&
               (!filter.isBoot || *filter.isBoot == media.isBoot) &&
               (!filter.isOnsite || *filter.isOnsite == media.isOnsite);
    };
    TmTxn txn(HERE);
    if (const AdmRc rc = drmLock(cmd, txn, LockMode::shared)) return rc;
    TbRc rc;
    // The scan reports its outcome through rc, which is looked at only after the loop.
    for (const RecoveryMedia& row : recoveryMedia.scan(txn, rc))
        if (fits(row)) views.push_back({row});
    // The first error sticks: once rc is set, the remaining views are passed over and the error is
    // reported below instead of a partial list.
    for (MediaView& view : views)
        if (!rc) rc = drmMachinesOf(txn, view.id, view.machines);
    if (rc) return drmReply(cmd, rc);
    return views.empty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc queryMedia(AdmCmdDesc& cmd)
{
    MediaFilter filter;
    std::vector<MediaView> views;
    std::optional<AdmFormat> format = AdmFormat::standard; // null: a macro
    const auto aForm = aWord<std::optional<AdmFormat>>(format, {{"STANDARD", 1, AdmFormat::standard},
                                                                {"DETAILED", 1, AdmFormat::detailed},
                                                                {"GUI", 1, AdmFormat::gui},
                                                                {"MACRO", 1, std::nullopt}});
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(filter.name)},
                                     {{"TYPE", aMediaType(filter.isBoot), DRM_INV_PARAMETER_VALUE},
                                      {"LOCATION", aText(filter.location, 255)},
                                      {"ACCESS", aMediaAccess(filter.isOnsite), DRM_INV_PARAMETER_VALUE},
                                      {"FORMAT", aForm, DRM_INV_PARAMETER_VALUE}}))
        return rc;
    if (const AdmRc rc = readMedia(cmd, filter, views)) return rc;
    // MACRO is represented by an empty format, since it bypasses the columns altogether.
    if (!format) {
        for (View view : views) outWriteText(cmd.out, macroOf(view));
        return RC_OK;
    }
    return admShowAll(cmd, columns, *format, views);
}

static const AdmCommands commands{{"DEFINE RECOVERYMEDIA", defineMedia},
                                  {"UPDATE RECOVERYMEDIA", updateMedia},
                                  {"DELETE RECOVERYMEDIA", deleteMedia},
                                  {"QUERY RECOVERYMEDIA", queryMedia}};

int sqlDeclareRecoveryMedia(SqlDb& db)
{
    // Static, so the description is built on the first call and outlives it. TYPE is shown as a
    // word here too.
    static const SqlRecords<RecoveryMedia> media{
        "DRMRECOVERYMEDIA",
        recoveryMedia,
        {{"RECMEDIA_NAME", &RecoveryMedia::name},
         {"TYPE", [](const RecoveryMedia& row) { return row.isBoot ? "BOOT" : "OTHER"; }},
         {"LOCATION", &RecoveryMedia::location},
         {"DESCRIPTION", &RecoveryMedia::description},
         {"PRODUCT", &RecoveryMedia::product},
         {"PRODUCT_INFO", &RecoveryMedia::productInformation},
         {"VOLUMES", &RecoveryMedia::volumes}}};
    return media.declare(db);
}
