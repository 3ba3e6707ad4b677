// QUERY SESSION. The sessions are copied first, so that a slow reader of the answer holds up none of them.
#include "command/command.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/output.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/table.h"
#include "platform/clock.h"
#include "session/smview.h"

// ---- Values --------------------------------------------------------------------------------------------------------

static Message<> mediaHeading(MediaState state)
{
    // The position in this array is the numeric value of the state, so the order must be that of
    // MediaState, and a new state needs its heading at the same position.
    static constexpr Message<> headings[] = {
        RESP_UNKNOWN,     SMHD_MP_WAIT,      SMHD_MOUNT_VOL_IN_WAIT, SMHD_MOUNT_VOL_OUT_WAIT,
        SMHD_VOL_IN_WAIT, SMHD_VOL_OUT_WAIT, SMHD_CUR_VOL_IN,        SMHD_CUR_VOL_OUT};
    return headings[static_cast<std::size_t>(state)];
}

static Cell mediaLines(const SessionView& view)
{
    std::vector<Cell> lines;
    // Starts as the state with value 0, so entries in that state at the head of the list get no
    // heading. After that a heading is written only where the state changes: two entries with the
    // same state in a row share one heading, while a state that comes back later gets its heading
    // again.
    MediaState shown{};
    for (const Media& entry : view.media) {
        if (entry.state != shown) lines.emplace_back(mediaHeading(entry.state));
        shown = entry.state;
        for (const std::string& name : smMediaNames(entry, "SCRATCH VOLUME")) {
            const std::string pool = entry.pool.empty() ? "" : entry.pool + ",";
            const std::string seconds = std::to_string(smSecondsSince(entry.sinceNs, view.nowNs));
            // For pool P, volume V1 and a wait of 12 seconds the line reads P,V1,(12 and the word
            // for seconds, then the closing bracket. Without a pool the line begins with the name.
            lines.emplace_back(pool + name + ",(" + seconds + " " + outGetMsgText(SMRESP_SEC) + ")");
        }
        if (const std::string holders = mediaHoldersText(entry); !holders.empty()) lines.emplace_back(holders);
    }
    return Cell::list(std::move(lines));
}

static Cell scaledTime(std::uint64_t seconds)
{
    constexpr std::uint64_t minute = 60, hour = 3600;
    if (seconds < minute) return Cell::list({seconds, RESP_SECONDS_ABBREV});
    const bool isLong = seconds >= hour;
    // Whole seconds are kept below a minute. Above that one unit is chosen and shown with one
    // decimal: 90 seconds become 1.5 minutes, 5400 become 1.5 hours.
    const double value = static_cast<double>(seconds) / static_cast<double>(isLong ? hour : minute);
    return Cell::list({Cell(value, 1), isLong ? RESP_HOURS_ABBREV : RESP_MINUTES_ABBREV});
}

static Cell scaledBytes(std::uint64_t bytes)
{
    static constexpr Message<> units[] = {RESP_KBYTES, RESP_MBYTES, RESP_GBYTES, RESP_TBYTES};
    if (bytes < 1024) return bytes;
    double value = static_cast<double>(bytes) / 1024;
    std::size_t unit = 0;
    // The first division has already led to kilobytes, so unit 0 fits the value here. 5242880
    // bytes give 5120, then 5.0 with unit 1, megabytes. The second condition stops at the last
    // unit, so that larger counts grow in terabytes instead of running past the array.
    for (; value >= 1024 && unit + 1 < std::size(units); unit++) value /= 1024;
    return Cell::list({Cell(value, 1), units[unit]});
}

// Together the halves carry a 64-bit count in two 32-bit columns: 5368709120 is sent as 1 and
// 1073741824, and the reader gets it back as high * 4294967296 + low.
static Cell highHalf(std::uint64_t value) { return static_cast<std::uint32_t>(value >> 32); }
static Cell lowHalf(std::uint64_t value) { return static_cast<std::uint32_t>(value); }

namespace
{
// These are bits. A query asks for one of them, while a column holds the set of formats it appears
// in, so a new format needs a free bit and a place in everywhere.
enum Format : unsigned { standard = 1, detailed = 2, forPrograms = 4, everywhere = 7 };
struct QueryColumn {
    Column column;
    unsigned formats;
    Cell (*value)(const SessionView&);
};
} // namespace

using View = const SessionView&;
// The one place that ties a heading to its value; the order here is the order of output. The
// session number must stay first, because showSessions widens the front column for large numbers.
static constexpr QueryColumn queryColumns[] = {
    {{HD_SESS_NUM, 6, alignRight, 600}, everywhere, [](View sess) -> Cell { return sess.number; }},
    {{HD_COMM_METHOD, 6, alignLeft, 601}, everywhere, [](View sess) -> Cell { return sess.method; }},
    {{HD_SESS_STATE, 6, alignLeft, 607}, everywhere, [](View sess) -> Cell { return sess.state.text; }},
    {{HD_SESS_STATE_GUI, 6, alignLeft, 608}, forPrograms, [](View sess) -> Cell { return sess.state.code; }},
    {{HD_WAIT_TIME, 6, alignRight, 602}, everywhere, [](View sess) { return scaledTime(sess.waitSeconds); }},
    {{HD_WAIT_TIME_GUI, 6, alignRight, 609}, forPrograms, [](View sess) -> Cell { return sess.waitSeconds; }},
    {{HD_BYTES_SENT, 7, alignRight, 603}, everywhere, [](View sess) { return scaledBytes(sess.bytesSent); }},
    {{HD_BYTES_SENT_HI_GUI, 8, alignRight, 610}, forPrograms, [](View sess) { return highHalf(sess.bytesSent); }},
    {{HD_BYTES_SENT_LO_GUI, 8, alignRight, 611}, forPrograms, [](View sess) { return lowHalf(sess.bytesSent); }},
    {{HD_BYTES_RECV, 7, alignRight, 604}, everywhere, [](View sess) { return scaledBytes(sess.bytesReceived); }},
    {{HD_BYTES_RECV_HI_GUI, 8, alignRight, 612}, forPrograms, [](View sess) { return highHalf(sess.bytesReceived); }},
    {{HD_BYTES_RECV_LO_GUI, 8, alignRight, 613}, forPrograms, [](View sess) { return lowHalf(sess.bytesReceived); }},
    {{HD_SESS_TYPE, 6, alignLeft, 605},
     everywhere,
     [](View sess) -> Cell { return smWordFor(sess.who.clientType).text; }},
    {{HD_SESS_TYPE_GUI, 5, alignLeft, 614},
     forPrograms,
     [](View sess) -> Cell { return smWordFor(sess.who.clientType).code; }},
    {{HD_PLATFORM, 8, alignLeft, 701}, everywhere, [](View sess) -> Cell { return sess.who.platform; }},
    {{HD_CLIENT_NAME, 20, alignLeft, 606}, everywhere, [](View sess) -> Cell { return sess.who.name; }},
    {{HD_MEDIA_ACCESS_STATUS, 40, alignLeft, 980}, detailed | forPrograms, mediaLines},
    {{HD_USER_NAME, 20, alignLeft, 739}, detailed | forPrograms, [](View sess) -> Cell { return sess.who.owner; }},
    {{HD_1ST_DATA_SENT, 40, alignLeft, 981},
     detailed,
     [](View sess) { return sess.firstDataTime ? Cell(timeToDate(sess.firstDataTime)) : Cell(); }},
    {{HD_PROXY_BY_AGENT, 20, alignLeft, 1266}, detailed, [](View sess) -> Cell { return sess.who.agentName; }},
};

// Needs at least one session, since it looks at the last one; querySession answers an empty result
// itself. Columns and cells are picked by the same test over the same table, which keeps each
// value under its heading.
static void showSessions(OutStreamDesc* out, const std::vector<SessionView>& sessions, unsigned format)
{
    constexpr std::uint32_t widestUsual = 99999;
    std::vector<Column> columns;
    for (const QueryColumn& column : queryColumns)
        if (column.formats & format) columns.push_back(column.column);
    // The usual width of 6 leaves a gap before numbers of up to five digits; from 100000 on the
    // column becomes 7 wide. Only the copy in columns changes, not the constant table.
    if (sessions.back().number > widestUsual) columns.front().width++; // sessions stand in the order of their numbers

    OutputTable table(out, columns);
    for (const SessionView& sess : sessions) {
        std::vector<Cell> cells;
        for (const QueryColumn& column : queryColumns)
            if (column.formats & format) cells.push_back(column.value(sess));
        table.putRow(cells);
    }
}

// ---- Operands ------------------------------------------------------------------------------------------------------

namespace
{
struct Wanted {
    std::uint64_t number = 0; // 0: all sessions
    unsigned format = standard;
    // An empty value means that the limit was not given, which differs from a throughput limit of
    // 0. The time is kept in seconds although it is typed in minutes.
    std::optional<std::int64_t> leastSeconds, mostKilobytes; // of client sessions
};
} // namespace

static bool readNumber(const std::string& text, std::uint64_t least, std::optional<std::int64_t>& number)
{
    constexpr std::size_t mostDigits = 8;
    // The length is checked before the conversion, so at most 99999999 is converted and the later
    // multiplication by 60 stays far within 64 bits. On a refusal number is left as it was.
    if (!strIsNumeric(text) || text.size() > mostDigits || aToInt64(text) < least) return false;
    number = static_cast<std::int64_t>(aToInt64(text));
    return true;
}

static bool readFormat(const std::string& text, unsigned& format)
{
    static constexpr std::pair<const char*, Format> formats[] = {
        {"DETAILED", detailed}, {"GUI", forPrograms}, {"STANDARD", standard}};
    // One letter is enough, as the three names begin with different letters; a new name with the
    // same first letter would make the order of this list matter.
    for (const auto& [name, value] : formats)
        if (strAbbrevMatch(text, name, 1)) {
            format = value;
            return true;
        }
    return false;
}

// Reads an operand with a keyword. The result is the word that is wrong; empty: none.
static std::string readKeyword(const AdmToken& token, Wanted& wanted)
{
    const std::string keyword = strUpper(token.text), value = strUpper(token.value);
    bool isRight = false;
    // FORMAT may be cut down to F, but the other two need six letters, such as MINTIM or MAXTHR.
    if (strAbbrevMatch(keyword, "FORMAT", 1)) {
        isRight = readFormat(value, wanted.format);
    } else if (strAbbrevMatch(keyword, "MINTIMETHRESHOLD", 6)) {
        isRight = readNumber(value, 1, wanted.leastSeconds);
        // Minutes become seconds here, because fits compares with the seconds of the session load:
        // 10 is kept as 600.
        if (isRight) *wanted.leastSeconds *= 60;
    } else if (strAbbrevMatch(keyword, "MAXTHROUGHPUT", 6)) {
        isRight = readNumber(value, 0, wanted.mostKilobytes);
    } else {
        return keyword;
    }
    return isRight ? "" : value;
}

static AdmRc readOperands(const AdmCmdDesc& cmd, Wanted& wanted)
{
    std::string wrong;
    // Positions 0 and 1 are the words QUERY SESSION. The loop ends at the first wrong word, so
    // that word is the one named in the refusal.
    std::size_t position = 2;
    for (; position < cmd.tokens.size() && wrong.empty(); position++) {
        const AdmToken& token = cmd.tokens[position];
        if (token.isKeyword) {
            wrong = readKeyword(token, wanted);
        } else if (wanted.number) {
            return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, token.text);
        } else {
            wanted.number = aToInt64(token.text);
            // 0 already stands for all sessions, so a typed 0 is refused, as is text that converts
            // to 0. This also lets the branch above recognise a second number by the first being
            // nonzero.
            if (wanted.number == 0) wrong = token.text;
        }
    }
    return wrong.empty() ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, wrong);
}

// The number applies to every kind of session, but the two limits apply only to node sessions:
// others pass whatever limits are set.
static bool fits(const SmSession& sess, const Wanted& wanted)
{
    if (wanted.number && sess.sessNum != wanted.number) return false;
    const bool hasLimit = wanted.leastSeconds || wanted.mostKilobytes;
    if (!hasLimit || smGetWho(sess).clientType != ClientType::node) return true;
    const SessionLoad load = smGetLoad(sess);
    // Both limits must hold, and a load of zero seconds never passes. A limit not given is
    // replaced by a value that always fits: 0 for the time, the session's own rate for the
    // throughput. With 600 seconds and 50 as limits, 900 seconds at 20 fits, 300 seconds at 20
    // does not.
    return load.seconds > 0 && load.seconds >= wanted.leastSeconds.value_or(0) &&
           load.kilobytesPerSecond <= wanted.mostKilobytes.value_or(load.kilobytesPerSecond);
}

static AdmRc querySession(AdmCmdDesc& cmd)
{
    Wanted wanted;
    if (const AdmRc rc = readOperands(cmd, wanted)) return rc;
    // Read once, so that the waiting times of all sessions in one answer are measured against the
    // same moment.
    const std::uint64_t nowNs = clockMonotonicNs();
    std::vector<SessionView> sessions;
    for (const Session& sess : smSessions())
        if (fits(*sess, wanted)) sessions.push_back(smGetView(*sess, nowNs));
    if (sessions.empty()) return admNothingFits(cmd);
    showSessions(cmd.out, sessions, wanted.format);
    return RC_OK;
}

static const AdmCommands commands{{"QUERY SESSION", querySession}};
