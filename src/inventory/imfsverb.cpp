/*
 * Turns a filespace row into the answer to a client's query, with the fields common to both forms
 * first and the others only in the long form.
 */
#include "inventory/imfsverb.h"

#include "session/verbs/verbs.h"

VerbBuilder imDescribeFilespace(const Filespace& fs, bool isLong)
{
    using namespace vb::FSQryRespEnhanced; // VB_FSQryResp has the same first fields
    VerbBuilder verb(isLong ? VB_FSQryRespEnhanced : VB_FSQryResp);
    // Clients get 0 or noDate for columns that are unset.
    verb.set(name, fs.name)
        .set(fsId, fs.id)
        .set(fsType, fs.type)
        .set(fsInfo, std::as_bytes(std::span(fs.info)))
        .set(dirDelimiter, fs.delimiter.value_or(0))
        .set(codePage, fs.nameCode.value_or(0))
        .set(backupStart, fs.backupStart.value_or(noDate))
        .set(backupEnd, fs.backupEnd.value_or(noDate))
        .set(occupancy, fs.occupancy)
        .set(capacity, fs.capacity);
    // An unset renamePrompt goes out as 1, while the other unset numbers go out as 0.
    if (isLong)
        verb.set(imageDate, fs.imageDate.value_or(noDate))
            .set(renameNoPrompt, static_cast<std::uint8_t>(fs.renamePrompt.value_or(1)))
            .set(deleteDate, fs.deletionDate.value_or(noDate))
            .set(maxPath, fs.longestPath.value_or(0))
            .set(objCount, fs.objectCount.value_or(0));
    return verb;
}
