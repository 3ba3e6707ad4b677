// Streams of bytes that servers send each other outside of verbs.
#pragma once

#include <cstddef>
#include <span>

struct SmSession;

// Sends the bytes as they are: callers must encipher secrets. False: the session has ended. The bytes may wait in a
// buffer until the next smFlushVerb or receive.
[[nodiscard]] bool smSendBytes(SmSession& sess, std::span<const std::byte> bytes);
[[nodiscard]] bool smReceiveBytes(SmSession& sess, std::span<std::byte> bytes); // fills all of `bytes`
