// Images on tapes in the file server's own drives. This server chooses the volumes and keeps their rows.
#pragma once

#include "bitfile/bfagent.h"
#include "nas/ndmp/ndmpdata.h"
#include "session/agentmedia.h"

class NdmpTapeImage final : public BfAgent // has the file server write one image to tapes
{
public:
    NdmpTapeImage(NdmpSession& session, NdmpData& data, const std::string& mover, std::function<NdmpRc()> begin)
        : session(session), data(data), mover(mover), begin(std::move(begin))
    {
    }
    const std::string& name() const override { return mover; }
    bool canWrite() const override { return true; }
    BfRc store(AsAgentStore& store, const BfAgentObject& object, std::uint64_t& bytes) override;
    BfRc close(AsAgentStore& store, std::uint64_t bytes, SsStored& stored) override;
    NdmpRc failure() const { return rc; } // the last result from the file server

private:
    BfRc writeVolume(AsAgentStore& store, bool isFirst, bool& isLast);

    NdmpSession& session;
    NdmpData& data;
    const std::string& mover;
    const std::function<NdmpRc()> begin; // starts the file server's work
    NdmpRc rc = ndmpOk;
    std::vector<AgentSegment> parts;
    std::string position; // behind the last part
    std::uint64_t written = 0;
};

// Copies an image from tape to tape; see BfCopyRemote.
BfRc ndmpCopyImage(TmTxnDesc* txn, std::uint64_t id, const SsStored& from, std::int32_t pool, SsStored& copy);

// Has the file server read an image from tapes in its drives. None: the image cannot be read in this way.
std::optional<BfRc> ndmpReadTapes(const BfPlace& place, NdmpSession& session, NdmpData& data, const std::string& mover,
                                  const std::function<NdmpRc()>& begin, NdmpRc& failure);
