// Messages around a sign-on.
#pragma once

#include <cstdint>
#include <string_view>

#include "accounts/node.h"
#include "kernel/message.h"
#include "session/session.h"

// The generation of this server's protocol: peers choose by it what they send.
inline constexpr ClientLevel protocolGeneration{5, 5, 7, 0};

enum SignOnCode : std::uint8_t { // fixed: sent
    signOnAccepted = 0,
    signOnNoRoom = 1, // there are too many sessions, or the storage agent is too new
    signOnExpired = 2,
    signOnUnknown = 3, // the peer is unknown, or cannot be used in this way
    signOnNotNow = 5,
    signOnNoRegistration = 6,
    signOnTooOld = 7,
    signOnTooNew = 8,
    signOnLocked = 11,
    signOnNoMemory = 13,
    signOnNoDbSpace = 14,
    signOnNoLogSpace = 15,
    signOnInternal = 16,
    signOnNotAllowed = 18,
    signOnAfterCancel = 19, // accepted; an administrator has cancelled the node's last session
    signOnNoUnicode = 20,
    signOnNotAuthorized = 21,
    signOnWrongType = 23,
    signOnByServerOnly = 24,
    signOnOnAdminPort = 25,
    signOnConflict = 26,
    signOnWrongPort = 27,
};

void smForget(std::string& secret); // overwrites and empties the text

// ---- Refusals ------------------------------------------------------------------------------------------------------

struct Refusal {
    Message<Int, Text, Text> message; // for the log; inserts: session, name, platform
    SignOnCode code;
};
const Refusal& smRefusalFor(AdmAnswer answer);
void smRefuse(SmSession& sess, const Refusal& refusal);
void smTellRefusal(const SmSession& sess, Message<Int, Text, Text> message); // only the message, no answer to the peer

// ---- Verbs ---------------------------------------------------------------------------------------------------------

// False: the session is over.

[[nodiscard]] bool smSendIdentifyResp(SmSession& sess);
[[nodiscard]] bool sendQueryConfigResp(SmSession& sess); // this server's name and addresses

// Receives what newer peers say of themselves after the SignOn. `note` gets what the node's row will keep.
// Returns 0, or -1: the session is over.
[[nodiscard]] int smSignOnEnhanced(SmSession& sess, SignOnNote* note = nullptr);

struct UserAnswer { // about the administrator who signs on as a node
    std::uint8_t result = 0;
    std::uint16_t authority = 0;
};
[[nodiscard]] bool smSendSignOnResp(SmSession& sess, SignOnCode result, const NodeOpen* node = nullptr,
                                    const UserAnswer& user = {});

enum class ProxyOp : std::uint8_t { begin = 1, end = 2 }; // fixed: sent
struct ProxyAnswer { // to a session that begins or ends its work in the name of another node
    ProxyOp op = ProxyOp::begin;
    std::uint16_t result = 0; // fixed: see verbs.tsv
    std::string_view node{};
};
[[nodiscard]] bool smSendProxyResp(SmSession& sess, const ProxyAnswer& answer, const NodeOpen* node = nullptr);

enum class AuthVerdict : std::uint8_t { accepted = 1, refused = 2, expired = 3 }; // fixed: sent
[[nodiscard]] bool smSendAuthResult(SmSession& sess, AuthVerdict verdict, Date lastAccess = noDate);

struct SignOnOutcome {
    int node = 0, user = 0; // AuthRc, or the SignOnCode of a later refusal
    Date nodeDate, userDate;
};
[[nodiscard]] bool smSendSignOnAuthResult(SmSession& sess, const SignOnOutcome& outcome);
