// The records of what clients have stored. Each is followed by the object's data, which has no header of its own:
// whoever stores the object makes a new one.
#pragma once

#include "export/xi.h"

struct XiObjectRecord { // what all kinds have in common
    std::string node{}, filespace{}, managementClass{}, info{};
    std::uint64_t size = 0; // of the data that follows
    std::uint64_t id = 0;   // on the exporting server
    Date inserted{};
};

struct XiArchiveRecord : XiObjectRecord {
    std::uint8_t type = 0; // see xiObjTypeToStream
    std::string high{}, low{}, copyGroup{}, owner{}, description{};
    std::uint8_t attribute = 0;
    Date retention{};        // when it began; none: it waits for its event
    std::string key{};       // of the client: its length in a byte, and what xiProtect makes of it; empty: none
    std::uint8_t cipher = 0; // and the next one
    static constexpr std::uint8_t isHeld = 0x80;
    std::uint8_t secondAttribute = 0;
};
extern const XiLayout<XiArchiveRecord> xiArchiveRecords;

struct XiBackupRecord : XiObjectRecord {
    std::uint8_t type = 0;
    std::string high{}, low{}, copyGroup{}, owner{};
    Date deactivated = foreverDate; // forever: active
    std::uint8_t oldGroupType = 0;  // these three of streams below version 13, which know one group for each object
    std::uint64_t oldLeader = 0;
    std::uint32_t oldMembers = 0;
    std::uint8_t hasClientHeader = 0; // its client gets something in front of the data, which is this:
    std::string clientHeader{}, platform{};
    std::uint8_t attribute = 0, mountWait = 0; // of the verb with which it was stored
    std::uint32_t groupCount = 0;
    std::string groups{}; // see XiGroupDesc
    std::string key{};
    std::uint8_t cipher = 0;
    std::uint8_t onlyDeactivates = 0; // the version is known already, and was active until then
};
extern const XiLayout<XiBackupRecord> xiBackupRecords;

struct XiSpaceMgRecord : XiObjectRecord {
    std::string externalId{}, alias{};
};
extern const XiLayout<XiSpaceMgRecord> xiSpaceMgRecords;

struct XiFilespaceAnswer { // under which name the importing server keeps a filespace
    std::uint8_t version = 1;
    std::string node{}, name{}, nameOnTarget{};
};
extern const XiLayout<XiFilespaceAnswer> xiFilespaceAnswers;

struct XiTxnAnswer { // what has become of a transaction there
    static constexpr std::uint8_t hasLasted = 1, hasFailed = 2;
    std::uint8_t vote = hasLasted;
    std::string leftOut{};                             // ids of files that are not there all the same, 8 bytes each
    static constexpr std::uint64_t wholeFilespace = 0; // in place of the first one: nothing of it is there any more
    // With the number of a filespace's record: nothing is there of what earlier runs of the export have brought.
    static constexpr std::uint64_t isEmpty = std::uint64_t{1} << 63;
};
extern const XiLayout<XiTxnAnswer> xiTxnAnswers;
inline constexpr std::uint32_t xiMostInTxn = 4000; // for whose ids the answer has room

std::uint8_t xiObjTypeToStream(ImObject type);
ImObject xiStreamToObjType(std::uint8_t code);

struct XiGroupDesc { // a group that a backup leads or belongs to
    ImGroup type = ImGroup::peer;
    std::uint64_t leader = 0;  // on the exporting server
    std::uint32_t members = 0; // of the group that the object leads, itself included; else 0
};
std::string xiPutGroups(const std::vector<XiGroupDesc>& groups);
std::vector<XiGroupDesc> xiTakeGroups(std::string_view content); // without those of unknown types
std::string xiSwapGroupCodes(std::string_view content);          // between those of records and of verbs

bool xiTakes(XiFileData wanted, ImCopy copy); // whether these files are among what was asked for
