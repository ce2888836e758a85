"""The updater on a desktop, with Apache httpd as its server."""

import hashlib
import os
import random
import socket
import threading
import time
import unittest

from desktop import desktop
from apache import Apache
from installation import BIN, PATIENCE, PRODUCT_KEY, Installation, free_port, wait_until

TITLE = "Tolvane Anti-Spam"
DOWNLOAD, INSTALL, CLOSE = "download them now?", "install them now?", "We will need to close the Tolvane"
screen = desktop()


def entry(name, url, content, destination="app", version="7.0"):
    return f"<{name}>{version}|{hashlib.md5(content).hexdigest().upper()}|{url}|{destination}</{name}>\n"


class Site(Installation):
    """A whole installation on the desktop, whose updates come from the server."""

    def __init__(self, server, **settings):
        self.relay_port = free_port()
        super().__init__(folder_prefix="quellex site ", listen_port=self.relay_port, **settings)
        self.server = server
        self.environment.update(screen.environment, SSL_CERT_FILE=server.ca_file)
        self.install_all()

    def offer(self, *entries, date="1"):
        text = f'<?xml version="1.0"?>\n<DesktopUpdates date="{date}">\n{"".join(entries)}</DesktopUpdates>\n'
        self.store("QXUpdateURL", self.server.publish("list.xml", text.encode()))

    def published(self, name, content, *more):
        return entry(name, self.server.publish(name, content), content, *more)

    def start_programs(self):
        self.tell("start", "QuellexPlenar")
        self.start("launcher")
        self.wait_for_programs()

    def wait_for_programs(self):
        """Gives the ids of launcher, proxy and daemon."""
        def running():
            found = [self.running(name) for name in ("launcher", "qxrelay", "qxserve")]
            return all(len(ids) == 1 for ids in found) and int(self.stored("qxserve_port") or 0) and self.listens() and found

        return [ids[0] for ids in wait_until(running, "the programs run")]

    def listens(self, port=None):
        with socket.socket() as probe:
            return probe.connect_ex(("127.0.0.1", port or self.relay_port)) == 0

    def start_updater(self, *questions, **environment):
        """Starts it from another folder, and says Yes to each of the questions."""
        self.updater = self.start("qxfetch", cwd="/", **environment)
        for question in questions:
            self.answer(question)

    def answer(self, question, key="Return"):
        screen.wait_for_text(self.updater.pid, question)
        screen.activate(TITLE)
        screen.key(key)

    def agree_to_all(self):
        """With one key for each question: a second, waiting behind it, would go to the other button."""
        def question():
            texts = "".join(screen.texts(self.updater.pid))
            return next((text for text in (DOWNLOAD, INSTALL, CLOSE, "Updates completed.") if text in texts), None)

        def ended():
            return self.updater.poll() is not None

        while (asked := wait_until(lambda: question() or ended(), "it asks or ends")) is not True:
            self.answer(asked)
            wait_until(lambda: ended() or question() not in (asked, None), "it goes on")

    def log(self):
        """Of the run, once it has ended."""
        assert self.updater.wait(PATIENCE) == 0
        return self.read("updates.log").decode()


class Updater(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.plain = cls.enterClassContext(Apache())
        cls.server = cls.enterClassContext(Apache(tls=True, lines=[
            f"Redirect /downgrade/ {cls.plain.url()}", "Redirect /moved/ /",
            f"ProxyPass /cut/ http://127.0.0.1:{cls.serve_half_a_file()}/"]))

    @classmethod
    def serve_half_a_file(cls):
        listener = cls.enterClassContext(socket.create_server(("127.0.0.1", 0)))

        def serve():
            with listener.accept()[0] as connection:
                connection.recv(10_000)
                connection.sendall(b"HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nnew")

        threading.Thread(target=serve, daemon=True).start()
        return listener.getsockname()[1]

    def test_it_replaces_running_programs_and_itself(self):
        with Apache(proxy=True, login="basic", users={"Ann": "-Secret"}) as proxy, \
                Site(self.server, use_proxy_server="yes", proxy_host=proxy.host, proxy_userpwd="Ann:",
                     proxy_password="-Secret") as site:
            names = ("qxrelay", "libqxcore.so", "qxfetch")
            old = {name: site.read(name) for name in names}
            built = os.stat(os.path.join(BIN, "qxrelay"))
            site.offer(*(site.published(name, old[name] + b"new", "sys" if "lib" in name else "app") for name in names),
                       entry("a.dat", self.server.publish("a.dat", b"data").replace("/a.dat", "/moved/a.dat"), b"data", "conf"),
                       entry("qxserve", "https://unasked.invalid/", b"", version="6"))
            site.start_programs()
            before = site.wait_for_programs()
            site.start_updater(DOWNLOAD, CLOSE)
            screen.wait_for_text(site.updater.pid, "Updates completed.")

            # Mail flows again before the last message is answered.
            after = site.wait_for_programs()
            self.assertFalse(set(before) & set(after))
            self.assertEqual(os.readlink(f"/proc/{after[1]}/exe"), site.path("qxrelay"))
            site.port = int(site.stored("qxserve_port"))
            self.assertIn("<score>", site.ask("qx_score3", qx_msg="Subject: a\r\n\r\nHello"))
            site.answer("Updates completed.")
            self.assertIn("Backup qxrelay\nUpdated qxrelay v7.0\n", site.log())
            for name in names:
                self.assertTrue(site.read(name) == old[name] + b"new" and site.read("backup", name) == old[name], name)
                self.assertEqual(site.stored(name, PRODUCT_KEY + r"\Installed"), "7.0")
            self.assertEqual(site.read("conf", "a.dat"), b"data")
            self.assertEqual(os.stat(os.path.join(BIN, "qxrelay")).st_mtime_ns, built.st_mtime_ns)
            wait_until(lambda: f"Ann CONNECT {self.server.host} HTTP/1.1 200" in proxy.requests(), "Ann logged in")

            site.start_updater()
            self.assertIn("installed_version = 7.0\n", site.log())
            self.assertNotIn("Secret", site.log())

    def test_each_proxy_comes_back_in_its_form(self):
        for service in (False, True):
            with self.subTest(service=service), Site(self.server) as site:
                if service:
                    site.tell("start", "QuellexPlenar")
                else:
                    site.start("qxrelay")
                second_port = free_port()
                site.start("qxrelay", "-D", ".", "-l", str(second_port), cwd=site.conf)
                wait_until(lambda: site.listens() and site.listens(second_port) and int(site.stored("qxserve_port") or 0),
                           "the programs run")
                before = site.running("qxrelay")
                site.offer(site.published("qxrelay", site.read("qxrelay") + b"new"))
                site.start_updater(DOWNLOAD, CLOSE, "Updates completed.")
                self.assertNotIn("Error", site.log())
                wait_until(lambda: site.listens() and site.listens(second_port), "both proxies listen again")
                self.assertFalse(set(before) & set(site.running("qxrelay")))
                self.assertCountEqual([os.readlink(f"/proc/{proxy}/cwd") for proxy in site.running("qxrelay")],
                                      ["/" if service else site.folder, site.conf])

    def test_what_cannot_be_trusted_installs_nothing_and_stops_nothing(self):
        with Site(self.server) as site, Apache(tls=True, certified_for="DNS:other.example") as impostor:
            site.start_programs()
            before = site.wait_for_programs()
            good = site.published("a", b"new")
            text = f'<DesktopUpdates date="1">{good}</DesktopUpdates>'.encode()
            lists = {"unknown issuer": (self.server.publish("good.xml", text), impostor.ca_file),
                     "wrong host name": (impostor.publish("good.xml", text), impostor.ca_file),
                     "plain http": (self.plain.publish("good.xml", text), self.server.ca_file),
                     "redirect to http": (self.server.url("/downgrade/good.xml"), self.server.ca_file),
                     "not there": (self.server.url("/none.xml"), self.server.ca_file),
                     "too long": (self.server.publish("long.xml", text.ljust(65_537)), self.server.ca_file),
                     "no address": ("", self.server.ca_file)}
            for fault, (address, authority) in lists.items():
                site.store("QXUpdateURL", address)
                site.start_updater(SSL_CERT_FILE=authority)
                self.assertTrue(site.log().endswith("Error:  Could not get update list\n"), fault)
                self.assertEqual("libcurl's error 60\n" in site.log(), fault in ("unknown issuer", "wrong host name"))

            site.offer(entry("plain", self.plain.publish("a", b"new"), b"new"),
                       entry("redirected", self.server.url("/downgrade/a"), b"new"),
                       entry("cut", self.server.url("/cut/a"), b"new"),
                       entry("forged", self.server.url("/a"), b"other"),
                       entry("../conf/x", self.server.url("/a"), b"new"))
            site.start_updater(DOWNLOAD, "could not be downloaded: plain, redirected, cut, forged.")
            log = site.log()
            self.assertEqual([log.count(line) for line in ("Could not download", "checksum failed", "Not a plain")], [3, 1, 1])
            self.assertEqual(os.listdir(site.path("updates")), [])
            self.assertEqual(site.wait_for_programs(), before)

    def test_programs_of_two_releases_never_run_together(self):
        with Site(self.server) as site:
            site.start_programs()
            names = ("qxrelay", "libqxcore.so")
            old = [site.read(name) for name in names]
            relay, library = (site.published(name, text + b"new") for name, text in zip(names, old))
            data = site.published("a.dat", b"data", "conf")
            site.offer(relay.replace("/qxrelay|", "/missing|"), library, data)
            site.start_updater(DOWNLOAD, CLOSE, "could not be downloaded: qxrelay.")
            self.assertIn("Updated a.dat v7.0\n", site.log())
            self.assertEqual([site.read(name) for name in names], old)

            site.offer(date="2")  # withdrawn
            site.start_updater()
            self.assertIn("Programs wait until their whole release has come.\n", site.log())
            site.offer(relay, library, data)
            site.start_updater(DOWNLOAD, CLOSE, "Updates completed.")
            self.assertNotIn("Downloading libqxcore.so", site.log())
            self.assertEqual([site.read(name) for name in names], [text + b"new" for text in old])

            tool = site.published("tool", b"tool")
            site.offer(tool, entry("mistake", self.server.url("/missing"), b""))
            site.start_updater(DOWNLOAD, "could not be downloaded: mistake.")
            site.log()
            site.offer(tool)
            site.start_updater(INSTALL, CLOSE, "Updates completed.")
            site.log()
            self.assertEqual(site.read("tool"), b"tool")

    def test_the_user_may_put_it_off(self):
        with Site(self.server) as site:
            site.start_daemon()
            site.offer(site.published("a", b"good"))
            site.start_updater(DISPLAY="")
            self.assertIn("Cancel download", site.log())

            site.start_updater()
            screen.press(site.updater.pid, "Do not remind me of this update again.", "check box")
            running_log = site.read("updates.log")
            self.assertEqual(site.start("qxfetch").wait(PATIENCE), 0)
            self.assertEqual(site.read("updates.log"), running_log)
            site.answer(DOWNLOAD, "alt+F4")
            self.assertIn("Cancel download", site.log())
            site.start_updater()
            self.assertNotIn("DownloadNewFiles()", site.log())

            site.offer(site.published("a", b"good"), date="2")
            site.start_updater(DOWNLOAD)
            site.answer(CLOSE, "Escape")
            self.assertIn("Downloaded a v7.0", site.log())
            site.start_updater()
            screen.wait_for_text(site.updater.pid, INSTALL)
            self.assertEqual(site.stop(site.updater), 0)
            self.assertFalse(os.path.exists(site.path("a")))

            # A bad newer file leaves the good one that waits.
            site.offer(entry("a", self.server.publish("a", b"bad"), b"newer", version="8"), date="2")
            site.start_updater(DOWNLOAD, INSTALL, CLOSE, "Updates completed.")
            self.assertIn("Updated a v7.0", site.log())
            self.assertEqual(site.read("a"), b"good")
            self.assertEqual(site.running("qxrelay"), [])

    def test_killed_at_any_moment_the_next_run_finishes(self):
        with Site(self.server) as site:
            site.start_programs()
            program, data = site.read("qxrelay"), bytes(20_000_000)
            with open(site.path("conf", "big"), "wb") as file:
                file.write(data + b"0")
            for round in range(1, 1 + int(os.environ.get("KILLS", 4))):
                mark = str(round).encode()
                old = (site.read("qxrelay"), site.read("conf", "big"))
                site.offer(site.published("qxrelay", program + mark, "app", f"7.{round}"),
                           site.published("big", data + mark, "conf", f"7.{round}"))
                site.start_updater(DOWNLOAD)
                if round % 4 != 1:
                    site.answer(CLOSE)
                time.sleep(random.uniform(0, 0.25))
                site.updater.kill()
                site.updater.wait()
                self.assertTrue(site.read("qxrelay") in (old[0], program + mark))
                self.assertTrue(site.read("conf", "big") in (old[1], data + mark))

                site.start_updater()
                site.agree_to_all()
                site.wait_for_programs()
                self.assertTrue((site.read("qxrelay"), site.read("conf", "big")) == (program + mark, data + mark),
                                site.log())
                self.assertTrue((site.read("backup", "qxrelay"), site.read("backup", "big")) == old)
                self.assertEqual([name for name in os.listdir(site.conf) if name.startswith("big")], ["big"])


if __name__ == "__main__":
    unittest.main()
