// A file that people rename while it is written, to keep it or to pack it: after outRenewLogs the next line begins a
// new one under the old name.
#pragma once

#include "platform/file.h"

void outRenewLogs(); // all of them

class LogFile
{
public:
    [[nodiscard]] int open(const std::string& name, unsigned howToOpen);
    bool isOpen() const { return file.isOpen(); }
    File& current(); // for one thread at a time. A new one that cannot be opened leaves the old one in its place

private:
    File file;
    unsigned mode = 0, renewal = 0;
};
