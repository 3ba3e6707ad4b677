// Proving who one is: each side shows that it knows a password, which itself never travels. The peer chooses the
// session's key on the way.
#pragma once

#include <string_view>

#include "session/session.h"

enum AuthRc : int {
    authOk = 0,
    authWrong = 1,  // whoever it is, he does not know the password
    authFailed = 2, // the exchange broke off
    authExpired = 5,
    authLocked = 11,
};

enum class AuthText : std::uint8_t { ascii, ebcdic }; // how the peer writes its password when it makes a key of it

// The peer proves to be `name`, by signing on as this type. Nobody proves to be somebody without a password.
[[nodiscard]] int SmAuthenticate(SESSDESC& sess, std::string_view name, ClientType type, std::string_view password,
                                 AuthText text = AuthText::ascii);

struct Claim { // who a peer says it is, and the password that it should know
    std::string_view name, password;
};
struct SignOnResults { // AuthRc of the node, and of the administrator who signs on as it
    int node = authOk, user = authOk;
};
// Node and administrator in one exchange; without a name there is no administrator, and one of another name than the
// node's signs on in its place. Within a running session the key that is agreed becomes its secondary one.
[[nodiscard]] int SmDualAuthenticate(SESSDESC& sess, const Claim& node, const Claim& user, SignOnResults& results,
                                     bool isSecondary = false);

// Whichever of these exchanges the client knows. The results hold on entry what the look-up found, expired or locked.
[[nodiscard]] int SmAuthenticateSignOn(SESSDESC& sess, std::string_view nodePassword, std::string_view userPassword,
                                       SignOnResults& results, bool isSecondary = false);

// Opens an administrator who has proved this password, and notes his sign-on; the caller closes him. False: meanwhile
// he has got another one, or is locked or gone, or it cannot be noted. That has been told.
[[nodiscard]] bool smOpenProven(const SESSDESC& sess, const std::string& name, std::string_view password);

// Whether administrators may sign on now. One with system authority always may: he can allow it to the others.
bool smIsAdminEnabled(std::string_view name);

// This side proves to the other one that it knows a password, and that one shows first that it does, too. Its verdict
// comes next.
[[nodiscard]] int smProveTo(SESSDESC& sess, std::string_view password, SecretKey& key);

// This server proves to another one that it knows its own password.
[[nodiscard]] int DualAuthServer(SESSDESC& sess);
