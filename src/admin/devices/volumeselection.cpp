#include "admin/devices/volumeselection.h"

#include "admin/admoperand.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/device.h"

static bool isDigit(char one) { return one >= '0' && one <= '9'; }
static bool isLetterOrDigit(char one) { return isDigit(one) || (one >= 'A' && one <= 'Z'); }

// Reads a range: two names that differ in a single number.
static bool readRange(std::string_view first, std::string_view last, VolumeSelection& to)
{
    static constexpr std::size_t mostDigits = 18;
    if (first.empty() || first.size() != last.size()) return false;
    const auto areEqual = [&](std::size_t at) { return first[at] == last[at] && isLetterOrDigit(first[at]); };
    std::size_t begin = 0;
    while (begin < first.size() && areEqual(begin)) begin++;
    std::size_t end = begin;
    while (end < first.size() && isDigit(first[end]) && isDigit(last[end])) end++;
    for (std::size_t at = end; at < first.size(); at++)
        if (!areEqual(at)) return false;
    if (end - begin > mostDigits) return false;
    to.prefix = first.substr(0, begin);
    to.suffix = first.substr(end);
    to.low = aToInt64(first.substr(begin, end - begin));
    to.high = aToInt64(last.substr(begin, end - begin));
    to.length = first.size();
    return to.low <= to.high;
}

std::vector<AdmKeyword> VolumeOperands::keywords()
{
    return {{"VOLRANGE", aText(range, 2049)}, {"VOLLIST", admVolumeList(list)}};
}

AdmRc VolumeOperands::read(const AdmCmdDesc& cmd, const std::string& volume, VolumeSelection& selection)
{
    if (const AdmRc rc = admReadVolumeList(cmd, list)) return rc;
    if (!list.empty() && (!volume.empty() || !range.empty())) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "VOLLIST");
    if (!range.empty() && !volume.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "VOLRANGE");
    for (const std::string& name : list) // an empty selection contains all names
        if (const std::string upper = strUpper(name); selection.names.empty() || !selection.contains(upper))
            selection.names.push_back(upper);
    if (range.empty()) return RC_OK;
    const std::string text = strUpper(strTrim(range));
    const std::size_t comma = text.find(',');
    const std::string first = text.substr(0, comma), last = comma == std::string::npos ? "" : text.substr(comma + 1);
    for (const std::string& name : {first, last})
        if (!name.empty() && !strIsValidName(name)) return admTell(cmd, RC_SYNTAX, PVR_BAD_VOLUME_NAME, name);
    const bool isOne = !first.empty() && first == last;
    if (isOne) selection.names = {first};
    if (isOne || readRange(first, last, selection)) return RC_OK;
    return admTell(cmd, RC_SYNTAX, PVR_BAD_VOLUME_RANGE, text);
}
