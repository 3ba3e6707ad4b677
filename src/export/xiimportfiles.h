// The files of an import: what its handlers share while it runs. Filespaces and rules come first, then objects; what
// belongs to an object lasts in one transaction with its data.
#pragma once

#include <array>
#include <map>
#include <optional>
#include <set>

#include "bitfile/bf.h"
#include "export/xidefinitions.h"
#include "export/xiobjects.h"
#include "inventory/imchange.h"
#include "inventory/imimport.h"
#include "kernel/message.h"
#include "session/verbs/verb.h"

struct XiFileKind {
    XiCount imported, failed;
    Message<> name;
};
struct XiBinding { // to policy
    std::uint32_t classId = pmDefaultClass, copyGroup = 0;
    std::string pool{};
};

struct XiNewFile {
    const XiFileKind& kind;
    XiObjectRecord& record;
    std::string shown{}; // its names, for people
    std::size_t recordSize = 0;
    std::uint64_t size = 0, id = 0;
    std::uint16_t headerSize = 0; // in front of the data
    XiBinding binding{};
    std::uint32_t group = 0; // with what pools keep it together
    std::span<const std::int32_t> activePools{};
};

class XiFileImport final : public XiImportPart
{
public:
    explicit XiFileImport(XiImport& import);
    XiRc end(XiRc result) override;

    // A transaction goes to the filespace that has this name, and has not come with the import. What is there by now
    // is known, wherever it has come from.
    void useFilespace(const std::string& node, const std::string& filespace);

    XiRc readFilespace();
    XiRc readAccessRule();
    XiRc readArchive();
    XiRc readBackup();
    XiRc readSpaceManaged();
    // Of another server, which says what belongs together.
    XiRc beginTxn();
    XiRc endTxn();

private:
    XiRc refuseRecord();
    bool isWanted(const XiObjectRecord& record) const
    {
        return XiTakesNode(import, record.node) && takesFilespace(record.filespace);
    }
    bool takesFilespace(const std::string& name) const;

    bool findFreeName(std::uint32_t node, const std::string& wanted, std::string& name) const;
    struct Target { // ids last, while names can change
        std::uint32_t node = 0, fs = 0;
    };
    XiRc defineFilespace(const XiFilespace& record, const std::string& name, Target& target);
    XiRc answerFilespace(const XiFilespace& record, const std::string& name);
    XiRc addRule(const XiAccessRule& record, const Target& target);

    XiRc openPlace(const XiObjectRecord& record);
    void tellGone();
    void moveDates(Date& date) const;
    bool bind(const XiObjectRecord& record, CopyType type, XiBinding& binding);
    bool bindMigrated(const XiObjectRecord& record, XiBinding& binding);
    void warnOnce(Message<Text, Text, Text> message, const std::string& group, const std::string& className);

    XiRc begin();
    XiRc makeRoom(const XiNewFile& file);
    XiRc prepare(const XiNewFile& file);
    XiRc commit();
    XiRc leaveOutAll();
    XiRc leaveOut(const XiNewFile& file, ImRc why);
    XiRc giveUp(XiRc rc);
    int fill(std::span<std::byte> buffer, std::size_t& received);
    XiRc store(XiNewFile& file, VerbBuilder& header, bool& isStored);
    XiRc tellStore(BfRc rc, const XiNewFile& file, bool& isStored);
    XiRc skip(const XiNewFile& file, int why); // NodeReason
    void noteLeftOut(std::uint64_t sourceId);
    void tellSpoiled();
    XiRc done(const XiNewFile& file, ImChange change);
    XiRc countPreview(const XiNewFile& file);
    bool takeKey(const XiObjectRecord& record, std::uint8_t cipher, const std::string& content, std::string& key) const;
    XiRc skipKnown(const XiNewFile& file);
    bool admit(XiNewFile& file, XiRc& rc);
    XiRc assignId(XiNewFile& file);
    ImRc isHere(const XiArchiveRecord& record, ImObject type, const XiBinding& binding, bool& is);
    ImRc findKnown(const ImBackupImport& change, std::optional<std::uint64_t> size, ImImportDuplicate& known);
    // With what an object is stored in front of its data.
    VerbBuilder headerOf(const XiArchiveRecord& record, ImObject type) const;
    VerbBuilder headerOf(const XiBackupRecord& record, ImObject type) const;
    VerbBuilder headerOf(const XiSpaceMgRecord& record) const;
    XiRc importArchive(XiArchiveRecord& record, XiNewFile& file);
    XiRc importBackup(XiBackupRecord& record, XiNewFile& file, const std::vector<ImSourceGroup>& sources);
    XiRc mergeKnown(const XiBackupRecord& record, const XiNewFile& file, const ImImportDuplicate& known,
                    ImBackupImport change, const std::vector<ImSourceGroup>& sources);
    XiRc importSpaceManaged(const XiSpaceMgRecord& record, XiNewFile& file);

    XiImport& import;
    XiParms& parms;
    BfSession storage{BfWork::exchange};
    XiWake wake{parms, [this] { storage.cancel(); }};
    // What has come with this import, by the distance from the first id; others import and store meanwhile.
    std::uint64_t firstId = 0;
    std::vector<bool> ownIds;
    const ImIsOwn isOwn = [this](std::uint64_t id) {
        return id >= firstId && id - firstId < ownIds.size() && ownIds[id - firstId];
    };
    std::map<std::pair<std::string, std::string>, Target> targets; // of filespaces, by node and name there
    std::set<std::array<std::string, 3>> warned;
    ImImportGroups groups;
    std::vector<std::uint64_t> withoutActive; // backups, or in groups that may go: for imLimitGone

    struct Place {                        // to which the last file went
        std::string node{}, filespace{};  // as its record has them
        std::string name{};               // of the filespace here
        std::uint32_t nodeId = 0, fs = 0; // 0: there is none
        bool aggregates = true, hasSubfiles = false;
        PolicyPointer policy{};
    } place;

    std::unique_ptr<tmTxn> txn;
    std::unique_ptr<ImChanges> changes; // of the node of the place
    struct Spoiled {                    // its data has not come whole
        std::uint64_t id = 0, sourceId = 0;
        const XiFileKind& kind;
        std::string node{}, filespace{}, shown{};
    };
    std::vector<Spoiled> spoiled;
    std::vector<std::uint64_t> held; // archives that must not be deleted
    // Of the open transaction: the files' ids on the other server, and as what they count when they are left out.
    std::vector<std::pair<std::uint64_t, XiCount>> taken;
    std::string pool;
    std::uint32_t files = 0; // that it has, or has found here
    std::uint64_t bytes = 0;
    std::array<std::uint32_t, xiCountOf> counts{};
    std::uint64_t filespaceRecords = 0;   // that have come
    std::vector<std::uint64_t> emptyOnes; // of them, and the other server does not know it yet
    std::string leftOut;                  // of the open transaction, for the other server: see XiTxnAnswer

    std::span<const std::byte> front, piece; // of the object that comes now: its header, and data that was received
    std::uint64_t received = 0;
    bool hasEnded = false;
    XiRc sourceRc = xiOk;
};

// A filespace as its record describes it: a new one, or one that has the name already.
[[nodiscard]] ImRc xiDefineFilespace(std::uint32_t node, const XiFilespace& record, const std::string& name,
                                     std::uint32_t& fs);

inline std::span<const std::byte> xiBytesOf(const std::string& text) { return std::as_bytes(std::span(text)); }
