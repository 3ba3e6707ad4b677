// Reads the operands of device classes.
#include "admin/storage/classkeywords.h"

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "admin/storage/storagecommands.h"
#include "device/centera/pvrcentera.h"
#include "device/mms/mms.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "platform/file.h"
#include "platform/filesystem.h"

// Turns the typed operands of a device class into a checked set of attribute changes, and a stored
// class back into a command. admReadClassOperands collects keywords as plain text, since their
// meaning depends on the device type. admDescribeNewClass and admDescribeChanges then find the row
// of that type in types() and run its keyword readers, each of which checks one value and adds it
// to the ClassChanges. For a new class the defaults go in first, so typed values come after them.
// Each type section supplies its keyword table, defaults, description and, where needed, a final
// check.
static constexpr const char *deviceType = "DEVTYPE", *directoryList = "DIRECTORY";

// The message names the keyword, not the value typed, so readers with different rules can share
// it.
AdmRc admIsBadForClass(const AdmCmdDesc& cmd, const char* keyword)
{
    return admRefuse(cmd, RC_SYNTAX, ATTRIB_BAD_VALUE, keyword);
}

// ---- FILE ----------------------------------------------------------------------------------------------------------

static AdmRc takeFileFormat(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    // The least length, 5, is the full length of DRIVE, so no shorter form is meant to pass. It is
    // the sole format here and is stored as 0.
    if (!admFits(text, "DRIVE", 5)) return admIsBadForClass(cmd, "FORMAT");
    to.set(&DeviceClass::format, ssClassNumber(0U));
    return RC_OK;
}

AdmRc admTakeMountLimit(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    static constexpr std::uint32_t most = 4096;
    // Starts as the value for DRIVES. If that word was typed, the test below stops before aNumber
    // and this value is kept; otherwise aNumber must supply a number from 0 to 4096.
    std::uint32_t limit = pvrAllDrives;
    if (!admFits(text, "DRIVES", 6) && !aNumber(limit, 0, most)(text)) return admIsBadForClass(cmd, "MOUNTLIMIT");
    to.set(&DeviceClass::mountLimit, ssClassNumber(limit));
    return RC_OK;
}

// Reads a size with its unit: 500K, 20M, 3G.
AdmRc admTakeCapacity(const AdmCmdDesc& cmd, const char* keyword, const std::string& text,
                      ClassAttribute DeviceClass::*attribute, ClassChanges& to)
{
    static constexpr std::string_view units = "KMG";
    static constexpr std::uint64_t least = 100 << 10;
    const std::string typed = strUpper(text);
    // The test for empty text has to come first, because back() on an empty string is undefined.
    // Empty text and an unknown unit then take the same way out.
    const std::size_t unit = typed.empty() ? units.npos : units.find(typed.back());
    if (unit == units.npos) return admIsBadForClass(cmd, keyword);
    // The place of the letter in KMG gives the shift: K is 10, M is 20 and G is 30. So 3G becomes
    // 3 << 30, or 3221225472 bytes.
    const std::size_t shift = 10 * (unit + 1);
    std::uint64_t number = 0;
    const std::string_view digits = std::string_view(typed).substr(0, typed.size() - 1);
    // The upper bound shrinks with the unit, so that the shift can't push bits out of 64. After
    // that the size must reach 100K, which is 102400 bytes: 100K passes, 99K with its 101376 bytes
    // does not.
    if (!admTakeNumber(digits, 1, UINT64_MAX >> shift, number) || number << shift < least)
        return admIsBadForClass(cmd, keyword);
    to.set(attribute, ssClassNumber(number << shift));
    return RC_OK;
}
static AdmRc takeMaxCapacity(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    return admTakeCapacity(cmd, "MAXCAPACITY", text, &DeviceClass::maxCapacity, to);
}

static AdmRc takeLibrary(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    const std::string name = strUpper(text);
    // An empty name is accepted and stored, which leaves the class without a library. A name is
    // checked for its form only and isn't looked up, unlike in admTakeMediaLibrary.
    if (!name.empty() && !admIsObjectName(name, ssLongestName)) return admIsBadForClass(cmd, "LIBRARY");
    to.set(&DeviceClass::library, name);
    return RC_OK;
}

static AdmRc takeShared(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    bool isShared = false;
    if (!aYesNo(isShared)(text)) return admIsBadForClass(cmd, "SHARED");
    to.set(&DeviceClass::isShared, ssClassNumber(std::uint32_t{isShared}));
    return RC_OK;
}

static bool hasQuoteOrControl(std::string_view text)
{
    // The byte is taken as unsigned, because where char is signed the bytes of accented letters
    // would be negative and count as control characters. The values tested here, directories and
    // addresses, are later written between quotes in the class description.
    return std::any_of(text.begin(), text.end(), [](unsigned char one) { return one < ' ' || one == '"'; });
}

static AdmRc takeDirectories(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    std::vector<std::string> directories;
    std::string_view list = text;
    for (std::string_view item; strNextCommaItem(list, item);) {
        // An empty item, as between two commas, stays an empty name instead of being turned into
        // some path that might exist.
        const std::string directory = item.empty() ? "" : pkFullPathName(psInInstance(item));
        if (hasQuoteOrControl(item) || !folderExists(directory))
            return admTell(cmd, RC_SYNTAX, INVALID_DIRECTORY_NAME, std::string(item), cmd.name);
        // A directory that can't be written to brings a message but is still accepted; one that
        // doesn't exist ends the command.
        if (!folderIsWritable(directory)) outTextf(cmd.out, DIRECTORY_NOT_WRITABLE, cmd.name, directory);
        directories.push_back(directory);
    }
    if (directories.empty()) return admIsBadForClass(cmd, "DIRECTORY");
    // Assigned only when every item has passed. The typed list replaces the earlier one as a
    // whole, including the default directory of a new class.
    to.directories = directories;
    return RC_OK;
}

// Builds a DEFINE DEVCLASS command from a class. DEVT, MAXCAP and MOUNTL are short forms of
// keywords read further down, so a renamed keyword has to be changed in the describe functions
// too. A type without a row gives an empty text, which callers must expect.
std::string admDefineClassText(const DevClass& one)
{
    const DeviceTypeRow* const type = admDeviceType(one.type);
    return type ? "DEFINE DEVCLASS " + one.name + " DEVT=" + type->device.name + " " + type->describe(one) : "";
}

static void setFileDefaults(ClassChanges& to)
{
    to.set(&DeviceClass::format, ssClassNumber(0U));
    to.set(&DeviceClass::mountLimit, ssClassNumber(20U));
    // The 64-bit operand is needed: 2 << 30 is 2147483648, one more than a 32-bit int can hold.
    to.set(&DeviceClass::maxCapacity, ssClassNumber(std::uint64_t{2} << 30));
    to.directories = {pkFullPathName(psGetInstancePath())};
}

static std::string describeFile(const DevClass& one)
{
    // The marker for all drives is written as the word, which admTakeMountLimit reads back to the
    // same marker.
    const std::string limit = one.mountLimit == pvrAllDrives ? "DRIVES" : std::to_string(one.mountLimit);
    const std::string library = one.library.empty() ? "" : " LIBRARY=" + one.library;
    // Capacities are held in bytes and written in K, so the default of 2 << 30 bytes appears as
    // 2097152K. No remainder is lost for typed sizes, because K is the smallest unit accepted.
    // SHARE is written only when set.
    return "FORMAT=DRIVE MAXCAP=" + std::to_string(one.capacity >> 10) + "K MOUNTL=" + limit + library +
           " DIR=" + pkQuote(strJoin(one.directories, ",")) + (one.isShared ? " SHARE=YES" : "");
}

static constexpr ClassKeyword fileKeywords[] = {{"FORMAT", takeFileFormat},       {"MOUNTLIMIT", admTakeMountLimit},
                                                {"MAXCAPACITY", takeMaxCapacity}, {"LIBRARY", takeLibrary},
                                                {"SHARED", takeShared},           {"DIRECTORY", takeDirectories}};

// ---- REMOVABLEFILE -------------------------------------------------------------------------------------------------

template <ClassAttribute DeviceClass::*attribute, std::uint32_t least>
static AdmRc takeNumber(const AdmCmdDesc& cmd, const char* keyword, const std::string& text, ClassChanges& to)
{
    static constexpr std::uint32_t most = 9999;
    std::uint32_t number = 0;
    if (!aNumber(number, least, most)(text)) return admIsBadForClass(cmd, keyword);
    to.set(attribute, ssClassNumber(number));
    return RC_OK;
}

AdmRc admTakeMountRetention(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    return takeNumber<&DeviceClass::mountRetentionMinutes, 0>(cmd, "MOUNTRETENTION", text, to);
}
AdmRc admTakeMountWait(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    return takeNumber<&DeviceClass::mountWaitMinutes, 0>(cmd, "MOUNTWAIT", text, to);
}

// Accepts a missing library in the device configuration file, which defines libraries after device classes.
AdmRc admTakeMediaLibrary(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    const std::string name = strUpper(text);
    const LibraryPointer library = mmsFindLibDesc(name);
    // An empty administrator marks a command from the file. The name must then at least be well
    // formed, as there may be no library yet to compare it with.
    const bool isFromFile = cmd.administrator.empty() && admIsObjectName(name, mmsLongestName);
    if (!library && !isFromFile) return admRefuse(cmd, RC_NOTFOUND, MMS_LIB_NOT_DEFINED, name);
    // A library that is already known is checked even when the command comes from the file: its
    // type must support mounts and must not be a file library. The null test guards the
    // dereference for one not yet defined.
    if (library && (!mmsTypeOf(library->type).mount || library->type == LibraryType::file))
        return admIsBadForClass(cmd, "LIBRARY");
    to.set(&DeviceClass::library, name);
    return RC_OK;
}

static AdmRc takeTwoSided(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    bool isTwoSided = false;
    if (!aYesNo(isTwoSided)(text)) return admIsBadForClass(cmd, "TWOSIDED");
    to.set(&DeviceClass::isTwoSided, ssClassNumber(isTwoSided ? 1U : 0U));
    return RC_OK;
}

static void setRemovableDefaults(ClassChanges& to)
{
    // 100000 MB, or 104857600000 bytes, which is why the constant is 64 bits wide.
    static constexpr std::uint64_t capacity = 100'000ULL << 20;
    to.set(&DeviceClass::format, ssClassNumber(0U));
    to.set(&DeviceClass::mountLimit, ssClassNumber(pvrAllDrives));
    to.set(&DeviceClass::mountWaitMinutes, ssClassNumber(60U));
    to.set(&DeviceClass::mountRetentionMinutes, ssClassNumber(60U));
    to.set(&DeviceClass::maxCapacity, ssClassNumber(capacity));
    to.set(&DeviceClass::isTwoSided, ssClassNumber(0U));
}

AdmRc admClassMustHave(const AdmCmdDesc& cmd, const ClassChanges& to, ClassAttribute DeviceClass::*attribute,
                       const char* keyword, const PvrTypeRow& type)
{
    // Compares member pointers, so an attribute counts as present once anything has set it, a
    // default included. A keyword can therefore be made mandatory only if the type's defaults
    // leave it out, as those of REMOVABLEFILE do with LIBRARY.
    const bool has = std::any_of(to.attributes.begin(), to.attributes.end(),
                                 [attribute](const auto& one) { return one.first == attribute; });
    return has ? RC_OK : admRefuse(cmd, RC_SYNTAX, DEVCLASS_ATTRIB_MISSING, keyword, type.name);
}

static AdmRc checkRemovableClass(const AdmCmdDesc& cmd, const ClassChanges& to)
{
    return admClassMustHave(cmd, to, &DeviceClass::library, "LIBRARY", pvrRemovableFileType);
}

static std::string describeRemovableClass(const DevClass& one)
{
    const std::string limit = one.mountLimit == pvrAllDrives ? "DRIVES" : std::to_string(one.mountLimit);
    return "MAXCAP=" + std::to_string(one.capacity >> 10) + "K MOUNTL=" + limit +
           " MOUNTWAIT=" + std::to_string(one.mountWaitMinutes) +
           " MOUNTRETENTION=" + std::to_string(one.mountRetentionMinutes) + " LIBRARY=" + one.library +
           " TWOSIDED=" + (one.isTwoSided ? "YES" : "NO");
}

static constexpr ClassKeyword removableKeywords[] = {
    {"FORMAT", takeFileFormat},       {"MOUNTLIMIT", admTakeMountLimit},
    {"MOUNTWAIT", admTakeMountWait},  {"MOUNTRETENTION", admTakeMountRetention},
    {"MAXCAPACITY", takeMaxCapacity}, {"LIBRARY", admTakeMediaLibrary},
    {"TWOSIDED", takeTwoSided}};

// ---- SERVER --------------------------------------------------------------------------------------------------------

static AdmRc takeSessionLimit(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    // The word for all drives is refused before the shared reader could accept it, so the limit is
    // always a number here. describeServerClass relies on this and writes it without a special
    // case.
    return admFits(text, "DRIVES", 6) ? admIsBadForClass(cmd, "MOUNTLIMIT") : admTakeMountLimit(cmd, text, to);
}
static AdmRc takeRetryPeriod(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    return takeNumber<&DeviceClass::retryPeriod, 0>(cmd, "RETRYPERIOD", text, to);
}
static AdmRc takeRetryInterval(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    // The least value is 1, whereas the retry period may be 0.
    return takeNumber<&DeviceClass::retryInterval, 1>(cmd, "RETRYINTERVAL", text, to);
}

AdmRc admTakePrefix(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    static constexpr std::size_t longest = 8;
    const std::string prefix = strUpper(text);
    // Checked after conversion to upper case, so the rules apply to the text that is stored.
    if (!strIsValidPrefix(prefix) || prefix.size() > longest) return admIsBadForClass(cmd, "PREFIX");
    to.set(&DeviceClass::prefix, prefix);
    return RC_OK;
}

// Accepts a missing server in the device configuration file, which defines servers after device classes.
static AdmRc takeServerName(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    const std::string name = strUpper(text);
    const bool isFromFile = cmd.administrator.empty(), isName = strIsValidName(name) && name.size() <= 64;
    // The form of the name, at most 64 characters, is checked in both cases. The lookup is left
    // out for commands from the file, whose servers may not exist yet.
    if (!isName || (!isFromFile && !serverDirectory.find(name))) return admIsBadForClass(cmd, "SERVERNAME");
    to.set(&DeviceClass::serverName, name);
    return RC_OK;
}

static void setServerDefaults(ClassChanges& to)
{
    to.set(&DeviceClass::mountLimit, ssClassNumber(1U));
    to.set(&DeviceClass::mountRetentionMinutes, ssClassNumber(2U));
    to.set(&DeviceClass::maxCapacity, ssClassNumber(std::uint64_t{500} << 20));
    to.set(&DeviceClass::prefix, "KORB");
    to.set(&DeviceClass::retryPeriod, ssClassNumber(10U));
    to.set(&DeviceClass::retryInterval, ssClassNumber(30U));
}

static AdmRc checkServerClass(const AdmCmdDesc& cmd, const ClassChanges& to)
{
    // Comes before the test for SERVERNAME, so under this setting a new class of this type is
    // refused even when its operands are complete.
    if (admIsArchRetProt()) return admRefuse(cmd, RC_SYNTAX, PVR_ARCHRETPROT_DEV_NOT_ALLOWED);
    return admClassMustHave(cmd, to, &DeviceClass::serverName, "SERVERNAME", pvrServerType);
}

static std::string describeServerClass(const DevClass& one)
{
    return "MAXCAP=" + std::to_string(one.capacity >> 10) + "K MOUNTL=" + std::to_string(one.mountLimit) +
           " MOUNTRETENTION=" + std::to_string(one.mountRetentionMinutes) + " PREFIX=" + one.prefix +
           " SERVERNAME=" + one.server + " RETRYPERIOD=" + std::to_string(one.retryMinutes) +
           " RETRYINTERVAL=" + std::to_string(one.retrySeconds);
}

static constexpr ClassKeyword serverKeywords[] = {
    {"MOUNTLIMIT", takeSessionLimit},    {"MOUNTRETENTION", admTakeMountRetention},
    {"MAXCAPACITY", takeMaxCapacity},    {"PREFIX", admTakePrefix},
    {"SERVERNAME", takeServerName},      {"RETRYPERIOD", takeRetryPeriod},
    {"RETRYINTERVAL", takeRetryInterval}};

// ---- CENTERA -------------------------------------------------------------------------------------------------------

static AdmRc takeAddresses(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    static constexpr std::size_t longest = 64;
    // The addresses are stored as typed, without conversion to upper case.
    if (text.empty() || text.size() > longest || hasQuoteOrControl(text)) return admIsBadForClass(cmd, "HLADDRESS");
    to.set(&DeviceClass::highAddress, text);
    return RC_OK;
}

static AdmRc takeMinCapacity(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    static constexpr std::uint64_t least = 1 << 20, most = std::uint64_t{128} << 30;
    if (const AdmRc rc = admTakeCapacity(cmd, "MINCAPACITY", text, &DeviceClass::minCapacity, to)) return rc;
    // Reads back the value that admTakeCapacity has just recorded, relying on set having put it at
    // the end of the list. A value that isn't a number counts as 0 and falls below the least.
    const std::uint64_t bytes = ssNumberOf(to.attributes.back().second).value_or(0);
    // Narrows the shared reader's range to 1M through 128G, both included. 1023K, for example,
    // passes the floor of 100K there but is refused here.
    return bytes < least || bytes > most ? admIsBadForClass(cmd, "MINCAPACITY") : RC_OK;
}

static void setCenteraDefaults(ClassChanges& to)
{
    // No default is set for the address, so checkCenteraClass can tell whether HLADDRESS was
    // typed.
    to.set(&DeviceClass::mountLimit, ssClassNumber(1U));
    to.set(&DeviceClass::minCapacity, ssClassNumber(std::uint64_t{100} << 20));
}

static AdmRc checkCenteraClass(const AdmCmdDesc& cmd, const ClassChanges& to)
{
    return admClassMustHave(cmd, to, &DeviceClass::highAddress, "HLADDRESS", pvrCenteraType);
}

static std::string describeCenteraClass(const DevClass& one)
{
    const std::string limit = one.mountLimit == pvrAllDrives ? "DRIVES" : std::to_string(one.mountLimit);
    return "MOUNTL=" + limit + " HLADDRESS=" + pkQuote(one.addresses);
}

static constexpr ClassKeyword centeraKeywords[] = {
    {"MOUNTLIMIT", admTakeMountLimit}, {"HLADDRESS", takeAddresses}, {"MINCAPACITY", takeMinCapacity}};

// ---- Device types --------------------------------------------------------------------------------------------------

static std::span<const DeviceTypeRow> types()
{
    // Built on the first call and never changed afterwards, so the pointers to rows that
    // admDeviceType and typeByName return stay valid for the rest of the run.
    static const std::vector<DeviceTypeRow> rows = [] {
        // Row order counts twice: typeByName takes the first row that fits, and allTypes lists the
        // names in this order. The FILE row ends before its check, and admDescribeNewClass tests
        // for that.
        std::vector<DeviceTypeRow> made{
            {pvrFileType, 4, 4, fileKeywords, setFileDefaults, describeFile},
            {pvrRemovableFileType, 9, 15, removableKeywords, setRemovableDefaults, describeRemovableClass,
             checkRemovableClass},
            {pvrServerType, 6, 19, serverKeywords, setServerDefaults, describeServerClass, checkServerClass},
            {pvrCenteraType, 7, 26, centeraKeywords, setCenteraDefaults, describeCenteraClass, checkCenteraClass}};
        for (const DeviceTypeRow& row : admTapeClasses()) made.push_back(row);
        made.push_back(admFilerClass());
        return made;
    }();
    return rows;
}

// Returns null for a type that has no row, so callers have to test the result.
const DeviceTypeRow* admDeviceType(DeviceType type)
{
    for (const DeviceTypeRow& row : types())
        if (row.device.type == type) return &row;
    return nullptr;
}

static const DeviceTypeRow* typeByName(const std::string& typed)
{
    for (const DeviceTypeRow& row : types())
        if (admFits(typed, row.device.name, row.least)) return &row;
    return nullptr;
}

static std::string allTypes()
{
    std::string names;
    for (const DeviceTypeRow& row : types()) names += (names.empty() ? "" : ", ") + std::string(row.device.name);
    return names;
}

// ---- Reading the operands ------------------------------------------------------------------------------------------

AdmRc admReadClassOperands(AdmCmdDesc& cmd, ClassOperands& operands)
{
    // Holds the keywords of all types together, because DEVTYPE may come after the others, or not
    // at all in an update. takeOne later refuses those that don't suit the type.
    static constexpr const char* names[] = {
        deviceType,        "FORMAT",        "MOUNTLIMIT",  "MOUNTRETENTION", "MOUNTWAIT", "MAXCAPACITY",
        "MINCAPACITY",     "ESTCAPACITY",   "PREFIX",      "DRIVELETTER",    "LIBRARY",   directoryList,
        "TWOSIDED",        "SERVERNAME",    "RETRYPERIOD", "RETRYINTERVAL",  "SHARED",    "WORM",
        "DRIVEENCRYPTION", "SCALECAPACITY", "HLADDRESS"};
    std::vector<AdmKeyword> keywords;
    for (const char* const name : names)
        keywords.push_back({name, [&operands, name](std::string_view text) {
                                operands.given.push_back({name, std::string(text)});
                                return true;
                            }});
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(operands.name)}, keywords)) return rc;
    // Compares each keyword with those before it, so a repeated keyword is refused even when both
    // values are equal. Later code can then take the first match as the only one.
    for (auto given = operands.given.begin(); given != operands.given.end(); ++given)
        if (std::any_of(operands.given.begin(), given,
                        [&](const ClassOperands::Given& other) { return other.keyword == given->keyword; }))
            return admRefuse(cmd, RC_SYNTAX, ATTRIB_REDUNDANT, given->keyword);
    for (const ClassOperands::Given& given : operands.given) {
        // For keywords other than DIRECTORY the list is empty and the inner loop does nothing. The
        // demand is made here, before takeDirectories looks at the file system for any of these
        // names.
        std::string_view list = given.keyword == directoryList ? given.text : std::string_view();
        for (std::string_view item; strNextCommaItem(list, item);)
            if (const AdmRc rc = admDemandPlace(cmd, std::string(item) + "/")) return rc;
    }
    return RC_OK;
}

static AdmRc takeOne(const AdmCmdDesc& cmd, const ClassOperands::Given& given, const DeviceTypeRow& type,
                     ClassChanges& to)
{
    for (const ClassKeyword& keyword : type.keywords)
        if (std::string_view(keyword.name) == given.keyword) return keyword.take(cmd, given.text, to);
    // Reached by a keyword that is known but belongs to other device types, such as SERVERNAME for
    // a FILE class.
    return admRefuse(cmd, RC_SYNTAX, DEVCLASS_ATTRIB_INVALID, given.keyword, type.device.name);
}

static AdmRc takeAll(const AdmCmdDesc& cmd, const ClassOperands& operands, const DeviceTypeRow& type, ClassChanges& to)
{
    to.type = type.device.type;
    for (const ClassOperands::Given& given : operands.given)
        if (given.keyword != deviceType)
            if (const AdmRc rc = takeOne(cmd, given, type, to)) return rc;
    return RC_OK;
}

// The pointer leads into operands and is valid only as long as they are. Null means that no type
// was typed, which is an error for a new class but normal for an update.
static const std::string* givenType(const ClassOperands& operands)
{
    for (const ClassOperands::Given& given : operands.given)
        if (given.keyword == deviceType) return &given.text;
    return nullptr;
}

// Takes the definition by value, so the changes are applied to a copy and the caller's old
// definition stays as it was. A type without such a check accepts the result.
static AdmRc checkWhole(const AdmCmdDesc& cmd, const DeviceTypeRow& type, ClassDefinition one, const ClassChanges& to)
{
    to.apply(one);
    return type.checkWhole ? type.checkWhole(cmd, one) : RC_OK;
}

AdmRc admDescribeNewClass(const AdmCmdDesc& cmd, const ClassOperands& operands, ClassChanges& to)
{
    const std::string* const typed = givenType(operands);
    if (!typed) return admRefuse(cmd, RC_SYNTAX, DEVCLASS_TYPE_NOT_SPECIFIED);
    const DeviceTypeRow* const type = typeByName(*typed);
    if (!type) {
        // Two messages follow each other: the refused type as typed, in upper case, and then the
        // list of types that exist.
        outTextf(cmd.out, PVR_DEVTYPE_NOT_ALLOWED, strUpper(*typed));
        return admTell(cmd, RC_SYNTAX, DEVCLASS_TYPES, allTypes());
    }
    to.set(&DeviceClass::deviceType, ssClassNumber(static_cast<std::uint32_t>(type->device.type)));
    to.type = type->device.type;
    // Must come before takeAll, so that typed values are recorded after the defaults and aren't
    // overwritten by them.
    type->setDefaults(to);
    if (const AdmRc rc = takeAll(cmd, operands, *type, to)) return rc;
    // Looks for mandatory attributes, so it has to wait until defaults and operands are both in.
    // The check after it sees the finished definition instead, built on an empty one.
    if (const AdmRc rc = type->check ? type->check(cmd, to) : RC_OK) return rc;
    return checkWhole(cmd, *type, {}, to);
}

// Changes a class of type GENERICTAPE to another type with labelled volumes.
static AdmRc changeType(const AdmCmdDesc& cmd, const std::string& typed, const DeviceTypeRow*& type, ClassChanges& to)
{
    const DeviceTypeRow* const wanted = typeByName(typed);
    // Typing the type the class already has is no change and is accepted for every type.
    if (wanted == type) return RC_OK;
    // The null test comes first because the later conditions look into the wanted row. That row
    // must be able to write labels and have no sides.
    if (!wanted || type->device.type != DeviceType::genericTape || !wanted->device.writeLabel || wanted->device.sides)
        return admRefuse(cmd, RC_SYNTAX, ATTRIB_CANT_UPDATE, deviceType);
    // type is a reference to the caller's pointer, so the remaining operands are judged by the
    // keywords of the new type.
    type = wanted;
    to.set(&DeviceClass::deviceType, ssClassNumber(static_cast<std::uint32_t>(type->device.type)));
    return RC_OK;
}

AdmRc admDescribeChanges(const AdmCmdDesc& cmd, const ClassOperands& operands, const DeviceClass& one, ClassChanges& to)
{
    const DeviceTypeRow* type = admDeviceType(ssDeviceTypeOf(one));
    // A stored class whose type has no row isn't the administrator's mistake, so it is answered as
    // an internal error.
    if (!type) return admReply(cmd, admInternal);
    const std::string* const typed = givenType(operands);
    // Has to precede takeAll, which needs the final type to choose the keyword table.
    if (const AdmRc rc = typed ? changeType(cmd, *typed, type, to) : RC_OK) return rc;
    if (const AdmRc rc = takeAll(cmd, operands, *type, to)) return rc;
    // WORM may be repeated with its present value, but a different value is refused. This is
    // tested after takeAll, on recorded values, so different spellings of the same value make no
    // difference.
    for (const auto& [attribute, value] : to.attributes)
        if (attribute == &DeviceClass::isWorm && value != one.isWorm)
            return admRefuse(cmd, RC_SYNTAX, ATTRIB_CANT_UPDATE, "WORM");
    // Applies the changes on top of the present class. Defaults and the test for mandatory
    // keywords are left to new classes, so an update needs to name only what it changes.
    return checkWhole(cmd, *type, {one}, to);
}
