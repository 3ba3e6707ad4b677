// The parts of the sign-on to another server.
#pragma once

#include "kernel/message.h"
#include "session/signon/outbound.h"

struct OpenModeRow {
    OpenMode mode;
    SessionKind kind;
    std::uint8_t level; // of the protocol
    ClientType signsOnAs;
    bool provesBoth;   // the other server must prove who it is, too
    bool comparesKeys; // both servers show the verification key that they agreed on
    Message<> purpose;
};
const OpenModeRow& smOpenMode(OpenMode mode);

ServRc smSignOnToServer(SmServSess& server); // also connects
void smDisconnect(SmServSess& server);

// Turns on the session's checksums after the sign-on, if the other server's definition demands them.
void smProtect(SmSession& sess, const std::string& server);

enum class KeyVerdict : std::uint8_t { verified = 1, noKeyThere = 3, differs = 4 }; // fixed: sent
inline constexpr ServRc servVerificationFailed{100}; // a result that only the routines of the sign-on use
ServRc smVerifyServerKey(SmServSess& server, KeyVerdict& verdict);
ServRc smAgreeOnKey(SmServSess& server, KeyVerdict verdict);

// Connects and signs on, up to the proof of the password. `mustProve`: the other server demands that proof.
[[nodiscard]] ServRc smBeginSignOn(SmServSess& server, bool& mustProve);
