#!/usr/bin/env python3
"""Writes the kit's fixed tables: make_tables.py TABLE > FILE.inc

They are made at build time from the packages unicode-data and publicsuffix and
from Python's own lists of HTML entities and Unicode forms. That is simpler than keeping 300 KB of
numbers in the repository, and the suffixes stay as fresh as the system.
"""
import html.entities
import re
import sys
import unicodedata

UNICODE = "/usr/share/unicode/"
SUFFIXES = "/usr/share/publicsuffix/public_suffix_list.dat"

# The order is that of zendo_char_category.
CATEGORIES = ("Cc Cf Cn Co Cs Ll Lm Lo Lt Lu Mc Me Mn Nd Nl No Pc Pd Pe Pf Pi Po Ps Sc Sk Sm So "
              "Zl Zp Zs").split()
UNASSIGNED = CATEGORIES.index("Cn")

# Suffixes under which names were registered and that the public list no longer has.
OLD_SUFFIXES = """
ac.is an ap.be co.be co.cc co.no co.nr co.tv com.be com.cd europa.eu.int gda.pl gdansk.pl gov.st gov.tv
krakow.pl lkd.co.im lodz.pl lublin.pl net.an net.cd net.mh org.cd poznan.pl rs.sr tel.no to.be torun.pl
wroc.pl xa.be
""".split()


def lines(path):
    with open(path, encoding="utf-8") as file:
        for line in file:
            line = line.split("#")[0].strip() if path.startswith(UNICODE) else line.strip()
            if line:
                yield line


def stages(name, kind, value):
    """Two stages: a page number for every 256 characters, then the pages."""
    pages, numbers = {}, []
    for start in range(0, 0x110000, 256):
        page = tuple(value(code) for code in range(start, start + 256))
        numbers.append(pages.setdefault(page, len(pages)))
    print(f"constexpr uint8_t {name}Page[] = {{{','.join(map(str, numbers))}}};")
    print(f"constexpr {kind} {name}[][256] = {{")
    for page in pages:
        print(f"{{{','.join(map(str, page))}}},")
    print("};")


def unicode():
    known = set()  # characters of Unicode 5.0 or earlier
    for line in lines(UNICODE + "DerivedAge.txt"):
        span, age = (field.strip() for field in line.split(";"))
        if float(age) <= 5.0:
            first, _, last = span.partition("..")
            known.update(range(int(first, 16), int(last or first, 16) + 1))

    category = bytearray([UNASSIGNED]) * 0x110000
    to_lower = {}
    first = None
    for line in lines(UNICODE + "UnicodeData.txt"):
        fields = line.split(";")
        code = int(fields[0], 16)
        span = [code]
        if fields[1].endswith("First>"):
            first = code
            continue
        if fields[1].endswith("Last>"):
            span = range(first, code + 1)
        for character in span:
            if character in known:
                category[character] = CATEGORIES.index(fields[2])
        if fields[13] and code in known and int(fields[13], 16) in known:
            to_lower[code] = int(fields[13], 16) - code

    stages("kCategory", "uint8_t", lambda code: category[code])
    stages("kLowerOffset", "int32_t", lambda code: to_lower.get(code, 0))


def shown():
    """What people see where a character shows nothing, or a plain letter or digit: look_alike.h tells the values."""
    INVISIBLE, ORNAMENT, LIGATURE = 1, 2, 3
    values = {}
    for line in lines(UNICODE + "DerivedCoreProperties.txt"):
        span, name = (field.strip() for field in line.split(";")[:2])
        if name == "Default_Ignorable_Code_Point":
            first, _, last = span.partition("..")
            values.update({code: INVISIBLE for code in range(int(first, 16), int(last or first, 16) + 1)})
    # Control characters, separators of lines, and notes and objects that are elsewhere: browsers show nothing.
    values.update({code: ORNAMENT for code in (*range(0x80, 0xA0), 0x2028, 0x2029, *range(0xFFF9, 0xFFFD))})

    # Marks that go with no letter only underline it or strike it through.
    accents = {mark for code in range(0x110000) for mark in unicodedata.normalize("NFD", chr(code))[1:]}
    for code in (*range(0x300, 0x370), 0x488, 0x489, *range(0x1AB0, 0x1B00), *range(0x1DC0, 0x1E00),
                 *range(0x20D0, 0x2100), *range(0xFE20, 0xFE30)):
        if chr(code) not in accents or code == 0x338:
            values.setdefault(code, ORNAMENT)

    enclosed = re.compile("(?:NEGATIVE (?:CIRCLED|SQUARED)|PARENTHESIZED) LATIN (CAPITAL|SMALL) LETTER ([A-Z])")
    values.update({code: LIGATURE for code in range(0xFB00, 0xFB07)})
    for code in range(0x250, 0x110000):
        letter = chr(code)
        plain = unicodedata.normalize("NFKC", letter)
        name = unicodedata.name(letter, "")
        if found := enclosed.fullmatch(name):
            plain = found[2] if found[1] == "CAPITAL" else found[2].lower()
        elif found := re.fullmatch("LATIN LETTER SMALL CAPITAL ([A-Z])", name):
            plain = found[1].lower()
        # Numbers in a circle or above the line are not written for others.
        is_number = plain.isdigit() and not re.match("<(font|wide)>", unicodedata.decomposition(letter))
        if re.fullmatch("[A-Za-z0-9]", plain) and not is_number:
            values.setdefault(code, ord(plain))
    stages("kShown", "uint8_t", lambda code: values.get(code, 0))
    leads = {chr(code).encode(errors="surrogatepass")[0] for code in values}
    print(f"constexpr uint8_t kShownLeads[] = {{{','.join(map(str, sorted(leads)))}}};")


def suffixes():
    names = set(OLD_SUFFIXES)
    for line in lines(SUFFIXES):
        if "END ICANN" in line:
            break
        if line.startswith(("//", "!")):
            continue
        names.add(line.removeprefix("*.").encode("idna").decode("ascii").lower())
    for name in sorted(names):
        print(f'"{name}",')


def entities():
    for name, code in sorted(html.entities.name2codepoint.items()):
        print(f'{{"{name}", {code}}},')


def browser_entities():
    """With one or two characters, and whether browsers read the name without its semicolon."""
    for name, text in sorted(html.entities.html5.items()):
        if name.endswith(";"):
            first, second = (*map(ord, text), 0)[:2]
            old = str(name[:-1] in html.entities.html5).lower()
            print(f'{{"{name[:-1]}", {first}, {second}, {old}}},')


def host_letters():
    """Other forms of letters, digits and dots in a host name, and what browsers read there."""
    for code in range(0x80, 0x110000):
        letter = chr(code)
        plain = unicodedata.normalize("NFKC", letter).lower().replace("\u3002", ".")
        selects_variant = unicodedata.name(letter, "").find("VARIATION SELECTOR") >= 0
        if re.fullmatch("[a-z0-9.-]+", plain) or selects_variant:
            print(f'{{"{letter}", "{"" if selects_variant else plain}"}},')
        # A letter and its accent, one behind the other.
        parts = unicodedata.decomposition(letter).split()
        if len(parts) == 2 and parts[0][0] != "<" and unicodedata.is_normalized("NFC", letter):
            print(f'{{"{"".join(chr(int(part, 16)) for part in parts)}", "{letter}"}},')


globals()[sys.argv[1]]()
