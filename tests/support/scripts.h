// Scripts with commands and their expected answers. Each runs with its own server.
//
//     # A line of comment.
//     register node ann secret
//         ADM_NODE_REGISTERED ANN STANDARD       the message, and words in it
//     register node ann secret
//         = RC_EXISTS                            the return code; without this line RC_OK
//         ADM_NODE_NAME_TAKEN ANN
//     query node *
//         | ANN | * | STANDARD | ...             a row; "*" is any value, "..." any other values
//     query node ann f=d
//         [Contact] the boss                     the value below a heading, in the first row
//     show names ann 1
//         "hl: /dir"                             a message or lines with this text; ": hl /dir": lines with these words
//     ?remove node ann                           "?": it must ask for a confirmation (RC_CONFIRM), and gets none
//         ADM_NODE_REMOVE_CONF ANN
//     +lock node ann                             "+": its transaction stays open for the session's next command
//         ADM_NODE_NOW_LOCKED ANN
//
// All messages must be listed, in their order. All rows must be listed, too, unless the last line about rows has a
// heading or is "| ...". The commands come from the administrator ADMIN, who has system authority. Directives:
//
//     @as JOE secret          from now on another administrator gives the commands
//     @client ANN secret      a client signs on and stays until "@leave ANN"
//     @refused ANN secret     a client, or with "@refused-admin" an administrator, must not get in
//     @days 40                40 days pass; a minus sign takes them back
//     @clock 40               the clock is set 40 days ahead
//     @filespace ANN /home    gives the node a filespace; also "@unicode-filespace"
//     @backup ANN /home /dir /file   stores an object without data; also "@archive". "x*2000" is a long name
//     @backup ANN /home /dir /a,/b 100   stores these together, with 100 KB of data each
//     @backup ANN /home /dir /a,-/b 100  the same, but /b is an inactive version
//     @expired ANN /home /dir /a,/b 100      the same with versions that policy no longer keeps
//     @retained ANN /home /dir /a,/b 100     the same with archives whose retention has begun
//     @migrate ANN /home 0AF3... /file 100   the same for a file that has migrated, with its external id
//     @until query process    gives the command again and again until it answers as expected
//     @restart                halts the server and starts it again
//     @kill                   starts it again as after a kill
#pragma once

#include <string>
#include <vector>

std::vector<std::string> listScripts(const std::string& folder); // without folder and ending
void runScript(const std::string& file);
