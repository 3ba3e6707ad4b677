// The start modes FORMAT, which makes a new database and its log, and EXTEND, which gives them more room.
#pragma once

#include <string>
#include <vector>

struct StartRequest;

int runFormat(StartRequest& request);
int runExtend(StartRequest& request);

// Makes a new log and database on existing files, and halts the engine again.
[[nodiscard]] int formatEngine(const std::vector<std::string>& logs, const std::vector<std::string>& databases);
