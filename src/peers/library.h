// Sessions for library sharing. Each source file registers the requests that it serves:
//
//     static bool doConfirmMP(LibrarySession& session, const Verb& verb) { ... return session.end(libraryOk); }
//     static const LibraryVerbs verbs{{VB_ConfirmMountPointVerb, doConfirmMP}};
#pragma once

#include <initializer_list>
#include <string>

#include "session/session.h"
#include "session/verbs/verbs.h"

enum LibraryReason : std::uint8_t { // fixed: sent; why a request is refused
    libraryOk = 0,
    libraryFailed = 1,
    libraryOther = 2,
    libraryBadVersion = 5,
    libraryNotFound = 8, // also: the object belongs to another peer
    libraryNoLibrary = 9,
    libraryLabelUnread = 10,
};

struct LibrarySession {
    SmSession& sess;
    std::uint64_t confirmsSinceNs = 0; // time of the first of several confirmations in a row; 0: none

    const std::string& peer() const { return sess.id; }
    bool isOver() const { return smHasEnded(sess) || sess.connection->isClosed(); }
    // Send a part of the answer, or its end with the result. False: the session is over.
    [[nodiscard]] bool send(VerbBuilder& verb) const;
    [[nodiscard]] bool end(LibraryReason reason) const;
};

// The owner of the volumes that the peer may use: the peer itself, or the `named` server if the peer is that server's
// storage agent. Empty: the peer is not its storage agent, and may not use them.
std::string libraryOwnerOf(const LibrarySession& session, const std::string& library, std::string_view named);

// Lists libraries of this server with the servers that can have volumes there that look free here: since its start they
// have not audited the library, or have claimed volumes in the last audit. Empty: there are none.
std::string libraryAwaitsAudits();

bool libraryIsManager(std::string_view server); // whether it manages a library that it shares with this server

using LibraryHandler = bool (*)(LibrarySession& session, const Verb& verb); // false: the session is over
struct LibraryVerb {
    VerbCode code;
    LibraryHandler handler;
};
struct LibraryVerbs {
    LibraryVerbs(std::initializer_list<LibraryVerb> verbs);
};
