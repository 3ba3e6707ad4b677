// What can be said of a device class. Each device type is one row; DEFINE, UPDATE, the listings and the device
// configuration file read that.
#pragma once

#include "command/command.h"
#include "device/pvr.h"
#include "storage/ssclass.h"

struct ClassKeyword {
    const char* name;
    AdmRc (*take)(const admCmdDesc& cmd, const std::string& text,
                  ClassChanges& to); // RC_OK, or it has said what is wrong
};

struct DeviceTypeRow {
    const PvrTypeRow& device;
    unsigned least; // the shortest abbreviation of its name
    int code;       // for programs that read listings; fixed
    std::span<const ClassKeyword> keywords;
    void (*setDefaults)(ClassChanges& to);
    std::string (*describe)(const DevClass& one);                                 // as operands that define it anew
    AdmRc (*check)(const admCmdDesc& cmd, const ClassChanges& to) = nullptr;      // of a new class
    AdmRc (*checkWhole)(const admCmdDesc& cmd, const DeviceClass& one) = nullptr; // whether all of it goes together
};
const DeviceTypeRow* admDeviceType(DeviceType type); // null: none, as of the class DISK
std::string admDefineClassText(const DevClass& one); // the command that defines it anew; empty: there is none

struct ClassOperands {
    std::string name{};
    struct Given {
        const char* keyword;
        std::string text;
    };
    std::vector<Given> given{};
};
// The name and the keywords as they were typed. Their values mean something once the device type is known.
[[nodiscard]] AdmRc admReadClassOperands(admCmdDesc& cmd, ClassOperands& operands);
// These can wait for the file system.
[[nodiscard]] AdmRc admDescribeNewClass(const admCmdDesc& cmd, const ClassOperands& operands, ClassChanges& to);
[[nodiscard]] AdmRc admDescribeChanges(const admCmdDesc& cmd, const ClassOperands& operands, const DeviceClass& one,
                                       ClassChanges& to);
