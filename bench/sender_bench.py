"""What SPF, DKIM and block lists cost a message: processor time with all answers cached, and the wait for a slow
and for a silent name server.

    QUELLEX_BIN=build/release/bin /usr/bin/python3 bench/sender_bench.py [LIBQXCORE_OF_ANOTHER_BUILD]
"""

import collections
import ctypes
import glob
import multiprocessing
import os
import select
import shutil
import socket
import statistics
import sys
import tempfile
import time
from concurrent.futures import ThreadPoolExecutor

ROOT = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..")
sys.path.insert(0, os.path.join(ROOT, "tests"))
from name_servers import Nsd, Relay
from sender_checks_test import BIN, delivered, key_line, signed

ALL_ON = {"rbl_list": "x.test,y.test", "dnsbl_list": "d.test", "enable_spf": "yes", "enable_all_spf": "yes",
          "enable_dkim": "yes",
          "rbl_threshold": "0:100"}
ZONE = key_line(1024) + key_line(2048) + 'example.net. TXT "v=spf1 ip4:192.0.2.0/24 -all"\n' + \
       'wide.example. TXT "v=spf1 ' + " ".join(f"include:i{n}.test" for n in range(8)) + ' -all"\n' + \
       "".join(f'i{n}.test. TXT "v=spf1"\n' for n in range(8))


class Engine:
    """With the example configuration."""

    def __init__(self, library=os.path.join(BIN, "..", "lib", "libqxcore.so"), **settings):
        self.folder, self.library = tempfile.TemporaryDirectory(), ctypes.CDLL(library)
        for file in glob.glob(f"{ROOT}/examples/conf/*"):
            shutil.copy(file, self.folder.name)
        with open(f"{self.folder.name}/quellex.conf") as conf:
            lines = [line for line in conf if line.split("=")[0].strip() not in settings]
        with open(f"{self.folder.name}/quellex.conf", "w") as conf:
            conf.writelines(lines + [f"{name} = {value}\n" for name, value in settings.items()])
        self.library.QX_constructor.restype = ctypes.c_void_p
        self.handle = ctypes.c_void_p(self.library.QX_constructor(b"bench", self.folder.name.encode()))
        self.library.QX_initialize(self.handle)

    def time(self, message, clock=time.perf_counter):
        """Milliseconds, and the result code."""
        header, body = message.split(b"\r\n\r\n", 1)
        score, start = ctypes.c_uint(), clock()
        result = self.library.QX_score(self.handle, header, body, 0, 0, 0, ctypes.byref(score))
        return (clock() - start) * 1000, result


def answer_late(listener, relay, delay):
    """The tests' Relay starts a thread for each reply, and on a busy machine that takes longer than all that is measured."""
    replies, due = {}, collections.deque()
    while True:
        if select.select([listener], [], [], max(due[0][0] - time.monotonic(), 0) if due else None)[0]:
            query, client = listener.recvfrom(4096)
            if query[2:] not in replies:
                replies[query[2:]] = relay.ask(query)[2:]
            due.append((time.monotonic() + delay, query[:2] + replies[query[2:]], client))
        while due and due[0][0] <= time.monotonic():
            listener.sendto(*due.popleft()[1:])


def letter():
    with open(os.path.join(ROOT, "README.md"), "rb") as prose:
        words = b"\r\n".join(line for line in prose.read().splitlines()
                             if line[:1].isalpha() and b"." not in line[:-1].replace(b". ", b""))
    links = b"".join(b"http://www.%s.com/\r\n" % name for name in (b"one", b"two", b"three", b"four"))
    return b"From: Ann <ann@example.org>\r\nTo: bob@example.net\r\nSubject: A letter\r\n\r\n" + links + (words * 9)[:3200] + b"\r\n"


with Nsd({".": ZONE}) as nsd:
    mail = delivered(signed(letter(), 2048, canonicalize=(b"relaxed", b"relaxed")))
    engines = {"off": Engine(), "all on": Engine(dnscache_dns_server=nsd.server, **ALL_ON)}
    engines.update({"other build": Engine(library) for library in sys.argv[1:]})
    times = {name: [] for name in engines}
    for _ in range(100):
        for name, engine in engines.items():
            times[name] += [engine.time(mail, time.thread_time)[0] for _ in range(20)]
    for name, spent in times.items():
        print(f"{len(mail)} bytes, {name}: {statistics.median(spent) * 1000:.0f} us")

    with Relay(nsd) as relay, socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as listener:
        listener.bind(("127.0.0.1", 0))
        slow = multiprocessing.Process(target=answer_late, args=(listener, relay, 0.1))
        slow.start()
        engine = Engine(dnscache_dns_server="%s:%d" % listener.getsockname(), enable_dnscache="no", **ALL_ON)
        twice = signed(signed(letter()), 2048)
        for name, sender in (("plain record", "a@example.net"), ("eight includes", "a@wide.example")):
            print(f"answers 100 ms late, {name}: {statistics.median(engine.time(delivered(twice, sender=sender))[0] for _ in range(9)):.0f} ms")
        slow.kill()
        with ThreadPoolExecutor(32) as threads:
            spent, results = zip(*threads.map(engine.time,
                                              [delivered(twice, address=f"192.0.2.{n}") for n in range(32)]))
        print(f"silent, 32 at once: {min(spent):.0f} to {max(spent):.0f} ms, results {set(results)}")
