// Volumes of a device class that start modes read and write while the server is not running.
#pragma once

#include "db/icstream.h"
#include "storage/sequential/assdstream.h"

// Defines the device class as the device configuration file has it; false after a message.
[[nodiscard]] bool findDevClass(const std::string& name);

class VolumeInput : public IcInput
{
public:
    VolumeInput(const std::string& deviceClass, std::vector<std::string> volumes) // call findDevClass first
        : stream(pvrFindDevClass(deviceClass), std::move(volumes), true)
    {
    }
    bool read(std::span<std::byte> data) override;
    bool look(std::size_t size, const Use& use) override;
    void noteSound() override { stream.noteSound(); }
    void tellDamaged() override { stream.tellDamaged(); }

protected:
    AsSdInput stream;
};

class VolumeOutput final : public IcOutput
{
public:
    VolumeOutput(AsSdVolumes volumes, std::span<const std::byte> header) : stream(std::move(volumes), header) {}
    bool write(std::span<const std::byte> data) override { return (rc = stream.write(data)) == ssOk; }

    AsSdOutput stream;
    SsRc rc = ssOk; // of the last write
};
