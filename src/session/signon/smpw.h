// Peers that change their password, and nodes that register themselves.
#pragma once

#include <cstdint>
#include <string_view>

#include "session/session.h"

class tmTxnDesc;

// A whole session that changes the password of whoever has signed on; `current` is the one until now. In the middle of
// another session the peer does not sign off afterwards. RequestRc.
[[nodiscard]] int SmPwUpdateSession(SESSDESC& sess, std::string_view current, bool isMidSession);
// The same from a VerUpd within the transaction of a running node session: 0, or the reason for its abort.
[[nodiscard]] std::uint8_t SmPwUpdateMidSession(SESSDESC& sess, tmTxnDesc* txn, const Verb& verb);

// The same for clients of the former level.
[[nodiscard]] int TolvPasswordExchange(SESSDESC& sess, std::string_view current);

void SmOpenRegSession(SESSDESC& sess); // registers the session's node
