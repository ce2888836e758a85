"""What a person has taught outlives damaged and lost files, and counts once."""

import os
import re
import shutil
import unittest

from sorted_folders import APPROVE, BLOCK, SortingUser

STORE = "qxwh.bin.full"


def spam(number):
    return f"From: eve{number}@spam.test\r\nSubject: zorgle\r\n\r\nzorgle blatt quux offer {number}\r\n".encode()


def letter(number):
    return f"From: friend{number}@home.test\r\nSubject: garden\r\n\r\ngarden tomorrow weather {number}\r\n".encode()


class Lessons(unittest.TestCase):
    def setUp(self):
        self.home = self.enterContext(SortingUser(auto_training_threshold="0:100"))
        for number in range(3):
            self.home.sort(BLOCK, str(number), spam(number))
            self.home.sort(APPROVE, str(number), letter(number))
        self.home.write_store()

    def scan(self):
        """Gives how many messages of each kind the word store then holds."""
        self.home.scan()
        return int(self.home.stored("spam_training")), int(self.home.stored("ham_training"))

    def teach(self, message):
        self.assertIn("<qx_rc>0<", self.home.ask("qx_addmessage2", qx_offset=200, qx_msg=message.decode()))

    def spoil(self, name):
        path = self.home.path("conf", name)
        content = bytearray(self.home.read("conf", name))
        content[len(content) // 2] ^= 1
        with open(path, "wb") as file:
            file.write(content)
        return path

    def test_a_daemon_whose_store_went_bad_writes_what_it_holds(self):
        self.assertEqual(self.scan(), (3, 3))
        daemon = self.home.start_daemon()
        self.teach(spam(10))
        path = self.spoil(STORE)
        self.home.stop(daemon)
        self.assertIn(f"Error: {path} is damaged or can't be read and is kept as {path}.damaged.", self.home.daemon_log())
        self.assertEqual(self.scan(), (4, 3))

    def test_a_scan_waits_for_the_daemon_that_brings_its_words_back(self):
        self.scan()
        self.home.start_daemon()
        self.teach(spam(10))
        os.remove(self.home.path("conf", STORE))
        self.assertEqual(self.scan(), (4, 3))

    def test_a_lost_store_is_taught_again_and_nobody_is_listed_again(self):
        self.scan()
        os.remove(self.home.path("conf", STORE))
        os.remove(self.home.path("conf", "blocked_senders"))
        daemon = self.home.start_daemon()
        self.teach(spam(10))
        self.home.stop(daemon)
        self.assertEqual([self.scan(), self.scan()], [(4, 3)] * 2)
        self.assertEqual(self.home.lines("blocked_senders"), [])

    def test_what_was_scanned_while_a_switch_was_off_is_learnt_later(self):
        for switch in ("enable_word_training", "enable_training_updates"):
            before = self.scan()
            self.home.change(**{switch: "no"})
            self.home.sort(BLOCK, switch, spam(switch))
            self.home.write_store()
            self.scan()
            self.home.change(**{switch: "yes"})
            self.assertEqual([self.scan(), self.scan()], [(before[0] + 1, 3)] * 2, switch)

    def test_a_running_daemon_hears_that_words_are_no_longer_learnt(self):
        before = self.scan()
        daemon = self.home.start_daemon()
        self.home.change(enable_word_training="no")
        self.teach(spam(10))
        self.home.stop(daemon)
        self.home.change(enable_word_training="yes")
        self.assertEqual(self.scan(), before)

    def test_a_message_that_is_saved_again_counts_once(self):
        before = self.scan()
        for note in b"Status: RO", b"X-Mozilla-Status: 0001":
            for number in range(3):
                self.home.sort(BLOCK, f"{number} {note}", spam(number).replace(b"\r\n\r\n", b"\r\n" + note + b"\r\n\r\n"))
                os.replace(self.home.path("mail", BLOCK, f"{number} {note}"), self.home.path("mail", BLOCK, f"{number}"))
                self.home.sort(BLOCK, f"{number} again", spam(number))
            self.home.write_store()
            self.assertEqual(self.scan(), before, note)

    def test_an_older_store_gets_what_it_lacks(self):
        self.scan()
        store = self.home.path("conf", STORE)
        shutil.copy(store, self.home.path("yesterday"))
        self.home.sort(BLOCK, "new", spam(10))
        self.home.write_store()
        self.assertEqual(self.scan(), (4, 3))
        os.replace(self.home.path("yesterday"), store)
        self.assertEqual([self.scan(), self.scan()], [(4, 3)] * 2)

    def test_a_message_that_is_not_read_does_not_count(self):
        before = self.scan()
        self.home.sort(BLOCK, "short", b"ab")
        self.home.write_store()
        self.assertEqual(self.scan(), before)
        self.assertEqual(len(self.home.lines("oeblocked")), 4)

    def test_rule_files_outlive_another_key(self):
        home = self.home
        home.add_starter_data(14, 17, 18)
        rules = [name for name in os.listdir(home.conf) if re.match(r"qx\d", name)]
        with open(home.path("conf", "site.conf"), "w") as file:
            file.write(f"data_file_key = {16 * '5A'}\ntext_scramble = 37\n")
        daemon = home.start_daemon()
        for name in rules:
            self.assertIn(f"{name} fails its check and is kept as {home.path('conf', name)}.damaged.", home.daemon_log())
            self.assertFalse(os.path.exists(home.path("conf", name)))
        home.stop(daemon)
        os.remove(home.path("conf", "site.conf"))
        home.start_daemon()
        left = {name for name in os.listdir(home.conf) if re.match(r"qx\d", name) and ".tmp" not in name}
        self.assertEqual(left, set(rules))


if __name__ == "__main__":
    unittest.main()
