// Writes the accounting file. Other programs read it, so its fields and their order are fixed.
#include "session/smaccounting.h"

#include <algorithm>

#include "kernel/paths.h"
#include "kernel/product.h"
#include "messages/drm.h"
#include "messages/kernel.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "process/media.h"

// ---- The line ------------------------------------------------------------------------------------------------------

namespace
{
// Turns the figures of a session into one line of comma-separated fields and appends it to the
// accounting file. lineOf adds the fields to a Line in their fixed order, with sizes in kilobytes
// and times in seconds. smWriteAccountingRecord then opens, writes and closes the file, and stops
// with messages at the first step that fails.
class Line
{
public:
    void add(std::uint64_t number) { add(std::to_string(number)); }
    // Rounds to the nearest kilobyte: 511 bytes give 0, while 512 and 1535 give 1.
    void addKilobytes(std::uint64_t bytes) { add((bytes + 512) / 1024); }
    // Rounds likewise: 1499 ms give 1 and 1500 ms give 2.
    void addSeconds(std::uint64_t milliseconds) { add((milliseconds + 500) / 1000); }
    void add(std::string field) // names that clients chose must not look like further fields or lines
    {
        // The parameter is unsigned because bytes from 0x80 up could be negative as plain char,
        // and would then be replaced as if they were control characters.
        std::replace_if(
            field.begin(), field.end(), [](unsigned char c) { return c == ',' || c < ' '; }, '_');
        // The comma depends on whether there is text already, so the first field must not be
        // empty. lineOf begins with a number.
        text += (text.empty() ? "" : ",") + field;
    }
    void addObjects(const ObjectCounts& counts)
    {
        add(counts.in);
        addKilobytes(counts.bytesIn);
        add(counts.out);
        addKilobytes(counts.bytesOut);
    }
    std::string end() const { return text + "\n"; }

private:
    std::string text;
};
} // namespace

static std::string twoDigits(int number) { return (number < 10 ? "0" : "") + std::to_string(number); }

static std::string lineOf(const SmSession& sess, std::string_view node)
{
    const Date now = localDate();
    const std::uint64_t nowNs = clockMonotonicNs();
    Line line;
    line.add(product.version);
    line.add(product.sublevel);
    line.add("KORB");
    line.add(twoDigits(now.month) + "/" + twoDigits(now.day) + "/" + std::to_string(now.fullYear()));
    line.add(twoDigits(now.hour) + ":" + twoDigits(now.minute) + ":" + twoDigits(now.second));
    line.add(std::string(node));
    line.add(sess.owner);
    line.add(sess.platform);
    line.add(sess.authRequired);
    line.add(sess.methodName);
    line.add(!smHasEnded(sess));
    line.addObjects(sess.archive);
    line.addObjects(sess.backup);
    line.addKilobytes(sess.bytesSent + sess.bytesReceived);
    // Nanoseconds are cut to milliseconds first and then rounded to seconds: 2,499,999,999 ns
    // become 2499 ms and then 2.
    line.addSeconds((nowNs - sess.startNs) / 1'000'000);
    line.addSeconds(sess.idleWaitMs);
    line.addSeconds(sess.commWaitMs);
    line.addSeconds(mediaWaitedMs({.session = sess.sessNum}));
    // The numeric value goes into the file, so renumbering SessionKind would change what readers
    // see.
    line.add(static_cast<unsigned>(sess.kind));
    line.addObjects(sess.spaceManaged);
    line.add(product.release);
    line.add(product.level);
    return line.end();
}

// ---- The file ------------------------------------------------------------------------------------------------------

void smWriteAccountingRecord(const SmSession& sess, std::string_view node)
{
    const std::string path = psGetAccountingFileName(), line = lineOf(sess, node);
    File file;
    if (file.open(path, fileWrite | fileCreate | fileAppend)) {
        outMsgf(PSIO_OPEN_ERROR, path);
        return outMsgf(ACCNT_FILE_OPEN_ERROR, path);
    }
    if (const int error = file.write(std::as_bytes(std::span(line)))) {
        outMsgf(PSIO_WRITE_ERROR, error);
        return outMsgf(ACCNT_FILE_WRITE_ERROR, path);
    }
    // A write error may show up only on closing, so this result is checked as well.
    if (const int error = file.close()) {
        outMsgf(PSIO_WRITE_ERROR, error);
        outMsgf(ACCNT_FILE_CLOSE_ERROR, path);
    }
}
