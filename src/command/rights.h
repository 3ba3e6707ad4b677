// The classes of rights.
#pragma once

#include <string>
#include <vector>

#include "accounts/accounts.h"
#include "command/command.h"

enum AdmClass : unsigned {
    classSystem = 1,
    classPolicy = 2,
    classStorage = 4,
    classOperator = 8,
    classAnalyst = 16,
    classNode = 32
};
struct AdmClassWord {
    const char* word;
    unsigned least; // shortest abbreviation
    AdmClass value;
    const char* shown;
};
inline constexpr AdmClassWord admClassWords[] = {
    {"SYSTEM", 2, classSystem, "System"},    {"POLICY", 1, classPolicy, "Policy"},
    {"STORAGE", 2, classStorage, "Storage"}, {"OPERATOR", 1, classOperator, "Operator"},
    {"ANALYST", 1, classAnalyst, "Analyst"}, {"NODE", 1, classNode, "Node"},
};

// Reads the words of CLASSES as bits.
[[nodiscard]] AdmRc admReadClasses(const AdmCmdDesc& cmd, const std::vector<std::string>& words, unsigned& classes);
bool admHolds(const AdminEntry& admin, unsigned classes); // whether the administrator has one of the classes
