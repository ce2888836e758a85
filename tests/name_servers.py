"""Name servers for whole-program tests: the real NSD, and one that does as a test tells it."""

import os
import shutil
import socket
import struct
import subprocess
import tempfile
import threading
import time

from ports import free_port

SOA = "@ SOA ns.test. admin.test. 1 60 60 60 60\n"


class Nsd:
    """NSD with these zones, each a name and the lines of its file behind the SOA. TTLs are 60."""

    def __init__(self, zones, address="127.0.0.1", port=None):
        self.address, self.port = address, port or free_port()
        self.server = f"{address}:{self.port}"
        self._folder = folder = tempfile.mkdtemp(prefix="quellex-nsd-")
        conf = (
            f'server: ip-address: {address}@{self.port} username: "" zonesdir: "{folder}" database: ""\n'
            f'  pidfile: "" zonelistfile: "{folder}/zones" xfrdfile: "" xfrdir: "{folder}"\n'
            f'  logfile: "{folder}/log" rrl-ratelimit: 0 ipv4-edns-size: 4096\n'
            "remote-control: control-enable: no\n"
        )
        for number, (name, lines) in enumerate(zones.items()):
            conf += f'zone: name: "{name}" zonefile: "{number}.zone"\n'
            with open(f"{folder}/{number}.zone", "w") as zone:
                zone.write("$TTL 60\n" + SOA + lines + "\n")
        with open(f"{folder}/nsd.conf", "w") as file:
            file.write(conf)
        nsd = shutil.which("nsd", path=os.environ["PATH"] + ":/usr/sbin")
        self._process = subprocess.Popen([nsd, "-d", "-c", f"{folder}/nsd.conf"])
        self._await_answer()

    def _await_answer(self):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as probe:
            probe.settimeout(0.05)
            deadline = time.monotonic() + 30
            while self._process.poll() is None and time.monotonic() < deadline:
                probe.sendto(struct.pack(">6HxHH", 1, 0, 1, 0, 0, 0, 6, 1), (self.address, self.port))
                try:
                    return probe.recv(512)
                except socket.timeout:
                    pass
        self.close()
        raise RuntimeError("nsd did not start")

    def close(self):
        self._process.terminate()
        self._process.wait()
        shutil.rmtree(self._folder, ignore_errors=True)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()


class Relay:
    """Stands in front of a name server, notes each query, and hands on the reply `delay` seconds late.
    While `silent` it hands on nothing."""

    def __init__(self, behind, delay=0):
        self.delay, self.silent, self.queries = delay, False, []
        self._behind = (behind.address, behind.port)
        self._socket = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self._socket.bind(("127.0.0.1", 0))
        self._socket.settimeout(0.05)
        self.server = "%s:%d" % self._socket.getsockname()
        self._open = True
        self._threads = [threading.Thread(target=self._serve)]
        self._threads[0].start()

    def ask(self, query):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as onward:
            onward.settimeout(10)
            onward.sendto(query, self._behind)
            return onward.recv(65535)

    def _serve(self):
        while self._open:
            try:
                query, client = self._socket.recvfrom(4096)
            except socket.timeout:
                continue
            self.queries.append(query)
            if not self.silent:
                self._threads.append(threading.Timer(self.delay, self._socket.sendto, (self.ask(query), client)))
                self._threads[-1].start()

    def close(self):
        self._open = False
        for thread in self._threads:
            thread.join()
        self._socket.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()
