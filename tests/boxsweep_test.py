"""The folder scanner with the real engine, on stores that qxfolders wrote."""

from desktop import desktop

import fcntl
import gzip
import hashlib
import os
import poplib
import re
import shutil
import subprocess
import time
import unittest

from installation import BIN, PATIENCE, another_user, needs_root, wait_until
from mail_servers import Pop3Server
from sorted_folders import APPROVE, BLOCK, SortingUser

TITLE = "Tolvane Anti-Spam"


def mail(sender, text, fields=""):
    way = "Received: from mx.home.test by home.test\r\n"
    return f"{way}From: {sender}\r\nSubject: {text}\r\n{fields}\r\n{text}\r\n".encode()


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
            self.assertNotIn(b"Application Data", printed)
            self.assertIn(b'"Scanning your folders" in the help', printed.splitlines()[-1])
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
            self.assertEqual(home.lines("blocked_senders"), ["eve@spam.test"])

            os.remove(home.path("mail", BLOCK, "c\nd"))
            home.write_store()
            home.sort(BLOCK, "a", spam(2))
            left_by_a_kill = home.path("store", BLOCK + ".dbxk3x0q7")
            open(left_by_a_kill, "w").close()
            home.write_store()
            self.assertFalse(os.path.exists(left_by_a_kill))
            home.scan()
            self.assertEqual(len(home.lines("oeblocked")), 3)
            self.assertIn("eve2@spam.test", home.lines("blocked_senders"))

            home.sort(BLOCK, "a", spam(30))  # another message under a name that is known
            home.write_store()
            home.scan()
            self.assertIn("eve30@spam.test", home.lines("blocked_senders"))

            for words, code in ((["write", "mail"], 2), (["account", "a", "b", "c", "0"], 2), (["write", "none", "store"], 1),
                                (["write", "mail/" + BLOCK, "store"], 1)):
                self.assertEqual(home.qxfolders(*words).returncode, code, words)

    def test_no_message_passes_for_another(self):
        with SortingUser() as home:
            def learn(mail="mail", store="mail/.store"):
                home.write_store(mail, store)
                return home.learn()

            for number in range(5):
                home.sort(BLOCK, str(number), spam(number))
                home.sort("Müll", str(number), spam(number + 10))
                home.sort(APPROVE, str(number), letter(number))
            self.assertEqual(learn(), (5, 5))
            home.change(oe_block_folder="Müll")
            self.assertEqual(learn(), (5, 0))
            home.change(oe_block_folder=BLOCK)
            self.assertEqual(learn(), (0, 0))

            shutil.rmtree(home.path("mail", ".store"))
            home.sort(BLOCK, "0 new", spam(20))
            self.assertEqual(learn(), (1, 0))
            self.assertEqual(learn(store="elsewhere"), (0, 0))
            home.sort("../other/" + BLOCK, "0", spam(30))
            self.assertEqual(learn("other", "other/.store"), (1, 0))
            os.rename(home.path("mail"), home.path("moved"))
            self.assertEqual(learn("moved", "moved/.store"), (0, 0))
            os.rename(home.path("moved"), home.path("mail"))

            # Maildirs and Thunderbird change names and notes when a message is read; MH uses names again.
            os.rename(home.path("mail", BLOCK, "0"), home.path("mail", BLOCK, "0:2,S"))
            home.sort(BLOCK, "1", b"X-Mozilla-Status: 0001\n" + spam(1).replace(b"\r", b""))
            home.sort(BLOCK, "2", spam(9))
            self.assertEqual(learn(), (1, 0))

            # Each move is a lesson, and so is a copy in another folder.
            for source, target, lessons in ((BLOCK, APPROVE, (0, 1)), (APPROVE, BLOCK, (1, 0))):
                os.rename(home.path("mail", source, "3"), home.path("mail", target, "3 moved"))
                os.rename(home.path("mail", target, "3 moved"), home.path("mail", target, "3"))
                self.assertEqual(learn(), lessons)
            home.sort(APPROVE, "copy", spam(4))
            home.sort(BLOCK, "copy", spam(4))
            self.assertEqual(learn(), (0, 1))

            ids = home.path("conf", "message-ids.gz")
            os.remove(ids)
            self.assertEqual(learn(), (0, 0))
            with open(ids, "r+b") as file:
                file.seek(40)
                file.write(b"damage")
            home.sort(BLOCK, "newer", spam(21))
            self.assertEqual(learn(), (1, 0))

            shutil.rmtree(home.path("mail", BLOCK))
            os.mkdir(home.path("mail", BLOCK))
            learn()
            self.assertEqual(home.lines("oeblocked"), [])

    def test_a_folder_goes_with_its_last_message(self):
        with SortingUser() as home:
            home.sort(BLOCK, "1", spam(1))
            home.write_store()
            self.assertEqual(home.learn(), (1, 0))
            for source, target, lessons in ((BLOCK, APPROVE, (0, 1)), (APPROVE, BLOCK, (1, 0)), (BLOCK, APPROVE, (0, 1))):
                os.rename(home.path("mail", source), home.path("mail", target))
                home.write_store()
                self.assertEqual(home.learn(), lessons)

    def test_the_store_of_an_older_release(self):
        """It numbered each folder from 1, and knew a message by the store's list alone."""
        messages = {BLOCK: spam, APPROVE: letter, "Junk": lambda number: spam(number + 10)}
        for settings in ((BLOCK, "Junk"), ("Junk", BLOCK)):
            with self.subTest(settings), SortingUser() as home:
                for folder, message in messages.items():
                    for number in range(1, 6):
                        home.sort(folder, str(number), message(number))
                        home.sort(f"../{folder} alone/{folder}", str(number), message(number))
                    home.write_store(folder + " alone")
                    os.remove(home.path("conf", "message-ids.gz"))
                    os.remove(home.path("store", ".lock"))  # so that the next folder leaves this one in the store
                    with open(home.path("store", folder + ".ids"), "w") as ids:
                        ids.write("5\n" + "".join(f"{number} {len(message(number))} {number}\n" for number in range(1, 6)))
                # An empty folder has emptied the first one's id file.
                for name, first in ("oeblocked.words", 16 * "0"), ("oeblocked.rules", 16 * "0"), ("oeapproved", ""):
                    with open(home.path("conf", name), "w") as learnt:
                        learnt.write(first + "\r\n1\r\n2\r\n3\r\n4\r\n5\r\n")
                for name, text in (("qxwh", b'a:3:{s:3:"ham";i:0;s:4:"spam";i:0;s:5:"words";a:0:{}}'), ("qxrh", b"a:0:{}")):
                    with gzip.open(home.path("conf", name + ".bin.full"), "w") as history:
                        history.write(text + hashlib.md5(text).hexdigest().encode())
                home.sort(BLOCK, "0 new", spam(20))
                lessons = {BLOCK: (1, 0), "Junk": (5, 0)}
                for name, store in zip(2 * settings, ("other", "other", "store", "store")):
                    home.change(oe_block_folder=name)
                    home.write_store(store=store)
                    self.assertEqual(home.learn(), lessons.pop(name, (0, 0)), name)

    def test_a_store_takes_the_place_of_nothing_that_qxfolders_did_not_make(self):
        def archive_of(home, *folders, outlook_express):
            for folder in folders:
                home.sort(f"../old/{folder}", "1", spam(1))
            home.write_store("old", "archive")
            os.remove(home.path("archive", ".lock"))
            for name in os.listdir(home.path("archive")) if outlook_express else ():
                with open(home.path("archive", name), "r+b") as file:
                    file.seek(16)
                    file.write(bytes.fromhex("4fa309d4 05000000 05000000"))  # as that program begins
            return files(home)

        def files(home):
            return {name: home.read("archive", name) for name in os.listdir(home.path("archive"))}

        for left_by_older_release in (False, True):
            with self.subTest(left_by_older_release), SortingUser() as home:
                before = archive_of(home, "Inbox", "Friends", outlook_express=True)
                if left_by_older_release:
                    before[".lock"] = b""
                    open(home.path("archive", ".lock"), "w").close()
                home.sort("Inbox", "1", spam(2))
                for _ in range(2):
                    done = home.qxfolders("write", "mail", "archive")
                    self.assertEqual((done.returncode, done.stdout), (1, ""))
                    self.assertIn("Folders.dbx was not made by qxfolders", done.stderr)
                    self.assertEqual(files(home), before)

        with SortingUser() as home:
            before = archive_of(home, "Friends", "Work", outlook_express=False)
            home.sort("Folders", "1", spam(2))
            self.assertEqual(home.qxfolders("write", "mail", "archive").returncode, 1)
            self.assertEqual(files(home), before)
            os.rename(home.path("mail", "Folders"), home.path("mail", "Gone"))
            home.write_store(store="archive")
            shutil.copy(home.path("archive", "Work.dbx"), home.path("archive", "By hand.dbx"))
            os.rename(home.path("mail", "Gone"), home.path("mail", BLOCK))
            home.write_store(store="archive")
            self.assertEqual(set(files(home)), {*before, "By hand.dbx", BLOCK + ".dbx", ".lock"})

        with SortingUser() as home:
            archive_of(home, "Inbox", outlook_express=True)
            os.rename(home.path("archive", "Folders.dbx"), home.path("archive", "Inbox.dbxbackup"))
            before = files(home)
            home.sort("Inbox", "1", spam(2))
            self.assertEqual(home.qxfolders("write", "mail", "archive").returncode, 1)
            self.assertEqual(files(home), before)

        with SortingUser() as home:
            home.sort("Inbox", "1", spam(2))
            os.mkdir(home.path("archive"))
            backups = {"Inbox.dbxbackup", "Inbox.dbx241225", "Inbox.dbxjune25"}
            for name in backups:
                open(home.path("archive", name), "w").close()
            home.write_store(store="archive")
            self.assertEqual(set(files(home)), {*backups, "Folders.dbx", "Inbox.dbx", ".lock"})

    def test_one_folder_keeps_no_other_from_teaching(self):
        with SortingUser() as home:
            home.sort(BLOCK, "1", spam(1))
            home.sort("Sent Items", "1", letter(1))
            home.write_store()
            ids = gzip.decompress(home.read("conf", "message-ids.gz"))
            with gzip.open(home.path("conf", "message-ids.gz"), "w") as file:
                file.write(re.sub(rb"^\d+", b"16777215", ids))  # the last one that a store can hold
            os.symlink("/proc/self/mem", home.path("mail", BLOCK, "unreadable"))
            with open(home.path("mail", BLOCK, "film"), "wb") as film:
                film.truncate(1 << 40)
            for folder in APPROVE, "Folders", "Sent Items":
                home.sort(folder, "2", letter(2))
            printed = home.write_store()
            self.assertIn(BLOCK + ": 1 message\n", printed)
            for passed_over in BLOCK + "/film is", BLOCK + "/unreadable:", APPROVE + ":", "Folders:", "Sent Items:":
                self.assertIn(f"mail/{passed_over} ", printed)
            self.assertEqual(home.learn(), (1, 1))

    @needs_root
    def test_another_user_holds_up_no_run(self):
        with SortingUser() as home:
            os.chmod(home.folder, 0o755)
            home.sort(BLOCK, "1", spam(1))
            home.write_store()
            os.chmod(home.path("store", ".lock"), 0o644)  # by an older release
            with another_user():
                lock = open(home.path("store", ".lock"))
                fcntl.lockf(lock, fcntl.LOCK_SH)
            with lock:
                home.write_store()

    def test_other_forms_of_mail_folders_are_named(self):
        with SortingUser() as home:
            mbox = b"".join(b"From eve@spam.test Sat Dec 26 19:31:01 2026\n" + spam(number) + b"\n" for number in range(2))
            home.sort(BLOCK, "one", b"From eve@spam.test Sat Dec 26 19:31:01 2026\n" + spam(1) + b"\nFrom here on\nall: is text\n")
            home.sort(BLOCK, "mbox", mbox)
            home.sort("", "Inbox", mbox)
            home.sort("", "Empty", b"")
            home.sort("", "Empty.msf", b"// mork")
            for name in ("cur", "new"):
                home.sort(f".Spam/{name}", "1", spam(2))
            os.symlink("gone", home.path("mail", APPROVE))
            printed = home.write_store()
            self.assertIn(BLOCK + ": 1 message\n", printed)
            named = dict(re.findall(r"mail/(.*) is an? (.+)\n", printed))
            self.assertEqual(named, {".Spam": "Maildir", BLOCK + "/mbox": "mbox", "Inbox": "mbox", "Empty": "mbox",
                                     APPROVE: "link to nothing"})
            self.assertIn("docs/teaching.md", printed)
            self.assertEqual(home.learn(), (1, 0))

    def test_inner_folders_and_compressed_messages_are_named(self):
        with SortingUser() as home:
            for folder in (f".{APPROVE}", f".{APPROVE}.Inner"):
                for name in ("cur", "new"):
                    home.sort(f"../Maildir/{folder}/{name}", "1", gzip.compress(letter(1)))
            home.sort(f"../Maildir/.{APPROVE}/cur", "2", letter(2))
            home.sort(f"../Maildir/.{APPROVE}/cur", "3", gzip.compress(letter(3)))
            home.sort(BLOCK + "/Inner", "1", spam(1))
            home.sort("Inbox/Work", "1", letter(1))
            home.sort("Sent Items/2025", "1", letter(1))
            os.mkdir(home.path("Maildir", f".{APPROVE}.sbd"))
            os.symlink(f"../Maildir/.{APPROVE}/cur", home.path("mail", APPROVE))
            printed = home.write_store()
            self.assertIn(APPROVE + ": 1 message\n", printed)
            self.assertIn(f"mail/{APPROVE}/1 and 1 more are compressed\n", printed)
            self.assertEqual(re.findall("/(.*) is a folder inside another\n", printed),
                             [home.path("Maildir", f".{APPROVE}.Inner")[1:], f"{BLOCK}/Inner"])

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
