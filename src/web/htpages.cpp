// Pages of groups, classes and objects.
#include <algorithm>

#include "messages/web.h"
#include "output/outmsg.h"
#include "web/htpages.h"

// Gathers what the queries of objects need: who asks, the path of parents from the page's context,
// and its view. `object` stays empty for a list and for the only object of a class.
static IdPlace placeOf(const HtPage& page, const std::string& object = {})
{
    return {page.visitor.administrator(), object, htContext2ParentList(page.at), page.at.view};
}

// Appends the parts of an object's name to the title. std::exchange yields ": " for the first part
// and leaves ", " for the others, so "Node" with the parts A and B becomes "Node: A, B".
std::string htTitleFor(std::string title, const std::string& object)
{
    const char* between = ": ";
    if (!object.empty())
        for (const std::string& key : idSplitName(object)) title += std::exchange(between, ", ") + key;
    return title;
}

// ---- Parts of pages ------------------------------------------------------------------------------------------------

void htWriteHelp(HtPage& page, std::string file)
{
    if (file.empty()) return;
    // The ending must be added before the name is converted for the URL. "volume" leads to
    // "/file/volume.html", while "volume.txt" keeps its own ending.
    if (file.find('.') == std::string::npos) file += ".html";
    page.html << "<p>";
    page.link(page.url("/file/" + htConvertToURLFormat(file)), outGetMsgText(HT_HELP));
    page.html << "</p>";
}

void htWriteEntries(HtPage& page, const HtContext& above, const std::vector<IdEntry>& entries)
{
    // Indexed by the numeric value of IdEntry::type, so the order here must follow that
    // enumeration. A new kind of entry needs an element here, or the index below runs past the
    // end.
    static constexpr HtType types[] = {HtType::group, HtType::ofClass, HtType::task};
    page.html << "<ul>";
    for (const IdEntry& entry : entries) {
        page.html << "<li>";
        page.link(above.with(types[static_cast<int>(entry.type)], entry.name), idTitle(entry.title, entry.name));
        page.html << "</li>";
    }
    page.html << "</ul>";
}

namespace
{
// An operation that is offered only while a column of its object has this value.
struct InState {
    std::string_view operation, column, value;
};
} // namespace
// isOffered() lets the first row that matches both the operation and a column of the object
// decide. Two rows for the same operation and column would therefore not act as alternatives.
static constexpr InState inStates[] = {{"ACTION", "NODETYPE", "CLIENT"},
                                       {"LOCK", "LOCKED", "NO"},
                                       {"UNLOCK", "LOCKED", "YES"},
                                       {"VARYON", "STATUS", "OFFLINE"},
                                       {"VARYOFF", "STATUS", "ONLINE"}};

// Decides by the state of one object whether a button makes sense. With LOCKED at YES, UNLOCK
// passes and LOCK does not. An operation without a row in inStates, or whose column the object
// lacks, is offered.
static bool isOffered(const IdClassOp& operation, const IdAttributes& attributes)
{
    if (operation.kind == (attributes.isManaged ? IdOpKind::forUnmanaged : IdOpKind::forManaged)) return false;
    // The value may be null, which equals no text, so the operation is then left out.
    for (const InState& one : inStates)
        for (const IdAttributes::Value& is : attributes.values)
            if (one.operation == operation.name && one.column == is.column) return is.value == one.value;
    return true;
}

// Writes the buttons for a class if `object` is empty, otherwise for that object. False means only
// that the query failed; having nothing to offer is a success.
static bool writeOperations(HtPage& page, TmTxnDesc* txn, const std::string& ofClass, const std::string& object,
                            const IdAttributes& attributes = {})
{
    std::vector<IdClassOp> operations;
    const IdWho who{page.visitor.administrator(), object, htFindObject(page.at, "NODE")};
    if (idClassQueryOps(txn, ofClass, who, operations) != tbOk) return false;
    // On the page of a class object.empty() is true, which drops the operations on objects. On the
    // page of an object it is false, which drops those on the class.
    std::erase_if(operations, [&](const IdClassOp& one) {
        return idIsObjectOp(one.kind) == object.empty() || !isOffered(one, attributes);
    });
    // The emptiness of the path is tested first because last() is dereferenced. In the set ACTIVE
    // only COPY remains, and the note links to the list of sets, one step up.
    if (const HtContext set = page.at.upTo("POLICYSET"); !set.path.empty() && set.last()->name == "ACTIVE") {
        std::erase_if(operations, [](const IdClassOp& one) { return one.name != "COPY"; });
        page.html << "<p>" << ID_ACTIVE_SET << " ";
        page.link(set.without(1), outGetMsgText(ID_POLICY_SETS));
        page.html << "</p>";
    }
    // Stands after the note on the active set, so that the note appears even when no button is
    // left.
    if (operations.empty()) return true;
    page.html << "<p>";
    static constexpr std::string_view ending[] = {"DELETE", "REMOVE", "RESTORE"}; // RESTORE marks a volume as destroyed
    for (const IdClassOp& operation : operations) {
        page.html << "<a class=\"button";
        // The class attribute is still open here, hence the leading space; the quotation mark that
        // closes it comes with the href.
        if (std::find(std::begin(ending), std::end(ending), operation.name) != std::end(ending)) page.html << " ending";
        page.html << "\" href=\"" << page.url(page.at.with(HtType::operation, operation.name)) << "\">"
                  << idTitle(operation.title, operation.name) << "</a>";
    }
    page.html << "</p>";
    return true;
}

// ---- Groups --------------------------------------------------------------------------------------------------------

static void htGroupPage(HtPage& page, TmTxnDesc* txn)
{
    const std::string name = page.at.path.empty() ? idMainGroup : page.at.last()->name;
    IdGroup group;
    std::vector<IdEntry> members;
    // Any code but zero is a failure. A missing main group means that the definitions have not
    // been loaded, so it gets a message of its own instead of the page for missing things.
    if (const TbRc rc = idGetGroup(txn, name, group)) {
        if (rc != tbNotFound || !page.at.path.empty()) return htErrorPage(page, rc == tbNotFound);
        return htMessagePage(page, ID_MAIN_GROUP, HT_RUN_IDL);
    }
    // Queried before page.begin(), because htErrorPage() can only add its text once the page has
    // begun.
    if (idGetGroupMembers(txn, name, members) != tbOk) return htErrorPage(page);
    page.begin(idTitle(group.title, name));
    htWriteHelp(page, group.help);
    if (page.at.path.empty()) return htDashboard(page, txn);
    htWriteEntries(page, page.at, members);
}

// ---- Classes -------------------------------------------------------------------------------------------------------

// The path of an object in the list, which is the page of its class or of a task.
static HtContext contextOf(const HtPage& page, const std::string& ofClass, const IdObjects& objects,
                           const IdObject& object)
{
    // Replaces the last step of the path, a class or task, with a pair of class and object for
    // each parent and then the object's own pair. Two parents thus add six steps.
    HtContext context = page.at.without(1);
    for (std::size_t i = 0; i < object.parents.size() && i < objects.parentClasses.size(); i++)
        context = context.with(HtType::ofClass, objects.parentClasses[i])
                      .with(HtType::object, idJoinName({object.parents[i]}));
    return context.with(HtType::ofClass, ofClass).with(HtType::object, object.name);
}

static constexpr std::string_view classOfServers = "SERVERS";

// Whether the URL of a node or server can be a link. The owner of a node can set its URL to any text.
static bool isWebAddress(std::string_view text) { return text.starts_with("http://") || text.starts_with("https://"); }

// Writes the link to a client or a server. Over enciphered connections, links to servers lead through this server,
// which adds a token for the sign-on.
static void writeAddress(HtPage& page, const std::string& ofClass, const std::string& name, const std::string& address)
{
    // The form is needed only for an enciphered address of a server on an enciphered connection.
    // In every other case a plain link does.
    if (ofClass != classOfServers || !address.starts_with("https://") || !page.output.isEnciphered())
        return page.link(address, address);
    // Needs a page that was begun with leadsToServers, as the pages of this class are. The form
    // sends the server's name, not its address.
    page.beginForm("/SERVERLINK");
    page.html << "<input type=\"hidden\" name=\"SERVER\" value=\"" << name << "\"><button class=\"link\">" << address
              << "</button></form>";
}

// Writes the column headings as links that sort the list. A web proxy cannot pass on the order, and gets only text.
static void writeHeadings(HtPage& page, const IdObjects& objects)
{
    int column = 0;
    for (const IdHeading& heading : objects.headings) {
        HtView view = page.at.view;
        const std::string number = std::to_string(++column);
        // Columns count from 1. If the list is sorted by "2", the heading of column 2 leads to
        // "-2", and from there back to "2"; column 3 leads to "3".
        view.order = (view.order == number ? "-" : "") + number;
        // A new order makes the old position meaningless, so the list starts again at its first
        // object.
        view.skip = 0;
        if (heading.isNumber)
            page.html << "<th class=\"number\">";
        else
            page.html << "<th>";
        if (page.visitor.proxy.empty())
            page.link(page.url(page.at, view), heading.text);
        else
            page.html << heading.text;
        page.html << "</th>";
    }
}

// Leaves the cell open: the caller writes the content and "</td>". The value serves only to choose
// the style, and must match an element of `bad` exactly, including case.
void htBeginCell(HtPage& page, std::string_view value, std::string_view kind)
{
    static constexpr std::string_view bad[] = {"Failed",  "Failed - no restart", "Missed",    "Severed",
                                               "OFFLINE", "UNAVAILABLE",         "DESTROYED", "ERROR"};
    page.html << "<td class=\"" << kind;
    if (value == "-") page.html << " none";
    if (std::find(std::begin(bad), std::end(bad), value) != std::end(bad)) page.html << " failed";
    page.html << "\">";
}

static void writeCell(HtPage& page, const IdHeading& heading, const std::string& value)
{
    // A heading that is both a number and a time counts as a number.
    htBeginCell(page, value, heading.isNumber ? "number" : heading.isTime ? "time" : "text");
    if (heading.isShare && value != "-")
        page.share(value);
    else
        htWriteMessages(page, value);
    page.html << "</td>";
}

// An empty name is shown as "-", since a link without text could not be clicked.
static void writeLink(HtPage& page, const HtContext& to, const std::string& name)
{
    page.html << "<td>";
    page.link(to, name.empty() ? "-" : name);
    page.html << "</td>";
}

// Finds the operation that each row of a list can offer directly. It exists only if the class has
// exactly one for objects; none, several or a failed query all give nothing, and the list just
// lacks that column.
static std::optional<IdClassOp> onlyOperation(HtPage& page, TmTxnDesc* txn, const std::string& ofClass)
{
    std::vector<IdClassOp> operations;
    if (idClassQueryOps(txn, ofClass, {page.visitor.administrator(), {}, htFindObject(page.at, "NODE")}, operations) !=
        tbOk)
        return {};
    std::erase_if(operations, [](const IdClassOp& one) { return !idIsObjectOp(one.kind); });
    return operations.size() == 1 ? std::optional(operations.front()) : std::nullopt;
}

static void writeObjects(HtPage& page, const std::string& ofClass, const IdObjects& objects,
                         const std::optional<IdClassOp>& operation)
{
    // One row with a web address is enough for the column. Every row then gets a cell, empty if
    // need be, so that the columns stay aligned.
    const bool hasLinks = std::any_of(objects.rows.begin(), objects.rows.end(),
                                      [](const IdObject& object) { return isWebAddress(object.link); });
    page.html << "<div class=\"wide\"><table><tr>";
    writeHeadings(page, objects);
    if (hasLinks) page.html << "<th>" << HT_LINK_TO << "</th>";
    if (operation) page.html << "<th></th>";
    page.html << "</tr>\n";
    for (const IdObject& object : objects.rows) {
        const HtContext context = contextOf(page, ofClass, objects, object);
        // From the page of a task, an object opens with the same task at the end of its path. The
        // links to parents and to the operation use `context`, which has no task.
        const HtContext to = page.at.endsIn(HtType::task) ? context.with(HtType::task, page.at.last()->name) : context;
        // Moves along with the cells of a row. The headings must therefore come in the order
        // parents, keys, descriptions, with at least as many elements as the row has cells of
        // these kinds.
        const IdHeading* heading = objects.headings.data();
        page.html << "<tr>";
        // Each level takes two steps of the path. With two parents, the first link drops four
        // steps and ends at the outer parent; the second drops two and ends at the inner one.
        for (std::size_t i = 0; i < object.parents.size(); i++, heading++)
            writeLink(page, context.without(2 * (object.parents.size() - i)), object.parents[i]);
        // Events have no page of their own, so their keys are plain cells.
        for (const std::string& key : object.keys) {
            if (objects.areEvents)
                writeCell(page, *heading, key);
            else
                writeLink(page, to, key);
            heading++;
        }
        for (const std::optional<std::string>& value : object.descriptions)
            writeCell(page, *heading++, value.value_or("-"));
        if (hasLinks) page.html << "<td>";
        // The first key serves as the server's name, so a row with a web address must have at
        // least one key.
        if (isWebAddress(object.link)) writeAddress(page, page.at.last()->name, object.keys.front(), object.link);
        if (hasLinks) page.html << "</td>";
        if (operation)
            writeLink(page, context.with(HtType::operation, operation->name),
                      idTitle(operation->title, operation->name));
        page.html << "</tr>\n";
    }
    page.html << "</table></div>";
}

static void writeTurns(HtPage& page, bool hasMore) // links to the pages before and after this one
{
    HtView before = page.at.view, next = page.at.view;
    // Subtracts at most what is there, so the position stops at 0 even if it is no multiple of
    // idMostObjects.
    before.skip -= std::min(before.skip, idMostObjects);
    next.skip += idMostObjects;
    page.html << "<p>";
    if (page.at.view.skip > 0) page.link(page.url(page.at, before), outGetMsgText(HT_PREV_STEP));
    page.html << " ";
    if (hasMore) page.link(page.url(page.at, next), outGetMsgText(HT_NEXT_STEP));
    page.html << "</p>";
}

// Writes the search form unless it would be of little use: 19 objects without a search or further
// pages get none, 20 do. After a search it stays even if nothing was found, so that the text can
// be changed.
void htWriteSearch(HtPage& page, const IdObjects& objects)
{
    constexpr std::size_t shortList = 20;
    const HtView& view = page.at.view;
    if (!page.visitor.proxy.empty()) return;
    if (!objects.areEvents && view.find.empty() && !objects.hasMore && objects.rows.size() < shortList) return;
    // The address carries no view. Order and position are thus dropped, and the result of a search
    // starts at its first page.
    page.html << "<form class=\"search\" action=\"" << page.url(page.at) << "\">";
    page.beginField(outGetMsgText(HT_SEARCH));
    // fieldId() names the field begun last, so beginField() must come first for the label to
    // belong to this input.
    page.html << "<input id=\"" << page.fieldId() << "\" name=\"find\" value=\"" << view.find << "\">";
    page.endField();
    if (objects.areEvents) {
        page.beginField(outGetMsgText(HT_DAY));
        page.html << "<input type=\"date\" id=\"" << page.fieldId() << "\" name=\"day\" value=\"" << view.day << "\">";
        page.endField();
    }
    page.html << "<button>" << HT_SEARCH << "</button></form>";
}

void htListObjects(HtPage& page, const std::string& ofClass, const IdObjects& objects,
                   const std::optional<IdClassOp>& operation)
{
    if (objects.rows.empty())
        page.paragraph(HT_NO_OBJECTS_FOUND);
    else
        writeObjects(page, ofClass, objects, operation);
    // Also written below an empty list if objects were skipped, so that a way back remains.
    if (objects.hasMore || page.at.view.skip > 0) writeTurns(page, objects.hasMore);
}

static void htObjectPage(HtPage& page, TmTxnDesc* txn, const IdClass& ofClass, const std::string& object);

// Shows the form of a class that consists of one operation, in place of a list. Must be called
// before `page` has begun, because the form is a page of its own on the same output.
static void openOperation(HtPage& page, TmTxnDesc* txn, const std::string& ofClass)
{
    std::vector<IdClassOp> operations;
    if (idClassQueryOps(txn, ofClass, {page.visitor.administrator(), {}, {}}, operations) != tbOk)
        return htErrorPage(page);
    if (operations.empty()) return htMessagePage(page, HT_NO_AUTH, HT_NO_AUTH_INFO);
    // The context of a page is const, so the longer path needs a new HtPage. Its destructor ends
    // the page on return.
    HtPage form(page.output, page.visitor, page.at.with(HtType::operation, operations.front().name));
    htOperationPage(form, txn);
}

static constexpr std::string_view changing[] = {"SESSION", "PROCESS", "MOUNT", "DRIVE"}; // classes with live pages

// Takes the transaction itself, not its descriptor, because it ends it before the command of the
// class runs.
static void htClassPage(HtPage& page, TmTxn& txn)
{
    IdClass ofClass;
    IdObjects objects;
    if (const TbRc rc = idClassQuery(txn, page.at.last()->name, ofClass)) return htErrorPage(page, rc == tbNotFound);
    if (ofClass.singleOperation) return openOperation(page, txn, ofClass.name);
    if (ofClass.singleObject) return htObjectPage(page, txn, ofClass, {});
    // A class with an openAction has no list from the database: htShowQuery() gets that action
    // instead, and search and paging are left out.
    const bool hasObjects = ofClass.openAction.empty();
    // Has to precede page.begin(), so that a failure can still become an error page with its own
    // status.
    if (hasObjects && idClassQueryObjects(txn, ofClass, placeOf(page), objects) != IdRc::ok) return htErrorPage(page);

    page.begin(idTitle(ofClass.title, ofClass.name), {.leadsToServers = ofClass.name == classOfServers});
    htWriteHelp(page, ofClass.classHelp);
    if (!writeOperations(page, txn, ofClass.name, {})) return htErrorPage(page);
    if (hasObjects) htWriteSearch(page, objects);
    // The live part begins below the buttons and the search form, so it holds only the list or the
    // result of the command.
    const bool isLive = std::find(std::begin(changing), std::end(changing), ofClass.name) != std::end(changing);
    if (isLive) page.beginLive();
    if (hasObjects) htListObjects(page, ofClass.name, objects, onlyOperation(page, txn, ofClass.name));
    // onlyOperation() above is the last to use the transaction. Further queries for this page
    // belong before this line.
    txn.abort(); // the class's command can take long
    if (!hasObjects) htShowQuery(page, ofClass.openAction);
    if (isLive) page.endLive();
}

// ---- Objects -------------------------------------------------------------------------------------------------------

static void writeAttributes(HtPage& page, const std::string& ofClass, const std::string& object,
                            const IdAttributes& attributes)
{
    page.html << "<div class=\"wide facts\"><table>";
    for (const IdAttributes::Value& one : attributes.values) {
        // A null value becomes "-", which htBeginCell() then marks as none.
        const std::string value = one.value.value_or("-");
        page.html << "<tr><th>" << one.heading << "</th>";
        htBeginCell(page, value);
        // Only the column URL can become a link, and only with a web address; otherwise the value
        // is written as text.
        if (one.column == "URL" && isWebAddress(value))
            writeAddress(page, ofClass, object, value);
        else
            page.html << value;
        page.html << "</td></tr>\n";
    }
    page.html << "</table></div>";
    if (attributes.lines.empty()) return;
    page.html << "<h2>" << HT_LINES << "</h2><pre>";
    for (const std::string& line : attributes.lines) page.html << line << "\n";
    page.html << "</pre>";
}

// An empty name stands for the only object of its class.
static void htObjectPage(HtPage& page, TmTxnDesc* txn, const IdClass& ofClass, const std::string& object)
{
    IdAttributes attributes;
    std::vector<IdEntry> contents;
    // Both queries run before the page begins, so a missing object can still be answered as such.
    const IdRc rc = idObjectQueryAttrs(txn, ofClass, placeOf(page, object), attributes);
    if (rc != IdRc::ok) return htErrorPage(page, rc == IdRc::notFound);
    if (ofClass.isComplex && idClassQueryContents(txn, ofClass.name, contents) != tbOk) return htErrorPage(page);

    page.begin(htTitleFor(idTitle(ofClass.title, ofClass.name), object),
               {.leadsToServers = ofClass.name == classOfServers});
    htWriteHelp(page, ofClass.objectHelp);
    // The path of an only object ends in its class, which is dropped so that the entries take its
    // place. For a named object they are added below it.
    if (!contents.empty()) htWriteEntries(page, object.empty() ? page.at.without(1) : page.at, contents);
    // The attributes just read let isOffered() choose between pairs such as VARYON and VARYOFF.
    if (!writeOperations(page, txn, ofClass.name, object, attributes)) return htErrorPage(page);
    writeAttributes(page, ofClass.name, object, attributes);
}

static void openObject(HtPage& page, TmTxnDesc* txn)
{
    IdClass ofClass;
    // An object makes sense only directly after its class, whose name the next line takes from the
    // step before the last.
    if (!page.at.endsIn(HtType::ofClass, 1)) return ht404Page(page);
    if (const TbRc rc = idClassQuery(txn, page.at.last(1)->name, ofClass)) return htErrorPage(page, rc == tbNotFound);
    htObjectPage(page, txn, ofClass, page.at.last()->name);
}

// Chooses the page by the last step of the path. All queries of one page share the transaction
// opened here.
void htElementPage(HtPage& page)
{
    TmTxn txn(HERE);
    // Must come before the switch, which dereferences last(). An empty path is the main page.
    if (page.at.path.empty()) return htGroupPage(page, txn);
    // Without a default, compilers can warn when a new HtType has no case here.
    switch (page.at.last()->type) {
    case HtType::group:
        return htGroupPage(page, txn);
    case HtType::ofClass:
        return htClassPage(page, txn);
    case HtType::object:
        return openObject(page, txn);
    case HtType::operation:
        return htOperationPage(page, txn);
    case HtType::task:
        return htTaskPage(page, txn);
    }
}
