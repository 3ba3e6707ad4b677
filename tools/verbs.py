#!/usr/bin/env python3
"""Turns the catalogue of verbs, the records of the network protocol, from src/session/verbs/verbs.tsv into C++:

  include/session/verbs/verbs.h       the codes, VB_SignOn, and the fields of each verb, vb::SignOn::id
  include/session/verbs/verbtable.h   the catalogue as constant tables, for checks and displays

Usage: verbs.py CATALOGUE OUTPUT_FOLDER
The catalogue begins with names of fields that mean the same in all verbs. Then each verb has a row: name, code, length
of the fixed part with the header, marks, and who sends it to whom. The marks:
  unnamed      displays show no name
  zero-ended   one zero byte ends the verb
  enciphered   is sent encrypted
  secret       displays show only its fields, since the rest can hold secrets
  checked      its fields are checked even when the option VERBCHECK is off, since it changes stored data or rights
A row for each field follows: offset, type, name, greatest length (512/256 depends on the peer), name in error messages,
condition for the check, and meaning, unless the name stands at the beginning of the catalogue. Displays show only the
length of a field of a secret type. Fields are checked in the order of their rows.
"""
import pathlib
import re
import sys

NUMBERS = {"u8": "std::uint8_t", "u16": "std::uint16_t", "u32": "std::uint32_t", "u64": "std::uint64_t"}
TYPES = {name: f"VerbNumber<{kind}>" for name, kind in NUMBERS.items()} | {
    "date": "VerbDate", "text": "VerbText", "block": "VerbBlock", "fixed": "VerbFixed", "rest": "VerbRest"}
MARKS = {"unnamed", "zero-ended", "enciphered", "secret", "checked"}
LONGEST = {"": "0", "512/256": "verbLongName", "75 x segCount": "verbSegments"}
CONDITIONS = {  # as the catalogue's "when" column writes them
    r"": "{}",
    r"capability (\d+)": "{VerbCondition::capability, 0, @1}",
    r"u16@(\d+) & (\d+)": "{VerbCondition::mask16, @1, @2}",
    r"u32@(\d+) = (\d+)": "{VerbCondition::equals32, @1, @2}",
    r"u8@(\d+) > (\d+)": "{VerbCondition::above8, @1, @2}",
    r"u8@14 = 1, u8@15 = 1 or 2": "{VerbCondition::storesImage, 0, 0}",
}


def flag(value):
    return "true" if value else "false"


def condition_code(text):
    for pattern, code in CONDITIONS.items():
        if match := re.fullmatch(pattern, text):
            return re.sub(r"@(\d)", lambda number: match[int(number[1])], code)
    raise ValueError(f"{text} is no condition")


class Verb:
    def __init__(self, row):
        self.name, code, fixed, marks = row[:4]
        self.code, self.fixed, self.marks = int(code, 16), int(fixed), marks.split()
        self.identifier = self.name.replace(" ", "")
        self.fields = []
        if unknown := set(self.marks) - MARKS:
            raise ValueError(f"{unknown} is no mark")

    def table_row(self, first_field):
        shown = "nullptr" if "unnamed" in self.marks else f'"{self.name}"'
        is_covered = {"enciphered", "secret"} & set(self.marks) or any(field.is_secret for field in self.fields)
        return (f'{{{self.code:#x}, {shown}, {self.fixed}, {flag("zero-ended" in self.marks)}, {flag(is_covered)}, '
                f'{flag("checked" in self.marks)}, {first_field}, {len(self.fields)}}}')


class Field:
    def __init__(self, row, words):
        _, offset, kind, self.name, self.longest, self.checked_as, condition, meaning = row
        self.offset = int(offset)
        self.is_secret = kind.startswith("secret ")
        self.type = kind.removeprefix("secret ")
        self.condition = condition_code(condition)
        if self.type not in TYPES:
            raise ValueError(f"{kind} is no type")
        if not meaning and self.name not in words:
            raise ValueError(f"{self.name} needs a meaning")

    def constant(self):
        size = f", {self.longest}" if self.type == "fixed" else ""
        return f"inline constexpr {TYPES[self.type]} {self.name}{{{self.offset}{size}}};"

    def table_row(self):
        checked_as = f'"{self.checked_as}"' if self.checked_as else "nullptr"
        longest = LONGEST.get(self.longest, self.longest)
        return (f'{{{self.offset}, VerbType::{self.type}, "{self.name}", {longest}, {checked_as}, {self.condition}, '
                f'{flag(self.is_secret)}}}')


def read(path):
    verbs, words = [], set()
    for number, line in enumerate(path.read_text().splitlines()[1:], 2):
        row = (line.split("\t") + [""] * 8)[:8]
        try:
            if row[0]:
                verbs.append(Verb(row))
            elif verbs:
                verbs[-1].fields.append(Field(row, words))
            else:
                words.add(row[3])
        except ValueError as fault:
            sys.exit(f"{path}:{number}: {fault}")
    if [verb.code for verb in verbs] != sorted({verb.code for verb in verbs}):
        sys.exit(f"{path}: the verbs are sorted by their codes, and each stands there once")
    return verbs


def write_if_changed(path, text):
    path.parent.mkdir(parents=True, exist_ok=True)
    if not path.exists() or path.read_text() != text:
        path.write_text(text)


def main():
    verbs = read(pathlib.Path(sys.argv[1]))
    folder = pathlib.Path(sys.argv[2]) / "include/session/verbs"
    codes = "".join(f"    VB_{verb.identifier} = {verb.code:#x},\n" for verb in verbs)
    fields = "".join(f"namespace {verb.identifier}\n{{\n" + "".join(f"{field.constant()}\n" for field in verb.fields) + "}\n"
                     for verb in verbs if verb.fields)
    write_if_changed(folder / "verbs.h", "// The codes of all verbs and their fields.\n#pragma once\n\n"
                     f'#include "session/verbs/verb.h"\n\nenum VerbCode : std::uint32_t {{\n{codes}}};\n\n'
                     f"namespace vb\n{{\n{fields}}}\n")
    rows, table = [], []
    for verb in verbs:
        table.append(f"    {verb.table_row(len(rows))},\n")
        rows += [f"    {field.table_row()},\n" for field in verb.fields]
    write_if_changed(folder / "verbtable.h", "// The catalogue of verbs. Only one source file includes it.\n#pragma once\n\n"
                     f'#include "session/verbs/verbinfo.h"\n\nstatic constexpr VerbFieldInfo verbFields[] = {{\n{"".join(rows)}}};\n\n'
                     f"static constexpr VerbInfo verbTable[] = {{\n{''.join(table)}}};\n")


if __name__ == "__main__":
    main()
