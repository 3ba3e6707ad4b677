// A library of virtual cartridges in a folder.
//
//     TestLibrary library({.slots = 4, .ports = 1, .drives = {"LTO5", "LTO5"}});
//     library.add("slot0", "VOL001L5", "megabytes 20");
//     ... DEVICE=library.changer() ... DEVICE=library.drive(0) ...
#pragma once

#include <string>
#include <vector>

#include "support/testfolder.h"

class TestLibrary
{
public:
    struct Size {
        int slots = 4, ports = 1;
        std::vector<std::string> drives = {"LTO5"}; // their serial numbers are VD0, VD1...
    };
    explicit TestLibrary(const Size& size);
    TestLibrary() : TestLibrary(Size{}) {}

    std::string changer() const { return folder / "changer"; }
    std::string drive(int number) const { return folder / ("drive" + std::to_string(number)); }
    std::string manager() const; // makes the program that manages the library if its type is EXTERNAL
    // Places are "slot0", "port0", "drive0", or "" outside the library.
    void add(const std::string& place, const std::string& barcode, const std::string& text = "megabytes 20") const;
    void carry(const std::string& barcode, const std::string& from, const std::string& to) const;
    std::string barcodeIn(const std::string& place) const;                       // empty: there is none
    void writeAsOther(const std::string& drive, const std::string& label) const; // data of another server
    void spoil(const std::string& fault) const;       // "drive0 0A 3/0C/00": the next WRITE fails with this sense
    void putDrives(const std::string& serials) const; // into the bays: "10" exchanges VD0 and VD1

    const TestFolder folder;
};

class AcsFolder // while it exists, tests/modules/acs.cpp works on the cartridges of this TestLibrary
{
public:
    explicit AcsFolder(const TestLibrary& library);
    ~AcsFolder();
};
