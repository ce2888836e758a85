"""The mail proxy between real clients and mail servers of the tests' own."""

import os
import poplib
import random
import smtplib
import socket
import subprocess
import threading
import unittest
from concurrent.futures import ThreadPoolExecutor

from installation import PATIENCE, Installation, free_port, wait_until
from mail_servers import MailServer, Pop3Server, SmtpServer, digest, unmark

poplib._MAXLINE = 100_000  # its own limit is lower than what mail programs take

MAIL = (b"From: Ann <ann@x.example>\r\nDate: Mon, 01 Jan 2024 00:00:00 +0000\r\nSubject: Offer\r\n"
        b"X-Fake-Score: 87\r\n\r\nBody\r\n.\r\n")


class Relay(Installation):
    """An installation whose proxy runs. It takes its scores from the real daemon with the fake engine."""

    def __init__(self, protocol, with_daemon=True, **settings):
        super().__init__(fake_engine=True)
        self.settings = {"protocol": protocol, "listen_port": free_port(), **settings}
        self.with_daemon = with_daemon
        self.configure(**self.settings)

    def __enter__(self):
        try:
            if self.with_daemon:
                self.start_daemon()
            self.relay = self.start_relay()
        except BaseException:
            self.__exit__()
            raise
        return self

    def start_relay(self, *arguments):
        relay = self.start("qxrelay", *arguments)
        wait_until(lambda: relay.poll() is not None or self.listens(), "qxrelay listens")
        return relay

    def listens(self):
        try:
            socket.create_connection(("127.0.0.1", self.port)).close()
            return True
        except OSError:
            return False

    @property
    def port(self):
        return self.settings["listen_port"]

    def client(self):
        connection = socket.create_connection(("127.0.0.1", self.port), PATIENCE)
        return connection, connection.makefile("rb")

    def pop3(self, server, user="ann"):
        client = poplib.POP3("127.0.0.1", self.port, PATIENCE)
        client.user(f"{user}#127.0.0.1:{server.port}")
        client.pass_("secret")
        return client

    def memory_peak(self):
        with open(f"/proc/{self.relay.pid}/status") as status:
            return next(int(line.split()[1]) for line in status if line.startswith("VmHWM"))

    def report(self):
        with open(os.path.join(self.folder, "proxyreport.txt")) as file:
            return file.read()


def read_message(reader):
    """A message behind its status line, as it travels."""
    lines = []
    while not lines or lines[-1] != b".\r\n":
        lines.append(reader.readline())
        assert lines[-1], "the connection ended within a message"
    return b"".join(lines)


def varied_mail(seed):
    """A mail with everything that must pass unchanged, as it travels."""
    choice = random.Random(seed)
    end = choice.choice([b"\r\n", b"\r\n", b"\r\n", b"\n"])
    header = [b"Subject: " + bytes(choice.choices(b"abc \xc3\xa4=?", k=choice.randrange(50))),
              b"X-Long: " + b"x" * choice.choice([1, 996, 4095, 4096, 10_000, 20_000, 40_000]),
              b"Received: from a\r\n\tby b;\r\n  today", b"To : ann@x.example", b"X-Zero: \0",
              b"From: \"Ann\"" + end + b" <ann@x.example>"]
    body = [b"", b"..", b"...", b"..x", b"X-Quellex-Score: 1", b"\0\xff\x80", b"a\rb", b"Database", b"QUIT",
            b"y" * 10_000, b"text " * 15, b"</qx_msg></qx_engine>", b" "]
    lines = choice.sample(header, choice.randrange(len(header) + 1))
    lines += [b""] + choice.choices(body, k=choice.choice([0, 1, 10, 500]))
    return b"".join(line + end for line in lines) + b".\r\n"


class Pop3(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.relay = cls.enterClassContext(Relay("pop3", spam_subject=80, spam_flag=90))

    def test_a_mail_program_gets_marked_mail(self):
        spam = MAIL.replace(b"87", b"95").replace(b"Subject: Offer\r\n", b"X-Quellex-Score: 0\r\n 1\r\n")
        with Pop3Server([MAIL, MAIL.replace(b"87", b"79"), spam]) as server:
            client = self.relay.pop3(server, "ann#home")
            self.assertEqual(client.getwelcome(), b"+OK POP3 Quellex Proxy Ready")
            self.assertEqual(server.commands[0], b"USER ann#home\r\n")
            # The digest is made with the word of a fresh installation.
            self.assertEqual(client.retr(1)[1], [
                b"From: Ann <ann@x.example>", b"Date: Mon, 01 Jan 2024 00:00:00 +0000", b"Subject: [quellex] Offer",
                b"X-Fake-Score: 87", b"X-Quellex-Score: 87", b"X-Quellex-IP: 127.0.0.1",
                b"X-Quellex-1: 52cd8cd8c5b4b0b9b1a0f3e7bb0d9a3c", b"", b"Body"])
            self.assertIn(b"Subject: Offer", client.retr(2)[1])
            self.assertEqual(client.retr(3)[1][3:7], [
                b"X-Quellex-Flag: Yes", b"Subject: [quellex] ", b"X-Quellex-Score: 95", b"X-Quellex-IP: 127.0.0.1"])
            self.assertIn(b"X-Fake-Score: 87", client.top(1, 0)[1])
            self.assertRaises(poplib.error_proto, client.retr, 4)
            client.quit()
        wait_until(lambda: self.relay.stored("ProxyProcessed") == "3", "the messages are counted")
        self.assertEqual(self.relay.stored("ProxyCaught"), "2")
        self.assertIn(" : X-Quellex-Summary: None\n", self.relay.report())


if __name__ == "__main__":
    unittest.main()
