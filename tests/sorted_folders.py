"""An installation with the example settings, whose user sorts message files into folders."""

import os
import re
import shutil
import subprocess

from installation import BIN, PATIENCE, Installation, free_port, wait_until
from ports import listens

EXAMPLES = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "examples")
APPROVE, BLOCK = "Quellex Approve", "Quellex Block"


class SortingUser(Installation):
    def __init__(self, **settings):
        super().__init__()
        self.relay_port = free_port()
        shutil.copytree(os.path.join(EXAMPLES, "conf"), self.conf, dirs_exist_ok=True)
        self.change(**{"qxserve_port": self.first_port, "listen_port": self.relay_port, **settings})

    def change(self, **settings):
        """As an editor does it: the other settings stay, and no program sees half a file."""
        text = self.read("conf", "quellex.conf").decode()
        for name, value in settings.items():
            text = re.sub(rf"(?m)^{name} *=.*\n", "", text) + f"{name} = {value}\n"
        with open(self.path("conf", "edited"), "w") as file:
            file.write(text)
        os.replace(file.name, self.path("conf", "quellex.conf"))

    def start_relay(self):
        self.start("qxrelay")
        wait_until(lambda: listens(self.relay_port), "qxrelay listens")

    def sort(self, folder, name, message):
        os.makedirs(self.path("mail", folder), exist_ok=True)
        with open(self.path("mail", folder, name), "wb") as file:
            file.write(message)

    def qxfolders(self, *words):
        command = [os.path.join(BIN, "qxfolders"), *map(str, words)]
        return subprocess.run(command, cwd=self.folder, env=self.environment, capture_output=True, text=True)

    def write_store(self, mail="mail", store="store"):
        """Gives what was printed."""
        done = self.qxfolders("write", mail, store)
        assert done.returncode == 0, done.stderr
        return done.stdout

    def scan(self):
        assert self.start("boxsweep").wait(10 * PATIENCE) == 0

    def learn(self):
        """Gives the numbers of spam and of wanted messages that a scan has learnt."""
        def totals():
            return [int(self.stored(name) or 0) for name in ("spam_training", "ham_training")]

        before = totals()
        self.scan()
        return tuple(now - then for now, then in zip(totals(), before))

    def lines(self, name):
        """Of a file in the configuration folder."""
        return self.read("conf", name).decode().split() if os.path.exists(self.path("conf", name)) else []

    def score(self, message):
        reply = self.ask("qx_score3", qx_msg=message.decode("latin-1"))
        return int(re.search(r"<score>(\d+)", reply)[1])
