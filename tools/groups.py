"""Finds source files that can be compiled as one, so that the headers that they share are compiled once.

    groups.py FOLDER MOST    prints "group file" for each file that shares a group with others, at most MOST a group

A file's local names are not used by the other files of its group, nor declared in their headers. So each name means the
same as when the file is compiled alone.
"""
import functools
import pathlib
import re
import sys

IGNORED = re.compile(r'//[^\n]*|/\*.*?\*/|R"\w*\(.*?\)\w*"|"(?:\\.|[^"\\\n])*"|(?<!\w)\'(?:\\.|[^\'\\\n])*\'', re.S)
DIRECTIVE = re.compile(r'^#(?:.*\\\n)*.*$', re.M)
SCOPE = re.compile(r'^namespace.*\n\{$|^\} // namespace.*', re.M)
HIDDEN = re.compile(r'^namespace\n\{\n(.*?)^\} // namespace$', re.M | re.S)
ENUM = re.compile(r'\benum (?!class\b)(\w*)[^;{}()]*\{([^{}]*)\}')
INNERMOST = (re.compile(r'\{[^{}]*\}'), "=;"), (re.compile(r'\([^()]*\)'), "="), (re.compile(r'<[^<>;]*>'), " ")
LISTED = re.compile(r',\s*(\w+)')
NAME = re.compile(r'(?<!::)(?<!\w)([A-Za-z_]\w*)\s*$')


def plain(text):
    return DIRECTIVE.sub("", IGNORED.sub(" ", text))


def statements(text):
    "the declarations outside of all braces; enumerators count as declarations"
    text = ENUM.sub(lambda enum: "".join(f"enum {n};" for n in LISTED.findall(f",{enum[1]},{enum[2]}")), plain(text))
    for pattern, rest in INNERMOST:
        changes = 1
        while changes:
            text, changes = pattern.subn(rest, text)
    return text.split(";")


def declared(statement):
    head, *values = re.split(r"[=\[]|(?<!:):(?!:)|GUARDED_BY|\bfinal\b", statement)
    name = NAME.search(head)
    return {name[1], *(other for value in values for other in LISTED.findall(value))} if name else set()


def named(text):
    "macros and namespaces"
    return set(re.findall(r"^(?:#define|namespace) (\w+)", text, re.M))


@functools.cache
def headers(path, root):
    "all headers that a file includes, and that these include"
    found = set()
    for name in re.findall(r'^#include "([^"]+)"', path.read_text(), re.M):
        if (root / name).exists() and root / name not in found:
            found |= {root / name} | headers(root / name, root)
    return found


@functools.cache
def told(header):
    text = header.read_text()
    return named(text).union(*map(declared, statements(SCOPE.sub("", text))))


class Source:
    def __init__(self, path, root):
        text = path.read_text()
        self.path = path
        self.headers = set().union(*map(told, headers(path, root)))
        self.own = named(text).union(*(declared(s) for part in HIDDEN.findall(text) for s in statements(part)))
        for statement in statements(HIDDEN.sub("", text)):
            if re.match(r"\s*static\b", statement):
                self.own |= declared(statement)
            elif re.match(r"\s*(const|constexpr|struct|class|enum|using|template|union|thread_local)\b", statement):
                self.own |= declared(statement) - self.headers
        self.calls = set(re.findall(r"(?<![.\w])(?<!->)([A-Za-z_]\w*)\(", plain(text)))
        self.isOpen = not re.search(r"^using namespace", text, re.M)

    def fits(self, other):
        return self.isOpen and other.isOpen and self.ignores(other) and other.ignores(self)

    def ignores(self, other):
        return not other.own & (self.own | self.calls | self.headers)


def main():
    root, most = pathlib.Path(sys.argv[1]), int(sys.argv[2])
    groups = []
    for path in sorted(root.rglob("*.cpp")):
        source = Source(path, root)
        for folder, group in groups:
            if folder == path.relative_to(root).parts[0] and len(group) < most and all(map(source.fits, group)):
                group.append(source)
                break
        else:
            groups.append((path.relative_to(root).parts[0], [source]))
    for number, (folder, group) in enumerate(groups):
        for source in group if len(group) > 1 else ():
            print(number, source.path)


if __name__ == "__main__":
    main()
