"""One day of a user, from the start that ./run makes to the removal: on a desktop, and without a display."""

from desktop import desktop

import contextlib
import hashlib
import os
import poplib
import re
import signal
import subprocess
import unittest
from pathlib import Path

from apache import Apache
from dovecot import Dovecot
from installation import BIN, PATIENCE, wait_until
from rule_server import KEY, RuleServer
from sorted_folders import APPROVE, BLOCK, SortingUser

SOURCE = Path(__file__).resolve().parent.parent
TITLE = "Tolvane Anti-Spam"
ADD_TO_BLOCKED = 4  # in the menu of the options window's icon


def examples(kind, but=()):
    files = sorted((SOURCE / "examples" / "mail" / kind).iterdir())
    return [file.read_bytes() for file in files if file.stem not in but]


def mail(sender, subject, text):
    return (f"From: {sender}\r\nTo: ann@home.example\r\nDate: Mon, 14 Dec 2026 07:00:00 +0000\r\n"
            f"Subject: {subject}\r\n\r\n{text}\r\n").encode()


def campaign(number):
    """Spam that no rule knows."""
    return mail(f"eve@spam{number}.example", f"zorgle blatt {number}", "zorgle blatt quux frobnitz wibble")


def letter(number):
    return mail(f"friend@home{number}.example", f"garden {number}", "tomorrow the weather suits our garden")


WANTED = examples("wanted", but=("chinese", "german_shop", "japanese_shop"))  # this user reads only English
GERMAN = mail("uwe@freunde.example", "Sonntag",
              "Wir treffen uns am Sonntag vor dem Bahnhof und fahren dann gemeinsam mit dem Zug an den See.\r\n"
              "Bitte bring etwas zu essen mit, denn die Gastwirtschaft ist im Winter leider geschlossen.\r\n"
              "Wenn es regnet, bleiben wir in der Stadt und gehen in das neue Museum, von dem ich dir schrieb.")
MAILBOXES = {"wanted": WANTED, "spam": examples("spam"), "campaign": [campaign(99)], "german": [GERMAN],
             "pest": [mail("bob@pest.example", "lunch", "See you at noon.")],
             "new": [mail("new@new.example", "hello", "Try our plimsolls.")]}
NEW_RULE = "9001\tbody\tplimsolls\t40\ti\tplimsolls\t\t\tPraises plimsolls\n"


def is_marked(message):
    return "\nX-Quellex-Flag: Yes" in message or "\nSubject: [quellex]" in message


class Day(unittest.TestCase):
    """The steps that both days share."""

    def setUp(self):
        self.provider = self.enterContext(Dovecot(MAILBOXES))
        self.rule_server = self.enterContext(RuleServer())
        patient = dict.fromkeys(("scoring_timeout", "spam_timeout", "spam_timeout_value", "sntimeout"), PATIENCE)
        # The first scan by schedule comes after a minute, and would keep one by hand from running.
        self.home = home = self.enterContext(SortingUser(oe_scan="no", **patient))
        home.environment = {name: value for name, value in home.environment.items()
                            if not re.search("DISPLAY|QT_QPA|_proxy", name, re.I)}
        self.conf = Path(home.conf)

    def start(self):
        """In a process group of its own, as a terminal would."""
        self.terminal = subprocess.Popen([SOURCE / "scripts" / "start.sh", self.home.folder, os.path.dirname(BIN)],
                                         env=self.home.environment, stdout=subprocess.PIPE, text=True,
                                         start_new_session=True,
                                         preexec_fn=lambda: signal.signal(signal.SIGINT, signal.SIG_DFL))
        self.addCleanup(self.end_terminal, self.terminal)
        told = next((line for line in self.terminal.stdout if "mail proxy" in line), "")
        self.assertIn(f"127.0.0.1, port {self.home.relay_port}", told)

    def end_terminal(self, terminal):
        if terminal.poll() is None:
            os.killpg(terminal.pid, signal.SIGKILL)
        terminal.wait()
        terminal.stdout.close()

    def lose_power(self):
        self.end_terminal(self.terminal)
        self.home.kill_all()

    def stop(self):
        os.killpg(self.terminal.pid, signal.SIGINT)
        self.assertEqual(self.terminal.wait(PATIENCE), 0)
        wait_until(lambda: not self.home.running(), "no program is left")

    def fetch(self, mailbox):
        """As a mail program, it tries again when it meets a proxy that is being started anew."""
        def attempt():
            with (contextlib.suppress(OSError, poplib.error_proto),
                  contextlib.closing(poplib.POP3("127.0.0.1", self.home.relay_port, PATIENCE)) as client):
                client.user(f"{mailbox}#127.0.0.1:{self.provider.port}")
                client.pass_("secret")
                messages = [b"\n".join([b"", *client.retr(number + 1)[1]]).decode("latin-1")
                            for number in range(client.stat()[0])]
                client.quit()
                return messages

        messages = wait_until(attempt, "mail is fetched")
        self.assertEqual(len(messages), len(MAILBOXES[mailbox]))
        return messages

    def expect(self, mailbox, text):
        """Gives the one message of the mailbox once it arrives with the text. Wanted mail stays unmarked."""
        def arrives():
            unfolded = re.sub(r"\n(?=[ \t])", "", self.fetch(mailbox)[0])
            return text in unfolded and unfolded

        found = wait_until(arrives, f'"{text}" is in the header')
        for message in self.fetch("wanted"):
            self.assertIn("\nX-Quellex-Score: ", message)
            self.assertFalse(is_marked(message), message)
        return found

    def first_mail(self):
        wait_until(lambda: all(map(is_marked, self.fetch("spam"))), "the starter rules mark spam")
        self.assertFalse(is_marked(self.expect("campaign", "+50 start")))

    def teach(self):
        for number in range(50):
            self.home.sort(BLOCK, str(number), campaign(number))
            self.home.sort(APPROVE, str(number), letter(number))
        self.home.write_store()
        self.home.scan()
        self.expect("campaign", "X-Quellex-Flag: Yes")

    def name_the_rule_server(self):
        """It is asked from the daemon's next start."""
        self.rule_server.publish("qx1.bin.full.2026.02.01.00.00.00",
                                 (SOURCE / "examples" / "rules.txt").read_text() + NEW_RULE)
        (self.conf / "site.conf").write_text(f"rpc_key = {KEY.hex()}\n")
        (self.conf / "site.conf").chmod(0o600)
        self.home.change(snhost=self.rule_server.host)

    def evening(self):
        self.expect("new", "Praises plimsolls")
        self.rule_server.files = {}
        self.lose_power()
        self.start()
        self.expect("campaign", "X-Quellex-Flag: Yes")
        self.expect("german", "language de")
        self.expect("pest", "X-Quellex-Score: 100")
        self.expect("new", "Praises plimsolls")
        self.stop()


class OnADesktop(Day):
    def setUp(self):
        self.screen = desktop()
        super().setUp()
        self.updates = self.enterContext(Apache(tls=True))
        self.home.environment.update(self.screen.environment, SSL_CERT_FILE=self.updates.ca_file)

    def program(self, name):
        """While it starts another there are two."""
        return wait_until(lambda: len(found := self.home.running(name)) == 1 and found[0], f"{name} runs")

    def run_the_wizard(self):
        screen, port = self.screen, self.provider.port
        self.home.qxfolders("account", "Home", "wanted", "127.0.0.1", port)
        wizard = self.home.start("wizard")
        screen.activate("Outlook Express Configuration Wizard")
        screen.key("Return")
        screen.wait_for_text(wizard.pid, f"wanted#127.0.0.1:{port}")
        screen.key("space", "Return")
        screen.wait_for_text(wizard.pid, "Congratulations")
        screen.key("Return")
        self.assertEqual(wizard.wait(PATIENCE), 0)

    def change_settings(self, admin):
        screen = self.screen

        def open_page(row, title):
            screen.activate(TITLE)
            screen.click(screen.find(admin, "table cell", row))
            screen.find(admin, "label", title)

        open_page("Preferred Languages", "Preferred Languages")
        screen.key("Tab", "e", "space")
        open_page("Enable Subject Modification", "Subject Modification")
        screen.key("Tab", "Tab", "Right", "Return")
        screen.wait_closed(TITLE)
        wait_until(lambda: b"\nspam_subject = 91\n" in self.home.read("conf", "quellex.conf"), "the threshold is saved")
        self.expect("german", "language de")

        screen.tray_menu(admin, ADD_TO_BLOCKED)
        screen.activate("Sender")
        screen.type("pest.example")
        screen.key("Return")
        self.expect("pest", "X-Quellex-Score: 100")

    def update(self):
        content = self.home.read("qxrelay") + b"new"
        entry = f"7.0|{hashlib.md5(content).hexdigest()}|{self.updates.publish('qxrelay', content)}|app"
        listing = f'<DesktopUpdates date="1"><qxrelay>{entry}</qxrelay></DesktopUpdates>'
        self.home.store("QXUpdateURL", self.updates.publish("list.xml", listing.encode()))
        updater = self.home.start("qxfetch")
        for text, button in (("download them now?", "Yes"), ("We will need to close", "OK"),
                             ("Updates completed.", "OK")):
            self.screen.wait_for_text(updater.pid, text)
            self.screen.press(updater.pid, button)
        self.assertEqual(updater.wait(PATIENCE), 0)
        self.assertTrue(self.home.read("qxrelay") == content)

    def test_the_day(self):
        self.start()
        self.screen.activate(TITLE)
        self.screen.tray_icon(self.program("launcher"))
        self.first_mail()
        self.run_the_wizard()
        self.teach()
        self.change_settings(self.program("admin"))
        self.name_the_rule_server()
        self.update()
        self.evening()


class WithoutADisplay(Day):
    def test_the_day(self):
        self.start()
        self.first_mail()
        self.teach()
        self.home.change(spam_flag=95, spam_subject=95, home_language_list="en")
        with open(self.conf / "blocked_senders", "a") as senders:
            senders.write("pest.example\n")
        self.expect("german", "language de")
        self.name_the_rule_server()
        self.stop()
        self.start()
        self.evening()


if __name__ == "__main__":
    unittest.main()
