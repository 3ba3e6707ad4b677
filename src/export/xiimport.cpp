// The import's loop: calls each record's registered handler.
#include <algorithm>

#include "command/names.h"
#include "export/xi_private.h"
#include "kernel/bytes.h"
#include "kernel/pkthread.h"
#include "messages/command.h"
#include "messages/export.h"
#include "output/format.h"
#include "output/trace.h"

// ---- Records -------------------------------------------------------------------------------------------------------

XiRc XiRecords::readHeader()
{
    // A header that nextData has read but not used is kept for the next call.
    if (hasHeader) return xiOk;
    if (const XiRc rc = input.read(header)) return rc;
    // The length counts the header itself. A smaller value would make the remainder in readRest
    // negative, so it is refused here.
    if (header[3] != xiMagic || be16(&header[0]) < header.size() || be16(&header[0]) > xiLongestRecord) {
        outMsgf(XI_NO_MAGIC, parms.command, static_cast<int>(header[3]));
        return xiInternal;
    }
    hasHeader = true;
    return xiOk;
}

XiRc XiRecords::readRest()
{
    hasHeader = false;
    bytes.resize(be16(&header[0]));
    std::copy(header.begin(), header.end(), bytes.begin());
    return input.read(std::span(bytes).subspan(header.size()));
}

// Passes over data records, so a handler need not read all data of its object.
XiRc XiRecords::readNext()
{
    do {
        if (const XiRc rc = readHeader()) return rc;
        if (const XiRc rc = readRest()) return rc;
    } while (type() == XiType::data);
    return xiOk;
}

static bool isObject(XiType type)
{
    return type == XiType::archive || type == XiType::backup || type == XiType::spaceManaged;
}

// Reads up to the first object or the trailer, that record included. None of the object's data is
// read yet, so nextData can go on from the input once the records in ahead are used up.
XiRc XiRecords::readDefinitions()
{
    do {
        if (const XiRc rc = parms.whyStop()) return rc;
        if (const XiRc rc = readNext()) return rc;
        ahead.push_back(bytes);
    } while (!isObject(type()) && type() != XiType::trailer);
    return xiOk;
}

XiRc XiRecords::next()
{
    if (ahead.empty()) return readNext();
    bytes = std::move(ahead.front());
    ahead.pop_front();
    return xiOk;
}

// Gives the next data of the present object; an empty piece with xiOk is its end. The piece points
// into bytes, so the next read, and already this one, overwrites the record that was there.
XiRc XiRecords::nextData(std::span<const std::byte>& piece)
{
    piece = {};
    if (const XiRc rc = readHeader()) return rc;
    // The header belongs to the next record and stays pending, as hasHeader is still set.
    if (static_cast<XiType>(header[2]) != XiType::data) return xiOk;
    if (const XiRc rc = readRest()) return rc;
    piece = std::span(bytes).subspan(xiRecordHeader);
    // An empty data record would look like the end of the object, so it is an error.
    if (!piece.empty()) return xiOk;
    outMsgf(XI_NO_MAGIC, parms.command, static_cast<int>(XiType::data));
    return xiInternal;
}

// ---- Handlers of records -------------------------------------------------------------------------------------------

static std::vector<const XiRecordRow*>& allRows()
{
    // Created at the first call, so rows can be registered while other static objects are still
    // being set up.
    static std::vector<const XiRecordRow*> rows;
    return rows;
}

// Keeps pointers, not copies: the rows must live as long as the import can run.
void xiRegisterRecords(std::span<const XiRecordRow> rows)
{
    for (const XiRecordRow& row : rows) allRows().push_back(&row);
}

static const XiRecordRow* findRow(XiType type)
{
    for (const XiRecordRow* const row : allRows())
        if (row->type == type) return row;
    return nullptr;
}

static XiRc readStreamHeader(XiImport& import)
{
    static constexpr Message<Text, Text, Text, Text> told[] = {XI_IMPORT_SERVER_HEADER, XI_IMPORT_POLICY_HEADER,
                                                               XI_IMPORT_ADMIN_HEADER, XI_IMPORT_NODE_HEADER};
    XiParms& parms = import.parms;
    XiHeader header;
    // The stream's own version is not known yet, so the header is read with this program's. Later
    // records can use streamVersion.
    if (!xiHeaderLayout.get(import.records.record(), xiVersion, header)) return xiInternal;
    if (header.version > xiVersion) {
        outMsgf(XI_VERSION_TOO_NEW, header.version);
        return xiTooNew;
    }
    if (header.version < xiOldestVersion) {
        outMsgf(XI_VERSION_TOO_OLD, header.version);
        return xiInternal;
    }
    // Checked before kind serves as an index for the message and the stream kind.
    if (header.kind >= std::size(told)) {
        outMsgf(XI_INV_EXPORT_KIND);
        return xiInternal;
    }
    parms.streamVersion = header.version;
    parms.streamKind = xiStreamKinds[header.kind];
    parms.streamDate = header.made;
    outMsgf(told[header.kind], parms.command, header.server, fmtDateStr(header.made), fmtTimeStr(header.made));
    return xiOk;
}

static XiRc readTrailer(XiImport& import)
{
    XiTrailer trailer;
    if (!xiTrailerLayout.get(import.records.record(), import.parms.streamVersion, trailer)) return xiInternal;
    TRACE(XI, "Completion code in trailer record is %d.\n", trailer.result);
    if (trailer.result == XiTrailer::isIncomplete) {
        outMsgf(XI_SOURCE_INCOMPLETE, import.parms.command);
        import.parms.isIncomplete = true;
    }
    // A suspended source matters only to an import that can be restarted; otherwise the trailer
    // counts as a normal end.
    return trailer.result == xiSuspended && import.parms.isRestartable ? xiSuspended : xiOk;
}

// ---- The loop ------------------------------------------------------------------------------------------------------

// Handles a record of file data. After a failure the rest of the transaction is skipped.
static XiRc readFile(XiImport& import, const XiRecordRow& row)
{
    if (import.receiveFailure) return xiOk;
    const XiRc rc = row.read(import);
    // Only a failed object within a transaction is held back in receiveFailure. Other errors go to
    // the caller and end the loop.
    if (!rc || !import.isInTxn || !isObject(row.type)) return rc;
    TRACE(XI, "IMPORT: Data receive error %d\n", rc);
    import.receiveFailure = rc;
    return xiOk;
}

static XiRc readRecord(XiImport& import, bool& isOver)
{
    const XiParms& parms = import.parms;
    const XiType type = import.records.type();
    const XiRecordRow* const row = findRow(type);
    const bool isWanted =
        row && row->kinds & xiIn(parms.kind) && (!row->isFileData || parms.fileData != XiFileData::none);
    isOver = type == XiType::trailer || (isObject(type) && !isWanted); // no definitions come after the first object
    if (type == XiType::trailer) return readTrailer(import);
    if (isWanted) {
        TRACE(XI, "IMPORT: %s\n", row->name);
        return row->isFileData ? readFile(import, *row) : row->read(import);
    }
    // A known record that is not wanted is passed over. An unknown type is an error, unless it
    // ended the loop above.
    if (row || isOver) return xiOk;
    outMsgf(XI_INV_RECORD_TYPE, static_cast<int>(type));
    return xiInternal;
}

static XiRc readAll(XiImport& import)
{
    XiParms& parms = import.parms;
    if (const XiRc rc = import.input.open()) return rc;
    // Such an input sends its definitions before they are handled, so they are taken in first.
    if (import.input.sendsAhead())
        if (const XiRc rc = import.records.readDefinitions()) return rc;
    if (const XiRc rc = import.records.next()) return rc;
    if (import.records.type() != XiType::header) {
        outMsgf(XI_INV_RECORD_TYPE, static_cast<int>(import.records.type()));
        return xiInternal;
    }
    if (const XiRc rc = readStreamHeader(import)) return rc;
    parms.bytes += import.records.record().size();
    for (bool isOver = false; !isOver;) {
        // An administrator's rights were revoked, and are granted by the next records: a cancel waits for these.
        const XiType last = import.records.type();
        // The range relies on the order of the values in XiType.
        const bool mayLackRights = (last >= XiType::admin && last <= XiType::analystAuthority) ||
                                   last == XiType::accessAuthority || last == XiType::ownerAuthority;
        // A stop leaves the loop only between transactions. Within one, a cancel becomes the
        // receive failure below, and readFile then passes over further file records.
        if (const XiRc rc = parms.whyStop(); rc && !import.isInTxn && !mayLackRights) return rc;
        if (parms.isCancelled() && !import.receiveFailure) import.receiveFailure = xiCancelled;
        if (const XiRc rc = import.records.next()) return rc;
        if (const XiRc rc = readRecord(import, isOver)) return rc;
    }
    return xiOk;
}

XiRc xiImportStream(XiParms& parms, XiInput& input)
{
    const auto process = static_cast<int>(parms.process = pkGetThreadContext().process);
    outMsgf(XI_PROCESS_STARTED_CONSOLE, parms.command, parms.administrator, process);
    XiRecords records(input, parms);
    XiImport import{parms, records, input};
    // All names asked for start out as missing; those still in the set at the end are reported
    // below.
    for (const auto* const list :
         {&parms.domains, &parms.nodes, &parms.admins, &parms.filespaces, &parms.uniFilespaces})
        import.missing.merge(admNames(*list).names);
    XiRc rc = readAll(import);
    // Both ends run after a failure, too, and may change the result. Files are ended before
    // definitions.
    if (import.files) rc = import.files->end(rc);
    if (import.definitions) rc = import.definitions->end(rc);
    // If filespaces were chosen, finding only their node is not enough: at least one filespace
    // must have been counted.
    const bool hasWanted = parms.choosesFilespaces() ? parms.counts[xiFilespaces] > 0 : import.hasFound;
    if (!rc && parms.server.empty() && !hasWanted) {
        outMsgf(ADM_NO_MATCH, parms.command);
        parms.isIncomplete = true;
    }
    if (rc) import.missing.clear(); // the rest of the stream may have them
    for (const std::string& name : import.missing) outMsgf(XI_NOT_IN_EXPORT, parms.command, name);
    if (!import.missing.empty()) parms.isIncomplete = true;
    // Comes after the checks above, since they can still mark the import as incomplete.
    xiTellSummary(parms, rc);
    outMsgf(XI_PROCESS_ENDED_CONSOLE, parms.command, parms.administrator, process);
    xiNoteActivity(parms, rc);
    return rc;
}

bool xiImportVolumes(XiParms& parms)
{
    const std::unique_ptr<XiInput> input = xiOpenVolumes(parms);
    const XiRc rc = xiImportStream(parms, *input);
    // A repeat is suggested only if filespaces were imported, none was renamed and dates were not
    // made relative.
    const bool canRepeat = parms.counts[xiFilespaces] && parms.renamed.empty() && !parms.datesRelative;
    if ((rc || parms.isIncomplete) && !parms.preview && canRepeat) outMsgf(XI_REPEAT, parms.command);
    return xiTellOutcome(parms, rc);
}
