#!/usr/bin/env python3
"""Writes the kit's fixed tables: make_tables.py TABLE > FILE.inc

They are made at build time from the packages unicode-data and publicsuffix, from the library ICU and
from Python's own lists of HTML entities and Unicode forms. That is simpler than keeping 300 KB of
numbers in the repository, and the suffixes stay as fresh as the system.
"""
import ctypes
import ctypes.util
import html.entities
import re
import string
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


# Pairs of small letters: one of another alphabet, and the Latin one that people read in its place in a word.
# Unicode's list of look-alikes goes by the exact shape and doesn't pair them.
TWINS = "βbεeζzηnκkμuτtχxωwвbкkмmнhпnтtьbґrӏlյj"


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


def leads(name, codes):
    """The bytes that these characters begin with."""
    found = {chr(code).encode(errors="surrogatepass")[0] for code in codes}
    print(f"constexpr uint8_t {name}[] = {{{','.join(map(str, sorted(found)))}}};")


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


def invisible():
    for line in lines(UNICODE + "DerivedCoreProperties.txt"):
        span, name = (field.strip() for field in line.split(";")[:2])
        if name == "Default_Ignorable_Code_Point":
            first, _, last = span.partition("..")
            yield from range(int(first, 16), int(last or first, 16) + 1)


def shown():
    """What people see in place of a character: itself (0), nothing, a blank, or a plain letter or digit.

    shown_text.cpp names the values.
    """
    INVISIBLE, ORNAMENT, LIGATURE = 1, 2, 3
    values = {code: INVISIBLE for code in invisible()}
    # Browsers show nothing for control characters, separators of lines, and the signs that stand for a note
    # or an object.
    values.update({code: ORNAMENT for code in (*range(0x80, 0xA0), 0x2028, 0x2029, *range(0xFFF9, 0xFFFD))})

    # Every kind of blank becomes a plain one, since rules look for plain blanks between words. The sign of
    # Braille without a dot looks like a blank, too.
    blanks = [code for code in range(0x80, 0x110000) if unicodedata.category(chr(code)) == "Zs"]
    values.update({code: ord(" ") for code in (*blanks, 0x2800)})

    # A mark that forms an accented letter with none only underlines a letter or strikes it through: people
    # read the letter without it.
    accents = {mark for code in range(0x110000) for mark in unicodedata.normalize("NFD", chr(code))[1:]}
    for code in (*range(0x300, 0x370), 0x488, 0x489, *range(0x1AB0, 0x1B00), *range(0x1DC0, 0x1E00),
                 *range(0x20D0, 0x2100), *range(0xFE20, 0xFE30)):
        if chr(code) not in accents or code in (0x307, 0x338):  # a dot, which an "i" has anyhow, and a stroke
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
        # A number in a circle or above the line, as in lists and footnotes, is no disguise of a plain one.
        is_number = plain.isdigit() and not re.match("<(font|wide)>", unicodedata.decomposition(letter))
        if re.fullmatch("[A-Za-z0-9]", plain) and not is_number:
            values.setdefault(code, ord(plain))
    stages("kShown", "uint8_t", lambda code: values.get(code, 0))
    leads("kShownLeads", values)


def twins():
    """The Latin letter, small or capital, that a letter of another alphabet, a digit or a sign looks like."""
    library = ctypes.util.find_library("icui18n") or sys.exit("the library ICU is missing")
    icu, version = ctypes.CDLL(library), library.rpartition(".")[2]
    create, read = (getattr(icu, f"uspoof_{call}_{version}") for call in ("open", "getSkeletonUTF8"))
    create.restype = ctypes.c_void_p
    status, plain = ctypes.c_int(), ctypes.create_string_buffer(100)
    checker = ctypes.c_void_p(create(ctypes.byref(status)))

    def skeleton(letter):
        text = letter.encode()
        length = read(checker, 0, text, len(text), plain, len(plain), ctypes.byref(status))
        if status.value > 0:  # also where nothing could be opened
            sys.exit(f"the library ICU fails with error {status.value}")
        return plain.raw[:length]

    latin = {skeleton(letter): letter for letter in string.ascii_uppercase + string.ascii_lowercase}
    own = dict(zip(TWINS[::2], TWINS[1::2]))

    def twin(letter):
        kind = unicodedata.category(letter)
        # Nobody takes a character that is as wide as a Chinese one for a Latin letter.
        if letter < "\u0180" or (kind[0] not in "LMN" and kind != "So") or unicodedata.east_asian_width(letter) in "FW":
            return "\0"
        is_latin = unicodedata.name(letter, "").startswith("LATIN")  # with an accent it is another letter
        base = letter if is_latin else unicodedata.normalize("NFD", letter)[0]
        if found := own.get(base) or latin.get(skeleton(base)):
            # Hebrew and Arabic have letters and digits that are a mere stroke. They are no disguise beside a
            # Latin word: the Hebrew "and" is such a letter, and has no blank behind it.
            is_stroke = found == "l" and unicodedata.bidirectional(letter) in ("R", "AL", "AN")
            return "\0" if is_stroke else "I" if found == "l" and letter.isupper() else found
        return twin(letter.lower()).upper() if letter.lower() != letter and len(letter.lower()) == 1 else "\0"

    values = {code: ord(twin(chr(code))) for code in range(0x110000) if not 0xD800 <= code < 0xE000}
    stages("kTwin", "uint8_t", lambda code: values.get(code, 0))
    leads("kTwinLeads", (code for code, value in values.items() if value))


def disguise():
    """What a character does in a Latin word, to tell disguised ones: disguised_words.cpp names the values."""
    ENDS_WORD, LATIN, CUTS_WORD, DRESSED, MARK = range(5)
    TAG_IN_WORD, SOFT_HYPHEN = "\x11", "\u00AD"
    thin_blanks = "\u2006\u2009\u200A\u202F\u205F"
    unseen = {TAG_IN_WORD, *thin_blanks, *map(chr, invisible())} - {SOFT_HYPHEN}
    # Honest mail has these right beside Latin words, so they end the word and disguise nothing.
    beside = ("CJK|HIRAGANA|KATAKANA|HANGUL|FULLWIDTH|HALFWIDTH|BOPOMOFO|IDEOGRAPHIC|MICRO SIGN|OHM SIGN|TRADE MARK"
              "|(THAI|LAO|KHMER|MYANMAR) (CHARACTER|LETTER|VOWEL)"  # written without blanks between words
              "|GREEK CAPITAL LETTER")  # Greek text messages take Latin capitals for all that look the same
    in_formulas = "αβγεθκμνχω"  # and in phonetic spelling, so they neither end nor disguise a word
    dressed = "(NEGATIVE )?(CIRCLED|SQUARED|PARENTHESIZED) LATIN (CAPITAL|SMALL) LETTER .$"

    def kind(letter):
        name, category = unicodedata.name(letter, ""), unicodedata.category(letter)
        if letter in unseen:
            return CUTS_WORD
        if letter in string.ascii_letters + string.digits:
            return LATIN
        if re.match("LATIN|MODIFIER|(FEMININE|MASCULINE) ORDINAL", name):
            return LATIN
        if letter < "\u0080" or re.match(beside, name):
            return ENDS_WORD
        if unicodedata.decomposition(letter).startswith("<font>") or re.match(dressed, name):
            return DRESSED
        if "COMBINING" in name or letter in in_formulas:
            return MARK
        is_sign = category in ("Nd", "So") and "\u0300" <= letter < "\u2190"
        return CUTS_WORD if category[0] in "LM" or is_sign else ENDS_WORD

    values = [kind(chr(code)) for code in range(0x110000)]
    stages("kDisguise", "uint8_t", values.__getitem__)
    leads("kDisguiseLeads", (code for code, value in enumerate(values) if value in (CUTS_WORD, DRESSED)))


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
    """Each name of a character reference, its one or two characters, and whether it needs no semicolon."""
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
