// A virtual medium changer: it moves cartridges by renaming their files.
#include <algorithm>

#include "device/virtual/virtualdevice.h"
#include "platform/filesystem.h"

namespace
{
constexpr VirtualSense badAddress{5, 0x21, 1}, portAccessed{6, 0x28, 1}, doorIsOpen{2, 4, 0x18};

// `execute` of the base class asks `attention` before it lets `run` handle what it does not know
// itself. Contents, notes and the state of the door lie in the folder, where other users find them
// too; `seen` belongs to this object alone.
class VirtualChanger final : public VirtualDevice
{
public:
    VirtualChanger(VirtualFolder opened, const VirtualElement& which) : VirtualDevice(std::move(opened), which) {}

private:
    VirtualSense run(const ScsiCommand& command) override;
    std::optional<VirtualSense> attention() override;
    const char* product() const override { return folder.product().c_str(); }
    std::string serial() const override { return folder.serial(); }

    VirtualSense modeSense(const ScsiCommand& command);
    VirtualSense openDoor(bool isToBeOpen) const;
    VirtualSense elementStatus(const ScsiCommand& command);
    std::vector<std::byte> describe(const VirtualElement& one, const VirtualFolder::Notes& notes, bool tellsBarcode,
                                    bool tellsSerial) const;
    VirtualSense move(unsigned from, unsigned to, bool turns);
    std::string door() const { return folder.path() + "/open"; } // this file exists while the door is open
    bool isBehindDoor(const VirtualElement& one) const
    {
        return one.kind == folder.kindBehindDoor() && fileExists(door());
    }

    // The key is the element's name. 0 stands for a port that was not looked at before.
    std::map<std::string, std::uint64_t> seen{}; // when the contents of each port changed last
};
} // namespace

std::unique_ptr<ScsiLink> virtualChanger(VirtualFolder folder, const VirtualElement& element)
{
    return std::make_unique<VirtualChanger>(std::move(folder), element);
}

// The lock is held until the return, so a command works on one state of the folder, and
// `virtualMove` finds the lock that it expects.
VirtualSense VirtualChanger::run(const ScsiCommand& command)
{
    const auto lock = folder.lock();
    if (!lock) return senseHardware;
    // Two bytes, the high one first: 0x03 0xE8 is element 1000.
    const auto address = [&command](std::size_t index) { return cdbNumber(command, index, 2); };
    switch (cdbByte(command, 0)) {
    case 0x00:
        return {}; // test unit ready
    case 0x07:
    case 0x37:
    case 0xE7:
        return {}; // initialise element status
    case 0x1A:
        return modeSense(command);
    case 0x0C:
        return openDoor(cdbByte(command, 4) & 1);
    // Here the bit forbids removal, so 1 shuts the door and 0 opens it, the reverse of 0x0C.
    case 0x1E:
        return openDoor(!(cdbByte(command, 4) & 1));
    case 0xDE:
        return openDoor(true);
    case 0xA5:
        // If byte 11 is not zero, this is a door command: 0x40 opens, other values shut, and the
        // addresses are ignored.
        if (const unsigned way = cdbByte(command, 11)) return openDoor(way == 0x40);
        // With the slots behind the door, a move to the changer's own address shuts it. This must
        // come before `move`, which refuses a slot while the door is open.
        if (folder.kindBehindDoor() == 2 && address(6) == element.address) return openDoor(false);
        return move(address(4), address(6), cdbByte(command, 10) & 1);
    case 0xB8:
        return elementStatus(command);
    default:
        return {5, 0x20, 0};
    }
}

std::optional<VirtualSense> VirtualChanger::attention()
{
    // The loop goes on after a change is found, so that `seen` is renewed for all ports and one
    // report covers them. With times 500, 700, 700 the first look only records, the second reports
    // and the third is silent. A note with `since` set keeps a change quiet.
    bool isOpened = false;
    for (const VirtualElement& one : folder.elements()) {
        if (one.kind != 3) continue;
        const std::uint64_t now = folderChangedAt(folder.pathOf(one));
        std::uint64_t& last = seen[one.name];
        if (last && last != now && !folder.noteOn(one).since) isOpened = true;
        last = now;
    }
    if (isOpened) return portAccessed;
    return {};
}

// ---- Elements and their contents -----------------------------------------------------------------------------------

VirtualSense VirtualChanger::modeSense(const ScsiCommand& command)
{
    if ((cdbByte(command, 2) & 0x3F) != 0x1D) return senseBadField;
    // 23 bytes follow the first one, and 18 follow the length byte of the page: 24 in all.
    auto data = virtualBytes({23, 0, 0, 0, 0x1D, 18}, 24);
    static constexpr std::size_t places[] = {6, 10, 14, 18}; // offsets for robots, slots, ports and drives
    for (int kind = 1; kind <= 4; kind++) {
        // A kind without elements gives 0 and 0. Otherwise the pair describes a run of addresses,
        // so the element listed first needs the lowest address of its kind, and the others must
        // follow without gaps.
        std::uint16_t first = 0, count = 0;
        for (const VirtualElement& one : folder.elements())
            if (one.kind == kind && count++ == 0) first = one.address;
        putBe16(&data[places[kind - 1]], first);
        putBe16(&data[places[kind - 1] + 2], count);
    }
    return answer(command, data);
}

// A drive holds its cartridge until it is ejected; other elements hold nothing. `describe` and
// `virtualMove` share this rule, so that the status agrees with what a move allows.
static bool canBeTaken(const VirtualElement& one, const std::string& barcode, const VirtualNote& note)
{
    return one.kind != 4 || note.isEjected || barcode.starts_with("CLN");
}

// The length of a row depends on the kind and the two flags, not on the contents, because
// `elementStatus` states one row length per page. A row has 16 bytes, 52 with a barcode field, and
// that of a drive 84 with its serial too.
std::vector<std::byte> VirtualChanger::describe(const VirtualElement& one, const VirtualFolder::Notes& notes,
                                                bool tellsBarcode, bool tellsSerial) const
{
    constexpr unsigned full = 1, byOperator = 2, accessible = 8, canExport = 16, canImport = 32;
    const std::string barcode = VirtualFolder::barcodeOf(folder.cartridgeIn(one));
    // An empty element gets a blank note, so that no source is shown for it.
    const VirtualNote note = barcode.empty() ? VirtualNote{} : folder.noteOn(one, notes);
    unsigned state = barcode.empty() ? accessible : full | (canBeTaken(one, barcode, note) ? accessible : 0);
    if (isBehindDoor(one)) state &= ~accessible;
    // A full port without `since` and not behind an open door gives 1 + 2 + 8 + 16 + 32 = 59.
    if (one.kind == 3) state |= canExport | canImport | (!barcode.empty() && !note.since ? byOperator : 0);
    auto data = virtualBytes({0, 0, state}, 12);
    putBe16(data.data(), one.address);
    if (note.source) {
        data[9] = std::byte{0x80};
        putBe16(&data[10], note.source);
    }
    if (tellsBarcode) {
        data.resize(data.size() + 36);
        if (!barcode.empty()) virtualPutText(std::span(data).subspan(12, 32), barcode);
    }
    data.resize(data.size() + 4);
    if (one.kind == 4 && tellsSerial) {
        static constexpr std::size_t size = 32;
        // The indexes mean the 4 bytes just added, so they must be used before the serial is
        // appended.
        data[data.size() - 4] = std::byte{2}, data[data.size() - 1] = std::byte{size};
        data.resize(data.size() + size);
        virtualPutText(std::span(data).last(size), one.serial);
    }
    return data;
}

VirtualSense VirtualChanger::elementStatus(const ScsiCommand& command)
{
    const bool tellsBarcode = cdbByte(command, 1) & 16, tellsSerial = cdbByte(command, 6) & 1;
    const unsigned kind = cdbByte(command, 1) & 15, first = cdbNumber(command, 2, 2);
    unsigned left = cdbNumber(command, 4, 2), count = 0;
    std::vector<const VirtualElement*> chosen;
    for (const VirtualElement& one : folder.elements())
        if (one.address >= first && (kind == 0 || kind == static_cast<unsigned>(one.kind))) chosen.push_back(&one);
    // Rows come out by address. Where kinds alternate, a kind gets more than one page.
    std::sort(chosen.begin(), chosen.end(), [](auto one, auto other) { return one->address < other->address; });
    auto data = virtualBytes({0, 0, 0, 0, 0, 0, 0, 0});
    if (!chosen.empty()) putBe16(data.data(), chosen.front()->address);
    const VirtualFolder::Notes notes = folder.notes();
    std::size_t page = 0;
    int pageKind = 0;
    for (const VirtualElement* one : chosen) {
        // A count of 0 ends the loop at once; `left` wraps then, but is not read again.
        if (left-- == 0) break;
        const std::vector<std::byte> row = describe(*one, notes, tellsBarcode, tellsSerial);
        if (one->kind != pageKind) {
            pageKind = one->kind, page = data.size();
            const auto header = virtualBytes({static_cast<unsigned>(pageKind), tellsBarcode ? 0x80U : 0}, 8);
            data.insert(data.end(), header.begin(), header.end());
            putBe16(&data[page + 2], static_cast<std::uint16_t>(row.size()));
        }
        data.insert(data.end(), row.begin(), row.end());
        // Renewed after each row, without the 8 bytes of the page header: two rows of 52 give 104.
        putBe32(&data[page + 4], static_cast<std::uint32_t>(data.size() - page - 8));
        count++;
    }
    putBe16(&data[2], static_cast<std::uint16_t>(count));
    // The length of the whole answer, even if `answer` has to cut it: 112 for one such page.
    putBe32(&data[4], static_cast<std::uint32_t>(data.size() - 8));
    return answer(command, data);
}

// ---- Moving --------------------------------------------------------------------------------------------------------

VirtualSense VirtualChanger::openDoor(bool isToBeOpen) const
{
    // Without a door, or if it already stands as asked, the command succeeds and touches no file.
    if (folder.kindBehindDoor() == 0 || fileExists(door()) == isToBeOpen) return {};
    return (isToBeOpen ? fileReplace(door(), "") : fileRemove(door())) ? senseHardware : VirtualSense{};
}

VirtualSense VirtualChanger::move(unsigned from, unsigned to, bool turns)
{
    const VirtualElement* source = folder.find(static_cast<std::uint16_t>(from));
    const VirtualElement* destination = folder.find(static_cast<std::uint16_t>(to));
    if (!source || !destination) return badAddress;
    if (isBehindDoor(*source) || isBehindDoor(*destination)) return doorIsOpen;
    return virtualMove(folder, *source, *destination, turns);
}

VirtualSense virtualMove(const VirtualFolder& folder, const VirtualElement& source, const VirtualElement& destination,
                         bool turns)
{
    const bool stays = source.address == destination.address;
    const bool areDisks = std::any_of(folder.elements().begin(), folder.elements().end(),
                                      [](const VirtualElement& one) { return one.disk != nullptr; });
    const std::string name = folder.cartridgeIn(source), barcode = VirtualFolder::barcodeOf(name);
    if (name.empty()) return senseSourceEmpty;
    if (turns && !areDisks) return senseBadField;
    // Tested before the hold, so a loaded drive named as both source and destination gives
    // success.
    if (stays && !turns) return {};
    // A cartridge that is turned in place fills its own destination.
    if (!stays && !folder.cartridgeIn(destination).empty()) return senseDestinationFull;
    const VirtualNote note = folder.noteOn(source);
    if (!canBeTaken(source, barcode, note)) return senseIsHeld;
    // Slots and ports become the home of what leaves them; other elements pass on the noted one.
    // From slot 1001 to a drive and on to a second drive, the home stays 1001.
    const bool isStored = source.kind == 2 || source.kind == 3;
    const std::uint16_t home = isStored ? source.address : note.source;
    const std::string newName = !turns ? name : VirtualFolder::isTurned(name) ? barcode : name + ".B";
    // The note is written after the rename, so a failed rename leaves the notes as they were.
    if (fileRename(folder.pathOf(source) + "/" + name, folder.pathOf(destination) + "/" + newName))
        return senseHardware;
    return folder.note(destination, home, false, stays ? nullptr : &source) ? senseHardware : VirtualSense{};
}
