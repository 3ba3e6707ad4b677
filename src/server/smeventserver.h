// The event receiver EVENTSERVER: sends this server's events to another server, its event server.
#pragma once

// Start step, when other servers can be reached: lets the receiver send events. Those since the beginning of the start
// are sent now, or dropped if no event server is defined.
void smStartEventReceiver();
void smHaltEventReceiver(); // sends the remaining events; sessions still work
