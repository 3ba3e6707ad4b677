// A log file that can be renamed during use: after outRenewLogs the next line goes to a new file with the old name.
#pragma once

#include "platform/file.h"

void outRenewLogs(); // for all log files

class LogFile
{
public:
    [[nodiscard]] int open(const std::string& name, unsigned howToOpen);
    bool isOpen() const { return file.isOpen(); }
    File& current(); // for one thread at a time

private:
    File file;
    unsigned mode = 0, renewal = 0;
};
