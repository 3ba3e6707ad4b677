// Common parts of the inventory's benchmarks: an inventory with volumes for a million objects, and a buffer pool that
// holds them.
#pragma once

#include <cstdio>

#include "accounts/node.h"
#include "accounts/settings.h"
#include "bench.h"
#include "inventory/im.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "policy/pmdomain.h"
#include "support/commit.h"
#include "support/engine.h"

inline void must(bool holds, const char* what)
{
    if (holds) return;
    std::fprintf(stderr, "%s\n", what);
    std::_Exit(1);
}

// Calls `measure` with the names of three new nodes, and how many files or filespaces each gets.
inline int measureInventory(const EngineVolumes& volumes, int poolMegabytes,
                            void (*measure)(const char*, std::uint32_t), std::uint32_t many = 1'000'000)
{
    pkInitThreads();
    TestEngine engine(volumes);
    engine.halt();
    options.bufPoolSizeKB = poolMegabytes * 1024;
    engine.start();
    must(admInit() == 0 && pmInit() == 0 && imInit() == 0, "the inventory does not start");
    measure("SMALL", 1000);
    measure("LARGE", many);
    measure("AFTER", 1000);
    imHalt();
    pmHalt();
    admHaltSettings();
    return 0;
}
