// Alerts of tape drives: the 64 flags in log page 0x2E.
#pragma once

#include <cstddef>
#include <span>
#include <string>

bool pvrTellsAlerts(); // whether SET TAPEALERTMSG is on

// Reports the alerts in a drive's log page, if they are wanted. `isGuarded`: the drive guards what is written, and
// takes the tape for write-protected. True: the drive must be cleaned now.
bool pvrReportTapeAlerts(const std::string& device, const std::string& volume, std::span<const std::byte> page,
                         bool isGuarded);
