// The attributes of libraries and drives in commands and device configuration files.
#include "admin/devices/librarycommands.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/device.h"

// Turns the operands of library and drive commands into lists of changes to a row. The tables tie
// a keyword to a reader, which checks the text and returns a function that sets a field, or an
// empty function if the text is invalid. The parse functions collect the changes through
// keywordsOf, then have check refuse repeated keywords and empty functions. That has to happen
// before a change is applied, as admCheckLibraryType does to learn which type a command asks for.
template <typename Row> using Apply = std::function<void(Row&)>;

namespace
{
// The reader is a plain function pointer, so that the tables below can be constexpr and hold
// template instances.
template <typename Row> struct Attribute {
    const char* name;
    Apply<Row> (*read)(std::string_view text); // empty result: invalid value
};
} // namespace

// ---- Values --------------------------------------------------------------------------------------------------------

template <typename Row, typename T, typename Field> static Apply<Row> setTo(Field Row::*field, T value)
{
    // The function owns the value, so it does not depend on the command's text. It copies the
    // value into the row and can thus be applied to several rows.
    return [field, value = std::move(value)](Row& row) { row.*field = value; };
}

template <auto field, typename Row> static Apply<Row> readFlag(std::string_view text)
{
    bool is = false;
    if (!aYesNo(is)(text)) return {};
    return setTo<Row>(field, std::uint32_t{is});
}

template <auto field, typename Row, std::uint64_t least, std::uint64_t most>
static Apply<Row> readNumber(std::string_view text)
{
    std::uint64_t number = 0;
    if (!admTakeNumber(text, least, most, number)) return {};
    // The bounds in use reach 0xFFFF at most, so the cast loses nothing. A new bound must fit into
    // 32 bits too.
    return setTo<Row>(field, static_cast<std::uint32_t>(number));
}

// Categories from 0xFF00 on may be reserved by the library's manager.
template <auto field> static Apply<Library> readCategory(std::string_view text)
{
    // The bounds are template arguments, so the option picks between two readers at run time.
    // 0xFEFF passes either way, 0xFF00 needs highLibraryCategories, and 0 is refused by both.
    return platformOptions.highLibraryCategories ? readNumber<field, Library, 1, 0xFFFF>(text)
                                                 : readNumber<field, Library, 1, 0xFEFF>(text);
}

// Refuses values that a line of a device configuration file cannot hold.
template <auto field, typename Row, std::size_t longest> static Apply<Row> readText(std::string_view text)
{
    // The parameter is unsigned, because bytes from 0x80 on would be negative as signed
    // characters, compare below the blank and be refused.
    const bool isOdd = std::any_of(text.begin(), text.end(), [](unsigned char one) { return one < ' ' || one == '"'; });
    if (text.empty() || text.size() > longest || isOdd) return {};
    return setTo<Row>(field, std::string(text));
}

template <auto field> static Apply<Library> readServer(std::string_view text)
{
    std::string name;
    return aName(name)(text) ? setTo<Library>(field, name) : Apply<Library>();
}

template <typename Row> static Apply<Row> readSerial(std::string_view text)
{
    static constexpr std::size_t longest = 64;
    // A valid change that empties the serial number. It is tested first, since readText would
    // store the word itself as a serial number.
    if (admFits(text, "AUTODETECT", 5)) return setTo<Row>(&Row::serial, std::string());
    return readText<&Row::serial, Row, longest>(text);
}

template <typename Row> static Apply<Row> readWwn(std::string_view text)
{
    static constexpr std::size_t digits = 16;
    // Capitals give a stored value one form. Empty text passes and clears the value; otherwise
    // exactly 16 hexadecimal digits are needed, so 15 or 17 are refused.
    const std::string wwn = strUpper(strTrim(text));
    if (!wwn.empty() && (wwn.size() != digits || !strIsHex(wwn))) return {};
    return setTo<Row>(&Row::wwn, wwn);
}

static Apply<Library> readType(std::string_view text)
{
    for (const MmsTypeRow* const type : mmsAllTypes())
        if (admFits(text, type->name, type->least)) return setTo<Library>(&Library::type, type->type);
    return {};
}

static Apply<Library> readAutoLabel(std::string_view text)
{
    AutoLabel label{};
    const bool isGood = aWord<AutoLabel>(
        label, {{"YES", 1, AutoLabel::yes}, {"NO", 1, AutoLabel::no}, {"OVERWRITE", 9, AutoLabel::overwrite}})(text);
    return isGood ? setTo<Library>(&Library::autoLabel, label) : Apply<Library>();
}

static Apply<Drive> readElement(std::string_view text)
{
    std::uint64_t element = 0;
    // An empty optional is a valid value that clears the element, unlike an empty Apply, which
    // reports bad text.
    if (admFits(text, "AUTODETECT", 5)) return setTo<Drive>(&Drive::element, std::optional<std::uint16_t>());
    if (!admTakeNumber(text, 0, UINT16_MAX, element)) return {};
    return setTo<Drive>(&Drive::element, static_cast<std::uint16_t>(element));
}

static Apply<Drive> readAcsDrive(std::string_view text)
{
    std::string_view list = text;
    int count = 0;
    // Counts the numbers while checking them: 0,1,10,2 gives 4 and is stored as typed, 0,1,10
    // gives 3 and is refused.
    for (std::string_view item; strNextCommaItem(list, item); count++)
        if (!strIsNumeric(item)) return {};
    return count == 4 ? setTo<Drive>(&Drive::acsDriveId, std::string(text)) : Apply<Drive>();
}

static Apply<Drive> readCleaning(std::string_view text)
{
    static constexpr std::uint32_t mostGigabytes = 9999;
    const std::string word = strUpper(text);
    // ASNEEDED is stored as 0 and NONE as mmsNeverCleaned. The number reader starts at 1, so a
    // typed 0 is refused and does not turn into ASNEEDED.
    if (word == "ASNEEDED") return setTo<Drive>(&Drive::cleanFrequency, 0U);
    if (word == "NONE") return setTo<Drive>(&Drive::cleanFrequency, mmsNeverCleaned);
    return readNumber<&Drive::cleanFrequency, Drive, 1, mostGigabytes>(text);
}

static Apply<Drive> readClearOwner(std::string_view text)
{
    bool clears = false;
    if (!aYesNo(clears)(text)) return {};
    // For NO this is a function that does nothing, not an empty one, which check would refuse as a
    // bad value.
    return [clears](Drive& drive) {
        if (!clears) return;
        drive.owner.reset();
        drive.volume.reset();
    };
}

// ---- Keywords ------------------------------------------------------------------------------------------------------

static constexpr std::size_t nameLength = 64, pathLength = 1024;
static constexpr std::uint64_t lastAcs = 126;

static constexpr Attribute<Library> libraryAttributes[] = {
    {"LIBTYPE", readType},
    {"SCRATCHCATEGORY", readCategory<&Library::scratchCategory>},
    {"WORMSCRATCHCATEGORY", readCategory<&Library::wormScratchCategory>},
    {"PRIVATECATEGORY", readCategory<&Library::privateCategory>},
    {"EXTERNALMANAGER", readText<&Library::externalManager, Library, pathLength>},
    {"ACSID", readNumber<&Library::acsId, Library, 0, lastAcs>},
    {"MEDIATYPE", readText<&Library::mediaType, Library, nameLength>},
    {"SHARED", readFlag<&Library::isShared, Library>},
    {"PRIMARYLIBMANAGER", readServer<&Library::primaryManager>},
    {"SECONDARYLIBMANAGER", readServer<&Library::secondaryManager>},
    {"WWN", readWwn<Library>},
    {"SERIAL", readSerial<Library>},
    {"LANFREE", readFlag<&Library::isLanFree, Library>},
    {"OBEYMOUNTRETENTION", readFlag<&Library::obeysMountRetention, Library>},
    {"AUTOLABEL", readAutoLabel},
    {"RESETDRIVES", readFlag<&Library::resetsDrives, Library>},
    {"RELABELSCRATCH", readFlag<&Library::relabelsScratch, Library>}};

static constexpr Attribute<Drive> driveAttributes[] = {
    {"ELEMENT", readElement},           {"ACSDRVID", readAcsDrive}, {"ONLINE", readFlag<&Drive::isOnline, Drive>},
    {"CLEANFREQUENCY", readCleaning},   {"WWN", readWwn<Drive>},    {"SERIAL", readSerial<Drive>},
    {"CLEARDRIVEOWNER", readClearOwner}};

// ---- Reading -------------------------------------------------------------------------------------------------------

template <typename Row>
static std::vector<AdmKeyword> keywordsOf(std::span<const Attribute<Row>> attributes,
                                          std::vector<MmsChange<Row>>& changes)
{
    // The lambdas refer to the list of changes and to rows of the table, so both must outlive the
    // keywords. The tables are static.
    std::vector<AdmKeyword> keywords;
    for (const Attribute<Row>& attribute : attributes)
        keywords.push_back({attribute.name, [&changes, &attribute](std::string_view text) {
                                changes.push_back({attribute.name, attribute.read(text)});
                                // Accepts invalid text as well: its empty function goes into the
                                // list, and check refuses it later by keyword.
                                return true;
                            }});
    return keywords;
}

template <typename Row> static AdmRc check(const AdmCmdDesc& cmd, const std::vector<MmsChange<Row>>& changes)
{
    // Looks back at the earlier changes, so the first mistake in the list decides the answer.
    // After a good SHARED a second one is redundant, whatever its value; a bad first one is
    // reported as a bad value.
    for (auto change = changes.begin(); change != changes.end(); ++change) {
        const auto isSame = [&](const MmsChange<Row>& other) { return other.keyword == change->keyword; };
        if (std::any_of(changes.begin(), change, isSame))
            return admRefuse(cmd, RC_SYNTAX, ATTRIB_REDUNDANT, change->keyword);
        if (!change->apply) return admRefuse(cmd, RC_SYNTAX, ATTRIB_BAD_VALUE, change->keyword);
    }
    return RC_OK;
}

AdmRc mmsParseLibAttrs(AdmCmdDesc& cmd, std::string& library, LibraryChanges& changes)
{
    const auto keywords = keywordsOf<Library>(libraryAttributes, changes);
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(library)}, keywords)) return rc;
    if (!admIsObjectName(library, mmsLongestName)) return admRefuse(cmd, RC_SYNTAX, MMS_BAD_LIB_NAME, library);
    return check(cmd, changes);
}

AdmRc mmsParseDriveParms(AdmCmdDesc& cmd, std::string& library, std::string& drive, DriveChanges& changes)
{
    const auto keywords = keywordsOf<Drive>(driveAttributes, changes);
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(library), aPattern(drive)}, keywords)) return rc;
    if (!admIsObjectName(drive, mmsLongestName)) return admRefuse(cmd, RC_SYNTAX, MMS_BAD_DRIVE_NAME, drive);
    return check(cmd, changes);
}

AdmRc admCheckLibraryType(const AdmCmdDesc& cmd, const LibraryChanges& changes, std::string& type)
{
    Library library;
    // The changes must have passed check, since calling an empty function throws. They go to a
    // blank library, so without LIBTYPE the default type of Library is judged.
    for (const MmsChange<Library>& change : changes) change.apply(library);
    type = mmsTypeOf(library.type).name;
    if (library.type == LibraryType::file && !options.enableFileLibraries)
        return admTell(cmd, RC_SYNTAX, FILE_LIBRARIES_ARE_NOT_ALLOWED);
    return RC_OK;
}
