// Selection of backup sets by the operands of commands.
#pragma once

#include "command/names.h"
#include "device/pvrclass.h"
#include "inventory/imobjectset.h"
#include "movement/toc/toc.h"

struct AdmSets {
    std::vector<std::string> nodes{"*"}, names{"*"};
    Date begin{}, end = foreverDate;
    std::string description = "*";
    std::optional<std::uint32_t> days{};
    std::string className{};
    unsigned data = 7; // a bit for each kind of data
    std::optional<bool> hasContents{};
};
struct AdmFoundSet {
    std::string node{};
    ArchiveObject set{};
    ImSetVolumes volumes{};
};

// The keywords that QUERY, UPDATE and DELETE BACKUPSET have in common.
std::vector<AdmKeyword> admSetKeywords(AdmSets& wanted);
AdmValue aSetRetention(std::uint32_t& days);
AdmValue aSetRetention(std::optional<std::uint32_t>& days);
AdmValue aSetData(unsigned& bits);
inline constexpr std::size_t admLongestSetPrefix = 30, admLongestSetName = 54;

// Finds sets, and reports if there are none. `demandsPolicy`: only sets of nodes under the administrator's authority.
[[nodiscard]] AdmRc admFindSets(const AdmCmdDesc& cmd, const AdmSets& wanted, bool demandsPolicy,
                                std::vector<AdmFoundSet>& found);
// As admFindSets, for one node and without messages.
[[nodiscard]] ImRc admFindSetsOfNode(TmTxnDesc* txn, const struct Node& node, const AdmSets& wanted,
                                     std::vector<AdmFoundSet>& found);
// Finds the device class, and refuses one that cannot have backup sets.
[[nodiscard]] AdmRc admFindSetClass(const AdmCmdDesc& cmd, const std::string& name, DevClassPointer& devClass);
// Passes the verbs of the node's part of a set, with their places, to `take`, until it returns false.
[[nodiscard]] SsRc admReadSetPart(const AdmFoundSet& found, bool& isDamaged,
                                  const std::function<bool(const Verb&, const BfSetPlace&)>& take);
AdmRc admTellSetReading(const AdmCmdDesc& cmd, SsRc rc);

enum class AdmToc : std::uint8_t { no, yes, preferred };
AdmValue aToc(AdmToc& toc);
// Finds out from policy where the table of contents of a node's set is stored. RC_OK without a destination: the set
// gets no table.
[[nodiscard]] AdmRc admFindTocDestination(const AdmCmdDesc& cmd, const Node& node, const std::string& setName,
                                          std::uint8_t data, AdmToc& toc, const std::string& className,
                                          std::optional<TocDestination>& found);
AdmRc admTocResult(TocRc rc); // the return code for a command; reports nothing
// Lets the transaction read loaded tables of contents instead of the inventory. Reports errors.
[[nodiscard]] AdmRc admShowTocSet(const AdmCmdDesc& cmd, std::uint32_t handle, std::uint32_t node, TmTxnDesc* txn);

// Reports the nodes that the administrator has no authority over, and leaves them out. RC_NOAUTH: none is left.
[[nodiscard]] AdmRc admDropForeignNodes(const AdmCmdDesc& cmd, std::vector<std::string>& nodes);
