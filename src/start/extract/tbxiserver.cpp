// The session with the newer server, which is asked every thousand verbs whether it has processed them.
#include "start/extract/tbxiserver.h"

#include "messages/db.h"
#include "output/outmsg.h"
#include "session/methods/tcp.h"
#include "session/verbs/verbs.h"

// Carries verbs to the peer over one session: open() starts it, and write() and close() use it
// through server, so both need an open() that succeeded. write() cuts its buffer into single verbs
// by the size in each header, sends them in order and at intervals waits in confirm() for the
// peer's answer before it goes on. A failed send, flush or confirmation passes through tell(),
// which reports it and returns false, so that a caller can return its result.
static constexpr const char *targetName = "$UPGRADETARGET$", *ownName = "$UPGRADESOURCE$"; // fixed: sent

TbxiServer::TbxiServer(const char* command) : command(command)
{
    (void)smInit();
    if (!smIsCommMethodRegistered(commTcp)) (void)smRegisterCommMethod(commTcp, tcpOpen);
}

TbxiServer::~TbxiServer()
{
    server = nullptr;
    smHalt();
}

bool TbxiServer::open(const std::string& highAddress, const std::string& lowAddress)
{
    ServOpen request;
    request.server = targetName;
    request.mode = OpenMode::upgrade;
    request.connectAs = ownName;
    request.highAddress = highAddress;
    request.lowAddress = lowAddress;
    return smServOpenSession(request, server) == servOk;
}

bool TbxiServer::tell() const
{
    outMsgf(DB_UPGRD_S2S_PEER_ERROR, command, 1, targetName);
    return false;
}

bool TbxiServer::confirm()
{
    static constexpr std::uint8_t goOn = 1;
    VerbBuilder question(VB_Confirm);
    if (!smFlushVerb(*server->sess) || !smSendVerb(*server->sess, question)) return false;
    const Verb answer = smRecvVerb(*server->sess);
    return answer.code() == VB_ConfirmResp && answer[vb::ConfirmResp::status] == goOn;
}

bool TbxiServer::write(std::span<const std::byte> verbs)
{
    static constexpr std::uint32_t confirmEvery = 1000;
    while (!verbs.empty()) {
        const std::size_t size = verbReadHeader(verbs.data()).size;
        verb.assign(verbs.begin(), verbs.begin() + static_cast<std::ptrdiff_t>(size));
        verbs = verbs.subspan(size);
        if (!smSendVerb(*server->sess, verb)) return tell();
        // sent does not count this verb yet: the first question follows verb 1001, when sent is
        // 1000, and the second follows verb 2001.
        const bool isAsked = sent > 0 && sent % confirmEvery == 0;
        sent++;
        if (isAsked && !confirm()) return tell();
    }
    return smFlushVerb(*server->sess) || tell();
}

bool TbxiServer::close()
{
    const bool isAllSent = smFlushVerb(*server->sess) || tell();
    server = nullptr;
    return isAllSent;
}
