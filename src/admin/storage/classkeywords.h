// Keywords that the classes of several device types share.
#pragma once

#include "admin/storage/classoperands.h"

// Declares the keyword readers that device types share: each checks one typed value and records it
// in the ClassChanges, or refuses the command.
AdmRc admIsBadForClass(const AdmCmdDesc& cmd, const char* keyword);
AdmRc admTakeMountLimit(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakeMountRetention(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakeMountWait(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakeMediaLibrary(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakePrefix(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to);
// The caller names both the keyword for the message and the attribute to fill, so one reader
// serves several capacities.
AdmRc admTakeCapacity(const AdmCmdDesc& cmd, const char* keyword, const std::string& text,
                      ClassAttribute DeviceClass::*attribute, ClassChanges& to);
// Tests whether the attribute was set at all, not what its value is.
AdmRc admClassMustHave(const AdmCmdDesc& cmd, const ClassChanges& to, ClassAttribute DeviceClass::*attribute,
                       const char* keyword, const PvrTypeRow& type);

std::span<const DeviceTypeRow> admTapeClasses();
const DeviceTypeRow& admFilerClass(); // NAS
