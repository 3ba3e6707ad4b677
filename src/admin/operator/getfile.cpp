// GETFILE: sends a static file of the web interface to the session.
#include "command/change.h"
#include "kernel/options.h"
#include "kernel/pkfile.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "output/stream.h"

static bool isSent(const std::string& name)
{
    static constexpr std::string_view extensions[] = {".GIF", ".JPG", ".JS", ".JAR", ".XML", ".DTD", ".XDS", ".CLASS"};
    const std::string extension = strUpper(name.substr(std::min(name.find('.'), name.size())));
    return name.find_first_of("/\\") == name.npos &&
           std::find(std::begin(extensions), std::end(extensions), extension) != std::end(extensions);
}

static AdmRc getFile(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, 255)})) return rc;
    if (!isSent(name)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, name);
    PkFile file;
    if (pkFopenWebFile(file, options.language.get(), name)) {
        outPrintf(cmd.out, "There is no file %s.~", name.c_str());
        return RC_IFILEOPEN;
    }
    std::string text, piece(8192, ' ');
    while (const std::size_t size = file.read(std::as_writable_bytes(std::span(piece)))) text += piece.substr(0, size);
    if (file.close()) {
        outPrintf(cmd.out, "The file %s cannot be read.~", name.c_str());
        return RC_ERROR;
    }
    outWriteBytes(cmd.out, text);
    return RC_OK;
}

static const AdmCommands commands{{"GETFILE", getFile}};
