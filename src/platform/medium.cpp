/*
 * Finds a medium's label in two steps. For a mounted folder, the device number is compared with
 * the devices behind udev's label links. If that gives nothing, or nothing is mounted, a file in
 * the folder can supply the label, so a plain folder can serve as a medium too.
 */
#include "platform/medium.h"

#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>

#include "platform/file.h"

// Decodes a label from a link of udev, which writes a blank as "\x20".
static std::string decode(const std::string& link)
{
    std::string label;
    for (std::size_t i = 0; i < link.size(); i++)
        if (link.compare(i, 2, "\\x") == 0 && i + 4 <= link.size()) {
            // "A\x20B" becomes "A B": the two digits give character 32, and `i` skips three
            // places, to which the loop adds the fourth.
            label += static_cast<char>(std::strtol(link.substr(i + 2, 2).c_str(), nullptr, 16));
            i += 3;
        } else {
            label += link[i];
        }
    return label;
}

static std::string labelOfDevice(dev_t device)
{
    static const std::string labels = "/dev/disk/by-label";
    std::vector<std::string> links;
    if (folderList(labels, links)) return {};
    for (const std::string& link : links) {
        struct stat target;
        // stat() follows the link, so `st_rdev` is the number of the device itself.
        if (stat((labels + "/" + link).c_str(), &target) == 0 && target.st_rdev == device) return decode(link);
    }
    return {};
}

static std::string firstLine(const std::string& text) { return text.substr(0, text.find_first_of("\r\n")); }

int mediumLabel(const std::string& folder, std::string& label)
{
    label.clear();
    struct stat inside, above;
    if (stat(folder.c_str(), &inside) != 0 || !S_ISDIR(inside.st_mode)) return ENOMEDIUM;
    // A folder is a mount point if its parent is on another device.
    const bool isMounted = stat((folder + "/..").c_str(), &above) == 0 && above.st_dev != inside.st_dev;
    if (isMounted) label = labelOfDevice(inside.st_dev);
    std::string text;
    if (label.empty() && fileReadAll(folder + "/korb.label", text) == 0) label = firstLine(text);
    if (!label.empty()) return 0;
    std::vector<std::string> names;
    return isMounted || (folderList(folder, names) == 0 && !names.empty()) ? ENODATA : ENOMEDIUM;
}
