#!/usr/bin/env python3
"""Turns the list of SQL tables, src/admin/sql/sqltables.tsv, into C++ arrays for the SQL catalogue:

  include/admin/sql/sqltabledefs.h

Usage: sqltables.py LIST MESSAGES_FOLDER OUTPUT_FOLDER
The list has enumerated types with their values, and then tables. The lines below a table that begin with a tab are its
columns. The lines "type", "table" and "column" are headings.
"""
import pathlib
import re
import sys

CODES = {"INTEGER": "integer", "SMALLINT": "smallint", "FLOAT": "floating", "VARCHAR": "varchar", "CHAR": "character",
         "DECIMAL": "decimal", "TIMESTAMP": "timestamp", "DATE": "date", "TIME": "time", "ENUMERATED": "enumerated"}


def message_numbers(folder):
    rows = (line.split("\t") for file in sorted(folder.glob("*.tsv")) for line in file.read_text().splitlines()[1:])
    return {row[1]: row[0] for row in rows} | {"-": "0"}


def type_of(text, enums):
    name, *sizes = re.findall(r"\w+", text)
    if name == "ENUMERATED":
        sizes = [str(enums.index(sizes[0]))]
    length, scale = (sizes + ["0", "0"])[:2]
    return f"{{SqlTypeCode::{CODES[name]}, {scale}, {length}}}"


def main(source, messages, output):
    numbers = message_numbers(pathlib.Path(messages))
    enums, tables = [], []
    for line in pathlib.Path(source).read_text().splitlines():
        cells = line.split("\t")
        if cells[0] in ("type", "table") or cells[1] == "column":
            continue
        if len(cells) == 3:
            enums.append(cells)
        elif cells[0]:
            tables.append((cells, []))
        else:
            tables[-1][1].append(cells[1:])
    enum_names = [cells[0] for cells in enums]
    text = ["// Made by tools/sqltables.py.", "#pragma once", ""]
    text += ["static constexpr EnumRow enumRows[] = {"]
    text += [f'    {{"{name}", "{values}", {numbers[meaning]}}},' for name, values, meaning in enums] + ["};", ""]
    for (table, *_), columns in tables:
        text += [f"static constexpr ColumnRow columnsOf{table}[] = {{"]
        text += [f'    {{"{name}", {type_of(kind, enum_names)}, {"true" if empty else "false"}, {numbers[meaning]}}},'
                 for name, kind, empty, meaning in columns] + ["};"]
    text += ["", "static constexpr TableRow tableRows[] = {"]
    text += [f'    {{"{table}", columnsOf{table}, "{key}", {"true" if unique else "false"}, {size}, {numbers[meaning]}}},'
             for (table, key, unique, size, meaning), _ in tables] + ["};", ""]
    target = pathlib.Path(output, "include/admin/sql/sqltabledefs.h")
    target.parent.mkdir(parents=True, exist_ok=True)
    content = "\n".join(text)
    if not target.exists() or target.read_text() != content:
        target.write_text(content)


main(*sys.argv[1:])
