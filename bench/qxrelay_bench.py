"""What the mail proxy costs: python3 bench/qxrelay_bench.py, after a release build.

Compares fetching mail through qxrelay with fetching it from the same server directly. Scores come
from the real daemon with the engine of tests/fake_engine, and their time is shown apart.
"""

import os
import socket
import statistics
import sys
import time

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
BUILD = os.path.join(ROOT, "build", "release")
os.environ.setdefault("QUELLEX_BIN", os.path.join(BUILD, "bin"))
os.environ.setdefault("QUELLEX_FAKE_ENGINE", os.path.join(BUILD, "fake_engine"))
sys.path.insert(0, os.path.join(ROOT, "tests"))

from installation import PATIENCE  # noqa: E402
from mail_servers import Pop3Server  # noqa: E402
from qxrelay_test import Relay  # noqa: E402

HEADER = b"Subject: a\r\nX-Fake-Score: 10\r\n\r\n"
SMALL = HEADER + (b"x" * 78 + b"\r\n") * 125 + b".\r\n"
LARGE = HEADER + (b"x" * 78 + b"\r\n") * 650_000 + b".\r\n"
ROUNDS = 1000


class Client:
    """Fetches messages and looks only for their end."""

    def __init__(self, port, login):
        self.connection = socket.create_connection(("127.0.0.1", port), PATIENCE)
        self.connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.buffer = bytearray(1 << 20)
        self.connection.recv(1000)
        for command in (login, b"PASS secret\r\n"):
            self.connection.sendall(command)
            self.connection.recv(1000)

    def fetch(self, number):
        """Seconds until the first byte and until the last."""
        start = time.perf_counter()
        self.connection.sendall(b"RETR %d\r\n" % number)
        first, tail = None, b""
        while not tail.endswith(b"\r\n.\r\n"):
            count = self.connection.recv_into(self.buffer)
            first = first or time.perf_counter()
            tail = (tail + self.buffer[max(0, count - 5):count])[-5:]
        return first - start, time.perf_counter() - start


class StreamingServer(Pop3Server):
    """Sends the 20,000 bytes that a score needs, notes the time, and goes on a second later."""

    def send_message(self, connection, message):
        connection.sendall(b"+OK\r\n" + message[:20_000])
        self.sent = time.perf_counter()
        time.sleep(1)
        connection.sendall(message[20_000:])


def milliseconds(call, rounds=ROUNDS):
    return 1000 * statistics.median(call() for _ in range(rounds))


def timed(call):
    start = time.perf_counter()
    call()
    return time.perf_counter() - start


with Relay("pop3") as relay, Pop3Server([SMALL, LARGE]) as server, StreamingServer([LARGE]) as streaming:
    direct = Client(server.port, b"USER ann\r\n")
    proxied = Client(relay.relay_port, b"USER ann#127.0.0.1:%d\r\n" % server.port)
    scoring = milliseconds(lambda: timed(lambda: relay.ask("qx_score3", qx_msg=SMALL.decode())))
    without = milliseconds(lambda: direct.fetch(1)[1])
    through = milliseconds(lambda: proxied.fetch(1)[1])
    print(f"10 KB message: direct {without:.3f} ms, scoring {scoring:.3f} ms, through the proxy {through:.3f} ms: "
          f"{through - without - scoring:.3f} ms more")

    for name, client in (("direct", direct), ("through the proxy", proxied)):
        best = min(client.fetch(2)[1] for _ in range(5))
        print(f"{len(LARGE) / 1e6:.0f} MB message {name}: {len(LARGE) / 1e6 / best:.0f} MB/s")

    client = Client(relay.relay_port, b"USER ann#127.0.0.1:%d\r\n" % streaming.port)
    client.connection.sendall(b"RETR 1\r\n")
    received = b""
    while b"Subject" not in received:
        received += client.connection.recv(1000)
    print(f"first byte {1000 * (time.perf_counter() - streaming.sent):.1f} ms after the 20,000th arrived")
