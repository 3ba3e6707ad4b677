// Records of clients' objects and answers of the importing server.
#pragma once

#include "export/xi.h"
#include "kernel/message.h"

struct XiObjectRecord {
    std::string node{}, filespace{}, managementClass{}, info{};
    std::uint64_t size = 0; // of the data that follows
    std::uint64_t id = 0;   // on the exporting server
    Date inserted{};
};

struct XiArchiveRecord : XiObjectRecord {
    std::uint8_t type = 0; // see xiObjTypeToStream
    std::string high{}, low{}, copyGroup{}, owner{}, description{};
    std::uint8_t attribute = 0;
    Date retention{};        // when it began; none: it waits for an event
    std::string key{};       // the client's key: its length in a byte, then the result of xiProtect
    std::uint8_t cipher = 0; // XiCipher of the key, and isHeld
    static constexpr std::uint8_t isHeld = 0x80;
    std::uint8_t secondAttribute = 0;
};
extern const XiLayout<XiArchiveRecord> xiArchiveRecords;

struct XiBackupRecord : XiObjectRecord {
    std::uint8_t type = 0;
    std::string high{}, low{}, copyGroup{}, owner{};
    Date deactivated = foreverDate; // forever: active
    std::uint8_t oldGroupType = 0;  // this and the next two: only below stream version 13
    std::uint64_t oldLeader = 0;
    std::uint32_t oldMembers = 0;
    std::uint8_t hasClientHeader = 0; // 1: the client gets clientHeader in front of the data
    std::string clientHeader{}, platform{};
    std::uint8_t attribute = 0, mountWait = 0; // of the verb that stored the object
    std::uint32_t groupCount = 0;
    std::string groups{}; // see XiGroupDesc
    std::string key{};
    std::uint8_t cipher = 0;
    std::uint8_t onlyDeactivates = 0; // the importing server only marks the version as inactive
};
extern const XiLayout<XiBackupRecord> xiBackupRecords;

struct XiSpaceMgRecord : XiObjectRecord {
    std::string externalId{}, alias{};
};
extern const XiLayout<XiSpaceMgRecord> xiSpaceMgRecords;

struct XiFilespaceAnswer { // the name under which the importing server keeps a filespace
    std::uint8_t version = 1;
    std::string node{}, name{}, nameOnTarget{};
};
extern const XiLayout<XiFilespaceAnswer> xiFilespaceAnswers;

struct XiTxnAnswer { // the result of a transaction on the importing server
    static constexpr std::uint8_t hasLasted = 1, hasFailed = 2;
    std::uint8_t vote = hasLasted;
    std::string leftOut{};                             // ids of files that were not stored, 8 bytes each
    static constexpr std::uint64_t wholeFilespace = 0; // in place of an id: the filespace was deleted
    // In place of an id, `isEmpty | n`: the filespace of the n-th record has no files on the importing server.
    static constexpr std::uint64_t isEmpty = std::uint64_t{1} << 63;
};
extern const XiLayout<XiTxnAnswer> xiTxnAnswers;
inline constexpr std::uint32_t xiMostInTxn = 4000; // files: the ids of all of them fit into one answer

struct XiFileKind {
    ImCopy copy;
    XiFileData fileData; // takes this kind alone
    XiCount moved, failed;
    Message<> name;
};
const XiFileKind& xiKindOf(ImCopy copy);
bool xiTakes(XiFileData wanted, ImCopy copy);

std::uint8_t xiObjTypeToStream(ImObject type);
ImObject xiStreamToObjType(std::uint8_t code);

struct XiGroupDesc { // a group that a backup leads or belongs to
    ImGroup type = ImGroup::peer;
    std::uint64_t leader = 0;  // on the exporting server
    std::uint32_t members = 0; // of a peer group that the object leads, itself included; else 0
};
std::string xiPutGroups(const std::vector<XiGroupDesc>& groups);
std::vector<XiGroupDesc> xiTakeGroups(std::string_view content); // without groups of unknown types
std::string xiSwapGroupCodes(std::string_view content);          // translates between records and verbs
