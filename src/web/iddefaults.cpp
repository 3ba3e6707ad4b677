// The definitions that come with the server. The values that keywords take, and most of the rights, come from the
// catalogue of commands.
#include <algorithm>
#include <set>

#include "command/commandinfo.h"
#include "kernel/check.h"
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
#include "web/http.h"
#include "web/id.h"

namespace
{
using Parms = std::vector<IdOpParm>;
// One operation as the functions below write it. parmsOf turns it into stored parameters in the
// order of the finished command: first the words of `command`, then `parms`, then for some
// operations the settings of the class.
struct Operation {
    const char* name;
    Message<> title;
    IdOpKind kind;
    std::string command; // the command's first words; words with $ are filled in from the page's path
    Parms parms;
    std::uint8_t rights; // IdRight; 0: as in the catalogue of commands
};
// A class with all that defineClass stores for it. The functions below fill it by position, so a
// class with `contents` must give `settings` too. Each keyword in `settings` goes into the forms
// of the constructors and of UPDATE, so the catalogue must know it for each of those commands, or
// the check in complete fails.
struct Class {
    IdClass row;
    std::vector<Operation> operations{};
    // Keywords in the forms for new objects and changes. KEYWORD=COLUMN: the present value is in this column.
    const char* settings = "";
    // Names of classes that a page of this class leads to. Nothing derives IdClass::isComplex from
    // this list, so a class with contents must also set that flag itself.
    std::vector<const char*> contents{};
};
// The position of a member becomes its stored sequence number. The second half of each pair tells
// whether the name is that of a group or of a class, because the name alone does not show it.
struct Group {
    const char* name;
    Message<> title;
    std::vector<std::pair<const char*, IdMember>> members;
};
} // namespace

// ---- Words of commands ---------------------------------------------------------------------------------------------

static IdOpParm given(const std::string& value)
{
    // A word that the user does not enter: a marker such as $PARENT1 or a SELECT that finds the
    // word. As the format is positional, complete does not look for the name GIVEN among the
    // command's keywords.
    return {.name = "GIVEN", .input = IdInput::literal, .value = value, .format = IdFormat::positional};
}

// A keyword with a set value. The name is checked against the catalogue, but the value stays as it
// is, because complete leaves a parameter alone once it has a value.
static IdOpParm fixed(const char* keyword, const char* value)
{
    return {.name = keyword, .input = IdInput::literal, .value = value, .format = IdFormat::keyword};
}

// A text field for a positional word. `usual` may hold a marker: "$PARENT1" lets the field begin
// with the name of the parent object.
static IdOpParm newWord(Message<> title, std::uint32_t length, const char* usual = "")
{
    return {.name = "WORD",
            .input = IdInput::text,
            .length = length,
            .usual = usual,
            .format = IdFormat::positional,
            .title = title.number};
}

// A positional word chosen from a list. The catalogue does not complete positional words, so
// `choices` has to be given here, as a SELECT or as a list in parentheses.
static IdOpParm oneOf(Message<> title, const char* choices, const char* usual = "")
{
    return {.name = "WORD",
            .input = IdInput::list,
            .value = choices,
            .usual = usual,
            .format = IdFormat::positional,
            .title = title.number};
}

// Positional at first. serverClass and moverClass change the format of the result where their
// command takes the password as a keyword.
static IdOpParm password(Message<> title)
{
    return {.name = "PASSWORD",
            .input = IdInput::password,
            .length = 64,
            .format = IdFormat::positional,
            .title = title.number};
}

// The format is left at its default, keyword, so complete works on the result: it replaces the
// length with 10 if the catalogue's value begins with a digit, and turns the field into a list if
// the catalogue can name the choices.
static IdOpParm text(const char* keyword, Message<> title, std::uint32_t length, const char* usual = "")
{
    return {.name = keyword, .input = IdInput::text, .length = length, .usual = usual, .title = title.number};
}

// The choices are left empty on purpose, and complete takes them from the catalogue. It also takes
// the catalogue's usual value, but only where `usual` is empty here.
static IdOpParm choice(const char* keyword, Message<> title, const char* usual = "")
{
    return {.name = keyword, .input = IdInput::list, .usual = usual, .title = title.number};
}

// Like choice, but several values can be selected and no usual value is set. Choices given here
// take precedence over those of the catalogue.
static IdOpParm many(const char* keyword, Message<> title, const char* choices = "")
{
    return {.name = keyword, .input = IdInput::multiList, .value = choices, .title = title.number};
}

// These lists serve both the forms below and choicesOf, which maps the catalogue's words for kinds
// of values to them.
static constexpr const char *allDomains = "SELECT DOMAIN_NAME FROM DOMAINS",
                            *allPools = "SELECT STGPOOL_NAME FROM STGPOOLS", *allNodes = "SELECT NODE_NAME FROM NODES",
                            *allLibraries = "SELECT LIBRARY_NAME FROM LIBRARIES";

// With `rights` left at 0, defineOperation takes the rights from the catalogue entry of the
// command. Other values replace those rights entirely and are not added to them.
static Operation form(const char* name, Message<> title, IdOpKind kind, const std::string& command,
                      const Parms& parms = {}, std::uint8_t rights = 0)
{
    return {name, title, kind, command, parms, rights};
}

// ---- Clients -------------------------------------------------------------------------------------------------------

static Class nodeClass()
{
    using enum IdOpKind;
    // UPDATE and PASSWORD run the same command, but parmsOf goes by the operation's name: only
    // UPDATE gets the settings below, while the form of PASSWORD has the one field. A new name
    // such as "CHANGE" for UPDATE would empty its form. PASSWORD needs its rights given here,
    // because rightsFor has no entry that maps to idOwner.
    return {{.name = "NODE",
             .isComplex = true,
             .title = ID_NODES.number,
             .table = "NODES",
             .keys = "NODE_NAME",
             .descriptions = "PLATFORM_NAME,DOMAIN_NAME,LOCKED,LAST_ACCESS,LAST_BACKUP",
             .link = "URL"},
            {form("REGISTER", ID_OP_NEW_NODE, constructor, "REGISTER NODE",
                  {newWord(HD_NODE_NAME, 64), password(HT_PASSWORD), fixed("USERID", "NONE")}),
             form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE NODE $OBJECTNAME", {}, idPolicy),
             form("PASSWORD", ID_OP_PASSWORD, forObject, "UPDATE NODE $OBJECTNAME", {password(HT_NEW_PW)},
                  idPolicy | idOwner),
             form("ACTION", ID_OP_BACKUP_NOW, forObject, "DEFINE CLIENTACTION $OBJECTNAME"),
             form("LOCK", ID_OP_LOCK, forObject, "LOCK NODE $OBJECTNAME"),
             form("UNLOCK", ID_OP_UNLOCK, forObject, "UNLOCK NODE $OBJECTNAME"),
             form("RENAME", ID_OP_RENAME, forObject, "RENAME NODE $OBJECTNAME", {newWord(HD_NODE_NAME, 64)}),
             form("REMOVE", ID_OP_REMOVE, forObject, "REMOVE NODE $OBJECTNAME")},
            "DOMAIN=DOMAIN_NAME CONTACT EMAILADDRESS=EMAIL_ADDRESS COMPRESSION ARCHDELETE BACKDELETE PASSEXP "
            "MAXNUMMP=MAX_MP_ALLOWED CLOPTSET=OPTION_SET URL",
            {"FILESPACE", "OCCUPANCY"}};
}

// Commands get a filespace's number: names such as "/data*" would be a pattern in a command.
static Class filespaceClass()
{
    using enum IdOpKind;
    // The SELECT stands in the place of one command word. Both markers are needed, since two nodes
    // can have filespaces with the same name.
    static constexpr const char* number =
        "SELECT FILESPACE_ID FROM FILESPACES WHERE NODE_NAME='$PARENT1' AND FILESPACE_NAME='$OBJECTNAME'";
    // The parameters of DELETE are stored as 0 DELETE, 1 FILESPACE, 2 $PARENT1, 3 the SELECT above
    // and 4 NAMETYPE. NAMETYPE=FSID tells the command to read word 3 as a number and not as a
    // name.
    return {{.name = "FILESPACE",
             .title = ID_FILESPACES.number,
             .table = "FILESPACES",
             .keys = "FILESPACE_NAME",
             .parentClasses = "NODE",
             .parentColumns = "NODE_NAME",
             .descriptions = "FILESPACE_TYPE,CAPACITY,PCT_UTIL,BACKUP_END"},
            {form("DELETE", ID_OP_DELETE, forObject, "DELETE FILESPACE $PARENT1",
                  {given(number), fixed("NAMETYPE", "FSID")})}};
}

// The operation RETENTION runs UPDATE BACKUPSET, but as it is not named UPDATE, its form shows the
// one keyword and not DEVCLASS and DESCRIPTION. Those settings go into the form of GENERATE, the
// constructor.
static Class backupSetClass()
{
    using enum IdOpKind;
    return {{.name = "BACKUPSET",
             .title = ID_BACKUP_SETS.number,
             .table = "BACKUPSETS",
             .keys = "BACKUPSET_NAME",
             .parentClasses = "NODE",
             .parentColumns = "NODE_NAME",
             .descriptions = "DATE_TIME,RETENTION,DEVCLASS,DESCRIPTION"},
            {form("GENERATE", ID_OP_NEW, constructor, "GENERATE BACKUPSET",
                  {oneOf(HD_NODE_NAME, allNodes, "$PARENT1"), newWord(HD_BACKUPSET_NAME, 30)}),
             form("RETENTION", ID_OP_RETENTION, forObject, "UPDATE BACKUPSET $PARENT1 $OBJECTNAME",
                  {text("RETENTION", HD_RETENTION, 7)}),
             form("DELETE", ID_OP_DELETE, forObject, "DELETE BACKUPSET $PARENT1 $OBJECTNAME")},
            "DEVCLASS RETENTION DESCRIPTION"};
}

static Class occupancyClass()
{
    // Three columns together make the key, so the name of an object is these three values with
    // commas between them. There are no operations: this class is for looking at only.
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
    // GRANT and REVOKE take the same keywords. No choices are given, so complete fills them in
    // from the catalogue entry of each command.
    const Parms scope{many("CLASSES", ID_AUTHORITY_CLASSES), many("DOMAINS", ID_DOMAINS), many("STGPOOLS", ID_POOLS),
                      many("NODE", ID_NODES)};
    // UPDATE and PASSWORD give their rights here because administrators may change their own
    // entry, and rightsFor has no entry that maps to idSelf. The operations that change an
    // existing administrator are for unmanaged objects, that is, for those that did not come with
    // a profile.
    return {{.name = "ADMIN",
             .title = ID_ADMINS.number,
             .table = "ADMINS",
             .keys = "ADMIN_NAME",
             .descriptions = "CONTACT,LOCKED,SYSTEM_PRIV,LASTACC_TIME"},
            {form("REGISTER", ID_OP_NEW_ADMIN, constructor, "REGISTER ADMIN",
                  {newWord(HD_ADMIN_NAME, 64), password(HT_PASSWORD)}),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE ADMIN $OBJECTNAME", {}, idSystem | idSelf),
             form("PASSWORD", ID_OP_PASSWORD, forUnmanaged, "UPDATE ADMIN $OBJECTNAME", {password(HT_NEW_PW)},
                  idSystem | idSelf),
             form("GRANT", ID_OP_GRANT, forUnmanaged, "GRANT AUTHORITY $OBJECTNAME", scope),
             form("REVOKE", ID_OP_REVOKE, forUnmanaged, "REVOKE AUTHORITY $OBJECTNAME", scope),
             form("LOCK", ID_OP_LOCK, forUnmanaged, "LOCK ADMIN $OBJECTNAME"),
             form("UNLOCK", ID_OP_UNLOCK, forUnmanaged, "UNLOCK ADMIN $OBJECTNAME"),
             form("RENAME", ID_OP_RENAME, forUnmanaged, "RENAME ADMIN $OBJECTNAME", {newWord(HD_ADMIN_NAME, 64)}),
             form("REMOVE", ID_OP_REMOVE, forUnmanaged, "REMOVE ADMIN $OBJECTNAME")},
            "CONTACT EMAILADDRESS=EMAIL_ADDRESS PASSEXP"};
}

// ---- Policy --------------------------------------------------------------------------------------------------------

static Class domainClass()
{
    using enum IdOpKind;
    // COPY is open to managed domains too, as it leaves the original as it is and makes a new
    // domain; UPDATE and DELETE are not. COPY is no constructor: it needs an existing object for
    // $OBJECTNAME, and its form gets no settings.
    return {{.name = "DOMAIN",
             .isComplex = true,
             .title = ID_DOMAINS.number,
             .table = "DOMAINS",
             .keys = "DOMAIN_NAME",
             .descriptions = "SET_LAST_ACTIVATED,DEFMGMTCLASS,NUM_NODES,DESCRIPTION"},
            {form("DEFINE", ID_OP_NEW_DOMAIN, constructor, "DEFINE DOMAIN", {newWord(HD_DOMAIN_NAME, 30)}),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE DOMAIN $OBJECTNAME"),
             form("COPY", ID_OP_COPY, forObject, "COPY DOMAIN $OBJECTNAME", {newWord(HD_DOMAIN_NAME, 30)}),
             form("DELETE", ID_OP_DELETE, forUnmanaged, "DELETE DOMAIN $OBJECTNAME")},
            "DESCRIPTION BACKRETENTION ARCHRETENTION",
            {"POLICYSET", "SCHEDULE"}};
}

static Class policySetClass()
{
    using enum IdOpKind;
    // In the commands $PARENT1 is the domain and $OBJECTNAME the set. The list for DEFAULT needs
    // both, because other sets and domains can have management classes with the same names.
    return {{.name = "POLICYSET",
             .isComplex = true,
             .title = ID_POLICY_SETS.number,
             .table = "POLICYSETS",
             .keys = "SET_NAME",
             .parentClasses = "DOMAIN",
             .parentColumns = "DOMAIN_NAME",
             .descriptions = "DEFMGMTCLASS,DESCRIPTION"},
            {form("DEFINE", ID_OP_NEW_SET, constructor, "DEFINE POLICYSET",
                  {oneOf(HD_DOMAIN_NAME, allDomains, "$PARENT1"), newWord(HD_SET_NAME, 30)}),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE POLICYSET $PARENT1 $OBJECTNAME"),
             form("VALIDATE", ID_OP_VALIDATE, forObject, "VALIDATE POLICYSET $PARENT1 $OBJECTNAME"),
             form("ACTIVATE", ID_OP_ACTIVATE, forObject, "ACTIVATE POLICYSET $PARENT1 $OBJECTNAME"),
             form("DEFAULT", ID_OP_DEFAULT, forUnmanaged, "ASSIGN DEFMGMTCLASS $PARENT1 $OBJECTNAME",
                  {oneOf(HD_MGMTCLASS_NAME, "SELECT CLASS_NAME FROM MGMTCLASSES WHERE DOMAIN_NAME='$PARENT1' AND "
                                            "SET_NAME='$OBJECTNAME'")}),
             form("COPY", ID_OP_COPY, forUnmanaged, "COPY POLICYSET $PARENT1 $OBJECTNAME", {newWord(HD_SET_NAME, 30)}),
             form("DELETE", ID_OP_DELETE, forUnmanaged, "DELETE POLICYSET $PARENT1 $OBJECTNAME")},
            "DESCRIPTION",
            {"MGMTCLASS"}};
}

static Class managementClass()
{
    using enum IdOpKind;
    // `parentClasses` and `parentColumns` must have the same order, outermost first, as the
    // markers are numbered by position: $PARENT1 is the domain and $PARENT2 the set. If the two
    // columns changed places, the SELECTs of present would compare DOMAIN_NAME with the name of a
    // set.
    return {{.name = "MGMTCLASS",
             .isComplex = true,
             .title = ID_MGMT_CLASSES.number,
             .table = "MGMTCLASSES",
             .keys = "CLASS_NAME",
             .parentClasses = "DOMAIN,POLICYSET",
             .parentColumns = "DOMAIN_NAME,SET_NAME",
             .descriptions = "DEFAULTMC,DESCRIPTION"},
            {form("DEFINE", ID_OP_NEW_CLASS, constructor, "DEFINE MGMTCLASS",
                  {newWord(HD_DOMAIN_NAME, 30, "$PARENT1"), newWord(HD_SET_NAME, 30, "$PARENT2"),
                   newWord(HD_MGMTCLASS_NAME, 30)}),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE MGMTCLASS $PARENT1 $PARENT2 $OBJECTNAME"),
             form("DELETE", ID_OP_DELETE, forUnmanaged, "DELETE MGMTCLASS $PARENT1 $PARENT2 $OBJECTNAME")},
            "DESCRIPTION SPACEMGTECHNIQUE AUTOMIGNONUSE MIGREQUIRESBKUP MIGDESTINATION",
            {"BACKUPGROUP", "ARCHIVEGROUP"}};
}

// Builds both classes of copy groups. They have tables of their own but share the COPYGROUP
// commands, where the keyword TYPE tells them apart.
static Class copyGroupClass(bool isBackup)
{
    using enum IdOpKind;
    // Each of the three operations must carry this parameter, since without it nothing in their
    // commands would tell which of the two groups is meant.
    const Parms type{fixed("TYPE", isBackup ? "BACKUP" : "ARCHIVE")};
    // TOCDESTINATION needs the form with "=", because its column has another name. For the other
    // settings keyword and column are the same word.
    const char* const ofBackups = "DESTINATION VEREXISTS VERDELETED RETEXTRA RETONLY FREQUENCY "
                                  "TOCDESTINATION=TOC_DESTINATION";
    // The domain, set and class come from the page's path, even for DEFINE, so its form does not
    // ask for them. The group's own name is in none of the commands.
    return {{.name = isBackup ? "BACKUPGROUP" : "ARCHIVEGROUP",
             .title = (isBackup ? ID_BACKUP_GROUPS : ID_ARCHIVE_GROUPS).number,
             .table = isBackup ? "BU_COPYGROUPS" : "AR_COPYGROUPS",
             .keys = "COPYGROUP_NAME",
             .parentClasses = "DOMAIN,POLICYSET,MGMTCLASS",
             .parentColumns = "DOMAIN_NAME,SET_NAME,CLASS_NAME",
             .descriptions = isBackup ? "DESTINATION,VEREXISTS,VERDELETED,RETEXTRA,RETONLY" : "DESTINATION,RETVER"},
            {form("DEFINE", ID_OP_NEW_GROUP, constructor, "DEFINE COPYGROUP $PARENT1 $PARENT2 $PARENT3", type),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE COPYGROUP $PARENT1 $PARENT2 $PARENT3", type),
             form("DELETE", ID_OP_DELETE, forUnmanaged, "DELETE COPYGROUP $PARENT1 $PARENT2 $PARENT3", type)},
            isBackup ? ofBackups : "DESTINATION RETVER"};
}

static Class scheduleClass()
{
    using enum IdOpKind;
    // This class has the client schedules only; adminScheduleClass has the others. ASSOCIATE
    // offers just the nodes of the schedule's own domain, with $PARENT1 in the condition.
    return {{.name = "SCHEDULE",
             .isComplex = true,
             .title = ID_SCHEDULES.number,
             .table = "CLIENT_SCHEDULES",
             .keys = "SCHEDULE_NAME",
             .parentClasses = "DOMAIN",
             .parentColumns = "DOMAIN_NAME",
             .descriptions = "ACTION,STARTDATE,STARTTIME,PERIOD,PERUNITS,DESCRIPTION"},
            {form("DEFINE", ID_OP_NEW_SCHEDULE, constructor, "DEFINE SCHEDULE",
                  {oneOf(HD_DOMAIN_NAME, allDomains, "$PARENT1"), newWord(HD_SCHEDULE_NAME, 30)}),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE SCHEDULE $PARENT1 $OBJECTNAME"),
             form("ASSOCIATE", ID_OP_ASSOCIATE, forObject, "DEFINE ASSOCIATION $PARENT1 $OBJECTNAME",
                  {oneOf(HD_NODE_NAME, "SELECT NODE_NAME FROM NODES WHERE DOMAIN_NAME='$PARENT1'")}),
             form("DELETE", ID_OP_DELETE, forUnmanaged, "DELETE SCHEDULE $PARENT1 $OBJECTNAME")},
            "DESCRIPTION ACTION OBJECTS OPTIONS STARTDATE STARTTIME DURATION DURUNITS PERIOD PERUNITS DAYOFWEEK "
            "PRIORITY EXPIRATION",
            {"ASSOCIATION"}};
}

static Class associationClass()
{
    // The object is a node, seen below a domain and a schedule, so DELETE passes the names in this
    // order: domain, schedule, node. It removes the association and not the node.
    return {
        {.name = "ASSOCIATION",
         .title = HD_ASSOC_NODES.number,
         .table = "ASSOCIATIONS",
         .keys = "NODE_NAME",
         .parentClasses = "DOMAIN,SCHEDULE",
         .parentColumns = "DOMAIN_NAME,SCHEDULE_NAME",
         .descriptions = "CHG_TIME,CHG_ADMIN"},
        {form("DELETE", ID_OP_DISSOCIATE, IdOpKind::forObject, "DELETE ASSOCIATION $PARENT1 $PARENT2 $OBJECTNAME")}};
}

// ---- Storage -------------------------------------------------------------------------------------------------------

static Class poolClass()
{
    using enum IdOpKind;
    // DEFINE lists device classes with a SELECT of its own. Unlike the one in choicesOf, it has no
    // condition on DEVTYPE, so it also offers classes without a device type. BACKUP offers copy
    // pools only, as these are its targets.
    return {
        {.name = "STGPOOL",
         .isComplex = true,
         .title = ID_POOLS.number,
         .table = "STGPOOLS",
         .keys = "STGPOOL_NAME",
         .descriptions = "POOLTYPE,DEVCLASS,EST_CAPACITY_MB,PCT_UTILIZED,PCT_MIGR,ACCESS,NEXTSTGPOOL"},
        {form("DEFINE", ID_OP_NEW_POOL, constructor, "DEFINE STGPOOL",
              {newWord(HD_STGPOOL_NAME, 30), oneOf(HD_DEVICE_CLASS, "SELECT DEVCLASS_NAME FROM DEVCLASSES"),
               choice("POOLTYPE", HD_STGPOOL_TYPE)}),
         form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE STGPOOL $OBJECTNAME"),
         form("BACKUP", ID_OP_BACKUP, forObject, "BACKUP STGPOOL $OBJECTNAME",
              {oneOf(ID_COPY_POOL, "SELECT STGPOOL_NAME FROM STGPOOLS WHERE POOLTYPE='COPY'")}),
         form("MIGRATE", ID_OP_MIGRATE, forObject, "MIGRATE STGPOOL $OBJECTNAME",
              {text("LOWMIG", HD_LOWMIG_ABBREV, 3)}),
         form("RECLAIM", ID_OP_RECLAIM, forObject, "RECLAIM STGPOOL $OBJECTNAME", {text("THRESHOLD", HD_RECLAIM, 3)}),
         form("DELETE", ID_OP_DELETE, forObject, "DELETE STGPOOL $OBJECTNAME")},
        "DESCRIPTION ACCESS NEXTSTGPOOL HIGHMIG LOWMIG MAXSCRATCH RECLAIM COLLOCATE REUSEDELAY CACHE",
        {"VOLUME"}};
}

static Class volumeClass()
{
    using enum IdOpKind;
    // The commands for an existing volume pass its name alone, without the pool. The pool is still
    // needed as the parent: DEFINE begins with it, and the SELECTs for present values compare it.
    return {{.name = "VOLUME",
             .title = ID_VOLUMES.number,
             .table = "VOLUMES",
             .keys = "VOLUME_NAME",
             .parentClasses = "STGPOOL",
             .parentColumns = "STGPOOL_NAME",
             .descriptions = "DEVCLASS_NAME,EST_CAPACITY_MB,PCT_UTILIZED,STATUS,ACCESS"},
            {form("DEFINE", ID_OP_NEW_VOLUME, constructor, "DEFINE VOLUME",
                  {oneOf(HD_STGPOOL_NAME, allPools, "$PARENT1"), newWord(HD_VOL_NAME, 255),
                   text("FORMATSIZE", HD_CAPACITY, 10)}),
             form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE VOLUME $OBJECTNAME"),
             form("CONTENT", ID_OP_CONTENT, forObject, "QUERY CONTENT $OBJECTNAME"),
             form("MOVE", ID_OP_MOVE, forObject, "MOVE DATA $OBJECTNAME", {choice("STGPOOL", HD_STGPOOL_NAME)}),
             form("VARYON", ID_OP_VARY_ON, forObject, "VARY ONLINE $OBJECTNAME"),
             form("VARYOFF", ID_OP_VARY_OFF, forObject, "VARY OFFLINE $OBJECTNAME"),
             form("AUDIT", ID_OP_AUDIT, forObject, "AUDIT VOLUME $OBJECTNAME", {choice("FIX", ID_REPAIR)}),
             form("RESTORE", ID_OP_RESTORE, forObject, "RESTORE VOLUME $OBJECTNAME"),
             form("DELETE", ID_OP_DELETE, forObject, "DELETE VOLUME $OBJECTNAME",
                  {choice("DISCARDDATA", ID_DISCARD_DATA)})},
            "ACCESS LOCATION"};
}

static Class deviceClass()
{
    using enum IdOpKind;
    // The setting MAXCAPACITY reads its present value from the column CAPACITY, and LIBRARY reads
    // it from LIBRARY_NAME. For a new class, settingOf lets DEVTYPE begin with FILE.
    return {{.name = "DEVCLASS",
             .title = ID_DEVICE_CLASSES.number,
             .table = "DEVCLASSES",
             .keys = "DEVCLASS_NAME",
             .descriptions = "DEVTYPE,FORMAT,CAPACITY,MOUNTLIMIT,DIRECTORY,LIBRARY_NAME"},
            {form("DEFINE", ID_OP_NEW_DEVICE_CLASS, constructor, "DEFINE DEVCLASS", {newWord(HD_DEVICE_CLASS, 30)}),
             form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE DEVCLASS $OBJECTNAME"),
             form("DELETE", ID_OP_DELETE, forObject, "DELETE DEVCLASS $OBJECTNAME")},
            "DEVTYPE FORMAT DIRECTORY MAXCAPACITY=CAPACITY MOUNTLIMIT LIBRARY=LIBRARY_NAME SERVERNAME"};
}

// ---- The server ----------------------------------------------------------------------------------------------------

static Class sessionClass()
{
    // The test for NULL is needed: in SQL a comparison of NULL with a text is not true, so
    // sessions without a platform would vanish from the list if only the second half stood there.
    return {{.name = "SESSION",
             .title = ID_SESSIONS.number,
             .table = "SESSIONS",
             .keys = "SESSION_ID",
             .where = "CLIENT_PLATFORM IS NULL OR CLIENT_PLATFORM<>'WebBrowser'", // these sessions end with their page
             .descriptions = "COMMMETHOD,STATE,WAIT_SECONDS,BYTES_SENT,BYTES_RECEIVED,CLIENT_PLATFORM,CLIENT_NAME"},
            {form("CANCEL", ID_OP_CANCEL, IdOpKind::forObject, "CANCEL SESSION $OBJECTNAME")}};
}

static Class processClass()
{
    // A process has just its number as the key, and CANCEL passes that number. There are no
    // settings, because no operation here creates or changes a process.
    return {{.name = "PROCESS",
             .title = ID_PROCESSES.number,
             .table = "PROCESSES",
             .keys = "PROCESS_NUM",
             .descriptions = "PROCESS,START_TIME,FILES_PROCESSED,BYTES_PROCESSED,STATUS"},
            {form("CANCEL", ID_OP_CANCEL, IdOpKind::forObject, "CANCEL PROCESS $OBJECTNAME")}};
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
            {form("DEFINE", ID_OP_NEW_SCRIPT, constructor, "DEFINE SCRIPT",
                  {newWord(HD_NAME, 30), newWord(HD_COMMAND, 1200)}),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE SCRIPT $OBJECTNAME"),
             form("LINE", ID_OP_LINE, forUnmanaged, "UPDATE SCRIPT $OBJECTNAME",
                  {newWord(HD_COMMAND, 1200), text("LINE", HD_LINE, 6)}),
             form("RUN", ID_OP_RUN, forObject, "RUN $OBJECTNAME"),
             form("DELETE", ID_OP_DELETE, forUnmanaged, "DELETE SCRIPT $OBJECTNAME")},
            "DESCRIPTION"};
}

// Serves the volumes of the database and of the recovery log. `name` is the class and also the
// object word of the commands, and with an "S" it is the table: "DBVOLUME" gives the table
// DBVOLUMES and the command DEFINE DBVOLUME.
static Class ownVolumeClass(const char* name, Message<> title)
{
    using enum IdOpKind;
    return {{.name = name,
             .title = title.number,
             .table = name + std::string("S"),
             .keys = "COPY1_NAME",
             .descriptions = "COPY1_STATUS,COPY2_NAME,COPY2_STATUS,AVAIL_SPACE_MB,ALLOC_SPACE_MB,FREE_SPACE_MB"},
            {form("DEFINE", ID_OP_NEW_VOLUME, constructor, std::string("DEFINE ") + name,
                  {newWord(HD_VOL_NAME, 255), text("FORMATSIZE", ID_MEGABYTES, 10)}),
             form("DELETE", ID_OP_DELETE, forObject, std::string("DELETE ") + name + " $OBJECTNAME")}};
}

// An operation for the whole class: the command names no object. extension("DB") is stored as the
// words EXTEND and DB, followed by a field for the number of megabytes.
static Operation extension(const char* what)
{
    return form("EXTEND", ID_OP_EXTEND, IdOpKind::forClass, std::string("EXTEND ") + what, {newWord(ID_MEGABYTES, 10)});
}

static Class databaseClass()
{
    using enum IdOpKind;
    // There is one database, so the class has no key columns and all its operations are for the
    // class. BACKUP gives FULL as the usual type, and complete then does not put the catalogue's
    // value in its place.
    return {{.name = "DATABASE", .title = ID_DATABASE.number, .table = "DB", .singleObject = true},
            {form("BACKUP", ID_OP_BACKUP, forClass, "BACKUP DB",
                  {choice("TYPE", ID_BACKUP_TYPE, "FULL"), choice("DEVCLASS", HD_DEVICE_CLASS)}),
             form("EXPIRE", ID_OP_EXPIRE, forClass, "EXPIRE INVENTORY"), extension("DB")}};
}

// Lists the settings that SET can change, without ranges, passwords and second names of settings.
static std::string allSettings()
{
    // Names to take out again after the catalogue has been read. A name that the catalogue does
    // not have does no harm here, since erase then does nothing.
    static constexpr std::string_view others[] = {"ACNT", "OBJECTRANGE", "SERVERPASSWORD"};
    // A set, so that the names come out in alphabetical order and a setting with several entries
    // in the catalogue is listed once.
    std::set<std::string> names;
    // A command SET added to the catalogue appears in the form without a change here, provided
    // that its entry has some rights. Such an entry must have an object, because the name is made
    // from it.
    for (const AdmCommandInfo& info : admCatalogue())
        if (info.verb == std::string_view("SET") && info.rights) names.insert(info.object);
    for (const std::string_view other : others) names.erase(std::string(other));
    std::string list = "(";
    for (const std::string& name : names) list += name + ",";
    return list + ")";
}

static Class statusClass()
{
    // The command is the verb alone, so the rights of this operation are those of the first SET
    // entry in the catalogue, whatever setting is chosen. The text of allSettings lives until the
    // end of the statement, and oneOf has copied it into the parameter by then.
    return {{.name = "STATUS", .title = ID_STATUS.number, .table = "STATUS", .singleObject = true},
            {form("SET", ID_OP_SETTING, IdOpKind::forClass, "SET",
                  {oneOf(ID_SETTING, allSettings().c_str()), newWord(ID_VALUE, 1025)})}};
}

static Class adminScheduleClass()
{
    using enum IdOpKind;
    // `type` goes into each operation of this class, since the commands for schedules are the same
    // as in scheduleClass and would otherwise concern client schedules.
    const IdOpParm type = fixed("TYPE", "ADMINISTRATIVE"),
                   mayChange = choice("ACTIVE", HD_SCHCMD_ACTIVE, // the only field that a managed server may change
                                      "SELECT ACTIVE FROM ADMIN_SCHEDULES WHERE SCHEDULE_NAME='$OBJECTNAME'");
    // UPDATE and START have the same title and command, one for unmanaged and one for managed
    // schedules. START must not be named UPDATE, or parmsOf would add all settings to its form.
    // The rights are given here because infoOf looks at verb and object only: it finds the same
    // catalogue entry for both types of schedules.
    return {{.name = "ADMINSCHEDULE",
             .title = ID_ADMIN_SCHEDULES.number,
             .table = "ADMIN_SCHEDULES",
             .keys = "SCHEDULE_NAME",
             .descriptions = "COMMAND,STARTDATE,STARTTIME,PERIOD,PERUNITS,ACTIVE"},
            {form("DEFINE", ID_OP_NEW_SCHEDULE, constructor, "DEFINE SCHEDULE", {newWord(HD_SCHEDULE_NAME, 30), type},
                  idSystem),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE SCHEDULE $OBJECTNAME", {type}, idSystem),
             form("START", ID_OP_CHANGE, forManaged, "UPDATE SCHEDULE $OBJECTNAME", {type, mayChange}, idSystem),
             form("DELETE", ID_OP_DELETE, forUnmanaged, "DELETE SCHEDULE $OBJECTNAME", {type}, idSystem)},
            "CMD=COMMAND ACTIVE DESCRIPTION STARTDATE STARTTIME DURATION DURUNITS PERIOD PERUNITS DAYOFWEEK "
            "EXPIRATION"};
}

static Class serverClass()
{
    using enum IdOpKind;
    // DEFINE SERVER and UPDATE SERVER take the password as the keyword SERVERPASSWORD, so name and
    // format of the positional word are changed. As a keyword it is then checked against the
    // catalogue.
    IdOpParm secret = password(HT_PASSWORD);
    secret.name = "SERVERPASSWORD";
    secret.format = IdFormat::keyword;
    // The class is SERVERS, while its commands have the object word SERVER. The name SERVER
    // belongs to a group in allGroups.
    return {{.name = "SERVERS",
             .title = ID_SERVERS.number,
             .table = "SERVERS",
             .keys = "SERVER_NAME",
             .descriptions = "HL_ADDRESS,LL_ADDRESS,LASTACC_TIME,DESCRIPTION",
             .link = "URL"},
            {form("DEFINE", ID_OP_NEW_SERVER, constructor, "DEFINE SERVER", {newWord(HD_SERVER_NAME, 64), secret}),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, "UPDATE SERVER $OBJECTNAME", {secret}),
             form("DELETE", ID_OP_DELETE, forUnmanaged, "DELETE SERVER $OBJECTNAME")},
            "HLADDRESS=HL_ADDRESS LLADDRESS=LL_ADDRESS DESCRIPTION URL"};
}

static Class libraryClass()
{
    using enum IdOpKind;
    // The settings serve both DEFINE and UPDATE. LIBTYPE and PRIMARYLIBMANAGER read their present
    // values from columns with other names. Drives are not among the contents: driveClass has the
    // library in its key and not as a parent.
    return {{.name = "LIBRARY",
             .isComplex = true,
             .title = ID_LIBRARIES.number,
             .table = "LIBRARIES",
             .keys = "LIBRARY_NAME",
             .descriptions = "LIBRARY_TYPE,SHARED"},
            {form("DEFINE", ID_OP_NEW, constructor, "DEFINE LIBRARY", {newWord(HD_LIBRARY, 30)}),
             form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE LIBRARY $OBJECTNAME"),
             form("DELETE", ID_OP_DELETE, forObject, "DELETE LIBRARY $OBJECTNAME")},
            "LIBTYPE=LIBRARY_TYPE SHARED AUTOLABEL RELABELSCRATCH RESETDRIVES PRIMARYLIBMANAGER=PRIMARY_LIB_MGR",
            {"LIBVOLUME"}};
}

static Class libraryVolumeClass()
{
    using enum IdOpKind;
    // CHECKIN and LABEL share this parameter and the next one, so that both forms ask for the
    // volumes in the same way.
    const IdOpParm search = choice("SEARCH", ID_SEARCH_LIBRARY, "YES");
    const IdOpParm volumes = text("VOLLIST", ID_VOLUMES, 1024);
    // CHECKIN and LABEL are constructors, because the volume is not in the library's list before
    // them. They take the library from the path and the volumes from VOLLIST. In UPDATE, UPPER
    // brings the present status into capitals, as the keyword's values are written here, for
    // example SCRATCH.
    return {
        {.name = "LIBVOLUME",
         .title = ID_LIBRARY_VOLUMES.number,
         .table = "LIBVOLUMES",
         .keys = "VOLUME_NAME",
         .parentClasses = "LIBRARY",
         .parentColumns = "LIBRARY_NAME",
         .descriptions = "STATUS,OWNER,LAST_USE,HOME_ELEMENT"},
        {form("CHECKIN", ID_OP_CHECKIN, constructor, "CHECKIN LIBVOLUME $PARENT1",
              {choice("STATUS", HD_LIBVOL_STATUS, "SCRATCH"), search, volumes, choice("CHECKLABEL", ID_CHECK_LABEL)}),
         form("LABEL", ID_OP_LABEL, constructor, "LABEL LIBVOLUME $PARENT1",
              {search, volumes, choice("LABELSOURCE", ID_LABEL_SOURCE), choice("CHECKIN", ID_OP_CHECKIN)}),
         form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE LIBVOLUME $PARENT1 $OBJECTNAME",
              {choice("STATUS", HD_LIBVOL_STATUS,
                      "SELECT UPPER(STATUS) FROM LIBVOLUMES WHERE VOLUME_NAME='$OBJECTNAME' AND "
                      "LIBRARY_NAME='$PARENT1'")}),
         form("CHECKOUT", ID_OP_CHECKOUT, forObject, "CHECKOUT LIBVOLUME $PARENT1 $OBJECTNAME",
              {choice("CHECKLABEL", ID_CHECK_LABEL), choice("REMOVE", ID_TO_PORT)})}};
}

static Class driveClass()
{
    using enum IdOpKind;
    // Two key columns make up the name, so the commands use $OBJECTNAME1 for the library and
    // $OBJECTNAME2 for the drive. The numbers follow the order in `keys`; a change of that order
    // would exchange the two words in UPDATE and DELETE.
    return {{.name = "DRIVE",
             .title = ID_DRIVES.number,
             .table = "DRIVES",
             .keys = "LIBRARY_NAME,DRIVE_NAME",
             .descriptions = "DEVICE_TYPE,ONLINE,DRIVE_STATE,VOLUME_NAME"},
            {form("DEFINE", ID_OP_NEW, constructor, "DEFINE DRIVE",
                  {oneOf(HD_LIBRARY, allLibraries), newWord(HD_DRIVE, 30)}),
             form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE DRIVE $OBJECTNAME1 $OBJECTNAME2"),
             form("DELETE", ID_OP_DELETE, forObject, "DELETE DRIVE $OBJECTNAME1 $OBJECTNAME2")},
            "ONLINE ELEMENT CLEANFREQUENCY=CLEAN_FREQ"};
}

static Class pathClass()
{
    using enum IdOpKind;
    // The names of source and destination do not identify a path alone. Types and library are the
    // keys 3 to 5 and go into the command as keywords, while keys 1 and 2 are positional words.
    const Parms which{fixed("SRCTYPE", "$OBJECTNAME3"), fixed("DESTTYPE", "$OBJECTNAME4"),
                      fixed("LIBRARY", "$OBJECTNAME5")};
    // The order of the five columns in `keys` sets the numbers in $OBJECTNAME1 to $OBJECTNAME5,
    // here and in `which`. DEFINE asks for the same five values, since no object exists yet, and
    // begins with a path from a server to a drive.
    return {{.name = "PATH",
             .title = ID_PATHS.number,
             .table = "PATHS",
             .keys = "SOURCE_NAME,DESTINATION_NAME,SOURCE_TYPE,DESTINATION_TYPE,LIBRARY_NAME",
             .descriptions = "DEVICE,ONLINE"},
            {form("DEFINE", ID_OP_NEW, constructor, "DEFINE PATH",
                  {newWord(HD_SOURCE_NAME, 64), newWord(HD_DESTINATION_NAME, 64),
                   choice("SRCTYPE", HD_SOURCE_TYPE, "SERVER"), choice("DESTTYPE", HD_DESTINATION_TYPE, "DRIVE"),
                   choice("LIBRARY", HD_LIBRARY)}),
             form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE PATH $OBJECTNAME1 $OBJECTNAME2", which),
             form("DELETE", ID_OP_DELETE, forObject, "DELETE PATH $OBJECTNAME1 $OBJECTNAME2", which)},
            "DEVICE ONLINE DIRECTORY"};
}

static Class moverClass()
{
    using enum IdOpKind;
    // Only the format changes here: the keyword is PASSWORD, the name that the parameter already
    // has.
    IdOpParm secret = password(HT_PASSWORD);
    secret.format = IdFormat::keyword;
    // DEFINE states the type NAS as a fixed keyword; UPDATE and DELETE find the data mover by its
    // name alone. USERID reads its present value from the column USER_NAME.
    return {{.name = "DATAMOVER",
             .title = ID_DATA_MOVERS.number,
             .table = "DATAMOVERS",
             .keys = "MOVER_NAME",
             .descriptions = "HL_ADDRESS,DATA_FORMAT,ONLINE"},
            {form("DEFINE", ID_OP_NEW, constructor, "DEFINE DATAMOVER",
                  {newWord(HD_MOVER_NAME, 64), fixed("TYPE", "NAS"), secret,
                   choice("DATAFORMAT", HD_STGPOOL_DATA_FORMAT, "NDMPDUMP")}),
             form("UPDATE", ID_OP_CHANGE, forObject, "UPDATE DATAMOVER $OBJECTNAME", {secret}),
             form("DELETE", ID_OP_DELETE, forObject, "DELETE DATAMOVER $OBJECTNAME")},
            "HLADDRESS=HL_ADDRESS LLADDRESS=LL_ADDRESS USERID=USER_NAME ONLINE"};
}

// The common form of classes with one key column and DESCRIPTION as their only setting.
// optionSetClass, profileClass and groupClass begin with it and then add to the result.
static Class describedClass(const char* name, Message<> title, const char* table, const char* key)
{
    using enum IdOpKind;
    // Joins verb and class name: begin("DEFINE") for CLOPTSET gives "DEFINE CLOPTSET". So `name`
    // must be a word that the commands know. A class that shall have another name gets it
    // afterwards, as in profileClass.
    const auto begin = [name](const char* verb) { return verb + std::string(" ") + name; };
    // The field for the new name has the title of the key column. The number fits into 16 bits
    // even if the column has no title, as idNoTitle is 23400.
    const Message<> label{static_cast<std::uint16_t>(idColumnTitle(table, key))};
    return {{.name = name, .title = title.number, .table = table, .keys = key, .descriptions = "DESCRIPTION"},
            {form("DEFINE", ID_OP_NEW, constructor, begin("DEFINE"), {newWord(label, 64)}),
             form("UPDATE", ID_OP_CHANGE, forUnmanaged, begin("UPDATE") + " $OBJECTNAME"),
             form("DELETE", ID_OP_DELETE, forUnmanaged, begin("DELETE") + " $OBJECTNAME")},
            "DESCRIPTION"};
}

static Class optionSetClass()
{
    Class set = describedClass("CLOPTSET", ID_OPTION_SETS, "CLOPTSETS", "OPTIONSET_NAME");
    // One column for each line, so the three values are joined: option X with number 3 and value Y
    // shows as "X (3)  Y".
    set.row.textLines = "SELECT OPTION_NAME||' ('||CAST(SEQNUMBER AS VARCHAR(10))||')  '||OPTION_VALUE FROM CLIENTOPTS "
                        "WHERE OPTIONSET_NAME='$OBJECTNAME'";
    // Option name and value are positional and follow the name of the set, in this order. FORCE is
    // a keyword, so its choices come from the catalogue.
    set.operations.push_back(
        form("ADD", ID_OP_INCLUDE, IdOpKind::forUnmanaged, "DEFINE CLIENTOPT $OBJECTNAME",
             {newWord(HD_OPTION_NAME, 64), newWord(HD_OPTION_VALUE, 1024), choice("FORCE", HD_FORCE)}));
    // A set can hold the same option several times under different sequence numbers. DISTINCT
    // therefore lists each name once, and the field SEQNUMBER tells which of the entries is meant.
    set.operations.push_back(
        form("TAKE", ID_OP_EXCLUDE, IdOpKind::forUnmanaged, "DELETE CLIENTOPT $OBJECTNAME",
             {oneOf(HD_OPTION_NAME, "SELECT DISTINCT OPTION_NAME FROM CLIENTOPTS WHERE OPTIONSET_NAME='$OBJECTNAME'"),
              text("SEQNUMBER", HD_SEQNUMBER, 10)}));
    return set;
}

static Class subscriptionClass()
{
    using enum IdOpKind;
    // The two operations for deleting have the same title but different commands: DELETE_MS passes
    // the profile, the first key, and DELETE_CM passes the subscriber, the second key. Their names
    // must differ, because idGetOp finds an operation by class and name.
    return {{.name = "SUBSCRIPTION",
             .title = ID_SUBSCRIPTIONS.number,
             .table = "SUBSCRIPTIONS",
             .keys = "PROFILE_NAME,SUBSCRIBER",
             .descriptions = "CONFIG_MANAGER,IS_CURRENT,LAST_UPDATE"},
            {form("DEFINE_MS", ID_OP_NEW, constructor, "DEFINE SUBSCRIPTION",
                  {newWord(HD_PROFILE_NAME, 30), choice("SERVER", HD_CONFIGMGR_NAME)}),
             form("DELETE_MS", ID_OP_DELETE, forObject, "DELETE SUBSCRIPTION $OBJECTNAME1",
                  {choice("DISCARDOBJECTS", ID_DISCARD_OBJECTS)}),
             form("DELETE_CM", ID_OP_DELETE, forObject, "DELETE SUBSCRIBER $OBJECTNAME2")}};
}

static Class profileClass()
{
    Class profile = describedClass("PROFILE", ID_PROFILES, "PROFILES", "PROFILE_NAME");
    // Shared by ADD and TAKE. The choices are given here, so complete still checks that the
    // command knows each keyword but leaves the lists as they are.
    const Parms objects{many("ADMINS", ID_ADMINS, "SELECT ADMIN_NAME FROM ADMINS"),
                        many("DOMAINS", ID_DOMAINS, allDomains),
                        many("ADSCHEDS", ID_ADMIN_SCHEDULES, "SELECT SCHEDULE_NAME FROM ADMIN_SCHEDULES"),
                        many("SCRIPTS", ID_SCRIPTS, "SELECT NAME FROM SCRIPT_NAMES"),
                        many("CLOPTSETS", ID_OPTION_SETS, "SELECT OPTIONSET_NAME FROM CLOPTSETS"),
                        many("SERVERS", ID_SERVERS, "SELECT SERVER_NAME FROM SERVERS")};
    // Renamed only after describedClass has built the commands, which therefore still say PROFILE.
    // allGroups must use the new name.
    profile.row.name = "PROFILE_CM";
    // Each line shows the type of an associated object and its name, with two blanks between them.
    profile.row.textLines = "SELECT CAST(ASSOC_OBJECT AS VARCHAR(30))||'  '||OBJECT_NAME FROM PROF_ASSOCIATIONS WHERE "
                            "PROFILE_NAME='$OBJECTNAME'";
    profile.operations.push_back(
        form("ADD", ID_OP_INCLUDE, IdOpKind::forObject, "DEFINE PROFASSOCIATION $OBJECTNAME", objects));
    profile.operations.push_back(
        form("TAKE", ID_OP_EXCLUDE, IdOpKind::forObject, "DELETE PROFASSOCIATION $OBJECTNAME", objects));
    return profile;
}

// The tables have a row for each node of a group.
static Class groupClass(const char* name, const char* member, Message<> title, const char* key)
{
    // `name` is also the table, so class, table and command word are the same, for example
    // NODEGROUP.
    Class group = describedClass(name, title, name, key);
    // describedClass has set "DESCRIPTION", so the result is "DESCRIPTION,NODE_NAME". The list of
    // objects thus shows a group together with the node of each row.
    group.row.descriptions += ",NODE_NAME";
    // The columns that describe the group as a whole. NODE_NAME is left out, as it differs from
    // row to row; the text lines list the nodes instead.
    group.row.attributes = key + std::string(",DESCRIPTION,CHG_TIME,CHG_ADMIN");
    // The test for NULL leaves out a row that names no node, which would give an empty line. ORDER
    // BY 1 sorts by the single column of the result.
    group.row.textLines = std::string("SELECT NODE_NAME FROM ") + name + " WHERE " + key +
                          "='$OBJECTNAME' AND NODE_NAME IS NOT NULL ORDER BY 1";
    // Begins with a blank, because the verb is put in front of it: for node groups "DEFINE" + rest
    // is "DEFINE NODEGROUPMEMBER $OBJECTNAME".
    const std::string rest = std::string(" ") + member + " $OBJECTNAME";
    const Parms node{newWord(HD_NODE_NAME, 64)};
    group.operations.push_back(form("ADD", ID_OP_ASSOCIATE, IdOpKind::forObject, "DEFINE" + rest, node));
    group.operations.push_back(form("TAKE", ID_OP_DISSOCIATE, IdOpKind::forObject, "DELETE" + rest, node));
    return group;
}

// Builds the definitions anew at each call. Classes refer to each other by name, in `contents`, in
// `parentClasses` and in allGroups, and nothing in the storing routines compares these names, so a
// renamed class must be changed in all these places.
static std::vector<Class> allClasses()
{
    // The classes at the end are written out here, as they have no settings. MOUNT has no table at
    // all: its page shows the output of a command. ACTIVITYLOG and EVENT have no operations.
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
            groupClass("NODEGROUP", "NODEGROUPMEMBER", ID_NODE_GROUPS, "NODEGROUP_NAME"),
            groupClass("COLLOCGROUP", "COLLOCMEMBER", ID_COLLOC_GROUPS, "COLLOCGROUP_NAME"),
            {{.name = "MOUNT", .title = ID_MOUNTS.number, .openAction = "QUERY MOUNT"}},
            {{.name = "RECOVERYLOG", .title = ID_RECOVERY_LOG.number, .table = "LOG", .singleObject = true},
             {extension("LOG")}},
            {{.name = "ACTIVITYLOG",
              .title = ID_ACTIVITY_LOG.number,
              .table = "ACTLOG",
              .keys = "DATE_TIME",
              .where = "MSGNO NOT IN (405,8590)",   // messages about connections would hide the rest
              .descriptions = "MESSAGE,NODENAME"}}, // clients' messages do not name the node
            {{.name = "EVENT",
              .title = ID_EVENTS.number,
              .table = "EVENTS",
              .keys = "SCHEDULED_START,SCHEDULE_NAME",
              .descriptions = "NODE_NAME,STATUS,REASON,COMPLETED"}}};
}

static std::vector<Group> allGroups()
{
    using enum IdMember;
    // The main group holds groups and the four others hold classes. OCCUPANCY, BACKUPGROUP,
    // ARCHIVEGROUP, ASSOCIATION and LIBVOLUME are in no group; they are reached through the
    // contents of the class above them.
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

// ---- Storing the definitions ---------------------------------------------------------------------------------------

// A SELECT for the object's present value.
static std::string present(const IdClass& ofClass, std::string value, const std::string& none)
{
    // A column without a value would leave the field empty, so `none` takes its place: for
    // EXPIRATION the expression is COALESCE(CAST(EXPIRATION AS VARCHAR(30)),'NEVER'). The cast
    // makes both parts texts, whatever type the column has.
    if (!none.empty()) value = "COALESCE(CAST(" + value + " AS VARCHAR(30)),'" + none + "')";
    // `between` is WHERE for the first condition and AND for all later ones, across both calls of
    // `add`. Without any key or parent columns the SELECT has no WHERE at all.
    std::string select = "SELECT " + value + " FROM " + ofClass.table, between = " WHERE ";
    // Adds one condition for each column, with the markers numbered from 1 in each call. For the
    // setting ACCESS of a volume the result is SELECT ACCESS FROM VOLUMES WHERE
    // VOLUME_NAME='$OBJECTNAME1' AND STGPOOL_NAME='$PARENT1'. Even a single key gets the number 1.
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

// Makes the field for one keyword in `settings`. A form for changes begins with the object's
// present value, read by a SELECT; a form for a new object begins with the special value, if there
// is one. complete later refines the field from the catalogue.
static IdOpParm settingOf(const IdClass& ofClass, std::string_view setting, bool isChange)
{
    struct Special {
        std::string_view keyword;
        const char *choices, *usual, *none; // usual: for new objects; none: shown when nothing is set
    };
    // Keywords that need more than the catalogue gives. The condition for NEXTSTGPOOL keeps a pool
    // from being offered as its own successor. The last entry has no keyword and matches every
    // setting, so it must stay last: entries behind it would not be reached.
    static constexpr Special specials[] = {
        {"NEXTSTGPOOL", "SELECT STGPOOL_NAME FROM STGPOOLS WHERE POOLTYPE='PRIMARY' AND STGPOOL_NAME<>'$OBJECTNAME'",
         "", ""},
        {"COLLOCATE", "(NO,GROUP,NODE,FILESPACE)", "", ""},
        {"DEVTYPE", "", "FILE", ""},
        {"ACTIVE", "", "YES", ""},
        {"EXPIRATION", "", "", "NEVER"},
        {"", "", "", ""}};
    const std::size_t end = setting.find('=');
    // "EMAILADDRESS=EMAIL_ADDRESS" is split at the equals sign. "CONTACT" has none: substr(0,
    // npos) and substr(0) both give the whole word, so keyword and column are the same.
    const std::string keyword(setting.substr(0, end)), column(setting.substr(end + 1)); // npos + 1 is 0
    const auto isIt = [&](const Special& one) { return one.keyword.empty() || one.keyword == keyword; };
    // The result needs no test for the end, because the entry without a keyword matches at the
    // latest.
    const Special& special = *std::find_if(std::begin(specials), std::end(specials), isIt);
    // The field is a list only if the table above has choices; otherwise it begins as a text, and
    // complete may still make it a list. The length 512 holds unless the catalogue's value begins
    // with a digit.
    return {.name = keyword,
            .input = *special.choices ? IdInput::list : IdInput::text,
            .value = special.choices,
            .length = 512,
            .usual = isChange ? present(ofClass, column, special.none) : special.usual,
            .title = idColumnTitle(ofClass.table, column)};
}

// Puts the parameters into the order of the command line. For UPDATE NODE these are UPDATE, NODE
// and $OBJECTNAME, then a keyword for each setting from DOMAIN to URL.
static Parms parmsOf(const Class& ofClass, const Operation& operation)
{
    // The name of the operation decides and not its command: several operations run an UPDATE
    // command but are meant to show only their own fields.
    const bool isChange = operation.name == std::string_view("UPDATE");
    Parms parms;
    std::string_view command = operation.command;
    for (std::string_view one = strNextWord(command); !one.empty(); one = strNextWord(command)) {
        const std::string word(one);
        // A marker becomes the value of a parameter GIVEN, so that it can be filled in later. A
        // fixed word is stored as the name of a literal without a value. Both are positional, so
        // complete leaves them alone.
        parms.push_back(one.starts_with('$') ? given(word) : IdOpParm{.name = word, .format = IdFormat::positional});
    }
    // These come before the settings, because some of them are positional words whose place in the
    // command counts.
    parms.insert(parms.end(), operation.parms.begin(), operation.parms.end());
    if (!isChange && operation.kind != IdOpKind::constructor) return parms;
    std::string_view settings = ofClass.settings;
    for (std::string_view one = strNextWord(settings); !one.empty(); one = strNextWord(settings))
        parms.push_back(settingOf(ofClass.row, one, isChange));
    return parms;
}

static const AdmCommandInfo& infoOf(std::string_view command) // for a verb alone: the first command with this verb
{
    // strNextWord takes the word off the front of `command`, so the second call gives the second
    // word. The order of the two declarations must stay.
    const std::string_view verb = strNextWord(command), object = strNextWord(command);
    const auto isIt = [&](const AdmCommandInfo& info) {
        // An entry without an object matches whatever the second word is. This lets "RUN
        // $OBJECTNAME" find RUN, where the second word is a marker and no part of the command's
        // name.
        return verb == info.verb && (!info.object || object.empty() || object == info.object);
    };
    // The routine returns a reference to an entry, so admCatalogue must give a view of entries
    // that outlast this call and not a container that holds them itself.
    const auto catalogue = admCatalogue();
    const auto found = std::find_if(catalogue.begin(), catalogue.end(), isIt);
    // Catches a definition above whose command is not in the catalogue; without the check the next
    // line would read past the last entry.
    KORB_CHECK(found != catalogue.end(), "IDDEF001");
    return *found;
}

static std::uint8_t rightsFor(const AdmCommandInfo& info)
{
    // Ordinary and unrestricted authority for policy lead to the same right, and so they do for
    // storage. The difference is kept in idInFull.
    static constexpr std::pair<int, IdRight> all[] = {{needsSystem, idSystem},
                                                      {needsPolicy | needsAllPolicy, idPolicy},
                                                      {needsStorage | needsAllStorage, idStorage},
                                                      {needsOperator, idOperator},
                                                      {needsAnalyst, idAnalyst}};
    std::uint8_t rights = 0;
    // Rights add up, and each of them is enough for the operation: a command for policy or
    // operators gives 2 + 16 = 18.
    for (const auto& [needed, right] : all)
        if (info.rights & needed) rights |= right;
    // For example, a command that needs unrestricted storage authority gets 4 + 128 = 132.
    if (info.rights & (needsAllPolicy | needsAllStorage)) rights |= idInFull;
    // A command without any of these needs is open to every administrator. The result is thus not
    // 0, the value that stands for "as in the catalogue" in an Operation.
    return rights ? rights : std::uint8_t{idAnybody};
}

static std::string choicesOf(const AdmKeywordInfo& keyword) // empty: the choices cannot be listed
{
    // The words on the left are those that the catalogue uses for a kind of object in place of a
    // list of values. For a kind without an entry here the form gets no list of choices.
    static constexpr std::pair<std::string_view, const char*> kinds[] = {
        {"domain", allDomains},
        {"pool", allPools},
        {"node", allNodes},
        {"library", allLibraries},
        {"class", "SELECT DEVCLASS_NAME FROM DEVCLASSES WHERE DEVTYPE IS NOT NULL"},
        {"server", "SELECT SERVER_NAME FROM SERVERS"},
        {"set", "SELECT OPTIONSET_NAME FROM CLOPTSETS"}};
    for (const auto& [kind, select] : kinds)
        if (kind == keyword.value) return select;
    // A list such as "(YES,NO)" is used as it stands. Ranges and other descriptions give an empty
    // text, so the field remains one that is typed in.
    return *keyword.value == '(' ? keyword.value : "";
}

// Completes a keyword's parameter from the catalogue of commands.
static void complete(IdOpParm& parm, const AdmCommandInfo& info)
{
    // The name must be the full keyword as the catalogue has it, since the comparison knows no
    // abbreviations.
    const auto isIt = [&parm](const AdmKeywordInfo& keyword) { return keyword.name == parm.name; };
    const auto known = std::find_if(info.keywords.begin(), info.keywords.end(), isIt);
    KORB_CHECK(known != info.keywords.end(), "IDDEF002"); // the command would refuse the keyword

    const bool isNumber = *known->value >= '0' && *known->value <= '9'; // "1..9999|NOLIMIT"
    // Replaces the length set before, both the 512 of a setting and a length given to text.
    if (isNumber && parm.input == IdInput::text) parm.length = 10;
    const std::string choices = choicesOf(*known);
    // A value already there stays: the text of a fixed keyword, or choices that the definitions
    // above chose themselves. Without choices there is nothing more to fill in.
    if (!parm.value.empty() || choices.empty()) return;
    // This must come before the next line. A text field that becomes a list there keeps its empty
    // usual value, so the form does not show the catalogue's value as if it were set for the
    // object.
    if (parm.input == IdInput::list && parm.usual.empty()) parm.usual = known->usual;
    // A keyword that takes several values stays a text, because a list would let the user choose
    // just one.
    if (parm.input == IdInput::text && !known->takesMany) parm.input = IdInput::list;
    // `value` remains empty for the text fields that are left, since it would hold choices and
    // they have none.
    if (parm.input != IdInput::text) parm.value = choices;
}

static TbRc defineOperation(TmTxnDesc* txn, const Class& of, std::uint32_t sequence, const Operation& operation)
{
    const std::string& ofClass = of.row.name;
    const AdmCommandInfo& info = infoOf(operation.command);
    // Rights in the definition win over the catalogue. This matters where the catalogue's entry
    // covers more than this operation, as with the two types of schedules.
    const std::uint8_t rights = operation.rights ? operation.rights : rightsFor(info);
    const IdClassOp row{ofClass, sequence, operation.name, operation.kind, operation.title.number, rights, {}, {}};
    if (const TbRc rc = idClassOps.insert(txn, row)) return rc;
    std::uint32_t place = 0;
    // Each parameter is a copy, as it is changed before it is stored.
    for (IdOpParm parm : parmsOf(of, operation)) {
        // Positional parameters have names such as WORD or GIVEN that are no keywords of the
        // command, so the check in complete would fail for them.
        if (parm.format == IdFormat::keyword) complete(parm, info);
        parm.ofClass = ofClass;
        parm.operation = operation.name;
        // Counts from 0 over all parameters, fixed words included, so that the command can be put
        // together in this order.
        parm.sequence = place++;
        if (const TbRc rc = idOpParms.insert(txn, parm)) return rc;
    }
    return tbOk;
}

// Stores a class with its contents and operations. The first failing insert ends it and its code
// goes up to idInit, which then does not end the transaction with success.
static TbRc defineClass(TmTxnDesc* txn, const Class& one)
{
    if (const TbRc rc = idClasses.insert(txn, one.row)) return rc;
    std::uint32_t sequence = 0;
    // Contents are numbered from 1, whereas operations and the members of groups are numbered from
    // 0. The numbers serve to order a list.
    for (const char* const content : one.contents)
        if (const TbRc rc = idClassContents.insert(txn, {one.row.name, ++sequence, content})) return rc;
    sequence = 0;
    for (const Operation& operation : one.operations)
        if (const TbRc rc = defineOperation(txn, one, sequence++, operation)) return rc;
    return tbOk;
}

static TbRc defineGroup(TmTxnDesc* txn, const Group& group)
{
    // Each group is stored with isUnchanged set, but idInit looks at the flag of the main group
    // only.
    if (const TbRc rc = idGroups.insert(txn, {group.name, group.title.number, {}, {}, true})) return rc;
    std::uint32_t sequence = 0;
    for (const auto& [name, type] : group.members)
        if (const TbRc rc = idGroupMembers.insert(txn, {group.name, sequence++, name, type})) return rc;
    return tbOk;
}

static TbRc idDefineAll(TmTxnDesc* txn)
{
    // Classes and groups are stored in one transaction, the caller's. idInit ends it only if all
    // inserts went well.
    for (const Class& one : allClasses())
        if (const TbRc rc = defineClass(txn, one)) return rc;
    for (const Group& group : allGroups())
        if (const TbRc rc = defineGroup(txn, group)) return rc;
    return tbOk;
}

int idInit()
{
    if (!options.webInterface) return 0;
    TmTxn txn(HERE);
    IdGroup main;
    // The main group stands for the whole set of definitions: if it is found, the others are taken
    // to be there too.
    int rc = idGetGroup(txn, idMainGroup, main);
    const bool areThere = rc == tbOk;
    // Definitions that no administrator has touched are replaced at each start, so that those of
    // the present server program take effect. If the flag is off, rc stays tbOk, nothing is
    // deleted, and the transaction ends without a change.
    if (areThere && main.isUnchanged) {
        const TbRc cleared = idDeleteAll(txn);
        // A successful deletion leads to the same state as a first start, so rc becomes tbNotFound
        // and the next step stores everything. If the deletion failed, its code stays and nothing
        // is stored.
        rc = cleared ? cleared : int{tbNotFound};
    }
    // Reached with tbNotFound on a first start and after the deletion above. With another error
    // from reading, nothing is stored, because definitions may be there that cannot be read at the
    // moment.
    if (rc == tbNotFound) rc = idDefineAll(txn);
    if (rc == tbOk) rc = txn.end();
    // The message appears if no main group was found or read and a step failed. A failure while
    // present definitions are being replaced gives no message here.
    if (rc && !areThere) outMsgf(HT_RUN_IDL); // browsers can still give commands
    // Runs whether or not the definitions could be stored, and the result is 0 in each case, so a
    // failure here does not stop the start of the server.
    htServeBrowsers();
    return 0;
}
