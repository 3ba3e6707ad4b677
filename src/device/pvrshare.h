// Requests of the manager of a shared library to this server or storage agent.
#pragma once

#include <cstdint>
#include <string>

struct LibShareClass;

enum PvrShareRc : int { pvrShareOk = 0, pvrShareRefused = 21, pvrShareUnknown = 46 };

// Gives back the drive of an idle volume. pvrShareRefused: the volume is in use, or another server than the manager
// wants it; pvrShareUnknown: the volume is not in a drive here. Without a name: all volumes of EXTERNAL libraries.
[[nodiscard]] int pvrShareGetIdleVol(const std::string& volume, bool isForManager);
void pvrShareForgetIdle(); // gives back all idle volumes soon
// Frees a mount point for a more important user. This may cancel a session or process, which can take long.
[[nodiscard]] int pvrSharePreemptMP(const LibShareClass& of, std::uint32_t token);
