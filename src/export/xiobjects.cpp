/*
 * Maps the records of exported objects, and two answers of the importing server, to their bytes in
 * a stream, and translates the codes in them. Each layout pairs byte offsets with members of a
 * row; XiLayout walks the same table to write and to read, so both servers must agree on it. The
 * functions below turn object and group types into stream codes and back, and find the counters
 * and messages for a kind of copy. They keep no state between calls. Offsets and codes are part of
 * the stream format, so changing one makes existing streams unreadable.
 */
#include "export/xiobjects.h"

#include "kernel/bytes.h"
#include "messages/export.h"

// ---- Layouts -------------------------------------------------------------------------------------------------------

static constexpr bool asBytes = true;

// A text takes four bytes of the fixed part, two for its offset and two for its length, and a Date
// takes seven. The reductions in the last list add up: each entry whose version is above that of
// the stream applies. At version 14 the fixed part has 78 - 1 - 5 = 72 bytes, so key at 72 and
// cipher at 76 are neither written nor read, and the row keeps what it had there. A new field
// therefore belongs at the end, with an entry of its own.
const XiLayout<XiArchiveRecord> xiArchiveRecords{XiType::archive,
                                                 78,
                                                 {{4, &XiArchiveRecord::node},
                                                  {8, &XiArchiveRecord::filespace},
                                                  {12, &XiArchiveRecord::type},
                                                  {13, &XiArchiveRecord::high, asBytes},
                                                  {17, &XiArchiveRecord::low, asBytes},
                                                  {21, &XiArchiveRecord::copyGroup},
                                                  {25, &XiArchiveRecord::managementClass},
                                                  {29, &XiArchiveRecord::owner},
                                                  {33, &XiArchiveRecord::description, asBytes},
                                                  {37, &XiArchiveRecord::info, asBytes},
                                                  {41, &XiArchiveRecord::size},
                                                  {49, &XiArchiveRecord::id},
                                                  {57, &XiArchiveRecord::inserted},
                                                  {64, &XiArchiveRecord::attribute},
                                                  {65, &XiArchiveRecord::retention},
                                                  {72, &XiArchiveRecord::key, asBytes},
                                                  {76, &XiArchiveRecord::cipher},
                                                  {77, &XiArchiveRecord::secondAttribute}},
                                                 {{18, 1}, {15, 5}, {14, 7}, {4, 1}}};

// The entries cut whole fields off the end. Version 12 gives 109 - 4 - 6 - 8 = 91, which is where
// groupCount begins, so such a stream has only the three old group fields. Version 8 loses another
// 10 + 1 and ends at 80, in front of hasClientHeader. Bytes 105 to 108 belong to no field and are
// written as zero.
const XiLayout<XiBackupRecord> xiBackupRecords{XiType::backup,
                                               109,
                                               {{4, &XiBackupRecord::node},
                                                {8, &XiBackupRecord::filespace},
                                                {12, &XiBackupRecord::type},
                                                {13, &XiBackupRecord::high, asBytes},
                                                {17, &XiBackupRecord::low, asBytes},
                                                {21, &XiBackupRecord::copyGroup},
                                                {25, &XiBackupRecord::managementClass},
                                                {29, &XiBackupRecord::owner},
                                                {33, &XiBackupRecord::info, asBytes},
                                                {37, &XiBackupRecord::size},
                                                {45, &XiBackupRecord::id},
                                                {53, &XiBackupRecord::inserted},
                                                {60, &XiBackupRecord::deactivated},
                                                {67, &XiBackupRecord::oldGroupType},
                                                {68, &XiBackupRecord::oldLeader},
                                                {76, &XiBackupRecord::oldMembers},
                                                {80, &XiBackupRecord::hasClientHeader},
                                                {81, &XiBackupRecord::clientHeader, asBytes},
                                                {85, &XiBackupRecord::platform},
                                                {89, &XiBackupRecord::attribute},
                                                {90, &XiBackupRecord::mountWait},
                                                {91, &XiBackupRecord::groupCount},
                                                {95, &XiBackupRecord::groups, asBytes},
                                                {99, &XiBackupRecord::key, asBytes},
                                                {103, &XiBackupRecord::cipher},
                                                {104, &XiBackupRecord::onlyDeactivates}},
                                               {{16, 4}, {15, 6}, {13, 8}, {11, 10}, {9, 1}, {7, 13}}};

// There is no list of older sizes, so the fixed part has 51 bytes in every version; alias takes
// the last four, 47 to 50.
const XiLayout<XiSpaceMgRecord> xiSpaceMgRecords{XiType::spaceManaged,
                                                 51,
                                                 {{4, &XiSpaceMgRecord::node},
                                                  {8, &XiSpaceMgRecord::filespace},
                                                  {12, &XiSpaceMgRecord::externalId, asBytes},
                                                  {16, &XiSpaceMgRecord::managementClass},
                                                  {20, &XiSpaceMgRecord::info, asBytes},
                                                  {24, &XiSpaceMgRecord::size},
                                                  {32, &XiSpaceMgRecord::id},
                                                  {40, &XiSpaceMgRecord::inserted},
                                                  {47, &XiSpaceMgRecord::alias, asBytes}}};

// The fields end with byte 16. Bytes 17 to 36 are written as zero and not read, but they count as
// fixed part, so the texts begin at 37.
const XiLayout<XiFilespaceAnswer> xiFilespaceAnswers{XiType::filespaceAnswer,
                                                     37,
                                                     {{4, &XiFilespaceAnswer::version},
                                                      {5, &XiFilespaceAnswer::node},
                                                      {9, &XiFilespaceAnswer::name},
                                                      {13, &XiFilespaceAnswer::nameOnTarget}}};

// leftOut holds binary ids, which a conversion between character sets would change, so it is
// copied as bytes.
const XiLayout<XiTxnAnswer> xiTxnAnswers{
    XiType::endTxnAnswer, 26, {{5, &XiTxnAnswer::vote}, {6, &XiTxnAnswer::leftOut, asBytes}}};

// ---- Kinds ---------------------------------------------------------------------------------------------------------

const XiFileKind& xiKindOf(ImCopy copy)
{
    static constexpr XiFileKind kinds[] = {
        {ImCopy::backup, XiFileData::backup, xiBackups, xiFailedBackups, RESP_BACKUP_CG},
        {ImCopy::archive, XiFileData::archive, xiArchives, xiFailedArchives, RESP_ARCHIVE_CG},
        {ImCopy::spaceManaged, XiFileData::spaceManaged, xiSpaceManaged, xiFailedSpaceManaged, RESP_SPACEMG},
    };
    for (const XiFileKind& kind : kinds)
        if (kind.copy == copy) return kind;
    // The result is a reference and must refer to some row: a copy that is not in the table is
    // treated as a backup.
    return kinds[0];
}

bool xiTakes(XiFileData wanted, ImCopy copy)
{
    // This test does not tell active from inactive versions: activeBackup takes every backup here,
    // and allActive takes every kind.
    if (wanted == XiFileData::activeBackup) wanted = XiFileData::backup;
    return wanted == XiFileData::all || wanted == XiFileData::allActive || wanted == xiKindOf(copy).fileData;
}

// ---- Codes ---------------------------------------------------------------------------------------------------------

namespace
{
struct ObjectCode { // fixed: stored and sent
    std::uint8_t code;
    ImObject type;
};
} // namespace
// 33 has no row in objectCodes, so xiStreamToObjType reads it as ImObject::file. A type without a
// row thus comes back as a file.
static constexpr std::uint8_t fileCode = 33; // for types that are not in objectCodes
// Both directions search this table from the front, so a code or type that stood in it twice would
// be translated by its first row only.
static constexpr ObjectCode objectCodes[] = {{30, ImObject::directory},         {31, ImObject::image},
                                             {34, ImObject::fileDelta},         {35, ImObject::fileBase},
                                             {50, ImObject::imageBaseExtents},  {51, ImObject::imageBaseData},
                                             {52, ImObject::imageDeltaExtents}, {53, ImObject::imageDeltaData},
                                             {54, ImObject::groupBase},         {55, ImObject::groupDifference},
                                             {56, ImObject::groupList},         {57, static_cast<ImObject>(21)},
                                             {58, ImObject::imageBase},         {59, ImObject::imageDelta},
                                             {60, ImObject::tableOfContents}};

std::uint8_t xiObjTypeToStream(ImObject type)
{
    for (const ObjectCode& one : objectCodes)
        if (one.type == type) return one.code;
    return fileCode;
}

ImObject xiStreamToObjType(std::uint8_t code)
{
    // 36 to 39 become 50 to 53: 36 is read as imageBaseExtents, 39 as imageDeltaData. The old
    // codes are only read, never written.
    if (code >= 36 && code <= 39) code += 14; // as older servers wrote them
    for (const ObjectCode& one : objectCodes)
        if (one.code == code) return one.type;
    // An unknown code is not an error for the caller; the object counts as a file.
    return ImObject::file;
}

// ---- Groups --------------------------------------------------------------------------------------------------------

static constexpr std::size_t groupSize = 13;
// The position gives the code, so a new type can only go to the end.
static constexpr ImGroup groupTypes[] = {ImGroup::delta, ImGroup::peer, ImGroup::attribute}; // codes 1, 2 and 3

// A group takes 13 bytes: its code in byte 0, the leader in bytes 1 to 8 and the members in bytes
// 9 to 12. The content has no count of its own; three groups are simply 39 bytes.
std::string xiPutGroups(const std::vector<XiGroupDesc>& groups)
{
    std::string content(groups.size() * groupSize, '\0');
    char* at = content.data();
    for (const XiGroupDesc& group : groups) {
        // A type that is not in groupTypes leaves the zero with which the string was filled, and
        // xiTakeGroups skips code 0.
        for (std::size_t i = 0; i < std::size(groupTypes); i++)
            if (groupTypes[i] == group.type) *at = static_cast<char>(i + 1);
        putBe64(at + 1, group.leader);
        putBe32(at + 9, group.members);
        at += groupSize;
    }
    return content;
}

std::vector<XiGroupDesc> xiTakeGroups(std::string_view content)
{
    std::vector<XiGroupDesc> groups;
    // A rest of fewer than 13 bytes is ignored, so 30 bytes give two groups. The prefix is removed
    // in the loop header because the continue below must move on too.
    for (; content.size() >= groupSize; content.remove_prefix(groupSize)) {
        const auto code = static_cast<std::uint8_t>(content[0]);
        // Must come before the code is used as an index, where 0 would give -1.
        if (code < 1 || code > std::size(groupTypes)) continue;
        groups.push_back({groupTypes[code - 1], be64(&content[1]), be32(&content[9])});
    }
    return groups;
}

std::string xiSwapGroupCodes(std::string_view content)
{
    // Exchanging the two codes in one pass makes the function work in both directions; a second
    // call gives the first content back.
    static constexpr char inRecords = 3, inVerbs = static_cast<char>(ImGroup::attribute);
    std::string groups(content);
    // Only the first byte of each 13 is a code. The tests must stay joined by else, or a code that
    // was just changed would be changed back.
    for (std::size_t at = 0; at + groupSize <= groups.size(); at += groupSize)
        if (groups[at] == inRecords)
            groups[at] = inVerbs;
        else if (groups[at] == inVerbs)
            groups[at] = inRecords;
    return groups;
}
