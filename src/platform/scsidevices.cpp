// Finds the devices in the system's folders.
#include "platform/scsidevices.h"

#include <algorithm>
#include <cstdio>

#include "platform/file.h"

// Cuts the field at its first zero byte, then strips spaces and line ends on both sides. If only
// blanks are left, both searches find nothing and the result is empty.
std::string scsiText(std::string_view field)
{
    static constexpr std::string_view blanks = " \n";
    field = field.substr(0, field.find('\0'));
    field.remove_prefix(std::min(field.find_first_not_of(blanks), field.size()));
    return std::string(field.substr(0, field.find_last_not_of(blanks) + 1));
}

static std::string property(const std::string& file) // empty: no such property
{
    std::string text;
    return fileReadAll(file, text) ? "" : scsiText(text);
}

// Reads the serial number. Its page has a head of four bytes; the last two are the length.
static std::string serialOf(const std::string& folder)
{
    std::string page;
    if (fileReadAll(folder + "vpd_pg80", page) || page.size() < 4) return {};
    const auto byte = [&page](std::size_t at) { return static_cast<unsigned char>(page[at]); };
    // The bytes are taken as unsigned, or values above 127 would spoil the sum. Bytes 0x01 and
    // 0x04 give 260. A page shorter than its stated length yields what is there.
    return scsiText(std::string_view(page).substr(4, static_cast<std::size_t>(byte(2)) << 8 | byte(3)));
}

// Takes the first entry that starts with the prefix. A folder that cannot be listed gives an empty
// name, as for a device without this driver.
static std::string nameOf(const std::string& folder, const std::string& prefix)
{
    std::vector<std::string> names;
    if (folderList(folder, names)) return {};
    const auto found = std::find_if(names.begin(), names.end(),
                                    [&prefix](const std::string& name) { return name.starts_with(prefix); });
    return found == names.end() ? "" : "/dev/" + *found;
}

// "0x500a" becomes "500A"; a missing file gives an empty text.
static std::string wwnOf(const std::string& file)
{
    std::string digits = property(file);
    if (digits.starts_with("0x")) digits.erase(0, 2);
    std::transform(digits.begin(), digits.end(), digits.begin(),
                   [](unsigned char one) { return static_cast<char>(std::toupper(one)); });
    return digits;
}

// `systemFolder` is one level higher here than in `scsiListDevices`: it must contain "dev/char",
// not "scsi_device".
std::string scsiGenericName(unsigned major, unsigned minor, const std::string& systemFolder)
{
    const std::string number = std::to_string(major) + ":" + std::to_string(minor);
    return nameOf(systemFolder + "/dev/char/" + number + "/device/scsi_generic", "sg");
}

std::vector<ScsiDevice> scsiListDevices(const std::string& systemFolder)
{
    std::vector<std::string> addresses;
    std::vector<ScsiDevice> devices;
    // A system without this folder has an empty list of devices, which is no error.
    if (folderList(systemFolder + "/scsi_device", addresses)) return devices;
    for (const std::string& address : addresses) {
        ScsiDevice one;
        // The address "2:0:1:3" means port 2, bus 0, target 1 and lun 3. Entries of another form
        // are skipped.
        if (std::sscanf(address.c_str(), "%u:%u:%u:%u", &one.port, &one.bus, &one.target, &one.lun) != 4) continue;
        const std::string folder = systemFolder + "/scsi_device/" + address + "/device/";
        // The network names belong to the target, so the lun is cut off: "2:0:1:3" leads to
        // "target2:0:1". For devices outside such a network the files are missing; the names stay
        // empty and `portId` becomes 0.
        const std::string network = systemFolder + "/fc_transport/target" + address.substr(0, address.rfind(':')) + "/";
        if (const std::string type = property(folder + "type"); !type.empty()) one.type = std::atoi(type.c_str());
        one.vendor = property(folder + "vendor");
        one.product = property(folder + "model");
        one.serial = serialOf(folder);
        // A tape's "nst" file, unlike its "st" file, does not rewind the tape when it is closed.
        one.name = one.type == scsiTape ? nameOf(folder + "scsi_tape", "nst") : nameOf(folder + "scsi_generic", "sg");
        one.nodeWwn = wwnOf(network + "node_name");
        one.portWwn = wwnOf(network + "port_name");
        one.portId = static_cast<std::uint32_t>(std::strtoul(property(network + "port_id").c_str(), nullptr, 16));
        devices.push_back(one);
    }
    return devices;
}
