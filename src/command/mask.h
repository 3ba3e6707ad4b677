// Passwords in command lines, which no log may show.
#pragma once

#include "command/command.h"

inline constexpr const char* admPasswordMark = "?***?"; // by which admMaskPasswords replaces each password

std::string admShownWord(const AdmCmdDesc& cmd, const AdmToken& token); // as messages show it, without passwords
