"""A small rule server and statistics server, on Python's own XML-RPC codec and OpenSSL's Blowfish."""

import ctypes
import hashlib
import http.server
import os
import subprocess
import tempfile
import xmlrpc.client

from installation import BIN
from mail_servers import MailServer

KEY = b"the tests' key!!"
OPENSSL = ctypes.PyDLL("libcrypto.so.3")


def blowfish(data, backwards=False):
    """The engine reads the two halves of a block with the lowest byte first, as these functions do here.

    They are called in this process because a scoring waits only a second for its answer."""
    schedule = ctypes.create_string_buffer(4 * (18 + 4 * 256))
    OPENSSL.BF_set_key(schedule, len(KEY), KEY)
    blocks = (ctypes.c_char * (len(data) + -len(data) % 8))()
    blocks.raw = data
    turn = OPENSSL.BF_decrypt if backwards else OPENSSL.BF_encrypt
    for start in range(0, len(blocks), 8):
        turn(ctypes.byref(blocks, start), schedule)
    return blocks.raw


def packed(name, lines):
    """The bytes of the rule file of that name."""
    with tempfile.TemporaryDirectory() as folder:
        source, target = os.path.join(folder, "lines"), os.path.join(folder, "file")
        with open(source, "w") as file:
            file.write(lines)
        form = "packtext" if name.startswith(("qx1.bin.full", "qx2.bin.full")) else "pack"
        subprocess.run([os.path.join(BIN, "qxdata"), form, source, target], check=True)
        with open(target, "rb") as file:
            return file.read()


class RuleServer(MailServer):
    """Use it in a with statement. With `secure` its replies are not enciphered, as behind TLS."""

    def __init__(self, secure=False):
        super().__init__()
        self.host = f"127.0.0.1:{self.port}"
        self.secure = secure
        self.files = {}  # name to content
        self.url_of = None  # makes a file's address from its name and content; without it files go inline
        self.calls = []  # method and parameter
        self.uploads = []

    def finish_request(self, request, client_address):
        Handler(request, client_address, self)

    def publish(self, name, lines):
        self.files = {**self.files, name: packed(name, lines)}

    def parameters(self, method):
        return [parameter for name, parameter in list(self.calls) if name == "quellex." + method]

    def answer(self, method, parameter):
        self.calls.append((method, parameter))
        if method == "quellex.getCacheFile":
            return self.newer_files(parameter["indexdata"])
        if method == "quellex.checkBulk":
            return [{"bulk": 1, "qxscore": 0, "reputation": 0}]
        if method == "quellex.getserverlist":
            return {"servers": [self.host]}
        return True

    def newer_files(self, index):
        version = max(index["full"][-19:], index["incr"][-19:])
        entries = []
        for name, content in sorted(self.files.items()):
            if not name.startswith(f"qx{index['index'] + 1}.bin.") or name[-19:] <= version:
                continue
            if self.url_of and index["useurls"]:
                entries.append({"fname": name, "urls": [self.url_of(name, content)]})
            else:
                entries.append({"fname": name, "data": content, "checksum": hashlib.md5(content).hexdigest()})
        return entries


class Handler(http.server.BaseHTTPRequestHandler):
    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"]))
        if self.path == "/rpc.html?e=bl":
            (parameter,), method = xmlrpc.client.loads(blowfish(body, backwards=True).rstrip(b"\0"))
            reply = xmlrpc.client.dumps((self.server.answer(method, parameter),), methodresponse=True).encode()
            reply = reply if self.server.secure else blowfish(reply)
        else:
            self.server.uploads.append((self.path, body))
            reply = b"thanks"
        self.send_response(200)
        self.send_header("Content-Length", str(len(reply)))
        self.end_headers()
        self.wfile.write(reply)

    def log_message(self, *_):
        pass
