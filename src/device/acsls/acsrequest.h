// Requests to the system behind libraries of the type ACSLS, by its client file (acsapi.h). The file gives the answers
// to all requests in one row; whoever waits for his own takes what comes, and keeps for others what is theirs.
//
//     AcsReply reply;
//     const bool isDone = AcsAsk(AcsAction::queryDrive, reply, [&](const AcsApi& api, AcsSequence sequence) {
//         return api.queryDrive(sequence, &drive, 1);
//     });
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "device/acsls/acsapi.h"

class outStreamDesc;

[[nodiscard]] bool AcsLoad(); // the client file, if it is not loaded yet; false after a message

enum class AcsAction {
    audit,
    clearVolumeLock,
    dismount,
    eject,
    enter,
    lockDrive,
    mount,
    queryAcs,
    queryDrive,
    queryDriveLock,
    queryVolumeLock,
    queryPort,
    queryServer,
    queryVolume,
    unlockDrive
};
struct AcsReply {
    int status = acsNoProcess;    // of the whole; acsBroken: no answer has come
    std::vector<AcsItem> items{}; // of all parts of the answer
};
// Until the end of the request, or its time: ACSTIMEOUTX makes that longer. False when its status is not acsSuccess,
// after a message.
using AcsCall = std::function<int(const AcsApi& api, AcsSequence sequence)>;
[[nodiscard]] bool AcsAsk(AcsAction action, AcsReply& reply, const AcsCall& call);

std::string AcsStatusText(int status); // empty: the client file knows none
AcsUserId AcsUser();                   // as whom the server works there
void AcsSetAccess();                   // tells it
AcsVolumeId AcsVolume(const std::string& name);

void AcsShowRequests(outStreamDesc* out); // that have not ended
