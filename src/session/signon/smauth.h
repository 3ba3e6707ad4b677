// The exchanges by which peers prove who they are: each side shows that it knows a password, which is never sent.
#pragma once

#include <string_view>

#include "session/session.h"

enum AuthRc : int {
    authOk = 0,
    authWrong = 1,  // one side does not know the password
    authFailed = 2, // the exchange broke off
    authExpired = 5,
    authLocked = 11,
};

enum class AuthText : std::uint8_t { ascii, ebcdic }; // how the peer writes its password when it makes a key of it

// Has the peer prove that it is `name`, if the session demands a proof. With an empty password the proof always fails.
[[nodiscard]] int smAuthenticate(SmSession& sess, std::string_view name, ClientType type, std::string_view password,
                                 AuthText text = AuthText::ascii);

struct Claim { // who a peer says it is, and the password that it should know
    std::string_view name, password;
};
struct SignOnResults { // AuthRc of the node, and of the administrator who signs on as the node
    int node = authOk, user = authOk;
};
// Has the peer prove the node's password, the administrator's, or both in one exchange; `results` tells which were
// right. Without a user name only the node's password counts; with a user name that differs from the node's name, only
// the administrator's. With isSecondary, the agreed key becomes the session's secondary key.
[[nodiscard]] int smDualAuthenticate(SmSession& sess, const Claim& node, const Claim& user, SignOnResults& results,
                                     bool isSecondary = false);

// Has a client that signs on prove who it is. On entry `results` holds the SignOnCodes of node and administrator.
[[nodiscard]] int smAuthenticateSignOn(SmSession& sess, std::string_view nodePassword, std::string_view userPassword,
                                       SignOnResults& results);

// Called when an administrator has proved this password. Marks the administrator as in use until admCloseAdmin, and
// notes the sign-on. False, after a message: the administrator may no longer sign on.
[[nodiscard]] bool smOpenProven(const SmSession& sess, const std::string& name, std::string_view password);

bool smIsAdminEnabled(std::string_view name);

// Both sides prove to each other that they know a password. The caller must then receive the other side's verdict.
[[nodiscard]] int smProveTo(SmSession& sess, std::string_view password, SecretKey& key);

// This server proves its own password to another one.
[[nodiscard]] int dualAuthServer(SmSession& sess);
