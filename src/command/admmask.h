// What admMaskPasswords puts in the place of each password. A command that has it lacks something.
#pragma once

inline constexpr const char* admPasswordMark = "?***?";
