// The rows of the SQL table SESSIONS.
#include "output/outmsg.h"
#include "platform/clock.h"
#include "session/smquery.h"
#include "session/smview.h"

// The media that the session uses or awaits in this state.
static std::optional<std::string> mediaColumn(const SessionView& view, MediaState state)
{
    constexpr std::size_t room = 1024;
    const std::string noPool = state == MediaState::outputAccessWait ? "Unknown" : " ";
    std::string text;
    for (const Media& entry : view.media) {
        if (entry.state != state) continue;
        for (const std::string& name : smMediaNames(entry, "SCRATCH")) {
            // An entry reads pool, name, seconds, and entries are joined by colons, as in
            // "TAPES,VOL1,12:TAPES,VOL2,40".
            const std::string item = (entry.pool.empty() ? noPool : entry.pool) + "," + name + "," +
                                     std::to_string(smSecondsSince(entry.sinceNs, view.nowNs));
            // One character is reserved for the colon, even before the first entry. After 1000
            // characters, an entry of 22 gives 1023 and fits, while one of 23 gives 1024 and is
            // left out. The loop goes on, since a shorter entry may still fit.
            if (text.size() + 1 + item.size() >= room) continue;
            text += (text.empty() ? "" : ":") + item;
        }
    }
    // A session with no media in this state gets a null column, not an empty text.
    return text.empty() ? std::nullopt : std::optional(text);
}

static SessionsRow rowOf(const SessionView& sess)
{
    // The order must be that of SessionsRow::media, because rowOf pairs the two by index.
    static constexpr MediaState mediaColumns[] = {
        MediaState::mountPointWait,  MediaState::inputMountWait,   MediaState::inputAccessWait, MediaState::inputInUse,
        MediaState::outputMountWait, MediaState::outputAccessWait, MediaState::outputInUse};
    // Servers are listed by name, all other clients by id.
    const bool isServer = sess.who.clientType == ClientType::server;
    SessionsRow row{.sessionId = sess.number,
                    .startTime = sess.startDate,
                    .commMethod = sess.method,
                    .state = outGetMsgText(sess.state.text),
                    .waitSeconds = sess.waitSeconds,
                    .bytesSent = sess.bytesSent,
                    .bytesReceived = sess.bytesReceived,
                    .sessionType = outGetMsgText(smWordFor(sess.who.clientType).text),
                    .clientPlatform = sess.who.platform,
                    .clientName = isServer ? sess.who.name : sess.who.id,
                    .ownerName = {},
                    .media = {},
                    .lastVerb = smGetVerbName(sess.lastVerb),
                    .verbState = sess.lastVerbReceived ? "Recv" : "Sent"};
    // An empty owner leaves the column null.
    if (!sess.who.owner.empty()) row.ownerName = sess.who.owner;
    for (std::size_t i = 0; i < row.media.size(); i++) row.media[i] = mediaColumn(sess, mediaColumns[i]);
    return row;
}

std::vector<SessionsRow> smSessionRows()
{
    // The clock is read once, so that the waiting times of all rows refer to the same moment.
    const std::uint64_t nowNs = clockMonotonicNs();
    std::vector<SessionsRow> rows;
    for (const Session& sess : smSessions()) rows.push_back(rowOf(smGetView(*sess, nowNs)));
    return rows;
}
