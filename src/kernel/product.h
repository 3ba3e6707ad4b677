// The program's name, and its version, which comes from the build.
#pragma once

struct Product {
    const char* acronym; // before the console's prompt
    const char* platform;
    int version, release, level, sublevel;
};
extern const Product product;
