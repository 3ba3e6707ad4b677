// Named points in the code at which a test can hold a thread, let a call fail or end the process. They are compiled
// only into builds with KORB_POINTS.
//
//     if (int rc = POINT("log.force.beforeSync")) return rc;
#pragma once

#ifdef KORB_POINTS
int pointReached(const char* name); // the error that a test has set for this pass, else 0
#define POINT(name) pointReached(name)
#else
#define POINT(name) 0
#endif
