// The folder of a virtual library: its elements, the cartridges in them, and notes on these cartridges.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/file.h"

struct VirtualDisk;
// The generation of tape drives with this name, such as LTO5; 0: there are none.
unsigned virtualGeneration(std::string_view name);
inline constexpr unsigned virtualK7x6 = 9;

struct VirtualElement {
    int kind = 2; // as changers tell it: robot, slot, port, drive
    std::uint16_t address = 0;
    std::string name{};
    std::string serial{};    // of a drive
    unsigned generation = 0; // of tapes; 0: the drive takes disks
    const VirtualDisk* disk = nullptr;
    std::string wwn{}; // empty: made from the serial numbers
};

struct VirtualNote { // a note on the cartridge in an element; void once people have changed the element's folder
    std::uint64_t since = 0;
    std::uint16_t source = 0;
    bool isEjected = false;
};

class VirtualFolder
{
public:
    // Creates the folders that are missing. ENOENT: the path is no virtual library.
    [[nodiscard]] int open(const std::string& path);
    const std::string& path() const { return itsPath; }
    const std::string& serial() const { return itsSerial; }
    const std::string& product() const { return itsProduct; }
    int kindBehindDoor() const { return itsKindBehindDoor; } // ports, or the slots of a magazine; 0: no door
    bool hasKeys() const { return itsKeys; }                 // whether the library has the keys for its drives
    const std::vector<VirtualElement>& elements() const { return all; }
    const VirtualElement* find(const std::string& name) const;
    const VirtualElement* find(std::uint16_t address) const;
    std::string pathOf(const VirtualElement& element) const { return itsPath + "/" + element.name; }
    std::string cartridgeIn(const VirtualElement& element) const; // the name of the file; empty: no cartridge
    static bool isTurned(const std::string& name) { return name.ends_with(".B"); }
    static std::string barcodeOf(const std::string& name) { return name.substr(0, name.size() - 2 * isTurned(name)); }

    // Locks the folder, so that notes can be changed and cartridges can be moved. Waits for other holders of the lock.
    std::unique_ptr<File> lock() const; // null: the folder cannot be locked
    using Notes = std::map<std::string, VirtualNote, std::less<>>;
    Notes notes() const;                                                         // by element name
    VirtualNote noteOn(const VirtualElement& element, const Notes& notes) const; // `since` 0: inserted by people
    VirtualNote noteOn(const VirtualElement& element) const { return noteOn(element, notes()); }
    [[nodiscard]] int note(const VirtualElement& element, std::uint16_t source, bool isEjected,
                           const VirtualElement* emptied = nullptr) const; // the element that the cartridge has left
    // Removes a line that begins with the device's name and `word` from the file of faults, and returns the rest of the
    // line. False: the file has no such line.
    bool takeFault(const std::string& device, const std::string& word, std::string& text) const;

private:
    std::string itsPath{}, itsSerial{}, itsProduct{};
    bool itsKeys = false;
    int itsKindBehindDoor = 0;
    std::vector<VirtualElement> all{};
};
