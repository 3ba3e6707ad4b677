// Client data that does not pass through the server: the agent writes it to volumes that agent and server can both
// reach. The server chooses the volumes.
#pragma once

#include <map>

#include "lanfree/agentclient.h"
#include "storage/sequential/asshared.h"

// Opens the volume that the server has named.
[[nodiscard]] PvrRc lfOpenForServer(const AgentVolume& row, PvrMode mode, std::unique_ptr<PvrVolume>& volume);

// The data that a client's transaction stores. Routines return false when the session with client or server is over.
class AgentStore
{
public:
    explicit AgentStore(SmStgAgentCtl& ctl);
    [[nodiscard]] bool createBitfile(const Verb& decision); // stores the object that the client sends now
    [[nodiscard]] bool close();                             // closes the open bitfile, and tells the server where it is
    void endTxn(); // no object follows; closes the volume, or has close() do it

private:
    SsRc receive(std::uint64_t& size);
    SsRc openNext(AgentVolume& row, std::unique_ptr<PvrVolume>& volume);

    SmStgAgentCtl& ctl;
    AsSharedOutput volumes;
    SsStore bitfile;
    std::uint64_t bytes = 0;
    std::uint32_t objects = 0;
    bool isOpen = false, isEnding = false;
};

// The data that a client reads. The last bitfile and its volume stay open.
class AgentRetrieve
{
public:
    explicit AgentRetrieve(SmStgAgentCtl& ctl) : ctl(ctl) {}
    [[nodiscard]] bool noteVolume(const Verb& verb);
    [[nodiscard]] bool sendData(const Verb& order);

private:
    SsRc find(std::uint32_t id, PvrVolume*& volume);
    SsRc openBitfile(const Verb& order, SsFormat format);
    void letGo();

    SmStgAgentCtl& ctl;
    std::map<std::uint32_t, AgentVolume> volumes;
    std::uint32_t last = 0; // the volume that is or was open
    std::unique_ptr<PvrVolume> open{};
    std::unique_ptr<SsReader> reader;
    std::uint64_t openId = 0;
    std::vector<std::byte> openPlace{}; // the open bitfile's segments
};
