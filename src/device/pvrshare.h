// Requests from the manager of a shared library to this server or storage agent, which has some of its volumes.
#pragma once

#include <cstdint>
#include <string>

struct LibShareClass;

enum PvrShareRc : int { pvrShareOk = 0, pvrShareRefused = 21, pvrShareUnknown = 46 };

// Gives back the drive of an idle volume. pvrShareRefused: the volume is in use, or another server than the manager
// wants it; pvrShareUnknown: it is not here.
[[nodiscard]] int pvrShareGetIdleVol(const std::string& volume, bool isForManager);
// Ends the user of a mount point, which takes a while, because a more important user needs it.
[[nodiscard]] int pvrSharePreemptMP(const LibShareClass& of, std::uint32_t token);
