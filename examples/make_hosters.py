"""Prints the starter lines of rule file 17.

The private section of the public suffix list names the services that give each user a host of their own.
One rule keeps that host's name, so that one user's pages don't speak for or against the others'.
"""

SUFFIXES = "/usr/share/publicsuffix/public_suffix_list.dat"
USERS_HOST = r"^(?:\w+://)?(?:[^/?]*@)?(?:www\.)?([^/?:\\]+)"

print("+,code,1," + USERS_HOST.replace("\\", "\\\\") + ",$1")
with open(SUFFIXES, encoding="utf-8") as file:
    private = file.read().partition("BEGIN PRIVATE DOMAINS")[2].splitlines()[1:]
names = (line.removeprefix("*.") for line in private if line and not line.startswith(("//", "!")))
for name in sorted({name.encode("idna").decode("ascii").lower() for name in names}):
    print(f"+,hosters,{name},1")
