// QUERY LIBCONFIG: the elements of a library, as reported by its changer.
#include "admin/admquery.h"
#include "admin/devices/librarycommands.h"
#include "command/names.h"
#include "device/mms/mmslibrarywork.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "messages/nas.h"

static constexpr AdmColumn<MmsElement> columns[] = {
    {{HD_USECODE, 8}, inAll, [](const MmsElement& e) -> Cell { return e.use; }},
    {{HD_BARCODEFLAG, 8}, inAll, [](const MmsElement& e) { return admYesNo(!e.barcode.empty()); }},
    {{HD_BARLABEL, 12}, inAll, [](const MmsElement& e) { return admTextOrNone(e.barcode); }},
    {{HD_ELEMENT, 7, alignRight}, inAll, [](const MmsElement& e) -> Cell { return e.address; }},
    {{HD_OPERPLACED, 9}, inAll, [](const MmsElement& e) { return admYesNo(e.wasPutByOperator); }},
    {{HD_ACCESSIBLE, 10}, inAll, [](const MmsElement& e) { return admYesNo(e.isAccessible); }},
    {{HD_MEDIATYPE, 12},
     inAll,
     [](const MmsElement& e) { return e.mediaType ? Cell(mmsGetMediaTypeName(*e.mediaType)) : Cell(); }},
    {{HD_SERIAL, 16}, inAll, [](const MmsElement& e) { return admTextOrNone(e.serial); }}};

static MmsRc list(const std::string& library, std::vector<MmsElement>& elements)
{
    const LibraryPointer found = mmsFindLibDesc(library);
    if (!found) return mmsNoLibrary;
    const auto listElements = mmsTypeOf(found->type).listElements;
    return listElements ? listElements(library, elements) : mmsNotForType;
}

static AdmRc queryLibraryConfig(AdmCmdDesc& cmd)
{
    using Kind = MmsElementKind;
    std::string library;
    std::optional<Kind> kind;
    const auto aKind = aWord<Kind>(
        kind, {{"EE", 2, Kind::port}, {"SLOT", 4, Kind::slot}, {"DRIVE", 5, Kind::drive}, {"CHGR", 4, Kind::robot}});
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(library)}, {{"TYPE", aKind, DRM_INV_PARAMETER_VALUE}}))
        return rc;
    if (!kind) return admTell(cmd, RC_SYNTAX, ADM_MISSING_VALUE, "TYPE");
    std::vector<MmsElement> elements;
    if (const MmsRc rc = list(library, elements)) return pvrCmdReportRc(cmd, rc, {.library = library});
    AdmTable<MmsElement> table(cmd, columns, AdmFormat::standard);
    for (const MmsElement& one : elements)
        if (one.kind == *kind && !table.put(one)) break;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"QUERY LIBCONFIG", queryLibraryConfig}};
