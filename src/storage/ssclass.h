// Device classes in the catalogue. The copy in memory is changed after the commit.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "device/pvrclass.h"
#include "storage/ss.h"

struct ClassDefinition : DeviceClass {
    std::vector<std::string> directories{};
};

struct ClassChanges { // the values given in a command; all others are kept
    DeviceType type = DeviceType::none;
    std::vector<std::pair<ClassAttribute DeviceClass::*, ClassAttribute>> attributes{};
    std::optional<std::vector<std::string>> directories{};
    void set(ClassAttribute DeviceClass::*attribute, ClassAttribute value)
    {
        attributes.emplace_back(attribute, std::move(value));
    }
    void apply(ClassDefinition& one) const;
};

// Can be refused: ssClassExists.
[[nodiscard]] SsRc ssDefineClass(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                                 const ClassChanges& attributes);
[[nodiscard]] SsRc ssUpdateClass(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                                 const ClassChanges& changes); // ssNoClass, ssClassIsFixed, ssBadForClass
// Can be refused: ssNoClass, ssClassIsNeeded, ssClassHasPools, ssClassInHistory.
[[nodiscard]] SsRc ssDeleteClass(TmTxnDesc* txn, const std::string& name);
[[nodiscard]] SsRc ssFindClass(TmTxnDesc* txn, ClassDefinition& one); // by its name; ssNoClass
[[nodiscard]] SsRc ssReadClassDirectories(TmTxnDesc* txn, ClassDefinition& one);

DeviceType ssDeviceTypeOf(const DeviceClass& one);
DevClass ssToDevClass(const ClassDefinition& one);
[[nodiscard]] SsRc ssLoadClasses(); // at the start
