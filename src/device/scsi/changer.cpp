// Medium changers with SCSI commands.
#include "device/scsi/changer.h"

#include <algorithm>
#include <array>

#include "device/scsi/scsimodels.h"
#include "device/scsi/scsirequest.h"
#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "messages/nas.h"
#include "output/outmsg.h"
#include "output/trace.h"

namespace
{
constexpr unsigned quick = 120; // seconds, for requests without any movement
constexpr std::size_t largestAnswer = 262144;

struct ElementRange {
    std::uint16_t first = 0, count = 0;
};

// findRanges stores the element addresses once per object, and tellsSerials and tellsAllAtOnce
// remember which requests the changer refused. robot, carry and loadMagazine use the stored ranges
// without checking that they were read, so a method must call findRanges before it uses one of
// these.
class ScsiChanger final : public Changer
{
public:
    int open(const std::string& device, bool waits);

    const DeviceIdentity& identity() const override { return device.identity(); }
    const DeviceError& error() const override { return device.error(); }

    int elements(std::vector<Element>& elements) override;
    int elements(ElementKind kind, std::vector<Element>& elements) override;
    int audit() override { return send({7, 0, 0, 0, 0, 0}, seconds->initialise); }
    int auditPorts() override;
    int move(std::uint16_t from, std::uint16_t to, bool turns) override;
    int openPorts(bool areOpen) override;
    int logPage(unsigned page, std::vector<std::byte>& data) override;

private:
    // Sends a command, and repeats it after compUnitAttention.
    int send(std::initializer_list<unsigned> cdb, unsigned timeout, std::span<std::byte> in = {});
    int findRanges();
    int countElements();
    int readRange(ElementKind kind, std::vector<Element>& elements);
    ElementRange& range(ElementKind kind) { return ranges[static_cast<std::size_t>(kind) - 1]; }
    int readStatus(std::optional<ElementKind> kind, unsigned first, unsigned count, std::vector<Element>& elements);
    bool readPages(std::span<const std::byte> data, std::vector<Element>& elements) const;
    Element readRow(ElementKind kind, std::span<const std::byte> row, bool hasBarcode, bool hasSecondBarcode) const;
    bool isModel(std::initializer_list<int> models) const
    {
        return std::count(models.begin(), models.end(), device.identity().model) > 0;
    }
    unsigned robot() const;
    PortDoor door() const { return scsiDoorOf(device.identity().model); }
    int loadMagazine();
    int carry(unsigned from, unsigned to, bool turns, unsigned port = 0);

    ScsiUnit device;
    const ScsiTimeouts* seconds = &scsiTimeoutsOf(-1);
    std::array<ElementRange, 4> ranges{};
    bool hasRanges = false;
    bool tellsSerials = true;
    bool tellsAllAtOnce = false; // the changer only answers requests for all elements
};

constexpr std::uint16_t portInside = 133, portOutside = 134; // the addresses of the port of model 115
constexpr unsigned high(unsigned number) { return number >> 8 & 255; }
constexpr unsigned low(unsigned number) { return number & 255; }
} // namespace

int Changer::open(const std::string& device, std::unique_ptr<Changer>& changer, bool waits)
{
    auto opened = std::make_unique<ScsiChanger>();
    const int error = opened->open(device, waits);
    if (!error) changer = std::move(opened);
    return error;
}

// ---- Drives of libraries -------------------------------------------------------------------------------------------

static bool put(ScsiDevice& drive, const ScsiDevice& library, std::uint16_t element)
{
    drive.library = library.name;
    drive.element = element;
    return true;
}

static bool findDrive(std::vector<ScsiDevice>& devices, const ScsiDevice& library, const std::string& serial,
                      std::uint16_t element)
{
    for (ScsiDevice& one : devices)
        if (one.type == scsiTape && !serial.empty() && one.serial == serial) return put(one, library, element);
    return false;
}

// Assigns all drives to the library, if it is the only library and has as many drives as were found.
static bool takeAll(std::vector<ScsiDevice>& devices, const ScsiDevice& library, const std::vector<Element>& drives)
{
    const auto count = [&devices](int type) {
        return std::count_if(devices.begin(), devices.end(),
                             [type](const ScsiDevice& one) { return one.type == type; });
    };
    // With a second changer or a different number of drives, it would be a guess which drive
    // belongs where, so nothing is assigned.
    if (count(scsiChanger) != 1 || count(scsiTape) != static_cast<std::ptrdiff_t>(drives.size())) return false;
    // Drives that findDrive has already matched keep their element. The others get an address only
    // if the library has a single drive; with two or more, their places are unknown and the
    // element is 0.
    for (ScsiDevice& one : devices)
        if (one.type == scsiTape && one.library.empty()) put(one, library, drives.size() == 1 ? drives[0].address : 0);
    return true;
}

void scsiFindLibraries(std::vector<ScsiDevice>& devices)
{
    for (const ScsiDevice& library : devices) {
        std::unique_ptr<Changer> changer;
        std::vector<Element> drives;
        if (library.type != scsiChanger || library.name.empty() || Changer::open(library.name, changer, false))
            continue;
        bool areFound = true;
        if (changer->elements(ElementKind::drive, drives)) // a small library and its drive can share a serial number
            areFound = findDrive(devices, library, library.serial, 0);
        // The &= has no short circuit, so the drives after an unmatched one are still looked up
        // and assigned.
        for (const Element& drive : drives) areFound &= findDrive(devices, library, drive.serial, drive.address);
        if (areFound || takeAll(devices, library, drives)) continue;
        if (library.serial.empty())
            outMsgf(QOSDEV_LIB_NO_RES_NO_SERIAL, library.name);
        else
            outMsgf(QOSDEV_LIB_NO_RES, library.name, library.serial);
    }
}

// ---- Requests ------------------------------------------------------------------------------------------------------

int ScsiChanger::open(const std::string& name, bool waits)
{
    if (const int error = device.open(name, scsiChanger, waits)) return error;
    seconds = &scsiTimeoutsOf(device.identity().model);
    return 0;
}

int ScsiChanger::send(std::initializer_list<unsigned> cdb, unsigned timeout, std::span<std::byte> in)
{
    static constexpr int mostTries = 5;
    int code = compOk;
    // Any code but compUnitAttention, success or failure, ends the loop. After five unit
    // attentions in a row the caller gets that code.
    for (int tries = 0; tries < mostTries; tries++)
        if (code = device.send(cdb, timeout, in); code != compUnitAttention) break;
    return code;
}

// ---- Elements and their contents -----------------------------------------------------------------------------------

int ScsiChanger::findRanges()
{
    // The ranges are read only once. A failure leaves hasRanges false, so the next call tries
    // again.
    if (hasRanges) return compOk;
    std::array<std::byte, 24> page{};
    const int code = send({0x1A, 8, 0x1D, 0, page.size(), 0}, quick, page);
    // The first byte is the length of the mode data, so 0 means that the changer accepted the
    // command but told nothing. Both cases fall back to counting.
    if (code == compIllegalRequest || (!code && page[0] == std::byte{0})) return countElements();
    if (code) return code;
    // Each kind takes 4 bytes, first address then count, in the order of ElementKind. For the
    // drives, kind is 3 here: the address is at byte 18 and the count at byte 20.
    for (std::size_t kind = 0; kind < ranges.size(); kind++)
        ranges[kind] = {be16(&page[6 + 4 * kind]), be16(&page[8 + 4 * kind])};
    hasRanges = true;
    return compOk;
}

// Finds the ranges by reading all elements, for changers that do not report ranges.
int ScsiChanger::countElements()
{
    std::vector<Element> all;
    if (const int code = readStatus({}, 0, UINT16_MAX, all)) return code;
    ranges = {};
    for (const Element& one : all) {
        ElementRange& its = range(one.kind);
        // The lowest address is kept, whatever the order of the elements: 1001 and 1000 give first
        // 1000 and count 2. While count is 0, first holds no address yet and must not take part in
        // the minimum.
        its.first = its.count ? std::min(its.first, one.address) : one.address;
        its.count++;
    }
    hasRanges = true;
    return compOk;
}

int ScsiChanger::elements(std::vector<Element>& elements)
{
    elements.clear();
    for (const ElementKind kind : {ElementKind::robot, ElementKind::slot, ElementKind::port, ElementKind::drive}) {
        if (kind == ElementKind::port && door() == PortDoor::magazine) continue;
        std::vector<Element> some;
        if (const int code = this->elements(kind, some)) return code;
        elements.insert(elements.end(), some.begin(), some.end());
    }
    return compOk;
}

int ScsiChanger::elements(ElementKind kind, std::vector<Element>& elements)
{
    elements.clear();
    if (const int code = findRanges()) return code;
    int code = tellsAllAtOnce ? int{compIllegalRequest} : readRange(kind, elements);
    if (code == compIllegalRequest) {
        // readRange may have added rows before the refusal; without clearing, they would appear
        // twice.
        elements.clear();
        code = readStatus({}, 0, UINT16_MAX, elements);
        // Remembered only if the changer did answer the large request; otherwise the next call
        // asks for the single kind first again.
        tellsAllAtOnce = !code;
        std::erase_if(elements, [kind](const Element& one) { return one.kind != kind; });
    }
    // Some changers never report any slot as accessible. All their slots count as accessible.
    const auto isAccessible = [](const Element& one) { return one.isAccessible; };
    if (kind == ElementKind::slot && std::none_of(elements.begin(), elements.end(), isAccessible))
        for (Element& one : elements) one.isAccessible = true;
    return code;
}

// Reads a kind in parts that fit the buffer. The list must be empty at the start, because its last
// entry decides where the next request begins. 3000 slots from address 1000 take two requests:
// 2047 from 1000, then 953 from 3047.
int ScsiChanger::readRange(ElementKind kind, std::vector<Element>& elements)
{
    static constexpr std::size_t longestRow = 128;
    // 262144 / 128 - 1 is 2047. The row left out makes room for the headers.
    static constexpr unsigned atOnce = largestAnswer / longestRow - 1;
    const ElementRange all = range(kind);
    for (unsigned done = 0; done < all.count;) {
        const std::size_t before = elements.size();
        const unsigned first = before ? elements.back().address + 1U : all.first;
        const int code = readStatus(kind, first, std::min(all.count - done, atOnce), elements);
        if (code) return code;
        // Without this, a changer that reports fewer elements than its range promises would be
        // asked forever.
        if (elements.size() == before) break;
        done += static_cast<unsigned>(elements.size() - before);
    }
    return compOk;
}

int ScsiChanger::readStatus(std::optional<ElementKind> kind, unsigned first, unsigned count,
                            std::vector<Element>& elements)
{
    std::vector<std::byte> data(largestAnswer);
    const auto ask = [&](bool withBarcodes, bool withSerials) {
        return send({0xB8, withBarcodes * 0x10U | static_cast<unsigned>(kind.value_or(ElementKind{})), high(first),
                     low(first), high(count), low(count), withSerials, largestAnswer >> 16, high(largestAnswer),
                     low(largestAnswer), 0, 0},
                    seconds->elementStatus, data);
    };
    // Serial numbers are requested for drives alone, so a read of all kinds at once does not ask
    // for them.
    const bool areWanted = kind == ElementKind::drive && tellsSerials;
    const bool areApart = areWanted && isModel({108, 168, 179, 230}); // barcode and serial number only separately
    int code = ask(true, areWanted && !areApart);
    // The serial number flag may be the reason for the refusal, so the request is repeated without
    // it, and later calls leave it out at once.
    if (code == compIllegalRequest && areWanted && !areApart) {
        tellsSerials = false;
        code = ask(true, false);
    }
    if (code) return code;
    if (!readPages(data, elements)) return compBadElementStatus;
    // The second answer only adds serial numbers. If it fails, the elements from the first are
    // returned without them. The buffer can be reused because the elements hold their own strings.
    std::vector<Element> again;
    if (!areApart || ask(false, true) || !readPages(data, again)) return compOk;
    for (Element& one : elements)
        for (const Element& same : again)
            if (same.address == one.address) one.serial = same.serial;
    return compOk;
}

// Reads 4 bytes and drops the first, so the pointer must be to the byte before the 3-byte number.
static std::size_t be24(const std::byte* from) { return be32(from) & 0xFFFFFF; }

// The answer is a header of 8 bytes and then pages, each with its own header of 8 bytes and rows
// of equal size. With two rows of 52 bytes, the page counts 104 bytes and the answer 112: end is
// 120, and the rows start at 16 and 68. On false, rows read earlier are already in the list.
bool ScsiChanger::readPages(std::span<const std::byte> data, std::vector<Element>& elements) const
{
    static constexpr std::size_t header = 8, shortestRow = 12;
    static constexpr std::byte barcode{0x80}, secondBarcode{0x40};
    const std::size_t end = header + be24(&data[4]);
    if (end > data.size()) return false;
    for (std::size_t at = header; at + header <= end;) {
        const std::byte* page = &data[at];
        const std::size_t size = be16(page + 2), pageEnd = at + header + be24(page + 4);
        const auto kind = static_cast<ElementKind>(page[0]);
        // Rows under 12 bytes would end before the fields that readRow reads without a check, and
        // a size of 0 would never move the inner loop forward.
        if (size < shortestRow || pageEnd > end || kind < ElementKind::robot || kind > ElementKind::drive) return false;
        for (at += header; at + size <= pageEnd; at += size)
            elements.push_back(readRow(kind, data.subspan(at, size), (page[1] & barcode) != std::byte{0},
                                       (page[1] & secondBarcode) != std::byte{0}));
        at = pageEnd;
    }
    return true;
}

static std::string textOf(std::string_view field)
{
    const std::string text = scsiText(field);
    const auto isPrintable = [](char one) { return one >= ' ' && one <= '~'; };
    return std::all_of(text.begin(), text.end(), isPrintable) ? text : "";
}

// Finds the medium type by two characters: the end of a barcode, or what some changers report.
static int mediumTypeOf(char family, char kind)
{
    // Each character in kinds gives the same type: 'L' with '6' or 'W' gives 436. Barcodes are
    // looked up under 'L' only; the other families serve for what changers report.
    struct Row {
        char family;
        std::string_view kinds;
        int type;
    };
    static constexpr Row rows[] = {
        {'L', "1ABC", 387}, {'L', "2", 394},  {'L', "3T", 417}, {'L', "4U", 427}, {'L', "5V", 430}, {'L', "6W", 436},
        {'L', "7X", 437},   {'L', "8Y", 438}, {'L', "9Z", 439}, {'C', "1", 396},  {'C', "2", 397},  {'C', "3", 398},
        {'C', "U", 395},    {'C', "C", 434},  {'C', "L", 435},  {'C', "T", 422},  {'S', "12", 390}, {'S', "3", 410},
        {'S', "4", 425},    {'T', "1S", 421}, {'T', "2T", 433}, {'\0', "A", 381}, {'\0', "B", 382}, {'\0', "C", 383},
        {'\0', "D", 401},   {'\0', "P", 392}, {'\0', "R", 384}, {'\0', "U", 399}, {'\0', "W", 400}, {'\1', "2", 410},
        {'\1', "4", 425},   {'\1', "C", 356}, {'\1', "D", 358}, {'\1', "E", 357}, {'\1', "S", 390}};
    for (const Row& row : rows)
        if (row.family == family && row.kinds.find(kind) != row.kinds.npos) return row.type;
    return -1;
}

// The type is in the seventh and eighth characters: ABC123L6 gives 'L' and '6', so 436. Cleaning
// cartridges are recognized first, so CLN001L1 gives 395 and not 387.
static int mediumTypeOf(std::string_view barcode)
{
    static constexpr int cleaner = 395;
    if (barcode.starts_with("CLN")) return cleaner;
    return barcode.size() >= 8 && barcode[6] == 'L' ? mediumTypeOf('L', barcode[7]) : -1;
}

Element ScsiChanger::readRow(ElementKind kind, std::span<const std::byte> row, bool hasBarcode,
                             bool hasSecondBarcode) const
{
    static constexpr std::size_t barcodeSize = 36, nameHeader = 4, vendorAndProduct = 24;
    // Gives 0 beyond the end of the row, so short rows read as flags not set and lengths of 0.
    const auto at = [row](std::size_t index) { return index < row.size() ? std::to_integer<unsigned>(row[index]) : 0; };
    const std::string_view text = bytesAsText(row);
    Element element{.kind = kind, .address = be16(row.data())};
    element.isFull = at(2) & 1;
    element.wasPutByOperator = kind == ElementKind::port && at(2) & 2;
    element.isAccessible = at(2) & 8 || kind == ElementKind::robot;
    if (at(2) & 4) element.abnormal = abnormalUnknown;
    if (at(9) & 0x80) element.source = be16(&row[10]);
    std::size_t next = 12;
    if (hasBarcode && row.size() >= next + barcodeSize) {
        const std::string_view field = strTrim(text.substr(next, barcodeSize)); // the barcode ends at a blank
        if (element.isFull) element.barcode = textOf(field.substr(0, field.find(' ')));
        next += barcodeSize;
    }
    // The second barcode is not used, but the serial number starts behind it.
    if (hasSecondBarcode) next += barcodeSize;
    const bool isStored = kind == ElementKind::slot || kind == ElementKind::port;
    // The fixed 12 bytes, the barcode of 36 and 4 more put the two characters at 52 and 53, hence
    // rows of at least 54 bytes.
    const bool isTold = element.isFull && isStored && hasBarcode && row.size() >= 54 &&
                        isModel({131, 132, 220, 221, 222, 224, 225, 226, 228}); // the type follows the barcode
    element.mediaType =
        isTold ? mediumTypeOf(static_cast<char>(at(52)), static_cast<char>(at(53))) : mediumTypeOf(element.barcode);
    if (isStored && element.isAccessible && element.barcode.starts_with("CLN")) element.abnormal = abnormalCleaner;
    // The serial number can follow the names of the drive's maker and product.
    std::size_t size = at(next + 3), begin = next + nameHeader;
    // substr throws if it starts beyond the end, so the field must lie completely within the row.
    if (kind != ElementKind::drive || begin + size > row.size()) return element;
    // Type 1 begins with 8 characters for the maker and 16 for the product. A field of 34 bytes
    // leaves a serial number of 10; one of 24 or less is taken whole.
    if ((at(next + 1) & 15) == 1 && size > vendorAndProduct) begin += vendorAndProduct, size -= vendorAndProduct;
    element.serial = textOf(text.substr(begin, size));
    return element;
}

// ---- Moving --------------------------------------------------------------------------------------------------------

unsigned ScsiChanger::robot() const
{
    // These models get 0 as the robot's address in a move, whatever address findRanges has read.
    const bool hasNoAddress = isModel({112, 115, 122, 143, 146, 147, 152, 155, 157});
    return hasNoAddress ? 0 : ranges[0].first;
}

int ScsiChanger::carry(unsigned from, unsigned to, bool turns, unsigned port)
{
    return send({0xA5, 0, high(robot()), low(robot()), high(from), low(from), high(to), low(to), 0, 0, turns, port},
                seconds->move);
}

// Moves a cartridge. Some changers have two addresses for each port, one for each direction.
int ScsiChanger::move(std::uint16_t from, std::uint16_t to, bool turns)
{
    if (const int code = findRanges()) return code;
    const ElementRange ports = range(ElementKind::port);
    // A destination of 133 becomes 134: on this model a cartridge for the port goes to the outside
    // address.
    if (device.identity().model == 115 && to == portInside) to = portOutside;
    if (device.identity().model == 114 && ports.count == 4) {
        // Offsets 0 and 2 serve as sources, 1 and 3 as destinations. With ports from 10, a move
        // from 11 to 12 becomes one from 10 to 13. Other elements have offsets outside 0 to 3 and
        // stay unchanged.
        const int source = from - ports.first, destination = to - ports.first;
        if (source == 1 || source == 3) from--;
        if (destination == 0 || destination == 2) to++;
    }
    const int code = carry(from, to, turns);
    TRACE(MMSSCSI, "A cartridge moves from element %u to %u: %d", from, to, code);
    // Depends on the order of the enumerators of PortDoor: turned and those after it.
    const bool closesThem = door() >= PortDoor::turned;
    // After a port failure the ports are closed and the move is tried once more. If closing fails,
    // the first code is returned.
    return code == compPortFailure && closesThem && openPorts(false) == 0 ? carry(from, to, turns) : code;
}

int ScsiChanger::openPorts(bool areOpen)
{
    static constexpr unsigned out = 0x40, in = 0x80;
    if (const int code = findRanges()) return code;
    // Handled before the count of ports, because loadMagazine also works without a reported port.
    // Opening needs no command.
    if (door() == PortDoor::magazine) return areOpen ? int{compOk} : loadMagazine();
    const ElementRange ports = range(ElementKind::port);
    if (ports.count == 0) return compOk;
    switch (door()) {
    case PortDoor::locked:
        return send({0x1E, 0, 0, 0, !areOpen, 0}, seconds->move);
    case PortDoor::unlocked:
        return send({0x1E, 0, 0, 0, 0, 0}, seconds->move);
    case PortDoor::turned:
        return send({0x0C, 0, 0, 0, areOpen, 0}, seconds->move);
    case PortDoor::pushed:
        // The port is moved to its own address; only the last byte tells the direction, 0x40 out
        // or 0x80 in.
        return carry(ports.first, ports.first, false, areOpen ? out : in);
    case PortDoor::exchanged:
        return areOpen ? carry(portInside, portOutside, false) : carry(portOutside, portInside, false);
    case PortDoor::readied:
        return areOpen ? send({0xDE, 0, high(ports.first), low(ports.first), 0, 0}, seconds->move) : int{compOk};
    case PortDoor::magazine:
        break;
    }
    return compIllegalRequest;
}

// Moves the magazine from its port to the robot.
int ScsiChanger::loadMagazine()
{
    const ElementRange ports = range(ElementKind::port), slots = range(ElementKind::slot);
    // With no reported port the magazine is taken from address 0. If the address belongs to a
    // slot, the move would take a cartridge from there instead, so it is refused.
    const unsigned from = ports.count ? ports.first : 0U;
    const bool isSlot = from >= slots.first && from < slots.first + slots.count;
    return isSlot ? int{compIllegalRequest} : carry(from, ranges[0].first, false);
}

// ---- Port audit and log pages --------------------------------------------------------------------------------------

int ScsiChanger::auditPorts()
{
    if (const int code = findRanges()) return code;
    const ElementRange ports = range(ElementKind::port);
    if (ports.count == 0) return compIllegalRequest;
    // The models listed get the standard command 0x37; the others get 0xE7, from the codes left to
    // makers, with the same layout.
    const bool isStandard = isModel({94, 106, 107, 130, 131, 156});
    const unsigned first = isModel({108, 179}) ? 1 : ports.first;
    return send(
        {isStandard ? 0x37U : 0xE7U, 1, high(first), low(first), 0, 0, high(ports.count), low(ports.count), 0, 0},
        seconds->elementStatus);
}

// The result holds the page with its header of 4 bytes, or nothing after an error. A page length
// of 60 gives 64 bytes; longer pages are cut at the 1024 bytes requested.
int ScsiChanger::logPage(unsigned page, std::vector<std::byte>& data)
{
    data.assign(1024, {});
    const int code = send({0x4D, 0, 0x40 | (page & 0x3F), 0, 0, 0, 0, 4, 0, 0}, quick, data);
    data.resize(code ? 0 : std::min<std::size_t>(data.size(), 4U + be16(&data[2])));
    return code;
}
