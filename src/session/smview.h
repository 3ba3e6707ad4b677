// The attributes and the state of a session, copied for other threads.
#pragma once

#include "kernel/message.h"
#include "process/media.h"
#include "session/session.h"

struct SessionWho {
    SessionKind kind{};
    ClientType clientType{};
    std::string name; // as messages show the peer
    std::string id, owner, platform, agentName;
    std::string client; // the node that has signed on, also when it acts for another one

    bool isExport() const { return kind == SessionKind::serverExport; }
};
SessionWho smGetWho(const SmSession& sess);

struct SessionLoad {          // of a session since its first data, without waits for media
    std::int64_t seconds = 0; // 0: not known yet
    std::int64_t kilobytesPerSecond = 0;
};
SessionLoad smGetLoad(const SmSession& sess);

struct StateWord { // a word in the output of commands, and its code for programs
    Message<> text;
    int code; // fixed
};
StateWord smWordFor(ClientType type);

struct SessionView {
    std::uint32_t number = 0;
    Date startDate;
    std::string method;
    SessionWho who;
    StateWord state{};
    std::uint64_t waitSeconds = 0, bytesSent = 0, bytesReceived = 0;
    std::int64_t firstDataTime = 0;
    std::uint32_t lastVerb = 0;
    bool lastVerbReceived = true;
    std::vector<Media> media;
    std::uint64_t nowNs = 0;
};
SessionView smGetView(const SmSession& sess, std::uint64_t nowNs);

void smShowSessions(OutStreamDesc* out); // all of them, for diagnosis

std::uint64_t smSecondsSince(std::uint64_t thenNs, std::uint64_t nowNs); // 0 when thenNs is later
std::vector<std::string> smMediaNames(const Media& entry, const char* scratch);
