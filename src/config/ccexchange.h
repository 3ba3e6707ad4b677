// The exchange between a configuration manager and its managed servers. Each session serves one request. A refresh:
//
//     managed server                               configuration manager
//     its subscriptions, with their versions  -->  notes them
//                                             <--  each profile, and the definitions of objects in changed ones
//     whether it has applied the profile      -->  notes the profile's version, if so
//
// Routines return a ServRc.
#pragma once

#include "config/cc.h"
#include "session/signon/outbound.h"

struct SignOn;

void smConfigSession(SESSDESC& sess, SignOn&);

[[nodiscard]] int ccOpenSession(const std::string& server, ServerSession& session);

[[nodiscard]] int smRefreshConfig(SmServSess& manager, const std::string& name);

struct CcRemoteProfile {
    std::string name{}, description{};
    bool isLocked = false;
    std::vector<std::pair<CcType, std::string>> objects{};
};
inline constexpr int ccNoManager = 100; // result of ccQueryRemote: `manager` is not a configuration manager
[[nodiscard]] int ccQueryRemote(const std::string& manager, const std::string& profile, bool withObjects,
                                std::vector<CcRemoteProfile>& found);

// Asks a managed server to refresh now.
[[nodiscard]] int ccNotifyServer(const std::string& server);
