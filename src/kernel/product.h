// The program's name and its version.
#pragma once

struct Product {
    const char* acronym;
    const char* platform;
    int version, release, level, sublevel;
};
extern const Product product;
