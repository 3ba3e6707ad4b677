// The definitions of the web interface: groups, classes of objects, their operations, and tasks of several operations.
// Names are in capitals, titles are message numbers.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "db/table.h"
#include "web/htcontext.h"

// ---- The tables ----------------------------------------------------------------------------------------------------

inline constexpr const char* idMainGroup = "MAIN";
inline constexpr std::uint32_t idNoTitle = 23400;

enum class IdMember : std::uint8_t { group = 0, ofClass = 1, task = 2 }; // fixed: stored
enum class IdTaskStep : std::uint8_t { operation = 0, task = 1 };        // fixed: stored
enum class IdFormat : std::uint8_t { keyword = 0, positional = 1 };      // fixed: stored
enum class IdOpKind : std::uint8_t {                                     // fixed: stored
    forClass = 0,
    forObject = 1,
    constructor = 2,
    forManaged = 10,
    forUnmanaged = 11,
};
constexpr bool idIsObjectOp(IdOpKind kind) { return kind != IdOpKind::forClass && kind != IdOpKind::constructor; }
enum class IdInput : std::uint8_t { // fixed: stored
    literal = 0,
    text = 1,
    list = 2,
    radio = 3,
    onOff = 4,
    password = 5,
    multiList = 6,
    command = 7, // ends one command and begins the next
    textLines = 8,
    information = 9,
};
enum IdRight : std::uint8_t { // fixed: stored; an administrator needs only one of them
    idSystem = 1,
    idPolicy = 2,
    idStorage = 4,
    idAnalyst = 8,
    idOperator = 16,
    idSelf = 32, // for the administrator that the object describes
    idOwner = 64,
    idInFull = 128, // policy and storage authority must be unrestricted
    idAnybody = 255,
};

struct IdGroup {
    std::string name{};
    std::uint32_t title = idNoTitle;
    std::string icon{}, help{};
    bool isUnchanged = false; // in the main group: no administrator has changed any definition
};
struct IdGroupMember {
    std::string group{};
    std::uint32_t sequence = 0;
    std::string name{};
    IdMember type = IdMember::group;
};
struct IdClass {
    std::string name{};
    bool isComplex = false; // contains other classes
    std::uint32_t title = idNoTitle;
    std::string table{};                                                // of the SELECT language
    std::string keys{}, parentClasses{}, parentColumns{}, attributes{}; // lists with commas
    std::string where{};
    std::string classIcon{}, objectIcon{};
    bool singleObject = false, singleOperation = false;
    std::string openAction{}; // a command whose output the page shows
    std::string textLines{};
    std::string descriptions{}; // columns that the list of objects shows
    std::string classHelp{}, objectHelp{}, link{};
};
struct IdClassContent {
    std::string container{};
    std::uint32_t sequence = 0;
    std::string name{};
};
struct IdClassOp {
    std::string ofClass{};
    std::uint32_t sequence = 0;
    std::string name{};
    IdOpKind kind = IdOpKind::forObject;
    std::uint32_t title = idNoTitle;
    std::uint8_t rights = idAnybody; // IdRight
    std::string icon{}, help{};
};
struct IdOpParm {
    std::string ofClass{}, operation{};
    std::uint32_t sequence = 0;
    std::string name{};
    IdInput input = IdInput::literal;
    std::string value{}; // a text, a list in parentheses, or a SELECT that finds the choices
    std::uint32_t length = 0;
    std::string usual{}; // what the field holds at first: a text or a SELECT
    IdFormat format = IdFormat::keyword;
    std::uint32_t title = idNoTitle;
};
struct IdTask {
    std::string name{};
    std::uint32_t title = 0;
    std::string ofClass{}, icon{};
    std::uint32_t intro = 0; // 0: none
    std::string help{};
};
struct IdTaskMember {
    std::string task{};
    std::uint32_t sequence = 0;
    std::string name{};
    IdTaskStep type = IdTaskStep::operation;
};

extern const Table<IdGroup> idGroups;
extern const Table<IdGroupMember> idGroupMembers;
extern const Table<IdClass> idClasses;
extern const Table<IdClassContent> idClassContents;
extern const Table<IdClassOp> idClassOps;
extern const Table<IdOpParm> idOpParms;
extern const Table<IdTask> idTasks;
extern const Table<IdTaskMember> idTaskMembers;

// Start step. With the option WEBINTERFACE, this routine serves browsers, and stores the definitions that come with the
// server. If an administrator has changed any definition, all stored definitions stay.
int idInit();
[[nodiscard]] TbRc idDeleteAll(TmTxnDesc* txn);
[[nodiscard]] TbRc idKeepAll(TmTxnDesc* txn); // marks the definitions as changed

// Finds the next sequence number of a list. `key`: the columns before it in the table's key.
template <typename Row, typename... Key>
[[nodiscard]] TbRc idNextSequence(TmTxnDesc* txn, const Table<Row>& table, std::uint32_t& sequence, const Key&... key)
{
    TbRc rc;
    sequence = 0;
    for (const Row& last : table.scanBackwards(txn, rc, key...)) {
        sequence = last.sequence + 1;
        break;
    }
    return rc;
}

std::vector<std::string> idList(std::string_view list); // items of a text with commas

bool idIsManagedServer(TmTxnDesc* txn); // whether this server gets objects from a configuration manager

// ---- Finding definitions -------------------------------------------------------------------------------------------

// Each routine reads a definition.
[[nodiscard]] TbRc idGetGroup(TmTxnDesc* txn, std::string_view name, IdGroup& group);
[[nodiscard]] TbRc idClassQuery(TmTxnDesc* txn, std::string_view name, IdClass& found);
[[nodiscard]] TbRc idTaskQuery(TmTxnDesc* txn, std::string_view name, IdTask& task);
[[nodiscard]] TbRc idGetOp(TmTxnDesc* txn, std::string_view ofClass, std::string_view name, IdClassOp& operation);

struct IdEntry { // a group, a class or a task
    IdMember type{};
    std::string name{};
    std::uint32_t title = idNoTitle;
};
// Find the members of a group, and the classes in a class, that are shown on this server.
[[nodiscard]] TbRc idGetGroupMembers(TmTxnDesc* txn, std::string_view group, std::vector<IdEntry>& members);
[[nodiscard]] TbRc idClassQueryContents(TmTxnDesc* txn, std::string_view container, std::vector<IdEntry>& classes);

struct IdWho {
    std::string administrator;
    std::string object;
    std::string node; // the node on the page's path
};
[[nodiscard]] TbRc idClassQueryOps(TmTxnDesc* txn, std::string_view ofClass, const IdWho& who,
                                   std::vector<IdClassOp>& operations);

// ---- Objects -------------------------------------------------------------------------------------------------------

using IdNames = std::vector<std::string>;
// An object's name is its keys with commas between them. A comma or backslash within a key has a backslash before it.
std::string idJoinName(const IdNames& keys);
IdNames idSplitName(std::string_view name);

// idExecSQL runs a SELECT with the rights of this administrator. `take` answers false to end it. False: the SELECT has
// failed.
using IdRow = std::vector<std::optional<std::string>>;
[[nodiscard]] bool idExecSQL(TmTxnDesc* txn, const std::string& administrator, const std::string& statement,
                             const std::function<bool(const IdRow&)>& take);

inline constexpr std::size_t idMostObjects = 500; // on one page
struct IdPlace {                                  // an object or a whole class, and who looks at it
    std::string administrator;
    std::string object; // empty: the class
    IdNames parents;    // the objects above it, the outermost first
    HtView view{};
};
// Fills in $OBJECTNAME, $OBJECTNAME2, $PARENT1 and the like. Empty: a name is missing, or does not fit into the SELECT.
std::optional<std::string> idSubstituteNames(std::string_view text, const IdPlace& place);

struct IdObject {
    IdNames parents; // empty: the page's path names them
    std::string name;
    IdNames keys;
    IdRow descriptions;
    std::string link;
};
struct IdHeading {
    std::string text;
    bool isNumber = false, isTime = false;
    bool isShare = false; // a percentage of used space
};
struct IdObjects {
    IdNames parentClasses;
    std::vector<IdHeading> headings; // of parents, keys and descriptions
    std::vector<IdObject> rows;
    bool hasMore = false;
    bool areEvents = false; // events have no pages of their own
};
enum class IdRc { ok, notFound, failed };
[[nodiscard]] IdRc idClassQueryObjects(TmTxnDesc* txn, const IdClass& ofClass, const IdPlace& place,
                                       IdObjects& objects);

struct IdAttributes {
    struct Value {
        std::string column, heading;
        std::optional<std::string> value;
    };
    std::vector<Value> values;
    std::vector<std::string> lines;
    bool isManaged = false; // the object came with a profile
};
[[nodiscard]] IdRc idObjectQueryAttrs(TmTxnDesc* txn, const IdClass& ofClass, const IdPlace& place,
                                      IdAttributes& attributes);

struct IdField { // of the form of an operation
    IdOpParm parm;
    std::vector<std::string> choices{};
    std::string usual{};
};
[[nodiscard]] IdRc idOpQueryParms(TmTxnDesc* txn, const IdClassOp& operation, IdPlace place,
                                  std::vector<IdField>& fields);

// About tables of the SELECT language, named "KORB.NODES" or "NODES".
bool idTableExists(std::string_view table);
bool idColumnsExist(std::string_view table, const IdNames& columns);
std::uint32_t idColumnTitle(std::string_view table, std::string_view column); // idNoTitle: it has none
bool idIsSelect(std::string_view text);
