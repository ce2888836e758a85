"""The tray program on a desktop, beside the real daemon and proxy."""

import fcntl
import os
import socket
import subprocess
import unittest

from desktop import desktop
from installation import PATIENCE, Installation, free_port, wait_until

SETTINGS, APPROVE, BLOCK, HELP, ABOUT, EXIT = range(1, 7)
screen = desktop()


class Launcher(unittest.TestCase):
    def setUp(self):
        self.home = self.enterContext(Installation(listen_port=free_port()))
        self.home.environment.update(screen.environment)
        self.home.install_all()

    def start(self):
        self.launcher = self.home.start("launcher")
        return self.launcher.pid

    def test_the_tip_follows_the_proxy(self):
        launcher = self.start()

        def tip_says(text):
            def shown():
                screen.xdotool("mousemove", 500, 500)
                screen.tray_icon(launcher)
                screen.xdotool("sleep", 0.1, "mousemove_relative", 1, 0, "sleep", 1)  # a tip needs a resting mouse
                return text in screen.texts(launcher)

            wait_until(shown, f'the tip says "{text}"')

        tip_says("POP Proxy - off")
        self.assertEqual(len(self.home.running("qxserve")), 1)
        self.home.tell("start", "QuellexPlenar")
        tip_says("POP Proxy - on")
        self.home.tell("stop", "QuellexPlenar")
        tip_says("POP Proxy - off")
        self.home.start("qxrelay")
        tip_says("POP Proxy - on")

    def test_every_entry_of_the_menu(self):
        home, launcher = self.home, self.start()
        with open(home.path("admin"), "w") as admin:
            admin.write("#!/bin/sh\necho started >>admin.txt\n")
        os.chmod(admin.name, 0o755)
        screen.tray_menu(launcher, SETTINGS)
        wait_until(lambda: os.path.exists(home.path("admin.txt")), "Settings starts admin")
        screen.xdotool("click", 1)
        wait_until(lambda: home.read("admin.txt").count(b"started") == 2, "a click starts admin")

        for entry, title, text, key in ((BLOCK, "Block Sender", "Ann@x.example", "Return"),
                                        (BLOCK, "Block Sender", "bob@x.example", "Escape"),
                                        (BLOCK, "Block Sender", "y.example", "Return"),
                                        (APPROVE, "Approve Sender", "ann@X.example", "Return")):
            screen.tray_menu(launcher, entry)
            screen.activate(title)
            screen.type(text)
            screen.key(key)
            screen.wait_closed(title)
        wait_until(lambda: home.read("conf", "approved_senders") == b"ann@x.example\r\n", "the sender is approved")
        wait_until(lambda: home.read("conf", "blocked_senders") == b"y.example\r\n", "and no longer blocked")

        for entry, title in ((HELP, "Tolvane Anti-Spam Help"), (ABOUT, "About Tolvane Anti-Spam")):
            screen.tray_menu(launcher, entry)
            screen.activate(title)
            screen.key("Escape")
            screen.wait_closed(title)

        with open(home.path("home", "run", "outlook express browser class.receiver"), "w") as mail_program:
            fcntl.lockf(mail_program, fcntl.LOCK_EX)
            screen.tray_menu(launcher, EXIT)
            screen.wait_for_text(launcher, "Please close Outlook Express")
            screen.press(launcher, "OK")
            screen.wait_closed("Tolvane Anti-Spam")
        screen.tray_menu(launcher, EXIT)
        self.assertEqual(self.launcher.wait(PATIENCE), 0)
        self.assertEqual(len(home.running("qxserve")), 1)

    def test_whoever_starts_the_proxy_learns_why_it_does_not_start(self):
        home, launcher = self.home, self.start()
        wait_until(lambda: home.running("qxserve"), "the launcher has started")
        with socket.create_server(("127.0.0.1", 0)) as taken:
            reason = f"Could not listen on port {taken.getsockname()[1]}"
            home.configure(listen_port=taken.getsockname()[1])
            start = subprocess.run([home.path("tell"), "start", "QuellexPlenar"], env=home.environment,
                                   timeout=PATIENCE, stderr=subprocess.PIPE, text=True)
        self.assertEqual(start.returncode, 1)
        self.assertIn(reason, start.stderr)
        screen.activate("Tolvane Anti-Spam Plenar")
        screen.wait_for_text(launcher, reason)
        screen.press(launcher, "OK")
        screen.wait_closed("Tolvane Anti-Spam Plenar")

    def test_it_runs_once_and_ends_when_it_is_told(self):
        for end in (self.home.stop, lambda _: self.home.tell("message", "Tolvane Anti-Spam", "close")):
            screen.tray_menu(self.start(), BLOCK)
            screen.activate("Block Sender")
            self.assertEqual(self.home.start("launcher").wait(PATIENCE), 0)
            end(self.launcher)
            self.assertEqual(self.launcher.wait(PATIENCE), 0)
        log = self.home.read("launcher.txt")
        self.assertEqual([log.count(text) for text in (b"ApplicationPath = ", b"Settings:", b"WM_DESTROY")], [4, 2, 2])

    def test_the_icon_comes_when_a_tray_does(self):
        screen.start_window_manager(tray=False)
        launcher = self.start()
        wait_until(lambda: self.home.running("qxserve"), "the launcher has started")
        screen.start_window_manager()
        screen.tray_menu(launcher, EXIT)
        self.assertEqual(self.launcher.wait(PATIENCE), 0)

    def test_a_display_that_is_gone_is_told(self):
        launcher = self.home.start("launcher", DISPLAY=":4711")
        self.assertEqual(launcher.wait(PATIENCE), 0)
        self.assertIn("there is no display", launcher.stderr.read())


if __name__ == "__main__":
    unittest.main()
