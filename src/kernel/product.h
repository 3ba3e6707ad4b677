// What the program is: the one place for its name, its version and the day on which it was built.
#pragma once

struct Product {
    const char* acronym; // before the console's prompt
    const char* platform;
    int version, release, level, sublevel;
    const char *buildDate, *buildTime;
};
extern const Product product;
