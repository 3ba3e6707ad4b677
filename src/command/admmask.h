// The text by which admMaskPasswords replaces each password. A command that contains it cannot be run as it stands.
#pragma once

inline constexpr const char* admPasswordMark = "?***?";
