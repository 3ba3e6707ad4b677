// What a configuration manager and the servers that it manages say to each other. Each session serves one request:
//
//     managed server                               configuration manager
//     its subscriptions, with their versions  -->  notes them
//                                             <--  each profile; of those that have changed, also the objects
//     that it has applied one                 -->  notes its version
//
// All of it is answered with a ServRc.
#pragma once

#include <functional>

#include "config/cc.h"
#include "session/signon/outbound.h"

struct SignOn;

void SmConfigSession(SESSDESC& sess, SignOn&); // answers one such request

[[nodiscard]] int ccOpenSession(const std::string& server, ServerSession& session);

[[nodiscard]] int smRefreshConfig(SmServSess& manager, const std::string& name); // after messages when it fails

struct CcRemoteProfile {
    std::string name{}, description{};
    bool isLocked = false;
    std::vector<std::pair<CcType, std::string>> objects{};
};
inline constexpr int ccNoManager = 1; // the server is no configuration manager
[[nodiscard]] int ccQueryRemote(const std::string& manager, const std::string& profile, bool withObjects,
                                std::vector<CcRemoteProfile>& found);

// Tells a managed server to refresh now. One that has another manager by now is forgotten.
[[nodiscard]] int ccNotifyServer(const std::string& server);
