/*
 * Runs a second server that manages a virtual tape library, and sets it up by typing commands at
 * its console. When the constructor returns, the cartridges are labelled and the paths to both
 * drives are defined for the manager and the other servers. Later commands go through an
 * administrator's session, which opens at the first one and lasts until stop().
 */
#include "support/librarymanager.h"

#include <gtest/gtest.h>

#include "messages/device.h"

TestLibraryManager::TestLibraryManager(int port, const std::vector<std::string>& others, int volumes)
    : program("korbserver", port + 2)
{
    // With three volumes, slot0 to slot2 get the barcodes VOL000 to VOL002.
    for (int i = 0; i < volumes; i++)
        library.add("slot" + std::to_string(i), "VOL00" + std::to_string(i), "megabytes 10");
    // Formatting is a run of its own that must end before the server starts.
    program.prepare("FORMAT 1 log=33 1 db=33");
    program.start();
    for (const char* const command :
         {"register admin joe joes", "grant authority joe classes=system", "set servername manager",
          "set serverpassword manager", "define library robot libtype=scsi shared=yes",
          "define devclass tapes devtype=lto library=robot mountwait=1"})
        program.type(command);
    program.type("define path manager robot srctype=server desttype=library device=" + library.changer());
    program.type("define drive robot d0");
    program.type("define drive robot d1");
    std::vector<std::string> servers = others;
    // All these names lead to the one port of the test's server.
    for (const std::string& one : others)
        program.type("define server " + one + " serverpassword=" + one +
                     " hladdress=127.0.0.1 lladdress=" + std::to_string(port));
    // The manager needs paths to the drives too, but no definition of itself as a server, so it
    // joins the list only here.
    servers.insert(servers.begin(), "MANAGER");
    for (const std::string& server : servers)
        for (const int drive : {0, 1})
            program.type("define path " + server + " d" + std::to_string(drive) +
                         " srctype=server desttype=drive library=robot device=" + library.drive(drive));
    program.type("label libvolume robot search=yes labelsource=barcode checkin=scratch");
    // Waits for the labelling, so that a test finds its scratch volumes at once.
    EXPECT_TRUE(program.says(MMS_AUTO_LABEL_COMPLETED));
}

// The session is kept for later calls. It signs on with the name and password that the constructor
// registered.
AdminReply TestLibraryManager::run(const std::string& command)
{
    if (!joe) joe = std::make_unique<AdminClient>(program.connect(), asAdmin("JOE"), "joes");
    return joe->run(command);
}

std::string TestLibraryManager::owners()
{
    std::string all;
    for (const auto& row : run("select volume_name, owner from libvolumes where status='Private'").rows)
        all += row.at(0) + "=" + row.at(1) + " ";
    return all;
}

std::string TestLibraryManager::driveOf(const std::string& volume) const
{
    for (const char* const drive : {"drive0", "drive1"})
        if (library.barcodeIn(drive) == volume) return drive;
    return {};
}

void TestLibraryManager::stop()
{
    // The session ends with the server. Without the reset, a run() after a new start() would use
    // the old connection.
    joe.reset();
    program.stop();
}
