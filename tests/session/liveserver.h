// A whole server that knows a few peers. Its sessions send back what they receive.
#pragma once

#ifdef __SANITIZE_ADDRESS__
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();
#else
#include <malloc.h>
#endif

#include "kernel/options.h"
#include "messages/session.h"
#include "platform/clock.h"
#include "session/data/smdata.h"
#include "session/methods/tcp.h"
#include "session/signon/smkind.h"
#include "session/smunauthenticated.h"
#include "support/client.h"
#include "support/server.h"

// In each period of ten minutes, the log tells of at most 200 peers that never sign on. This begins a new period.
inline void endStrangerMessageLimit()
{
    constexpr std::uint64_t periodNs = 600'000'000'000;
    static std::uint64_t nowNs = clockMonotonicNs();
    smReportOmitted(nowNs += periodNs);
}

class LiveServer : public testing::Test
{
protected:
    explicit LiveServer(const std::string& optionLines = {}) : server(optionLines)
    {
        endStrangerMessageLimit();
        for (const SessionKind kind : {SessionKind::node, SessionKind::admin, SessionKind::eventServer})
            smSessionRoutines[kind] = serve;
        server.add(NodeRegistration{.name = "LOU", .password = "lous"});
        server.add(NodeRegistration{.name = "ANN", .password = "secret"});
        server.add(AdminRegistration{.name = "JOE", .password = "joes"});
        server.add(
            ServerDefinition{.name = "PARTNER", .highAddress = "there", .lowAddress = "1", .password = "partners"});
        set(&ServerSettings::serverPassword, std::string("OWN"));
    }

    static void serve(SmSession& sess, SignOn&)
    {
        while (const Verb verb = smRecvVerb(sess)) {
            const bool isObject = verb.code() == VB_BeginTxn;
            if (isObject ? !giveBackObject(sess) : verb.code() == VB_SignOff) return;
            if (!isObject && verb.code() != VB_Ping) return (void)smOutOfSequence(sess, verb);
            if (!isObject && !smSendVerb(sess, VerbBuilder(VB_Ping).finish())) return;
        }
    }

    TestServer server;

private:
    static bool giveBackObject(SmSession& sess)
    {
        constexpr std::size_t mostBytes = 1 << 24;
        std::vector<std::byte> object(mostBytes);
        std::size_t size = 0;
        sess.inTxn = true;
        if (smBeginDataRecv(sess) != 0 || smRecvNextData(sess, object, size) != 0) return false;
        if (size == mostBytes && smAbsorbData(sess) != 0) return false;
        const Verb end = smRecvVerb(sess);
        if (end && end.code() != VB_EndTxn) smOutOfSequence(sess, end);
        if (end.code() != VB_EndTxn) return false;
        smBeginDataSend(sess, {});
        if (smSetRetrieveLength(sess, size) != 0 || smSendData(sess, std::span(object).first(size)) != 0) return false;
        sess.inTxn = false;
        return smSendVerb(sess, VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, 1).finish());
    }
};

inline std::vector<std::byte> testObject(std::size_t size, unsigned seed = 0)
{
    std::vector<std::byte> data(size);
    for (std::size_t i = 0; i < size; i++) data[i] = static_cast<std::byte>(i * 7 + i / 251 + seed);
    return data;
}

inline bool givesBack(TestClient& client, const std::vector<std::byte>& object)
{
    return client.send(VB_BeginTxn) && client.sendObject(object) && client.send(VB_EndTxn) &&
           client.receiveObject() == object && client.receive().code() == VB_EndTxn;
}

inline std::size_t allocatedBytes()
{
#ifdef __SANITIZE_ADDRESS__
    return __sanitizer_get_current_allocated_bytes();
#else
    const auto info = mallinfo2();
    return info.uordblks + info.hblkhd;
#endif
}

// The size of a test: `usual`, unless the environment variable states another one.
inline unsigned testScale(const char* variable, unsigned usual)
{
    const char* const wanted = std::getenv(variable);
    return wanted ? static_cast<unsigned>(std::atoi(wanted)) : usual;
}
