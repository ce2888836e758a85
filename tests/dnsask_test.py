"""The engine's DNS client and its resolver against real name servers, through dnsask."""

import http.server
import os
import struct
import subprocess
import tempfile
import threading
import time
import unittest

from name_servers import Nsd, Relay
from ports import free_port

DNSASK = os.path.join(os.environ["QUELLEX_BIN"], "dnsask")
SYSTEM_PYTHON = "/usr/bin/python3"  # the one that has dnspython

MANY_TEXTS = "".join(f'many.test. TXT "verification-{i}={"x" * 60}"\n' for i in range(30))
ZONE = f"""
. NS ns.test.
ns.test. A 127.0.0.1
example.org. A 192.0.2.1
example.org. A 192.0.2.2
example.org. AAAA 2001:db8::1
example.org. MX 10 mail.example.org.
example.org. MX 20 backup.example.net.
example.org. TXT "v=spf1 " "-all"
mail.example.org. A 192.0.2.25
www.example.org. CNAME alias.example.org.
alias.example.org. CNAME example.org.
dangling.example.org. CNAME nowhere.example.org.
old.test. DNAME example.org.
ring1.test. CNAME ring2.test.
ring2.test. CNAME ring1.test.
_smtp._tcp.example.org. SRV 1 2 25 mail.example.org.
1.2.0.192.in-addr.arpa. PTR mail.example.org.
brief.test. 1 A 192.0.2.3
{MANY_TEXTS}many.test. TXT "v=spf1 -all"
"""
TYPE_NAMES = {1: "A", 2: "NS", 5: "CNAME", 12: "PTR", 15: "MX", 16: "TXT", 38: "AAAA"}
QUESTIONS = [
    (1, "example.org"), (38, "example.org"), (15, "example.org"), (16, "example.org"), (2, "."),
    (5, "www.example.org"), (12, "1.2.0.192.in-addr.arpa"), (1, "www.example.org"), (15, "WWW.Example.org"),
    (1, "mail.old.test"), (16, "many.test"), (1, "missing.example.org"), (15, "mail.example.org"),
    (1, "dangling.example.org"), (2, "www.example.org"),
]  # fmt: skip
WORDS = " ".join(f"{kind}:{name}" for kind, name in QUESTIONS)


class Engine:
    """A running dnsask."""

    def __init__(self, folder, *arguments):
        self.process = subprocess.Popen(
            [DNSASK, folder, *arguments], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True
        )

    def ask(self, words):
        print(words, file=self.process.stdin, flush=True)
        return [tuple(self.process.stdout.readline().rstrip("\n").split("\t")) for _ in words.split()]

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.process.communicate(timeout=60)
        assert self.process.returncode == 0


def raw(*arguments):
    return subprocess.run([DNSASK, "--raw", *arguments], capture_output=True, text=True, timeout=60).stdout


class DnsAsk(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.nsd = cls.enterClassContext(Nsd({".": ZONE}))

    def setUp(self):
        self.folder = self.enterContext(tempfile.TemporaryDirectory())
        self.cache_file = os.path.join(self.folder, "qxdns.bin")
        self.relay = self.enterContext(Relay(self.nsd))

    def engine(self, *arguments, seconds=20, **options):
        # Without statistics no query is repeated early, however busy the machine is.
        options = {"dnscache_dns_server": self.relay.server, "dnscache_bsc_size": 0, **options}
        with open(os.path.join(self.folder, "quellex.conf"), "w") as file:
            file.writelines(f"{name} = {value}\n" for name, value in options.items())
        return Engine(self.folder, str(seconds), *arguments)

    def kdig(self, kind, name):
        """In the form of the engine's answers."""
        command = ["kdig", "@127.0.0.1", "-p", str(self.nsd.port), "+noall", "+answer", "+bufsize=4096"]
        lines = subprocess.check_output([*command, name, TYPE_NAMES[kind]], text=True).splitlines()
        data = [line.split(None, 4)[4] for line in lines if line.split()[3:4] == [TYPE_NAMES[kind]]]
        if kind == 16:
            return "".join(text[1:-1].replace('" "', "") for text in data)
        return " ".join(f"[{text}]" if kind == 38 else text.split()[-1].rstrip(".").lower() for text in data)

    def assert_like_kdig(self, answers):
        for (kind, name), (state, _, text) in zip(QUESTIONS, answers, strict=True):
            expected = self.kdig(kind, name)
            with self.subTest(kind=kind, name=name):
                self.assertEqual(state, "1")
                # The cache has an order of its own.
                self.assertCountEqual(*((text, expected) if kind == 16 else (text.split(), expected.split())))

    def test_answers_like_kdig_and_asks_only_once_also_after_a_restart(self):
        with self.engine() as engine:
            self.assert_like_kdig(engine.ask(WORDS))
            sent = len(self.relay.queries)
            again = engine.ask(WORDS)
        with self.engine() as engine:
            self.assertEqual(engine.ask(WORDS), again)
        self.assert_like_kdig(again)
        self.assertEqual({cached for _, cached, _ in again}, {"1"})
        self.assertEqual(len(self.relay.queries), sent)

    def test_a_servers_address_said_unasked_answers_nothing(self):
        unasked = ". NS 2.0.0.127.bl.test.\n2.0.0.127.bl.test. A 127.0.0.2\nspf.test. TXT \"v=spf1 -all\""
        with Nsd({".": unasked}) as nsd, Relay(nsd) as relay, self.engine(dnscache_dns_server=relay.server) as engine:
            self.assertEqual(engine.ask("16:spf.test"), [("1", "0", "v=spf1 -all")])
            self.assertIn(b"\x7f\0\0\2", relay.ask(relay.queries[0]))
        with self.engine("--cache-only") as engine:
            self.assertEqual(engine.ask("16:spf.test 1:2.0.0.127.bl.test 2:."),
                             [("1", "1", "v=spf1 -all"), ("0", "0", ""), ("0", "0", "")])

    def test_asks_again_when_the_ttl_is_over(self):
        with self.engine() as engine:
            engine.ask("1:brief.test")
            start = time.monotonic()
            while engine.ask("1:brief.test")[0][1] == "1":
                self.assertLess(time.monotonic() - start, 10)
                time.sleep(0.05)
        self.assertEqual(len(self.relay.queries), 2)

    def test_odd_questions_leave_the_others_alone(self):
        with self.engine() as engine:
            self.assertEqual(
                engine.ask(f"1:{'x' * 300} 12:192.0.2.1 12:nonsense 33:_smtp._tcp.example.org 1:ring1.test"),
                [("2", "0", ""), ("1", "0", "mail.example.org"), ("2", "0", ""), ("1", "0", ""), ("0", "0", "")],
            )

    def test_an_engine_that_needs_no_server_starts_nothing(self):
        with self.engine() as engine:
            self.assertEqual(engine.ask("1:a.invalid 1:192.0.2.7"), [("1", "0", ""), ("1", "0", "192.0.2.7")])
        self.assertFalse(os.path.exists(self.cache_file))
        with self.engine("--cache-only") as engine:
            self.assertEqual(engine.ask("1:example.org"), [("0", "0", "")])
        self.assertEqual(self.relay.queries, [])

    def test_a_cache_that_is_off_gives_nothing_and_leaves_its_file(self):
        with self.engine() as engine:
            engine.ask("1:mail.example.org")
        before = os.stat(self.cache_file)
        with self.engine(enable_dnscache="no") as engine:
            for _ in range(2):
                self.assertEqual(engine.ask("1:mail.example.org"), [("1", "0", "192.0.2.25")])
        self.assertEqual(len(self.relay.queries), 3)
        self.assertEqual(os.stat(self.cache_file).st_ino, before.st_ino)

    def test_the_tunnel_gives_the_same_answers(self):
        relay, paths = self.relay, []

        class Tunnel(http.server.BaseHTTPRequestHandler):
            def do_POST(self):
                request, response = self.rfile.read(int(self.headers["Content-Length"])), b""
                while request:
                    kind, size = struct.unpack_from("<II", request)
                    item, request = request[: 8 + size], request[8 + size :]
                    name = b"".join(bytes([len(label)]) + label for label in item[8:].split(b".") if label)
                    query = struct.pack(">6H", 1, 256, 1, 0, 0, 1) + name + struct.pack(">xHH", kind, 1)
                    reply = relay.ask(query + struct.pack(">xHH6x", 41, 4096))
                    response += item + struct.pack("<I", len(reply)) + reply
                paths.append(self.path)
                self.wfile.write(b"HTTP/1.0 200 OK\r\n\r\n" + response)

        with http.server.HTTPServer(("127.0.0.1", 0), Tunnel) as server:
            threading.Thread(target=server.serve_forever, args=(0.01,)).start()
            self.addCleanup(server.shutdown)
            with open(os.open(f"{self.folder}/site.conf", os.O_CREAT | os.O_WRONLY, 0o600), "w") as site:
                site.write(f"tunnel_host = 127.0.0.1:{server.server_port}\n")
            with self.engine("--tunnel") as engine:
                self.assert_like_kdig(engine.ask(WORDS))
                self.assert_like_kdig(engine.ask(WORDS))
        self.assertEqual((paths, relay.queries), (["/resolve2"], []))

    def test_prints_a_whole_reply(self):
        lines = raw("", "15", "www.example.org", self.nsd.server).splitlines()
        self.assertEqual(lines[1], ";; flags: qr rd;; QUERY: 1, ANSWER: 4, AUTHORITY: 1, ADDITIONAL: 2")
        self.assertIn("example.org.\t\t60\tIN\tMX\t10 mail.example.org.", lines)
        self.assertEqual(lines[-1], "result 0")
        self.assertTrue(raw("", "1", "missing.test", self.nsd.server).endswith("60 60 60 60\nresult -4\n"))
        self.relay.silent = True
        self.assertEqual(raw("timeout:0.01", "1", "example.org", self.relay.server), "result -2\n")

    def test_tells_how_a_server_did(self):
        self.assertRegex(
            raw("bsc_size:10 timeout:20", "1", "example.org", self.nsd.server),
            rf";; {self.nsd.server}: sent 1, answered 1, timed out 0, \d+ ms\nresult 0\n$",
        )
        self.relay.silent = True
        self.assertEqual(
            raw("bsc_size:10 timeout:0.01 attempts:1", "1", "example.org", self.relay.server),
            f";; {self.relay.server}: sent 1, answered 0, timed out 1\nresult -2\n",
        )

    def test_dnspython_reads_a_query(self):
        raw("", "16", r"a\.b.example.org", self.relay.server)
        script = "import dns.message, sys; m = dns.message.from_wire(sys.stdin.buffer.read()); print(*m.question, m.payload)"
        read = subprocess.check_output([SYSTEM_PYTHON, "-c", script], input=self.relay.queries[0])
        self.assertEqual(read, b"a\\.b.example.org. IN TXT 4096\n")

    def test_iterates_over_three_servers(self):
        addresses = ["127.0.0.2", "127.0.0.3", "127.0.0.4"]
        port = free_port()
        zones = [
            {".": ". NS root.\nroot. A 127.0.0.2\norg. NS ns.org.\nns.org. A 127.0.0.3\nnet. NS ns.example.org."},
            {"org.": "@ NS ns\nns A 127.0.0.3\nexample NS ns.example\nns.example A 127.0.0.4\nfar CNAME host.net."},
            {"example.org.": "@ NS ns\nns A 127.0.0.4\nwww A 192.0.2.1", "net.": "@ NS ns.example.org.\nhost A 192.0.2.9"},
        ]
        for address, zone in zip(addresses, zones):
            self.enterContext(Nsd(zone, address, port))
        for kind, name, expected in [
            ("1", "www.example.org", "www.example.org.\t60\tIN\tA\t192.0.2.1\n"),
            ("1", "far.org", "CNAME\thost.net.\nhost.net.\t\t60\tIN\tA\t192.0.2.9\n"),
            ("1", "missing.example.org", "result -4"),
            ("15", "www.example.org", "result -5"),
        ]:
            self.assertIn(expected, raw("--iterate", f"port:{port}", kind, name, addresses[0]))


if __name__ == "__main__":
    unittest.main()
