#pragma once

struct StartRequest;

int runSetStorageServer(StartRequest& request); // the start mode SETSTORAGESERVER
