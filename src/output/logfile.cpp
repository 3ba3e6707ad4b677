/*
 * Reopens a log file under its old name once outRenewLogs has raised a shared count; if that
 * fails, the old file stays in use and the next call of current tries again.
 */
#include "output/logfile.h"

#include <atomic>
#include <utility>

static std::atomic<unsigned> renewals;

void outRenewLogs() { renewals++; }

int LogFile::open(const std::string& name, unsigned howToOpen)
{
    mode = howToOpen;
    renewal = renewals;
    return file.open(name, mode);
}

File& LogFile::current()
{
    const unsigned wanted = renewals;
    if (!file.isOpen() || renewal == wanted) return file;
    if (File next; next.open(file.path(), mode) == 0) {
        file = std::move(next);
        renewal = wanted;
    }
    return file;
}
