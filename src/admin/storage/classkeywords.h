// Keywords that the classes of several device types share.
#pragma once

#include "admin/storage/classoperands.h"

AdmRc admIsBadForClass(const admCmdDesc& cmd, const char* keyword);
AdmRc admTakeMountLimit(const admCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakeMountRetention(const admCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakeMountWait(const admCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakeMediaLibrary(const admCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakePrefix(const admCmdDesc& cmd, const std::string& text, ClassChanges& to);
AdmRc admTakeCapacity(const admCmdDesc& cmd, const char* keyword, const std::string& text,
                      ClassAttribute DeviceClass::*attribute, ClassChanges& to);
AdmRc admClassMustHave(const admCmdDesc& cmd, const ClassChanges& to, ClassAttribute DeviceClass::*attribute,
                       const char* keyword, const PvrTypeRow& type);

std::span<const DeviceTypeRow> admTapeClasses();
const DeviceTypeRow& admFilerClass(); // NAS
