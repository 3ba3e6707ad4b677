// FILE volumes under retention: nobody changes or deletes their files before a date. Where the file system is a
// write-once one, it sees to that itself; for all others the server keeps to the date.
#pragma once

#include <string>

#include "kernel/date.h"

// Keeps the file until that day, or for longer if it is kept for longer already: `held` tells. False after a message.
[[nodiscard]] bool pvrSetArchiveRetention(const std::string& volume, const Date& until, Date& held);
[[nodiscard]] bool pvrGetArchiveRetention(const std::string& volume, Date& held); // a day
[[nodiscard]] bool pvrCommitWORM(const std::string& volume);                      // nobody writes there any more
bool pvrIsCommittedWORM(const std::string& volume);
