// The start mode that tells a storage agent its own name and its server.
#pragma once

struct StartRequest;

int runSetStorageServer(StartRequest& request);
