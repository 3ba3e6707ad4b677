/*
 * Keeps a volume's protection in two marks of its file: a time until which it is kept, and the
 * read-only state. Failures go to the diagnostic output and come back as false.
 */
#include "device/pvrretention.h"

#include "output/outmsg.h"
#include "platform/retention.h"

static bool tellFailure(const std::string& volume, int error, const char* what)
{
    outDiagf(HERE, "Error %d %s the file of volume %s.", error, what, volume.c_str());
    return false;
}

bool pvrGetArchiveRetention(const std::string& volume, Date& held)
{
    std::int64_t seconds = 0;
    if (const int error = fileGetLAT(volume, seconds)) return tellFailure(volume, error, "reading the retention of");
    held = beginOfDay(timeToDate(seconds));
    return true;
}

bool pvrSetArchiveRetention(const std::string& volume, const Date& until, Date& held)
{
    if (until < beginOfDay(localDate())) {
        outDiagf(HERE, "The file of volume %s cannot be kept until a day that is over.", volume.c_str());
        return false;
    }
    if (!pvrGetArchiveRetention(volume, held)) return false;
    // The day is only ever moved later: with 10 May held, asking for 3 May changes nothing and
    // succeeds.
    if (held >= until) return true;
    if (const int error = fileSetLAT(volume, dateToTime(until))) return tellFailure(volume, error, "keeping");
    // Reads the day back, so that `held` tells what the file has, not what was asked for.
    return pvrGetArchiveRetention(volume, held);
}

bool pvrCommitWORM(const std::string& volume)
{
    const int error = fileSetRO(volume);
    return !error || tellFailure(volume, error, "protecting");
}

bool pvrIsCommittedWORM(const std::string& volume) { return fileIsRO(volume); }
