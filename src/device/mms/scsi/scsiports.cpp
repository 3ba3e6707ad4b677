// Asks people to put cartridges into SCSI libraries.
#include "device/mms/mmsrequest.h"
#include "device/mms/scsi/scsilibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"

// Gets people to put cartridges into a library, and reports those out of the robot's reach. For
// one volume, scsiRequestUserAction scans with the ports closed, then takes turns between waiting
// and scanning until a cartridge turns up or the wait fails. scsiRequestPorts just waits for the
// reply and leaves the scan to its caller. Both wait through await, which opens the ports for
// people and closes them after a reply.
MmsRc scsiListHomes(const std::string& library, std::set<std::uint16_t>& homes)
{
    std::vector<LibVolume> volumes;
    if (const MmsRc rc = mmsListLibVolumes(library, volumes)) return rc;
    for (const LibVolume& volume : volumes) homes.insert(scsiPlaceOf(volume).home);
    return mmsOk;
}

int scsiTellInaccessible(const std::string& library, const std::vector<Element>& elements,
                         const std::set<std::uint16_t>& homes)
{
    int count = 0;
    for (const Element& one : elements) {
        // With homes of 5 alone, full elements 5 and 12 out of reach give a count of 1; slot 12
        // without a barcode is reported as "in element 12".
        if (!one.isFull || one.isAccessible || homes.contains(one.address)) continue;
        const std::string name = one.barcode.empty() ? "in element " + std::to_string(one.address) : one.barcode;
        if (one.kind == ElementKind::port)
            outMountMsgf(MMS_WARN_SLOT_INACCESSIBLE, int{one.address}, library);
        else
            outMountMsgf(MMS_VOLUME_INACCESSIBLE, name, library);
        count++;
    }
    return count;
}

// ---- One volume ----------------------------------------------------------------------------------------------------

// Whether the volume that is to leave is still in the port. Without barcodes, only the operator's reply tells.
static bool isStillThere(const Element& leaving, const Element& port, bool hasReplied)
{
    // If port 20 held A1 and still shows A1, the volume is still there, reply or not. If both
    // barcodes are empty, the port counts as unchanged until the operator replies, and then as
    // holding the new cartridge.
    return port.address == leaving.address && port.barcode == leaving.barcode && (!hasReplied || !port.barcode.empty());
}

// Finds the cartridge that people have put in: the one whose barcode is the volume's name, or else the first one.
static bool findPutIn(const MmsNewVolumes& request, const ScsiPorts& door, std::uint16_t slot,
                      const std::optional<Element>& leaving, bool hasReplied, Element& found)
{
    ScsiElements elements;
    // Scans the ports anew, since people change what is in them. A failed read counts as nothing
    // found, so the caller's loop goes on asking.
    if (elements.read(request.library, ScsiElements::Anew::ports) != mmsOk) return false;
    const std::vector<Element> ports = elements.of(ElementKind::port);
    bool isFound = false;
    for (const Element& port : ports) {
        // While the door is open, a port out of reach is normal and not worth a message.
        if (!port.isAccessible && !door.isOpen())
            outMountMsgf(MMS_WARN_SLOT_INACCESSIBLE, int{port.address}, request.library);
        if (!port.isAccessible || !port.isFull || (leaving && isStillThere(*leaving, port, hasReplied))) continue;
        // The first cartridge is kept until a matching barcode replaces it: for V1, ports with X,
        // V1 and Y give V1.
        if (!isFound || port.barcode == request.volume) found = port;
        isFound = true;
    }
    if (isFound) return true;
    // The slot counts only in a library without ports.
    const Element* const at = ports.empty() ? elements.at(slot) : nullptr;
    if (!at || !at->isFull) return false;
    found = *at;
    return true;
}

bool scsiHasPorts(const std::string& library)
{
    ScsiElements elements;
    // A failed read gives the same answer as a library without ports.
    return elements.read(library) == mmsOk && !elements.of(ElementKind::port).empty();
}

std::string scsiMediaType(const std::string& library)
{
    const PvrTypeRow* const type =
        pvrTypeOf({.type = static_cast<DeviceType>(mmsDeviceTypeOf(library).value_or(mmsUnknownDevice))});
    return type ? type->name : "ANY";
}

static MmsRc await(OpRequest& request, ScsiPorts& ports)
{
    ports.open();
    const MmsRc rc = request.await();
    // Without a reply the ports stay open, as people may still be using them.
    if (request.reply()) ports.close();
    return rc == mmsTold ? mmsVolumeIsNotThere : rc; // no volume was put in
}

MmsRc scsiRequestUserAction(const MmsNewVolumes& request, ScsiPorts& ports, std::uint16_t slot, Element& found,
                            const std::optional<Element>& leaving)
{
    ports.close();
    // The cartridge may already be there. Nobody has been asked yet, hence false for the reply.
    if (findPutIn(request, ports, slot, leaving, false, found)) return mmsOk;
    const bool intoPort = scsiHasPorts(request.library);
    if (!request.waitMinutes) {
        outMountMsgf(MMS_EE_PORT_EMPTY, request.library);
        return mmsVolumeIsNotThere;
    }
    OpRequest asked({.what = !intoPort ? OpAsk::insertIntoSlot
                             : leaving ? OpAsk::exchangeInPort
                                       : OpAsk::insertIntoPort,
                     .deviceType = scsiMediaType(request.library),
                     .volume = request.volume,
                     .writes = true,
                     .library = request.library,
                     .slot = slot,
                     .minutes = request.waitMinutes});
    do {
        if (const MmsRc rc = await(asked, ports)) return rc;
    } while (!findPutIn(request, ports, slot, leaving, asked.reply(), found));
    // Needed where the cartridge was found without a reply, since await then left the ports open.
    ports.close();
    return mmsOk;
}

// ---- All ports -----------------------------------------------------------------------------------------------------

MmsRc scsiRequestPorts(const MmsNewVolumes& request, ScsiPorts& ports)
{
    if (!scsiHasPorts(request.library)) {
        outMountMsgf(MMS_AUTO_CHECKIN_NOEE, request.library);
        return mmsFailed;
    }
    ports.close();
    // The ports are closed by now, so the caller can go on with what is already in them.
    if (!request.waitMinutes) return mmsOk;
    OpRequest asked({.what = OpAsk::fillPorts,
                     .deviceType = scsiMediaType(request.library),
                     .library = request.library,
                     .minutes = request.waitMinutes});
    // Success leaves the ports closed, because await closes them on the reply that ends this loop.
    while (!asked.reply())
        if (const MmsRc rc = await(asked, ports)) return rc;
    return mmsOk;
}
