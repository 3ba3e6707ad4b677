// Making a recovery plan.
#pragma once

class DrmPrParms;

bool drmPrCreatePlanFile(DrmPrParms& parms); // the work of the process; a message tells how it ends
