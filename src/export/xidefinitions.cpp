/*
 * Describes how the definitions of policies, schedules, administrators, nodes and filespaces lie
 * in the records of an export stream, and converts the parts of a schedule that cannot go over as
 * they are. A layout holds a record's type, its length and the byte offset of each member it
 * carries. Offsets rise from 4, and the distance to the next one is the room that a member has.
 * Commands with passwords are enciphered by xiHideCommand() and recovered by xiShowCommand(),
 * which needs the same schedule name. Time units, days and actions go through one set of tables in
 * both directions, with xiCodeOf() and xiWordOf().
 */
#include "export/xidefinitions.h"

#include "command/command.h"
#include "command/mask.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "schedule/cswords.h"

// ---- Policy --------------------------------------------------------------------------------------------------------

const XiLayout<XiDomain> xiDomainLayout{XiType::domain,
                                        16,
                                        {{4, &XiDomain::name},
                                         {8, &XiDomain::description},
                                         {12, &XiDomain::backupGraceDays},
                                         {14, &XiDomain::archiveGraceDays}}};

// Policy records refer to each other by name: a set names its domain, a management class adds the
// set, and a copy group adds the class. So each record can be placed by its own content.
const XiLayout<XiPolicySet> xiPolicySetLayout{XiType::policySet,
                                              17,
                                              {{4, &XiPolicySet::domain},
                                               {8, &XiPolicySet::name},
                                               {12, &XiPolicySet::description},
                                               {16, &XiPolicySet::isActive}}};

// isActive has a single byte at 12, so the members behind it begin at 13, 17 and 21. Fields are
// packed without alignment, and a change to one member's room moves all offsets behind it and the
// length.
const XiLayout<XiMgmtClass> xiMgmtClassLayout{XiType::managementClass,
                                              32,
                                              {{4, &XiMgmtClass::domain},
                                               {8, &XiMgmtClass::set},
                                               {12, &XiMgmtClass::isActive},
                                               {13, &XiMgmtClass::name},
                                               {17, &XiMgmtClass::description},
                                               {21, &XiMgmtClass::isDefault},
                                               {22, &XiMgmtClass::technique},
                                               {24, &XiMgmtClass::migrateAfterDays},
                                               {26, &XiMgmtClass::needsBackup},
                                               {28, &XiMgmtClass::migrationPool}}};
// Agrees with xiMgmtClassLayout up to offset 22, where `technique` would begin. Both layouts use
// the same struct, so with this one the members from `technique` on have no place in the record.
const XiLayout<XiMgmtClass> xiOldMgmtClassLayout{XiType::oldManagementClass,
                                                 22,
                                                 {{4, &XiMgmtClass::domain},
                                                  {8, &XiMgmtClass::set},
                                                  {12, &XiMgmtClass::isActive},
                                                  {13, &XiMgmtClass::name},
                                                  {17, &XiMgmtClass::description},
                                                  {21, &XiMgmtClass::isDefault}}};

// The second numbers in the last list cut the record at the start of a field, counted from its
// end: 50 - 3 = 47, where beginsWithEvent begins, and 47 - 4 = 43, where tocPool begins. The
// offsets and these numbers have to be changed together.
const XiLayout<XiCopyGroup> xiCopyGroupLayout{XiType::copyGroup,
                                              50,
                                              {{4, &XiCopyGroup::domain},
                                               {8, &XiCopyGroup::set},
                                               {12, &XiCopyGroup::isActive},
                                               {13, &XiCopyGroup::className},
                                               {17, &XiCopyGroup::name},
                                               {21, &XiCopyGroup::type},
                                               {23, &XiCopyGroup::frequencyDays},
                                               {25, &XiCopyGroup::mode},
                                               {27, &XiCopyGroup::serialization},
                                               {29, &XiCopyGroup::versionsExisting},
                                               {31, &XiCopyGroup::versionsDeleted},
                                               {33, &XiCopyGroup::extraDays},
                                               {35, &XiCopyGroup::onlyDays},
                                               {37, &XiCopyGroup::archiveDays},
                                               {39, &XiCopyGroup::pool},
                                               {43, &XiCopyGroup::tocPool},
                                               {47, &XiCopyGroup::beginsWithEvent},
                                               {48, &XiCopyGroup::leastDays}},
                                              {{14, 3}, {13, 4}}};

// ---- Schedules -----------------------------------------------------------------------------------------------------

const XiLayout<XiSchedule> xiScheduleLayout{XiType::schedule,
                                            84,
                                            {{4, &XiSchedule::domain},
                                             {8, &XiSchedule::name},
                                             {12, &XiSchedule::description},
                                             {16, &XiSchedule::priority},
                                             {18, &XiSchedule::start},
                                             {25, &XiSchedule::dayOfWeek},
                                             {29, &XiSchedule::expiration},
                                             {36, &XiSchedule::duration},
                                             {40, &XiSchedule::durationUnits},
                                             {44, &XiSchedule::period},
                                             {48, &XiSchedule::periodUnits},
                                             {52, &XiSchedule::action},
                                             {56, &XiSchedule::options},
                                             {60, &XiSchedule::objects},
                                             {64, &XiSchedule::isEnhanced},
                                             {68, &XiSchedule::months},
                                             {72, &XiSchedule::daysOfMonth},
                                             {76, &XiSchedule::weeksOfMonth},
                                             {80, &XiSchedule::daysOfWeek}},
                                            {{15, 20}}};
// Uses the same struct as client schedules, but the record has isActive and lacks the domain, the
// action and the options. The offsets therefore differ, while the last 20 bytes have the same
// members: 74 - 20 = 54 is where isEnhanced begins, as 84 - 20 = 64 is for client schedules.
const XiLayout<XiSchedule> xiAdminScheduleLayout{XiType::adminSchedule,
                                                 74,
                                                 {{4, &XiSchedule::name},
                                                  {8, &XiSchedule::isActive},
                                                  {10, &XiSchedule::description},
                                                  {14, &XiSchedule::priority},
                                                  {16, &XiSchedule::start},
                                                  {23, &XiSchedule::dayOfWeek},
                                                  {27, &XiSchedule::expiration},
                                                  {34, &XiSchedule::duration},
                                                  {38, &XiSchedule::durationUnits},
                                                  {42, &XiSchedule::period},
                                                  {46, &XiSchedule::periodUnits},
                                                  {50, &XiSchedule::objects},
                                                  {54, &XiSchedule::isEnhanced},
                                                  {58, &XiSchedule::months},
                                                  {62, &XiSchedule::daysOfMonth},
                                                  {66, &XiSchedule::weeksOfMonth},
                                                  {70, &XiSchedule::daysOfWeek}},
                                                 {{15, 20}}};

// Ties a node to a schedule by names alone. The domain is part of it because a client schedule's
// record, too, is named by domain and schedule.
const XiLayout<XiAssociation> xiAssociationLayout{
    XiType::association, 16, {{4, &XiAssociation::domain}, {8, &XiAssociation::schedule}, {12, &XiAssociation::node}}};

// An enciphered command: "$$SECRET$$", the cipher, the command's length, and the enciphered text in hexadecimal digits.
static constexpr std::string_view secretMark = "$$SECRET$$";

bool xiHideCommand(XiSchedule& schedule, XiCipher cipher)
{
    std::string content;
    // Masking serves as the test here: its result is searched for the mark and then dropped. A
    // command without a password is left readable.
    if (admMaskPasswords(schedule.objects).find(admPasswordMark) == std::string::npos) return true;
    // The schedule's name goes into the protection, and xiShowCommand() passes it again. A
    // schedule must not be renamed between the two. On failure the command is left as it was.
    if (!xiProtect(schedule.name, cipher, schedule.objects, content)) return false;
    // A command of 30 characters with a cipher of number 2 gives the mark, then "2 30 " and the
    // digits. The length is that of the readable command, which xiRecover() asks for. Hexadecimal
    // digits contain no blanks, so the text can be split into words again.
    schedule.objects = std::string(secretMark) + std::to_string(static_cast<int>(cipher)) + ' ' +
                       std::to_string(schedule.objects.size()) + ' ' + strToHex(content);
    return true;
}

bool xiShowCommand(XiSchedule& schedule)
{
    // A command without the mark was not enciphered and stays as it is.
    if (!schedule.objects.starts_with(secretMark)) return true;
    std::string content, command;
    // `rest` looks into schedule.objects, so that string must not change before the last word has
    // been read. The result is therefore built in `command` and assigned at the end.
    std::string_view rest = std::string_view(schedule.objects).substr(secretMark.size());
    // Each call takes one word off `rest`, so the order of these statements has to match the order
    // in which xiHideCommand() wrote the words.
    const auto cipher = static_cast<XiCipher>(aToInt64(strNextWord(rest)));
    const std::size_t size = aToInt64(strNextWord(rest));
    // Text that is not hexadecimal, or that cannot be recovered, gives false and leaves the
    // schedule unchanged.
    if (!strFromHex(strNextWord(rest), content)) return false;
    if (!xiRecover(schedule.name, cipher, content, size, command)) return false;
    schedule.objects = command;
    return true;
}

namespace
{
// Pairs the number that the server uses for a word with the number that stands for it in the
// stream. A code in use has to keep its meaning, or the reading side would take it for another
// word.
struct Code {
    std::uint32_t value, code;
};
// `codes` only refers to an array, which has to live as long as the list. `word` gives the text
// for the server's number, not for the code.
struct CodeList {
    std::span<const Code> codes;
    const char* (*word)(std::uint32_t value);
};
} // namespace

// Turns values of different enumerations into plain numbers, so that one type of table serves for
// all of them.
template <typename Enum> static constexpr Code code(Enum value, std::uint32_t code)
{
    return {static_cast<std::uint32_t>(value), code};
}

static const CodeList& listOf(XiWords words)
{
    // The codes do not follow from the values, so both directions search the tables. No code
    // occurs in two of the three: the units have 11 to 19, the days 20 to 29, and the actions 8 to
    // 10 and 37 to 42.
    static constexpr Code units[] = {
        code(TimeUnit::days, 11),   code(TimeUnit::hours, 12), code(TimeUnit::minutes, 14),
        code(TimeUnit::months, 15), code(TimeUnit::once, 16),  code(TimeUnit::seconds, 17),
        code(TimeUnit::weeks, 18),  code(TimeUnit::years, 19), code(TimeUnit::indefinite, 13)};
    // Day 0 stands behind day 6 and has code 26. The rule "value plus 19" holds for days 1 to 6,
    // but would give 19 here, which is the code for years.
    static constexpr Code days[] = {{1, 20}, {2, 21}, {3, 22},         {4, 23},         {5, 24},
                                    {6, 25}, {0, 26}, {csWeekday, 27}, {csWeekend, 28}, {csAnyDay, 29}};
    static constexpr Code actions[] = {code(ScheduleAction::incremental, 8),  code(ScheduleAction::selective, 9),
                                       code(ScheduleAction::archive, 10),     code(ScheduleAction::restore, 37),
                                       code(ScheduleAction::retrieve, 38),    code(ScheduleAction::command, 39),
                                       code(ScheduleAction::macro, 40),       code(ScheduleAction::imageBackup, 41),
                                       code(ScheduleAction::imageRestore, 42)};
    // The lists stand in the order of XiWords, whose value is the index below. A new kind of word
    // needs its list at the same place, and there is no check of the range.
    static const CodeList lists[] = {
        {units, [](std::uint32_t value) { return csTimeUnitText(static_cast<TimeUnit>(value)); }},
        {days, csDayOfWeekText},
        {actions, [](std::uint32_t value) { return csActionText(static_cast<ScheduleAction>(value)); }}};
    return lists[static_cast<int>(words)];
}

std::uint32_t xiCodeOf(XiWords words, std::uint32_t value)
{
    for (const Code& one : listOf(words).codes)
        if (one.value == value) return one.code;
    // No table has 0 as a code, so 0 clearly means that the value has no code.
    return 0;
}

// Goes from the code back to the server's number and from there to the text: for days, 26 gives 0,
// and csDayOfWeekText() turns that into the word. The caller has to expect a null pointer, which
// an unknown code gives, as does a code from another list.
const char* xiWordOf(XiWords words, std::uint32_t code)
{
    const CodeList& list = listOf(words);
    for (const Code& one : list.codes)
        if (one.code == code) return list.word(one.value);
    return nullptr;
}

// ---- Nodes and administrators --------------------------------------------------------------------------------------

const XiLayout<XiOptionSet> xiOptionSetLayout{
    XiType::optionSet, 12, {{4, &XiOptionSet::name}, {8, &XiOptionSet::description}}};

// Each option names its set, since the set's own record has just a name and a description and does
// not list its options.
const XiLayout<XiClientOption> xiClientOptionLayout{XiType::clientOption,
                                                    24,
                                                    {{4, &XiClientOption::set},
                                                     {8, &XiClientOption::name},
                                                     {12, &XiClientOption::value},
                                                     {16, &XiClientOption::force},
                                                     {20, &XiClientOption::number}}};

// The last list again cuts at the start of a field: 32 - 4 = 28 leaves out the emails, 28 - 6 = 22
// also the cipher and the password's size, and 22 - 4 = 18 also passwordDays. What is left then
// ends with isLocked.
const XiLayout<XiAdmin> xiAdminLayout{XiType::admin,
                                      32,
                                      {{4, &XiAdmin::name},
                                       {8, &XiAdmin::password, true},
                                       {12, &XiAdmin::contact},
                                       {16, &XiAdmin::isLocked},
                                       {18, &XiAdmin::passwordDays},
                                       {22, &XiAdmin::cipher},
                                       {26, &XiAdmin::passwordSize},
                                       {28, &XiAdmin::emails}},
                                      {{17, 4}, {15, 6}, {5, 4}}};

const XiLayout<XiAuthority>& xiAuthorityLayout(XiType type)
{
    // Two forms are enough for all authorities. One has the administrator's name alone and is 4 +
    // 4 = 8 bytes long; the other adds the scope at 8 and has 12.
    static const auto alone = [](XiType one) { return XiLayout<XiAuthority>{one, 8, {{4, &XiAuthority::admin}}}; };
    static const auto scoped = [](XiType one) {
        return XiLayout<XiAuthority>{one, 12, {{4, &XiAuthority::admin}, {8, &XiAuthority::scope}}};
    };
    // Built at the first call and kept until the program ends, so the reference that is returned
    // stays valid and callers need not copy the layout.
    static const XiLayout<XiAuthority> layouts[] = {alone(XiType::systemAuthority),   scoped(XiType::policyAuthority),
                                                    scoped(XiType::storageAuthority), alone(XiType::operatorAuthority),
                                                    alone(XiType::analystAuthority),  scoped(XiType::accessAuthority),
                                                    scoped(XiType::ownerAuthority)};
    for (const XiLayout<XiAuthority>& layout : layouts)
        if (layout.type == type) return layout;
    // A type that is not in the table gets the layout of systemAuthority, which has no scope. No
    // error is told, so the caller has to make sure that the type is an authority.
    return layouts[0];
}

// The numbers at the end take the record apart from behind: 96 - 4 = 92 is where the emails begin,
// 92 - 14 = 78 the agents, 78 - 22 = 56 txnGroupMax, 56 - 2 = 54 validateProtocol, 54 - 2 = 52
// autoFsRename, 52 - 4 = 48 passwordDays, and 48 - 12 = 36 the url. A member put between two
// others would shift these boundaries, so a new one belongs at the end, with a pair of its own at
// the front of the list.
const XiLayout<XiNode> xiNodeLayout{XiType::node,
                                    96,
                                    {{4, &XiNode::name},
                                     {8, &XiNode::domain},
                                     {12, &XiNode::password, true},
                                     {16, &XiNode::contact},
                                     {20, &XiNode::platform},
                                     {24, &XiNode::compression},
                                     {26, &XiNode::conversionState},
                                     {27, &XiNode::mountPoints},
                                     {28, &XiNode::mayDeleteArchives},
                                     {30, &XiNode::mayDeleteBackups},
                                     {32, &XiNode::hasNoOwner},
                                     {33, &XiNode::keepsMountPoint},
                                     {34, &XiNode::isLocked},
                                     {36, &XiNode::url},
                                     {40, &XiNode::optionSet},
                                     {44, &XiNode::aggregates},
                                     {46, &XiNode::type},
                                     {48, &XiNode::passwordDays},
                                     {52, &XiNode::autoFsRename},
                                     {54, &XiNode::validateProtocol},
                                     {56, &XiNode::txnGroupMax},
                                     {60, &XiNode::writePath},
                                     {64, &XiNode::readPath},
                                     {68, &XiNode::sessionsByServerOnly},
                                     {70, &XiNode::highAddress},
                                     {74, &XiNode::lowAddress},
                                     {78, &XiNode::agents},
                                     {82, &XiNode::targets},
                                     {86, &XiNode::cipher},
                                     {90, &XiNode::passwordSize},
                                     {92, &XiNode::emails}},
                                    {{17, 4}, {15, 14}, {13, 22}, {9, 2}, {8, 2}, {5, 4}, {4, 12}}};

// ---- Filespaces ----------------------------------------------------------------------------------------------------

const XiLayout<XiFilespace> xiFilespaceLayout{XiType::filespace,
                                              44,
                                              {{4, &XiFilespace::node},
                                               {8, &XiFilespace::name},
                                               {12, &XiFilespace::type},
                                               {16, &XiFilespace::info, true},
                                               {20, &XiFilespace::delimiter},
                                               {21, &XiFilespace::nameCode},
                                               {23, &XiFilespace::occupancy},
                                               {31, &XiFilespace::capacity},
                                               {39, &XiFilespace::flag},
                                               {40, &XiFilespace::nameOnTarget}},
                                              {{17, 4}, {8, 1}}};

// `copy` has one byte at 12, which puts the names behind it at odd offsets and makes the length 29
// + 4 = 33. There is no list of shorter lengths here, unlike in the filespace's layout.
const XiLayout<XiAccessRule> xiAccessRuleLayout{XiType::accessRule,
                                                33,
                                                {{4, &XiAccessRule::node},
                                                 {8, &XiAccessRule::owner},
                                                 {12, &XiAccessRule::copy},
                                                 {13, &XiAccessRule::accessNode},
                                                 {17, &XiAccessRule::accessOwner},
                                                 {21, &XiAccessRule::filespace},
                                                 {25, &XiAccessRule::high, true},
                                                 {29, &XiAccessRule::low, true}}};
