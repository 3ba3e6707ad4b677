// How commands name filespaces: by a name or a pattern, which can be meant in Unicode, or by their numbers.
//
//     AdmFsNames names;
//     admOperands(cmd, 1, {aText(names.text, SIZE_MAX)}, {{"NAMETYPE", aFsNameType(names)}, ...});
//     if (const AdmRc rc = admReadFsNames(cmd, names)) return rc;
//     ImRc rc = admForEachFs(txn, node, names, [&](const Filespace& fs) { ...; return true; });
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "command/operands.h"
#include "inventory/imfs.h"

enum class FsNameType { server, unicode, id };
enum class FsCodeType { both, unicode, nonUnicode };

struct AdmFsNames {
    std::string text = "*";
    FsNameType nameType = FsNameType::server;
    FsCodeType codeType = FsCodeType::both; // among all filespaces only

    // What it means, after admReadFsNames:
    ImPattern pattern{};
    std::vector<std::uint32_t> ids{};
};
AdmValue aFsNameType(AdmFsNames& names);
AdmValue aFsCodeType(AdmFsNames& names);
[[nodiscard]] AdmRc admReadFsNames(const admCmdDesc& cmd, AdmFsNames& names);

// Of a filespace with a name in Unicode: its bytes; of others nothing.
std::string admFsHexName(const Filespace& fs);
double admFsPercentUsed(const Filespace& fs);

// A name as it is stored. Says so when it has no form in Unicode; the keyword is where that was asked for.
[[nodiscard]] AdmRc admStoredFsName(const admCmdDesc& cmd, const char* keyword, bool isUnicode, std::string& name);

// Gives the work each filespace of the node that they name, until it answers false.
[[nodiscard]] ImRc admForEachFs(tmTxnDesc* txn, std::uint32_t node, const AdmFsNames& names,
                                const std::function<bool(const Filespace&)>& work);

// Like admReply, for answers of the inventory.
AdmRc admReplyIm(const admCmdDesc& cmd, ImRc answer, std::initializer_list<AdmReply> replies = {},
                 std::string_view object = {});
