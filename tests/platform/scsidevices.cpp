// Finding SCSI devices.
#include "platform/scsidevices.h"

#include <gtest/gtest.h>

#include "platform/file.h"
#include "support/testfolder.h"

// Makes the folders above the path first, since the tree imitating the system's starts out empty.
static void put(const std::string& path, std::string_view content)
{
    ASSERT_EQ(folderMake(folderOf(path)), 0);
    ASSERT_EQ(fileReplace(path, content), 0);
}

TEST(ScsiDevices, AreReadFromTheSystem)
{
    const TestFolder folder;
    EXPECT_TRUE(scsiListDevices(folder / "none").empty());
    const std::string drive = folder / "scsi_device/2:0:1:0/device/", changer = folder / "scsi_device/2:0:1:1/device/";
    put(drive + "type", "1\n");
    put(drive + "vendor", "MAKER   \n");
    put(drive + "model", "Drive 5         \n");
    // The length is given because the third byte is null and would end a plain literal. Four
    // header bytes, the last of them saying 6, precede the six characters "  A 17", which are read
    // as "A 17".
    put(drive + "vpd_pg80", std::string("\x01\x80\x00\x06  A 17", 10));
    // Both nodes exist for one drive; the expected name is nst0, the one that does not rewind on
    // closing.
    put(drive + "scsi_tape/nst0/dev", "9:128\n");
    put(drive + "scsi_tape/st0/dev", "9:0\n");
    put(changer + "type", "8\n");
    put(changer + "scsi_generic/sg3/dev", "21:3\n");
    put(folder / "fc_transport/target2:0:1/node_name", "0x500a0b1c2d3e4f50\n");
    put(folder / "fc_transport/target2:0:1/port_name", "0x500a0b1c2d3e4f51\n");
    put(folder / "fc_transport/target2:0:1/port_id", "0x010200\n");

    const std::vector<ScsiDevice> devices = scsiListDevices(folder.path());
    ASSERT_EQ(devices.size(), 2u);
    const ScsiDevice& tape = devices[0];
    EXPECT_EQ(tape.type, scsiTape);
    EXPECT_EQ(tape.vendor + "/" + tape.product + "/" + tape.serial, "MAKER/Drive 5/A 17");
    EXPECT_EQ(tape.name, "/dev/nst0");
    EXPECT_EQ(tape.portWwn, "500A0B1C2D3E4F51");
    EXPECT_EQ(tape.portId, 0x010200u);
    EXPECT_EQ(devices[1].type, scsiChanger);
    EXPECT_EQ(devices[1].name, "/dev/sg3");
    // The last number of 2:0:1:1.
    EXPECT_EQ(devices[1].lun, 1u);
}
