// The definitions that come with the server: what its administrators see in a browser until somebody defines more. Each
// operation is the command that it gives, word by word; where a SELECT finds choices or the present value, it stands
// beside the keyword.
#include "command/admtxn.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "messages/inventory.h"
#include "messages/nas.h"
#include "messages/output.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "web/id.h"
#include "web/smhttp.h"

namespace
{
using Parms = std::vector<IdOpParm>;
struct Operation {
    const char* name;
    Message<> title;
    IdOpKind kind;
    std::uint8_t rights;
    Parms parms;
};
struct Setting { // of objects: the forms for a new one and for changes have it, the latter with what is set
    const char* keyword;
    const char* choices = "";
    const char* column = keyword; // of the class's table
    const char* usual = "";       // of new ones
    const char* none = "";        // stands in the form when nothing is set
};
struct Class {
    IdClass row;
    std::vector<Operation> operations{};
    std::vector<Setting> settings{};
    std::vector<const char*> contents{};
};
struct Group {
    const char* name;
    Message<> title;
    std::vector<std::pair<const char*, IdMember>> members;
};
} // namespace

static constexpr std::uint8_t policyRight = idPolicy, storageRight = idStorage, operatorRight = idOperator;

// ---- Words of commands ---------------------------------------------------------------------------------------------

static IdOpParm word(const std::string& text)
{
    return {.name = text, .input = IdInput::literal, .format = IdFormat::positional};
}

static IdOpParm given(const std::string& value) // part of what the page is about
{
    return {.name = "GIVEN", .input = IdInput::literal, .value = value, .format = IdFormat::positional};
}

// The words with which a command begins, and its other parts.
static Parms command(std::string_view begin, Parms more = {})
{
    Parms parms;
    for (std::string_view one = strNextWord(begin); !one.empty(); one = strNextWord(begin)) {
        const std::string text(one);
        parms.push_back(text.starts_with('$') ? given(text) : word(text));
    }
    parms.insert(parms.end(), more.begin(), more.end());
    return parms;
}

static IdOpParm fixed(const char* keyword, const char* value)
{
    return {.name = keyword, .input = IdInput::literal, .value = value, .format = IdFormat::keyword};
}

static IdOpParm newWord(Message<> title, std::uint32_t length, const char* usual = "")
{
    return {.name = "WORD",
            .input = IdInput::text,
            .length = length,
            .usual = usual,
            .format = IdFormat::positional,
            .title = title.number};
}

static IdOpParm oneOf(Message<> title, const char* choices, const char* usual = "")
{
    return {.name = "WORD",
            .input = IdInput::list,
            .value = choices,
            .usual = usual,
            .format = IdFormat::positional,
            .title = title.number};
}

static IdOpParm password(Message<> title)
{
    return {.name = "PASSWORD",
            .input = IdInput::password,
            .length = 64,
            .format = IdFormat::positional,
            .title = title.number};
}

static IdOpParm text(const char* keyword, Message<> title, std::uint32_t length, const char* usual = "")
{
    return {.name = keyword, .input = IdInput::text, .length = length, .usual = usual, .title = title.number};
}

static IdOpParm choice(const char* keyword, Message<> title, const char* choices, const char* usual = "")
{
    return {.name = keyword, .input = IdInput::list, .value = choices, .usual = usual, .title = title.number};
}

static IdOpParm many(const char* keyword, Message<> title, const char* choices)
{
    return {.name = keyword, .input = IdInput::multiList, .value = choices, .title = title.number};
}

static constexpr const char *yesNo = "(YES,NO)", *periods = "(HOURS,DAYS,WEEKS,MONTHS,YEARS,ONETIME)",
                            *allDomains = "SELECT DOMAIN_NAME FROM DOMAINS",
                            *allPools = "SELECT STGPOOL_NAME FROM STGPOOLS", *allNodes = "SELECT NODE_NAME FROM NODES",
                            *allLibraries = "SELECT LIBRARY_NAME FROM LIBRARIES";

// ---- Clients -------------------------------------------------------------------------------------------------------

static Class nodeClass()
{
    using enum IdOpKind;
    return {{.name = "NODE",
             .isComplex = true,
             .title = ID_NODES.number,
             .table = "NODES",
             .keys = "NODE_NAME",
             .descriptions = "PLATFORM_NAME,DOMAIN_NAME,LOCKED,LAST_ACCESS,LAST_BACKUP",
             .link = "URL"},
            {{"REGISTER", ID_OP_NEW_NODE, constructor, policyRight,
              command("REGISTER NODE", {newWord(HD_NODE_NAME, 64), password(HT_PASSWORD)})},
             {"UPDATE", ID_OP_CHANGE, forObject, policyRight, command("UPDATE NODE $OBJECTNAME")},
             {"PASSWORD", ID_OP_PASSWORD, forObject, policyRight | idOwner,
              command("UPDATE NODE $OBJECTNAME", {password(HT_NEW_PW)})},
             {"LOCK", ID_OP_LOCK, forObject, policyRight, command("LOCK NODE $OBJECTNAME")},
             {"UNLOCK", ID_OP_UNLOCK, forObject, policyRight, command("UNLOCK NODE $OBJECTNAME")},
             {"RENAME", ID_OP_RENAME, forObject, policyRight,
              command("RENAME NODE $OBJECTNAME", {newWord(HD_NODE_NAME, 64)})},
             {"REMOVE", ID_OP_REMOVE, forObject, policyRight, command("REMOVE NODE $OBJECTNAME")}},
            {{"DOMAIN", allDomains, "DOMAIN_NAME"},
             {"CONTACT"},
             {"EMAILADDRESS", "", "EMAIL_ADDRESS"},
             {"COMPRESSION", "(CLIENT,YES,NO)"},
             {"ARCHDELETE", yesNo},
             {"BACKDELETE", yesNo},
             {"PASSEXP"},
             {"MAXNUMMP", "", "MAX_MP_ALLOWED"},
             {"CLOPTSET", "SELECT OPTIONSET_NAME FROM CLOPTSETS", "OPTION_SET"},
             {"URL"}},
            {"FILESPACE", "OCCUPANCY"}};
}

// Clients choose the names of filespaces, also such as "/data*", which would be a pattern in a command.
static Class filespaceClass()
{
    using enum IdOpKind;
    static constexpr const char* number =
        "SELECT FILESPACE_ID FROM FILESPACES WHERE NODE_NAME='$PARENT1' AND FILESPACE_NAME='$OBJECTNAME'";
    return {{.name = "FILESPACE",
             .title = ID_FILESPACES.number,
             .table = "FILESPACES",
             .keys = "FILESPACE_NAME",
             .parentClasses = "NODE",
             .parentColumns = "NODE_NAME",
             .descriptions = "FILESPACE_TYPE,CAPACITY,PCT_UTIL,BACKUP_END"},
            {{"DELETE", ID_OP_DELETE, forObject, policyRight,
              command("DELETE FILESPACE $PARENT1", {given(number), fixed("NAMETYPE", "FSID")})}}};
}

static Class backupSetClass()
{
    using enum IdOpKind;
    return {
        {.name = "BACKUPSET",
         .title = ID_BACKUP_SETS.number,
         .table = "BACKUPSETS",
         .keys = "BACKUPSET_NAME",
         .parentClasses = "NODE",
         .parentColumns = "NODE_NAME",
         .descriptions = "DATE_TIME,RETENTION,DEVCLASS,DESCRIPTION"},
        {{"GENERATE", ID_OP_NEW, constructor, policyRight,
          command("GENERATE BACKUPSET", {oneOf(HD_NODE_NAME, allNodes, "$PARENT1"), newWord(HD_BACKUPSET_NAME, 30)})},
         {"RETENTION", ID_OP_RETENTION, forObject, policyRight,
          command("UPDATE BACKUPSET $PARENT1 $OBJECTNAME", {text("RETENTION", HD_RETENTION, 7)})},
         {"DELETE", ID_OP_DELETE, forObject, policyRight, command("DELETE BACKUPSET $PARENT1 $OBJECTNAME")}},
        {{"DEVCLASS", "SELECT DEVCLASS_NAME FROM DEVCLASSES WHERE DEVTYPE IS NOT NULL"},
         {"RETENTION"},
         {"DESCRIPTION"}}};
}

static Class occupancyClass()
{
    return {{.name = "OCCUPANCY",
             .title = ID_OCCUPANCY.number,
             .table = "OCCUPANCY",
             .keys = "FILESPACE_NAME,STGPOOL_NAME,TYPE",
             .parentClasses = "NODE",
             .parentColumns = "NODE_NAME",
             .descriptions = "NUM_FILES,PHYSICAL_MB,LOGICAL_MB"}};
}

static Class adminClass()
{
    using enum IdOpKind;
    static constexpr const char* classes = "(SYSTEM,POLICY,STORAGE,OPERATOR,ANALYST,NODE)";
    static constexpr auto scope = [](const char* verb) -> Parms {
        return {word(verb),
                word("AUTHORITY"),
                given("$OBJECTNAME"),
                many("CLASSES", ID_AUTHORITY_CLASSES, classes),
                many("DOMAINS", ID_DOMAINS, allDomains),
                many("STGPOOLS", ID_POOLS, allPools),
                many("NODE", ID_NODES, allNodes)};
    };
    return {{.name = "ADMIN",
             .title = ID_ADMINS.number,
             .table = "ADMINS",
             .keys = "ADMIN_NAME",
             .descriptions = "CONTACT,LOCKED,SYSTEM_PRIV,LASTACC_TIME"},
            {{"REGISTER", ID_OP_NEW_ADMIN, constructor, idSystem,
              command("REGISTER ADMIN", {newWord(HD_ADMIN_NAME, 64), password(HT_PASSWORD)})},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, idSystem | idSelf, command("UPDATE ADMIN $OBJECTNAME")},
             {"PASSWORD", ID_OP_PASSWORD, forUnmanaged, idSystem | idSelf,
              command("UPDATE ADMIN $OBJECTNAME", {password(HT_NEW_PW)})},
             {"GRANT", ID_OP_GRANT, forUnmanaged, idSystem, scope("GRANT")},
             {"REVOKE", ID_OP_REVOKE, forUnmanaged, idSystem, scope("REVOKE")},
             {"LOCK", ID_OP_LOCK, forUnmanaged, idSystem, command("LOCK ADMIN $OBJECTNAME")},
             {"UNLOCK", ID_OP_UNLOCK, forUnmanaged, idSystem, command("UNLOCK ADMIN $OBJECTNAME")},
             {"RENAME", ID_OP_RENAME, forUnmanaged, idSystem,
              command("RENAME ADMIN $OBJECTNAME", {newWord(HD_ADMIN_NAME, 64)})},
             {"REMOVE", ID_OP_REMOVE, forUnmanaged, idSystem, command("REMOVE ADMIN $OBJECTNAME")}},
            {{"CONTACT"}, {"EMAILADDRESS", "", "EMAIL_ADDRESS"}, {"PASSEXP"}}};
}

// ---- Policy --------------------------------------------------------------------------------------------------------

static Class domainClass()
{
    using enum IdOpKind;
    return {
        {.name = "DOMAIN",
         .isComplex = true,
         .title = ID_DOMAINS.number,
         .table = "DOMAINS",
         .keys = "DOMAIN_NAME",
         .descriptions = "SET_LAST_ACTIVATED,DEFMGMTCLASS,NUM_NODES,DESCRIPTION"},
        {{"DEFINE", ID_OP_NEW_DOMAIN, constructor, idSystem, command("DEFINE DOMAIN", {newWord(HD_DOMAIN_NAME, 30)})},
         {"UPDATE", ID_OP_CHANGE, forUnmanaged, policyRight, command("UPDATE DOMAIN $OBJECTNAME")},
         {"COPY", ID_OP_COPY, forObject, idSystem, command("COPY DOMAIN $OBJECTNAME", {newWord(HD_DOMAIN_NAME, 30)})},
         {"DELETE", ID_OP_DELETE, forUnmanaged, idSystem, command("DELETE DOMAIN $OBJECTNAME")}},
        {{"DESCRIPTION"}, {"BACKRETENTION"}, {"ARCHRETENTION"}},
        {"POLICYSET", "SCHEDULE"}};
}

static Class policySetClass()
{
    using enum IdOpKind;
    return {{.name = "POLICYSET",
             .isComplex = true,
             .title = ID_POLICY_SETS.number,
             .table = "POLICYSETS",
             .keys = "SET_NAME",
             .parentClasses = "DOMAIN",
             .parentColumns = "DOMAIN_NAME",
             .descriptions = "DEFMGMTCLASS,DESCRIPTION"},
            {{"DEFINE", ID_OP_NEW_SET, constructor, policyRight,
              command("DEFINE POLICYSET", {oneOf(HD_DOMAIN_NAME, allDomains, "$PARENT1"), newWord(HD_SET_NAME, 30)})},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, policyRight, command("UPDATE POLICYSET $PARENT1 $OBJECTNAME")},
             {"VALIDATE", ID_OP_VALIDATE, forObject, policyRight, command("VALIDATE POLICYSET $PARENT1 $OBJECTNAME")},
             {"ACTIVATE", ID_OP_ACTIVATE, forObject, policyRight, command("ACTIVATE POLICYSET $PARENT1 $OBJECTNAME")},
             {"DEFAULT", ID_OP_DEFAULT, forUnmanaged, policyRight,
              command("ASSIGN DEFMGMTCLASS $PARENT1 $OBJECTNAME",
                      {oneOf(HD_MGMTCLASS_NAME, "SELECT CLASS_NAME FROM MGMTCLASSES WHERE DOMAIN_NAME='$PARENT1' AND "
                                                "SET_NAME='$OBJECTNAME'")})},
             {"COPY", ID_OP_COPY, forUnmanaged, policyRight,
              command("COPY POLICYSET $PARENT1 $OBJECTNAME", {newWord(HD_SET_NAME, 30)})},
             {"DELETE", ID_OP_DELETE, forUnmanaged, policyRight, command("DELETE POLICYSET $PARENT1 $OBJECTNAME")}},
            {{"DESCRIPTION"}},
            {"MGMTCLASS"}};
}

static Class managementClass()
{
    using enum IdOpKind;
    return {
        {.name = "MGMTCLASS",
         .isComplex = true,
         .title = ID_MGMT_CLASSES.number,
         .table = "MGMTCLASSES",
         .keys = "CLASS_NAME",
         .parentClasses = "DOMAIN,POLICYSET",
         .parentColumns = "DOMAIN_NAME,SET_NAME",
         .descriptions = "DEFAULTMC,DESCRIPTION"},
        {{"DEFINE", ID_OP_NEW_CLASS, constructor, policyRight,
          command("DEFINE MGMTCLASS", {newWord(HD_DOMAIN_NAME, 30, "$PARENT1"), newWord(HD_SET_NAME, 30, "$PARENT2"),
                                       newWord(HD_MGMTCLASS_NAME, 30)})},
         {"UPDATE", ID_OP_CHANGE, forUnmanaged, policyRight, command("UPDATE MGMTCLASS $PARENT1 $PARENT2 $OBJECTNAME")},
         {"DELETE", ID_OP_DELETE, forUnmanaged, policyRight,
          command("DELETE MGMTCLASS $PARENT1 $PARENT2 $OBJECTNAME")}},
        {{"DESCRIPTION"},
         {"SPACEMGTECHNIQUE", "(AUTOMATIC,SELECTIVE,NONE)"},
         {"AUTOMIGNONUSE"},
         {"MIGREQUIRESBKUP", yesNo},
         {"MIGDESTINATION", allPools}},
        {"BACKUPGROUP", "ARCHIVEGROUP"}};
}

static Class copyGroupClass(bool isBackup)
{
    using enum IdOpKind;
    const auto group = [isBackup](const char* verb) -> Parms {
        return {word(verb),        word("COPYGROUP"), given("$PARENT1"),
                given("$PARENT2"), given("$PARENT3"), fixed("TYPE", isBackup ? "BACKUP" : "ARCHIVE")};
    };
    const std::vector<Setting> ofBackups{{"DESTINATION", allPools},
                                         {"VEREXISTS"},
                                         {"VERDELETED"},
                                         {"RETEXTRA"},
                                         {"RETONLY"},
                                         {"FREQUENCY"},
                                         {"TOCDESTINATION", allPools, "TOC_DESTINATION"}};
    return {{.name = isBackup ? "BACKUPGROUP" : "ARCHIVEGROUP",
             .title = (isBackup ? ID_BACKUP_GROUPS : ID_ARCHIVE_GROUPS).number,
             .table = isBackup ? "BU_COPYGROUPS" : "AR_COPYGROUPS",
             .keys = "COPYGROUP_NAME",
             .parentClasses = "DOMAIN,POLICYSET,MGMTCLASS",
             .parentColumns = "DOMAIN_NAME,SET_NAME,CLASS_NAME",
             .descriptions = isBackup ? "DESTINATION,VEREXISTS,VERDELETED,RETEXTRA,RETONLY" : "DESTINATION,RETVER"},
            {{"DEFINE", ID_OP_NEW_GROUP, constructor, policyRight, group("DEFINE")},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, policyRight, group("UPDATE")},
             {"DELETE", ID_OP_DELETE, forUnmanaged, policyRight, group("DELETE")}},
            isBackup ? ofBackups : std::vector<Setting>{{"DESTINATION", allPools}, {"RETVER"}}};
}

static Class scheduleClass()
{
    using enum IdOpKind;
    return {
        {.name = "SCHEDULE",
         .isComplex = true,
         .title = ID_SCHEDULES.number,
         .table = "CLIENT_SCHEDULES",
         .keys = "SCHEDULE_NAME",
         .parentClasses = "DOMAIN",
         .parentColumns = "DOMAIN_NAME",
         .descriptions = "ACTION,STARTDATE,STARTTIME,PERIOD,PERUNITS,DESCRIPTION"},
        {{"DEFINE", ID_OP_NEW_SCHEDULE, constructor, policyRight,
          command("DEFINE SCHEDULE", {oneOf(HD_DOMAIN_NAME, allDomains, "$PARENT1"), newWord(HD_SCHEDULE_NAME, 30)})},
         {"UPDATE", ID_OP_CHANGE, forUnmanaged, policyRight, command("UPDATE SCHEDULE $PARENT1 $OBJECTNAME")},
         {"ASSOCIATE", ID_OP_ASSOCIATE, forObject, policyRight,
          command("DEFINE ASSOCIATION $PARENT1 $OBJECTNAME",
                  {oneOf(HD_NODE_NAME, "SELECT NODE_NAME FROM NODES WHERE DOMAIN_NAME='$PARENT1'")})},
         {"DELETE", ID_OP_DELETE, forUnmanaged, policyRight, command("DELETE SCHEDULE $PARENT1 $OBJECTNAME")}},
        {{"DESCRIPTION"},
         {"ACTION", "(INCREMENTAL,SELECTIVE,ARCHIVE,RESTORE,RETRIEVE,COMMAND,MACRO)"},
         {"OBJECTS"},
         {"OPTIONS"},
         {"STARTDATE"},
         {"STARTTIME"},
         {"DURATION"},
         {"DURUNITS", "(MINUTES,HOURS,DAYS,INDEFINITE)"},
         {"PERIOD"},
         {"PERUNITS", periods},
         {"DAYOFWEEK"},
         {"PRIORITY"},
         {"EXPIRATION", "", "EXPIRATION", "", "NEVER"}},
        {"ASSOCIATION"}};
}

static Class associationClass()
{
    return {{.name = "ASSOCIATION",
             .title = HD_ASSOC_NODES.number,
             .table = "ASSOCIATIONS",
             .keys = "NODE_NAME",
             .parentClasses = "DOMAIN,SCHEDULE",
             .parentColumns = "DOMAIN_NAME,SCHEDULE_NAME",
             .descriptions = "CHG_TIME,CHG_ADMIN"},
            {{"DELETE", ID_OP_DISSOCIATE, IdOpKind::forObject, policyRight,
              command("DELETE ASSOCIATION $PARENT1 $PARENT2 $OBJECTNAME")}}};
}

// ---- Storage -------------------------------------------------------------------------------------------------------

static Class poolClass()
{
    using enum IdOpKind;
    return {
        {.name = "STGPOOL",
         .isComplex = true,
         .title = ID_POOLS.number,
         .table = "STGPOOLS",
         .keys = "STGPOOL_NAME",
         .descriptions = "POOLTYPE,DEVCLASS,EST_CAPACITY_MB,PCT_UTILIZED,PCT_MIGR,ACCESS,NEXTSTGPOOL"},
        {{"DEFINE", ID_OP_NEW_POOL, constructor, idSystem,
          command("DEFINE STGPOOL",
                  {newWord(HD_STGPOOL_NAME, 30), oneOf(HD_DEVICE_CLASS, "SELECT DEVCLASS_NAME FROM DEVCLASSES"),
                   choice("POOLTYPE", HD_STGPOOL_TYPE, "(PRIMARY,COPY,ACTIVEDATA)", "PRIMARY")})},
         {"UPDATE", ID_OP_CHANGE, forObject, storageRight, command("UPDATE STGPOOL $OBJECTNAME")},
         {"BACKUP", ID_OP_BACKUP, forObject, storageRight,
          command("BACKUP STGPOOL $OBJECTNAME",
                  {oneOf(ID_COPY_POOL, "SELECT STGPOOL_NAME FROM STGPOOLS WHERE POOLTYPE='COPY'")})},
         {"MIGRATE", ID_OP_MIGRATE, forObject, storageRight,
          command("MIGRATE STGPOOL $OBJECTNAME", {text("LOWMIG", HD_LOWMIG_ABBREV, 3)})},
         {"RECLAIM", ID_OP_RECLAIM, forObject, storageRight,
          command("RECLAIM STGPOOL $OBJECTNAME", {text("THRESHOLD", HD_RECLAIM, 3)})},
         {"DELETE", ID_OP_DELETE, forObject, idSystem, command("DELETE STGPOOL $OBJECTNAME")}},
        {{"DESCRIPTION"},
         {"ACCESS", "(READWRITE,READONLY,UNAVAILABLE)"},
         {"NEXTSTGPOOL", "SELECT STGPOOL_NAME FROM STGPOOLS WHERE POOLTYPE='PRIMARY' AND STGPOOL_NAME<>'$OBJECTNAME'"},
         {"HIGHMIG"},
         {"LOWMIG"},
         {"MAXSCRATCH"},
         {"RECLAIM"},
         {"COLLOCATE", "(NO,GROUP,NODE,FILESPACE)"},
         {"REUSEDELAY"},
         {"CACHE", yesNo}},
        {"VOLUME"}};
}

static Class volumeClass()
{
    using enum IdOpKind;
    return {{.name = "VOLUME",
             .title = ID_VOLUMES.number,
             .table = "VOLUMES",
             .keys = "VOLUME_NAME",
             .parentClasses = "STGPOOL",
             .parentColumns = "STGPOOL_NAME",
             .descriptions = "DEVCLASS_NAME,EST_CAPACITY_MB,PCT_UTILIZED,STATUS,ACCESS"},
            {{"DEFINE", ID_OP_NEW_VOLUME, constructor, storageRight,
              command("DEFINE VOLUME", {oneOf(HD_STGPOOL_NAME, allPools, "$PARENT1"), newWord(HD_VOL_NAME, 255),
                                        text("FORMATSIZE", HD_CAPACITY, 10)})},
             {"UPDATE", ID_OP_CHANGE, forObject, storageRight, command("UPDATE VOLUME $OBJECTNAME")},
             {"CONTENT", ID_OP_CONTENT, forObject, idAnybody, command("QUERY CONTENT $OBJECTNAME")},
             {"MOVE", ID_OP_MOVE, forObject, storageRight,
              command("MOVE DATA $OBJECTNAME", {choice("STGPOOL", HD_STGPOOL_NAME, allPools)})},
             {"AUDIT", ID_OP_AUDIT, forObject, storageRight,
              command("AUDIT VOLUME $OBJECTNAME", {choice("FIX", ID_REPAIR, "(NO,PREVIEW,YES)", "NO")})},
             {"DELETE", ID_OP_DELETE, forObject, storageRight,
              command("DELETE VOLUME $OBJECTNAME", {choice("DISCARDDATA", ID_DISCARD_DATA, "(NO,YES)", "NO")})}},
            {{"ACCESS", "(READWRITE,READONLY,UNAVAILABLE,OFFSITE,DESTROYED)"}, {"LOCATION"}}};
}

static Class deviceClass()
{
    static constexpr const char* types =
        "(FILE,REMOVABLEFILE,SERVER,LTO,K7X4,K5X2,K7X6,ECARTRIDGE,VOLSAFE,DLT,QIC,8MM,4MM,"
        "DTF,GENERICTAPE,OPTICAL,WORM,WORM12,WORM14,CENTERA,NAS)";
    using enum IdOpKind;
    return {{.name = "DEVCLASS",
             .title = ID_DEVICE_CLASSES.number,
             .table = "DEVCLASSES",
             .keys = "DEVCLASS_NAME",
             .descriptions = "DEVTYPE,FORMAT,CAPACITY,MOUNTLIMIT,DIRECTORY,LIBRARY_NAME"},
            {{"DEFINE", ID_OP_NEW_DEVICE_CLASS, constructor, idSystem,
              command("DEFINE DEVCLASS", {newWord(HD_DEVICE_CLASS, 30)})},
             {"UPDATE", ID_OP_CHANGE, forObject, idSystem, command("UPDATE DEVCLASS $OBJECTNAME")},
             {"DELETE", ID_OP_DELETE, forObject, idSystem, command("DELETE DEVCLASS $OBJECTNAME")}},
            {{"DEVTYPE", types, "DEVTYPE", "FILE"},
             {"FORMAT"},
             {"DIRECTORY"},
             {"MAXCAPACITY", "", "CAPACITY"},
             {"MOUNTLIMIT"},
             {"LIBRARY", allLibraries, "LIBRARY_NAME"},
             {"SERVERNAME", "SELECT SERVER_NAME FROM SERVERS"}}};
}

// ---- The server ----------------------------------------------------------------------------------------------------

static Class sessionClass()
{
    return {{.name = "SESSION",
             .title = ID_SESSIONS.number,
             .table = "SESSIONS",
             .keys = "SESSION_ID",
             .where = "CLIENT_PLATFORM IS NULL OR CLIENT_PLATFORM<>'WebBrowser'", // they are over with their page
             .descriptions = "COMMMETHOD,STATE,WAIT_SECONDS,BYTES_SENT,BYTES_RECEIVED,CLIENT_PLATFORM,CLIENT_NAME"},
            {{"CANCEL", ID_OP_CANCEL, IdOpKind::forObject, operatorRight, command("CANCEL SESSION $OBJECTNAME")}}};
}

static Class processClass()
{
    return {{.name = "PROCESS",
             .title = ID_PROCESSES.number,
             .table = "PROCESSES",
             .keys = "PROCESS_NUM",
             .descriptions = "PROCESS,START_TIME,FILES_PROCESSED,BYTES_PROCESSED,STATUS"},
            {{"CANCEL", ID_OP_CANCEL, IdOpKind::forObject, idSystem, command("CANCEL PROCESS $OBJECTNAME")}}};
}

static Class scriptClass()
{
    using enum IdOpKind;
    return {{.name = "SCRIPT",
             .title = ID_SCRIPTS.number,
             .table = "SCRIPT_NAMES",
             .keys = "NAME",
             .textLines = "SELECT CAST(LINE AS VARCHAR(9))||'  '||COMMAND FROM SCRIPTS WHERE NAME='$OBJECTNAME' AND "
                          "LINE>0",
             .descriptions = "DESCRIPTION,CHG_TIME,CHG_ADMIN"},
            {{"DEFINE", ID_OP_NEW_SCRIPT, constructor, idOperator | idPolicy | idStorage,
              command("DEFINE SCRIPT", {newWord(HD_NAME, 30), newWord(HD_COMMAND, 1200)})},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, idOperator | idPolicy | idStorage,
              command("UPDATE SCRIPT $OBJECTNAME")},
             {"LINE", ID_OP_LINE, forUnmanaged, idOperator | idPolicy | idStorage,
              command("UPDATE SCRIPT $OBJECTNAME", {newWord(HD_COMMAND, 1200), text("LINE", HD_LINE, 6)})},
             {"RUN", ID_OP_RUN, forObject, idAnybody, command("RUN $OBJECTNAME")},
             {"DELETE", ID_OP_DELETE, forUnmanaged, idOperator | idPolicy | idStorage,
              command("DELETE SCRIPT $OBJECTNAME")}},
            {{"DESCRIPTION"}}};
}

// Volumes of the database, or of its recovery log.
static Class ownVolumeClass(const char* name, Message<> title)
{
    using enum IdOpKind;
    return {
        {.name = name,
         .title = title.number,
         .table = name + std::string("S"),
         .keys = "COPY1_NAME",
         .descriptions = "COPY1_STATUS,COPY2_NAME,COPY2_STATUS,AVAIL_SPACE_MB,ALLOC_SPACE_MB,FREE_SPACE_MB"},
        {{"DEFINE", ID_OP_NEW_VOLUME, constructor, storageRight,
          command(std::string("DEFINE ") + name, {newWord(HD_VOL_NAME, 255), text("FORMATSIZE", ID_MEGABYTES, 10)})},
         {"DELETE", ID_OP_DELETE, forObject, storageRight, command(std::string("DELETE ") + name + " $OBJECTNAME")}}};
}

static Operation extension(const char* what)
{
    return {"EXTEND", ID_OP_EXTEND, IdOpKind::forClass, storageRight,
            command(std::string("EXTEND ") + what, {newWord(ID_MEGABYTES, 10)})};
}

static Class databaseClass()
{
    using enum IdOpKind;
    return {{.name = "DATABASE", .title = ID_DATABASE.number, .table = "DB", .singleObject = true},
            {{"BACKUP", ID_OP_BACKUP, forClass, idSystem,
              command("BACKUP DB", {choice("TYPE", ID_BACKUP_TYPE, "(FULL,INCREMENTAL,DBSNAPSHOT)", "FULL"),
                                    choice("DEVCLASS", HD_DEVICE_CLASS,
                                           "SELECT DEVCLASS_NAME FROM DEVCLASSES WHERE DEVTYPE IS NOT NULL")})},
             {"EXPIRE", ID_OP_EXPIRE, forClass, idSystem, command("EXPIRE INVENTORY")},
             extension("DB")}};
}

static Class statusClass()
{
    static constexpr const char* settings =
        "(ACCOUNTING,ACTLOGRETENTION,ARCHIVERETENTIONPROTECTION,AUTHENTICATION,CLIENTACTDURATION,CONFIGMANAGER,"
        "CONFIGREFRESH,CONTEXTMESSAGING,CROSSDEFINE,DRMCHECKLABEL,DRMCMDFILENAME,DRMCOPYSTGPOOL,DRMCOURIERNAME,"
        "DRMDBBACKUPEXPIREDAYS,DRMFILEPROCESS,DRMINSTRPREFIX,DRMNOTMOUNTABLENAME,DRMPLANPREFIX,DRMPLANVPOSTFIX,"
        "DRMPRIMSTGPOOL,DRMRPFEXPIREDAYS,DRMVAULTNAME,EVENTRETENTION,INVALIDPWLIMIT,LOGMODE,MAXCMDRETRIES,"
        "MAXSCHEDSESSIONS,MINPWLENGTH,PASSEXP,QUERYSCHEDPERIOD,RANDOMIZE,REGISTRATION,RETRYPERIOD,SCHEDMODES,"
        "SERVERHLADDRESS,SERVERLLADDRESS,SERVERNAME,SERVERURL,SUBFILE,SUMMARYRETENTION,TAPEALERTMSG,"
        "TOCLOADRETENTION,WEBAUTHTIMEOUT)";
    return {{.name = "STATUS", .title = ID_STATUS.number, .table = "STATUS", .singleObject = true},
            {{"SET", ID_OP_SETTING, IdOpKind::forClass, idSystem,
              command("SET", {oneOf(ID_SETTING, settings), newWord(ID_VALUE, 1025)})}}};
}

static Class adminScheduleClass()
{
    using enum IdOpKind;
    const IdOpParm type = fixed("TYPE", "ADMINISTRATIVE");
    return {{.name = "ADMINSCHEDULE",
             .title = ID_ADMIN_SCHEDULES.number,
             .table = "ADMIN_SCHEDULES",
             .keys = "SCHEDULE_NAME",
             .descriptions = "COMMAND,STARTDATE,STARTTIME,PERIOD,PERUNITS,ACTIVE"},
            {{"DEFINE", ID_OP_NEW_SCHEDULE, constructor, idSystem,
              command("DEFINE SCHEDULE", {newWord(HD_SCHEDULE_NAME, 30), type})},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, idSystem, command("UPDATE SCHEDULE $OBJECTNAME", {type})},
             {"START", ID_OP_CHANGE, forManaged, idSystem, // all that a managed server may choose
              command("UPDATE SCHEDULE $OBJECTNAME",
                      {type, choice("ACTIVE", HD_SCHCMD_ACTIVE, yesNo,
                                    "SELECT ACTIVE FROM ADMIN_SCHEDULES WHERE SCHEDULE_NAME='$OBJECTNAME'")})},
             {"DELETE", ID_OP_DELETE, forUnmanaged, idSystem, command("DELETE SCHEDULE $OBJECTNAME", {type})}},
            {{"CMD", "", "COMMAND"},
             {"ACTIVE", yesNo, "ACTIVE", "YES"},
             {"DESCRIPTION"},
             {"STARTDATE"},
             {"STARTTIME"},
             {"PERIOD"},
             {"PERUNITS", periods},
             {"DAYOFWEEK"},
             {"EXPIRATION", "", "EXPIRATION", "", "NEVER"}}};
}

static Class serverClass()
{
    using enum IdOpKind;
    IdOpParm secret = password(HT_PASSWORD);
    secret.name = "SERVERPASSWORD";
    secret.format = IdFormat::keyword;
    return {{.name = "SERVERS",
             .title = ID_SERVERS.number,
             .table = "SERVERS",
             .keys = "SERVER_NAME",
             .descriptions = "HL_ADDRESS,LL_ADDRESS,LASTACC_TIME,DESCRIPTION",
             .link = "URL"},
            {{"DEFINE", ID_OP_NEW_SERVER, constructor, idSystem,
              command("DEFINE SERVER", {newWord(HD_SERVER_NAME, 64), secret})},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, idSystem, command("UPDATE SERVER $OBJECTNAME", {secret})},
             {"DELETE", ID_OP_DELETE, forUnmanaged, idSystem, command("DELETE SERVER $OBJECTNAME")}},
            {{"HLADDRESS", "", "HL_ADDRESS"}, {"LLADDRESS", "", "LL_ADDRESS"}, {"DESCRIPTION"}, {"URL"}}};
}

static Class libraryClass()
{
    using enum IdOpKind;
    return {{.name = "LIBRARY",
             .isComplex = true,
             .title = ID_LIBRARIES.number,
             .table = "LIBRARIES",
             .keys = "LIBRARY_NAME",
             .descriptions = "LIBRARY_TYPE,SHARED"},
            {{"DEFINE", ID_OP_NEW, constructor, idSystem, command("DEFINE LIBRARY", {newWord(HD_LIBRARY, 30)})},
             {"UPDATE", ID_OP_CHANGE, forObject, idSystem, command("UPDATE LIBRARY $OBJECTNAME")},
             {"DELETE", ID_OP_DELETE, forObject, idSystem, command("DELETE LIBRARY $OBJECTNAME")}},
            {{"LIBTYPE", "(MANUAL,SCSI,L8TX,ACSLS,EXTERNAL,FILE,SHARED)", "LIBRARY_TYPE"},
             {"SHARED", yesNo},
             {"AUTOLABEL", "(YES,NO,OVERWRITE)"},
             {"RELABELSCRATCH", yesNo},
             {"RESETDRIVES", yesNo},
             {"PRIMARYLIBMANAGER", "SELECT SERVER_NAME FROM SERVERS", "PRIMARY_LIB_MGR"}},
            {"LIBVOLUME"}};
}

static Class libraryVolumeClass()
{
    using enum IdOpKind;
    const IdOpParm search = choice("SEARCH", ID_SEARCH_LIBRARY, "(YES,NO,BULK)", "YES");
    const IdOpParm volumes = text("VOLLIST", ID_VOLUMES, 1024);
    return {
        {.name = "LIBVOLUME",
         .title = ID_LIBRARY_VOLUMES.number,
         .table = "LIBVOLUMES",
         .keys = "VOLUME_NAME",
         .parentClasses = "LIBRARY",
         .parentColumns = "LIBRARY_NAME",
         .descriptions = "STATUS,OWNER,LAST_USE,HOME_ELEMENT"},
        {{"CHECKIN", ID_OP_CHECKIN, constructor, storageRight,
          command("CHECKIN LIBVOLUME $PARENT1",
                  {choice("STATUS", HD_LIBVOL_STATUS, "(SCRATCH,PRIVATE,CLEANER)", "SCRATCH"), search, volumes,
                   choice("CHECKLABEL", ID_CHECK_LABEL, "(YES,NO,BARCODE)", "YES")})},
         {"LABEL", ID_OP_LABEL, constructor, storageRight,
          command("LABEL LIBVOLUME $PARENT1",
                  {search, volumes, choice("LABELSOURCE", ID_LABEL_SOURCE, "(BARCODE,VOLLIST,PROMPT)"),
                   choice("CHECKIN", ID_OP_CHECKIN, "(SCRATCH,PRIVATE)")})},
         {"UPDATE", ID_OP_CHANGE, forObject, storageRight, command("UPDATE LIBVOLUME $PARENT1 $OBJECTNAME")},
         {"CHECKOUT", ID_OP_CHECKOUT, forObject, storageRight,
          command("CHECKOUT LIBVOLUME $PARENT1 $OBJECTNAME", {choice("CHECKLABEL", ID_CHECK_LABEL, yesNo, "YES"),
                                                              choice("REMOVE", ID_TO_PORT, "(BULK,YES,NO)", "BULK")})}},
        {{"STATUS", "(Scratch,Private,Cleaner)"}}};
}

static Class driveClass()
{
    using enum IdOpKind;
    return {{.name = "DRIVE",
             .title = ID_DRIVES.number,
             .table = "DRIVES",
             .keys = "LIBRARY_NAME,DRIVE_NAME",
             .descriptions = "DEVICE_TYPE,ONLINE,DRIVE_STATE,VOLUME_NAME"},
            {{"DEFINE", ID_OP_NEW, constructor, idSystem,
              command("DEFINE DRIVE", {oneOf(HD_LIBRARY, allLibraries), newWord(HD_DRIVE, 30)})},
             {"UPDATE", ID_OP_CHANGE, forObject, idSystem, command("UPDATE DRIVE $OBJECTNAME1 $OBJECTNAME2")},
             {"DELETE", ID_OP_DELETE, forObject, idSystem, command("DELETE DRIVE $OBJECTNAME1 $OBJECTNAME2")}},
            {{"ONLINE", yesNo}, {"ELEMENT"}, {"CLEANFREQUENCY", "", "CLEAN_FREQ"}}};
}

static Class pathClass()
{
    using enum IdOpKind;
    static constexpr auto path = [](const char* verb) {
        return command(
            verb + std::string(" PATH $OBJECTNAME1 $OBJECTNAME2"),
            {fixed("SRCTYPE", "$OBJECTNAME3"), fixed("DESTTYPE", "$OBJECTNAME4"), fixed("LIBRARY", "$OBJECTNAME5")});
    };
    return {{.name = "PATH",
             .title = ID_PATHS.number,
             .table = "PATHS",
             .keys = "SOURCE_NAME,DESTINATION_NAME,SOURCE_TYPE,DESTINATION_TYPE,LIBRARY_NAME",
             .descriptions = "DEVICE,ONLINE"},
            {{"DEFINE", ID_OP_NEW, constructor, idSystem,
              command("DEFINE PATH", {newWord(HD_SOURCE_NAME, 64), newWord(HD_DESTINATION_NAME, 64),
                                      choice("SRCTYPE", HD_SOURCE_TYPE, "(SERVER,DATAMOVER)", "SERVER"),
                                      choice("DESTTYPE", HD_DESTINATION_TYPE, "(DRIVE,LIBRARY)", "DRIVE"),
                                      choice("LIBRARY", HD_LIBRARY, allLibraries)})},
             {"UPDATE", ID_OP_CHANGE, forObject, idSystem, path("UPDATE")},
             {"DELETE", ID_OP_DELETE, forObject, idSystem, path("DELETE")}},
            {{"DEVICE"}, {"ONLINE", yesNo}, {"DIRECTORY"}}};
}

static Class moverClass()
{
    using enum IdOpKind;
    IdOpParm secret = password(HT_PASSWORD);
    secret.format = IdFormat::keyword;
    return {{.name = "DATAMOVER",
             .title = ID_DATA_MOVERS.number,
             .table = "DATAMOVERS",
             .keys = "MOVER_NAME",
             .descriptions = "HL_ADDRESS,DATA_FORMAT,ONLINE"},
            {{"DEFINE", ID_OP_NEW, constructor, storageRight,
              command("DEFINE DATAMOVER",
                      {newWord(HD_MOVER_NAME, 64), fixed("TYPE", "NAS"), secret,
                       choice("DATAFORMAT", HD_STGPOOL_DATA_FORMAT, "(NDMPDUMP,NETAPPDUMP,CELERRADUMP)", "NDMPDUMP")})},
             {"UPDATE", ID_OP_CHANGE, forObject, storageRight, command("UPDATE DATAMOVER $OBJECTNAME", {secret})},
             {"DELETE", ID_OP_DELETE, forObject, storageRight, command("DELETE DATAMOVER $OBJECTNAME")}},
            {{"HLADDRESS", "", "HL_ADDRESS"},
             {"LLADDRESS", "", "LL_ADDRESS"},
             {"USERID", "", "USER_NAME"},
             {"ONLINE", yesNo}}};
}

// Most of them are a name and a description.
static Class describedClass(const char* name, Message<> title, const char* table, const char* key, std::uint8_t right,
                            const char* more = "")
{
    using enum IdOpKind;
    const auto begin = [name](const char* verb) { return verb + std::string(" ") + name; };
    const Message<> label{static_cast<std::uint16_t>(idColumnTitle(table, key))};
    return {{.name = name,
             .title = title.number,
             .table = table,
             .keys = key,
             .descriptions = std::string("DESCRIPTION") + more},
            {{"DEFINE", ID_OP_NEW, constructor, right, command(begin("DEFINE"), {newWord(label, 64)})},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, right, command(begin("UPDATE") + " $OBJECTNAME")},
             {"DELETE", ID_OP_DELETE, forUnmanaged, right, command(begin("DELETE") + " $OBJECTNAME")}},
            {{"DESCRIPTION"}}};
}

static Class optionSetClass()
{
    Class set = describedClass("CLOPTSET", ID_OPTION_SETS, "CLOPTSETS", "OPTIONSET_NAME", policyRight);
    set.row.textLines = "SELECT OPTION_NAME||' ('||CAST(SEQNUMBER AS VARCHAR(10))||')  '||OPTION_VALUE FROM CLIENTOPTS "
                        "WHERE OPTIONSET_NAME='$OBJECTNAME'";
    set.operations.push_back(
        {"ADD", ID_OP_INCLUDE, IdOpKind::forUnmanaged, policyRight,
         command("DEFINE CLIENTOPT $OBJECTNAME", {newWord(HD_OPTION_NAME, 64), newWord(HD_OPTION_VALUE, 1024),
                                                  choice("FORCE", HD_FORCE, yesNo, "NO")})});
    set.operations.push_back(
        {"TAKE", ID_OP_EXCLUDE, IdOpKind::forUnmanaged, policyRight,
         command(
             "DELETE CLIENTOPT $OBJECTNAME",
             {oneOf(HD_OPTION_NAME, "SELECT DISTINCT OPTION_NAME FROM CLIENTOPTS WHERE OPTIONSET_NAME='$OBJECTNAME'"),
              text("SEQNUMBER", HD_SEQNUMBER, 10)})});
    return set;
}

static Class subscriptionClass()
{
    using enum IdOpKind;
    return {{.name = "SUBSCRIPTION",
             .title = ID_SUBSCRIPTIONS.number,
             .table = "SUBSCRIPTIONS",
             .keys = "PROFILE_NAME,SUBSCRIBER",
             .descriptions = "CONFIG_MANAGER,IS_CURRENT,LAST_UPDATE"},
            {{"DEFINE_MS", ID_OP_NEW, constructor, idSystem,
              command("DEFINE SUBSCRIPTION", {newWord(HD_PROFILE_NAME, 30),
                                              choice("SERVER", HD_CONFIGMGR_NAME, "SELECT SERVER_NAME FROM SERVERS")})},
             {"DELETE_MS", ID_OP_DELETE, forObject, idSystem,
              command("DELETE SUBSCRIPTION $OBJECTNAME1", {choice("DISCARDOBJECTS", ID_DISCARD_OBJECTS, yesNo, "NO")})},
             {"DELETE_CM", ID_OP_DELETE, forObject, idSystem, command("DELETE SUBSCRIBER $OBJECTNAME2")}}};
}

static Class profileClass()
{
    Class profile = describedClass("PROFILE", ID_PROFILES, "PROFILES", "PROFILE_NAME", idSystem);
    const auto objects = [](const char* verb) -> Parms {
        return {word(verb),
                word("PROFASSOCIATION"),
                given("$OBJECTNAME"),
                many("ADMINS", ID_ADMINS, "SELECT ADMIN_NAME FROM ADMINS"),
                many("DOMAINS", ID_DOMAINS, allDomains),
                many("ADSCHEDS", ID_ADMIN_SCHEDULES, "SELECT SCHEDULE_NAME FROM ADMIN_SCHEDULES"),
                many("SCRIPTS", ID_SCRIPTS, "SELECT NAME FROM SCRIPT_NAMES"),
                many("CLOPTSETS", ID_OPTION_SETS, "SELECT OPTIONSET_NAME FROM CLOPTSETS"),
                many("SERVERS", ID_SERVERS, "SELECT SERVER_NAME FROM SERVERS")};
    };
    profile.row.name = "PROFILE_CM"; // only a configuration manager has them
    profile.row.textLines = "SELECT CAST(ASSOC_OBJECT AS VARCHAR(30))||'  '||OBJECT_NAME FROM PROF_ASSOCIATIONS WHERE "
                            "PROFILE_NAME='$OBJECTNAME'";
    profile.operations.push_back({"ADD", ID_OP_INCLUDE, IdOpKind::forObject, idSystem, objects("DEFINE")});
    profile.operations.push_back({"TAKE", ID_OP_EXCLUDE, IdOpKind::forObject, idSystem, objects("DELETE")});
    return profile;
}

// Those who are in such a group can be changed, too.
static Class groupClass(const char* name, const char* member, Message<> title, const char* key, std::uint8_t right)
{
    Class group = describedClass(name, title, name, key, right, ",NODE_NAME");
    const auto change = [member](const char* verb) {
        return command(verb + std::string(" ") + member + " $OBJECTNAME", {newWord(HD_NODE_NAME, 64)});
    };
    group.operations.push_back({"ADD", ID_OP_ASSOCIATE, IdOpKind::forObject, right, change("DEFINE")});
    group.operations.push_back({"TAKE", ID_OP_DISSOCIATE, IdOpKind::forObject, right, change("DELETE")});
    return group;
}

static std::vector<Class> allClasses()
{
    return {nodeClass(),
            filespaceClass(),
            occupancyClass(),
            adminClass(),
            domainClass(),
            policySetClass(),
            managementClass(),
            copyGroupClass(true),
            copyGroupClass(false),
            scheduleClass(),
            associationClass(),
            poolClass(),
            volumeClass(),
            deviceClass(),
            sessionClass(),
            processClass(),
            scriptClass(),
            databaseClass(),
            adminScheduleClass(),
            serverClass(),
            libraryClass(),
            libraryVolumeClass(),
            driveClass(),
            pathClass(),
            optionSetClass(),
            profileClass(),
            subscriptionClass(),
            moverClass(),
            backupSetClass(),
            ownVolumeClass("DBVOLUME", ID_DB_VOLUMES),
            ownVolumeClass("LOGVOLUME", ID_LOG_VOLUMES),
            statusClass(),
            groupClass("NODEGROUP", "NODEGROUPMEMBER", ID_NODE_GROUPS, "NODEGROUP_NAME", policyRight),
            groupClass("COLLOCGROUP", "COLLOCMEMBER", ID_COLLOC_GROUPS, "COLLOCGROUP_NAME", storageRight),
            {{.name = "MOUNT", .title = ID_MOUNTS.number, .openAction = "QUERY MOUNT"}},
            {{.name = "RECOVERYLOG", .title = ID_RECOVERY_LOG.number, .table = "LOG", .singleObject = true},
             {extension("LOG")}},
            {{.name = "ACTIVITYLOG",
              .title = ID_ACTIVITY_LOG.number,
              .table = "ACTLOG",
              .keys = "DATE_TIME",
              .descriptions = "MESSAGE"}},
            {{.name = "EVENT",
              .title = ID_EVENTS.number,
              .table = "EVENTS",
              .keys = "SCHEDULED_START,SCHEDULE_NAME",
              .descriptions = "NODE_NAME,STATUS,REASON,COMPLETED"}}};
}

static std::vector<Group> allGroups()
{
    using enum IdMember;
    return {
        {idMainGroup, ID_MAIN_GROUP, {{"CLIENTS", group}, {"POLICY", group}, {"STORAGE", group}, {"SERVER", group}}},
        {"CLIENTS",
         ID_CLIENTS,
         {{"NODE", ofClass},
          {"FILESPACE", ofClass},
          {"BACKUPSET", ofClass},
          {"SCHEDULE", ofClass},
          {"EVENT", ofClass},
          {"CLOPTSET", ofClass},
          {"NODEGROUP", ofClass}}},
        {"POLICY", ID_POLICY, {{"DOMAIN", ofClass}, {"POLICYSET", ofClass}, {"MGMTCLASS", ofClass}}},
        {"STORAGE",
         ID_STORAGE,
         {{"STGPOOL", ofClass},
          {"VOLUME", ofClass},
          {"DEVCLASS", ofClass},
          {"LIBRARY", ofClass},
          {"DRIVE", ofClass},
          {"MOUNT", ofClass},
          {"PATH", ofClass},
          {"DATAMOVER", ofClass},
          {"COLLOCGROUP", ofClass}}},
        {"SERVER",
         ID_SERVER,
         {{"STATUS", ofClass},
          {"SESSION", ofClass},
          {"PROCESS", ofClass},
          {"ACTIVITYLOG", ofClass},
          {"DATABASE", ofClass},
          {"DBVOLUME", ofClass},
          {"RECOVERYLOG", ofClass},
          {"LOGVOLUME", ofClass},
          {"ADMIN", ofClass},
          {"SCRIPT", ofClass},
          {"ADMINSCHEDULE", ofClass},
          {"SERVERS", ofClass},
          {"PROFILE_CM", ofClass},
          {"SUBSCRIPTION", ofClass}}}};
}

// ---- Storing them --------------------------------------------------------------------------------------------------

// What an object has in this column.
static std::string present(const IdClass& ofClass, const Setting& setting)
{
    std::string value = setting.column, between = " WHERE ";
    if (*setting.none) value = "COALESCE(CAST(" + value + " AS VARCHAR(30)),'" + setting.none + "')";
    std::string select = "SELECT " + value + " FROM " + ofClass.table;
    const auto add = [&](const std::string& columns, const char* marker) {
        int number = 0;
        for (const std::string& one : idList(columns)) {
            select += between + one + "='" + marker + std::to_string(++number) + "'";
            between = " AND ";
        }
    };
    add(ofClass.keys, "$OBJECTNAME");
    add(ofClass.parentColumns, "$PARENT");
    return select;
}

static Parms parmsOf(const Class& ofClass, const Operation& operation)
{
    constexpr std::uint32_t longest = 512;
    const bool isChange = operation.name == std::string_view("UPDATE");
    Parms parms = operation.parms;
    if (!isChange && operation.kind != IdOpKind::constructor) return parms;
    for (const Setting& one : ofClass.settings)
        parms.push_back({.name = one.keyword,
                         .input = *one.choices ? IdInput::list : IdInput::text,
                         .value = one.choices,
                         .length = longest,
                         .usual = isChange ? present(ofClass.row, one) : one.usual,
                         .title = idColumnTitle(ofClass.row.table, one.column)});
    return parms;
}

static int defineOperation(tmTxnDesc* txn, const Class& of, std::uint32_t sequence, const Operation& operation)
{
    const std::string& ofClass = of.row.name;
    const IdClassOp row{ofClass, sequence, operation.name, operation.kind, operation.title.number, operation.rights,
                        {},      {}};
    if (const int rc = idClassOps.insert(txn, row)) return rc;
    std::uint32_t place = 0;
    for (IdOpParm parm : parmsOf(of, operation)) {
        parm.ofClass = ofClass;
        parm.operation = operation.name;
        parm.sequence = place++;
        if (const int rc = idOpParms.insert(txn, parm)) return rc;
    }
    return tbOk;
}

static int defineClass(tmTxnDesc* txn, const Class& one)
{
    if (const int rc = idClasses.insert(txn, one.row)) return rc;
    std::uint32_t sequence = 0;
    for (const char* const content : one.contents)
        if (const int rc = idClassContents.insert(txn, {one.row.name, ++sequence, content})) return rc;
    sequence = 0;
    for (const Operation& operation : one.operations)
        if (const int rc = defineOperation(txn, one, sequence++, operation)) return rc;
    return tbOk;
}

static int defineGroup(tmTxnDesc* txn, const Group& group)
{
    if (const int rc = idGroups.insert(txn, {group.name, group.title.number, {}, {}, true})) return rc;
    std::uint32_t sequence = 0;
    for (const auto& [name, type] : group.members)
        if (const int rc = idGroupMembers.insert(txn, {group.name, sequence++, name, type})) return rc;
    return tbOk;
}

int idDefineAll(tmTxnDesc* txn)
{
    for (const Class& one : allClasses())
        if (const int rc = defineClass(txn, one)) return rc;
    for (const Group& group : allGroups())
        if (const int rc = defineGroup(txn, group)) return rc;
    return tbOk;
}

int idInit()
{
    if (!options.webInterface) return 0;
    tmTxn txn(HERE);
    IdGroup main;
    int rc = txn ? idGetGroup(txn, idMainGroup, main) : int{tbNoMemory};
    const bool areThere = rc == tbOk; // and stay when there is no room for newer ones
    if (areThere && main.isUnchanged) {
        const int cleared = idDeleteAll(txn);
        rc = cleared ? cleared : int{tbNotFound};
    }
    if (rc == tbNotFound) rc = idDefineAll(txn);
    if (rc == tbOk) rc = txn.end();
    if (rc && !areThere) outMsgf(HT_RUN_IDL); // browsers can still give commands
    smServeBrowsers();
    return 0;
}
