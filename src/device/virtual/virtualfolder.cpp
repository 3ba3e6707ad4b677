// The folder of a virtual library. Each line of its file `state` describes an element: its name, the time when its
// folder had last changed, the source of its cartridge, and whether the cartridge is ejected.
#include "device/virtual/virtualdevice.h"

#include <cerrno>

#include "kernel/strings.h"
#include "platform/filesystem.h"
#include "platform/thread.h"

// Builds the elements from the lines of the file `library`, where the first word of a line selects
// the setting. Lines with unknown words have no effect.
int VirtualFolder::open(const std::string& path)
{
    std::string text;
    if (const int error = fileReadAll(path + "/library", text)) return error;
    itsPath = path;
    itsSerial = "VIRTUAL";
    itsProduct = "VLIBRARY";
    all = {{1, 1, "changer"}};
    const auto add = [this](int kind, unsigned first, const char* name, std::uint64_t count) {
        // The limit keeps slots within 16-bit addresses: from 0x1000, they end at 0x2FFF at the
        // latest.
        for (unsigned i = 0; i < count && i < 0x2000; i++)
            all.push_back({kind, static_cast<std::uint16_t>(first + i), name + std::to_string(i)});
    };
    unsigned drives = 0;
    for (std::string_view rest = text, line; strTokenize(rest, "\n", line);) {
        const std::string_view word = strNextWord(line), value = strNextWord(line);
        if (word == "serial") itsSerial = value;
        if (word == "keys") itsKeys = true;
        if (word == "door") itsKindBehindDoor = 3;
        if (word == "magazine") itsKindBehindDoor = 2;
        // The name of a product may have several words, so the rest of the line is joined to the
        // first one.
        if (word == "product") itsProduct = std::string(value) + " " + std::string(line);
        if (word == "slots") add(2, 0x1000, "slot", aToInt64(value));
        if (word == "ports") add(3, 0x10, "port", aToInt64(value));
        if (word != "drive") continue;
        const unsigned generation = virtualGeneration(value);
        const VirtualDisk* const disk = virtualDiskOf(value);
        if (!generation && !disk) return EINVAL;
        // Drives are numbered in the order of their lines: the first is drive0 at 0x100. Moving a
        // line thus gives the drive another folder and address.
        all.push_back({4, static_cast<std::uint16_t>(0x100 + drives), "drive" + std::to_string(drives)});
        // The order of these reads is the order in the line: after the type come the serial number
        // and then the WWN. Words that are missing stay empty.
        all.back().serial = strNextWord(line);
        all.back().generation = generation;
        all.back().disk = disk;
        all.back().wwn = strNextWord(line);
        drives++;
    }
    // Runs after all lines have been accepted, so a file with an unknown drive creates no folders.
    for (const VirtualElement& element : all)
        if (const std::string folder = pathOf(element); !folderExists(folder))
            if (const int error = folderMake(folder)) return error;
    return 0;
}

const VirtualElement* VirtualFolder::find(const std::string& name) const
{
    for (const VirtualElement& element : all)
        if (element.name == name) return &element;
    return nullptr;
}

const VirtualElement* VirtualFolder::find(std::uint16_t address) const
{
    for (const VirtualElement& element : all)
        if (element.address == address) return &element;
    return nullptr;
}

std::string VirtualFolder::cartridgeIn(const VirtualElement& element) const
{
    std::vector<std::string> names;
    if (folderList(pathOf(element), names)) return {};
    // Names with a leading dot are not cartridges. The first other name counts; a folder that
    // cannot be listed looks empty.
    for (const std::string& name : names)
        if (!name.starts_with('.')) return name;
    return {};
}

std::unique_ptr<File> VirtualFolder::lock() const
{
    auto folder = std::make_unique<File>();
    if (folder->open(itsPath, fileRead)) return nullptr;
    // Gives up after 6000 tries, so a lock that is never released does not block the caller
    // forever.
    for (int tries = 0; tries < 6000; tries++, threadSleep(10))
        if (folder->lock()) return folder;
    return nullptr;
}

VirtualFolder::Notes VirtualFolder::notes() const
{
    Notes found;
    std::string text;
    // Without a readable file there are no notes, and noteOn then treats each cartridge as
    // inserted by people.
    if (fileReadAll(itsPath + "/state", text)) return found;
    for (std::string_view rest = text, line; strTokenize(rest, "\n", line);) {
        const std::string name(strNextWord(line));
        VirtualNote& note = found[name];
        note.since = aToInt64(strNextWord(line));
        note.source = static_cast<std::uint16_t>(aToInt64(strNextWord(line)));
        note.isEjected = strNextWord(line) == "ejected";
    }
    return found;
}

VirtualNote VirtualFolder::noteOn(const VirtualElement& element, const Notes& notes) const
{
    const auto found = notes.find(element.name);
    // A note holds only while the folder has the change time stored with it: if the note says 500
    // and the folder 730, somebody has changed the folder since, and an empty note is returned.
    const bool isOld = found == notes.end() || found->second.since != folderChangedAt(pathOf(element));
    return isOld ? VirtualNote{} : found->second;
}

// Call this after the cartridge has been moved, because it stores the present change times of the
// folders; a later move would void the note. Hold the lock, since the whole file is read, changed
// and replaced, and a concurrent change would be lost.
int VirtualFolder::note(const VirtualElement& element, std::uint16_t source, bool isEjected,
                        const VirtualElement* emptied) const
{
    Notes all = notes();
    all[element.name] = {folderChangedAt(pathOf(element)), source, isEjected};
    if (emptied) all[emptied->name] = {folderChangedAt(pathOf(*emptied)), 0, false};
    std::string text;
    for (const auto& [name, note] : all)
        text += name + " " + std::to_string(note.since) + " " + std::to_string(note.source) +
                (note.isEjected ? " ejected\n" : "\n");
    return fileReplace(itsPath + "/state", text);
}

bool VirtualFolder::takeFault(const std::string& device, const std::string& word, std::string& text) const
{
    const std::string file = itsPath + "/faults";
    std::string all, others;
    if (!fileExists(file) || fileReadAll(file, all)) return false;
    bool isTaken = false;
    for (std::string_view rest = all, line; strTokenize(rest, "\n", line);) {
        std::string_view words = line;
        // Works on a copy of the line, so that a line that does not match is kept whole. Only the
        // first match is taken; an equal line further down waits for the next call.
        if (!isTaken && strNextWord(words) == device && strNextWord(words) == word) {
            text = strTrim(words);
            isTaken = true;
        } else if (!line.empty()) {
            others += std::string(line) + "\n";
        }
    }
    if (!isTaken) return false;
    // The result is true only if the line is really gone from the file, so a fault that could not
    // be removed is not reported as taken.
    return (others.empty() ? fileRemove(file) : fileReplace(file, others)) == 0;
}
