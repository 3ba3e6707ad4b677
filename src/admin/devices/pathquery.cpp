// QUERY PATH, SHOW PATH, and the table PATHS.
#include <tuple>

#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "command/change.h"
#include "command/names.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "messages/output.h"
#include "nas/nacatalogue.h"
#include "output/stream.h"

namespace
{
struct PathView {
    PathPointer path;
    PathFrom from = path->from();
    PathTo to = path->to();
    bool isToDrive = !to.drive.empty();
    const std::string& destination() const { return isToDrive ? to.drive : to.library; }
    const char* sourceType() const { return from.type == PathSource::server ? "SERVER" : "DATAMOVER"; }
    const char* destinationType() const { return isToDrive ? "DRIVE" : "LIBRARY"; }
    std::string drivesLibrary() const { return isToDrive ? to.library : ""; }

    bool operator<(const PathView& other) const { return key() < other.key(); }
    std::tuple<const std::string&, PathSource, const std::string&, bool> key() const
    {
        return {from.name, from.type, destination(), !isToDrive};
    }
};
using View = const PathView&;
} // namespace

static std::vector<PathView> listPaths()
{
    std::vector<PathView> views;
    for (const PathPointer& path : pathDirectory.all()) views.push_back({path});
    std::sort(views.begin(), views.end());
    return views;
}

// ---- QUERY PATH ----------------------------------------------------------------------------------------------------

static constexpr AdmColumn<PathView> columns[] = {
    {{HD_SOURCE_NAME, 11, alignLeft, 1249}, inAll, [](View v) -> Cell { return v.from.name; }},
    {{HD_SOURCE_TYPE, 11, alignLeft, 1250}, inAll, [](View v) -> Cell { return v.sourceType(); }},
    {{HD_DESTINATION_NAME, 11, alignLeft, 1251}, inAll, [](View v) -> Cell { return v.destination(); }},
    {{HD_DESTINATION_TYPE, 11, alignLeft, 1252}, inAll, [](View v) -> Cell { return v.destinationType(); }},
    {{HD_LIBRARY_NAME, 11, alignLeft, 642}, inLong, [](View v) { return admTextOrNone(v.drivesLibrary()); }},
    {{HD_NODE_NAME, 11, alignLeft, 700}, inLong, [](View) { return Cell(); }},
    {{HD_DEVICE_NAME, 11, alignLeft, 1254}, inLong, [](View v) { return admTextOrNone(v.path->device); }},
    {{HD_EXTERNAL_MANAGER, 11, alignLeft, 1001}, inLong, [](View v) { return admTextOrNone(v.path->externalManager); }},
    {{HD_LUN_NAME, 11, alignLeft, 1256}, inLong, [](View v) { return admTextOrNone(v.path->lun); }},
    {{HD_INITIATOR_ID, 11, alignLeft, 1257}, inLong, [](View v) -> Cell { return v.path->initiator; }},
    {{HD_DIR_NAME, 11, alignLeft, 1256}, inLong, [](View v) { return admNameList(v.path->directories); }},
    {{HD_ONLINE, 6, alignLeft, 1253}, inAll, [](View v) { return admYesNo(v.path->isOnline); }},
    {{HD_LAST_UPDATOR, 12, alignLeft, 422}, inLong, [](View v) -> Cell { return v.path->changedBy; }},
    {{HD_LAST_UPDDATE, 10, alignCentre, 423}, inLong, [](View v) -> Cell { return v.path->changed; }},
};

namespace
{
struct PathFilter {
    std::string source = "*", destination = "*", library{};
    std::optional<PathSource> sourceType{};
    std::optional<PathDestination> destinationType{};
};
} // namespace

static AdmRc readFilter(AdmCmdDesc& cmd, PathFilter& to, AdmFormat& format)
{
    using AnySource = std::optional<PathSource>;
    using AnyDestination = std::optional<PathDestination>;
    const AdmRc rc =
        admOperands(cmd, 0, {aPattern(to.source), aPattern(to.destination)},
                    {{"SRCTYPE", aWord<AnySource>(to.sourceType, {{"SERVER", 4, PathSource::server},
                                                                  {"DATAMOVER", 5, PathSource::dataMover},
                                                                  {"ANY", 3, {}}})},
                     {"DESTTYPE", aWord<AnyDestination>(to.destinationType, {{"DRIVE", 2, PathDestination::drive},
                                                                             {"LIBRARY", 4, PathDestination::library},
                                                                             {"ANY", 3, {}}})},
                     {"LIBRARY", aPattern(to.library)},
                     {"FORMAT", aFormat(format)}});
    if (rc) return rc;
    const bool isForDrives = to.destinationType == PathDestination::drive;
    if (const AdmRc missing = admNeed(cmd, {{!isForDrives || !to.library.empty(), "LIBRARY"}})) return missing;
    return isForDrives || to.library.empty() ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "LIBRARY");
}

static AdmRc queryPath(AdmCmdDesc& cmd)
{
    PathFilter filter;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = readFilter(cmd, filter, format)) return rc;
    const AdmNames sources = admNames(filter.source), destinations = admNames(filter.destination);
    const AdmNames libraries = admNames(filter.library.empty() ? "*" : filter.library);
    AdmTable<PathView> table(cmd, columns, format);
    for (View view : listPaths()) {
        const bool fits = sources.fits(view.from.name) && destinations.fits(view.destination()) &&
                          (!filter.sourceType || filter.sourceType == view.from.type) &&
                          (!filter.destinationType || filter.destinationType == view.path->destinationType) &&
                          libraries.fits(view.to.library);
        if (fits && !table.put(view)) return RC_OK;
    }
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- SHOW PATH -----------------------------------------------------------------------------------------------------

static void showPath(OutStreamDesc* out, const NaPath& path)
{
    outPrintf(out, "~Source=%s,  Source type=%d, Destination=%s, Destination type=%d, Handle=%08X, ",
              path.source.c_str(), static_cast<int>(path.sourceType), path.destination.c_str(),
              static_cast<int>(path.destinationType), path.id);
    outPrintf(out, "Library=%s, device=%s, external manager=%s, LUN=%s, initiator Id=%u, ", path.library.c_str(),
              path.device.c_str(), path.externalManager.c_str(), path.lun.c_str(), path.initiator);
    outPrintf(out, "directory=%s, online=%s, inUse=%s~", path.directory.c_str(), path.isOnline ? "YES" : "NO",
              naIsPathInUse(path) ? "YES" : "NO");
}

static AdmRc showPaths(AdmCmdDesc& cmd)
{
    std::string source, destination;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(source), aPattern(destination)})) return rc;
    bool isEmpty = true;
    for (View view : listPaths()) {
        if (!source.empty() && source != view.from.name && source != view.path->source) continue;
        if (!destination.empty() && destination != view.destination() && destination != view.path->destination)
            continue;
        isEmpty = false;
        showPath(cmd.out, *view.path);
    }
    if (isEmpty) outPrintf(cmd.out, "~No paths have been defined.~~");
    return RC_OK;
}

static const AdmCommands commands{{"QUERY PATH", queryPath}, {"SHOW PATH", showPaths}};

// ---- PATHS ---------------------------------------------------------------------------------------------------------

int sqlDeclarePaths(SqlDb& db)
{
    static constexpr std::size_t room = 128;
    static const SqlRecords<PathView> paths{
        "PATHS",
        listPaths,
        {{"SOURCE_NAME", [](View v) { return v.from.name; }},
         {"SOURCE_TYPE", &PathView::sourceType},
         {"DESTINATION_NAME", &PathView::destination},
         {"DESTINATION_TYPE", &PathView::destinationType},
         {"LIBRARY_NAME", &PathView::drivesLibrary},
         {"NODE_NAME", sqlNothingYet},
         {"DEVICE", [](View v) { return v.path->device; }},
         {"EXTERNAL_MANAGER", [](View v) { return v.path->externalManager; }},
         {"LUN", [](View v) { return v.path->lun; }},
         {"INITIATOR_ID", [](View v) { return v.path->initiator; }},
         {"DIRECTORY", [](View v) { return sqlNameList(v.path->directories, room); }},
         {"ONLINE", [](View v) { return v.path->isOnline ? "YES" : "NO"; }},
         {"LAST_UPDATE_BY", [](View v) { return v.path->changedBy; }},
         {"LAST_UPDATE", [](View v) { return v.path->changed; }}}};
    return paths.declare(db);
}
