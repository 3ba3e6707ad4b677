// What stands for the server's transactions and tables on a storage agent, under the interfaces that everybody uses.
// Changes are queued and travel together: with the next row that the transaction reads, or with its end. A change that
// the server refuses is thus known later, and then the transaction can only be undone.
#pragma once

int smStartRemoteTables(); // start step, in the place of an engine; needs the session manager only when it is used
void smEndRemoteTables();
