"""Who really sent it: mail from Dovecot through proxy and daemon, with NSD and rbldnsd as name servers, and
python3-dkim and the cases of python3-spf as independent judges."""

import base64
import contextlib
import ctypes
import functools
import gzip
import importlib.util
import ipaddress
import itertools
import os
import poplib
import re
import shutil
import smtplib
import socket
import subprocess
import sys
import tempfile
import threading
import unittest
from concurrent.futures import ThreadPoolExecutor

SYSTEM_PYTHON = "/usr/bin/python3"
if not importlib.util.find_spec("dkim") and sys.executable != SYSTEM_PYTHON:
    os.execv(SYSTEM_PYTHON, [SYSTEM_PYTHON, *sys.orig_argv[1:]])

import dkim
import dns.message
import dns.rdtypes.ANY.TXT
import dns.rrset
import yaml

import name_servers
from dovecot import Dovecot
from installation import BIN, PATIENCE, Installation, free_port, wait_until
from mail_servers import SmtpServer
from name_servers import Nsd
from ports import listens

LETTER = b"From: Ann <ann@example.org>\r\nTo: bob@example.net\r\nSubject:  Hello\r\n there\r\n\r\n.A dot,  \r\n.\r\n..and a link: http://www.example.com/\r\n\r\n"
VERSION = ".full.2026.01.01.00.00.00"


def delivered(message=LETTER, address="192.0.2.7", sender="bounce@example.net", helo="mx.example.net"):
    return f"Return-Path: <{sender}>\r\nReceived: from {helo} (unknown [{address}]) by in.example.net\r\n".encode() + message


def system_program(name):
    return shutil.which(name, path=os.environ["PATH"] + ":/usr/sbin:/sbin")


def stop(process):
    process.terminate()
    process.wait()


@functools.cache
def key_pair(bits):
    """The private key, and the record of the public one."""
    private = subprocess.check_output(["openssl", "genrsa", "-traditional", str(bits)], stderr=subprocess.DEVNULL)
    public = subprocess.check_output(["openssl", "rsa", "-pubout", "-outform", "DER"], input=private,
                                     stderr=subprocess.DEVNULL)
    return private, "v=DKIM1; p=" + base64.b64encode(public).decode()


def key_line(bits):
    strings = " ".join(f'"{piece}"' for piece in re.findall(".{1,200}", key_pair(bits)[1]))
    return f"k{bits}._domainkey.example.org. TXT {strings}\n"


def signed(message=LETTER, bits=1024, **form):
    return dkim.sign(message, f"k{bits}".encode(), b"example.org", key_pair(bits)[0], **form) + message


def write_rule_file(folder, number, lines):
    with tempfile.NamedTemporaryFile("w") as text:
        text.write(lines)
        text.flush()
        subprocess.run([os.path.join(BIN, "qxdata"), "pack", text.name, f"{folder}/qx{number}.bin{VERSION}"],
                       check=True)


class Rbldnsd(contextlib.ExitStack):
    """Lists 192.0.2.7 in z.test."""

    def __enter__(self):
        folder, port = self.enter_context(tempfile.TemporaryDirectory()), free_port()
        os.chmod(folder, 0o755)
        with open(f"{folder}/list", "w") as file:
            os.chmod(file.name, 0o644)
            file.write("192.0.2.7\n")
        user = ["-u", "nobody"] if os.geteuid() == 0 else []
        process = subprocess.Popen([system_program("rbldnsd"), "-n", *user, "-b", f"127.0.0.1/{port}",
                                    f"z.test:ip4set:{folder}/list"],
                                   stdout=subprocess.PIPE, text=True)
        self.enter_context(process.stdout)
        self.callback(stop, process)
        next(line for line in process.stdout if "started" in line)
        self.server = f"127.0.0.1:{port}"
        return self


class Quellex(Installation):
    """Without rules, so that every mail starts at 50."""

    def __init__(self, name_server, **settings):
        self.relay_port = free_port()
        self.base = {"dnscache_dns_server": name_server.server, "livefeed": "no", "listen_port": self.relay_port,
                     "protocol": "pop3",
                     "add_scoring_summary": "yes", "rbl_timeout": PATIENCE, "scoring_timeout": PATIENCE, **settings}
        super().__init__()

    def configure(self, **settings):
        super().configure(**{**self.base, **settings})

    def start_both(self):
        self.start_daemon()
        self.start("qxrelay")
        wait_until(lambda: listens(self.relay_port), "qxrelay listens")

    def fetch(self, dovecot, message):
        """The reasons that the proxy wrote into the message, without their texts."""
        dovecot.deliver("ann", message)
        with contextlib.closing(poplib.POP3("127.0.0.1", self.relay_port, PATIENCE)) as client:
            client.user(f"ann#127.0.0.1:{dovecot.port}")
            client.pass_("secret")
            marked = b"\n".join(client.retr(1)[1]).decode()
            client.dele(1)
            client.quit()
        return reasons(re.search(r"X-Quellex-Summary: (.*(\n .*)*)", marked)[1].replace("\n", ""))

    def score(self, message):
        """The reasons of the daemon, asked directly."""
        reply = self.ask("qx_score3", qx_msg=message.decode("latin-1"))
        return reasons(re.search("<qx_summary>(.*)</qx_summary>", reply, re.S)[1])


def reasons(summary):
    found = re.sub(r" \([^)]*\)", "", summary).split(", ")
    return ", ".join(reason for reason in found if reason.split()[1] not in ("start", "cut", "learnt"))


class TheListsOnOffer(unittest.TestCase):
    """Those of the shipped settings, all switched on, with the answers that their keepers publish."""

    SENDERS = {"b.barracudacentral.org": ["127.0.0.2"], "bl.spamcop.net": ["127.0.0.2"],
               "bl.mailspike.net": ["127.0.0.2", "127.0.0.10", "127.0.0.11", "127.0.0.12"],
               "bl.spameatingmonkey.net": ["127.0.0.2"], "dnsbl-1.uceprotect.net": ["127.0.0.2"],
               "psbl.surriel.com": ["127.0.0.2"], "truncate.gbudb.net": ["127.0.0.2"],
               "sbl-xbl.spamhaus.org": ["127.0.0.2", "127.0.0.3", "127.0.0.4", "127.0.0.9"]}
    LINKS = {"black.uribl.com": ["127.0.0.2"], "uribl.spameatingmonkey.net": ["127.0.0.2"],
             "dbl.spamhaus.org": ["127.0.1.2", "127.0.1.4", "127.0.1.5", "127.0.1.6"]}
    ABUSED = {"dbl.spamhaus.org": ["127.0.1.102", "127.0.1.103", "127.0.1.104", "127.0.1.105", "127.0.1.106"]}  # good sites

    def test_they_mark_what_they_call_spam_and_each_is_asked_about_four_links(self):
        with open(os.path.join(os.path.dirname(__file__), "..", "examples", "conf", "quellex.conf")) as file:
            shipped = dict(re.findall(r"(?m)^(\w+) = (.+)$", file.read()))
        offered = [shipped[f"available_{key}"] for key in ("rbl_list", "dnsbl_list")]
        self.assertEqual([{row.split(":")[0] for row in rows.split(",")} for rows in offered],
                         [set(self.SENDERS), set(self.LINKS)])

        zone, cases, number = "", [], itertools.count(1)
        for lists, isSpam in ((self.SENDERS, True), (self.LINKS, True), (self.ABUSED, False)):
            for name, answers in lists.items():
                for answer in answers:
                    n = next(number)
                    address, site = f"198.51.100.{n}", f"site{n}.com"
                    kind, asked = ("rbl", address) if name in self.SENDERS else ("dnsbl", site)
                    label = f"{n}.100.51.198" if name in self.SENDERS else site
                    zone += f"{label}.{name}. A {answer}\n"
                    cases.append((address, site, f"+100 {kind} {asked}-{name}-{answer}" if isSpam else ""))

        with Nsd({".": zone}) as nsd, name_servers.Relay(nsd) as relay, \
                Quellex(relay, rbl_list=offered[0], dnsbl_list=offered[1],
                        dnsbl_max_ips=shipped["dnsbl_max_ips"]) as quellex:
            quellex.start_daemon()
            for address, site, expected in cases:
                mail = delivered(LETTER.replace(b"www.example.com", site.encode()), address)
                self.assertEqual(quellex.score(mail), expected)

            relay.queries.clear()
            links = "".join(f"http://www.shop{n}.com/\r\n" for n in range(4)).encode()
            quellex.score(delivered(LETTER + links.replace(b"shop0", b"example")))
            asked = {dns.message.from_wire(query).question[0].name.to_text() for query in relay.queries}
            sites = ["example.com", "shop1.com", "shop2.com", "shop3.com"]
            self.assertLessEqual({f"{site}.{name}." for site in sites for name in self.LINKS}, asked)


class ThroughTheProxy(unittest.TestCase):
    def test_each_check_shows_at_the_start_and_after_the_settings_changed(self):
        zone = ('7.2.0.192.z.test. A 127.0.0.2\n7.2.0.192.y.test. A 127.0.0.2\nexample.com.d.test. A 127.0.0.2\n'
                'example.net. TXT "verification=1"\nexample.net. TXT "v=spf1 redirect=_spf.example.net"\n'
                '_spf.example.net. TXT "v=spf1 mx:example.net include:i.test " "~all"\nexample.net. MX 1 mx.example.net.\n'
                'mx.example.net. A 198.51.100.1\ni.test. TXT "v=spf1 -ip4:192.0.2.7 +all"\n' + key_line(1024))
        spf = {"enable_spf": "yes", "enable_all_spf": "yes"}
        rows = [
            ({"approved_ip_list": "192.0.2.0/24", "blocked_ip_list": "192.0.2.7"}, "+0 list"),
            ({"blocked_ip_list": "192.0.2.7"}, "+100 list"),
            ({"blocked_ip_list": "192.0.2.7", "ignored_ip_list": "192.0.2.7"}, ""),
            ({"blocked_domain_list": "Example.com"}, "+100 link www.example.com"),
            ({"approved_domain_list": "example.com", "dnsbl_list": "d.test"}, "-100 link"),
            ({"spoofed_sender_list": "example.org:198.51.100.0/24:20"}, "+20 spoofed ann@example.org"),
            ({"blocked_country_list": "DE:15"}, "+15 country de"),
            ({"home_country_list": "fr"}, "+5 country de"),
            ({"rbl_list": "z.test:127.0.0.2:30,y.test:*:4"}, "+30 rbl 192.0.2.7-z.test-127.0.0.2"),
            ({"rbl_list": "z.test:*:3,y.test:*:4", "rbl_multi_hit": "yes"},
             "+3 rbl 192.0.2.7-z.test-127.0.0.2, +4 rbl 192.0.2.7-y.test-127.0.0.2"),
            ({"dnsbl_list": "d.test:*:25"}, "+25 dnsbl example.com-d.test-127.0.0.2"),
            ({"dnsbl_list": "d.test", "dnsbl_max_ips": 0, "enable_dnscache": "no"}, ""),
            (spf, "+5 spf softfail"),
            ({"enable_spf": "yes", "spf_list": "example.net:ff=33:v=spf1 include:i.test -all"}, "+33 spf fail"),
            ({**spf, "enable_dkim": "yes"}, "+5 spf softfail, -5 dkim dp example.org"),
            ({**spf, "enable_spf": "no"}, ""),
        ]
        mail = delivered(signed())
        with Nsd({".": zone}) as nsd, Dovecot({"ann": []}) as dovecot, Quellex(nsd,
                                                                               enable_country_training="no") as running:
            with gzip.open(os.path.join(running.conf, "qx5.bin" + VERSION), "wt") as countries:
                countries.write("3221225984,3221226239,DE\n")
            running.start_both()
            self.assertEqual(running.fetch(dovecot, mail), "")
            for settings, expected in rows:
                with self.subTest(settings), Quellex(nsd, **settings) as fresh:
                    shutil.copy(countries.name, fresh.conf)
                    fresh.start_daemon()
                    self.assertEqual(fresh.score(mail), expected)
                    if "enable_dnscache" not in settings:
                        running.configure(**settings)
                        self.assertEqual(running.fetch(dovecot, mail), expected)

    def test_rbldnsd_lists_the_sender(self):
        with Rbldnsd() as server, Dovecot({"ann": []}) as dovecot, Quellex(server, rbl_list="z.test:127.0.0.2:30",
                                                                           lbl_list="z.test:*:7") as quellex:
            quellex.start_both()
            self.assertEqual(quellex.fetch(dovecot, delivered()),
                             "+30 rbl 192.0.2.7-z.test-127.0.0.2, +7 lbl 192.0.2.7-z.test-127.0.0.2")
            self.assertEqual(quellex.fetch(dovecot, delivered(address="192.0.2.8")), "")

    def test_rule_files_name_spf_records_and_relays(self):
        with Nsd({".": ""}) as nsd, Quellex(nsd) as quellex:
            write_rule_file(quellex.conf, 15, "+,spf,example.net,4,ff=21,v=spf1 ip4:203.0.113.1 -all\n")
            write_rule_file(quellex.conf, 19, "+,igip,1,3405803777,3405803777\n")
            quellex.start_daemon()
            self.assertEqual(quellex.score(delivered(delivered(), address="203.0.113.1")), "+21 spf fail")

    def test_the_smtp_door_refuses_a_listed_peer_whatever_it_writes(self):
        if "IN_NAMESPACE" not in os.environ:  # a peer on loopback is private
            if subprocess.run(["unshare", "-rn", "true"]).returncode != 0:
                self.skipTest("no network namespaces here")
            ip = system_program("ip")
            script = f'{ip} link set lo up && {ip} address add 192.0.2.0/24 dev lo && exec "$@"'
            subprocess.run(["unshare", "-rn", "sh", "-c", script, "-", sys.executable, __file__,
                            self.id().split(".", 1)[1]],
                           env=dict(os.environ, IN_NAMESPACE="1"), check=True)
            return
        with Nsd({".": "7.2.0.192.z.test. A 127.0.0.2"}) as nsd, SmtpServer() as server, \
                Quellex(nsd, protocol="smtp", outgoing_server=f"127.0.0.1:{server.port}", spam_reject=90,
                        rbl_list="z.test",
                        approved_ip_list="198.51.100.1") as quellex:
            quellex.start_both()

            def send(peer):
                with contextlib.closing(smtplib.SMTP("127.0.0.1", quellex.relay_port, "[198.51.100.1]", PATIENCE,
                                                     (peer, 0))) as client:
                    client.sendmail("ann@example.org", "bob@example.net", delivered(address="198.51.100.1"))

            send("192.0.2.8")
            with self.assertRaisesRegex(smtplib.SMTPDataError, "550"):
                send("192.0.2.7")


class Dkim(unittest.TestCase):
    SIZES = (1024, 2048, 4096)
    FORMS = list(itertools.product((0, 1), repeat=3))  # relaxed header, relaxed body, SHA-256

    def test_what_python_signs_verifies_through_the_proxy(self):
        with Nsd({".": "".join(map(key_line, self.SIZES))}) as nsd, Dovecot({"ann": []}) as dovecot, Quellex(nsd, enable_dkim="yes") as quellex:
            quellex.start_both()
            for bits, (header, body, sha256) in itertools.product(self.SIZES, self.FORMS):
                canons = (b"simple", b"relaxed")
                mail = signed(bits=bits, canonicalize=(canons[header], canons[body]),
                              signature_algorithm=(b"rsa-sha1", b"rsa-sha256")[sha256])
                self.assertEqual(quellex.fetch(dovecot, mail), "+0 dkim dp example.org", mail)
                self.assertEqual(quellex.score(mail), "+0 dkim dp example.org", mail)
            self.assertEqual(quellex.fetch(dovecot, signed() + b"more\r\n"), "+5 dkim sb example.org")
            self.assertEqual(quellex.fetch(dovecot, signed(LETTER + b"A long letter.\r\n" * 2000)),
                             "+0 dkim kc example.org")


@unittest.skipIf(b"san.so" in subprocess.check_output(["ldd", os.path.join(BIN, "qxserve")]),
                 "Python can't load a sanitized library")
class ThroughTheLibrary(unittest.TestCase):
    def setUp(self):
        self.folder = self.enterContext(tempfile.TemporaryDirectory())
        self.library = ctypes.CDLL(os.path.join(BIN, "..", "lib", "libqxcore.so"))
        self.library.Tolvanew_constructor.restype = self.library.TolvaneMsgw_constructor.restype = ctypes.c_void_p

    @contextlib.contextmanager
    def engine_and_message(self, **settings):
        with open(f"{self.folder}/quellex.conf", "w") as conf:
            conf.writelines(f"{name} = {value}\n" for name, value in {"ruleupdate": 0, **settings}.items())
        engine = ctypes.c_void_p(self.library.Tolvanew_constructor(self.folder.encode()))
        self.library.Tolvanew_initialize(engine)
        message = ctypes.c_void_p(self.library.TolvaneMsgw_constructor(engine))
        try:
            yield engine, message
        finally:
            self.library.TolvaneMsgw_destructor(message)
            self.library.Tolvanew_destructor(engine)

    def test_python_verifies_what_the_engine_signs(self):
        with self.engine_and_message() as (_, message):
            for bits, form, limit in itertools.product(Dkim.SIZES, Dkim.FORMS, (-1, 9)):
                private, record = key_pair(bits)
                field, size = ctypes.create_string_buffer(2000), ctypes.c_int(2000)
                result = self.library.TolvaneMsgw_dkimSign(message, LETTER, len(LETTER), private, b"s", b"example.org",
                                                           *form, limit, field, ctypes.byref(size))
                self.assertEqual(result, 0)
                mail = field.value + b"\r\n" + LETTER
                self.assertTrue(dkim.verify(mail, dnsfunc=lambda *_, **__: record.encode()), field.value)

    def test_greylist_and_reputation_outlast_a_restart(self):
        write_rule_file(self.folder, 11, "+,sip,-2,3221225984,3221226239\n")
        write_rule_file(self.folder, 12, "+,dom,-3,example.com,0\n")
        settings = {"greylisting_initial_delay": -1, "extended_rules": "yes", "enable_domain_cache": "yes"}
        for passed in (0, 1):
            with self.engine_and_message(**settings) as (engine, message):
                self.library.TolvaneMsgw_setSmtpIPaddr(message, b"192.0.2.7")
                self.library.TolvaneMsgw_setSmtpEnvelope(message,
                                                         b"MAIL FROM:<a@example.org>\r\nRCPT TO:<b@example.net>")
                self.assertEqual(self.library.TolvaneMsgw_greylistCheck(message), passed)
                of_address, of_domain = ctypes.c_uint(), ctypes.c_uint()
                self.library.Tolvanew_getReputeIP(engine, b"192.0.2.7", ctypes.byref(of_address))
                self.library.Tolvanew_getReputeDomain(engine, b"http://www.example.com/", ctypes.byref(of_domain))
                self.assertEqual((of_address.value, of_domain.value), (58, 25))


class Waiting(unittest.TestCase):
    ZONE = 'example.net. TXT "v=spf1 ' + " ".join(f"include:i{n}.test" for n in range(8)) + ' -all"\n' + \
           "".join(f'i{n}.test. TXT "v=spf1"\n' for n in range(8))
    ALL_ON = {"rbl_list": "x.test,y.test", "dnsbl_list": "d.test", "enable_all_spf": "yes", "enable_dkim": "yes",
              "dnscache_bsc_size": 0}

    def test_a_fresh_installation_asks_nobody(self):
        with Nsd({".": ""}) as nsd, name_servers.Relay(nsd) as relay, Quellex(relay) as quellex:
            shutil.copy(os.path.join(os.path.dirname(__file__), "..", "examples", "conf", "quellex.conf"), quellex.conf)
            with open(os.path.join(quellex.conf, "quellex.conf"), "a") as conf:
                conf.write(f"dnscache_dns_server = {relay.server}\nqxserve_port = {quellex.first_port}\n")
            quellex.start_daemon()
            self.assertEqual(quellex.score(delivered(signed())), "")
            self.assertEqual(relay.queries, [])

    def test_a_silent_server_ends_the_scoring_before_the_proxy_gives_up(self):
        with Nsd({".": ""}) as nsd, name_servers.Relay(nsd) as relay, Quellex(relay, **self.ALL_ON,
                                                                              scoring_timeout=2) as quellex:
            relay.silent = True
            quellex.start_daemon()
            with ThreadPoolExecutor(3) as clients:
                for found in clients.map(quellex.score, [delivered(signed())] * 3):
                    self.assertRegex(found, r"^\+0 rbl x.test, \+0 rbl y.test, \+0 dnsbl d.test, \+0 spf temperror, .*dkim kf example.org")
                    self.assertNotIn("address", found)  # it was not left out


class Zone(contextlib.ExitStack):
    """A name server for the zone data of the SPF test suite, whose names no zone file can hold."""

    def __enter__(self):
        self.socket = self.enter_context(socket.socket(socket.AF_INET, socket.SOCK_DGRAM))
        self.socket.bind(("127.0.0.1", 0))
        self.server, self.data = "%s:%d" % self.socket.getsockname(), {}
        thread = threading.Thread(target=self.serve)
        thread.start()
        self.callback(thread.join)
        self.callback(self.socket.sendto, b"", self.socket.getsockname())
        return self

    def serve(self):
        for packet, client in iter(lambda: self.socket.recvfrom(4096), (b"", self.socket.getsockname())):
            reply = dns.message.make_response(dns.message.from_wire(packet), recursion_available=True)
            question = reply.question[0]
            values = self.values(b".".join(question.name.labels[:-1]).decode("latin-1"),
                                 dns.rdatatype.to_text(question.rdtype))
            if values is None:
                reply.set_rcode(dns.rcode.SERVFAIL)
            elif values:
                reply.answer.append(dns.rrset.from_rdata_list(question.name, 0, [self.record(question.rdtype, value) for value in values]))
            self.socket.sendto(reply.to_wire(), client)

    def values(self, name, kind, aliases=5):
        """None for a question that fails. Records of the type SPF stand for TXT records where a name has none."""
        entries = {key.lower().rstrip("."): value for key, value in self.data.items()}.get(name.lower(), [])
        kinds = [next(iter(entry)) for entry in entries if entry != "TIMEOUT"]
        if "CNAME" in kinds and kind != "CNAME":
            return self.values(entries[0]["CNAME"].rstrip("."), kind, aliases - 1) if aliases else None
        kind = "SPF" if kind == "TXT" and "TXT" not in kinds else kind
        values = [entry[kind] for entry in entries if entry != "TIMEOUT" and kind in entry and entry[kind] != "NONE"]
        return None if "TIMEOUT" in values or (not values and "TIMEOUT" in entries) else values

    @staticmethod
    def record(kind, value):
        if kind == dns.rdatatype.TXT:
            text = "".join(value).encode("latin-1", "replace")
            return dns.rdtypes.ANY.TXT.TXT(1, kind, [text[at:at + 255] for at in range(0, len(text) or 1, 255)])
        if kind == dns.rdatatype.MX:
            value = f"{value[0]} {value[1]}"
        return dns.rdata.from_text(1, kind, value if kind == dns.rdatatype.A else value.rstrip(".") + ".")


class SpfSuite(unittest.TestCase):
    KNOWN_DIFFERENT = {
        "modifier-charset-good", "redirect-after-mechanisms2",  # an unknown modifier with a colon is an error
        "default-modifier-obsolete", "default-modifier-obsolete2",  # "default" still counts
    }

    def test_the_cases_that_allow_no_permerror(self):
        suite = "/usr/share/doc/python3-spf/rfc7208-tests.yml.gz"
        self.assertTrue(importlib.util.find_spec("spf"), "python3-spf is missing")
        if not os.path.exists(suite):
            self.skipTest("this system installs no documentation")
        with gzip.open(suite) as file:
            # Its private senders would be passed over.
            text = file.read().replace(b"192.168.218.", b"198.51.218.").replace(b".218.168.192", b".218.51.198")
        scenarios = list(yaml.safe_load_all(text))
        different, count = set(), 0
        with Zone() as zone, Quellex(zone, enable_all_spf="yes", enable_dnscache="no", rbl_timeout=5) as quellex:
            quellex.start_daemon()
            for scenario in scenarios:
                zone.data = scenario["zonedata"]
                for name, case in scenario["tests"].items():
                    allowed = case["result"] if isinstance(case["result"], list) else [case["result"]]
                    if ipaddress.ip_address(case["host"]).version != 4 or "permerror" in allowed:
                        continue
                    count += 1
                    found = quellex.score(delivered(address=case["host"], sender=case["mailfrom"], helo=case["helo"]))
                    if (found.replace(",", "").split()[2] if found else "none") not in allowed:
                        different.add(name)
        self.assertEqual(count, 99)
        self.assertEqual(different, self.KNOWN_DIFFERENT)


if __name__ == "__main__":
    unittest.main()
