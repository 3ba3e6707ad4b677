// Options whose values nobody gets to see: only who enciphers with them includes this.
#pragma once

#include "kernel/options.h"

struct SecretOptions {
    TextOption exportKey; // for passwords in exports; servers that read each other's exports have the same one
};
extern SecretOptions secretOptions;
