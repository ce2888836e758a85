"""The mail proxy between real clients and mail servers of the tests' own."""

import ctypes
import errno
import os
import poplib
import random
import resource
import signal
import smtplib
import socket
import struct
import subprocess
import threading
import unittest
from concurrent.futures import ThreadPoolExecutor

from installation import BIN, NOBODY, PATIENCE, Installation, another_user, free_port, needs_root, wait_until
from mail_servers import MailServer, Pop3Server, SmtpServer, digest, unmark
from ports import listens

poplib._MAXLINE = 100_000  # its own limit is lower than what mail programs take

MAIL = (b"From: Ann <ann@x.example>\r\nDate: Mon, 01 Jan 2024 00:00:00 +0000\r\nSubject: Offer\r\n"
        b"X-Fake-Score: 87\r\n\r\nBody\r\n.\r\n")


class Relay(Installation):
    """An installation whose proxy runs. It takes its scores from the real daemon with the fake engine."""

    def __init__(self, protocol, with_daemon=True, owner=None, **settings):
        super().__init__(fake_engine=True)
        self.with_daemon = with_daemon
        self.owner = owner
        self.connections = []
        self.relay_port = free_port()
        self.settings = {"protocol": protocol, "listen_port": self.relay_port, "scoring_timeout": PATIENCE, **settings}
        self.configure(**self.settings)
        with open(os.path.join(self.conf, "site.conf"), "w") as site:
            os.chmod(site.name, 0o600)
            site.write("digest_word = abcdefghi\n")

    def __enter__(self):
        try:
            if self.with_daemon:
                self.start_daemon()
            if self.owner:
                self.install("qxrelay")  # the build may lie where the owner can't enter
                self.give_to(self.owner)
            self.relay = self.start("qxrelay")
            wait_until(lambda: listens(self.relay_port), "qxrelay listens")
        except BaseException:
            self.__exit__()
            raise
        return self

    def __exit__(self, *_):
        for connection in self.connections:
            connection.close()
        super().__exit__()

    def client(self):
        """A connection for bytes that no mail program sends, and its reading side."""
        connection = socket.create_connection(("127.0.0.1", self.relay_port), PATIENCE)
        return connection, connection.makefile("rb")

    def pop3(self, server, user="ann"):
        client = poplib.POP3("127.0.0.1", self.relay_port, PATIENCE)
        self.connections.append(client)
        client.user(f"{user}#127.0.0.1:{server.port}")
        client.pass_("secret")
        return client

    def smtp(self):
        return smtplib.SMTP("127.0.0.1", self.relay_port, "client.example", PATIENCE)

    def memory(self, kind="VmHWM"):
        """In kB; by default the peak."""
        with open(f"/proc/{self.relay.pid}/status") as status:
            return next(int(line.split()[1]) for line in status if line.startswith(kind))

    def report(self):
        with open(os.path.join(self.folder, "proxyreport.txt")) as file:
            return file.read()


def without_netlink():
    """Takes the way to ask the kernel for a socket's owner from this process, as some containers do."""
    def step(code, value, jump_true=0, jump_false=0):
        return struct.pack("HBBI", code, jump_true, jump_false, value)

    load, equal, result = 0x20, 0x15, 0x06
    system_call, first_argument = 0, 16
    program = b"".join([step(load, system_call), step(equal, SOCKET_CALL[os.uname().machine], 0, 3),
                        step(load, first_argument), step(equal, socket.AF_NETLINK, 0, 1),
                        step(result, 0x50000 | errno.EAFNOSUPPORT), step(result, 0x7fff0000)])
    code = ctypes.create_string_buffer(program)
    filter = struct.pack("HxxxxxxP", len(program) // 8, ctypes.addressof(code))
    libc = ctypes.CDLL(None)
    no_new_privileges, seccomp = 38, 22
    if libc.prctl(no_new_privileges, 1, 0, 0, 0) or libc.prctl(seccomp, 2, filter):
        raise OSError("no seccomp")


SOCKET_CALL = {"x86_64": 41, "aarch64": 198}


def as_its_own_root():
    """Puts this process into a container whose root is its user."""
    user, libc = os.geteuid(), ctypes.CDLL(None)
    dumpable, new_users = 4, 0x10000000  # only a process that may be looked into can write its map
    if libc.prctl(dumpable, 1, 0, 0, 0) or libc.unshare(new_users):
        raise OSError("no user namespace")
    with open("/proc/self/uid_map", "w") as users:
        users.write(f"0 {user} 1")


def without_room_for_files():
    """Lets this process write none, as with a full disk."""
    signal.signal(signal.SIGXFSZ, signal.SIG_IGN)
    resource.setrlimit(resource.RLIMIT_FSIZE, (0, 0))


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

    def login(self, server, commands):
        """Sends everything at once and gives the reader behind the answers to the login."""
        connection, reader = self.relay.client()
        self.addCleanup(reader.close)
        self.addCleanup(connection.close)
        connection.sendall(f"USER ann#127.0.0.1:{server.port}\r\nPASS secret\r\n".encode() + commands)
        self.assertEqual([reader.readline()[:3] for _ in range(3)], [b"+OK"] * 3)
        return reader

    def test_a_crowd_that_comes_at_once_is_greeted_in_turn(self):
        with Relay("pop3", with_daemon=False) as relay:
            relay.relay.send_signal(signal.SIGSTOP)
            try:
                crowd = [relay.client() for _ in range(60)]
            finally:
                relay.relay.send_signal(signal.SIGCONT)
            for connection, reader in crowd:
                with connection, reader:
                    self.assertEqual(reader.readline(), b"+OK POP3 Quellex Proxy Ready\r\n")

    def test_a_mail_program_gets_marked_mail(self):
        spam = MAIL.replace(b"87", b"95").replace(b"Subject: Offer\r\n", b"X-Quellex-Score: 0\r\n 1\r\n")
        with Relay("pop3", spam_subject=80, spam_flag=90) as relay, \
                Pop3Server([MAIL, MAIL.replace(b"87", b"79"), spam]) as server:
            client = relay.pop3(server, "ann#home")
            self.assertEqual(client.getwelcome(), b"+OK POP3 Quellex Proxy Ready")
            self.assertEqual(server.commands[0], b"USER ann#home\r\n")
            self.assertEqual(client.retr(1)[1], [
                b"From: Ann <ann@x.example>", b"Date: Mon, 01 Jan 2024 00:00:00 +0000", b"Subject: [quellex] Offer",
                b"X-Fake-Score: 87", b"X-Quellex-Score: 87", b"X-Quellex-IP: 127.0.0.1",
                b"X-Quellex-1: 7fbe8f14e9b48b30ad7c0298df8d6072", b"", b"Body"])
            self.assertIn(b"Subject: Offer", client.retr(2)[1])
            self.assertEqual(client.retr(3)[1][3:7], [
                b"X-Quellex-Flag: Yes", b"Subject: [quellex] ", b"X-Quellex-Score: 95", b"X-Quellex-IP: 127.0.0.1"])
            self.assertNotIn(b"X-Quellex-Score: 87", client.top(1, 0)[1])
            self.assertRaises(poplib.error_proto, client.retr, 4)
            client.quit()
            wait_until(lambda: (relay.stored("ProxyProcessed"), relay.stored("ProxyCaught")) == ("3", "2"),
                       "the messages are counted")
            self.assertIn(f"Listening to port: {relay.relay_port} on address: 127.0.0.1\n", relay.report())
            self.assertIn(" : X-Quellex-Summary: None\n", relay.report())

    def test_curl_gets_marked_mail(self):
        with Pop3Server([MAIL]) as server:
            url = f"pop3://ann%23127.0.0.1%3A{server.port}:secret@127.0.0.1:{self.relay.relay_port}/1"
            curl = ["curl", "-sS", "--max-time", str(PATIENCE), url]
            result = subprocess.run(curl, capture_output=True)
            self.assertIn(b"X-Quellex-Score: 87\r\n", result.stdout, result.stderr)

    def test_every_byte_arrives_of_many_messages_asked_for_at_once(self):
        mails = [varied_mail(seed) for seed in range(300)]
        with Pop3Server(mails) as server:
            reader = self.login(server, b"".join(b"RETR %d\r\n" % n for n in range(1, 301)) + b"QUIT\r\n")
            for number, mail in enumerate(mails):
                self.assertTrue(reader.readline().startswith(b"+OK "))
                received, _ = unmark(read_message(reader))
                self.assertEqual(digest(received), digest(mail), f"mail {number}")
            self.assertEqual(reader.read(), b"+OK\r\n")

    def test_large_messages_asked_for_at_once_need_no_disk(self):
        mails = [b"Subject: %d\r\n\r\n" % size + b"%098d\r\n" % size * size + b".\r\n" for size in range(1, 50_000, 1500)]
        relay = Relay("pop3", with_daemon=False)
        relay.as_owner["preexec_fn"] = without_room_for_files
        with relay, Pop3Server(mails) as server:
            connection, reader = relay.client()
            with connection, reader:
                connection.sendall(b"USER a#127.0.0.1:%d\r\n" % server.port)
                connection.sendall(b"".join(b"RETR %d\r\n" % n for n in range(1, len(mails) + 1)) + b"QUIT\r\n")
                self.assertEqual([reader.readline()[:3] for _ in range(2)], [b"+OK"] * 2)
                for mail in mails:
                    self.assertTrue(reader.readline().startswith(b"+OK "))
                    received = read_message(reader)
                    self.assertEqual(digest(unmark(received[:1000])[0] + received[1000:]), digest(mail))
                self.assertEqual(reader.read(), b"+OK\r\n")

    def test_20_clients_at_once_and_more_that_wait(self):
        def fetch(number):
            with Pop3Server([varied_mail(number), MAIL]) as server:
                client = self.relay.pop3(server)
                everybody.wait(PATIENCE) if number < 20 else None
                received = [client.retr(n)[1] for n in (1, 2)]
                client.quit()
                return b"X-Quellex-Score: 87" in received[1] and len(received)

        everybody = threading.Barrier(20)
        with ThreadPoolExecutor(30) as clients:
            self.assertEqual(list(clients.map(fetch, range(30))), [2] * 30)

    def test_a_large_message_streams_through(self):
        """Its beginning reaches the client before the rest has left the server, and nothing piles up."""
        beginning = b"Subject: large\r\n\r\n" + b"x" * 20_000 + b"\r\n"
        rest = (b"y" * 998 + b"\r\n") * 50_000 + b".\r\n"
        client_has_begun = threading.Event()

        class SlowServer(Pop3Server):
            def send_message(self, connection, message):
                connection.sendall(b"+OK\r\n" + beginning)
                client_has_begun.wait(PATIENCE)
                connection.sendall(rest)

        with SlowServer([b""]) as server:
            before = self.relay.memory()
            reader = self.login(server, b"RETR 1\r\n")
            received = [reader.readline() for _ in range(6)]
            self.assertEqual(received[-1], b"x" * 20_000 + b"\r\n")
            client_has_begun.set()
            self.assertEqual(digest(read_message(reader)), digest(rest))
            self.assertLess(self.relay.memory() - before, 10_000)

    def test_a_huge_header_fills_no_memory(self):
        header = b"Date: " + b"x" * 20_000_000 + b"\r\n" + b"From:\r\n" * 2_000_000 + b"Subject:\r\n" * 2_000_000
        with Relay("pop3") as relay, Pop3Server([header + b"\r\n.\r\n"]) as server:
            before = relay.memory()
            connection, reader = relay.client()
            with connection, reader:
                connection.sendall(b"USER a#127.0.0.1:%d\r\nRETR 1\r\nQUIT\r\n" % server.port)
                while reader.read(1_000_000):
                    pass
            self.assertLess(relay.memory() - before, 10_000)

    def test_servers_that_behave_badly(self):
        class Closing(Pop3Server):
            def send_message(self, connection, message):
                connection.sendall(b"+OK\r\nSubject: a\r\n\r\nbeg")
                connection.shutdown(socket.SHUT_RDWR)

        class Silent(MailServer):
            def talk(self, reader, connection):
                reader.read()

        with Pop3Server([MAIL], greeting=[b"+OK ", b"in pie", b"ces\r", b"\n"]) as server:
            self.assertIn(b"X-Quellex-Score: 87", self.relay.pop3(server).retr(1)[1])
        with Closing([MAIL]) as server:
            self.assertEqual(self.login(server, b"RETR 1\r\n").read(), b"+OK\r\n")
        client = poplib.POP3("127.0.0.1", self.relay.relay_port, PATIENCE)
        for port in (1, self.relay.relay_port):  # the second is the proxy itself
            with self.assertRaisesRegex(poplib.error_proto, f"Failed connecting to server: 127.0.0.1 on port: {port}"):
                client.user(f"ann#127.0.0.1:{port}")
        client.quit()
        with Silent() as server, Relay("pop3", with_daemon=False, idle_timeout=1) as relay, \
                self.assertRaisesRegex(poplib.error_proto, "-ERR The server sent no greeting. .* TLS"):
            relay.pop3(server)

    def test_a_mail_cant_hide_from_its_score(self):
        for tag in (b"</qx_msg>", b"</qx_engine>", b"\0"):
            with self.subTest(tag=tag), Pop3Server([b"X-Hide: " + tag + b"\r\n" + MAIL]) as server:
                self.assertIn(b"X-Quellex-Score: 87", self.relay.pop3(server).retr(1)[1])


@needs_root
class OtherUsers(unittest.TestCase):
    REFUSAL = b"-ERR This proxy serves only its own user\r\n"
    GREETING = b"+OK POP3 Quellex Proxy Ready\r\n"

    def greeting(self, relay, user, family=socket.AF_INET, address="127.0.0.1", source=None):
        with another_user(user), socket.socket(family) as connection:
            connection.settimeout(PATIENCE)
            if source:
                connection.bind((source, 0))
            connection.connect((address, relay.relay_port))
            return connection.makefile("rb").readline()

    def test_only_its_user_and_root_fetch_through_a_users_proxy(self):
        stranger = NOBODY - 1
        with Relay("pop3", with_daemon=False, owner=NOBODY) as relay, Pop3Server([MAIL]) as server:
            for user in (0, NOBODY):
                self.assertEqual(self.greeting(relay, user), self.GREETING)
                self.assertEqual(self.greeting(relay, user, source="127.0.0.2"), self.GREETING)
                self.assertEqual(self.greeting(relay, user, socket.AF_INET6, "::ffff:127.0.0.1"), self.GREETING)
            self.assertEqual(self.greeting(relay, stranger, source="127.0.0.2"), self.REFUSAL)
            self.assertEqual(self.greeting(relay, stranger, socket.AF_INET6, "::ffff:127.0.0.1"), self.REFUSAL)

            with Relay("pop3", with_daemon=False) as roots, another_user(stranger):
                client = poplib.POP3("127.0.0.1", roots.relay_port, PATIENCE)
                with self.assertRaisesRegex(poplib.error_proto, "another proxy"):
                    client.user(f"ann#127.0.0.1:{server.port}#127.0.0.1:{relay.relay_port}")
                client.close()

            # All at once, so that the socket may be nobody's when the proxy sees it.
            batch = b"USER ann#127.0.0.1:%d\r\nPASS secret\r\nRETR 1\r\nQUIT\r\n" % server.port
            relay.relay.send_signal(signal.SIGSTOP)
            with another_user(stranger):
                crowd = [relay.client() for _ in range(100)]
            for connection, reader in crowd:
                connection.sendall(batch)
            for connection, reader in crowd[::2]:
                reader.close()
                connection.close()
            relay.relay.send_signal(signal.SIGCONT)
            self.assertIn(b"X-Quellex-Score: 1", relay.pop3(server).retr(1)[1])
            for connection, reader in crowd[1::2]:
                with connection, reader:
                    self.assertEqual(reader.readline(), self.REFUSAL)
            self.assertEqual(server.commands.count(b"RETR 1\r\n"), 1)

    def test_everybody_sends_mail_and_fetches_it_through_roots_proxy(self):
        with Relay("pop3", with_daemon=False) as relay:
            self.assertEqual(self.greeting(relay, NOBODY), self.GREETING)
        with SmtpServer() as server, \
                Relay("smtp", with_daemon=False, owner=NOBODY, outgoing_server=f"127.0.0.1:{server.port}") as relay:
            self.assertEqual(self.greeting(relay, NOBODY - 1), b"220-test\r\n")

    def test_in_containers(self):
        stranger, owner = NOBODY - 1, NOBODY - 2
        with Relay("pop3", with_daemon=False, owner=owner) as relay:
            for make_container, users in ((without_netlink, {owner: self.GREETING, stranger: self.GREETING}),
                                          (as_its_own_root, {owner: self.GREETING, stranger: self.REFUSAL})):
                relay.stop(relay.programs[-1])
                relay.as_owner["preexec_fn"] = make_container
                try:
                    relay.start("qxrelay")
                except subprocess.SubprocessError:
                    self.skipTest("this system allows no such container")
                wait_until(lambda: listens(relay.relay_port), "qxrelay listens")
                for user, line in users.items():
                    with self.subTest(container=make_container.__name__, user=user):
                        self.assertEqual(self.greeting(relay, user), line)


class HangingServers(unittest.TestCase):
    def test_who_gave_up_waiting_keeps_no_place(self):
        """But who has only finished speaking still gets the answers."""
        def hangs_for_20(Server):
            class Hanging(Server):
                def talk(self, reader, connection):
                    def lines():
                        if len(waiting) < 20:
                            waiting.append(reader)
                            release.wait(2 * PATIENCE)
                        yield from reader
                    super().talk(lines(), connection)
            return Hanging

        for protocol, Server, opening, greeting, end in (
                ("pop3", lambda: hangs_for_20(Pop3Server)([MAIL]), b"USER a#127.0.0.1:%d\r\nRETR 1\r\nQUIT\r\n", 1, b".\r\n+OK\r\n"),
                ("smtp", hangs_for_20(SmtpServer), b"HELO %d\r\nDATA\r\n" + MAIL + b"QUIT\r\n", 2, b"250 queued\r\n221 bye\r\n")):
            waiting, release = [], threading.Event()
            with self.subTest(protocol), Server() as server, \
                    Relay(protocol, with_daemon=False, outgoing_server=f"127.0.0.1:{server.port}") as relay:
                crowd = [relay.client() for _ in range(20)]
                for connection, reader in crowd:
                    self.assertTrue(all(reader.readline() for _ in range(greeting)))
                    connection.sendall(opening % server.port)
                patient, reader = crowd.pop()
                patient.shutdown(socket.SHUT_WR)
                wait_until(lambda: len(waiting) == 20, "everybody waits for the server")
                for connection, gone in crowd:
                    gone.close()
                    connection.close()
                relay.pop3(server).quit() if protocol == "pop3" else relay.smtp().quit()
                release.set()
                with patient, reader:
                    self.assertTrue(reader.read().endswith(end))


class WebPages(unittest.TestCase):
    def test_what_a_browser_can_be_made_to_send_is_no_mail_command(self):
        def end_of(relay, opening, commands):
            connection, reader = relay.client()
            with connection, reader:
                try:
                    connection.sendall(opening + commands)
                    return reader.read()  # ends without a word from us
                except ConnectionError:
                    return b""

        openings = [b"POST / HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n", b"GET /a%20b HTTP/1.0\n", b"PRI * HTTP/2.0\r\n\r\n",
                    b"USER / HTTP/1.1\r\n", b"GET /" + b"a" * 20_000 + b" HTTP/1.1\r\n", b"\x16\3\1\2\0\1\0\1\xfc\3\3\n"]
        enciphered = openings[-1][:-1]  # has no line end, and waits for an answer
        with Pop3Server([MAIL]) as server, Relay("pop3", with_daemon=False) as relay:
            for opening in openings:
                said = end_of(relay, opening, b"USER a#127.0.0.1:%d\r\nPASS x\r\nRETR 1\r\n" % server.port)
                self.assertIn(said, (b"", OtherUsers.GREETING), opening[:20])
            end_of(relay, enciphered, b"")
            self.assertEqual(server.commands, [])
        with SmtpServer() as server, \
                Relay("smtp", with_daemon=False, outgoing_server=f"127.0.0.1:{server.port}") as relay:
            for opening in openings:
                end_of(relay, opening, b"HELO x\r\nMAIL FROM:<a@x.example>\r\n")
            end_of(relay, enciphered, b"")
            self.assertEqual(server.commands, [])


class Smtp(unittest.TestCase):
    def through(self, mail, server, **settings):
        """Sends mails as they are through a gateway of their own; gives the client's last answers."""
        with Relay("smtp", outgoing_server=f"127.0.0.1:{server.port}", **settings) as relay:
            connection, reader = relay.client()
            with connection, reader:
                connection.sendall(b"HELO x\r\n" + mail)
                connection.shutdown(socket.SHUT_WR)
                return reader.read()

    def test_mail_is_marked_or_refused(self):
        with SmtpServer([b"SIZE 99999999", b"8BITMIME", b"STARTTLS"]) as server, \
                Relay("smtp", outgoing_server=f"127.0.0.1:{server.port}", spam_reject=90, spam_subject=50) as relay:
            mail = MAIL[:-3]
            with relay.smtp() as client:
                self.assertEqual(client.ehlo(), (502, b"Quellex Proxy not configured with ESMTP support"))
                client.sendmail("a@x.example", ["b@y.example"], mail)
                client.sendmail("a@x.example", ["b@y.example"], mail)
            with relay.smtp() as client, self.assertRaises(smtplib.SMTPDataError) as refused:
                client.sendmail("a@x.example", ["b@y.example"], mail.replace(b"87", b"90"))
            self.assertEqual(refused.exception.smtp_error,
                             b"Requested action not taken: excessive spam content")
            self.assertNotIn(b"EHLO", b"".join(server.commands))
            expected = MAIL.replace(b"Offer", b"[quellex] Offer")
            self.assertEqual([unmark(received) for received in server.mails], [(expected, 87)] * 2)

            relay.configure(**relay.settings, esmtp_mode="yes")
            with relay.smtp() as client:
                client.ehlo()
                self.assertEqual(set(client.esmtp_features), {"size", "8bitmime"})

    def test_a_leading_dot_hides_no_field(self):
        with SmtpServer() as server, Relay("smtp", outgoing_server=f"127.0.0.1:{server.port}", spam_reject=100) as relay:
            with open(os.path.join(relay.conf, "blocked_senders"), "w") as file:
                file.write("spam.test\n")
            with relay.smtp() as client:
                client.helo()
                client.mail("a@x.example")
                client.rcpt("b@y.example")
                client.docmd("DATA")
                client.send(b".From: a@spam.test\r\n.X-Quellex-Score: 0\r\n\r\nBody\r\n.\r\n")
                self.assertEqual(client.getreply()[0], 550)

    def test_every_byte_arrives(self):
        """Also with bare line feeds, by which a second mail could be smuggled in."""
        def as_sent(mail):
            # Its sender sees an end only where the protocol does.
            return mail if mail.endswith(b"\r\n.\r\n") or mail == b".\r\n" else mail[:-3] + b"\r\n.\r\n"

        mails = [as_sent(varied_mail(seed)) for seed in range(200)]
        mails += [b"a\r\n\r\nb" + end + b"MAIL FROM:<evil@x.example>\r\n.\r\n"
                  for end in (b"\n.\n", b"\n.\r\n", b"\r\n.\n", b"\r\n.\r\r\n")]
        envelope = b"MAIL FROM:<a@x.example>\r\nRCPT TO:<b@y.example>\r\nDATA\r\n"
        with SmtpServer() as server:
            answers = self.through(b"".join(envelope + mail for mail in mails) + b"QUIT\r\n", server)
            self.assertTrue(answers.endswith(b"250 queued\r\n221 bye\r\n"))
            self.assertEqual(len(server.mails), len(mails))
            for number, (mail, received) in enumerate(zip(mails, server.mails)):
                lines = unmark(received)[0].splitlines(keepends=True)
                doubled = [line[1:] if line.strip(b"\r\n") == b".." and b"MAIL FROM:<evil" in mail else line
                           for line in lines]
                self.assertEqual(digest(b"".join(doubled)), digest(mail), f"mail {number}")

    def test_a_large_mail_streams_through(self):
        mail = b"Subject: large\r\n\r\n" + (b"y" * 998 + b"\r\n") * 50_000 + b".\r\n"
        with SmtpServer() as server, Relay("smtp", outgoing_server=f"127.0.0.1:{server.port}") as relay:
            before = relay.memory()
            connection, reader = relay.client()
            with connection, reader:
                connection.sendall(b"DATA\r\n" + mail + b"QUIT\r\n")
                self.assertTrue(reader.read().endswith(b"250 queued\r\n221 bye\r\n"))
            received = server.mails[0]
            self.assertEqual(digest(unmark(received[:1000])[0] + received[1000:]), digest(mail))
            self.assertLess(relay.memory() - before, 10_000)

    def test_refused_data_leaves_commands_commands(self):
        with SmtpServer(reject_recipients=True) as server:
            answers = self.through(b"MAIL FROM:<a@x.example>\r\nRCPT TO:<b@y.example>\r\nDATA\r\nRSET\r\nQUIT\r\n", server)
            self.assertEqual(answers, b"220-test\r\n220 ready\r\n250 ok\r\n250 ok\r\n550 nobody here\r\n"
                                      b"554 no recipients\r\n250 ok\r\n221 bye\r\n")

    def test_silence_ends_a_session(self):
        class Silent(MailServer):
            def talk(self, reader, connection):
                reader.read()

        with Silent() as server, \
                Relay("smtp", outgoing_server=f"127.0.0.1:{server.port}", idle_timeout=1) as relay:
            connection, reader = relay.client()
            with connection, reader:
                self.assertEqual(reader.read(), b"")
            relay.stop(relay.relay)
            self.assertIn("idle timeout exceeded. Exiting.\n", relay.relay.stderr.read())

    def test_a_server_that_gives_up_is_heard(self):
        class Busy(MailServer):
            def talk(self, reader, connection):
                connection.sendall(b"421 too busy\r\n")

        with Busy() as server:
            self.assertEqual(self.through(b"", server), b"421 too busy\r\n")


class Scoring(unittest.TestCase):
    def test_mail_passes_without_the_daemon(self):
        """Once it is missing, then it is stuck, then it talks nonsense; at last it answers again."""
        class Nonsense(MailServer):
            def talk(self, reader, connection):
                connection.sendall(b"<qx_engine><qx_rc>1001</qx_rc></qx_engine>")
                reader.read()

        with Relay("pop3", with_daemon=False, scoring_timeout=1) as relay, Pop3Server([MAIL]) as server, \
                socket.create_server(("127.0.0.1", 0)) as stuck, Nonsense() as nonsense:
            client = relay.pop3(server)
            for port in (0, stuck.getsockname()[1], nonsense.port):
                relay.store("qxserve_port", port)
                self.assertIn(b"X-Quellex-Score: 1", client.retr(1)[1])
            relay.configure(**{**relay.settings, "scoring_timeout": PATIENCE})
            relay.start_daemon()
            self.assertIn(b"X-Quellex-Score: 87", relay.pop3(server).retr(1)[1])
            relay.stop(relay.relay)
            log = relay.relay.stderr.read()
            self.assertEqual(log.count("No score from qxserve"), 1, log)
            self.assertEqual(relay.report().count("No score from qxserve"), 1)
            self.assertEqual(log.count("qxserve answers again"), 1, log)

    def test_a_daemon_that_stays_behind_its_reply_holds_no_mail(self):
        release = threading.Event()

        class Staying(MailServer):
            def talk(self, reader, connection):
                connection.sendall(b"<qx_engine><score>42</score></qx_engine>")
                release.wait()

        with Relay("pop3", with_daemon=False, scoring_timeout=0) as relay, Pop3Server([MAIL]) as server, \
                Staying() as daemon:
            try:
                relay.store("qxserve_port", daemon.port)
                self.assertIn(b"X-Quellex-Score: 42", relay.pop3(server).retr(1)[1])
            finally:
                release.set()

    @needs_root
    def test_a_listener_of_another_user_gets_no_mail(self):
        with Relay("pop3", with_daemon=False) as relay, Pop3Server([MAIL]) as server:
            with another_user():
                stranger = self.enterContext(socket.create_server(("127.0.0.1", 0)))
            relay.store("qxserve_port", stranger.getsockname()[1])
            self.assertIn(b"X-Quellex-Score: 1", relay.pop3(server).retr(1)[1])
            with stranger.accept()[0] as connection:
                self.assertEqual(connection.recv(100), b"")


class Program(unittest.TestCase):
    def test_changes_count_from_the_next_connection_on(self):
        with Relay("pop3") as relay, Pop3Server([MAIL]) as server:
            for name, score in (("blocked_senders", b"100"), ("approved_senders", b"0")):
                with open(os.path.join(relay.conf, name), "w") as senders:
                    senders.write("@x.example\n")
                self.assertIn(b"X-Quellex-Score: " + score, relay.pop3(server).retr(1)[1])
            relay.configure(**relay.settings, add_scoring_summary="yes")
            self.assertIn(b"X-Quellex-Summary: None", relay.pop3(server).retr(1)[1])

    def test_ends_by_signals_with_sessions_open(self):
        with Relay("pop3") as relay, Pop3Server([MAIL]) as server:
            client = relay.pop3(server)
            self.assertEqual(relay.stop(relay.relay), 0)
            self.assertRaises((poplib.error_proto, OSError), client.noop)
            self.assertIn("Exiting on signal 15\n", relay.relay.stderr.read())

    def test_a_start_that_fails_is_told_where_users_look(self):
        with socket.create_server(("127.0.0.1", 0)) as other:
            taken = other.getsockname()[1]
            for settings, exit_code, reason in (
                    ({"listen_port": 0}, 255, "Could not find valid listening port. Exiting."),
                    ({"listen_port": 70000}, 255, "Could not find valid listening port. Exiting."),
                    ({"listen_port": 1, "outgoing_port": -1}, 255, "Could not find valid outgoing port. Exiting."),
                    ({"listen_port": taken}, 255, f"Could not listen on port {taken}: Address already in use"),
                    ({"listen_port": taken, "inetd_mode": "yes"}, 0, "With inetd_mode = yes the proxy serves nobody")):
                with self.subTest(settings), Installation(**settings) as quellex:
                    relay = quellex.start("qxrelay")
                    self.assertEqual(relay.wait(PATIENCE), exit_code)
                    self.assertIn(reason, relay.stderr.read())
                    self.assertIn(" : " + reason, quellex.read("proxyreport.txt").decode())

    def test_settings_that_cant_be_read_are_told(self):
        with Installation() as quellex:
            os.remove(quellex.path("conf", "quellex.conf"))
            quellex.start("qxrelay", "-l", "0").wait(PATIENCE)
            self.assertIn(f"Could not read {quellex.conf}/quellex.conf", quellex.read("proxyreport.txt").decode())

    def test_command_line_wins(self):
        port = free_port()
        with Installation(fake_engine=True, listen_port=0) as quellex, \
                Installation(listen_port=port, protocol="pop3") as other:
            quellex.start("qxrelay", "-D", other.conf)
            wait_until(lambda: listens(port), "qxrelay listens")

    def test_starts_the_daemon_and_waits_for_it(self):
        with Relay("pop3", with_daemon=False) as relay, Pop3Server([MAIL]) as server:
            relay.stop(relay.relay)
            os.symlink(os.path.join(BIN, "qxserve"), os.path.join(relay.folder, "qxserve"))
            relay.start("qxrelay", FAKE_ENGINE_START_MILLISECONDS="1000")
            wait_until(lambda: listens(relay.relay_port), "qxrelay listens")
            fetched = relay.pop3(server).retr(1)[1]
            wait_until(lambda: int(relay.stored("qxserve_port") or 0), "qxserve listens")
            relay.tell("message", "QXSERVE", "close")
            self.assertIn(b"X-Quellex-Score: 87", fetched)

    def test_runs_as_a_service(self):
        with Relay("pop3", with_daemon=False) as relay:
            relay.stop(relay.relay)
            self.assertEqual(relay.start("qxrelay", "-i").wait(PATIENCE), 0)
            relay.tell("start", "QuellexPlenar")
            poplib.POP3("127.0.0.1", relay.relay_port, PATIENCE).quit()
            relay.tell("stop", "QuellexPlenar")
            wait_until(lambda: not listens(relay.relay_port), "the service ends")
            self.assertEqual(relay.start("qxrelay", "-d").wait(PATIENCE), 0)
            self.assertRaises(subprocess.CalledProcessError, relay.tell, "start", "QuellexPlenar")


if __name__ == "__main__":
    unittest.main()
