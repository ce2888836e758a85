#!/usr/bin/env python3
"""Writes the content of rule file 14, the profiles of the languages that the options window offers.

They come from the package libexttextcat-data, whose notice stands in languages-notice.txt.
"""
import pathlib
import sys

DATA = pathlib.Path("/usr/share/libexttextcat")
CODES = """af am ar be bg ca cs cy da de el en eo es et eu fa fi fr fy ga gd he hi hr hu hy id is it ja ka ko la lt lv
mr ms ne nl no pl pt qu rm ro ru sa sk sl sq sr sv sw ta th tl tr uk vi yi zh""".split()
OTHER_NAMES = {"no": ["nb", "nn"], "qu": ["quz"], "sr": ["sr-Cyrl", "sr-Latn"], "zh": ["zh-Hans", "zh-Hant"]}

lines = ["# " + line for line in pathlib.Path(__file__).with_name("languages-notice.txt").read_text().splitlines()]
for code in CODES:
    for name in OTHER_NAMES.get(code, [code]):
        ranked = (DATA / f"{name}.lm").read_text(encoding="utf-8").split("\n")
        lines.append("\t".join([code] + [line.split("\t")[0] for line in ranked if line]))
sys.stdout.buffer.write(("\n".join(lines) + "\n").encode())
