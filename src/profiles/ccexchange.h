// The exchange between a configuration manager and its managed servers. Each session serves one request. A refresh:
//
//     managed server                               configuration manager
//     its subscriptions, with their versions  -->  notes them
//                                             <--  each profile, and the definitions of objects in changed ones
//     whether it has applied the profile      -->  notes the profile's version, if so
#pragma once

#include "profiles/cc.h"
#include "session/signon/outbound.h"

struct SignOn;

void ccConfigSession(SmSession& sess, SignOn&);

[[nodiscard]] ServRc ccOpenSession(const std::string& server, ServerSession& session, OutStreamDesc* out = nullptr);

[[nodiscard]] ServRc ccRefreshConfig(SmServSess& manager, const std::string& name);

struct CcRemoteProfile {
    std::string name{}, description{};
    bool isLocked = false;
    std::vector<std::pair<CcType, std::string>> objects{};
};
inline constexpr ServRc ccNoManager{100}; // result of ccQueryRemote: `manager` is not a configuration manager
// Asks for all profiles. `out` is told why the other server refuses the session.
[[nodiscard]] ServRc ccQueryRemote(const std::string& manager, bool withObjects, std::vector<CcRemoteProfile>& found,
                                   OutStreamDesc* out);

// Asks a managed server to refresh now.
[[nodiscard]] int ccNotifyServer(const std::string& server);
