// What the manager of a shared library may ask of this server or storage agent, which has some of its volumes.
#pragma once

#include <cstdint>
#include <string>

struct LibShareClass;

enum PvrShareRc : int { pvrShareOk = 0, pvrShareRefused = 21, pvrShareUnknown = 46 };

// The drive of a volume that nobody uses here is wanted. pvrShareRefused: it is in use, or another server than the
// manager wants it; pvrShareUnknown: it is not here.
[[nodiscard]] int pvrShareGetIdleVol(const std::string& volume, bool isForManager);
// Somebody more important needs the mount point. Who has it here is ended; that takes a while.
[[nodiscard]] int pvrSharePreemptMP(const LibShareClass& of, std::uint32_t token);
