// The number of mount points that each session holds.
#pragma once

#include <cstdint>
#include <string_view>

struct SmSession;

// Counts further mount points for a session. False: its node would have too many, and nothing has been counted.
[[nodiscard]] bool smIncrementMountCount(SmSession& sess, int count = 1);
void smDecrementMountCount(SmSession& sess);  // when the session has given back a mount point
void smRemoveSessMountCount(SmSession& sess); // when the session has given back all mount points
int smGetSessMountCount(std::string_view node, std::uint32_t sessNum);
