// Making a recovery plan.
#pragma once

class DrmPrParms;

bool drmPrCreatePlanFile(DrmPrParms& parms); // the work of its process; tells how it ends
