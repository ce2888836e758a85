"""Mail servers of the tests' own, one thread a connection, and what qxrelay does to a message."""

import hashlib
import re
import socket
import socketserver
import threading

from installation import PATIENCE

MARKS = re.compile(rb"(X-Quellex-Flag: Yes\r?\n)?(Subject: \[quellex\] \r?\n)?X-Quellex-Score: (\d+)\r?\n"
                   rb"X-Quellex-IP: 127\.0\.0\.1\r?\n(X-Quellex-1: [0-9a-f]{32}\r?\n)?(X-Quellex-Summary: .*\n)?")


def unmark(message):
    """The message as it was before it got its marks, and its score. Fails unless it was marked once."""
    marks = list(MARKS.finditer(message))
    assert len(marks) == 1, f"marked {len(marks)} times: {message[:2000]!r}"
    return message[:marks[0].start()] + message[marks[0].end():], int(marks[0][3])


def digest(data):
    return hashlib.sha256(data).hexdigest()


class MailServer(socketserver.ThreadingTCPServer):
    """Use it in a with statement. Derive from it and define `talk(reader, connection)`."""

    daemon_threads = True
    request_queue_size = 100

    def __init__(self):
        super().__init__(("127.0.0.1", 0), None)
        self.port = self.server_address[1]

    def finish_request(self, request, client_address):
        request.settimeout(PATIENCE)
        request.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        with request.makefile("rb") as reader:
            self.talk(reader, request)

    def handle_error(self, request, client_address):
        pass  # clients that vanish are part of the tests

    def __enter__(self):
        threading.Thread(target=self.serve_forever, args=(0.01,), daemon=True).start()
        return self

    def __exit__(self, *_):
        self.shutdown()
        self.server_close()


class Pop3Server(MailServer):
    """Serves messages, each as it travels: lines that begin with a dot doubled, "." CR LF at the end."""

    def __init__(self, messages, greeting=(b"+OK <1@test>\r\n",)):
        super().__init__()
        self.messages = messages
        self.greeting = greeting
        self.commands = []

    def send_message(self, connection, message):
        connection.sendall(b"+OK " + str(len(message)).encode() + b" octets\r\n")
        connection.sendall(message)

    def talk(self, reader, connection):
        for piece in self.greeting:
            connection.sendall(piece)
        for line in reader:
            self.commands.append(line)
            word, _, argument = line.decode("latin-1").strip().partition(" ")
            word = word.upper()
            number = int(argument.split()[0]) if argument[:1].isdigit() else 0
            if word == "RETR" and 0 < number <= len(self.messages):
                self.send_message(connection, self.messages[number - 1])
            elif word == "RETR" or (word == "PASS" and argument == "wrong"):
                connection.sendall(b"-ERR no\r\n")
            elif word == "CAPA":
                connection.sendall(b"+OK\r\nPIPELINING\r\nUIDL\r\n.\r\n")
            elif word in ("LIST", "UIDL") and not number:
                sizes = enumerate(map(len, self.messages), 1)
                connection.sendall(b"+OK\r\n" + b"".join(b"%d %d\r\n" % entry for entry in sizes) + b".\r\n")
            elif word == "TOP":
                connection.sendall(b"+OK\r\n" + self.messages[number - 1].split(b"\r\n\r\n")[0] + b"\r\n\r\n.\r\n")
            elif word == "STAT":
                connection.sendall(b"+OK %d %d\r\n" % (len(self.messages), sum(map(len, self.messages))))
            else:
                connection.sendall(b"+OK\r\n")
            if word == "QUIT":
                return


class SmtpServer(MailServer):
    """Takes every mail. `mails` holds each as it came, from the byte behind DATA to its last dot."""

    def __init__(self, extensions=(), reject_recipients=False):
        super().__init__()
        self.extensions = extensions
        self.reject_recipients = reject_recipients
        self.commands = []
        self.mails = []

    def talk(self, reader, connection):
        connection.sendall(b"220-test\r\n220 ready\r\n")
        for line in reader:
            self.commands.append(line)
            word = line[:4].upper().strip()
            if word == b"EHLO" and self.extensions:
                lines = [b"test", *self.extensions]
                connection.sendall(b"".join(b"250-" + name + b"\r\n" for name in lines[:-1]))
                connection.sendall(b"250 " + lines[-1] + b"\r\n")
            elif word == b"RCPT" and self.reject_recipients:
                connection.sendall(b"550 nobody here\r\n")
            elif word == b"DATA" and self.reject_recipients:
                connection.sendall(b"554 no recipients\r\n")
            elif word == b"DATA":
                connection.sendall(b"354 go on\r\n")
                mail = []
                # As lax as a server may be about the end of a mail.
                for mail_line in reader:
                    mail.append(mail_line)
                    if mail_line.strip(b"\r\n") == b".":
                        self.mails.append(b"".join(mail))
                        connection.sendall(b"250 queued\r\n")
                        break
            elif word == b"QUIT":
                connection.sendall(b"221 bye\r\n")
                return
            else:
                connection.sendall(b"250 ok\r\n")
