#!/usr/bin/env python3
"""How well the daemon tells foreign mail:

    QUELLEX_BIN=build/release/bin bench/languages.py HAM de=FOLDER es=FOLDER ...

HAM holds English mail, each other folder files of sayings as the fortune program has them, such as
Debian's fortunes-de. Those of 30 words or more are sent as mail.
"""
import collections
import re
import sys
from pathlib import Path

sys.path.insert(0, str(Path(__file__).parent.parent / "tests"))
from installation import Installation


def sayings(folder):
    for path in sorted(Path(folder).rglob("*")):
        if path.suffix == ".dat" or path.is_symlink() or path.is_dir() or path.parent.name == "off":  # ROT13
            continue
        for saying in path.read_bytes().split(b"\n%\n"):
            if len(saying.split()) >= 30:
                yield b"Content-Type: text/plain; charset=utf-8\n\n" + saying


def verdicts(home, mails):
    """How many are foreign, by the language that they are taken for."""
    with Installation(home_language_list=home) as quellex:
        quellex.add_starter_data(14)
        quellex.start_daemon()
        replies = (quellex.ask("qx_score3", qx_msg=mail[:20000].decode("latin-1")) for mail in mails)
        return collections.Counter(code for reply in replies for code in re.findall(r"\+20 language (\w+)", reply))


def main(ham, *languages):
    mails = [path.read_bytes() for path in Path(ham).iterdir()]
    foreign = verdicts("en", mails)
    print(f"English mail: {foreign.total()} of {len(mails)} foreign {foreign.most_common(8)}")
    for code, folder in (language.split("=") for language in languages):
        mails = list(sayings(folder))
        foreign, at_home = verdicts("en", mails), verdicts(code, mails)
        print(f"{code}: of {len(mails)} {foreign.total() / len(mails):.1%} are foreign to English, "
              f"{foreign[code] / len(mails):.1%} named rightly {foreign.most_common(4)}, "
              f"{at_home.total()} foreign to their own reader {at_home.most_common(4)}")


main(*sys.argv[1:])
