// Stack traces. Names of exported routines come from the dynamic linker, names of static routines from the program
// file's symbol table.
#include "platform/stack.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <execinfo.h>
#include <fcntl.h>
#include <link.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <span>

namespace
{
// The name is not owned. It points into the mapped program file or the dynamic linker's data, so a
// result of ProgramSymbols::find must not outlive that object.
struct Function {
    const char* name = nullptr;
    std::uintptr_t offset = 0;
};

// The symbol table of the running program's file.
class ProgramSymbols
{
public:
    ProgramSymbols();
    ~ProgramSymbols();
    ProgramSymbols(const ProgramSymbols&) = delete;
    ProgramSymbols& operator=(const ProgramSymbols&) = delete;
    Function find(std::uintptr_t address) const;
    std::vector<ProgramRoutine> routines() const;

private:
    void findSymbols();
    const char* file = nullptr;
    std::size_t size = 0;
    std::span<const ElfW(Sym)> symbols;
    const char* names = nullptr;
};
} // namespace

// A failure at any step leaves the table empty. Lookups then find nothing, and traces show such
// routines by address only.
ProgramSymbols::ProgramSymbols()
{
    const int handle = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    if (handle < 0) return;
    struct stat status;
    if (fstat(handle, &status) == 0) {
        size = static_cast<std::size_t>(status.st_size);
        void* const mapped = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, handle, 0);
        if (mapped != MAP_FAILED) file = static_cast<const char*>(mapped);
    }
    // The mapping stays valid without the handle.
    close(handle);
    if (file) findSymbols();
}

ProgramSymbols::~ProgramSymbols()
{
    if (file) munmap(const_cast<char*>(file), size);
}

void ProgramSymbols::findSymbols()
{
    const auto* const header = reinterpret_cast<const ElfW(Ehdr)*>(file);
    const std::span sections(reinterpret_cast<const ElfW(Shdr)*>(file + header->e_shoff), header->e_shnum);
    for (const ElfW(Shdr) & section : sections) {
        // A stripped program has no such section, and the table stays empty. The section's sh_link
        // is the index of the section that holds the names.
        if (section.sh_type != SHT_SYMTAB) continue;
        symbols = {reinterpret_cast<const ElfW(Sym)*>(file + section.sh_offset), section.sh_size / sizeof(ElfW(Sym))};
        names = file + sections[section.sh_link].sh_offset;
    }
}

static bool isFunction(const ElfW(Sym) & symbol) { return ELF64_ST_TYPE(symbol.st_info) == STT_FUNC; }

Function ProgramSymbols::find(std::uintptr_t address) const
{
    // The subtraction is unsigned, so one comparison checks both ends. For a routine at 0x1000
    // with size 0x40, address 0x1010 gives 0x10 and matches, while 0xff0 wraps to a huge number
    // and does not.
    for (const ElfW(Sym) & symbol : symbols)
        if (isFunction(symbol) && address - symbol.st_value < symbol.st_size)
            return {names + symbol.st_name, address - symbol.st_value};
    return {};
}

static std::string readable(const char* name)
{
    // The demangler allocates its result with malloc, hence free. It returns null for names that
    // are not mangled, such as those of C routines, which are then shown unchanged.
    const std::unique_ptr<char, decltype(&std::free)> demangled(abi::__cxa_demangle(name, nullptr, nullptr, nullptr),
                                                                &std::free);
    return demangled ? demangled.get() : name;
}

std::vector<ProgramRoutine> ProgramSymbols::routines() const
{
    std::vector<const ElfW(Sym)*> functions;
    // Imported routines have size 0 here, as their code is in another file.
    for (const ElfW(Sym) & symbol : symbols)
        if (isFunction(symbol) && symbol.st_size > 0) functions.push_back(&symbol);
    std::sort(functions.begin(), functions.end(), [](auto* a, auto* b) { return a->st_value < b->st_value; });
    std::vector<ProgramRoutine> all;
    all.reserve(functions.size());
    // The names are copied into strings, so the list outlives the mapping, which programRoutines
    // gives up as soon as it has the result.
    for (const auto* one : functions) all.push_back({one->st_value, one->st_size, readable(names + one->st_name)});
    return all;
}

std::vector<ProgramRoutine> programRoutines() { return ProgramSymbols().routines(); }

static std::string describe(void* returnAddress, const ProgramSymbols& program)
{
    // A return address is that of the next instruction. After a call that never returns, this may
    // already belong to the following routine.
    const std::uintptr_t address = reinterpret_cast<std::uintptr_t>(returnAddress) - 1; // in the call instruction
    Dl_info info{};
    link_map* module = nullptr;
    char text[64];
    if (!dladdr1(reinterpret_cast<void*>(address), &info, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP)) {
        std::snprintf(text, sizeof text, "%p", returnAddress);
        return text;
    }
    // Symbol tables and addr2line use addresses without the load offset: 0x555555555234 in a
    // module loaded at 0x555555554000 becomes 0x1234.
    const std::uintptr_t inFile = address - module->l_addr;
    Function function{info.dli_sname, address - reinterpret_cast<std::uintptr_t>(info.dli_saddr)};
    // The program's own table helps only here, because its addresses mean nothing in a shared
    // library.
    if (!function.name && !*module->l_name) function = program.find(inFile); // the program's own module has no name

    std::string line;
    if (function.name) {
        std::snprintf(text, sizeof text, "+0x%zx ", function.offset);
        line = readable(function.name) + text;
    }
    const std::string path = info.dli_fname;
    // A path without a slash is kept whole, since npos + 1 is 0.
    std::snprintf(text, sizeof text, " 0x%zx)", inFile);
    return line + "(" + path.substr(path.rfind('/') + 1) + text;
}

// Whether the frame lies between the caller of a std::function and its target.
static bool isFunctionWrapperFrame(const std::string& line)
{
    return line.starts_with("std::function<") || line.starts_with("std::_Function_handler<") ||
           line.find("std::__invoke") != std::string::npos;
}

std::vector<std::string> stackLines()
{
    void* calls[64];
    void** const end = calls + backtrace(calls, 64);
    const ProgramSymbols program;
    std::vector<std::string> lines;
    // The search starts the trace at this routine's caller and drops the frames of backtrace and
    // of stackLines itself. If the caller is not among the 64 innermost calls, the result is
    // empty.
    for (void** call = std::find(calls, end, __builtin_return_address(0)); call != end; call++)
        if (std::string line = describe(*call, program); !isFunctionWrapperFrame(line))
            lines.push_back(std::move(line));
    return lines;
}

std::string stackText()
{
    std::string text;
    for (const std::string& line : stackLines()) text += "\n  " + line;
    return text;
}
