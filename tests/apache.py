"""Apache httpd as a real peer on 127.0.0.1: web server, TLS end, reverse proxy and forward proxy.

    with Apache(tls=True, passes_to=server.port) as apache:
        environment = {"SSL_CERT_FILE": apache.ca_file}
        ... apache.url("/rpc.html") ...
"""

import base64
import hashlib
import os
import shutil
import socket
import subprocess
import tempfile

from installation import free_port, wait_until

PROGRAM = shutil.which("apache2", path=os.environ["PATH"] + ":/usr/sbin") or "apache2"
MODULE_FOLDER = "/usr/lib/apache2/modules"
MODULES = ("mpm_event authn_core authn_file authz_core authz_user auth_basic auth_digest alias headers ssl "
           "proxy proxy_http proxy_connect")
REALM = "test"


class Apache:
    """Use it in a with statement. It serves the files of the folder `root`, and besides:

    tls          speaks https, with a certificate for `certified_for` from the authority of `ca_file`
    passes_to    hands every request on to that port
    proxy        is a forward proxy, for http and for tunnels
    login        "basic" or "digest": asks for `users` (name to password), as proxy or else for every page
    lines        more lines of configuration; `modules` names those that they need
    """

    def __init__(self, tls=False, certified_for="IP:127.0.0.1,DNS:localhost", passes_to=None, proxy=False,
                 login=None, users=None, lines=(), modules=()):
        self.folder = tempfile.mkdtemp(prefix="quellex-apache-")
        os.chmod(self.folder, 0o755)  # started by root, the server becomes nobody
        self.root = self._path("root")
        self.ca_file = self._path("ca.pem")
        self.scheme = "https" if tls else "http"
        os.mkdir(self.root)

        self.lines = [f"LoadModule {name}_module {MODULE_FOLDER}/mod_{name}.so"
                      for name in dict.fromkeys([*MODULES.split(), *modules])]
        self.lines += ["ServerName 127.0.0.1", "User #65534", "Group #65534", "PidFile pid", "ErrorLog errors",
                       "DefaultRuntimeDir .", 'CustomLog requests "%u %r %>s"', f'DocumentRoot "{self.root}"',
                       "KeepAlive On", "MaxKeepAliveRequests 0", "AllowEncodedSlashes NoDecode"]
        if tls:
            self._certify(certified_for)
            self.lines += ["SSLEngine on", "SSLCertificateFile server.pem", "SSLCertificateKeyFile server.key"]
        if passes_to:
            self.lines += ["ProxyPreserveHost On", f"ProxyPass / http://127.0.0.1:{passes_to}/ nocanon retry=0"]
        if proxy:
            self.lines += ["ProxyRequests On", "AllowCONNECT 1-65535"]
        if login:
            section, place = ("Proxy", "*") if proxy else ("Location", "/")
            self._write_users(login, users)
            self.lines += [f"<{section} {place}>", f"AuthType {login}", f"AuthName {REALM}",
                           "AuthUserFile users", "Require valid-user", f"</{section}>"]
        self.lines += lines

    def __enter__(self):
        if self._start():
            return self
        errors = self.errors()
        self.__exit__()
        raise AssertionError(f"Apache does not start: {errors}")

    def __exit__(self, *_):
        self.process.kill()
        self.process.wait()
        shutil.rmtree(self.folder, ignore_errors=True)

    def url(self, path="/"):
        return f"{self.scheme}://{self.host}{path}"

    def publish(self, name, content):
        """Makes the bytes a page, and gives its address."""
        with open(os.path.join(self.root, name), "wb") as file:
            file.write(content)
            os.fchmod(file.fileno(), 0o644)
        return self.url("/" + name)

    def requests(self):
        """A line for each request that has ended: user or "-", request line, status."""
        return self._read("requests").splitlines()

    def errors(self):
        return self._read("errors")

    def _start(self):
        self.port = free_port()
        self.host = f"127.0.0.1:{self.port}"
        with open(self._path("httpd.conf"), "w") as file:
            file.write("\n".join([f'ServerRoot "{self.folder}"', f"Listen {self.host}", *self.lines, ""]))
        with open(self._path("errors"), "a") as errors:
            self.process = subprocess.Popen([PROGRAM, "-X", "-f", self._path("httpd.conf")], stdout=errors,
                                            stderr=errors, start_new_session=True)

        def settled():
            if self.process.poll() is not None:
                return True
            with socket.socket() as probe:
                return os.path.exists(self._path("pid")) and probe.connect_ex(("127.0.0.1", self.port)) == 0

        wait_until(settled, "Apache listens")
        return self.process.poll() is None

    def _certify(self, names):
        def make(name, *more):
            subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256",
                            "-nodes", "-days", "2", "-subj", f"/CN={name}", "-keyout", f"{name}.key", "-out",
                            f"{name}.pem", *more], cwd=self.folder, check=True, capture_output=True)

        make("ca")
        make("server", "-CA", "ca.pem", "-CAkey", "ca.key", "-addext", f"subjectAltName={names}", "-addext",
             "basicConstraints=CA:FALSE")

    def _write_users(self, login, users):
        with open(self._path("users"), "w") as file:
            for name, password in users.items():
                if login == "digest":
                    secret = REALM + ":" + hashlib.md5(f"{name}:{REALM}:{password}".encode()).hexdigest()
                else:
                    secret = "{SHA}" + base64.b64encode(hashlib.sha1(password.encode()).digest()).decode()
                file.write(f"{name}:{secret}\n")
            os.fchmod(file.fileno(), 0o644)

    def _path(self, name):
        return os.path.join(self.folder, name)

    def _read(self, name):
        with open(self._path(name), errors="replace") as file:
            return file.read()
