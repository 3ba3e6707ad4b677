// The import of files: first filespaces and access rules, then objects. An object's rows are committed with its data.
#pragma once

#include <array>
#include <map>
#include <set>

#include "bitfile/bf.h"
#include "export/xidefinitions.h"
#include "export/xiobjects.h"
#include "inventory/imchange.h"
#include "inventory/imimport.h"
#include "session/verbs/verb.h"

struct XiBinding { // the policy of a file
    std::uint32_t classId = pmDefaultClass, copyGroup = 0;
    std::string pool{};
};

struct XiNewFile {
    const XiFileKind& kind;
    XiObjectRecord& record;
    std::string shown{}; // for messages
    std::size_t recordSize = 0;
    std::uint64_t size = record.size, id = 0;
    std::uint16_t headerSize = 0; // in front of the data
    XiBinding binding{};
    std::uint32_t group = 0; // pools keep files of a group together
    std::span<const std::int32_t> activePools{};
};

class XiFileImport final : public XiImportPart
{
public:
    explicit XiFileImport(XiImport& import);
    XiRc end(XiRc result) override;

    // The next files are imported into an existing filespace. Its present files count as stored before this import.
    void useFilespace(const std::string& node, const std::string& filespace);

    XiRc readFilespace();
    XiRc readAccessRule();
    XiRc readArchive();
    XiRc readBackup();
    XiRc readSpaceManaged();
    // The exporting server begins and ends these transactions.
    XiRc beginTxn();
    XiRc endTxn();

private:
    XiRc refuseRecord();
    bool isWanted(const XiObjectRecord& record) const
    {
        return xiTakesNode(import, record.node) && takesFilespace(record.filespace);
    }
    bool takesFilespace(const std::string& name) const;

    bool findFreeName(std::uint32_t node, const std::string& wanted, std::string& name);
    struct Target {
        std::uint32_t node = 0, fs = 0;
    };
    XiRc answerFilespace(const XiFilespace& record, const std::string& name);
    XiRc addRule(const XiAccessRule& record, const Target& target);

    XiRc openPlace(const XiObjectRecord& record);
    void reportDeletedFilespace();
    void moveDates(Date& date) const;
    bool bind(const XiObjectRecord& record, CopyType type, XiBinding& binding);
    bool bindMigrated(const XiObjectRecord& record, XiBinding& binding);
    void warnOnce(Message<Text, Text, Text> message, const std::string& group, const std::string& className);

    void begin();
    XiRc makeRoom(const XiNewFile& file);
    void prepare();
    XiRc commit();
    XiRc skipWholeTransaction();
    XiRc leaveOut(const XiNewFile& file, ImRc why);
    XiRc giveUp(XiRc rc);
    int fill(std::span<std::byte> buffer, std::size_t& received);
    XiRc store(XiNewFile& file, VerbBuilder& header, bool& isStored);
    XiRc tellStore(BfRc rc, const XiNewFile& file, bool& isStored);
    XiRc skip(const XiNewFile& file, int why); // NodeReason
    void noteLeftOut(std::uint64_t sourceId);
    void reportIncompleteFiles();
    XiRc done(const XiNewFile& file, ImChange change);
    bool takeKey(const XiObjectRecord& record, std::uint8_t cipher, const std::string& content, std::string& key) const;
    XiRc skipKnown(const XiNewFile& file);
    bool admit(XiNewFile& file, XiRc& rc);
    XiRc assignId(XiNewFile& file);
    ImRc updateKnown(const XiArchiveRecord& record, ImObject type, const XiBinding& binding, bool& isHere);
    ImRc findKnown(const ImBackupImport& change, BackupObject& known, bool& isHere);
    // The header that is stored in front of an object's data.
    VerbBuilder headerOf(const XiArchiveRecord& record, ImObject type) const;
    VerbBuilder headerOf(const XiBackupRecord& record, ImObject type) const;
    VerbBuilder headerOf(const XiSpaceMgRecord& record) const;
    XiRc importArchive(XiArchiveRecord& record, XiNewFile& file);
    XiRc importBackup(XiBackupRecord& record, XiNewFile& file, const std::vector<ImSourceGroup>& sources);
    XiRc mergeKnown(const XiBackupRecord& record, const XiNewFile& file, const BackupObject& known,
                    ImBackupImport change, const std::vector<ImSourceGroup>& sources);
    XiRc importSpaceManaged(const XiSpaceMgRecord& record, XiNewFile& file);

    XiImport& import;
    XiParms& parms;
    BfSession storage;
    XiCancelHook wake{parms, [this] { storage.cancel(); }};
    // ownIds[id - firstId]: whether this import has assigned the id.
    std::uint64_t firstId = 0;
    std::vector<bool> ownIds;
    const ImIsOwn isOwn = [this](std::uint64_t id) {
        return id >= firstId && id - firstId < ownIds.size() && ownIds[id - firstId];
    };
    std::map<std::pair<std::string, std::string>, Target> targets; // filespaces, by their node and name in the stream
    std::set<std::pair<std::uint32_t, std::string>> given;         // new names: a preview defines no filespaces
    std::set<std::array<std::string, 3>> warned;
    ImImportGroups groups;
    std::vector<std::uint64_t> withoutActive; // backups whose version limit is applied at the end: see imLimitGone

    struct Place { // the filespace of the last file
        std::string node{}, filespace{};
        std::string name{};               // on this server
        std::uint32_t nodeId = 0, fs = 0; // 0: there is none
        bool aggregates = true, hasSubfiles = false;
        PolicyPointer policy{};
    } place;

    std::unique_ptr<TmTxn> txn;
    std::unique_ptr<ImChanges> changes; // for the node in `place`
    struct Spoiled {                    // a file whose data was incomplete
        std::uint64_t id = 0, sourceId = 0;
        const XiFileKind& kind;
        std::string node{}, filespace{}, shown{};
    };
    std::vector<Spoiled> spoiled;
    std::set<std::uint64_t> held;         // archives to put on hold at the end of the transaction
    std::map<std::uint64_t, Date> events; // archives whose retention begins then, and since when it counts
    // The files of the open transaction: id on the exporting server, and the counter to raise if the file is left out.
    std::vector<std::pair<std::uint64_t, XiCount>> taken;
    std::uint32_t files = 0; // in the transaction
    std::uint64_t bytes = 0;
    std::array<std::uint32_t, xiCountOf> counts{};
    std::uint64_t filespaceRecords = 0;
    std::vector<std::uint64_t> emptyOnes; // numbers of filespaces without files
    std::string leftOut;                  // ids for the exporting server: see XiTxnAnswer

    std::span<const std::byte> front, piece; // of the present object: its header, and received data
    std::uint64_t received = 0;
    bool hasEnded = false;
    XiRc sourceRc = xiOk;
};

// Defines a filespace from its record, or updates the one that has this name.
[[nodiscard]] ImRc xiDefineFilespace(std::uint32_t node, const XiFilespace& record, const std::string& name,
                                     std::uint32_t& fs);
