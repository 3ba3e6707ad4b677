// Loads the tables of contents of images. The files of all images become rows of one table, as if each image were a
// backup of them.
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "kernel/unicode.h"
#include "movement/toc/toc_private.h"
#include "movement/toc/tocformat.h"

// Makes an object and its position in the image from one file. `like` is a copy of what all files
// of the image have in common, so it can be changed and moved here.
static ImRc addFile(TocSession& session, ImTocObject like, const TocFile& file, std::uint64_t& lastId)
{
    like.type = file.isDirectory ? ImObject::directory : ImObject::file;
    // Both parts of the name get the tag, as the names in these tables are Unicode.
    like.high = file.path + std::string(unicodeTag);
    like.low = file.name + std::string(unicodeTag);
    like.info = tocInfoOf(file);
    like.place1 = file.number;
    like.place2 = file.position;
    // Made before the insertion, which moves `like` away. It uses lastId + 1 as the id of the new
    // object, so the two rows fit together only if the insertion gives out that id.
    const ObjectPosition inImage{lastId + 1, like.image, like.inserted};
    if (const ImRc rc = insertTempTocObject(session.tables, std::move(like), {file.tokenPath, file.token}, lastId))
        return rc;
    session.entries++;
    return imInsertTempObjectPosition(*session.tables.positions, inImage);
}

// Goes from the stored table to the image it describes, and takes the id and dates of the image
// for all its files.
static ImRc findImage(TmTxnDesc* txn, const TocRequest& request, std::uint64_t contents, ImTocObject& like)
{
    ImAttributePair pair;
    Date deactivated;
    if (const ImRc rc = imGetObjAttrPair(txn, {request.node, request.fs, contents}, ImObject::tableOfContents, pair))
        return rc;
    like.image = pair.object;
    const ImRc rc = imGetBackupDates(txn, pair.object, like.inserted, deactivated);
    like.deactivated = deactivated;
    return rc;
}

// The filespace is looked up first, so no tables are made if that fails. All images of the request
// belong to this one filespace.
static ImRc begin(TmTxnDesc* txn, TocSession& session)
{
    Filespace fs;
    if (const ImRc rc = imGetFsDefinition(txn, session.request.node, session.request.fs, fs)) return rc;
    if (const ImRc rc = imCreateShownTables(session.tables)) return rc;
    return imAddShownFs(session.tables, fs);
}

TocRc tocLoadImages(TocSession& session)
{
    const TocReporter teller = tocReporterOf(session);
    TmTxn txn(HERE);
    if (const ImRc rc = begin(txn, session)) return teller.tellReading(rc);
    // Shared by all images: the ids go on from one image to the next and do not start again.
    std::uint64_t lastId = 0;
    for (auto at = session.contents.rbegin(); at != session.contents.rend(); ++at) { // the newest first
        const std::uint64_t contents = *at;
        ImTocObject like{session.request.node, session.request.fs};
        if (const ImRc rc = findImage(txn, session.request, contents, like)) return teller.tellReading(rc);
        TocRecords records;
        // A failure is reported here and becomes a TocRc. This stops the reading, and
        // tocReadStored() passes it on without a second message.
        records.takeFile = [&](const TocFile& file) {
            return teller.tellReading(addFile(session, like, file, lastId));
        };
        if (const TocRc rc = tocReadStored(session.storage, contents, teller, records)) return rc;
    }
    // All images are read with the same storage session, which ends after the last one.
    bfEndRtrv(session.storage);
    return tocOk;
}

// Gives the files of one stored table to `take` until it returns false. Stopping early is a
// success; a table that is read to its end without any object gives tocEmpty.
TocRc tocReadToc(std::uint64_t contents, const std::string& nodeName, const std::string& filespace, OutStreamDesc* out,
                 const std::function<bool(const TocFile&)>& take)
{
    BfSession storage;
    TocRecords records;
    bool isWanted = true;
    records.takeFile = [&](const TocFile& file) {
        isWanted = take(file);
        // tocCancelled only serves to stop the reading here. The result is replaced below, as
        // `isWanted` shows where it came from.
        return isWanted ? tocOk : tocCancelled;
    };
    const TocRc rc = tocReadStored(storage, contents, {out, nodeName, filespace}, records);
    // An early stop is tested first, because `rc` is not tocOk in that case.
    return !isWanted ? tocOk : rc || records.objects ? rc : tocEmpty;
}
