// Converts a TbRc to a component's own result code. All failures but a lack of memory are reported here.
#pragma once

#include "db/tb.h"
#include "messages/output.h"
#include "output/outmsg.h"

template <typename Rc> struct TbAnswers {
    Rc noMemory, noDbSpace, noLogSpace, internal;
};
template <typename Rc> Rc tbAnswer(const TbAnswers<Rc>& answers, SourceLine place, TbRc rc)
{
    switch (rc) {
    case tbOk:
        return Rc{};
    case tbNoMemory:
        return answers.noMemory;
    case tbNoDbSpace:
        outMsgf(DIAG_NO_DB_SPACE, place);
        return answers.noDbSpace;
    case tbNoLogSpace:
        outMsgf(DIAG_NO_LOG_SPACE, place);
        return answers.noLogSpace;
    default:
        tbTell(place, rc);
        return answers.internal;
    }
}
