// What the transport does with every verb that passes: it checks the ones that arrive, and shows all of them in the
// trace.
#pragma once

#include "output/trace.h"
#include "session/verbs/verb.h"

struct SESSDESC;

// Whether the verb is of a known kind, no longer than its form allows, and has all of its texts and blocks within
// itself and within their greatest lengths. People are told of every bad field. With terminateOnError the session has
// then broken the protocol, which becomes its termReason. The session's thread calls it, without the session's mutex.
[[nodiscard]] bool SmIsValidVerbEx(SESSDESC& sess, const Verb& verb, bool terminateOnError);

// ---- The trace -----------------------------------------------------------------------------------------------------

enum class VerbWay : std::uint8_t { sent, received, pushedBack, handedOutAgain };

// Shows a verb, in clear text, to whichever of the classes SESSION, INTERACTION and VERBDUMP is on. Of secrets only
// their lengths are shown. Of a long verb whose data comes later the first bytes do, as many as there are.
void smShowVerb(const SESSDESC& sess, const Verb& verb, VerbWay way);

void smDumpVerb(const Verb& verb); // into the trace, whatever is on

inline void smTraceVerb(const SESSDESC& sess, const Verb& verb, VerbWay way)
{
    if (isTraced(TraceClass::SESSION) || isTraced(TraceClass::INTERACTION) || isTraced(TraceClass::VERBDUMP))
        [[unlikely]]
        smShowVerb(sess, verb, way);
}
