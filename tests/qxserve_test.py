"""The scoring daemon, asked over TCP as its clients ask."""

import contextlib
import os
import poplib
import random
import re
import resource
import signal
import socket
import threading
import time
import unittest
from concurrent.futures import ThreadPoolExecutor

from installation import (PATIENCE, Installation, another_user, free_port, needs_root, read_reply, request,
                          wait_until)
from mail_servers import Pop3Server
from ports import listens


def score_reply(score, summary="None", phish=0):
    return (f"<qx_engine><score>{score}</score><qx_summary>{summary}</qx_summary>"
            f"<qx_phish>{phish}</qx_phish></qx_engine>")


def result_code(code):
    return f"<qx_engine><qx_rc>{code}</qx_rc></qx_engine>"


def mail(**fakes):
    """A mail that tells the fake engine what to do."""
    lines = [f"X-Fake-{name.replace('_', '-', 1)}: {value}\r\n" for name, value in fakes.items()]
    return "".join(lines) + "Subject: hello\r\n\r\nbody <b>&\r\n"


class Gate:
    """Holds the scorings of the mails that name it, until it is opened."""

    def __init__(self, quellex):
        self.path = quellex.path("gate")
        open(self.path, "w").close()

    def __str__(self):
        return self.path

    def wait_for(self, scorings):
        wait_until(lambda: os.path.getsize(self.path) == scorings, f"{scorings} scorings have begun")

    def open(self):
        os.remove(self.path)


class Requests(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.quellex = cls.enterClassContext(Installation(fake_engine=True, netcheck="yes"))
        cls.quellex.start_daemon()

    def test_functions_and_their_replies(self):
        full = mail(Score=87, Info_scoring_summary="rule <7>", Info_phishing_status="yes")
        cases = [
            ("qx_score2", {"qx_msg": mail(Score=55)}, "<qx_engine><score>55</score></qx_engine>"),
            ("qx_score2", {"qx_msg": mail(Score=55, Result=10016)}, "<qx_engine><score>55</score></qx_engine>"),
            ("qx_score2", {"qx_msg": mail(Score=55, Result=1009)}, "<qx_engine><score>0</score></qx_engine>"),
            ("qx_score3", {"qx_msg": full}, score_reply(87, "rule <7>")),
            ("qx_score3", {"qx_msg": mail(Score=3)}, score_reply(3)),
            ("qx_score3", {"qx_msg": "no handle"}, score_reply(1)),
            ("qx_score3", {}, score_reply(1)),
            ("QX_SCORE3", {"qx_msg": full}, ""),
            ("qx_score3 ", {"qx_msg": full}, ""),
            ("qx_addmessage2", {"qx_msg": mail(), "qx_offset": -100}, result_code(-100)),
            ("qx_addmessage2", {"qx_offset": "7x", "qx_msg": mail()}, result_code(7)),
            ("qx_addmessage2", {"qx_msg": mail()}, result_code(0)),
            ("qx_addmessage2", {"qx_msg": "<qx_offset>100</qx_offset></qx_msg><qx_offset>99</qx_offset>" + mail(),
                                "qx_offset": 5}, result_code(5)),
            ("qx_addreportsender2", {"qx_action": 1, "qx_address": "ann@x.example", "qx_msg": mail()},
             result_code(0)),
            ("qx_addreportsender2", {"qx_action": 2, "qx_address": "ann@x.example", "qx_msg": mail()},
             result_code(1002)),
            ("qx_reportsenders", {}, result_code(0)),
            ("qx_getruleversion", {"qx_rulefileindex": 17},
             "<qx_engine><qx_rulefileversion>2024.01.02.03.04.17</qx_rulefileversion></qx_engine>"),
            ("qx_getruleversion", {"qx_rulefileindex": 99},
             "<qx_engine><qx_rulefileversion>1.0</qx_rulefileversion></qx_engine>"),
            ("qx_getlastruleupdatetime", {},
             "<qx_engine><qx_lastruleupdatetime><qx_month>0</qx_month><qx_day>2</qx_day><qx_year>124</qx_year>"
             "<qx_hour>3</qx_hour><qx_minutes>4</qx_minutes><qx_seconds>5</qx_seconds>"
             "</qx_lastruleupdatetime></qx_engine>"),
        ]
        for function, parameters, reply in cases:
            with self.subTest(function=function, parameters=parameters):
                self.assertEqual(self.quellex.ask(function, **parameters), reply)
        # Counts of messages, not percentages.
        self.assertEqual(self.quellex.stored("spam_training"), "150")
        self.assertEqual(self.quellex.stored("ham_training"), "30")

    @needs_root
    def test_other_users_get_scores_but_teach_and_report_nothing(self):
        parameters = {"qx_msg": mail(Score=5), "qx_offset": 0, "qx_action": 1, "qx_address": "ann@x.example"}
        with another_user():
            self.assertEqual(self.quellex.ask("qx_score3", **parameters), score_reply(5))
            for function in ("qx_addmessage2", "qx_addreportsender2", "qx_reportsenders"):
                self.assertEqual(self.quellex.ask(function, **parameters), result_code(1001), function)

    def test_a_long_summary_is_cut_and_the_reply_stays_whole(self):
        reply = self.quellex.ask("qx_score3", qx_msg=mail(Score=9, Info_scoring_summary="x" * 40_000))
        self.assertEqual(len(reply), 29_999)
        self.assertTrue(reply.endswith("xx</qx_summary><qx_phish>0</qx_phish></qx_engine>"))

    def test_network_check_totals(self):
        def totals():
            self.assertEqual(self.quellex.ask("qx_updatenetchecktotals"), result_code(0))
            return [int(self.quellex.stored("netcheck_" + name)) for name in ("requests", "failures", "slow")]

        before = totals()
        slow = threading.Thread(target=self.quellex.ask, args=("qx_score3",), kwargs={"qx_msg": mail(Milliseconds=5000)})
        slow.start()
        for result in (0, 10016, 1009):
            self.quellex.ask("qx_score3", qx_msg=mail(Result=result))
        slow.join()
        self.assertEqual([new - old for new, old in zip(totals(), before)], [4, 1, 1])


class Connections(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.quellex = cls.enterClassContext(Installation(fake_engine=True))
        cls.daemon = cls.quellex.start_daemon()

    def open_files(self):
        return len(os.listdir(f"/proc/{self.daemon.pid}/fd"))

    def memory(self):
        with open(f"/proc/{self.daemon.pid}/status") as status:
            return next(int(line.split()[1]) for line in status if line.startswith("VmRSS"))

    def test_a_request_in_single_bytes(self):
        with self.quellex.connect() as connection:
            connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            for byte in request("qx_score3", qx_msg=mail(Score=42)):
                connection.sendall(bytes([byte]))
            self.assertEqual(read_reply(connection), score_reply(42))

    def test_a_client_may_finish_instead_of_ending_its_request(self):
        with self.quellex.connect() as connection:
            connection.sendall(request("qx_getruleversion", qx_rulefileindex=3)[:-4])
            connection.shutdown(socket.SHUT_WR)
            self.assertIn("2024.01.02.03.04.03", read_reply(connection))

    def test_of_a_long_mail_only_the_beginning_is_kept(self):
        before = self.memory()
        with self.quellex.connect() as connection:
            connection.sendall(b"<qx_engine><qx_function>qx_addmessage2</qx_function><qx_msg>" + mail().encode())
            for _ in range(500):
                connection.sendall(b"<br>\r\n" * 20_000)
            self.assertLess(self.memory() - before, 10_000)
            connection.sendall(b"</qx_msg><qx_offset>77</qx_offset></qx_engine>")
            self.assertEqual(read_reply(connection), result_code(77))

    def test_a_client_that_never_stops_sending_holds_up_nobody(self):
        with self.quellex.connect() as endless:
            done = threading.Event()

            def send():
                while not done.is_set():
                    endless.sendall(b"x" * 100_000)

            sender = threading.Thread(target=send)
            sender.start()
            for number in range(50):
                self.assertEqual(self.quellex.ask("qx_score3", qx_msg=mail(Score=number)), score_reply(number))
            done.set()
            sender.join()

    def test_500_clients_at_once(self):
        """All connect first; then each gets the answer to its own request."""
        files = self.open_files()
        clients = [self.quellex.connect() for _ in range(500)]
        for number, client in enumerate(clients):
            client.sendall(request("qx_score3", qx_msg=mail(Score=number % 101, Info_scoring_summary=number)))
        for number, client in enumerate(clients):
            with client:
                self.assertEqual(read_reply(client), score_reply(number % 101, number))
        wait_until(lambda: self.open_files() <= files, "all connections are closed")

    def test_clients_that_vanish(self):
        files = self.open_files()
        choice = random.Random(7)
        text = request("qx_score3", qx_msg=mail(Milliseconds=1, Info_scoring_summary="x" * 20_000))
        for _ in range(300):
            client = self.quellex.connect()
            client.sendall(text[:choice.choice([0, 1, 100, len(text)])])
            if choice.random() < 0.5:  # a reset in place of an orderly end
                client.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, b"\1\0\0\0\0\0\0\0")
            client.close()
        wait_until(lambda: self.open_files() <= files, "all connections are closed")
        self.assertEqual(self.quellex.ask("qx_score3", qx_msg=mail(Score=5)), score_reply(5))

    @contextlib.contextmanager
    def daemon_with_descriptors(self, spare):
        with Installation(fake_engine=True) as quellex:
            daemon = quellex.start_daemon()
            # Until then it opens and closes files of its own.
            quellex.tell("message", "QXSERVE", "QX_ENGINE_RELOAD")
            files = len(os.listdir(f"/proc/{daemon.pid}/fd"))
            limits = resource.prlimit(daemon.pid, resource.RLIMIT_NOFILE)
            resource.prlimit(daemon.pid, resource.RLIMIT_NOFILE, (files + spare, limits[1]))
            yield quellex, daemon

    def test_waits_when_no_descriptor_is_left(self):
        with self.daemon_with_descriptors(0) as (quellex, daemon), quellex.connect() as client:
            client.sendall(request("qx_score3", qx_msg=mail(Score=5)))

            def processor_time():
                with open(f"/proc/{daemon.pid}/stat") as stat:
                    return sum(map(int, stat.read().split()[13:15])) / os.sysconf("SC_CLK_TCK")

            before = processor_time()
            time.sleep(1)
            self.assertLess(processor_time() - before, 0.3)
            resource.prlimit(daemon.pid, resource.RLIMIT_NOFILE, resource.getrlimit(resource.RLIMIT_NOFILE))
            self.assertEqual(read_reply(client), score_reply(5))

    def test_silent_connections_make_room(self):
        with self.daemon_with_descriptors(40) as (quellex, _), contextlib.ExitStack() as clients:
            slow, *silent = (clients.enter_context(quellex.connect()) for _ in range(2))
            gate = Gate(quellex)
            slow.sendall(request("qx_score3", qx_msg=mail(Score=7, Gate=gate)))
            gate.wait_for(1)
            self.assertEqual(quellex.ask("qx_score3", qx_msg=mail(Score=5)), score_reply(5))
            silent += [clients.enter_context(quellex.connect()) for _ in range(100)]

            # A lesson takes one more descriptor, to find out whose it is.
            self.assertEqual(quellex.ask("qx_addmessage2", qx_msg=mail()), result_code(0))
            self.assertEqual(read_reply(silent[0]), "")
            silent[-1].sendall(request("qx_score3", qx_msg=mail(Score=6)))
            self.assertEqual(read_reply(silent[-1]), score_reply(6))
            gate.open()
            self.assertEqual(read_reply(slow), score_reply(7))

    def test_slow_scorings_hold_up_nobody(self):
        """More of them than there are cores, as when the network checks get no answer."""
        gate = Gate(self.quellex)
        with ThreadPoolExecutor(30) as clients:
            slow = [clients.submit(self.quellex.ask, "qx_score3", qx_msg=mail(Gate=gate)) for _ in range(30)]
            gate.wait_for(30)
            self.assertEqual(self.quellex.ask("qx_score3", qx_msg=mail(Score=5)), score_reply(5))
            self.assertFalse(any(reply.done() for reply in slow))
            gate.open()
            for reply in slow:
                self.assertEqual(reply.result(), score_reply(1))


class Settings(unittest.TestCase):
    def option(self, quellex, name):
        reply = quellex.ask("qx_score3", qx_msg=mail(Option=name))
        return reply.split("<qx_summary>")[1].split("</qx_summary>")[0]

    def test_changes_reach_the_engine_once_and_before_the_next_request(self):
        with Installation(fake_engine=True, use_proxy_server="yes", proxy_host="Proxy.example:3128",
                          proxy_userpwd="Ann:3A003D") as quellex:
            with open(os.path.join(quellex.conf, "site.conf"), "w") as site:
                os.chmod(site.name, 0o600)
                site.write("password_key = 4142434445464748494a4b\n")
            quellex.start_daemon()
            self.assertEqual(self.option(quellex, "proxy_host"), "Proxy.example:3128")
            self.assertEqual(self.option(quellex, "proxy_userpwd"), "Ann:xCy")
            self.assertEqual(self.option(quellex, "fake_reloads"), "0")

            quellex.configure(proxy_host="proxy.example:3128", proxy_userpwd="Ann:3A003D", scoring_timeout=9,
                              dbg_logfile="My.Log", home_country_list="DE,AT", extrainfo_verbose_level=1)
            with ThreadPoolExecutor(20) as clients:
                reloads = clients.map(lambda _: self.option(quellex, "fake_reloads"), range(100))
                self.assertEqual(set(reply.split("\r\n")[0] for reply in reloads), {"1"})
            for name, value in {"proxy_host": "", "proxy_userpwd": "", "scoring_timeout": "9", "dbg_logfile": "My.Log",
                                "home_country_list": "DE,AT", "max_scoring_time": "7200"}.items():
                # The fake engine has no summary for an empty value.
                self.assertEqual(self.option(quellex, name), value or "None", name)

    def test_an_option_is_the_same_at_the_start_and_after_an_edit(self):
        plain = {"enable_word_training": "yes", "max_content_score": "auto", "blocked_ip_list": "auto",
                 "spam_threshold": "100", "netcheck": "no", "livefeed": "no"}
        lines = {"Enable_Word_Training": "no", "max_content_score": 10, "blocked_ip_list": "1.1.1.1,\\\n 9.8.7.6",
                 "spam_threshold": 60, "SPAM_THRESHOLD": 70}
        edited = {**plain, "enable_word_training": "no", "max_content_score": "10",
                  "blocked_ip_list": "1.1.1.1,9.8.7.6", "spam_threshold": "70"}
        with Installation(fake_engine=True) as quellex:
            def check(expected):
                options = {name: self.option(quellex, name).replace("(not set)", "auto") for name in expected}
                self.assertEqual(options, expected)

            daemon = quellex.start_daemon()
            check(plain)
            quellex.configure(**lines)
            check(edited)
            self.assertEqual(quellex.stop(daemon), 0)
            quellex.start_daemon()
            check(edited)
            quellex.configure()
            check(plain)

    def test_extra_information_by_level(self):
        infos = {"Info_scoring_summary": "s", "Info_charsets": "utf-8", "Info_countries": "de",
                 "Info_phishing_status": "yes", "Info_spf_status": "pass", "Info_scoring_category": "c",
                 "Info_scoring_explanation": "a\\nb\\n"}
        first = "s\r\nExtra-info-charsets: utf-8\r\nExtra-info-countries: de\r\n" \
                "Extra-info-phishing_status: yes\r\nExtra-info-spf_status: pass"
        second = first + "\r\nExtra-info-scoring_category: c\r\nExtra-info-scoring_explanation: a\nb"
        with Installation(fake_engine=True) as quellex:
            quellex.start_daemon()
            for settings, summary, phish in [({}, "s", 0), ({"extrainfo_verbose_level": 1}, first, 1),
                                             ({"extrainfo_verbose_level": ""}, second, 1), ({}, second, 1)]:
                with self.subTest(settings=settings):
                    quellex.configure(**settings)
                    self.assertEqual(quellex.ask("qx_score3", qx_msg=mail(**infos)), score_reply(1, summary, phish))

    def test_changes_under_load(self):
        """The last settings hold, whatever was read half-written before."""
        with Installation(fake_engine=True) as quellex, ThreadPoolExecutor(8) as clients:
            quellex.start_daemon()
            done = threading.Event()

            def score_all_the_time():
                count = 0
                while not done.is_set():
                    self.assertEqual(quellex.ask("qx_score3", qx_msg=mail(Score=66)), score_reply(66))
                    count += 1
                return count

            loads = [clients.submit(score_all_the_time) for _ in range(8)]
            for timeout in range(1, 101):
                quellex.configure(scoring_timeout=timeout)
                self.assertEqual(self.option(quellex, "scoring_timeout"), str(timeout))
            done.set()
            for load in loads:
                self.assertGreater(load.result(), 0)


class Process(unittest.TestCase):
    def test_other_programs_end_it(self):
        stop_event = r"Global\{5BC2FCE5-49D3-4814-BE2A-EE6C952C9595}"
        for how in (["signal", stop_event], ["message", "QXSERVE", "close"]):
            with self.subTest(how=how), Installation(fake_engine=True) as quellex:
                daemon = quellex.start_daemon()
                quellex.tell("message", "QXSERVE", "QX_ENGINE_RELOAD")
                self.assertIn("WM_QX_RELOAD\n", quellex.daemon_log())
                self.assertIsNone(daemon.poll())
                quellex.tell(*how)
                self.assertEqual(daemon.wait(PATIENCE), 0)
                self.assertEqual(quellex.stored("qxserve_port"), "0")

    def test_ends_with_its_terminal_unless_told_otherwise(self):
        with Installation(fake_engine=True) as quellex:
            daemon = quellex.start_daemon()
            daemon.send_signal(signal.SIGHUP)
            self.assertEqual(daemon.wait(PATIENCE), 0)
            self.assertEqual(quellex.stored("qxserve_port"), "0")

            before = signal.signal(signal.SIGHUP, signal.SIG_IGN)  # as nohup does
            try:
                daemon = quellex.start_daemon()
            finally:
                signal.signal(signal.SIGHUP, before)
            daemon.send_signal(signal.SIGHUP)
            self.assertEqual(quellex.ask("qx_score3", qx_msg=mail(Score=9)), score_reply(9))
            self.assertEqual(quellex.stop(daemon), 0)

    def test_takes_the_next_free_port(self):
        with Installation(fake_engine=True) as quellex:
            with socket.create_server(("127.0.0.1", quellex.first_port)):
                daemon = quellex.start_daemon()
                self.assertGreater(quellex.port, quellex.first_port)
                wait_until(lambda: f"Listening::127.0.0.1:{quellex.port}\n" in quellex.daemon_log(), "the log tells")
            self.assertEqual(quellex.stop(daemon), 0)
            self.assertEqual(quellex.stored("qxserve_port"), "0")

    def test_stores_the_last_totals_at_its_end(self):
        with Installation(fake_engine=True, netcheck="yes") as quellex:
            daemon = quellex.start_daemon()
            for _ in range(5):
                quellex.ask("qx_score2", qx_msg=mail(Result=10016))
            quellex.stop(daemon)
            self.assertEqual([quellex.stored("netcheck_" + name) for name in ("requests", "failures", "slow")],
                             ["5", "5", "0"])

    def test_runs_once(self):
        with Installation(fake_engine=True) as quellex:
            quellex.start_daemon()
            second = quellex.start("qxserve")
            line = "An instance of qxserve.exe application is running. Won't start additional instance."
            self.assertEqual(second.wait(PATIENCE), 0)
            self.assertIn(line, second.stderr.read())
            self.assertIn(line + "\n", quellex.daemon_log())
            self.assertIn("2024", quellex.ask("qx_getruleversion", qx_rulefileindex=1))

    def test_starts_again_while_the_last_one_ends(self):
        with Installation(fake_engine=True) as quellex:
            ending = quellex.start_daemon()
            begun = quellex.connect()
            gate = Gate(quellex)
            begun.sendall(request("qx_score3", qx_msg=mail(Score=8, Gate=gate)))
            gate.wait_for(1)
            ending.terminate()
            wait_until(lambda: quellex.stored("qxserve_port") == "0", "the first takes no more requests")
            # Should the second start come later than this, it only has an easier time.
            threading.Timer(1, gate.open).start()
            quellex.start_daemon()
            self.assertEqual(ending.wait(PATIENCE), 0)
            self.assertEqual(read_reply(begun), score_reply(8))
            begun.close()
            self.assertEqual(quellex.ask("qx_score3", qx_msg=mail(Score=9)), score_reply(9))

    def test_starts_again_after_it_was_killed(self):
        with Installation(fake_engine=True) as quellex:
            for score in range(5):
                daemon = quellex.start_daemon()
                self.assertEqual(quellex.ask("qx_score3", qx_msg=mail(Score=score)), score_reply(score))
                daemon.kill()
                daemon.wait()

    def test_answers_without_an_engine(self):
        for start, said, score in [("none", "could not be created", 1),
                                   ("1008", "Invalid Configuration Directory.", 7),
                                   ("1005", "Unknown Error occured.", 7)]:
            with self.subTest(start=start), Installation(fake_engine=True) as quellex:
                daemon = quellex.start_daemon(FAKE_ENGINE_START=start)
                self.assertEqual(quellex.ask("qx_score3", qx_msg=mail(Score=7)), score_reply(score))
                quellex.configure(scoring_timeout=1)
                code = 1001 if start == "none" else 5
                self.assertEqual(quellex.ask("qx_addmessage2", qx_msg=mail(), qx_offset=5), result_code(code))
                self.assertEqual(quellex.stop(daemon), 0)
                self.assertIn(said, daemon.stderr.read())
                self.assertIn(said.encode(), quellex.read("proxyreport.txt"))

    def test_stops_when_its_runtime_folder_is_gone(self):
        with Installation(fake_engine=True) as quellex:
            daemon = quellex.start_daemon()
            os.rename(os.path.join(quellex.environment["QUELLEX_HOME"], "run"), os.path.join(quellex.folder, "gone"))
            daemon.terminate()
            self.assertEqual(daemon.wait(PATIENCE), 0)

    def test_stops_under_load(self):
        """Begun scorings are answered, idle clients hold up nothing, and no reply is cut."""
        with Installation(fake_engine=True) as quellex, ThreadPoolExecutor(50) as clients:
            daemon = quellex.start_daemon()
            idle = quellex.connect()
            begun = quellex.connect()
            gate = Gate(quellex)
            begun.sendall(request("qx_score3", qx_msg=mail(Score=8, Gate=gate)))
            gate.wait_for(1)
            reply = score_reply(77, "x" * 10_000)
            text = request("qx_score3", qx_msg=mail(Score=77, Milliseconds=3, Info_scoring_summary="x" * 10_000))
            answered = threading.Semaphore(0)

            def score_until_the_end():
                while True:
                    try:
                        with quellex.connect() as connection:
                            connection.sendall(text)
                            received = read_reply(connection)
                    except OSError:
                        return
                    self.assertIn(received, (reply, ""))
                    answered.release()

            loads = [clients.submit(score_until_the_end) for _ in range(50)]
            for _ in range(200):
                self.assertTrue(answered.acquire(timeout=PATIENCE))
            daemon.terminate()
            wait_until(lambda: quellex.stored("qxserve_port") == "0", "it takes no more requests")
            gate.open()
            self.assertEqual(daemon.wait(PATIENCE), 0)
            for load in loads:
                load.result()
            self.assertEqual(read_reply(begun), score_reply(8))
            idle.close()
            begun.close()
            self.assertEqual(daemon.stderr.read(), "")


class RealEngine(unittest.TestCase):
    def test_a_save_removes_what_killed_saves_left_and_a_failed_one_is_told(self):
        with Installation(enable_word_training="yes") as quellex:
            left, other = (os.path.join(quellex.conf, "qxwh.bin.full" + end) for end in ("k3x0q7", "june25"))
            for path in (left, other):
                open(path, "w").close()
            os.mkdir(os.path.join(quellex.conf, "qxrh.bin.full.lock"))
            daemon = quellex.start_daemon()
            self.assertEqual(quellex.ask("qx_addmessage2", qx_msg=mail(), qx_offset=200), result_code(0))
            quellex.stop(daemon)

            self.assertEqual((os.path.exists(left), os.path.exists(other)), (False, True))
            for text in (quellex.daemon_log(), daemon.stderr.read()):
                self.assertRegex(text, "qxrh.bin.full can't be written.*not saved: 1")
                self.assertNotIn("qxwh", text)
            self.assertEqual(os.stat(os.path.join(quellex.folder, "qxserve.txt")).st_mode & 0o777, 0o600)

    @needs_root
    def test_the_scorings_of_another_user_teach_nothing(self):
        def learnt_after_scorings(user):
            with user:
                for function in ("qx_score2", "qx_score3") * 30:
                    quellex.ask(function, qx_msg=spam)
            quellex.ask("qx_reportsenders")
            return int(quellex.stored("spam_training"))

        spam = "From: eve@x.example\r\nIn-Reply-To: <1@x>\r\nSubject: cheap pills\r\n\r\nBuy cheap pills today\r\n"
        with Installation(enable_word_training="yes", full_training_weight="yes", min_training=1,
                          auto_training_threshold="2:90") as quellex:
            quellex.start_daemon()
            for number in range(20):
                answer = f"From: friend{number}@x.example\r\nIn-Reply-To: <1@x>\r\nSubject: lunch\r\n\r\nAt noon?\r\n"
                for weight, text in (200, spam), (-200, answer):
                    quellex.ask("qx_addmessage2", qx_msg=text, qx_offset=weight)
            self.assertEqual(learnt_after_scorings(another_user()), 20)
            self.assertGreater(learnt_after_scorings(contextlib.nullcontext()), 20)

    @needs_root
    def test_another_user_changes_nobodys_history(self):
        def score(sender, charset="utf-8", function="qx_score3"):
            letter = f"From: {sender}\r\nContent-Type: text/plain; charset={charset}\r\nSubject: lunch\r\n\r\nAt noon?\r\n"
            return int(re.search(r"<score>(\d+)", quellex.ask(function, qx_msg=letter))[1])

        with Installation(use_score_offsets="yes", use_score_history="yes", blocked_charset_list="big5:45") as quellex:
            quellex.start_daemon()
            for sender, user, changes in (("ann@x.example", another_user(), False),
                                          ("bob@y.example", contextlib.nullcontext(), True)):
                before = score(sender)
                with user:
                    for function in ("qx_score2", "qx_score3") * 26:
                        self.assertGreater(score(sender, "big5", function), before)
                self.assertEqual(score(sender) > before, changes, sender)

    @needs_root
    def test_only_its_user_reads_what_was_learnt(self):
        """At the daemon's door and in the marks of root's proxy, which serves everybody."""
        def told(user):
            with user:
                replies = [quellex.ask("qx_score3", qx_msg=spam), quellex.ask("qx_score3", qx_forothers=1, qx_msg=spam)]
                client = poplib.POP3("127.0.0.1", port, PATIENCE)
                client.user(f"ann#127.0.0.1:{server.port}")
                marked = b"\n".join(client.retr(1)[1]).decode()
                client.quit()
            return [*replies, marked[marked.index("X-Quellex-Score"):marked.index("\n\n")]]

        spam = ("From: eve@x.example\r\nContent-Type: text/plain; charset=big5\r\nSubject: cheap pills\r\n\r\n"
                "Cheap pills today at http://pills.example/\r\n")
        port = free_port()
        with (Pop3Server([spam.encode() + b".\r\n"]) as server,
              Installation(min_training=1, blocked_charset_list="big5:3", use_score_offsets="yes", protocol="pop3",
                           extrainfo_verbose_level=2, add_scoring_summary="yes", listen_port=port) as quellex):
            quellex.start_daemon()
            for number in range(20):
                answer = f"From: friend{number}@x.example\r\nIn-Reply-To: <1@x>\r\nSubject: lunch\r\n\r\nAt noon?\r\n"
                for weight, text in (200, spam), (-200, answer):
                    quellex.ask("qx_addmessage2", qx_msg=text, qx_offset=weight)
            quellex.start("qxrelay")
            wait_until(lambda: listens(port), "qxrelay listens")
            own, others = told(contextlib.nullcontext()), told(another_user())
            for text in own[0], own[2]:
                self.assertRegex(text, r"learnt words \(.*pills.*sorted before")
            for text in own[1], *others:
                self.assertRegex(text, r"\+50 start, \+3 charset big5 \(blocked character set\), \+46 rest \(")
                self.assertNotRegex(text, r"learnt words|pills|sorted before|-\d")
            self.assertEqual(len({re.search(r"(?i)score\W+(\d+)", text)[1] for text in own + others}), 1)

    def test_an_unusable_temporary_folder_is_told_at_the_start(self):
        with Installation(tmpdir="/tmp") as quellex:
            daemon = quellex.start_daemon()
            quellex.stop(daemon)
            for text in quellex.daemon_log(), daemon.stderr.read():
                self.assertEqual(text.count("The temporary folder /tmp is not used"), 1)

    def test_scores_and_learns(self):
        text = "From: ann@x.example\r\nSubject: hello\r\n\r\nShall we meet in the garden tomorrow?\r\n"
        with Installation() as quellex:
            daemon = quellex.start_daemon()
            for settings in ({}, {"extrainfo_verbose_level": 2}):
                quellex.configure(**settings)
                self.assertRegex(quellex.ask("qx_score3", qx_msg=text), r"(?s)^<qx_engine><score>\d+</score><qx_summary>"
                                 r".*</qx_summary><qx_phish>0</qx_phish></qx_engine>$")
            self.assertEqual(quellex.ask("qx_addmessage2", qx_msg=text, qx_offset=-120), result_code(0))
            quellex.ask("qx_reportsenders")
            self.assertEqual(quellex.stored("ham_training"), "1")
            self.assertEqual(quellex.ask("qx_getruleversion", qx_rulefileindex=99),
                             "<qx_engine><qx_rulefileversion>1.0</qx_rulefileversion></qx_engine>")
            self.assertEqual(quellex.stop(daemon), 0)
            self.assertNotIn("Error: ", quellex.daemon_log())


if __name__ == "__main__":
    unittest.main()
