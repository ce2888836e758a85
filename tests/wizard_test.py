"""The account wizard, walked by keyboard."""

from desktop import desktop

import subprocess
import unittest

from dovecot import Dovecot
from installation import PATIENCE, wait_until
from sorted_folders import SortingUser

TITLE = "Outlook Express Configuration Wizard"
ACCOUNTS = r"Software\Microsoft\Internet Account Manager\Accounts"
ANN = rf"HKCU\{ACCOUNTS}\00000001"
BOB = rf"HKCU\Identities\{{B0B}}\{ACCOUNTS}\00000001"


class Wizard(unittest.TestCase):
    def setUp(self):
        self.screen = desktop()
        self.dovecot = self.enterContext(Dovecot({"ann": [b"Subject: hello\r\n\r\nBody\r\n"]}))
        self.home = home = self.enterContext(SortingUser())
        home.environment.update(self.screen.environment)
        home.qxfolders("account", "Home", "someone", "elsewhere", 110)
        home.qxfolders("account", "Home", "ann", "127.0.0.1", self.dovecot.port)
        home.store("Username", "Bob", r"HKCU\Identities\{B0B}")
        for name, value in {"Account Name": "Work", "POP3 User Name": "bob", "POP3 Server": "pop.test"}.items():
            home.store(name, value, BOB)

        self.wizard = home.start("wizard", "1")
        self.screen.activate(TITLE)
        self.go("Return", "Account: Home for Identity: Main Identity")

    def go(self, keys, text):
        self.screen.key(*keys.split())
        self.screen.wait_for_text(self.wizard.pid, text)

    def login(self, key):
        return [self.home.stored(name, key) for name in ("POP3 User Name", "POP3 Server", "POP3 Port")]

    def test_the_rewritten_account_fetches_marked_mail(self):
        self.go("space Return", "Account: Work for Identity: Bob")
        self.go("alt+Left", f"ann#127.0.0.1:{self.dovecot.port}")
        self.go("alt+Right", "bob#pop.test")
        self.go("Return", "Congratulations")
        self.screen.key("Return")
        self.assertEqual(self.wizard.wait(PATIENCE), 0)
        self.assertEqual(self.login(BOB), ["bob", "pop.test", None])

        self.home.start_daemon()
        self.home.start_relay()
        user, server, port = self.login(ANN)
        url = f"pop3://{user.replace('#', '%23').replace(':', '%3A')}:secret@{server}:{port}/1"
        fetched = subprocess.run(["curl", "-sS", url], capture_output=True, timeout=PATIENCE)
        self.assertRegex(fetched.stdout, rb"(?s)Subject: hello\r\nX-Quellex-Score: \d\d.*Body", fetched.stderr)

    def test_cancel_asks_and_writes_nothing(self):
        self.go("space Return", "Account: Work for Identity: Bob")
        self.go("space Escape", "Are you sure you want to cancel the wizard?")
        self.screen.press(self.wizard.pid, "No")
        wait_until(lambda: "Yes" not in self.screen.texts(self.wizard.pid), "the question goes")
        self.screen.press(self.wizard.pid, "Cancel")
        self.screen.press(self.wizard.pid, "Yes")
        self.assertEqual(self.wizard.wait(PATIENCE), 0)
        self.assertEqual((self.login(ANN)[:2], self.login(BOB)[:2]), (["ann", "127.0.0.1"], ["bob", "pop.test"]))


if __name__ == "__main__":
    unittest.main()
