"""The folder scanner with the real engine, on stores that qxfolders wrote."""

from desktop import desktop

import os
import poplib
import subprocess
import time
import unittest

from installation import BIN, PATIENCE, wait_until
from mail_servers import Pop3Server
from sorted_folders import APPROVE, BLOCK, SortingUser

TITLE = "Tolvane Anti-Spam"


def mail(sender, text, fields=""):
    return f"From: {sender}\r\nSubject: {text}\r\n{fields}\r\n{text}\r\n".encode()


def spam(number):
    return mail(f"Eve <eve{number}@spam.test>", f"zorgle blatt quux offer {number}")


def letter(number):
    return mail(f"friend{number}@home.test", f"garden tomorrow weather {number}")


class Scanner(unittest.TestCase):
    def test_daemon_and_proxy_judge_by_what_was_sorted(self):
        screen = desktop()
        with SortingUser(auto_training_threshold="0:100") as home, Pop3Server([spam(7) + b".\r\n"]) as server:
            home.environment.update(screen.environment)
            home.start_daemon()
            home.start_relay()
            for number in range(50):
                home.sort(BLOCK, f"{number}.eml", spam(number))
                home.sort(APPROVE, f"{number}.eml", letter(number))
            home.write_store()

            window = home.start("boxsweep", "-SHOW")
            screen.wait_for_text(window.pid, "Outlook Express scan finished.")
            self.assertIn("Blocked addresses added : 50", screen.texts(window.pid))
            wait_until(lambda: home.score(letter(99)) < 20, "the daemon has read what was learnt")
            self.assertGreaterEqual(home.score(spam(99)), 90)
            client = poplib.POP3("127.0.0.1", home.relay_port, PATIENCE)
            client.user(f"ann#127.0.0.1:{server.port}")
            client.pass_("secret")
            self.assertIn(b"X-Quellex-Score: 100", client.retr(1)[1])
            client.quit()

            # The window that is left open stops no later scan, and that learns only what is new.
            home.sort(BLOCK, "new.eml", spam(50))
            home.write_store()
            home.scan()
            self.assertEqual((home.stored("spam_training"), home.stored("ham_training")), ("51", "50"))
            screen.activate(TITLE)
            screen.key("Return")
            self.assertEqual(window.wait(PATIENCE), 0)

    def test_a_running_daemon_hears_of_offsets(self):
        with SortingUser(use_score_offsets="yes", auto_training_threshold="0:100") as home:
            home.start_daemon()
            self.assertGreater(home.score(spam(1)), 10)
            home.sort(APPROVE, "1", spam(1))
            home.write_store()
            home.scan()
            wait_until(lambda: home.score(spam(1)) < 10, "the daemon has read the offset")

    def test_a_fresh_installation_only_logs(self):
        with SortingUser() as home:
            home.scan()
            self.assertIn(b"Unable to open block folder.", home.read("console.txt"))
            printed = subprocess.check_output([os.path.join(BIN, "boxsweep"), "-show"], timeout=PATIENCE,
                                              env={"QUELLEX_HOME": home.environment["QUELLEX_HOME"]})
            self.assertIn(b"Unable to open block folder.\n", printed)
            self.assertEqual([name for name in os.listdir(home.conf) if name.startswith("oe") or "senders" in name], [])

    def test_ids_senders_and_dates_of_the_stand_in(self):
        def dated(hours_ago, zone):
            local = time.gmtime(time.time() + 3600 * (zone - hours_ago))
            return mail("a@a.test", "hello", time.strftime(f"Date: %d %b %Y %H:%M:%S {zone * 100:+05}\r\nTo: b@b.test\r\n", local))

        with SortingUser() as home:
            home.sort("Inbox", "1 young", dated(20, -11))
            home.sort("Inbox", "2 old", dated(30, 11))
            home.sort("Inbox", "3 old file", mail("a@a.test", "no date"))
            os.utime(home.path("mail", "Inbox", "3 old file"), (0, 0))
            home.sort(BLOCK, "b", mail('"Eve; com" <Eve@Spam.test>, odd@spam.test', "x", "Reply-To: other@spam.test\r\n"))
            home.sort(BLOCK, "c\nd", b"")
            home.sort(BLOCK, ".hidden", spam(1))
            home.write_store()
            home.scan()
            self.assertEqual(home.lines("oeinbox"), ["2", "3"])
            self.assertEqual(home.lines("blocked_senders"), ["eve@spam.test", "odd@spam.test"])

            os.remove(home.path("mail", BLOCK, "c\nd"))
            home.write_store()
            home.sort(BLOCK, "a", spam(2))
            left_by_a_kill = home.path("store", BLOCK + ".dbx0mpzwl")
            open(left_by_a_kill, "w").close()
            home.write_store()
            self.assertFalse(os.path.exists(left_by_a_kill))
            home.scan()
            self.assertEqual(home.lines("oeblocked"), ["1", "2", "3"])
            self.assertIn("eve2@spam.test", home.lines("blocked_senders"))

            home.sort(BLOCK, "a", spam(30))  # another message under a name that is known
            home.write_store()
            home.scan()
            self.assertIn("eve30@spam.test", home.lines("blocked_senders"))

            for words, code in ((["write", "mail"], 2), (["account", "a", "b", "c", "0"], 2), (["write", "none", "store"], 1)):
                self.assertEqual(home.qxfolders(*words), code, words)

    def test_dbxscan_shows_what_the_scanner_finds(self):
        with SortingUser() as home:
            message = mail("Eve <eve@spam.test>", "offer " * 200, "Date: Sun, 7 Mar 2004 09:05:00 +0000\r\n")
            home.sort(BLOCK, "1.eml", message)
            home.write_store()

            def dbxscan(name, *words):
                command = [os.path.join(BIN, "dbxscan"), home.path("store", name), *words]
                done = subprocess.run(command, env=home.environment, capture_output=True, timeout=PATIENCE)
                return done.stdout if done.returncode == 0 else done.returncode

            self.assertIn(f"file: {BLOCK}.dbx".encode(), dbxscan("Folders.dbx"))
            records = dbxscan(BLOCK + ".dbx").decode()
            self.assertRegex(records, r"(?s)1 records\nmessage 1,.*date: 2004-03-07 09:05:00.*sender: eve@spam.test")
            self.assertEqual(dbxscan(BLOCK + ".dbx", "1"), message)
            self.assertEqual([dbxscan(BLOCK + ".dbx", "2"), dbxscan(BLOCK + ".ids")], [1, 1])


if __name__ == "__main__":
    unittest.main()
