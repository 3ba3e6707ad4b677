// The event receiver EVENTSERVER: sends this server's events to another server, its event server.
#pragma once

// Start step, when other servers can be reached: lets the receiver send events.
void peerStartEventReceiver();
void peerHaltEventReceiver(); // ends the receiver when the server halts
