"""What the mail proxy costs: python3 bench/qxrelay_bench.py, after a release build.

Compares fetching mail through qxrelay with fetching it from the same server directly. Scores come
from the real daemon with the engine of tests/fake_engine, and their time is shown apart.
"""

import time

from relay_clients import Client, milliseconds, timed
from mail_servers import Pop3Server
from qxrelay_test import Relay

HEADER = b"Subject: a\r\nX-Fake-Score: 10\r\n\r\n"
SMALL = HEADER + (b"x" * 78 + b"\r\n") * 125 + b".\r\n"
LARGE = HEADER + (b"x" * 78 + b"\r\n") * 650_000 + b".\r\n"


class StreamingServer(Pop3Server):
    """Sends the 20,000 bytes that a score needs, notes the time, and goes on a second later."""

    def send_message(self, connection, message):
        connection.sendall(b"+OK\r\n" + message[:20_000])
        self.sent = time.perf_counter()
        time.sleep(1)
        connection.sendall(message[20_000:])


with Relay("pop3") as relay, Pop3Server([SMALL, LARGE]) as server, StreamingServer([LARGE]) as streaming:
    direct = Client(server.port, "ann")
    proxied = Client(relay.relay_port, f"ann#127.0.0.1:{server.port}")
    scoring = milliseconds(lambda: timed(lambda: relay.ask("qx_score3", qx_msg=SMALL.decode())))
    without = milliseconds(lambda: direct.fetch(1)[1])
    through = milliseconds(lambda: proxied.fetch(1)[1])
    print(f"10 KB message: direct {without:.3f} ms, scoring {scoring:.3f} ms, through the proxy {through:.3f} ms: "
          f"{through - without - scoring:.3f} ms more")

    for name, client in (("direct", direct), ("through the proxy", proxied)):
        best = min(client.fetch(2)[1] for _ in range(5))
        print(f"{len(LARGE) / 1e6:.0f} MB message {name}: {len(LARGE) / 1e6 / best:.0f} MB/s")

    client = Client(relay.relay_port, f"ann#127.0.0.1:{streaming.port}")
    client.connection.sendall(b"RETR 1\r\n")
    received = b""
    while b"Subject" not in received:
        received += client.connection.recv(1000)
    print(f"first byte {1000 * (time.perf_counter() - streaming.sent):.1f} ms after the 20,000th arrived")
