// Finds out whether EBCDIC names must be converted.
#include "inventory/imzpx.h"

#include "accounts/tables.h"
#include "inventory/imtables.h"
#include "output/outmsg.h"

// Answers first from the stored state: a finished conversion is not needed again, one under way
// is. Otherwise it searches the nodes of this platform for a filespace of the type below and stops
// at the first hit or failure.
static constexpr const char* platform = "ZPXOS";
static constexpr std::string_view fsType = "YTB"; // some filespaces have only the beginning of this type

static TbRc findFilespace(TmTxnDesc* txn, std::uint32_t node, bool& has)
{
    TbRc rc;
    for (const Filespace& fs : filespaces.scan(txn, rc, node)) {
        // Asks whether the constant begins with the stored type, not the reverse: "Y" and "YT"
        // match, and so does an empty type.
        has = fsType.starts_with(fs.type);
        if (has) break;
    }
    return rc;
}

static TbRc findNode(TmTxnDesc* txn, bool& has)
{
    TbRc rc, fsRc = tbOk;
    for (const Node& node : nodes.scan(txn, rc)) {
        if (node.platform == platform) fsRc = findFilespace(txn, node.id, has);
        if (fsRc || has) break;
    }
    return rc ? rc : fsRc;
}

bool imZpxConversionNeeded(TmTxnDesc* txn)
{
    enum : std::uint32_t { underWay = 1, done = 2 };
    ImAttributes attributes;
    TbRc rc = imAttributes.fetch(txn, attributes);
    if (rc == tbOk && attributes.fsConversion == done) return false;
    bool needed = rc == tbOk && attributes.fsConversion == underWay;
    if (!needed) rc = findNode(txn, needed);
    if (rc) outDiagf(HERE, "Error %d getting list of ZPX filespaces.", rc.code);
    return rc || needed;
}
