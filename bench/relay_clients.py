"""What the benchmarks of the mail proxy share. Import it first: it shows the way to tests/ and the build."""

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


class Client:
    """Fetches messages and looks only for their end."""

    def __init__(self, port, user, password="secret"):
        self.connection = socket.create_connection(("127.0.0.1", port), PATIENCE)
        self.connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.buffer = bytearray(1 << 20)
        self.connection.recv(1000)
        for command in (f"USER {user}\r\n", f"PASS {password}\r\n"):
            self.connection.sendall(command.encode())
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


def milliseconds(call, rounds=1000):
    return 1000 * statistics.median(call() for _ in range(rounds))


def timed(call):
    start = time.perf_counter()
    call()
    return time.perf_counter() - start
