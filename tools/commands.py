#!/usr/bin/env python3
"""Turns the catalogue of commands, src/command/commands.tsv, into:

  include/command/commandtable.h   the table of the command processor
  commands.txt                     a section for each command, for HELP

Usage: commands.py CATALOGUE OUTPUT_FOLDER
When a shortened command fits several rows, the first one runs, so the order of the rows counts. Operands:
  name!               required
  name(value)         has this default
  KEYWORD/3=kind      can be shortened to 3 letters; "file" and "program" are names on the server's machine
  KEYWORD/3=A/2|B     takes one of these words, which can be shortened, too
  KEYWORD/3=kind,...|FILE:file   takes a list, or the name of a file with the list
  -KEYWORD/3=kind     is not shown by HELP
words.tsv has the form and meaning of keywords that several commands take. A command only names these keywords, with its
own default: WAIT(NO). Rows without a command have more operands of the command above them; the ninth column tells what
they mean.
"""
import pathlib
import re
import sys
import textwrap

AGENT = {"runs": "runsOnAgent", "no": "notOnAgent", "forwards": "forwardedByAgent", "word": "wordOnly",
         "start": "wordOnly"}
RIGHTS = {"system": "needsSystem", "policy": "needsPolicy", "storage": "needsStorage", "operator": "needsOperator",
          "analyst": "needsAnalyst", "policy unrestricted": "needsAllPolicy", "storage unrestricted": "needsAllStorage"}
WHO = {
    "any": "Every administrator may give it.",
    "own": "Who may give it depends on whom it is about.",
    "system": "It needs system authority.",
    "operator": "It needs operator authority.",
    "analyst": "It needs analyst authority.",
}


class Command:
    def __init__(self, row, forms):
        (self.verb, self.object, self.least_verb, self.least_object, self.scheduled, self.agent, self.authority,
         operands, self.meaning) = row
        self.name = f"{self.verb} {self.object}".strip()
        self.operands = []  # each with its meaning
        self.take(operands, forms)

    def take(self, operands, forms, meaning=""):
        for operand in operands.split():
            word = re.match(r"[A-Z]\w*(?=[(!]|$)|", operand)[0]
            self.operands.append((forms.get(word, word) + operand[len(word):], meaning))

    def row(self):
        name = f'"{self.object}"' if self.object else "nullptr"
        scheduled = "true" if self.scheduled == "yes" else "false"
        words = set(re.findall(r"\w+ unrestricted|\w+", self.authority)) & set(RIGHTS)
        rights = "needsSystem" if "system" in words else " | ".join(sorted(RIGHTS[word] for word in words)) or "needsNothing"
        keywords = self.table() if self.keywords() else "{}"
        return (f'    {{"{self.verb}", {self.least_verb}, {name}, {self.least_object}, {scheduled}, {AGENT[self.agent]},\n'
                f'     {rights}, {keywords}}},\n')

    def table(self):
        return "of" + self.name.title().replace(" ", "")

    def keywords(self):
        """Returns the C++ table of the keywords that the command takes."""
        rows = ""
        for name, least, kind, usual in re.findall(r"(\w+)/(\d+)=([^ !(]+)(?:\((\S*)\))?", " ".join(operand for operand, _ in self.operands)):
            value = re.sub(r"/\d+", "", kind).removesuffix(",...")
            if re.fullmatch(r"[A-Z0-9|]+", value):
                value = f"({value.replace('|', ',')})"
            rows += f'    {{"{name}", {least}, "{value}", {str(kind.endswith(",...")).lower()}, "{usual}"}},\n'
        return rows and f"static constexpr AdmKeywordInfo {self.table()}[] = {{\n{rows}}};\n"

    def fits(self, verb, name):
        return (len(verb) >= int(self.least_verb) and self.verb.startswith(verb) and
                (not self.object or (len(name) >= int(self.least_object) and self.object.startswith(name))))

    def shortest(self, commands):
        """Returns the shortest form of the command that does not run an earlier row."""
        forms = [(self.verb[:i], self.object[:j]) for i in range(int(self.least_verb), len(self.verb) + 1)
                 for j in range(int(self.least_object), len(self.object) + 1)]
        forms.sort(key=lambda form: len(form[0]) + len(form[1]))
        reached = next((form for form in forms if next(c for c in commands if c.fits(*form)) is self), [self.name])
        return " ".join(reached).strip()

    def who(self):
        kind, _, how = self.authority.rpartition(" ")
        if how == "restricted":
            return f"It needs {kind} authority, at least over what it works on."
        if how == "unrestricted":
            return f"It needs {kind} authority over everything."
        return WHO.get(self.authority, f"It needs {self.authority} authority.")

    def words(self, meanings):
        lines = []
        for operand, own in self.operands:
            word = re.match(r"([A-Z]\w*)(/\d+)?=|", operand)[1]
            if meaning := own or meanings.get(word):
                lines.append(textwrap.fill(f"{word}: {meaning}", 76, subsequent_indent="    ", break_on_hyphens=False))
        return "\n".join(lines)

    def help(self, number, commands, meanings):
        operands, defaults = [], []
        for word, _ in self.operands:
            if word.startswith("-"):
                continue
            required = word.endswith("!")
            word = word.rstrip("!")
            if match := re.fullmatch(r"(.*)\(([^()]*)\)", word):
                word, value = match.groups()
                defaults.append(f"{re.split('[/=]', word)[0]}={value}" if "=" in word else
                                value if "|" in word else f"{word}: {value}")
            word = re.sub(r"/\d+", "", word)
            operands.append(word if required or word == "/" else f"[{word}]")
        syntax = textwrap.fill(" ".join([self.name] + operands), 76, subsequent_indent="    ", break_on_hyphens=False,
                               break_long_words=False)
        paragraphs = [self.meaning]
        if defaults:
            paragraphs.append(f"When they are not given: {', '.join(defaults)}.")
        paragraphs.append(f"Shortest form: {self.shortest(commands)}. {self.who()}")
        filled = [textwrap.fill(text, 76, break_on_hyphens=False) for text in paragraphs]
        body = "\n\n".join(filter(None, [syntax, filled[0], self.words(meanings), *filled[1:]]))
        return f"{number} {self.name}\n{body}\n\n"


def write_if_changed(path, text):
    path.parent.mkdir(parents=True, exist_ok=True)
    if not path.exists() or path.read_text() != text:
        path.write_text(text)


def main():
    source, output = map(pathlib.Path, sys.argv[1:3])
    words = [line.split("\t") for line in (source.parent / "words.tsv").read_text().splitlines()[1:]]
    forms = {form.split("/")[0]: form for form, _ in words}
    meanings = {form.split("/")[0]: meaning for form, meaning in words}
    commands = []
    for number, line in enumerate(source.read_text().splitlines()[1:], 2):
        row = line.split("\t")
        if not row[0] and len(row) in (2, 9):
            commands[-1].take(row[1], forms, row[8] if len(row) == 9 else "")
        elif len(row) == 9 and row[5] in AGENT:
            commands.append(Command(row, forms))
        else:
            sys.exit(f"{source}:{number}: a command has nine columns, and the sixth one is one of {', '.join(AGENT)}")
    write_if_changed(output / "include/command/commandtable.h",
                     "// All commands of the system. Only one source file includes it.\n#pragma once\n\n"
                     '#include "command/commandinfo.h"\n\n'
                     f"{''.join(c.keywords() for c in commands)}\n"
                     f"static constexpr AdmCommandInfo commandTable[] = {{\n{''.join(c.row() for c in commands)}}};\n")
    in_order = sorted((c for c in commands if c.agent != "start"), key=lambda command: command.name)
    sections = (command.help(f"2.{number}", commands, meanings) for number, command in enumerate(in_order, 1))
    write_if_changed(output / "commands.txt", "".join(sections))


if __name__ == "__main__":
    main()
