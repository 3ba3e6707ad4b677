/*
 * Interprets the filespace operand of a command and walks the filespaces it selects.
 * admReadFsNames must run first: it checks the text against the name type and code type and leaves
 * either a list of ids or a pattern in AdmFsNames, or neither for "*". admForEachFs then goes by
 * the ids if there are any and otherwise by the pattern and code type. The remaining functions
 * bring names into stored or hexadecimal form, compute usage, and turn inventory result codes into
 * command replies.
 */
#include "admin/fsnames.h"

#include "kernel/convert.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "kernel/unicode.h"
#include "messages/admin.h"
#include "messages/command.h"

AdmValue aFsNameType(AdmFsNames& names)
{
    return aWord<FsNameType>(
        names.nameType,
        {{"SERVER", 6, FsNameType::server}, {"UNICODE", 3, FsNameType::unicode}, {"FSID", 4, FsNameType::id}});
}

AdmValue aFsCodeType(AdmFsNames& names)
{
    return aWord<FsCodeType>(names.codeType, {{"UNICODE", 3, FsCodeType::unicode},
                                              {"NONUNICODE", 6, FsCodeType::nonUnicode},
                                              {"BOTH", 4, FsCodeType::both}});
}

// A name that has the tag but can't be converted also gives an empty text, so callers see no
// error.
std::string admFsHexName(const Filespace& fs)
{
    std::string digits;
    const bool hasDigits =
        hasUnicodeTag(fs.name) && psConvertStr(fs.name, TextForm::unicode, TextForm::hexadecimal, digits) == 0;
    return hasDigits ? digits : "";
}

// An occupancy of 50 in a capacity of 200 gives 25. A capacity of 0 gives 0 instead of a division
// by zero, and an occupancy above the capacity gives more than 100.
double admFsPercentUsed(const Filespace& fs)
{
    return fs.capacity ? 100.0 * static_cast<double>(fs.occupancy) / static_cast<double>(fs.capacity) : 0;
}

AdmRc admStoredFsName(const AdmCmdDesc& cmd, const char* keyword, bool isUnicode, std::string& name)
{
    if (isUnicode)
        if (const int rc = psConvertStr(name, TextForm::local, TextForm::unicode, name))
            return admRefuse(cmd, RC_ERROR, ADM_UNICODE_CONV_FAILED, keyword, rc);
    // The length is tested after the conversion, so the limit applies to the stored form and not
    // to what was typed.
    return name.size() > imLongestFsName ? admRefuse(cmd, RC_SYNTAX, ADM_INV_FILESPACE_NAME, name) : RC_OK;
}

// Reads ids separated by commas, so "3,7" gives 3 and 7. One bad item refuses the whole operand,
// and so does a text without items. Duplicates are kept, and admForEachFs then visits that
// filespace twice.
static AdmRc readIds(const AdmCmdDesc& cmd, AdmFsNames& names)
{
    std::string_view rest(names.text);
    for (std::string_view item; strNextCommaItem(rest, item);) {
        std::uint64_t id;
        // The range ends just below imObjectSetFs, so that id can't be named in a command.
        if (!admTakeNumber(item, 1, imObjectSetFs - 1, id)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, names.text);
        names.ids.push_back(static_cast<std::uint32_t>(id));
    }
    return names.ids.empty() ? admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, names.text) : RC_OK;
}

AdmRc admReadFsNames(const AdmCmdDesc& cmd, AdmFsNames& names)
{
    // An empty text with NAMETYPE=FSID passes here because readIds refuses it.
    if (names.text.empty() && names.nameType != FsNameType::id)
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_FILESPACE_NAME, names.text);
    // "*" leaves pattern and ids unset. This is the only way in which a CODETYPE other than BOTH
    // gets through.
    if (names.text == "*")
        return names.nameType == FsNameType::server ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "NAMETYPE");
    if (names.codeType != FsCodeType::both) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "CODETYPE");
    if (names.nameType == FsNameType::id) return readIds(cmd, names);
    // The pattern is encoded first, then converted and measured in place inside `names`.
    return admStoredFsName(cmd, "NAMETYPE", names.nameType == FsNameType::unicode,
                           names.pattern.emplace(encodePattern(names.text)));
}

static ImRc forIds(TmTxnDesc* txn, std::uint32_t node, const AdmFsNames& names,
                   const std::function<bool(const Filespace&)>& work)
{
    for (const std::uint32_t id : names.ids) {
        Filespace fs;
        const ImRc rc = imGetFsDefinition(txn, node, id, fs);
        // An id without a filespace is skipped, while other errors end the walk. When `work` stops
        // the walk, the result is still imOk.
        if (rc && rc != imNoFs) return rc;
        if (!rc && !work(fs)) break;
    }
    return imOk;
}

ImRc admForEachFs(TmTxnDesc* txn, std::uint32_t node, const AdmFsNames& names,
                  const std::function<bool(const Filespace&)>& work)
{
    // The code type isn't looked at for ids, since admReadFsNames accepts ids only with
    // CODETYPE=BOTH.
    if (!names.ids.empty()) return forIds(txn, node, names, work);
    return imForEachFs(txn, node, names.pattern, [&](const Filespace& fs) {
        const FsCodeType type = hasUnicodeTag(fs.name) ? FsCodeType::unicode : FsCodeType::nonUnicode;
        // Returning true passes over this filespace and goes on with the next one.
        if (names.codeType != FsCodeType::both && names.codeType != type) return true;
        return work(fs);
    });
}

// Replies that suit every command. Codes without a case of their own, such as imNoFs, count as
// internal errors, so a command that expects them must list them in its own replies.
static AdmAnswer generalAnswer(ImRc answer)
{
    switch (answer) {
    case imOk:
        return admOk;
    case imNoMemory:
        return admNoMemory;
    case imNoLogSpace:
        return admNoLogSpace;
    case imNoDbSpace:
        return admNoDbSpace;
    case imLockConflict:
        return admLockConflict;
    case imAborted:
        return admTxnAborted;
    default:
        return admInternal;
    }
}

AdmRc admReplyIm(const AdmCmdDesc& cmd, ImRc answer, std::initializer_list<AdmReply> replies, std::string_view object)
{
    // The command's own replies win over the general ones. With no entry for imNoMemory, for
    // example, the answer becomes admNoMemory.
    for (const AdmReply& reply : replies)
        if (reply.answer == answer) return admReply(cmd, answer, replies, object);
    return admReply(cmd, generalAnswer(answer));
}
