#!/usr/bin/env python3
"""Finds connections that are missing: options that nobody reads, verbs of which an end is missing, and functions that the
page for those who build peers does not tell. Finds includes that go up, and routines with
the prefix of another folder: docs/source.md tells the order and the prefixes.

Usage: catalogues.py SOURCE_FOLDER
"""
import pathlib
import re
import sys

# Both lists may only get shorter. Verbs that no code knows: whoever sends one is refused.
UNKNOWN = set("""
    ArchMigr ArchUpdDescr1 ArchUpdExpDate1 BackMigr BVData LFCloseAggr LFEndStats NQRQueryVolContents
    NQRQueryVolContentsResp NQRWaitCondition NQRWaitConditionResp ObjectSetObjectQuery QueryStgPoolInfo
    QueryStgPoolInfoResp RefreshVolumeHistory RegID1 RemoteDataRef RemoteRefFasTraxBck RemoteRefFasTraxRst Time TimeResp UpdateStgPoolInfo XIFSImport
    XIInsertResp2 XIPrepParmsEnhResp""".split())
# Verbs between servers and agents that stand in one place: the other end is in programs that are not of this source, or
# one row serves both.
ONE_END = set("""
    BeginStream BeginTable ChangeMpStatusVerb ConfirmDriveVerb DismountVolumeVerb EndStream EndTable MountVolumeRespVerb
    MountVolumeVerb PmUnLoadDomain ScheduleDef VirtVolDel XIFSImportEnhanced XIInsertResp
    XIPrepParmsEnh XIPrepParmsResp XIQryDefn XIQryObject XIQryObjectResp XIRestartFsReq XIRestartFsResp""".split())
# Operands of CHANGE DEVDRIVER, which Linux has no use for.
UNREAD = {"DEVICENAME", "PRODUCTID", "VENDORID"}

source = pathlib.Path(sys.argv[1])
code = "\n".join(re.sub("//.*", "", file.read_text()) for file in source.rglob("*") if file.suffix in (".cpp", ".h"))
uses = {}
for name in re.findall(r"\bVB_\w+|[oO]ptions\.\w+", code):
    name = name.removeprefix("VB_").split(".")[-1]
    uses[name] = uses.get(name, 0) + 1

faults = []
fields = re.findall(r"^    (?:Number|Flag|Text|List)Option ([^;]+);", (source / "kernel/options.h").read_text(), re.M)
for option in ", ".join(fields).split(", "):
    if uses.get(option, 0) < 2:  # one is its row in the table
        faults.append(f"Nobody reads the option {option}.")

for line in (source / "session/verbs/verbs.tsv").read_text().splitlines()[1:]:
    cells = line.split("\t")
    if not cells[0]:  # a field of the verb above, or a word
        continue
    verb, way = cells[0].replace(" ", ""), cells[7]
    is_of_client = re.match("client to server|server to client", way)
    ends = min(uses.get(verb, 0), 1 if is_of_client else 2)
    known = 0 if verb in UNKNOWN else 1 if is_of_client or verb in ONE_END else 2
    if ends < known:
        faults.append(f"The verb {verb} ({way}) lacks an end.")
    elif ends > known:
        faults.append(f"The verb {verb} has its ends now: take it off the list.")

# Operands that HELP tells, but no handler reads.
operands = "".join((source / "command" / name).read_text() for name in ("commands.tsv", "words.tsv"))
for keyword in sorted(set(re.findall(r"(?:^|[\t ])-?([A-Z]\w*)/\d+=", operands, re.M)) - UNREAD):
    if f'"{keyword}"' not in code and f'"{keyword}=' not in code:
        faults.append(f"No command reads the operand {keyword}.")

# Each bit of the function map that the source knows has a row in the page for those who build peers.
names = (source / "accounts/peer.h").read_text().split("enum Capability")[1].split("};")[0]
page = (source.parent / "docs/protocol.md").read_text().split("\n## Functions\n")[1].split("\n## ")[0]
named = set(re.findall(r" = (\d+),", names))
told = set(re.findall(r"\d+", " ".join(re.findall(r"^\| ([\d, ]+) \|", page, re.M))))
for bit in sorted(named ^ told, key=int):
    faults.append(f"The function {bit} is missing in " + ("docs/protocol.md." if bit in named else "the source."))

# Two types of one name that are not local to their files: the linker would take the routines of one for both.
TYPE = re.compile(r"^(?:template <.*> )?(?:struct|class|enum|enum class) (?:[A-Z_]+ |alignas\(\d+\) )?(\w+)(?: final)?(?: : [^;{\n]*(?:\{.*)?| \{.*|)$", re.M)
LOCAL = re.compile(r"^namespace\n\{\n.*\n\}$|^namespace\b(?s:.*?)^\} // namespace", re.M) # a single line has no such end
types = {}
root = source.parent
for file in sorted(file for folder in ("src", "client", "tests") for file in (root / folder).rglob("*.*")):
    is_alone = {"scenario", "modules"} & set(file.parts)  # a program or a module of its own
    text = file.read_text() if file.suffix in (".cpp", ".h") and not is_alone else ""
    for name in TYPE.findall(LOCAL.sub("", text)):
        other = types.setdefault(name, file)
        if other != file:
            faults.append(f"The type {name} stands in {other.relative_to(root)} and in {file.relative_to(root)}: rename one, "
                          "or put one that is local to its file into a namespace { }.")

rows = re.findall(r"^\| (`.*?) \| (.*) \|$", (source.parent / "docs/source.md").read_text(), re.M)
floors = {folder: floor for floor, (row, _) in enumerate(rows) for folder in re.findall(r"`(\w+)/`", row)}
folders = {folder.name for folder in source.iterdir()}
for folder in sorted(folders ^ floors.keys()):
    faults.append(f"The folder {folder} is missing in " + ("docs/source.md." if folder in folders else "the source."))
for file in sorted(source.rglob("*")):
    floor = floors.get(file.relative_to(source).parts[0], len(rows))
    if file.suffix not in (".cpp", ".h"):
        continue
    for header, folder in re.findall(r'^#include "((\w+)/.*)"', file.read_text(), re.M):
        if floors.get(folder, 0) > floor:
            faults.append(f"{file.relative_to(source)} includes {header} from a higher floor: docs/source.md tells the "
                          "floors, and how to call what lies above.")

# Routines that other files call have the prefix of their folder. Those of admin/ have that of what they command.
prefixes = {}
for names, told in rows:
    prefixes |= zip(re.findall(r"`(\w+)/`", names), [re.findall(r"`(\w+)`", part) for part in told.split(";")])
for file in sorted(source.rglob("*.h")):
    folder = file.relative_to(source).parts[0]
    for routine, prefix in re.findall(r"^[\w[][^=;{(\n]*[ *&](([a-z]+)[A-Z]\w*)\(", file.read_text(), re.M):
        if folder != "admin" and prefix not in prefixes[folder] and prefix in sum(prefixes.values(), []):
            faults.append(f"{routine}() lies in {folder}/, and has the prefix of another folder: see docs/source.md.")
sys.exit("\n".join(faults) or None)
