"""The administration program on a desktop, beside the real daemon and proxy."""

from desktop import desktop

import gzip
import http.server
import os
import poplib
import re
import shutil
import signal
import socket
import threading
import unittest
from pathlib import Path

from installation import PATIENCE, Installation, free_port, wait_until
from mail_servers import Pop3Server
from name_servers import Nsd
from ports import listens

EXAMPLES = Path(__file__).parent.parent / "examples"
TITLE = "Tolvane Anti-Spam"
LETTER = b"From: ann@friends.example\r\nTo: me@home.example\r\nSubject: lunch\r\n\r\nSee you at noon.\r\n.\r\n"
GERMAN_LETTER = ("Return-Path: <ann@friends.example>\r\n"
                 "Received: from mx.friends.example (unknown [192.0.2.7]) by in.home.example\r\n"
                 "From: ann@friends.example\r\nTo: me@home.example\r\nSubject: Sonntag\r\n\r\n"
                 "Wir treffen uns am Sonntag vor dem Bahnhof und fahren dann gemeinsam mit dem Zug an den See.\r\n"
                 "Bitte bring etwas zu essen mit, denn die Gastwirtschaft ist im Winter leider geschlossen.\r\n"
                 "Wenn es regnet, bleiben wir in der Stadt und gehen in das neue Museum, von dem ich dir schrieb.\r\n"
                 "Den Fahrplan findest du unter http://www.example.com/\r\n.\r\n").encode()
ROWS = {"Enable StatShare": 4, "Scanning": 7, "SPF": 8, "Preferred Languages": 9, "Incoming Listening Port": 11,
        "Enable Subject Modification": 12, "Blocked Senders": 20, "Blocked Countries": 21, "Public Blacklists": 25,
        "Public IP/Domain Body Blacklists": 26, "Expert Options": 37}
SHOW, START_OR_STOP, APPROVE, BLOCK, HELP, ABOUT, EXIT = range(1, 8)  # the icon's menu


class WebHost(http.server.ThreadingHTTPServer):
    """Names a release."""

    class Handler(http.server.BaseHTTPRequestHandler):
        def do_GET(self):
            self.send_response(200)
            self.end_headers()
            self.wfile.write(f"version={self.server.release}\r\n".encode())

        def log_message(self, *_):
            pass

    def __init__(self, release):
        super().__init__(("127.0.0.1", 0), self.Handler)
        self.release = release
        threading.Thread(target=self.serve_forever, args=(0.01,), daemon=True).start()


class AdminTest(unittest.TestCase):
    def setUp(self):
        self.screen = desktop()
        self.home = self.enterContext(Installation())
        self.home.environment.update(self.screen.environment)
        self.home.install("admin", "qxserve", "qxrelay", "help_desktop_plenar.chm")
        shutil.copytree(EXAMPLES / "conf", self.home.conf, dirs_exist_ok=True)
        self.conf = Path(self.home.conf)
        self.port = free_port()
        self.change(listen_port=self.port, qxserve_port=self.home.first_port)
        self.home.start("qxrelay", "-i").wait(PATIENCE)

    def change(self, **settings):
        text = self.settings()
        for key, value in settings.items():
            text, found = re.subn(rf"(?m)^{key} =.*", f"{key} = {value}", text)
            text += "" if found else f"{key} = {value}\n"
        (self.conf / "quellex.conf").write_text(text)

    def settings(self):
        return (self.conf / "quellex.conf").read_text()

    def log(self):
        path = Path(self.home.path("console.txt"))
        return path.read_text("cp1252") if path.exists() else ""

    def use_web_host(self, port):
        (self.conf / "site.conf").write_text(f"web_host = 127.0.0.1:{port}\n")
        (self.conf / "site.conf").chmod(0o600)

    def start(self, *arguments, **environment):
        self.admin = self.home.start("admin", *arguments, **environment)
        self.pid = self.admin.pid
        wait_until(lambda: "Loaded Startup Form" in self.log(), "admin has started")
        if "-hide" not in arguments:
            self.screen.activate(TITLE)

    def wait_for_daemon(self):
        self.home.port = wait_until(lambda: int(self.home.stored("qxserve_port") or 0), "admin starts the daemon")

    def open_page(self, row, title):
        """With the keyboard, which must be in the tree."""
        self.screen.key("Home", *["Down"] * ROWS[row])
        self.screen.find(self.pid, "label", title)

    def press(self, button):
        self.screen.press(self.pid, button)

    def answer(self, message, key="Return"):
        """Waits for a message box, and closes it."""
        self.screen.wait_for_text(self.pid, message)
        wait_until(lambda: any(control.getRoleName() == "push button" and control.name in ("OK", "Yes") and
                               control.getState().contains(self.screen.atspi.STATE_FOCUSED)
                               for control in self.screen.controls(self.pid)), "the message has the keyboard")
        self.screen.key(key)
        wait_until(lambda: not any(message in text for text in self.screen.texts(self.pid)), "the message goes")

    def apply(self, line):
        button = self.screen.find(self.pid, "push button", "Apply")
        wait_until(lambda: button.getState().contains(self.screen.atspi.STATE_ENABLED), "the change has arrived")
        self.press("Apply")
        wait_until(lambda: line in self.settings(), f"{line} is saved")

    def fetch(self, server):
        client = poplib.POP3("127.0.0.1", self.port, PATIENCE)
        client.user(f"me#127.0.0.1:{server.port}")
        client.pass_("secret")
        lines = client.retr(1)[1]
        client.quit()
        return b"\n".join(lines).decode()

    def test_what_is_applied_holds_for_the_next_mail(self):
        server = self.enterContext(Pop3Server([LETTER]))
        self.start()
        self.wait_for_daemon()
        self.press("Start POP Proxy")
        self.screen.find(self.pid, "label", "Service Is Running")
        self.assertIn("Subject: lunch", self.fetch(server))

        self.screen.click(self.screen.find(self.pid, "table cell", "Enable Subject Modification"))
        self.screen.press(self.pid, "Exclusive", "radio button")
        self.apply("spam_subject = 1\n")
        marked = self.fetch(server)
        self.assertIn("Subject: [quellex] lunch", marked)
        self.assertNotIn("X-Quellex-Flag", marked)

        self.screen.tray_menu(self.pid, BLOCK)
        self.screen.activate("Sender")
        self.screen.type("Friends.Example")
        self.screen.key("Return")
        self.screen.wait_closed("Sender")
        self.assertIn("X-Quellex-Score: 100", self.fetch(server))

        self.screen.activate(TITLE)
        self.press("Stop POP Proxy")
        self.screen.activate("Tolvane Admin Console")
        self.answer("The Tolvane Anti-Spam service has been stopped.")
        self.assertRaises(ConnectionRefusedError, self.fetch, server)

    def test_language_country_block_lists_and_spf_hold_for_the_next_mail(self):
        names = self.enterContext(Nsd({".": 'friends.example. TXT "v=spf1 -all"\n'
                                            "7.2.0.192.b.barracudacentral.org. A 127.0.0.2\n"
                                            "example.com.dbl.spamhaus.org. A 127.0.1.2\n"}))
        server = self.enterContext(Pop3Server([GERMAN_LETTER]))
        self.change(dnscache_dns_server=names.server, rbl_timeout=PATIENCE, dnsbl_timeout=PATIENCE,
                    scoring_timeout=PATIENCE)
        self.home.add_starter_data(14)
        with gzip.open(self.conf / "qx5.bin.full.2026.01.01.00.00.00", "wt") as countries:
            countries.write("3221225984,3221226239,AL\n")
        self.start("-install")
        self.wait_for_daemon()
        self.screen.find(self.pid, "label", "Service Is Running")

        def summary():
            return re.search(r"X-Quellex-Summary: (.*(\n .*)*)", self.fetch(server))[1].replace("\n", "")

        def toggle(page, keys, line):
            """The keys lead to an entry of the page's list."""
            self.open_page(page, page)
            self.screen.key("Tab", *keys, "space", "shift+Tab")
            self.apply(line)

        for page, keys, key, value, reason in (
                ("Preferred Languages", ["e"], "home_language_list", "EN", "+20 language de"),
                ("Blocked Countries", ["Down"], "blocked_country_list", "AL", "+100 country al"),
                ("Public Blacklists", [], "rbl_list", "b.barracudacentral.org", "+100 rbl"),
                ("Public IP/Domain Body Blacklists", ["Down"], "dnsbl_list", "dbl.spamhaus.org:127.0.1.2:100",
                 "+100 dnsbl")):
            toggle(page, keys, f"\n{key} = {value}\n")
            self.assertIn(reason, summary())
            toggle(page, [], f"\n{key} = \n")
            self.assertNotIn(reason, summary())

        self.open_page("SPF", "Enable SPF (Sender Policy Framework)")
        self.screen.key("space")
        self.open_page("Expert Options", "Expert Options")
        self.screen.press(self.pid, "Check all sender domains for SPF policy.", "check box")
        self.assertNotIn("spf", summary())
        self.apply("enable_all_spf = yes\n")
        self.assertIn("+10 spf fail", summary())

    def test_the_daemon_needs_no_mail_to_learn_that_statshare_is_off(self):
        self.change(enable_stat_file="yes", enable_stat_file_upload_thread="yes")
        self.start()
        self.wait_for_daemon()
        self.open_page("Enable StatShare", "Enable StatShare")
        self.screen.key("space")
        self.apply("enable_stat_file_upload_thread = no\n")
        wait_until(lambda: "Done reloading." in self.home.daemon_log(), "the daemon reads its settings")

    def test_a_proxy_that_is_a_plain_process_counts_too(self):
        scanned = self.home.stand_in("boxsweep")
        self.home.start("qxrelay", "-d").wait(PATIENCE)
        first = self.home.start("qxrelay")
        self.start()
        self.screen.find(self.pid, "label", "Service Is Running")
        self.open_page("Scanning", "Scan Outlook Express Folders")
        self.screen.key("space")
        self.screen.find(self.pid, "label", "Off")
        self.press("Scan Now")  # a change restarts the proxy, and there is no service
        self.assertEqual(first.wait(PATIENCE), 0)
        wait_until(lambda: scanned() == "-show" and listens(self.port), "scanner and proxy are started")

        self.press("Stop POP Proxy")
        self.answer("has been stopped")
        self.assertEqual(self.home.running("qxrelay"), [])

    def test_the_keyboard_alone_changes_a_setting_and_adds_a_sender(self):
        self.start()
        self.open_page("Blocked Senders", "Blocked Senders")
        self.screen.key("alt+a")
        self.screen.activate("Sender")
        self.screen.type("spam@example.com")
        self.screen.key("Return")
        self.screen.wait_closed("Sender")
        self.assertEqual((self.conf / "blocked_senders").read_bytes(), b"spam@example.com\r\n")

        self.screen.activate(TITLE)
        self.open_page("Enable Subject Modification", "Subject Modification")
        self.screen.key("Tab", "Tab", "Left", "Return")
        self.screen.wait_closed(TITLE)
        self.assertIn("spam_subject = 89\n", self.settings())

    def test_an_export_asks_before_it_replaces_a_file(self):
        (self.conf / "blocked_senders").write_text("spam@example.com\n")
        exported = Path(self.home.path("list.txt"))
        exported.write_text("the other list")
        self.start()
        self.open_page("Blocked Senders", "Blocked Senders")
        for key, content in (("Escape", b"the other list"), ("alt+y", b"spam@example.com\r\n")):
            self.press("Export")
            self.screen.activate("Export")
            self.screen.type(str(exported))
            self.screen.key("Return")
            self.screen.wait_for_text(self.pid, "already exists")
            self.screen.key(key)
            wait_until(lambda: not any("already exists" in text for text in self.screen.texts(self.pid)), "it is answered")
            for _ in self.screen.windows("Export"):
                self.screen.key("Escape")
            self.screen.wait_closed("Export")
            self.assertEqual(exported.read_bytes(), content)

    def test_a_save_of_nothing_changes_no_line_and_no_reply(self):
        def replies():
            return [self.home.ask("qx_score3", qx_msg=mail.read_text("latin-1"))
                    for mail in sorted((EXAMPLES / "mail").glob("*/*.eml"))]

        settings = self.settings()
        self.start()
        self.wait_for_daemon()
        before = replies()
        self.open_page("Enable StatShare", "Enable StatShare")
        self.screen.key("space", "space", "Return")
        wait_until(lambda: "Reload settings..." in self.log(), "the settings are saved")
        self.assertEqual(self.settings(), settings)
        self.assertEqual(replies(), before)
        self.assertIn("Done reloading.", self.home.daemon_log())

        os.kill(self.home.running("qxserve")[0], signal.SIGTERM)
        wait_until(lambda: not self.home.running("qxserve"), "the daemon ends")
        self.home.start_daemon()
        self.assertEqual(replies(), before)

    def test_the_icon_and_the_small_windows(self):
        self.start("-hide")
        self.wait_for_daemon()
        self.assertEqual(self.screen.windows(TITLE), [])
        self.screen.tray_menu(self.pid, START_OR_STOP)
        wait_until(lambda: "Proxy Start End" in self.log(), "the proxy is started")
        socket.create_connection(("127.0.0.1", self.port)).close()
        self.screen.tray_menu(self.pid, START_OR_STOP)
        self.answer("has been stopped")

        self.screen.tray_menu(self.pid, ABOUT)
        self.screen.activate(TITLE)
        self.screen.wait_for_text(self.pid, "Last rule update:  - ")  # there never was one
        self.assertNotIn("Winsock Error", self.log())
        self.screen.key("Escape")
        self.screen.wait_closed(TITLE)

        self.screen.tray_menu(self.pid, HELP)
        self.screen.activate(TITLE + " Help")
        self.screen.key("Escape")
        self.screen.wait_closed(TITLE + " Help")

        self.screen.tray_icon(self.pid)
        self.screen.xdotool("click", 1)
        self.screen.activate(TITLE)
        self.home.store("ProxyCaught", 4711)
        self.screen.key("alt+l", "Return")
        self.screen.activate("View Statistics")
        self.screen.find(self.pid, "label", "4711")
        self.press("Reset")
        wait_until(lambda: self.home.stored("ProxyCaught") == "0", "the counter is reset")
        self.screen.key("Escape")
        self.screen.wait_closed("View Statistics")

        self.screen.tray_menu(self.pid, EXIT)
        self.assertEqual(self.admin.wait(PATIENCE), 0)
        self.assertRegex(self.log(), r"(?s)admin\.exe : 6\.0\.0\nqxserve\.exe : 6\.00\.0000\n.*Main Form End\n.*Application End\n$")

    def test_a_second_start_shows_the_window_also_after_its_close_box(self):
        self.start("-install")
        self.screen.find(self.pid, "push button", "Stop POP Proxy")
        self.screen.key("alt+F4")
        self.screen.wait_closed(TITLE)
        self.assertEqual(self.home.start("admin", "-HIDE").wait(PATIENCE), 0)
        self.assertIn("lReturn = 0", self.log())
        self.assertEqual(self.home.start("admin").wait(PATIENCE), 0)
        self.screen.activate(TITLE)
        self.assertEqual(self.log().count("Start Main Form Load"), 2)

    def test_without_a_display_it_says_so(self):
        admin = self.home.start("admin", DISPLAY="")
        self.assertEqual(admin.wait(PATIENCE), 1)
        self.assertIn("no display", admin.stderr.read())

    def test_a_taken_port_is_told(self):
        self.enterContext(socket.create_server(("127.0.0.1", self.port)))
        self.start()
        self.press("Start POP Proxy")
        self.answer("Unable to start the Tolvane Anti-Spam Proxy")
        self.screen.find(self.pid, "label", "Service Is Stopped")

    def test_silent_peers_hold_up_neither_the_window_nor_its_end(self):
        silent = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        self.use_web_host(silent.getsockname()[1])
        self.start("-install")
        self.wait_for_daemon()
        self.screen.find(self.pid, "label", "Service Is Running")
        for program in ("qxserve", "qxrelay"):
            for process in self.home.running(program):
                os.kill(process, signal.SIGSTOP)

        self.press("Stop POP Proxy")
        self.open_page("Incoming Listening Port", "Inbound Listening Port")
        self.answer("Unable to stop the Tolvane Anti-Spam Proxy")
        self.screen.tray_menu(self.pid, ABOUT)
        self.screen.wait_for_text(self.pid, "Last rule update:  - ")
        self.assertIn("Winsock Error: Connection timed out.", self.log())
        self.assertEqual(self.home.stop(self.admin), 0)

    def test_rubbish_in_every_key_and_an_unreadable_list_are_told(self):
        (self.conf / "quellex.conf").write_text(re.sub(r"(?m)^(\w+) =.*", "\\1 = <b>\x01%1", self.settings()))
        (self.conf / "blocked_senders").mkdir()
        self.start()
        self.screen.key(*["Down"] * ROWS["Blocked Senders"])
        self.answer("blocked_senders: Is a directory")
        self.screen.activate(TITLE)
        self.screen.key("End")
        self.screen.press(self.pid, "Use real time SPF checks.", "check box")
        self.press("Apply")
        self.answer("Please enter a numeric value.")
        self.assertIn("PopulateForm() Error 13 Type mismatch in ruleupdate", self.log())

    def test_a_new_release_is_offered_and_else_the_updater_starts(self):
        web = self.enterContext(WebHost("6.0.10"))
        self.use_web_host(web.server_port)
        self.change(enable_upgrade_notification="yes", last_upgrade_notification="6.0.9")
        opened, updated = self.home.stand_in("xdg-open"), self.home.stand_in("qxfetch")
        self.start("-hide", PATH=self.home.folder + ":" + os.environ["PATH"])
        self.screen.wait_for_text(self.pid, "A new release of Tolvane Anti-Spam is available")
        self.press("Yes")
        self.assertRegex(opened(), r"^http://127\.0\.0\.1:\d+/quellex/download\.html\?versionid=201201010000&product=qxplenwin$")

        web.release = "6.0.0"
        self.home.start("admin")
        self.screen.activate(TITLE)
        self.screen.key("alt+t", "Return")
        self.answer("currently up-to-date")
        self.screen.activate(TITLE)
        self.screen.key("alt+F4")
        self.screen.wait_closed(TITLE)
        self.home.start("admin")
        self.assertEqual(updated(), "1")

        web.shutdown()
        web.server_close()
        self.screen.activate(TITLE)
        self.screen.key("alt+t", "Return")
        self.answer("The check for updates failed")

    def test_scan_now_starts_proxy_and_scanner(self):
        scanned = self.home.stand_in("boxsweep")
        self.start()
        self.screen.click(self.screen.find(self.pid, "table cell", "Enable Scanning of Outlook Express Folders"))
        self.press("Scan Now")
        wait_until(lambda: scanned() == "-show", "the scanner shows its window")
        socket.create_connection(("127.0.0.1", self.port)).close()
        wait_until(lambda: self.home.stored("LastOEScan"), "the scan is noted")


if __name__ == "__main__":
    unittest.main()
