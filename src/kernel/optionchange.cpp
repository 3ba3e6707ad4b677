// One option changes at a time, so that the option and its component get the same value.
#include "kernel/optionchange.h"

#include <utility>

#include "kernel/optionfile.h"
#include "kernel/optiontable.h"
#include "platform/file.h"
#include "platform/mutex.h"

namespace
{
// The options are told apart by their addresses, so an option must stay in place as long as its
// routine is registered.
struct ChangeRoutine {
    const NumberOption* option;
    std::function<int(std::int64_t)> routine;
};
} // namespace

static PkMutex changeMutex("change of an option");
static std::vector<ChangeRoutine> changeRoutines GUARDED_BY(changeMutex);

void optOnChange(const NumberOption& option, std::function<int(std::int64_t)> routine)
{
    const Locked lock(changeMutex);
    // An option has one routine at most; a new one replaces the earlier.
    std::erase_if(changeRoutines, [&](const ChangeRoutine& each) { return each.option == &option; });
    changeRoutines.push_back({&option, std::move(routine)});
}

static const OptionRow* findRow(std::string_view name)
{
    // optFindRow cuts the option's name off the front of `name`, which is a copy here, so the
    // caller's text is unchanged.
    const OptionRow* const row = optFindRow(name);
    return name.empty() ? row : nullptr; // text after the option's name is not allowed
}

static int tellComponent(const OptionRow& row, std::string_view value) REQUIRES(changeMutex)
{
    NumberOption* const* const field = std::get_if<NumberOption*>(&row.field);
    if (!field) return 0;
    // The value has passed check, so the parsed number exists. The routine runs under changeMutex
    // and during this loop, so it must not call optOnChange, which changes the list.
    for (const ChangeRoutine& each : changeRoutines)
        if (each.option == *field) return each.routine(*optParseNumber(row, value));
    return 0;
}

static bool isAllowed(const OptionRow& row, std::string_view value)
{
    // Values for the later kinds of field are not judged here; change can still report badValue
    // for them when optStore refuses.
    return row.field.index() >= 2 || optParseNumber(row, value).has_value();
}

// std::get throws for another kind of field, so only rows of number options may have zeroStays.
static bool staysAtZero(const OptionRow& row) { return row.zeroStays && *std::get<NumberOption*>(row.field) == 0; }

static OptChange check(const OptionRow& row, std::string_view value)
{
    if (!row.canChange || staysAtZero(row)) return OptChange::fixed;
    // An option with zeroStays can neither leave zero nor reach it while the server runs: at 0
    // each value gives `fixed`, at 5 the value 0 gives `badValue`.
    if (!isAllowed(row, value) || (row.zeroStays && optParseNumber(row, value) == 0)) return OptChange::badValue;
    return OptChange::done;
}

OptChange optCheckValue(std::string_view name, std::string_view value)
{
    if (const OptionRow* const row = findRow(name)) return check(*row, value);
    return optFindWithoutEffect(name).empty() ? OptChange::unknown : OptChange::noEffect;
}

static OptChange change(const OptionRow& row, std::string_view value) REQUIRES(changeMutex)
{
    if (const OptChange wrong = check(row, value); wrong != OptChange::done) return wrong;
    // The component is asked before the value is stored, so after a refusal the option still has
    // its old value.
    if (tellComponent(row, value)) return OptChange::refused;
    return optStore(row, value) ? OptChange::done : OptChange::badValue;
}

static bool isForNow(const OptionRow& row) { return row.loosens && *row.loosens; }

static int appendToFile(const OptionRow& row)
{
    const std::string name = optFileName();
    std::string text;
    if (const int error = fileReadAll(name, text)) return error;
    // Without this, a last line that lacks its line end would run together with the new one.
    if (!text.empty() && !text.ends_with('\n')) text += '\n';
    // The old line stays in the file. storeLines keeps the order of lines for the same option, so
    // the new one is stored after it at the next start.
    text.append(row.keyword).append(" ").append(optShown(row)).append("\n");
    return fileReplace(name, text);
}

OptChange optSetInFile(std::string_view name, std::string_view value)
{
    const OptionRow* const row = findRow(name);
    if (!row) return OptChange::unknown;
    const Locked lock(changeMutex);
    const OptChange result = change(*row, value);
    if (result != OptChange::done) return result;
    // Looked at after the change, so the flag is read in its new state.
    if (isForNow(*row)) return OptChange::doneForNow;
    // With notInFile the running server already uses the new value; only the file lacks it.
    return appendToFile(*row) ? OptChange::notInFile : OptChange::done;
}
