"""A small HTTPMail service. Apache httpd stands before it, checks the password and names the user. Without
Apache everybody reads the first inbox."""

import contextlib
import http.server
import os
import re

from apache import Apache
from mail_servers import MailServer
from qxrelay_test import Relay

PASSWORD = "open sesame"


class Service(MailServer):
    """`inboxes` has for each user the messages by their ids. A function in `mishaps` under a method and
    the path's last part, such as ("GET", "7"), answers in place of the service."""

    def __init__(self, inboxes):
        super().__init__()
        self.inboxes = inboxes
        self.moved = {user: [] for user in inboxes}
        self.mishaps = {}

    def finish_request(self, request, client_address):
        Handler(request, client_address, self)


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    disable_nagle_algorithm = True

    def log_message(self, *_):
        pass

    def reply(self, status, body=b"", **fields):
        self.send_response(status)
        for name, value in {"Content_Length": len(body), **fields}.items():
            self.send_header(name.replace("_", "-"), value)
        self.end_headers()
        self.wfile.write(body)

    def list(self, entries, **fields):
        text = "".join(f"<D:response>{entry}</D:response>" for entry in entries)
        self.reply(207, f"<D:multistatus>{text}</D:multistatus>".encode(), **fields)

    def serve(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0))).decode()
        user = self.headers["X-User"] or next(iter(self.server.inboxes))
        root = f"http://{self.headers['Host']}/folders/"
        inbox, name = self.server.inboxes[user], self.path.rstrip("/").rsplit("/")[-1]
        cookie = "session=" + user.encode().hex()

        if mishap := self.server.mishaps.get((self.command, name)):
            mishap(self)
        elif name == "hmdata":
            self.reply(302, Location="../svcs/webmail/httpmail.asp")
        elif name == "httpmail.asp" and "Cookie" not in self.headers:
            self.list([f"<hm:msgfolderroot>{root}</hm:msgfolderroot>"], Set_Cookie=cookie + "; Path=/")
        elif self.headers["Cookie"] != cookie:
            self.reply(403)
        elif name == "folders":
            self.list(f"<D:href>{root}{folder}/</D:href><hm:special>{special}</hm:special>"
                      for folder, special in (("in", "inbox"), ("trash", "deleteditems")))
        elif self.command == "PROPFIND":
            self.list(f"<D:id>{key}</D:id><D:getcontentlength>{len(text)}</D:getcontentlength>"
                      for key, text in inbox.items())
        elif self.command == "GET":
            self.reply(200, inbox[name])
        elif self.headers["Destination"] == root + "trash/":
            self.server.moved[user] += re.findall("<D:href>(.*)</D:href>", body)
            self.reply(201)
        else:
            self.reply(400)

    do_GET = do_PROPFIND = do_BMOVE = serve


def front_of(service):
    return Apache(passes_to=service.port, login="digest", users=dict.fromkeys(service.inboxes, PASSWORD),
                  lines=["RequestHeader set X-User expr=%{REMOTE_USER}"])


@contextlib.contextmanager
def gateway(host, environment=(), **settings):
    """A running proxy for the domains first.test and second.test, both at that host."""
    relay = Relay("pop3", **settings)
    relay.environment.update(environment)
    with open(os.path.join(relay.conf, "site.conf"), "a") as site:
        site.write(f"webmail_domain1 = first.test\nwebmail_host1 = {host}\n"
                   f"webmail_domain2 = second.test\nwebmail_host2 = {host}\n")
    with relay:
        yield relay
