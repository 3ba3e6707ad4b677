// The manager of a virtual library. A cartridge without a line in the file `categories` has the category `inserted`.
#include <algorithm>

#include "device/virtual/cartridge.h"
#include "device/virtual/virtualdevice.h"
#include "device/virtual/virtuallibrary.h"
#include "kernel/strings.h"

namespace
{
constexpr unsigned inserted = 0xFF00, ejected = 0xFF10, ejectedInBulk = 0xFF11;
constexpr std::size_t longestName = 6;

// `at` points to an element of the manager's folder, and in() compares these addresses, so a
// copied element would not be found. After a move, `at` and the list are out of date until look()
// builds the list again.
struct Volume {
    std::string name;
    const VirtualElement* at;
    unsigned category;
};

enum class Answer : std::uint8_t { // the fourth byte of the manager's sense data
    done = 0,
    refused = 0x27,
    isInUse = 0x64,
    wrongCategory = 0x65,
    unknownVolume = 0x66,
    driveIsFull = 0x68,
    driveIsEmpty = 0xFF, // sent as driveIsFull, with other sense bytes
};

class VirtualManager final : public ControlPoint
{
public:
    explicit VirtualManager(VirtualFolder opened) : folder(std::move(opened)) {}
    bool request(std::uint32_t code, std::span<std::byte> record) override;

private:
    using Categories = std::map<std::string, unsigned, std::less<>>;
    Answer run(std::uint32_t code, std::span<std::byte> record);
    Answer fault(std::uint32_t code) const;
    Answer mount(std::span<std::byte> record);
    Answer demount(std::span<std::byte> record);
    Answer setVolume(std::span<std::byte> record);
    Answer wait(std::span<std::byte> record);
    Answer query(std::span<std::byte> record);
    Answer describeVolume(std::span<std::byte> record) const;
    Answer describeInventory(std::span<std::byte> record) const;
    Answer describeDrive(std::span<std::byte> record) const;

    void look();
    void moveThroughPorts();
    const VirtualElement* findFree(int kind) const;
    const VirtualElement* findDrive(std::span<std::byte> record) const;
    const Volume* find(std::string_view name) const;
    const Volume* in(const VirtualElement& element) const;
    std::uint8_t describe(const Volume& volume) const;
    [[nodiscard]] bool categorize(const std::string& name, unsigned category);

    const VirtualFolder folder;
    std::vector<Volume> volumes{}; // in slots and drives, sorted by name
};
} // namespace

// For "/x/lib/manager" the folder is "/x/lib". Once the file `library` is found there, the result
// is true even if opening fails; `error` then tells why and `point` stays as it was.
bool virtualOpen(const std::string& name, std::unique_ptr<ControlPoint>& point, int& error)
{
    static constexpr std::string_view ending = "/manager";
    VirtualFolder folder;
    if (!name.ends_with(ending)) return false;
    const std::string path = name.substr(0, name.size() - ending.size());
    if (!fileExists(path + "/library")) return false;
    error = folder.open(path);
    if (!error) point = std::make_unique<VirtualManager>(std::move(folder));
    return true;
}

// ---- Requests ------------------------------------------------------------------------------------------------------

bool VirtualManager::request(std::uint32_t code, std::span<std::byte> record)
{
    // The lock is held until the request has been answered, so that faults, the list of cartridges
    // and the moves all belong to one state of the folder. Without the lock nothing is read or
    // moved.
    const auto lock = folder.lock();
    Answer answer = lock ? fault(code) : Answer::refused;
    if (answer == Answer::done) {
        look();
        answer = run(code, record);
    }
    // Sense bytes are written only for a request that failed, at the offsets that belong to its
    // own code. A code that is not in this list fails without any sense bytes.
    for (const ManagerRequest& one :
         {managerMount, managerDemount, managerSetVolume, managerSetDrive, managerQuery, managerWait}) {
        if (one.code != code || answer == Answer::done) continue;
        const bool isEmpty = answer == Answer::driveIsEmpty;
        putLe32(&record[one.senseCount], managerSenseBytes);
        // An empty drive and a full one share the byte 0x68. Only the two bytes set for the empty
        // drive, 0x23 and 3, tell them apart.
        record[one.sense + 3] = static_cast<std::byte>(isEmpty ? Answer::driveIsFull : answer);
        if (isEmpty) record[one.sense + 7] = std::byte{0x23}, record[one.sense + 8] = std::byte{3};
    }
    return answer == Answer::done;
}

// The low byte of the code, taken as a character, is the word looked for in `faults`: 0x31 looks
// for "manager 1". The text "69" is read as hexadecimal and becomes the Answer 0x69, which has no
// enumerator but passes unchanged into the sense bytes. Since run() is then skipped, a reported
// fault leaves the cartridges where they are.
Answer VirtualManager::fault(std::uint32_t code) const
{
    std::string text;
    const std::string word(1, static_cast<char>(code & 255));
    if (!folder.takeFault("manager", word, text)) return Answer::done;
    return static_cast<Answer>(std::strtoul(text.c_str(), nullptr, 16));
}

Answer VirtualManager::run(std::uint32_t code, std::span<std::byte> record)
{
    switch (code) {
    case managerMount.code:
        return mount(record);
    case managerDemount.code:
        return demount(record);
    case managerSetVolume.code:
        return setVolume(record);
    case managerSetDrive.code:
        // Nothing is stored for this request; it only checks that the drive exists.
        return findDrive(record) ? Answer::done : Answer::refused;
    case managerQuery.code:
        return query(record);
    case managerWait.code:
        return wait(record);
    default:
        return Answer::refused;
    }
}

// ---- Places of cartridges ------------------------------------------------------------------------------------------

void VirtualManager::look()
{
    Categories known;
    std::string text;
    if (fileReadAll(folder.path() + "/categories", text) == 0)
        for (std::string_view rest = text, line; strTokenize(rest, "\n", line);) {
            const std::string name(strNextWord(line));
            known[name] = static_cast<unsigned>(aToInt64(strNextWord(line)));
        }
    const auto list = [&] {
        volumes.clear();
        for (const VirtualElement& one : folder.elements()) {
            // Cartridges in ports (kind 3) do not count as part of the library, so a request that
            // names one ends with unknownVolume.
            const std::string name = one.kind == 2 || one.kind == 4 ? folder.cartridgeIn(one) : "";
            const auto found = known.find(name);
            // A longer name would not fit into the six characters that the answers have for it.
            // Such a cartridge stays out of `volumes` and can't be mounted by name.
            if (!name.empty() && name.size() <= longestName)
                volumes.push_back({name, &one, found == known.end() ? inserted : found->second});
        }
        // The inventory is given in pages that count from the start of this list, so the order
        // must be the same from one request to the next.
        std::sort(volumes.begin(), volumes.end(), [](auto& one, auto& other) { return one.name < other.name; });
    };
    list();
    moveThroughPorts();
    // The moves have changed places, so the list is made a second time. Otherwise run() would work
    // with slots that have just been emptied and would miss the cartridges that came in.
    list();
}

// Moves new cartridges from the ports to free slots, and ejected ones from their slots to free ports.
void VirtualManager::moveThroughPorts()
{
    for (const VirtualElement& port : folder.elements()) {
        // A port whose note has `since` set is passed over, even if it holds a cartridge.
        if (port.kind != 3 || folder.cartridgeIn(port).empty() || folder.noteOn(port).since) continue;
        // The slot is looked up for each port, since the move before may have filled the last one
        // found. Without a free slot the cartridge stays in its port, and the next request tries
        // again.
        const VirtualElement* const slot = findFree(2);
        const std::string name = folder.cartridgeIn(port);
        if (slot && virtualMove(folder, port, *slot).isGood()) (void)categorize(name, inserted);
    }
    // The loop runs over a copy, because categorize() changes the categories in `volumes`
    // meanwhile.
    for (const Volume& one : std::vector(volumes)) {
        const VirtualElement* const port = findFree(3);
        // Only a cartridge in a slot leaves. If no port is free, it keeps its category, which is
        // the only record that it still has to go: with two empty ports and three ejected
        // cartridges, the third waits in its slot until a later request finds a port empty.
        if (port && one.at->kind == 2 && (one.category == ejected || one.category == ejectedInBulk) &&
            virtualMove(folder, *one.at, *port).isGood())
            (void)categorize(one.name, inserted); // the cartridge's category when it returns
    }
}

const VirtualElement* VirtualManager::findFree(int kind) const
{
    for (const VirtualElement& one : folder.elements())
        if (one.kind == kind && folder.cartridgeIn(one).empty()) return &one;
    return nullptr;
}

const VirtualElement* VirtualManager::findDrive(std::span<std::byte> record) const
{
    // The record has four bytes for the drive, but only the low 16 bits are used as the element's
    // address. An element of another kind at that address counts as no drive.
    const VirtualElement* const found = folder.find(static_cast<std::uint16_t>(le32(&record[8])));
    return found && found->kind == 4 ? found : nullptr;
}

const Volume* VirtualManager::find(std::string_view name) const
{
    const auto found = std::find_if(volumes.begin(), volumes.end(), [&](auto& one) { return one.name == name; });
    return found == volumes.end() ? nullptr : &*found;
}

const Volume* VirtualManager::in(const VirtualElement& element) const
{
    const auto found = std::find_if(volumes.begin(), volumes.end(), [&](auto& one) { return one.at == &element; });
    return found == volumes.end() ? nullptr : &*found;
}

// Writes the whole file anew from `volumes`. Cartridges of the category `inserted` get no line, as
// that is what look() assumes for a missing one; cartridges that are not in `volumes`, apart from
// `name`, lose theirs. Numbers are decimal: the category 0x012C of A00001 becomes "A00001 300".
// The category in memory changes before the file is written, so after a failure the two differ
// until the next look().
bool VirtualManager::categorize(const std::string& name, unsigned category)
{
    std::string text;
    for (const Volume& one : volumes)
        if (one.name != name && one.category != inserted) text += one.name + " " + std::to_string(one.category) + "\n";
    if (category != inserted) text += name + " " + std::to_string(category) + "\n";
    for (Volume& one : volumes)
        if (one.name == name) one.category = category;
    return fileReplace(folder.path() + "/categories", text) == 0;
}

// ---- Moving --------------------------------------------------------------------------------------------------------

static std::string nameIn(std::span<std::byte> field) { return std::string(strTrim(bytesAsText(field))); }

Answer VirtualManager::mount(std::span<std::byte> record)
{
    const VirtualElement* const drive = findDrive(record);
    const Volume* const volume = find(nameIn(record.subspan(20, 8)));
    const unsigned category = le16(&record[18]);
    if (!drive) return Answer::refused;
    if (!volume) return Answer::unknownVolume;
    // Category 0 in the request accepts a cartridge of any category.
    if (category && category != volume->category) return Answer::wrongCategory;
    // A cartridge that is already in the wanted drive makes that drive full; in another drive, the
    // cartridge is in use.
    if (volume->at->kind == 4) return volume->at == drive ? Answer::driveIsFull : Answer::isInUse;
    const VirtualSense moved = virtualMove(folder, *volume->at, *drive);
    // The address of the drive serves as the number of the request. wait() takes such a number as
    // a place and looks at what lies there, so no list of open requests is needed.
    putLe32(&record[managerMount.requestId], drive->address);
    // The manager has no finer answer for a failed move: whatever the cause, it is reported as
    // driveIsFull.
    return moved.isGood() ? Answer::done : Answer::driveIsFull;
}

Answer VirtualManager::demount(std::span<std::byte> record)
{
    const VirtualElement* const drive = findDrive(record);
    if (!drive) return Answer::refused;
    // Asks the folder and not `volumes`, so a cartridge whose name is too long for the list can
    // still be taken out.
    if (folder.cartridgeIn(*drive).empty()) return Answer::driveIsEmpty;
    const VirtualElement* home = folder.find(folder.noteOn(*drive).source);
    // The cartridge goes back to the slot it came from. If that is unknown, is not a slot or has
    // been filled meanwhile, the first free slot takes it; if there is none, it stays in the
    // drive.
    if (!home || home->kind != 2 || !folder.cartridgeIn(*home).empty()) home = findFree(2);
    return home && virtualMove(folder, *drive, *home).isGood() ? Answer::done : Answer::driveIsFull;
}

Answer VirtualManager::setVolume(std::span<std::byte> record)
{
    const unsigned target = le16(&record[16]), source = le16(&record[18]);
    const Volume* const volume = find(nameIn(record.subspan(20, 8)));
    if (!volume) return Answer::unknownVolume;
    // As with a mount, 0 stands for any present category.
    if (source && source != volume->category) return Answer::wrongCategory;
    const bool leaves = target == ejected || target == ejectedInBulk;
    // This is checked before the category is stored, so a refused ejection leaves no mark that
    // would send the cartridge out after its demount.
    if (leaves && volume->at->kind == 4) return Answer::isInUse;
    // The number of the request is the place where the cartridge lies now. When an ejected
    // cartridge has left this slot, wait() no longer finds it there and reports the request as
    // done.
    putLe32(&record[managerSetVolume.requestId], volume->at->address);
    if (!categorize(volume->name, target)) return Answer::refused;
    // The category must be stored first, as moveThroughPorts() chooses by it. A full set of ports
    // is no error here: the answer is still `done`, and wait() tells that the cartridge has not
    // left.
    if (leaves) moveThroughPorts();
    return Answer::done;
}

// Tells whether an earlier request is done.
Answer VirtualManager::wait(std::span<std::byte> record)
{
    const VirtualElement* const place = folder.find(static_cast<std::uint16_t>(le32(&record[12])));
    const Volume* const volume = place ? in(*place) : nullptr;
    const bool isMoving = volume && (volume->category == ejected || volume->category == ejectedInBulk);
    // The byte is 1 when the request is done and 0 while an ejected cartridge still lies at the
    // place. An empty place, or an address that no element has, also counts as done.
    record[68] = std::byte{!isMoving};
    record[69] = std::byte{3};
    return Answer::done;
}

// ---- Answers to queries --------------------------------------------------------------------------------------------

std::uint8_t VirtualManager::describe(const Volume& volume) const
{
    unsigned generation = 0;
    for (const VirtualElement& one : folder.elements()) generation = std::max(generation, one.generation);
    const Cartridge::Kind kind = Cartridge::kindOf(folder.pathOf(*volume.at) + "/" + volume.name, {generation});
    return static_cast<std::uint8_t>((kind.generation == virtualK7x6 ? 0x20 : 0x30) | (kind.isWorm ? 1 : 0));
}

Answer VirtualManager::query(std::span<std::byte> record)
{
    std::string text;
    switch (static_cast<ManagerAsk>(le32(&record[16]))) {
    case ManagerAsk::library:
        // The state is written only when a fault asks for it; otherwise these bytes stay as the
        // caller set them.
        if (folder.takeFault("manager", "state", text))
            putBe16(&record[89], static_cast<std::uint16_t>(std::strtoul(text.c_str(), nullptr, 16)));
        return Answer::done;
    case ManagerAsk::volume:
        return describeVolume(record);
    case ManagerAsk::inventory:
        return describeInventory(record);
    case ManagerAsk::drive:
        return describeDrive(record);
    }
    return Answer::refused;
}

Answer VirtualManager::describeVolume(std::span<std::byte> record) const
{
    const Volume* const volume = find(nameIn(record.subspan(32, 8)));
    if (!volume) return Answer::unknownVolume;
    record[90] = static_cast<std::byte>(describe(*volume));
    putBe16(&record[97], static_cast<std::uint16_t>(volume->category));
    return Answer::done;
}

// Fills up to 100 rows of ten bytes from offset 98: the category, the name at 2 and the kind at 9,
// so the fourth row begins at 128. Numbers in the request are little-endian, those in the answer
// big-endian.
Answer VirtualManager::describeInventory(std::span<std::byte> record) const
{
    static constexpr std::size_t first = 98, rows = 100, row = 10;
    const unsigned category = le16(&record[20]);
    std::size_t skipped = le32(&record[12]), count = 0;
    // Must be computed before the loop counts `skipped` down. A request that skips 100 gets the
    // 101st to the 200th cartridge of the category, and 200 as the start of the next page. The
    // number grows by 100 even when fewer rows were filled.
    const std::size_t next = skipped + rows;
    // All names are emptied first, so that rows after the last cartridge don't show what the
    // record held before.
    for (std::size_t i = 0; i < rows; i++) virtualPutText(record.subspan(first + i * row + 2, longestName), "");
    for (const Volume& one : volumes) {
        if (one.category != category || count == rows) continue;
        // Passes over one matching cartridge each time until `skipped` is 0; cartridges of other
        // categories are not counted.
        if (skipped && skipped--) continue;
        std::byte* const to = &record[first + count++ * row];
        putBe16(to, static_cast<std::uint16_t>(category));
        virtualPutText({to + 2, longestName}, one.name);
        to[9] = static_cast<std::byte>(describe(one));
    }
    putBe32(&record[first + rows * row], static_cast<std::uint32_t>(next));
    return Answer::done;
}

Answer VirtualManager::describeDrive(std::span<std::byte> record) const
{
    static constexpr std::uint8_t isAvailable = 0x40;
    const VirtualElement* const drive = findDrive(record);
    if (!drive) return Answer::refused;
    const Volume* const volume = in(*drive);
    // `volume` is null for an empty drive and for a cartridge whose name is too long for the list.
    // The name then comes from the folder itself, with category 0 and no kind.
    virtualPutText(record.subspan(90, longestName), volume ? volume->name : folder.cartridgeIn(*drive));
    putBe16(&record[96], static_cast<std::uint16_t>(volume ? volume->category : 0));
    record[100] = static_cast<std::byte>(isAvailable | (volume ? describe(*volume) : 0));
    return Answer::done;
}
