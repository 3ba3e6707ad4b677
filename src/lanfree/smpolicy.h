#pragma once

void smUseServersPolicy(bool isUsed); // who opens a node's domain gets what is in force on the server at that moment
