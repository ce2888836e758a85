"""What the web-mail gateway costs: python3 bench/webmail_bench.py, after a release build.

Compares with curl, asking the same Apache httpd and the same service behind it.
"""

import subprocess

from relay_clients import Client, milliseconds, timed
from webmail_service import PASSWORD, Service, front_of, gateway

ANN, BOB = "ann@first.test", "bob@first.test"
LINE = b"x" * 78 + b"\r\n"
SMALL, LARGE = (b"Subject: a\r\nX-Fake-Score: 10\r\n\r\n" + LINE * lines for lines in (125, 625_000))


def curl(user, *arguments):
    command = ["curl", "-sf", "--digest", "-u", f"{user}:{PASSWORD}", "-b", "session=" + user.encode().hex()]
    return timed(lambda: subprocess.run([*command, *arguments], stdout=subprocess.DEVNULL, check=True))


def login(user):
    return Client(relay.relay_port, user.replace("@", "#"), PASSWORD)


inboxes = {ANN: {"small": SMALL, "large": LARGE}, BOB: dict.fromkeys(range(10_000), SMALL)}
with Service(inboxes) as service, front_of(service) as apache, gateway(apache.host) as relay:
    client = login(ANN)
    scoring = milliseconds(lambda: timed(lambda: relay.ask("qx_score3", qx_msg=SMALL.decode())))
    direct = curl(ANN, *[apache.url("/folders/in/small")] * 1000)
    through = timed(lambda: [client.fetch(1) for _ in range(1000)])
    print(f"10 KB message: curl {direct:.3f} ms, scoring {scoring:.3f} ms, through the proxy {through:.3f} ms: "
          f"{(through - scoring) / direct:.2f} times")

    listing = curl(BOB, "-X", "PROPFIND", apache.url("/folders/in/"))
    print(f"inbox of 10,000: curl lists it in {listing:.3f} s, the login takes {timed(lambda: login(BOB)):.3f} s")

    before = relay.memory("VmRSS")
    client.fetch(2)
    client.fetch(1)
    print(f"{len(LARGE) / 1e6:.0f} MB message: at most {(relay.memory('VmHWM') - before) / 1e3:.0f} MB more memory, "
          f"afterwards {(relay.memory('VmRSS') - before) / 1e3:.1f} MB")
