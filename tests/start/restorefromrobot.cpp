// A lost database comes back from a tape in a library of which only the device configuration file tells.
#include "kernel/process.h"
#include "messages/device.h"
#include "messages/log.h"
#include "start/restoredb.h"
#include "support/startmodes.h"
#include "support/virtuallibrary.h"

namespace
{
class RestoreFromRobot : public StartModes
{
};
} // namespace

TEST_F(RestoreFromRobot, FindsItsTapeAndPutsItBack)
{
    const TestLibrary library{{.slots = 2, .ports = 0}};
    library.add("slot1", "VOL001L5");
    run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
    run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
    run("DEFINE DRIVE ROBOT D1");
    run("DEFINE PATH SERVER1 D1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=" + library.drive(0));
    run("DEFINE DEVCLASS TAPES DEVTYPE=LTO LIBRARY=ROBOT");
    run("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH");
    EXPECT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
    addNode("ANN");
    run("BACKUP DB DEVCLASS=TAPES TYPE=FULL");
    EXPECT_TRUE(server.says(IC_FULL_BACKUP_COMPLETE));
    EXPECT_TRUE(untilTrue([] {
        procInfo process;
        return !procNextInfo(1, process);
    }));
    server.halt();
    library.carry("VOL001L5", "slot1", "drive0"); // as a crash leaves it
    formatAnew();
    EXPECT_EQ(start(runRestoreDb, {"RESTORE", "DB", "TODATE=TODAY"}), 0) << told;
    EXPECT_EQ(library.barcodeIn("slot1"), "VOL001L5");
    server.start();
    EXPECT_TRUE(has("ANN"));
}
