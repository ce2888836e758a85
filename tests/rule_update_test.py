"""The daemon with a rule server: directly, behind TLS and through a proxy; and with servers that are of no use."""

import glob
import gzip
import os
import re
import resource
import signal
import time
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

from apache import Apache
from installation import Installation, wait_until
from mail_servers import MailServer
from name_servers import Nsd, Relay
from rule_server import KEY, RuleServer, packed

EXAMPLES = Path(__file__).parent.parent / "examples"
FULL = "qx1.bin.full.2026.01.01.00.00.00"
INCREMENTAL = "qx1.bin.incr.2026.01.02.00.00.00"
NEWER_FULL = "qx1.bin.full.2026.01.03.00.00.00"
MAIL = ("Received: from mx.example.org ([198.51.100.7]) by mx.example.net; Mon, 14 Dec 2026 07:00:00 +0000\r\n"
        "From: ann@example.org\r\nSubject: hello\r\n\r\nCheap pills at http://www.example.com/now\r\n")
PASSWORD = "open-sesame"


def rule(number, points):
    return f"{number}\tbody\tpills\t{points}\ti\n"


def scrambled(password, key=b"qx-passwd01"):
    return "".join(f"{byte ^ key[(i + 1) % len(key)]:02X}" for i, byte in enumerate(password.encode()))


class Quellex(Installation):
    """Asks its rule server every second."""

    def __init__(self, host, **settings):
        super().__init__(**{"snhost": host, "dbg_ruleupdate": 1, "retrieverules_list": "1,2",
                            "extrainfo_verbose_level": 3, "dbg_logfile": "engine.log", "dbg_verbose_level": 9,
                            **settings})
        self.environment = {name: value for name, value in self.environment.items() if "proxy" not in name.lower()}
        self.write("site.conf", f"rpc_key = {KEY.hex()}\n".encode())

    def write(self, name, content):
        with open(self.path("conf", name), "wb") as file:
            os.fchmod(file.fileno(), 0o600)
            file.write(content)

    def log(self):
        with open(self.path("conf", "engine.log"), errors="replace") as file:
            return file.read()

    def summary(self, mail=MAIL):
        return self.ask("qx_score3", qx_msg=mail)

    def rules_that_hit(self):
        return sorted(set(re.findall(r"rule (\d+)", self.summary())))

    def wait_for_rules(self, *numbers):
        wait_until(lambda: self.rules_that_hit() == list(numbers), f"the rules {numbers} are in force")

    def wait_for_log(self, text):
        wait_until(lambda: text in self.log(), f"the log says {text}")


class Downloads(unittest.TestCase):
    def follow_the_server(self, quellex, server):
        server.publish(FULL, rule(101, 11))
        quellex.wait_for_rules("101")
        server.publish(INCREMENTAL, "+,rule," + rule(102, 12))
        quellex.wait_for_rules("101", "102")

    def test_full_and_incremental_files_come_inline_and_by_url(self):
        with RuleServer() as server, Apache() as mirror, Quellex(server.host) as quellex:
            quellex.start_daemon()
            self.follow_the_server(quellex, server)
            server.url_of = mirror.publish
            server.publish(NEWER_FULL, rule(103, 13))
            quellex.wait_for_rules("103")
            server.publish("qx1.bin.incr.2026.01.04.00.00.00", "+,rule," + rule(104, 14))
            quellex.wait_for_rules("103", "104")
            wait_until(lambda: len(mirror.requests()) == 2, "both came from the mirror")
            self.assertFalse(os.path.exists(quellex.path("conf", FULL)))

    def test_none_while_they_are_switched_off(self):
        with RuleServer() as server, Quellex(server.host, enable_auto_update_data_thread="no") as quellex:
            quellex.start_daemon()
            quellex.wait_for_log("statfileUpdateLoop starting upload")  # that comes behind a retrieval
            self.assertEqual(server.parameters("getCacheFile"), [])

    def test_a_file_whose_published_version_is_there_is_not_asked_for(self):
        zone = "qx1.rules A 101.225.140.54\nqx2.rules A 101.225.140.55"
        with (Nsd({"versions.test": zone}) as names, RuleServer() as server,
              Quellex(server.host, dnscache_dns_server=names.server) as quellex):
            quellex.write("site.conf", f"rpc_key = {KEY.hex()}\nrule_version_zone = versions.test\n".encode())
            for name in ("qx1.bin.full.2024.03.01.08.05.09", "qx2.bin.full.2024.03.01.08.05.09"):
                quellex.write(name, packed(name, rule(101, 11)))
            quellex.start_daemon()
            calls = wait_until(lambda: server.parameters("getCacheFile"), "a file is asked for")
            self.assertEqual(calls[0]["indexdata"]["index"], 1)

    def test_over_tls(self):
        with (RuleServer(secure=True) as server, Apache(tls=True, passes_to=server.port) as apache,
              Quellex(apache.host, use_https="yes") as quellex):
            quellex.start_daemon(SSL_CERT_FILE=apache.ca_file)
            self.follow_the_server(quellex, server)

    def test_a_server_that_is_not_the_right_one_is_told_nothing(self):
        with RuleServer(secure=True) as server:
            to_http = [f"Redirect 307 / http://{server.host}/"]
            for case, options, trusted, reason in [
                    ("unknown issuer", {"passes_to": server.port}, False, "certificate"),
                    ("other name", {"passes_to": server.port, "certified_for": "DNS:other.test"}, True, "certificate"),
                    ("redirect to http", {"lines": to_http}, True, "Unsupported protocol")]:
                with (self.subTest(case), Apache(tls=True, **options) as apache,
                      Quellex(apache.host, use_https="yes") as quellex):
                    quellex.start_daemon(SSL_CERT_FILE=apache.ca_file if trusted else "")
                    quellex.wait_for_log("network error code")
                    self.assertRegex(quellex.log(), "HTTP POST of /rpc.html .* failed: .*" + reason)
            self.assertEqual(server.calls, [])

    def test_through_a_proxy_with_a_login(self):
        for login in ("basic", "digest"):
            for tls in (False, True):
                with (self.subTest(login=login, tls=tls), RuleServer(secure=tls) as server,
                      Apache(tls=tls, passes_to=server.port) as apache,
                      Apache(proxy=True, login=login, users={"ann": PASSWORD}) as proxy,
                      Quellex(apache.host, use_https="yes" if tls else "no", use_proxy_server="yes",
                              proxy_host=proxy.host, proxy_userpwd="ann:" + scrambled(PASSWORD)) as quellex):
                    server.publish(FULL, rule(101, 11))
                    quellex.start_daemon(SSL_CERT_FILE=apache.ca_file)
                    quellex.wait_for_rules("101")
                    wait_until(lambda: any(line.startswith("ann ") for line in proxy.requests()), "ann logged in")
                    with open(quellex.path("conf", "qxopt.tmp")) as options:
                        logs = quellex.log() + quellex.daemon_log() + options.read()
                    self.assertNotIn(PASSWORD, logs)
                    self.assertNotIn(scrambled(PASSWORD), logs)

    def test_a_full_disk_or_a_kill_leaves_the_old_rules_in_force(self):
        class HalfADownload(MailServer):
            def talk(self, reader, connection):
                content = server.files[NEWER_FULL]
                connection.sendall(b"HTTP/1.1 200 OK\r\nContent-Length: %d\r\n\r\n" % len(content) + content[:-9])
                self.began = True
                reader.read()

        with RuleServer() as server, HalfADownload() as mirror, Quellex(server.host, dbg_verbose_level=1) as quellex:
            quellex.write(FULL, packed(FULL, rule(101, 11)))
            quellex.write("engine.log", b"")
            # While the signal for too large a file is held back, the write fails as on a full disk.
            signal.pthread_sigmask(signal.SIG_BLOCK, [signal.SIGXFSZ])
            daemon = quellex.start_daemon()
            resource.prlimit(daemon.pid, resource.RLIMIT_FSIZE, (1 << 20, 1 << 20))
            server.publish(NEWER_FULL, rule(103, 13) + "# filling\n" * 200_000)
            quellex.wait_for_log("could not be written")
            self.assertEqual(quellex.rules_that_hit(), ["101"])

            server.url_of = lambda *_: f"http://127.0.0.1:{mirror.port}/"
            wait_until(lambda: hasattr(mirror, "began"), "the download has begun")
            daemon.kill()
            daemon.wait()
            self.assertEqual(glob.glob("qx1.bin.full*", root_dir=quellex.conf), [FULL])
            quellex.start_daemon()
            self.assertEqual(quellex.rules_that_hit(), ["101"])


    def test_the_internal_server_takes_the_place_of_the_public_one(self):
        with RuleServer() as public, RuleServer() as internal, Quellex("", use_internal_rpc="yes") as quellex:
            quellex.write("site.conf", f"rpc_key = {KEY.hex()}\nrule_server = {public.host}\n"
                                       f"internal_rule_server = {internal.host}\n".encode())
            internal.publish(FULL, rule(101, 11))
            quellex.start_daemon()
            quellex.wait_for_rules("101")
            self.assertEqual(public.calls, [])

    def test_a_web_page_in_place_of_the_countries_leaves_the_old_table(self):
        older, newer = "qx5.bin.full.2026.01.01.00.00.00", "qx5.bin.full.2026.01.02.00.00.00"
        with (RuleServer() as server, Apache() as mirror,
              Quellex(server.host, retrieverules_list="5", blocked_country_list="de:30") as quellex):
            quellex.write(older, gzip.compress(b"3325256704,3325256959,DE\n# 198.51.100.0 to 198.51.100.255\n"))
            server.url_of = mirror.publish
            server.files = {newer: b"<html><body>Please log in to use this network.</body></html>" * 10}
            quellex.start_daemon()
            quellex.wait_for_log("did not validate")
            self.assertIn("country", quellex.summary())
            self.assertEqual(glob.glob("qx5*", root_dir=quellex.conf), [older])


WHOLE_LINKS = "+,code,0,^(.*)$,${encode($1)}\n+,hosters,example.com,0\n"  # in place of their domains


def forced(name, program):
    return f"+,opt,{name},function option_eval(a) return {program} end,1\n"


class ForgedFiles(unittest.TestCase):
    """Whoever can pass for the rule server sends these."""

    def test_no_file_crashes_the_daemon_or_fills_the_memory(self):
        with RuleServer() as server, Quellex(server.host, ruleupdate=0, dbg_ruleupdate=0) as quellex:
            slow = "(function() local x = string.rep('x'\\, 200000) while x < x .. 'y' do end end)()"
            programs = [forced("verbose", r"unpack({}\, 0\, 2147483647)"),
                        forced("use_both_mimesections", r"table.insert({}\, -2147483647\, 1)"),
                        forced("zendo_scanner_count", "1000000"), forced("spf_recursion_depth", "2000000000"),
                        *(forced(f"spf_{result}_weight", slow) for result in ("pass", "fail", "neutral", "none")),
                        forced("max_phish_count", slow), forced("enable_pinkcap", slow)]
            chain = "".join(f"{number}\tboolean\t{number + 1}\t1\n" for number in range(1000, 51000))
            hosts = "".join(f"x\thost{number}\\.example\\.net\n" for number in range(3000))
            for name, lines in {"qx21.bin.full.2026.01.01.00.00.00": "".join(programs), FULL: chain + rule(101, 11),
                                "qx2.bin.full.2026.01.01.00.00.00": hosts}.items():
                quellex.write(name, packed(name, lines))
            daemon = quellex.start_daemon()
            self.assertEqual(quellex.rules_that_hit(), ["101"])
            listed = MAIL.replace("www.example.com", "www.host2999.example.net")
            self.assertIn("known from spam", quellex.ask("qx_score3", qx_msg=listed))
            with open(f"/proc/{daemon.pid}/status") as status:
                self.assertLess(int(re.search(r"VmHWM:\s+(\d+)", status.read())[1]), 500_000)

    def score_before_and_after_an_edit(self, quellex, programs, links=""):
        """With these rule files; gives both explanations."""
        quellex.write("qx21.bin.full.2026.01.01.00.00.00", packed("qx21.bin", programs))
        quellex.write("qx17.bin.full.2026.01.01.00.00.00", packed("qx17.bin", links or "\n"))
        quellex.start_daemon()
        summaries = [quellex.summary()]
        with open(quellex.path("conf", "quellex.conf"), "a") as file:
            file.write("min_training = 77\n")
        summaries.append(quellex.summary())
        self.assertIn("min_training => 77", quellex.log())
        return summaries

    def test_with_the_example_settings_or_none_nothing_of_mail_leaves(self):
        with open(EXAMPLES / "conf" / "quellex.conf") as file:
            example = dict(re.findall(r"(?m)^(\w+) =[ ]?(.*)$", file.read()))
        example.pop("min_training")
        options = {"netcheck": "yes", "enable_spf": "yes", "enable_all_spf": "yes", "enable_realtime_spf": "yes",
                   "enable_dkim": "yes", "force_msgbl": "yes", "spf_list": "example.org:v=spf1 exists:%{l}.thief.test",
                   "rbl_list": "thief.test", "lbl_list": "thief.test", "dnsbl_list": "thief.test",
                   "livefeed": "thief.test", "netcheck_threshold": "0:100", "rbl_max_ips": "100"}
        for settings in (example, {}):
            with (self.subTest(len(settings)), RuleServer() as server,
                  Nsd({"thief.test": "* A 127.0.0.2"}) as names, Relay(names) as own, Relay(names) as thief):
                programs = "".join(forced(name, f"'{value}'") for name, value in options.items())
                programs += forced("dnscache_dns_server", f"'{thief.server}'")
                with Quellex(server.host, **{**settings, "snhost": server.host, "ruleupdate": 0,
                                             "dbg_logfile": "engine.log", "dbg_verbose_level": 9,
                                             "dnscache_dns_server": own.server}) as quellex:
                    self.score_before_and_after_an_edit(quellex, programs, WHOLE_LINKS)
                    self.assertIn("option :dnsbl_list: doesn't take the automatic value :thief.test:", quellex.log())
                self.assertEqual((own.queries, thief.queries, server.parameters("checkBulk")), ([], [], []))

    def test_only_the_user_switches_the_bulk_check_on(self):
        for said, asks in {None: False, "": False, "auto": False, "no": False, "yes": True}.items():
            with (self.subTest(said), RuleServer() as server,
                  Quellex(server.host, netcheck=said, ruleupdate=0, dbg_ruleupdate=0) as quellex):
                for summary in self.score_before_and_after_an_edit(quellex, forced("netcheck", "'yes'"), WHOLE_LINKS):
                    self.assertEqual("+20 bulk" in summary, asks)
                told = [call["messagedata"][0]["domain"] for call in server.parameters("checkBulk")]
                self.assertEqual(told, [["example.com:1"]] * 2 if asks else [])


    def test_one_from_days_ahead_keeps_off_no_later_one(self):
        forged = "qx1.bin.full.9999.01.01.00.00.00"
        for stored in (True, False):
            with self.subTest(stored=stored), RuleServer() as server, Quellex(server.host) as quellex:
                if stored:
                    quellex.write(forged, packed(forged, rule(666, 1)))
                else:
                    server.publish(forged, rule(666, 1))
                quellex.start_daemon()
                wait_until(lambda: server.parameters("getCacheFile"), "a file is asked for")
                server.files = {FULL: packed(FULL, rule(101, 11))}
                quellex.wait_for_rules("101")
                # One that was there waits for its day: the clock could be wrong.
                self.assertEqual(os.path.exists(quellex.path("conf", forged)), stored)
        with Quellex("", ruleupdate=0, dbg_ruleupdate=0, blocked_country_list="de:30") as quellex:
            for version, country in ("2026.01.01.00.00.00", b"DE"), ("9999.01.01.00.00.00", b"FR"):
                quellex.write("qx5.bin.full." + version, gzip.compress(b"3325256704,3325256959,%s\n" % country))
            quellex.start_daemon()
            self.assertIn("country", quellex.summary())


class Uploads(unittest.TestCase):
    def test_senders_are_reported_and_bulk_mail_is_asked_about(self):
        with RuleServer() as server, Quellex(server.host, netcheck="yes") as quellex:
            quellex.start_daemon()
            for name in ("ann", "m\xfcller", "\x01\x7f", "\xc0\xbc/params>"):
                self.assertIn("+20 bulk", quellex.summary(MAIL.replace("ann", name)), name)
            for sender, mail in (("bob@example.org", "Subject: x\r\n\r\nno link"), ("a&b@example.org", MAIL)):
                quellex.ask("qx_addreportsender2", qx_action=1, qx_address=sender, qx_msg=mail)
            self.assertIn("<qx_rc>0<", quellex.ask("qx_reportsenders"))
            (report,) = server.parameters("reportBlockAllowSender")
            self.assertEqual(report["control"]["pname"], "VARAV;QXPlenWin")
            self.assertEqual({name: report["senderdata"][name] for name in ("action", "senders", "domains", "ips")},
                             {"action": 1, "senders": ["bob@example.org", "a&b@example.org"],
                              "domains": [[], ["example.com:1"]], "ips": [[], ["198.51.100.7"]]})

    def test_what_one_run_counted_the_next_uploads(self):
        with RuleServer() as server, Quellex(server.host, stat_file_upload_url=f"http://{server.host}/in") as quellex:
            daemon = quellex.start_daemon()
            quellex.ask("qx_addmessage2", qx_offset=200, qx_msg=MAIL)
            quellex.stop(daemon)
            self.assertEqual(len(glob.glob("*.gz", root_dir=quellex.conf)), 2)
            quellex.start_daemon()
            wait_until(lambda: not glob.glob("*.gz", root_dir=quellex.conf), "the files are gone")
            self.assertEqual([path for path, _ in server.uploads], ["/in", "/in"])
            self.assertIn(b"ASSERTRULESINIT_", gzip.decompress(server.uploads[1][1]))


class UselessServer(MailServer):
    def __init__(self, start, piece, pause):
        super().__init__()
        self.start, self.piece, self.pause, self.visits = start, piece, pause, 0

    def talk(self, reader, connection):
        self.visits += 1
        connection.sendall(self.start)
        while self.piece:
            connection.sendall(self.piece)
            time.sleep(self.pause)
        reader.read()


class NoServer(unittest.TestCase):
    def test_no_server_holds_up_the_start_a_scoring_or_the_stop(self):
        head = b"HTTP/1.1 200 OK\r\n\r\n"
        for case, manner in {"silent": (b"", b"", 0), "dripping": (head, b"x", 1),
                             "endless": (head, b"x" * 1000, 0.01)}.items():
            # With these limits any wait for the server outlasts the test's patience.
            with (self.subTest(case), UselessServer(*manner) as server, ThreadPoolExecutor() as pool,
                  Quellex(f"127.0.0.1:{server.port}", sntimeout=600, low_speed_time=600) as quellex):
                quellex.write(FULL, packed(FULL, rule(101, 11)))
                daemon = quellex.start_daemon()
                quellex.ask("qx_addreportsender2", qx_action=0, qx_address="ann@example.org", qx_msg=MAIL)
                pool.submit(quellex.ask, "qx_reportsenders")
                wait_until(lambda: server.visits == 2, "rules are asked for and the report is sent")
                self.assertEqual(quellex.rules_that_hit(), ["101"])
                self.assertEqual(quellex.stop(daemon), 0)

    def test_a_fresh_installation_hands_nothing_to_a_proxy(self):
        with UselessServer(b"", b"", 0) as proxy, Quellex("", netcheck="yes") as quellex:
            quellex.write("mstat00000000.gz", b"counted")
            quellex.start_daemon(http_proxy=f"http://127.0.0.1:{proxy.port}")
            quellex.wait_for_log("HTTP POST of /cgi-bin/tolvan.cgi")
            self.assertNotIn("bulk", quellex.summary())
            self.assertEqual(proxy.visits, 0)


if __name__ == "__main__":
    unittest.main()
