// The folder of a virtual library: what belongs to it, where its cartridges are, and what is remembered of them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/file.h"

struct VirtualDisk;
// Generations of drives; LTO1 to LTO5 have 1 to 5. Drives read two before their own, so others lie further apart.
inline constexpr unsigned virtualK7x6 = 9, virtualDltS4 = 12, virtual9840 = 15;

struct VirtualElement {
    int kind = 2;                      // as changers tell it: robot, slot, port, drive
    std::uint16_t address = 0;         // its element address
    std::string name{};                // of its folder: "slot3"
    std::string serial{};              // of a drive, as all that follows
    unsigned generation = 0;           // of tapes; 0: it takes disks
    const VirtualDisk* disk = nullptr; // which ones
    std::string wwn{};                 // empty: made from the serial number
};

struct VirtualNote { // on the cartridge in an element, as long as nobody has moved one there by hand
    std::uint64_t since = 0;
    std::uint16_t source = 0; // the element from which the robot brought it
    bool isEjected = false;   // by its drive
};

class VirtualFolder
{
public:
    // Makes the folders that are missing. ENOENT: it is no virtual library.
    [[nodiscard]] int open(const std::string& path);
    const std::string& path() const { return itsPath; }
    const std::string& serial() const { return itsSerial; }
    const std::string& product() const { return itsProduct; } // as which its changer answers
    int kindBehindDoor() const { return itsKindBehindDoor; }  // ports, or the slots of a magazine; 0: there is none
    bool hasKeys() const { return itsKeys; }                  // for its drives, so that nobody else sets any
    const std::vector<VirtualElement>& elements() const { return all; }
    const VirtualElement* find(const std::string& name) const; // null: there is none
    const VirtualElement* find(std::uint16_t address) const;
    std::string pathOf(const VirtualElement& element) const { return itsPath + "/" + element.name; }
    std::string cartridgeIn(const VirtualElement& element) const; // the name of its file; empty: it has none
    // The name of a disk ends so while its side B is up; its barcode does not.
    static bool isTurned(const std::string& name) { return name.ends_with(".B"); }
    static std::string barcodeOf(const std::string& name) { return name.substr(0, name.size() - 2 * isTurned(name)); }

    // The rest is for who has the folder to himself: while this exists, others wait.
    std::unique_ptr<File> lock() const; // null: it cannot be had
    using Notes = std::map<std::string, VirtualNote, std::less<>>;
    Notes notes() const; // by the names of the elements, also those that do not count any more
    VirtualNote noteOn(const VirtualElement& element, const Notes& notes) const; // since = 0: it was put there by hand
    VirtualNote noteOn(const VirtualElement& element) const { return noteOn(element, notes()); }
    [[nodiscard]] int note(const VirtualElement& element, std::uint16_t source, bool isEjected,
                           const VirtualElement* emptied = nullptr) const; // the robot has taken something out there
    // Takes a line for the device out of the file of faults: what follows its name and the word; false: there is none.
    bool takeFault(const std::string& device, const std::string& word, std::string& text) const;

private:
    std::string itsPath{}, itsSerial{}, itsProduct{};
    bool itsKeys = false;
    int itsKindBehindDoor = 0;
    std::vector<VirtualElement> all{};
};
