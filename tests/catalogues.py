#!/usr/bin/env python3
"""Finds connections that are missing: options that nobody reads, verbs of which an end is missing, and operands of the
catalogue of commands that a handler does not take, or by other abbreviations.

Usage: catalogues.py SOURCE_FOLDER
"""
import collections
import functools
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
# Operands that their handlers read in a way of their own.
OTHERWISE = {"DEFINE STGPOOL NEXTPOOL", "UPDATE STGPOOL NEXTPOOL", "DDTRACE START FULL"}
# What looks like an operand in the files of these commands, and is refused, shown or an older spelling.
HIDDEN = {"CHECKOUT LIBVOLUME": "UNTILEEFULL", "COMMIT": "SHOW", "DDEFINE TASKMEMBER": "OPERATION",
          "DEFINE PATH": "NODE", "QUERY MEDIA": "PENDING"}

source = pathlib.Path(sys.argv[1])
texts = [re.sub("//.*", "", file.read_text()) for file in source.rglob("*") if file.suffix in (".cpp", ".h")]
code = "\n".join(texts)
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

# The operands in the catalogue of commands are held against the handlers: their text has {"WAIT", 1, ...}, or that of
# the routines that they call.
WORD = r'(?:"(\w+)"(?: : "")?|(\w+))\)?,\s+(?:[\w.: =]+\? )?(\d+)U?(?: : (\d+)U)?\b(?!, align)'


def between(begin, end):
    return code.split(begin)[1].split(end)[0]


class Piece:
    """A routine or a table."""
    named = collections.defaultdict(list)

    def __init__(self, file, name, text, constants):
        self.file, self.is_static, self.names = file, text.startswith("static"), set(re.findall(r"\w+", text))
        self.words = collections.defaultdict(set)
        for word, constant, *least in re.findall(WORD, text):
            self.words[word or constants.get(constant)] |= {int(number) for number in least if number}
        self.named[name].append(self)

    @functools.cached_property
    def called(self):
        return find(self.file, self.names)


def find(file, names):
    found = set()
    for name in names:
        pieces = Piece.named.get(name, ())
        found |= {piece for piece in pieces if piece.file == file} or {piece for piece in pieces if not piece.is_static}
    return found


handlers = {}
pools = dict(zip(re.findall(r"\w+", between("enum class PoolKeyword : unsigned {", "}")),
                 re.findall(r'"(\w+)[^"]*"', between("ssKeywordName(PoolKeyword keyword)\n{", "}"))))
for file, text in enumerate(texts):
    if not re.search("admCmdDesc|AdmValue|AdmCommandRow", text):
        continue
    constants = pools | dict(re.findall(r'(\w+) = "([A-Z]+)"', text))
    for piece in re.split(r"\n(?=\w)", text):
        if name := re.search(r"(\w+)(?:\(|\[\]|\{| =)", piece):
            Piece(file, name[1], piece, constants)
    for rows in re.findall(r"AdmCommandRow \w+\[\] = \{(.*?)\};", text, re.S):
        for name, handler in re.findall(r'\{"([^"]+)",([^{}]+)', rows):
            handlers[name] = file, re.findall(r"\w+", handler)


def taken(file, names, word):
    """The shortest forms of the word in the nearest routines that know any."""
    pieces, seen = find(file, names), set()
    for _ in range(5):
        if least := set().union(*(piece.words.get(word, ()) for piece in pieces)):
            return least
        seen |= pieces
        pieces = set().union(*(piece.called for piece in pieces)) - seen
    return set()


offered = collections.defaultdict(set)  # by all commands of a file
for line in (source / "command/commands.tsv").read_text().splitlines()[1:]:
    cells = line.split("\t")
    command = " ".join(cells[:2]).strip()
    if command not in handlers:
        continue
    operands = re.sub(r"\([^ ]*", "", cells[7])
    offered[handlers[command][0]] |= set(re.findall(r"[A-Z]\w+", operands + " " + HIDDEN.get(command, "")))
    keywords = re.findall(r"([A-Z]\w*)/(\d+)=", operands)
    choices = re.findall(r"(?<![^ =|])([A-Z0-9]*[A-Z]+)(?:/(\d+))?(?=[|, !]|$)", operands)
    least = collections.defaultdict(set)
    for word, number in keywords + choices:
        least[word].add(int(number or 1))
    for word, expected in least.items():
        known = taken(*handlers[command], word)
        is_there = known & expected if known else word not in dict(keywords) and f'"{word}"' in code
        if not is_there and f"{command} {word}" not in OTHERWISE:
            faults.append(f"{command} takes {word} by {known or 'no'} letters, and not by {expected}.")
for piece in sum(Piece.named.values(), []):
    for word in piece.words if piece.file in offered else ():
        if re.fullmatch("[A-Z]+", word or "") and word not in offered[piece.file]:
            commands = [command for command, (file, _) in handlers.items() if file == piece.file]
            faults.append(f"One of {', '.join(commands)} takes {word}, and none has it in the catalogue.")

# Each bit of the function map that the source knows has a row in the page for those who build peers.
names = (source / "command/peer.h").read_text().split("enum Capability")[1].split("};")[0]
page = (source.parent / "docs/protocol.md").read_text().split("\n## Functions\n")[1].split("\n## ")[0]
named = set(re.findall(r" = (\d+),", names))
told = set(re.findall(r"\d+", " ".join(re.findall(r"^\| ([\d, ]+) \|", page, re.M))))
for bit in sorted(named ^ told, key=int):
    faults.append(f"The function {bit} is missing in " + ("docs/protocol.md." if bit in named else "the source."))
sys.exit("\n".join(faults) or None)
