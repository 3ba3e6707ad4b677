// The text by which admMaskPasswords replaces each password.
#pragma once

inline constexpr const char* admPasswordMark = "?***?";
