// Events of this server for another one, its event server: the receiver EVENTSERVER.
#pragma once

// Start step, when other servers can be reached. Events since the beginning of the start are sent now, or dropped if no
// event server is defined.
void smStartEventReceiver();
void smHaltEventReceiver(); // sends what is left, as long as sessions still work
