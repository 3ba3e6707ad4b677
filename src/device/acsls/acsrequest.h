// Requests to the system behind ACSLS libraries, through its client module (acsapi.h).
//
//     AcsReply reply;
//     const bool isDone = acsAsk(AcsAction::queryDrive, reply, [&](const AcsApi& api, AcsSequence sequence) {
//         return api.queryDrive(sequence, &drive, 1);
//     });
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "device/acsls/acsapi.h"

class OutStreamDesc;

[[nodiscard]] bool acsLoad(); // loads the client module; false after a message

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
    int status = acsNoProcess;    // of the whole request; acsBroken: the answer is not complete
    std::vector<AcsItem> items{}; // of all parts of the answer
};
// acsAsk sends a request by `call`, and waits until the request has ended or its time is over. False after a message:
// the status is not acsSuccess.
using AcsCall = std::function<int(const AcsApi& api, AcsSequence sequence)>;
[[nodiscard]] bool acsAsk(AcsAction action, AcsReply& reply, const AcsCall& call);

std::string acsStatusText(int status); // empty: the client module has no text
AcsUserId acsUser();                   // the server's user name at the system
void acsSetAccess();
AcsVolumeId acsVolume(const std::string& name);

void acsShowRequests(OutStreamDesc* out);
