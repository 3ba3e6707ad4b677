// Events of this server for another one, its event server: the receiver EVENTSERVER.
#pragma once

// Start step, when other servers can be reached. What was told since the beginning of the start goes out now, or
// nobody is defined who would get it.
void smStartEventReceiver();
void smHaltEventReceiver(); // sends what is left, as long as sessions still work
