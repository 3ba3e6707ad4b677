// Sends clients the contents of object sets, such as backup sets. A set is a stream of complete verbs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>

#include "session/verbs/verb.h"

struct SmSession;

enum class ObjectSetMode : std::uint8_t { restore = 0, readOnly = 1, filespaceQuery = 2 };

struct ObjectSetSend { // one restore or query; the caller fills all but the progress
    ObjectSetMode mode = ObjectSetMode::restore;
    std::string setNode, setName;
    std::string filespacePattern; // for a query: an encoded pattern
    // The filespaces' present names at the client, by their names in the set.
    std::map<std::string, std::string> filespaceNames{};
    std::optional<std::uint64_t> onlyObject;
    std::uint32_t groupObjects = 0; // end a transaction with the client after so many objects
    std::uint64_t groupBytes = 0;   // or more bytes than this; 0: no limit

    // Whether the client asked for the object. `hlFilter` gets the matching high-level pattern.
    std::function<bool(const Verb& object, std::string& hlFilter)> isWanted;
    std::function<int()> beginTxn;                  // begins the transaction on this server; 0: begun
    std::function<int(std::uint8_t status)> endTxn; // ends the transaction here and at the client; 0: committed

    // The progress. The caller ends the last transaction.
    bool isInTxn = false;
    std::uint32_t txnObjects = 0;
    std::uint64_t txnBytes = 0;
    std::uint32_t sentObjects = 0, restoredObjects = 0;
    std::uint64_t restoredBytes = 0;
    std::uint8_t status = 0; // what went wrong: 1 a failure, 2 and 14 another object than the one wanted, 5 no data
    std::uint8_t objType = 7;
    std::uint64_t objectBytes = 0;
};

enum ObjectSetRc { objectSetFailed = -1, objectSetOk = 0, objectSetEnd = 91 };

// Sends the set's next stored verb, unless the client does not want its object. objectSetEnd: no more verbs are needed.
[[nodiscard]] int smSendObject(SmSession& sess, ObjectSetSend& set, std::span<const std::byte> stored);
