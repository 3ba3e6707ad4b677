#!/usr/bin/env python3
"""Turns the tables of messages in messages/ into:

  include/messages/COMPONENT.h   the typed constants
  qvtameng.txt                   the repository that the server loads
  qvtameng.hlp                   what HELP says about a message

Usage: messages.py SOURCE_FOLDER OUTPUT_FOLDER [FILE_WITH_MORE_HELP]
Every row is checked; a wrong one ends the build with its file and line.
"""
import pathlib
import re
import sys
import textwrap

COLUMNS = "number\tname\tseverity\tinserts\ttext\texplanation"
TYPES = {"s": "Text", "d": "Int", "u": "UInt", "x": "Hex"}
SOURCE_PLACE = "file:%s, line:%d"  # two inserts for a place in the source, which callers give as HERE

# Texts that programs read again: first and last number, and the form that the texts must keep.
FIXED = [
    (999, 999, r".*~"),
    (1822, 1822, r"(\S+ ){5}@1 receiver\."),  # with the identifier, the name is the seventh word
    (6800, 6800, r"begin @1"),
    (6801, 6801, r"end @1"),
    (6802, 6803, r" \w+"),
    (6819, 6830, r".*~"),
    (9500, 9528, r"[A-Z]+(\.[A-Z]+)+"),
    (9530, 9565, r".*~"),
    (23401, 23401, r"Yes"),
    (28391, 28393, r"MANUAL|SCSI|L8TX"),
    (28399, 28416, r"EXTERNAL|ACSLS|RSM|FILE"),
    (29314, 29314, r"SHARED"),
]

HELP_SECTIONS = "help.txt"  # each section below a heading that begins with its number
HELP_MARK = "<<<KVSMSGKVSMSGKVSMSGKVSMSG>>>"
HELP_RULE = "-" * 72


class Row:
    def __init__(self, place, line):
        self.place = place
        number, self.name, self.severity, inserts, self.text, self.explanation = line.split("\t")
        self.number = int(number)
        self.is_source_place = inserts.startswith(SOURCE_PLACE)
        self.inserts = [insert.split(":%") for insert in inserts.split(", ")] if inserts else []

    def faults(self):
        if not 0 < self.number < 65536:
            yield "the number must be between 1 and 65535"
        if not re.fullmatch(r"[A-Za-z]\w+", self.name):
            yield f"{self.name} cannot be the name of a constant"
        if self.severity not in tuple("IWESRTL"):
            yield f"{self.severity} is no severity letter; there are I, W, E, S, R, T and L"
        if any(len(insert) != 2 or not insert[0].isalnum() or insert[1] not in TYPES for insert in self.inserts):
            yield "inserts are written like volume:%s, session:%d with %s, %d, %u or %x"
        used = {int(number) for number in re.findall(r"@(\d+)", self.text)}
        if used != set(range(1, len(self.inserts) + 1)):
            yield f"the text must show each of its {len(self.inserts)} inserts and no other"
        if not self.text:
            yield "the text is missing"
        if self.explanation and self.severity in "TL":
            yield "nobody can see this explanation: pieces of text and headings are shown without an identifier"
        for first, last, form in FIXED:
            if first <= self.number <= last and not re.fullmatch(form, self.text):
                yield f"programs read this text again; it must keep the form {form}"

    def constant(self):
        types = [TYPES[kind] for _, kind in self.inserts]
        if self.is_source_place:
            types[:2] = ["Here"]
        return f"inline constexpr Message<{', '.join(types)}> {self.name}{{{self.number}}};\n"

    def repository_row(self):
        kinds = "".join(kind for _, kind in self.inserts)
        return f"{self.number}\t{self.severity}\t{kinds}\t{self.text}\n"

    def identifier(self):
        if self.number >= 20000:
            return f"KVQ{self.number:04X}{self.severity}"
        if self.number >= 10000:
            return f"KVJ{self.number - 10000:04}{self.severity}"
        return f"KVQ{self.number:04}{self.severity}"

    def help_entry(self):
        text = re.sub(r"@(\d+)", lambda match: f"<{self.inserts[int(match[1]) - 1][0]}>", self.text.replace("~", " "))
        paragraphs = [f"{self.identifier()} {text}"] + ([self.explanation] if self.explanation else [])
        return "\n\n".join(textwrap.fill(paragraph, 76, break_on_hyphens=False) for paragraph in paragraphs) + "\n"


def read(path, faults):
    """Returns the rows of a component, and adds what is wrong with them to `faults`."""
    lines = path.read_text().splitlines()
    if lines[0] != COLUMNS:
        faults.append(f"{path}:1: the columns must be {COLUMNS.split()}")
    rows = []
    for line_number, line in enumerate(lines[1:], 2):
        place = f"{path}:{line_number}"
        if not re.fullmatch(r"\d+(\t[^\t]*){5}", line):
            faults.append(f"{place}: a row is a number and five more columns with one tab between them")
            continue
        row = Row(place, line)
        faults += [f"{place}: {fault}" for fault in row.faults()]
        if rows and row.number <= rows[-1].number:
            faults.append(f"{place}: rows are sorted by number, and {rows[-1].number} stands before {row.number}")
        rows.append(row)
    return rows


def find_doubles(rows, faults):
    seen = {}
    numbers = {row.number for row in rows}
    for row in rows:
        for key in (row.number, row.name):
            if key in seen:
                free = next(number for number in range(row.number, 65536) if number not in numbers)
                faults.append(f"{row.place}: {key} is taken by {seen[key].place}; the next free number is {free}")
            seen[key] = row


def help_sections(text):
    """Returns the sections, with a list of their headings before them."""
    headings = re.findall(r"^\d.*\n", text, re.MULTILINE)
    return "".join(headings) + "\n" + text


def write_if_changed(path, text):
    path.parent.mkdir(parents=True, exist_ok=True)
    if not path.exists() or path.read_text() != text:
        path.write_text(text)


def main():
    source, output = map(pathlib.Path, sys.argv[1:3])
    faults = []
    components = {path.stem: read(path, faults) for path in sorted(source.glob("*.tsv"))}
    rows = sorted((row for rows in components.values() for row in rows), key=lambda row: row.number)
    find_doubles(rows, faults)
    if faults:
        sys.exit("\n".join(faults))

    for component, own_rows in components.items():
        constants = "".join(row.constant() for row in own_rows)
        write_if_changed(output / f"include/messages/{component}.h",
                         f'#pragma once\n\n#include "kernel/message.h"\n\n{constants}')
    write_if_changed(output / "qvtameng.txt", f"{len(rows)} messages\n" + "".join(row.repository_row() for row in rows))
    entries = [row.help_entry() for row in rows if row.severity not in "TL"]
    sections = help_sections("".join(pathlib.Path(path).read_text() for path in [source / HELP_SECTIONS, *sys.argv[3:]]))
    write_if_changed(output / "qvtameng.hlp", sections + "".join(f"{part}\n" for part in [HELP_MARK, HELP_RULE])
                     + f"{HELP_RULE}\n".join(entries) + f"{HELP_RULE}\n")


if __name__ == "__main__":
    main()
