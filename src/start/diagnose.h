// The start mode that shows what the volumes of a server hold.
#pragma once

struct StartRequest;

int runDiagnose(StartRequest& request);
