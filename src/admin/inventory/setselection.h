// How commands choose backup sets: by nodes, names, the time in which they were made, and what is known of them.
#pragma once

#include "command/admnames.h"
#include "device/pvrclass.h"
#include "inventory/imobjectset.h"
#include "movement/toc/toc.h"

struct AdmSets {
    std::vector<std::string> nodes{"*"}, names{"*"};
    Date begin{}, end = foreverDate;
    std::string description = "*";
    std::optional<std::uint32_t> days{};
    std::string className{};
    unsigned data = 7; // a bit for each kind
    std::optional<bool> hasContents{};
};
struct AdmFoundSet {
    std::string node{};
    ArchiveObject set{};
    ImSetVolumes volumes{};
};

// The keywords that all of these commands have; the list may grow.
std::vector<AdmKeyword> admSetKeywords(AdmSets& wanted);
AdmValue aSetRetention(std::uint32_t& days);
AdmValue aSetRetention(std::optional<std::uint32_t>& days);
AdmValue aSetData(unsigned& bits);
inline constexpr std::size_t admLongestSetPrefix = 30, admLongestSetName = 54;

// Says so when there is none. With `demandsPolicy` nodes over which the administrator has no rights are left out.
[[nodiscard]] AdmRc admFindSets(const admCmdDesc& cmd, const AdmSets& wanted, bool demandsPolicy,
                                std::vector<AdmFoundSet>& found);
// The same of one node, without a word.
[[nodiscard]] ImRc admFindSetsOfNode(tmTxnDesc* txn, const struct Node& node, const AdmSets& wanted,
                                     std::vector<AdmFoundSet>& found);
// For the volumes of a set.
[[nodiscard]] AdmRc admFindSetClass(const admCmdDesc& cmd, const std::string& name, DevClassPointer& devClass);
// Says what has gone wrong.
AdmRc admTellSetReading(const admCmdDesc& cmd, SsRc rc);

enum class AdmToc : std::uint8_t { no, yes, preferred };
AdmValue aToc(AdmToc& toc);
// Where policy keeps the table of contents of such data of a node. None, with RC_OK: the set is made without one. Only
// files can do without: for images and what applications have stored it is made whatever was wanted.
[[nodiscard]] AdmRc admFindTocDestination(const admCmdDesc& cmd, const Node& node, const std::string& setName,
                                          std::uint8_t data, AdmToc& toc, const std::string& className,
                                          std::optional<TocDestination>& found);
AdmRc admTocResult(TocRc rc); // what a command answers when tables of contents have told the rest
// The transaction sees what is loaded there, if it is of that node. Says what is wrong.
[[nodiscard]] AdmRc admShowTocSet(const admCmdDesc& cmd, std::uint32_t handle, const std::string& nodeName,
                                  tmTxnDesc* txn);

// Nodes without those over which he has none, which are told. RC_NOAUTH: he has none over any of them.
[[nodiscard]] AdmRc admDropForeignNodes(const admCmdDesc& cmd, std::vector<std::string>& nodes);
