// The operands of device classes, with a row for each device type.
#pragma once

#include "command/command.h"
#include "device/pvr.h"
#include "storage/ssclass.h"

struct ClassKeyword {
    const char* name;
    AdmRc (*take)(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to);
};

struct DeviceTypeRow {
    const PvrTypeRow& device;
    unsigned least; // letters in the shortest abbreviation of its name
    int code;       // fixed: used by programs
    std::span<const ClassKeyword> keywords;
    void (*setDefaults)(ClassChanges& to);
    std::string (*describe)(const DevClass& one);                                 // as operands for DEFINE DEVCLASS
    AdmRc (*check)(const AdmCmdDesc& cmd, const ClassChanges& to) = nullptr;      // for new classes
    AdmRc (*checkWhole)(const AdmCmdDesc& cmd, const DeviceClass& one) = nullptr; // whether all attributes fit together
};
const DeviceTypeRow* admDeviceType(DeviceType type); // null: none, as for DISK
std::string admDefineClassText(const DevClass& one); // the command that defines the class; empty: none

struct ClassOperands {
    std::string name{};
    struct Given {
        const char* keyword;
        std::string text;
    };
    std::vector<Given> given{};
};
// Reads the name and the keywords, without checking whether the keywords fit the device type.
[[nodiscard]] AdmRc admReadClassOperands(AdmCmdDesc& cmd, ClassOperands& operands);
// Convert the operands to attributes of a new class, or to changes of an old one. This can wait for the file system.
[[nodiscard]] AdmRc admDescribeNewClass(const AdmCmdDesc& cmd, const ClassOperands& operands, ClassChanges& to);
[[nodiscard]] AdmRc admDescribeChanges(const AdmCmdDesc& cmd, const ClassOperands& operands, const DeviceClass& one,
                                       ClassChanges& to);
