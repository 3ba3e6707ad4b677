// Options whose values are never shown.
#pragma once

#include "kernel/options.h"

struct SecretOptions {
    TextOption exportKey;   // for passwords in exports
    TextOption passwordKey; // the first of passwordKeys
    // All keys for stored passwords: the first enciphers new passwords, the others decipher older ones. Empty: the
    // built-in key.
    ListOption passwordKeys;
};
extern SecretOptions secretOptions;

// The file in the server's folder with its own keys for stored passwords.
inline constexpr const char* passwordKeyFile = "password.key";
