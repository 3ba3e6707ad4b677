// The server of a storage agent, which knows the nodes and administrators that sign on at the agent. Most routines have
// a counterpart in node.h or admin.h, and give its answers or admServerAway.
#pragma once

#include "accounts/admin.h"
#include "accounts/node.h"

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
    // Gets the session key of an administrator who has signed on to the server through this agent. `owner` is the text
    // with which the agent has opened that session.
    virtual AdmAnswer sessionKey(std::string_view admin, std::string_view owner, SecretKey& key) = 0;
    virtual AdmAnswer nodeAuthority(std::string_view admin, std::uint32_t nodeId, std::uint16_t& authority) = 0;
};
// Sets the server that a storage agent asks. Null: none.
void admSetRemote(AdmRemote* server);
AdmRemote* admRemote();
