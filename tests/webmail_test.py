"""Web-mail accounts, read by real POP3 clients through the mail proxy."""

import os
import poplib
import re
import socket
import struct
import subprocess
import threading
import unittest
from concurrent.futures import ThreadPoolExecutor

from apache import Apache
from installation import PATIENCE, free_port, wait_until
from mail_servers import unmark
from qxrelay_test import read_message, varied_mail
from webmail_service import PASSWORD, Service, front_of, gateway

ANN = "ann@first.test"


def letter(text):
    return f"Subject: {text}\r\nX-Fake-Score: 87\r\n\r\n.{text}\r\n".encode()


def stored(travelling):
    return re.sub(rb"(?m)^\.", b"", travelling[:-3])


class WebMail(unittest.TestCase):
    def serve(self, inboxes, **settings):
        self.service = self.enterContext(Service(inboxes))
        self.apache = self.enterContext(front_of(self.service))
        self.relay = self.enterContext(gateway(self.apache.host, **settings))

    def login(self, user=ANN, password=PASSWORD):
        client = poplib.POP3("127.0.0.1", self.relay.relay_port, PATIENCE)
        self.addCleanup(client.close)
        client.user(user.replace("@", "#"))
        client.pass_(password)
        return client

    def refused(self, reply="-ERR"):
        return self.assertRaisesRegex(poplib.error_proto, reply)

    def test_varied_mail_arrives_and_exactly_the_deleted_is_moved(self):
        mails = [varied_mail(seed) for seed in range(300)]
        # Without `use_proxy_server` the environment's proxy does not count.
        self.serve({ANN: {f"m{number}": stored(mail) for number, mail in enumerate(mails, 1)}},
                   environment={"http_proxy": f"http://127.0.0.1:{free_port()}", "no_proxy": ""})
        with self.refused("-ERR Bad login"):
            self.login(password="open")

        client = self.login()
        self.assertEqual((len(client.list()[1]), client.uidl(7)), (300, b"+OK 7 m7"))
        client.sock.sendall(b"".join(b"RETR %d\r\n" % number for number in range(1, 301)))
        for mail in mails:
            self.assertEqual(client.file.readline(), b"+OK Message follows\r\n")
            self.assertEqual(unmark(read_message(client.file))[0], re.sub(rb"\r?\n", b"\r\n", mail))
        client.dele(1)
        client.close()

        client = self.login()
        for number in range(2, 301, 7):
            client.dele(number)
        client.quit()
        self.assertEqual(self.service.moved[ANN], [f"m{number}" for number in range(2, 301, 7)])
        self.relay.stop(self.relay.relay)
        self.assertEqual(self.relay.stored("ProxyProcessed"), "300")

    def test_mpop_empties_the_inbox_through_an_http_proxy_with_login(self):
        with Apache(proxy=True, login="basic", users={"pat": "p"}) as proxy:
            # "p" under the default key
            self.serve({"bob@second.test": {"a": letter("one"), "b": letter("two")}}, use_proxy_server="yes",
                       proxy_host=proxy.host, proxy_userpwd="pat:08")
            mbox = os.path.join(self.relay.folder, "mbox")
            subprocess.run(["mpop", "--quiet", "--host=127.0.0.1", f"--port={self.relay.relay_port}", "--auth=user",
                            "--user=bob#second.test", f"--passwordeval=echo {PASSWORD}", f"--delivery=mbox,{mbox}",
                            f"--uidls-file={mbox}.uidls"], check=True, timeout=PATIENCE)
            wait_until(lambda: any(line.startswith("pat GET http://") for line in proxy.requests()), "pat logged in")
        with open(mbox) as file:
            self.assertEqual(re.findall(r"(?m)^X-Quellex-Score: 87$|^\.\w+", file.read()),
                             ["X-Quellex-Score: 87", ".one", "X-Quellex-Score: 87", ".two"])
        self.assertEqual(self.service.moved["bob@second.test"], ["a", "b"])

    def test_20_accounts_at_once_keep_to_themselves(self):
        users = [f"user{number}@first.test" for number in range(20)]
        self.serve({user: {"a": letter(user)} for user in users})
        all_in = threading.Barrier(len(users), timeout=PATIENCE)

        def read(user):
            client = self.login(user)
            all_in.wait()
            return {client.retr(1)[1][-1].decode() for _ in range(10)}

        with ThreadPoolExecutor(len(users)) as clients:
            self.assertEqual(list(clients.map(read, users)), [{"." + user} for user in users])

    def test_a_failing_service_gives_errors_and_loses_nothing(self):
        over = threading.Event()

        def break_off(handler):
            handler.reply(200, b"Subject: half", Content_Length=1000)
            handler.close_connection = True

        def talk_rubbish(handler):
            handler.wfile.write(bytes(range(256)))
            handler.close_connection = True

        mishaps = {"refuses": lambda handler: handler.reply(503, b"Subject: sorry"),
                   "stalls": lambda handler: over.wait(PATIENCE),
                   "breaks off": break_off,
                   "goes round": lambda handler: handler.reply(302, Location=handler.path),
                   "names a file": lambda handler: handler.reply(302, Location="file://" + __file__),
                   "talks rubbish": talk_rubbish}
        self.serve({ANN: {"a": letter("one")}}, idle_timeout=3)
        self.addCleanup(over.set)
        for name, mishap in mishaps.items():
            with self.subTest(name):
                self.service.mishaps = {("PROPFIND", "in"): mishap}
                with self.refused():
                    self.login()
                self.service.mishaps = {("GET", "a"): mishap}
                client = self.login()
                with self.refused():
                    client.retr(1)
                self.service.mishaps = {("BMOVE", "in"): mishap}
                self.assertIn(b".one", client.retr(1)[1])
                client.dele(1)
                with self.refused("-ERR some deleted messages not removed"):
                    client.quit()

    def test_no_other_text_passes_for_a_message_or_a_list(self):
        def says(text, **fields):
            def answer(handler):
                handler.send_response(200)
                for name, value in fields.items():
                    handler.send_header(name, value)
                handler.end_headers()
                handler.wfile.write(text)
                handler.close_connection = True
            return answer

        mail = letter("one" * 500)
        self.service = self.enterContext(Service({ANN: {"a": mail}}))
        self.relay = self.enterContext(gateway(f"127.0.0.1:{self.service.port}"))
        page = b"<html><p>Session expired: log in</html>"
        client = self.login()
        for text in (page, b"\xef\xbb\xbf" + page, b"<?xml version='1.0'?>\n" + page, b"<!-- a: b -->" + page, b"<head></head>",
                     b"\r\n\r\nLog in", b'{"error": "log in"}', b"Please log in: here", b"", mail[:400]):
            self.service.mishaps = {("GET", "a"): says(text)}
            with self.subTest(text=text[:30]), self.refused("-ERR Message could not be fetched"):
                client.retr(1)
        # A length that is told counts, not the one in the list, where a line's end may be another.
        for text, fields in ((b"From a Mon Jan  1\n" + mail, {}), (mail.replace(b"\r", b""), {}), (mail[:400], {"Content-Length": 400})):
            self.service.mishaps = {("GET", "a"): says(text, **fields)}
            self.assertIn(b"Subject: ", b"\n".join(client.retr(1)[1]))

        entry = b"<D:response><D:id>a</D:id><m:subject>multistatus</m:subject></D:response>"
        inbox = b'<?xml version="1.0"?><D:multistatus xmlns:D="DAV:">' + entry + entry + b"</D:multistatus>"
        for size in (0, 10, 51, 60, len(inbox) - 50, len(inbox) - 18, len(inbox) - 10, len(inbox) - 3):
            self.service.mishaps = {("PROPFIND", "in"): says(inbox[:size])}
            with self.subTest(list=inbox[:size][-30:]), self.refused("-ERR Mailbox could not be read"):
                self.login()
        for text, count in ((inbox, 2), (b'<D:multistatus xmlns:D="DAV:"/>', 0)):
            self.service.mishaps = {("PROPFIND", "in"): says(text)}
            self.assertEqual(self.login().stat()[0], count)

    def test_the_batch_of_a_client_that_is_gone_deletes_nothing(self):
        asked, gone = threading.Event(), threading.Event()
        self.serve({ANN: {"a": letter("one")}})
        self.addCleanup(gone.set)
        self.service.mishaps = {("GET", "a"): lambda handler: (asked.set(), gone.wait(), handler.reply(200, letter("one")))}
        client = self.login()
        client.sock.sendall(b"RETR 1\r\nDELE 1\r\nQUIT\r\n")
        self.assertTrue(asked.wait(PATIENCE))
        client.sock.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))  # closing resets
        client.close()
        gone.set()
        wait_until(lambda: self.relay.stored("ProxyProcessed") == "1", "the session has ended")
        self.assertEqual(self.service.moved[ANN], [])

    def test_a_stop_ends_the_request_and_the_trace_keeps_secrets(self):
        asked, over = threading.Event(), threading.Event()
        self.serve({ANN: {"a": letter("one")}}, dbg_verbose_level=8)
        self.addCleanup(over.set)
        self.service.mishaps = {("GET", "a"): lambda handler: asked.set() or over.wait(PATIENCE)}
        client = self.login()
        client.sock.sendall(b"RETR 1\r\n")
        self.assertTrue(asked.wait(PATIENCE))
        self.assertEqual(self.relay.stop(self.relay.relay), 0)
        self.assertTrue(client.file.read().startswith(b"-ERR"))

        trace = self.relay.relay.stderr.read()
        for shown in ("> Authorization: ***", "> Cookie: ***", "RESPHEADERS are HTTP/1.1 207", "CURLINFO_TOTAL_TIME"):
            self.assertIn(shown, trace)
        for secret in (ANN.encode().hex(), "response=", "rspauth=", PASSWORD):
            self.assertNotIn(secret, trace)


if __name__ == "__main__":
    unittest.main()
