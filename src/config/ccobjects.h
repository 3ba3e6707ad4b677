// The kinds of objects that profiles can hold: a row for each tells how they are sent to a managed server, and how that
// one takes them over. There the new object takes the place of the one with its name.
#pragma once

#include <functional>
#include <set>
#include <vector>

#include "config/cctables.h"
#include "session/signon/outbound.h"

struct CcReceived { // an object that is being taken over, piece by piece
    tmTxnDesc* txn = nullptr;
    const SmServSess& from;
    std::string name{};
    bool isManaged = false;                    // the one that is here came with a profile, too
    bool isFirst = true;                       // piece
    std::set<std::string> received{};          // schedules of a domain
    bool isKept = false;                       // the one that is here cannot go; what still comes is passed over
    std::vector<std::function<void()>> news{}; // to be told when it lasts
};

struct CcObjectKind {
    CcType type;
    int (*list)(tmTxnDesc* txn, std::vector<std::string>& names); // that exist here; TbRc
    // Its definition; 0, or -1: it cannot be read, or the session is lost.
    int (*send)(tmTxnDesc* txn, SESSDESC& sess, const std::string& name);
    AdmAnswer (*take)(CcReceived& object, const Verb& verb); // one piece; admNoRow: it makes no sense here
    // One that came with a profile, which has it no longer. isKept: it is still needed.
    AdmAnswer (*remove)(tmTxnDesc* txn, const std::string& name, bool& isKept);
    AdmAnswer (*end)(CcReceived& object) = nullptr; // behind its last piece
};
const CcObjectKind& ccObjectKind(CcType type);
