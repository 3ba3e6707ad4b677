// Options whose values nobody gets to see: only who enciphers with them includes this.
#pragma once

#include "kernel/options.h"

struct SecretOptions {
    TextOption exportKey;   // for passwords in exports; servers that read each other's exports have the same one
    TextOption passwordKey; // for stored passwords, in place of the one in the file
    // All that the server's files have: the first one for new passwords, the others for those that are older than it.
    // None: the one that all servers have.
    ListOption passwordKeys;
};
extern SecretOptions secretOptions;

// In the server's folder: its PASSWORDKEY, where the options file has none.
inline constexpr const char* passwordKeyFile = "password.key";
