// FILE volumes under retention: their files cannot be changed or deleted before a date.
#pragma once

#include <string>

#include "kernel/date.h"

// Protects the file until the day `until`, or until a later day that was set before. `held` gets the day that counts.
[[nodiscard]] bool pvrSetArchiveRetention(const std::string& volume, const Date& until, Date& held);
[[nodiscard]] bool pvrGetArchiveRetention(const std::string& volume, Date& held); // protected until this day
[[nodiscard]] bool pvrCommitWORM(const std::string& volume);                      // makes the file read-only
bool pvrIsCommittedWORM(const std::string& volume);
