// The server of a storage agent, which knows everybody who signs on at the agent. Each routine stands for the one of
// the same meaning for nodes and administrators, and has its answers; besides them admServerAway.
#pragma once

#include "command/admadmin.h"
#include "command/admnode.h"

class SecretKey;

class AdmRemote
{
public:
    virtual ~AdmRemote() = default;
    virtual AdmAnswer openNode(std::string_view name, std::string_view platform, NodeOpen& node) = 0;
    virtual void closeNode(std::string_view name) = 0;
    virtual AdmAnswer noteNodeSignOn(std::string_view name, const SignOnNote& note, bool success) = 0;
    virtual AdmAnswer nodeConversion(std::string_view name, std::uint16_t& state) = 0;
    virtual AdmAnswer openAdmin(std::string_view name, AdminOpen& admin) = 0;
    virtual void closeAdmin(std::string_view name) = 0;
    virtual AdmAnswer noteAdminSignOn(std::string_view name, bool success) = 0;
    // By which an administrator enciphers his commands who has just proved himself to the server, in a session that
    // this agent has opened for him with that owner.
    virtual AdmAnswer sessionKey(std::string_view admin, std::string_view owner, SecretKey& key) = 0;
    virtual AdmAnswer nodeAuthority(std::string_view admin, std::uint32_t nodeId, std::uint16_t& authority) = 0;
};
// From now on it is asked, also for whatever else the directories lack. Null: there is none.
void admSetRemote(AdmRemote* server);
AdmRemote* admRemote();
