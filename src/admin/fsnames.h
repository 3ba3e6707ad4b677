// Names of filespaces in commands: a name or a pattern, or the filespaces' ids.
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
    FsCodeType codeType = FsCodeType::both; // CODETYPE, only valid with the name "*"

    // valid after admReadFsNames:
    ImPattern pattern{};
    std::vector<std::uint32_t> ids{};
};
AdmValue aFsNameType(AdmFsNames& names);
AdmValue aFsCodeType(AdmFsNames& names);
[[nodiscard]] AdmRc admReadFsNames(const AdmCmdDesc& cmd, AdmFsNames& names);

// The bytes of a Unicode name as hexadecimal digits; empty for other names.
std::string admFsHexName(const Filespace& fs);
double admFsPercentUsed(const Filespace& fs);

// Turns a name into its stored form, or reports why that fails. `keyword`: the operand that asks for Unicode.
[[nodiscard]] AdmRc admStoredFsName(const AdmCmdDesc& cmd, const char* keyword, bool isUnicode, std::string& name);

// Calls `work` for each matching filespace of the node, until `work` returns false.
[[nodiscard]] ImRc admForEachFs(TmTxnDesc* txn, std::uint32_t node, const AdmFsNames& names,
                                const std::function<bool(const Filespace&)>& work);

// Like admReply, but for result codes of the inventory.
AdmRc admReplyIm(const AdmCmdDesc& cmd, ImRc answer, std::initializer_list<AdmReply> replies = {},
                 std::string_view object = {});
