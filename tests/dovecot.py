"""Dovecot as a real POP3 server on 127.0.0.1. Any user logs in with the password "secret"."""

import grp
import os
import pwd
import shutil
import socket
import subprocess
import tempfile

from installation import free_port, wait_until

PROGRAM = shutil.which("dovecot", path=os.environ["PATH"] + ":/usr/sbin") or "dovecot"
CONFIGURATION = """
protocols = pop3
listen = 127.0.0.1
base_dir = {folder}/run
state_dir = {folder}/run
log_path = {folder}/log
ssl = no
first_valid_uid = 1
disable_plaintext_auth = no
default_login_user = {user}
default_internal_user = {user}
default_internal_group = {group}
mail_location = maildir:{folder}/mail/%u
passdb {{
  driver = static
  args = password=secret
}}
userdb {{
  driver = static
  args = uid={user} gid={group} home={folder}/mail/%u
}}
service anvil {{
  chroot =
}}
service pop3-login {{
  chroot =
  inet_listener pop3 {{
    port = {port}
  }}
}}
"""


class Dovecot:
    """Use it in a with statement. `mailboxes` has for each user a list of messages."""

    def __init__(self, mailboxes):
        self.folder = tempfile.mkdtemp(prefix="quellex-dovecot-")
        self.port, self.delivered = free_port(), 0
        self.owner = pwd.getpwuid(os.geteuid() or 65534)  # it serves no mail as root
        with open(os.path.join(self.folder, "conf"), "w") as file:
            file.write(CONFIGURATION.format(folder=self.folder, port=self.port, user=self.owner.pw_name,
                                            group=grp.getgrgid(self.owner.pw_gid).gr_name))
        for user, messages in mailboxes.items():
            for part in ("new", "cur", "tmp"):
                os.makedirs(os.path.join(self.folder, "mail", user, part))
            for message in messages:
                self.deliver(user, message)

    def deliver(self, user, message):
        """Also while it runs."""
        self.delivered += 1
        with open(os.path.join(self.folder, "mail", user, "new", f"{self.delivered + 1000000}.test"), "wb") as file:
            os.chmod(file.name, 0o644)
            file.write(message)

    def __enter__(self):
        as_owner = {}
        if os.geteuid() == 0:
            subprocess.run(["chown", "-R", f"{self.owner.pw_name}:", self.folder], check=True)
            as_owner = {"user": self.owner.pw_uid, "group": self.owner.pw_gid, "extra_groups": []}
        self.process = subprocess.Popen([PROGRAM, "-F", "-c", os.path.join(self.folder, "conf")], **as_owner)

        def listens():
            assert self.process.poll() is None, "Dovecot does not start"
            with socket.socket() as probe:
                return probe.connect_ex(("127.0.0.1", self.port)) == 0

        wait_until(listens, "Dovecot listens")
        return self

    def __exit__(self, *_):
        self.process.terminate()
        self.process.wait()
        shutil.rmtree(self.folder, ignore_errors=True)
