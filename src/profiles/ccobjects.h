// The kinds of objects that profiles can hold.
#pragma once

#include <set>
#include <span>
#include <vector>

#include "accounts/managed.h"
#include "profiles/cctables.h"
#include "session/signon/outbound.h"

struct CcReceived { // an object that arrives from the configuration manager in several pieces
    TmTxnDesc* txn = nullptr;
    const SmServSess& from;
    std::string name{};
    bool isFirst = true;              // the next piece is the object's first one
    std::set<std::string> received{}; // of a domain: the schedules received so far
    CcFate fate = ccAbsent;           // what has become of this server's object with the same name
};

struct CcObjectKind {
    CcType type;
    TbRc (*list)(TmTxnDesc* txn, std::vector<std::string>& names);
    TbRc (*findChanger)(TmTxnDesc* txn, const std::string& name,
                        std::string& changer); // who has changed the object last
    bool (*send)(TmTxnDesc* txn, SmSession& sess, const std::string& name);
    // Deletes this server's object with that name, or prepares it to be replaced.
    AdmAnswer (*remove)(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate);
    AdmAnswer (*take)(CcReceived& object, const Verb& verb); // takes a piece; admNoRow: the object cannot have it
    AdmAnswer (*end)(CcReceived& object) = nullptr;
};
extern const std::span<const CcObjectKind> ccObjectKinds; // in the order of CcType
const CcObjectKind& ccObjectKind(CcType type);

// Whether the object has come from a configuration manager and was not changed here since.
[[nodiscard]] TbRc ccIsFromManager(TmTxnDesc* txn, CcType type, const std::string& name, bool& isFrom);

// These report what has become of an object, or why it could not be changed. If `out` is null, they write to the log.
void ccTellFate(OutStreamDesc* out, CcType type, CcDeletion reason, CcFate fate, const std::string& name);
void ccTellFailure(OutStreamDesc* out, AdmAnswer answer, const std::string& name);

// Deletes an object that was removed from its profile, unless another profile contains it or it belongs to this server.
// False: the object could not be deleted, which has been reported.
[[nodiscard]] bool ccDropObject(OutStreamDesc* out, const ProfileObject& object, CcDeletion reason);
