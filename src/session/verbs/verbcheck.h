// Checks received verbs, and shows all sent and received verbs in the trace.
#pragma once

#include "output/trace.h"
#include "session/verbs/verb.h"

struct SmSession;

// Checks that the verb has a known kind and an allowed length, and that its texts and blocks lie within it and are not
// too long. Each bad field is reported. Called by the session's thread, without the session's mutex.
[[nodiscard]] bool smIsValidVerbEx(SmSession& sess, const Verb& verb, bool terminateOnError);

// ---- The trace -----------------------------------------------------------------------------------------------------

enum class VerbWay : std::uint8_t { sent, received, handedOutAgain };

// Writes a verb to the trace, once for each enabled trace class that shows verbs. Secrets are shown only by their
// length, and clients' data not at all.
void smShowVerb(const SmSession& sess, const Verb& verb, VerbWay way);

void smDumpVerb(const Verb& verb); // even if no trace class is enabled

inline void smTraceVerb(const SmSession& sess, const Verb& verb, VerbWay way)
{
    if (isTraced(TraceClass::SESSION) || isTraced(TraceClass::INTERACTION) || isTraced(TraceClass::VERBDUMP))
        [[unlikely]]
        smShowVerb(sess, verb, way);
}
