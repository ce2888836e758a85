"""An install folder of a test's own, with its own settings store, and the programs run in it."""

import contextlib
import encodings.idna  # sockets load it on demand, but another_user() may have no right to read it
import os
import re
import select
import shutil
import signal
import socket
import subprocess
import tempfile
import time
import unittest

from ports import free_port

BIN = os.environ["QUELLEX_BIN"]
PRODUCT_KEY = r"HKLM\Software\Tolvane Plenar Desktop Client"
PATIENCE = 60  # seconds for what takes milliseconds on an idle machine


def wait_until(condition, what, patience=PATIENCE):
    """Gives the condition's first true result."""
    end = time.monotonic() + patience
    while time.monotonic() < end:
        result = condition()
        if result:
            return result
        time.sleep(0.005)
    raise AssertionError(f"{what}: not within {patience} seconds")


needs_root = unittest.skipUnless(os.geteuid() == 0, "only root can play another user")


NOBODY = 65534


@contextlib.contextmanager
def another_user(user=NOBODY):
    """Sockets that are made or accepted meanwhile are those of that user."""
    os.seteuid(user)
    try:
        yield
    finally:
        os.seteuid(0)


class Installation:
    """Use it in a with statement: at its end all programs are stopped and the folder is gone.

    `fake_engine` puts the engine of tests/fake_engine in place of the real one.
    """

    def __init__(self, fake_engine=False, folder_prefix="quellex-", **settings):
        self.folder = tempfile.mkdtemp(prefix=folder_prefix)
        self.conf = os.path.join(self.folder, "conf")
        os.mkdir(self.conf)
        self.environment = dict(os.environ, QUELLEX_HOME=os.path.join(self.folder, "home"))
        if fake_engine:
            self.environment["LD_LIBRARY_PATH"] = os.environ["QUELLEX_FAKE_ENGINE"]
        self.programs = []
        self.as_owner = {}
        self.first_port = free_port()
        self.configure(**settings)
        self.store("ApplicationPath", self.folder + "/")
        self.store("ConfDirectory", self.conf)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        for program in self.programs:
            if program.poll() is None:
                program.kill()
            program.wait()
            program.stderr.close()
        self.kill_all()
        shutil.rmtree(self.folder, ignore_errors=True)

    # ---- Settings

    def configure(self, **settings):
        """Writes quellex.conf as the administration program does: over the old one, in place. None leaves a line out."""
        settings = {"qxserve_port": self.first_port, "ruleupdate": 0, "netcheck": "no", **settings}
        with open(os.path.join(self.conf, "quellex.conf"), "w") as file:
            file.writelines(f"{name} = {value}\n" for name, value in settings.items() if value is not None)
        # Older kernels give all writes within some milliseconds one time, and then a change goes unnoticed.
        os.utime(file.name, ns=(time.time_ns(),) * 2)

    def add_starter_data(self, *sets):
        """Copies rule files that the build has packed into the configuration folder."""
        for number in sets:
            shutil.copy(os.path.join(BIN, "..", "share", f"qx{number}.bin.full.2026.01.01.00.00.00"), self.conf)

    def store(self, name, value, key=PRODUCT_KEY):
        number = ["--number"] if isinstance(value, int) else []
        command = [os.path.join(BIN, "qxstore"), "set", *number, key, name, str(value)]
        subprocess.run(command, env=self.environment, check=True)

    def stored(self, name, key=PRODUCT_KEY):
        """A value of the settings store as text, None when there is none."""
        command = [os.path.join(BIN, "qxstore"), "get", key, name]
        result = subprocess.run(command, env=self.environment, capture_output=True, text=True)
        return result.stdout.rstrip("\n") if result.returncode == 0 else None

    # ---- Programs

    def give_to(self, user):
        """Programs that are started later run as that user. Root may still read, but no longer store."""
        subprocess.run(["chown", "-R", f"{user}:{user}", self.folder], check=True)
        self.as_owner = {"user": user, "group": user, "extra_groups": []}

    def install(self, *names):
        """Copies programs or folders of the build here, where the programs look for each other."""
        for name in names:
            copy = shutil.copytree if os.path.isdir(os.path.join(BIN, name)) else shutil.copy
            copy(os.path.join(BIN, name), self.path(name))

    def stand_in(self, program):
        """A program that only notes its arguments; gives a function that waits for them."""
        script, note = self.path(program), self.path(program + ".called")
        with open(os.open(script, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o755), "w") as file:
            file.write(f'#!/bin/sh\necho "$@" >"{note}.new" && mv "{note}.new" "{note}"\n')

        def arguments(patience=PATIENCE):
            wait_until(lambda: os.path.exists(note), f"{program} is called", patience)
            return self.read(note).decode().strip()

        return arguments

    def install_all(self):
        """As a user does it."""
        script = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "scripts", "install.sh")
        subprocess.run([script, self.folder, os.path.dirname(BIN)], env=self.environment, check=True, **self.as_owner)

    def read(self, *names):
        with open(self.path(*names), "rb") as file:
            return file.read()

    def path(self, *names):
        return os.path.join(self.folder, *names)

    def running(self, program=None):
        """The ids of the processes that run this folder's program, or any of its programs."""
        found = []
        for process in filter(str.isdigit, os.listdir("/proc")):
            with contextlib.suppress(OSError):
                folder, name = os.path.split(os.readlink(f"/proc/{process}/exe").removesuffix(" (deleted)"))
                if folder == os.path.realpath(self.folder) and program in (name, None):
                    found.append(int(process))
        return found

    def kill_all(self):
        """Returns when their ports and locks are free."""
        while left := self.running():
            for process in left:
                with contextlib.suppress(ProcessLookupError), open(os.pidfd_open(process), "rb", 0) as end:
                    os.kill(process, signal.SIGKILL)
                    watch = select.poll()
                    watch.register(end)
                    watch.poll(1000 * PATIENCE)

    def start(self, program, *arguments, cwd=None, **environment):
        """Starts a program of the system in the install folder: its copy there, or else the build's."""
        file = self.path(program) if os.path.exists(self.path(program)) else os.path.join(BIN, program)
        process = subprocess.Popen([file, *arguments], cwd=cwd or self.folder,
                                   env=dict(self.environment, **environment), stderr=subprocess.PIPE, text=True,
                                   **self.as_owner)
        self.programs.append(process)
        return process

    def start_daemon(self, **environment):
        """Starts qxserve and returns once it takes requests, on self.port."""
        self.store("qxserve_port", 0)
        daemon = self.start("qxserve", **environment)

        def listens():
            if daemon.poll() is not None:
                raise AssertionError(f"qxserve ended with {daemon.returncode}: {daemon.stderr.read()}")
            return int(self.stored("qxserve_port"))

        self.port = wait_until(listens, "qxserve listens")
        return daemon

    def tell(self, *words):
        """A program message or named signal, as tools/tell.cpp sends it."""
        subprocess.run([os.path.join(BIN, "tell"), *words], env=self.environment, check=True, timeout=PATIENCE)

    def stop(self, program):
        """Ends a program as a service manager does and gives its exit code."""
        program.send_signal(signal.SIGTERM)
        return program.wait(PATIENCE)

    def daemon_log(self):
        """The daemon's log without the dates."""
        with open(os.path.join(self.folder, "qxserve.txt"), errors="replace") as file:
            return re.sub(r"(?m)^.{24} : ", "", file.read())

    # ---- Requests to the daemon

    def connect(self):
        return socket.create_connection(("127.0.0.1", self.port), PATIENCE)

    def ask(self, function, **parameters):
        """One request to the daemon; gives the reply, or "" when there was none."""
        with self.connect() as connection:
            connection.sendall(request(function, **parameters))
            return read_reply(connection)


def request(function, **parameters):
    text = f"<qx_engine><qx_function>{function}</qx_function>"
    text += "".join(f"<{name}>{value}</{name}>" for name, value in parameters.items())
    return (text + "</qx_engine>").encode("latin-1")


def read_reply(connection):
    reply = b""
    while chunk := connection.recv(65536):
        reply += chunk
    return reply.decode("latin-1")
