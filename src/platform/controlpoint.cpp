/*
 * Connects to a manager through three C routines that are looked up in a module at run time.
 * controlPointOpen gets the routines from load, opens a handle by name and puts both into a
 * ModulePoint, which passes requests on and closes the handle when it is destroyed.
 */
#include "platform/controlpoint.h"

#include <cerrno>

#include "platform/module.h"
#include "platform/mutex.h"

namespace
{
struct Routines {
    int (*open)(const char* device) = nullptr; // a handle, or -1
    int (*close)(int handle) = nullptr;
    int (*request)(int handle, int code, void* record) = nullptr; // 0: it was carried out
};

class ModulePoint final : public ControlPoint
{
public:
    ModulePoint(const Routines& routines, int handle) : routines(routines), handle(handle) {}
    ~ModulePoint() override { (void)routines.close(handle); }
    bool request(std::uint32_t code, std::span<std::byte> record) override
    {
        return routines.request(handle, static_cast<int>(code), record.data()) == 0;
    }

private:
    const Routines routines;
    const int handle;
};
} // namespace

// Loads the module once.
static int load(Routines& routines)
{
    static PkMutex mutex("LIBQUENBY");
    // Filled only when the three routines were found, so after a failure `open` is still null and
    // the next call tries again.
    static Routines loaded GUARDED_BY(mutex);
    static constexpr const char* names[] = {"open_quenbyatl", "close_quenbyatl", "ioctl_quenbyatl"};
    const Locked lock(mutex);
    if (!loaded.open) {
        Module module;
        void* found[std::size(names)];
        const std::string trouble = module.open(controlPointModule, names, found);
        // The start of the error text decides between the two numbers, so it must match the
        // wording of Module::open.
        if (!trouble.empty()) return trouble.starts_with("Routine ") ? ELIBBAD : ELIBACC;
        // The pointers outlive the local `module`, so the library must stay loaded.
        module.keep();
        loaded = {reinterpret_cast<decltype(Routines::open)>(found[0]),
                  reinterpret_cast<decltype(Routines::close)>(found[1]),
                  reinterpret_cast<decltype(Routines::request)>(found[2])};
    }
    routines = loaded;
    return 0;
}

int controlPointOpen(const std::string& name, std::unique_ptr<ControlPoint>& point)
{
    Routines routines;
    if (const int error = load(routines)) return error;
    const int handle = routines.open(name.c_str());
    // A failure without errno must not return 0, which means success.
    if (handle == -1) return errno ? errno : ENODEV;
    point = std::make_unique<ModulePoint>(routines, handle);
    return 0;
}
