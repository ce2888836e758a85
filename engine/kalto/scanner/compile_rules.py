"""compile_rules.py TABLE OUTPUT: makes one automaton of the built-in rules, as tables for rule_table.cpp.

The automaton can't look at what stands beside a match. So a word boundary is one real character, and an
end of line is a real line break.
"""

import json
import re
import string
import sys

# In the order of the table: the part, its number of entries, the id of its first rule, and its header field.
PARTS = [
    ("BODY", 1101, 18523, ""), ("SUBJECT", 422, 33883, ""), ("FROM", 108, 21595, ""),
    ("XMIMEOLE", 1, 12289, "X-MimeOLE"), ("XMAILER", 14, 12290, "X-Mailer"),
    ("MIMECNTYPE", 2, 12304, "Mime-Content-Type"), ("TO", 6, 12306, "To"),
    ("XMSHASATTACH", 1, 12312, "X-MS-Has-Attach"), ("MIMECNDISPFN", 36, 12313, "Mime-Content-Disposition-Filename"),
    ("MIMECNNAME", 3, 12349, "Mime-Content-Name"), ("DATE", 2, 12352, "Date"),
    ("MIMECNDISP", 2, 12354, "Mime-Content-Disposition"), ("CC", 2, 12356, "Cc"), ("REPLYTO", 2, 12358, "Reply-To"),
    ("MIMECNTRENC", 2, 12360, "Mime-Content-Transfer-Ecoding"), ("XMSMAILPR", 1, 12362, "X-MSMail-Priority"),
    ("USERAGENT", 2, 12363, "User-Agent"), ("XORIGIP", 1, 12365, "X-Originating-IP"),
    ("PRECEDENCE", 1, 12366, "Precedence"), ("LISTPOST", 1, 12367, "List-Post"), ("LISTHELP", 2, 12368, "List-Help"),
    ("LISTSUBSCR", 1, 12370, "List-Subscribe"), ("XMAILMANVER", 1, 12371, "X-Mailman-Version"),
    ("XINFO", 1, 12372, "X-Info"), ("DELIVEREDTO", 1, 12373, "Delivered-To"),
    ("XSENDER", 1, None, ""),  # no rule: the ids behind it are one less than their place says
    ("XHABEASSWE3", 1, 12374, "X-Habeas-SWE-3"), ("CNCLASS", 1, 12375, "Content-Clas"), ("SENDER", 2, 12376, "Sender"),
]
FIRST_OF_ITS_PART = 21653  # of rules that match the same text, otherwise the earlier wins

ALL = frozenset(range(256))
SPACE = frozenset(b" \t\r\n")
BOUNDARY = SPACE | frozenset(string.punctuation.encode()) - frozenset(b"[]")
NO_WORD = BOUNDARY - frozenset(b"-")
DIGIT = frozenset(string.digits.encode())
ESCAPES = {"b": BOUNDARY, "s": SPACE, "S": ALL - SPACE, "d": DIGIT, "D": ALL - DIGIT, "W": NO_WORD, "w": ALL - NO_WORD,
           "t": frozenset(b"\t"), "r": frozenset(b"\r"), "n": frozenset(b"\n")}
PIECE = re.compile(r"\(\?:|\\.|\[\^?(?:\\.|[^]])+]|\{\d+,?\d*}|.")
COUNTS = {"?": (0, 1), "*": (0, None), "+": (1, None)}


def bytes_of(piece):
    if piece == ".":
        return ALL - frozenset(b"\n")
    if piece[0] == "\\":
        return ESCAPES.get(piece[1]) or frozenset(piece[1].encode())
    if len(piece) == 1:
        return frozenset([ord(piece)])
    members = frozenset()
    for item in re.findall(r"\\.|.-.|.", piece[1:-1].removeprefix("^")):
        members |= frozenset(range(ord(item[0]), ord(item[2]) + 1)) if len(item) == 3 else bytes_of(item.replace(".", "\\.", len(item) == 1))
    return ALL - members if piece[1] == "^" else members


def parse(pieces):
    """Takes alternatives off the list. Each is a list of (what, least, most); what is a set of bytes or alternatives."""
    alternatives = [[]]
    while pieces and (piece := pieces.pop(0)) != ")":
        sequence = alternatives[-1]
        if piece == "|":
            alternatives.append([])
        elif piece in COUNTS:
            sequence[-1] = (sequence[-1][0], *COUNTS[piece])
        elif re.fullmatch(r"\{.+}", piece):
            numbers = piece[1:-1].split(",")
            sequence[-1] = (sequence[-1][0], int(numbers[0]), int(numbers[-1]) if numbers[-1] else None)
        elif piece == "$":
            sequence.append((parse(["\\r", "?", "\\n"]), 1, 1))
        else:
            sequence.append((parse(pieces) if piece in ("(", "(?:") else bytes_of(piece), 1, 1))
    return alternatives


class Node:
    """A state of the automaton that may be in several at once."""

    def __init__(self):
        self.steps, self.jumps, self.accepts = [], [], None

    def jump(self, target=None):
        self.jumps.append(target or Node())
        return self.jumps[-1]

    def append(self, what):
        """Returns the state behind it."""
        end = Node()
        if isinstance(what, frozenset):
            self.steps.append((what, end))
            return end
        for sequence in what:
            node = self.jump()
            for item in sequence:
                node = node.repeat(*item)
            node.jump(end)
        return end

    def repeat(self, what, least, most):
        node, end = self, Node()
        for _ in range(least):
            node = node.append(what)
        if most is None:
            node = node.jump()
            node.append(what).jump(node)
        for _ in range((most or least) - least):
            node.jump(end)
            node = node.append(what)
        return node.jump(end)


def closure(nodes):
    found, waiting = set(), list(nodes)
    while waiting:
        if (node := waiting.pop()) not in found:
            found.add(node)
            waiting += node.jumps
    return frozenset(found)


def read_table(path):
    """Gives the texts of all entries, and for each part with rules its field and its first states."""
    with open(path, encoding="ascii") as file:
        written = dict(line.rstrip("\n").split(" ", 1) for line in file if line[0].isdigit())
    texts, parts = [], []
    for part, count, first_id, field in PARTS:
        anywhere, at_line_start = [], []
        for offset in range(count):
            place = str(len(texts) + 1)
            texts.append(written.get(place, f"{part}:(?!){place}"))
            assert texts[-1].startswith(part + ":"), f"entry {place} belongs to {part}"
            if place not in written or first_id is None:
                continue
            pieces = PIECE.findall(texts[-1].partition(":")[2])
            anchored, gives_back, rule = pieces[0] == "^", pieces[-1] == "$", first_id + offset
            start = Node()
            start.append(parse(pieces[anchored:])).accepts = (rule != FIRST_OF_ITS_PART, rule, gives_back)
            at_line_start.append(start)
            anywhere += [] if anchored else [start]
        if first_id:
            parts.append((field, closure(anywhere), closure(at_line_start)))
    return texts, parts


def main(table, output):
    texts, parts = read_table(table)
    states = [frozenset()]  # 0: nothing can match any more
    numbers = {states[0]: 0}

    def number(state):
        if state not in numbers:
            numbers[state] = len(states)
            states.append(state)
        return numbers[state]

    starts = [f"{{{json.dumps(field.lower())}, {number(anywhere)}, {number(line)}}}" for field, anywhere, line in parts]
    rows = []
    for state in states:  # grows while it is walked
        steps = [step for node in state for step in node.steps]
        rows.append([number(closure(end for members, end in steps if byte in members)) for byte in range(256)])
    columns = list(dict.fromkeys(zip(*rows)))  # bytes that no rule tells apart share one
    accepts = [min((node.accepts for node in state if node.accepts), default=(0, 0, 0)) for state in states]

    def braces(items):
        return "{" + ",".join(map(str, items)) + "}"

    with open(output, "w", encoding="ascii") as file:
        print(f"constexpr std::string_view kTexts[] = {braces(json.dumps(text) + 'sv' for text in texts)};", file=file)
        print(f"constexpr kalto_condition kConditions[] = {braces(starts)};", file=file)
        print(f"constexpr uint8_t kColumn[] = {braces(columns.index(column) for column in zip(*rows))};", file=file)
        print(f"constexpr uint16_t kNext[][{len(columns)}] = {braces(map(braces, zip(*columns)))};", file=file)
        print(f"constexpr Accept kAccepts[] = {braces(braces([rule, int(back)]) for _, rule, back in accepts)};", file=file)


main(*sys.argv[1:])
