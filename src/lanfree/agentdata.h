// Data of clients that does not travel to the server: the agent writes it to volumes that both reach, and reads it from
// there. The server decides where, and keeps all rows.
#pragma once

#include <map>

#include "lanfree/agentclient.h"
#include "storage/sequential/asshared.h"

// Opens a volume that the server has named; for a new scratch volume, any one that the library has.
[[nodiscard]] PvrRc smOpenForServer(const AgentVolume& row, PvrMode mode, std::unique_ptr<PvrVolume>& volume);

// The data that a client's transaction stores. All routines answer false when the session with the client or the server
// is over.
class AgentStore
{
public:
    explicit AgentStore(SmStgAgentCtl& ctl);
    [[nodiscard]] bool CreateBitfile(const Verb& decision); // from the object that the client sends now
    [[nodiscard]] bool close();                             // the open bitfile; the server learns where it is
    void endTxn(); // nothing more will come: when the server commits, its volumes are free for others

private:
    SsRc receive(std::uint64_t& size);
    SsRc openNext(AgentVolume& row, std::unique_ptr<PvrVolume>& volume);

    SmStgAgentCtl& ctl;
    AsSharedOutput volumes;
    SsStore bitfile;
    std::uint64_t bytes = 0; // of the bitfile so far
    std::uint32_t objects = 0;
    bool isOpen = false, isEnding = false;
};

// The data that a client reads. The last bitfile and its volumes stay open for the objects that lie beside it.
class AgentRetrieve
{
public:
    explicit AgentRetrieve(SmStgAgentCtl& ctl) : ctl(ctl) {}
    [[nodiscard]] bool noteVolume(const Verb& verb);
    [[nodiscard]] bool sendData(const Verb& order);

private:
    struct Volume {
        AgentVolume row{};
        std::unique_ptr<PvrVolume> open{};
    };
    SsRc find(std::uint32_t id, PvrVolume*& volume);
    SsRc openBitfile(const Verb& order, SsFormat format);
    void letGo();

    SmStgAgentCtl& ctl;
    std::map<std::uint32_t, Volume> volumes;
    std::unique_ptr<SsReader> reader;
    std::uint64_t openId = 0;
    std::vector<std::byte> openPlace{}; // its segments, as the server has sent them
};
