#!/usr/bin/env python3
"""Fails when an include runs up a floor.

A file may include from its own room and from the rooms that the CMake files link it to, directly
or not. The programs see no more of the engine than engine/api and engine/base, whatever they link.
Tests and benchmarks may include anything.
"""
import re
import sys
from collections import defaultdict
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
TEST = re.compile(r"(^|[/_])(tests?|bench)[/_.]")
PROGRAM = re.compile(r"(apps|gui)/")
ENGINE_INSIDE = re.compile(r"engine/(?!api/|base/)")

folder_of = {}  # target -> the folder that defines it
target_of = {}  # source file that a target names -> that target
links = defaultdict(set)  # target -> all that it links
passed_on = defaultdict(set)  # target -> the links that its users get too


def files(pattern):
    tops = [top for top in ROOT.iterdir() if (top / "CMakeLists.txt").exists()]
    paths = (path.relative_to(ROOT) for top in tops for path in top.rglob(pattern))
    return sorted(path for path in paths if not TEST.search(str(path)))


def read_targets(cmake_file):
    text = re.sub(r"#.*", "", (ROOT / cmake_file).read_text())
    for command, target, rest in re.findall(r"(\w+)\(\s*(\w+)([^()]*)\)", text):
        if command in ("quellex_room", "add_library", "add_executable"):
            folder_of[target] = cmake_file.parent
            target_of.update({cmake_file.parent / word: target for word in rest.split()})
        if command in ("quellex_room", "target_link_libraries"):
            words = rest.split("TEST_LINKS")[0]
            links[target].update(words.split())
            passed_on[target].update(re.sub(r"(?s)PRIVATE.*?(PUBLIC|INTERFACE|$)", "", words).split())


def below(target):
    found, waiting = set(), set(links[target])
    while waiting:
        found |= waiting
        waiting = set().union(*(passed_on[link] for link in waiting)) - found
    return found & folder_of.keys()


def room_of(path):
    return next((folder for folder in path.parents if folder in folder_of.values()), None)


def faults(path):
    room = room_of(path)
    targets = [target_of[path]] if path in target_of else [t for t in folder_of if folder_of[t] == room]
    allowed = {room} | {folder_of[link] for target in targets for link in below(target)}
    for header in re.findall(r'(?m)^#include "(.+/.+)"', (ROOT / path).read_text()):
        if not (ROOT / header).exists():
            continue  # a library's
        if PROGRAM.match(str(path)) and ENGINE_INSIDE.match(header):
            yield f"{path}: includes {header}, but a program reaches the engine through engine/api"
        elif room_of(Path(header)) not in allowed:
            yield f"{path}: includes {header}, which is not below it"


def main():
    for cmake_file in files("CMakeLists.txt"):
        read_targets(cmake_file)
    found = [f"{target} links what links it" for target in folder_of if target in below(target)]
    found += [fault for path in files("*.h") + files("*.cpp") for fault in faults(path)]
    if found:
        sys.exit("\n".join(found))


main()
