// The commands that every device knows, sense data, and the faults that tests ask for.
#include "device/virtual/virtualdevice.h"

#include <algorithm>
#include <cstdio>

#include "device/virtual/virtuallibrary.h"
#include "kernel/convert.h"
#include "kernel/strings.h"

// False means that the name does not belong to a virtual library, and `error` is then not set.
// True means that it does, and `error` tells whether `link` can be used. Slots and ports exist but
// cannot be opened: ENODEV.
bool virtualOpen(const std::string& name, std::unique_ptr<ScsiLink>& link, int& error)
{
    VirtualFolder folder;
    if (!fileExists(folderOf(name) + "/library")) return false;
    error = folder.open(folderOf(name));
    // Without a slash, `rfind` gives npos, and adding 1 makes it 0: the whole name is looked up.
    const VirtualElement* element = error ? nullptr : folder.find(name.substr(name.rfind('/') + 1));
    if (!error && !element) error = ENOENT;
    if (error) return true;
    // Copied because `element` points into `folder`, which is moved away below.
    const VirtualElement found = *element;
    if (found.disk)
        error = virtualOpticalDrive(std::move(folder), found, link);
    else if (found.kind == 4)
        error = virtualDrive(std::move(folder), found, link);
    else if (found.kind == 1)
        link = virtualChanger(std::move(folder), found);
    else
        error = ENODEV;
    return true;
}

// A folder that cannot be opened gives an empty list. A changer reports the serial of the library,
// a drive its own.
std::vector<ScsiDevice> virtualList(const std::string& name)
{
    VirtualFolder folder;
    std::vector<ScsiDevice> devices;
    if (folder.open(folderOf(name))) return devices;
    for (const VirtualElement& one : folder.elements())
        if (one.kind == 1 || one.kind == 4)
            devices.push_back({.type = one.kind == 1 ? int{scsiChanger}
                                       : one.disk    ? static_cast<int>(one.disk->type)
                                                     : int{scsiTape},
                               .vendor = "KORB",
                               .serial = one.kind == 1 ? folder.serial() : one.serial,
                               .name = folder.pathOf(one)});
    return devices;
}

// `size` is a minimum: a longer list is not cut. Of each value the low 8 bits are kept.
std::vector<std::byte> virtualBytes(std::initializer_list<unsigned> values, std::size_t size)
{
    std::vector<std::byte> bytes;
    for (const unsigned value : values) bytes.push_back(static_cast<std::byte>(value));
    bytes.resize(std::max(bytes.size(), size));
    return bytes;
}

// Text that is too long is cut, and no zero is added: "KORB" in a field of 8 gets 4 blanks.
void virtualPutText(std::span<std::byte> field, std::string_view text)
{
    for (std::size_t i = 0; i < field.size(); i++) field[i] = static_cast<std::byte>(i < text.size() ? text[i] : ' ');
}

// Cuts the data to the host's buffer, while length fields inside them keep the full length.
// `execute` puts `moved` into the reply.
VirtualSense VirtualDevice::answer(const ScsiCommand& command, std::span<const std::byte> data)
{
    moved = std::min(data.size(), command.in.size());
    std::copy_n(data.begin(), moved, command.in.begin());
    return {};
}

// Fixed format: 0x70, plus 1 if deferred, plus 0x80 if `information` is valid. Key and flags share
// byte 2, so a filemark with key 0 gives 0x80.
static std::vector<std::byte> bytesOf(const VirtualSense& sense)
{
    auto bytes = virtualBytes(
        {(sense.information ? 0xF0U : 0x70U) + sense.isDeferred, 0, sense.key | unsigned{sense.flags}}, 32);
    putBe32(&bytes[3], sense.information.value_or(0));
    bytes[7] = std::byte{24}; // number of the following bytes
    bytes[12] = std::byte{sense.asc};
    bytes[13] = std::byte{sense.ascq};
    return bytes;
}

// ---- Faults --------------------------------------------------------------------------------------------------------

std::optional<VirtualSense> VirtualDevice::fault(std::uint8_t operation)
{
    // Tested before locking, so that commands need no lock here while no faults are asked for.
    if (!fileExists(folder.path() + "/faults")) return {};
    const auto lock = folder.lock();
    std::string text;
    // A fault for this operation goes before one for "*", and at most one of them is taken per
    // command.
    if (!folder.takeFault(element.name, hexNumber(operation), text) && !folder.takeFault(element.name, "*", text))
        return {};
    if (text == "busy") return VirtualSense{.status = scsiBusy};
    if (text == "reserved") return VirtualSense{.status = scsiReservationConflict};
    // Numbers that are missing keep these defaults. "3/11/0" gives key 3 and asc 0x11; "80/0/1"
    // gives key 0, the filemark flag and ascq 1.
    unsigned key = 4, asc = 0, ascq = 0;
    std::sscanf(text.c_str(), "%x/%x/%x", &key, &asc, &ascq);
    VirtualSense sense{static_cast<std::uint8_t>(key & 15), static_cast<std::uint8_t>(asc),
                       static_cast<std::uint8_t>(ascq), static_cast<std::uint8_t>(key & 0xE0)};
    sense.isDeferred = text.ends_with(" deferred");
    return sense;
}

// ---- Commands of all devices ---------------------------------------------------------------------------------------

enum : std::uint8_t { opRequestSense = 0x03, opInquiry = 0x12, opLogSense = 0x4D };

// A fault goes before everything else, then a pending change; either one ends the command before
// it is carried out. Inquiry and request sense do not ask for changes, so these remain for a later
// command. The result is 0 even then, as the reply carries the error.
int VirtualDevice::execute(const ScsiCommand& command, ScsiReply& reply)
{
    const auto operation = static_cast<std::uint8_t>(cdbByte(command, 0));
    moved = 0;
    std::optional<VirtualSense> sense = fault(operation);
    if (!sense && operation != opInquiry && operation != opRequestSense) sense = attention();
    if (!sense) sense = common(command);
    // With this sense `common` says that it does not know the command, and the device gets its
    // turn.
    if (sense->key == 5 && sense->asc == 0x20) sense = run(command);
    // Success is stored too, so request sense reports the command just before it, and a second one
    // finds nothing left.
    last = *sense;
    reply = {scsiGood, moved, {}};
    // A busy status has no key but is not good either; it goes out without sense bytes.
    if (!sense->isGood()) reply.status = sense->status;
    if (reply.status == scsiCheckCondition) reply.sense = bytesOf(*sense);
    return 0;
}

VirtualSense VirtualDevice::common(const ScsiCommand& command)
{
    std::vector<std::byte> sense = bytesOf(last);
    switch (cdbByte(command, 0)) {
    case opInquiry:
        return inquiry(command);
    case opLogSense:
        return logSense(command);
    case opRequestSense:
        sense[24] = std::byte(hasWormMedium() * 2);
        return answer(command, sense);
    case 0x16:
    case 0x17:
        return {}; // reserve, release
    default:
        return {5, 0x20, 0};
    }
}

// Without a given name, the FNV-1a hash of the text is used, so a device keeps its name from run
// to run. The top 4 bits become 3, the mark of a locally assigned name: an empty text would give
// 0x3BF29CE484222325.
static std::uint64_t wwnOf(const VirtualElement& element, const std::string& otherwise)
{
    if (!element.wwn.empty()) return std::strtoull(element.wwn.c_str(), nullptr, 16);
    std::uint64_t name = 0xCBF29CE484222325;
    for (const char one : otherwise) name = (name ^ static_cast<unsigned char>(one)) * 0x100000001B3;
    return (name & 0x0FFFFFFFFFFFFFFF) | 0x3000000000000000;
}

VirtualSense VirtualDevice::inquiry(const ScsiCommand& command)
{
    const unsigned page = cdbByte(command, 2);
    const std::string number = serial();
    if (!(cdbByte(command, 1) & 1)) {
        // 51 is the number of bytes after the fifth: 56 - 5.
        auto data = virtualBytes({type(), 0x80, 5, 2, 51}, 56);
        virtualPutText(std::span(data).subspan(8, 8), "KORB");
        virtualPutText(std::span(data).subspan(16, 16), product());
        virtualPutText(std::span(data).subspan(32, 4), "1.0F");
        data[40] = std::byte{knowsWorm()};
        data[55] = std::byte{hasLoader()};
        return answer(command, data);
    }
    auto data = virtualBytes({type(), page, 0, 0});
    const auto add = [&data](const std::vector<std::byte>& more) { data.insert(data.end(), more.begin(), more.end()); };
    if (page == 0) {
        add(virtualBytes({0, 0x80, 0x83}));
    } else if (page == 0x80) {
        data.resize(4 + number.size());
        virtualPutText(std::span(data).subspan(4), number);
    } else if (page == 0x83) {
        // Must be the first descriptor: the texts below go to fixed places, and the serial fills
        // all that is left, so the second one may only be added afterwards.
        add(virtualBytes({2, 1, 0, static_cast<unsigned>(8 + number.size())}, 4 + 8 + number.size()));
        virtualPutText(std::span(data).subspan(8, 8), "KORB");
        virtualPutText(std::span(data).subspan(16), number);
        add(virtualBytes({1, 3, 0, 8}, 12));
        putBe64(&data[data.size() - 8], wwnOf(element, folder.serial() + "/" + number));
    } else {
        return senseBadField;
    }
    // Set last, when the size is known. A serial of 10 characters makes page 0x83 22 + 12 = 34
    // bytes long.
    data[3] = static_cast<std::byte>(data.size() - 4);
    return answer(command, data);
}

VirtualSense VirtualDevice::logSense(const ScsiCommand& command)
{
    static constexpr unsigned alertPage = 0x2E, alerts = 64;
    const unsigned page = cdbByte(command, 2) & 0x3F;
    if (page == 0) return answer(command, virtualBytes({0, 0, 0, 2, 0, alertPage}));
    if (page != alertPage) return senseBadField;
    // Each alert has 5 bytes: its number in two, a control byte, the length 1 and the value. The
    // value of alert 1 is at index 8.
    auto data = virtualBytes({alertPage, 0, 0, 0}, 4 + 5 * alerts);
    putBe16(&data[2], 5 * alerts);
    for (unsigned i = 0; i < alerts; i++) {
        putBe16(&data[4 + 5 * i], static_cast<std::uint16_t>(i + 1));
        data[4 + 5 * i + 3] = std::byte{1};
    }
    const auto lock = folder.lock();
    // Takes all alerts that are waiting, so each is reported once. Texts that are no number from 1
    // to 64 are taken too, but set nothing.
    for (std::string text; folder.takeFault(element.name, "alert", text);)
        if (const std::uint64_t alert = aToInt64(text); alert >= 1 && alert <= alerts)
            data[4 + 5 * alert - 1] = std::byte{1};
    return answer(command, data);
}
