"""scripts/install.sh, the start at login or at boot that it prepares, the trial of ./run beside it, and setupact."""

import configparser
import glob
import os
import re
import shlex
import shutil
import signal
import subprocess
import unittest
from pathlib import Path

from installation import BIN, NOBODY, PATIENCE, PRODUCT_KEY, Installation, free_port, needs_root, wait_until

SOURCE = Path(__file__).parent.parent


class Install(unittest.TestCase):
    def setUp(self):
        self.home = self.enterContext(Installation(folder_prefix="quellex 'a' 1% ", listen_port=free_port()))
        for name in ("DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"):
            self.home.environment.pop(name, None)

    def test_settings_are_made_once(self):
        home = self.home
        shutil.rmtree(home.conf)
        os.symlink(os.path.join(BIN, "qxserve"), home.path("qxserve"))
        home.install_all()
        self.assertFalse(os.path.islink(home.path("qxserve")))
        self.assertEqual(os.listdir(home.path("updates")) + os.listdir(home.path("backup")), [])
        self.assertEqual([os.stat(home.path("conf", name)).st_mode & 0o777 for name in ("", "quellex.conf", "site.conf")],
                         [0o700, 0o600, 0o600])
        self.assertEqual([home.stored(name, PRODUCT_KEY + r"\Installed") for name in ("libqxcore.so", "launcher")],
                         ["6.0.0.0", "2.0.1.0"])
        self.assertIsNone(home.stored("QXUpdateURL"))

        defaults, site = home.read("conf", "quellex.conf"), home.read("conf", "site.conf")
        lost, replaced = sorted(glob.glob(glob.escape(home.conf) + "/qx*.bin.full.*"))[:2]
        os.rename(lost, lost + ".damaged")
        os.chmod(home.conf, 0o755)
        os.rename(replaced, replaced.replace(".full.2026", ".full.2027"))
        os.remove(home.path("conf", "default_quellex.conf"))
        home.configure(mine=1)
        home.install_all()
        self.assertEqual([home.read("conf", "default_quellex.conf"), home.read("conf", "site.conf")], [defaults, site])
        self.assertIn(b"mine = 1", home.read("conf", "quellex.conf"))
        self.assertEqual([os.path.exists(lost), os.path.exists(replaced)], [True, False])
        self.assertEqual(os.stat(home.conf).st_mode & 0o777, 0o700)

    def test_the_newest_whole_build_is_installed(self):
        source = self.home.path("source")
        build = Path(source, "build")
        shutil.copytree(SOURCE / "scripts", source + "/scripts")
        os.symlink(SOURCE / "examples", source + "/examples")
        stale = build / "release"
        for folder in ("bin", "lib"):
            (stale / folder).mkdir(parents=True)
        os.symlink(os.path.dirname(BIN), build / "programs")
        shutil.copy(build / "programs" / "versions.txt", stale)
        programs = [stale / ("lib" if name.startswith("lib") else "bin") / name
                    for name in (stale / "versions.txt").read_text().split()[::2]]

        def installed():
            return subprocess.run([source + "/scripts/install.sh", self.home.folder], env=self.home.environment,
                                  check=True, stdout=subprocess.PIPE, text=True).stdout

        cache = stale / "CMakeCache.txt"
        cache.write_text(f"CMAKE_CACHEFILE_DIR:INTERNAL={stale}\n")
        for program in programs:
            program.touch()
            os.utime(program, (0, 0))
        self.assertIn(str(build / "programs"), installed())
        for program in programs:
            os.utime(program)
        cache.write_text("CMAKE_CACHEFILE_DIR:INTERNAL=/before/it/was/moved\n")
        self.assertIn(str(build / "programs"), installed())
        cache.write_text(f"CMAKE_CACHEFILE_DIR:INTERNAL={stale}\n")
        programs[0].unlink()  # as when the build was broken off
        self.assertIn(str(build / "programs"), installed())

    def test_the_first_one_leaves_alone_what_is_tried_in_the_build(self):
        tried = self.home.start("qxrelay", "-D", self.home.conf)
        first = self.enterContext(Installation())
        shutil.rmtree(first.environment["QUELLEX_HOME"])
        first.install_all()
        self.assertIsNone(tried.poll())

    def copy_of_the_build(self):
        """For users who can't enter the folder that this one lies in, such as root's home."""
        copy, build = Path(self.enterContext(Installation()).folder), Path(BIN).parent.relative_to(SOURCE)
        for part in ("scripts", "examples", "gui/admin/help", build):
            shutil.copytree(SOURCE / part, copy / part, ignore=shutil.ignore_patterns("CMakeFiles", "*_test", "*_bench"))
        # CMake has written its place everywhere. The old one still stands in the programs, where their libraries are.
        for file in (copy / build / "CMakeCache.txt", *copy.rglob("cmake_install.cmake")):
            file.write_text(re.sub('(?<!OLD_RPATH ")' + re.escape(str(SOURCE)), str(copy), file.read_text()))
        subprocess.run(["chmod", "-R", "a+rX", copy], check=True)
        return copy

    @needs_root
    def test_another_user_than_the_builder_installs(self):
        shutil.rmtree(self.home.conf)
        self.home.give_to(NOBODY)
        subprocess.run([self.copy_of_the_build() / "scripts" / "install.sh", self.home.folder],
                       env=self.home.environment, check=True, **self.home.as_owner)
        self.assertEqual(os.stat(self.home.path("conf", "quellex.conf")).st_uid, NOBODY)

    def test_the_start_at_login_and_the_stop(self):
        home = self.home
        home.install_all()
        entry = configparser.ConfigParser(interpolation=None)
        entry.read(home.path("quellex.desktop"))
        # As Xfce does it: the escapes of the file, the fields, the words; and it stays where it is.
        command = entry["Desktop Entry"]["Exec"].replace("\\\\", "\\").replace("%%", "%")
        login = subprocess.run(shlex.split(command), cwd="/", env=home.environment, timeout=PATIENCE,
                               stderr=subprocess.PIPE, text=True)
        self.assertIn("there is no display", login.stderr)
        wait_until(lambda: int(home.stored("qxserve_port") or 0), "the daemon listens")
        with open(f"/proc/{home.running('qxserve')[0]}/maps") as maps:
            self.assertIn(home.path("libqxcore.so"), maps.read())

        shutil.copy("/bin/sleep", home.path("conf", "qxrelay"))
        stranger = subprocess.Popen([home.path("conf", "qxrelay"), "100"])
        self.addCleanup(stranger.wait)
        self.addCleanup(stranger.kill)
        for arguments in ([], ["-install"], ["-Uninstall"], ["now", "-uninstall"]):
            self.assertEqual(home.start("setupact", *arguments).wait(PATIENCE), 0)
        self.assertEqual(len(home.running()), 2)
        self.assertEqual(home.start("setupact", "-uninstall", "now").wait(PATIENCE), 0)
        self.assertEqual((home.running(), home.stored("qxserve_port"), stranger.poll()), ([], "0", None))

    def test_the_start_at_boot(self):
        home = self.home
        home.install_all()
        unit = home.path("quellex.service")
        check = subprocess.run(["systemd-analyze", "--user", "verify", unit], timeout=PATIENCE, text=True,
                               env=dict(home.environment, XDG_RUNTIME_DIR=home.folder), capture_output=True)
        self.assertEqual((check.returncode, check.stderr), (0, ""))
        lines = dict(line.split("=", 1) for line in home.read("quellex.service").decode().splitlines() if "=" in line)
        subprocess.run(shlex.split(lines["ExecStart"]), cwd=lines["WorkingDirectory"].replace("%%", "%"),
                       env=home.environment, timeout=PATIENCE, check=True)
        self.assertEqual(len(home.running("qxrelay")), 1)

    def beside(self):
        """Another installation of the same user."""
        other = self.enterContext(Installation(listen_port=free_port()))
        other.environment = self.home.environment
        return other

    def open_run(self, trial, moment="mail proxy", script="start.sh", **environment):
        """What ./run does once it has built; returns when it has said so much."""
        command = ["env", "--default-signal", SOURCE / "scripts" / script, trial.folder, os.path.dirname(BIN)]
        terminal = subprocess.Popen(command, env=dict(trial.environment, **environment), stdout=subprocess.PIPE,
                                    text=True, process_group=0)  # in a session of its own Ctrl-Z would stop nothing
        for last in (terminal.stdout.close, terminal.wait, terminal.kill):
            self.addCleanup(last)
        self.assertTrue(any(moment in line for line in terminal.stdout))
        return terminal

    def test_a_trial_gives_back_what_it_found(self):
        home = self.home
        home.install_all()
        home.tell("start", "QuellexPlenar")
        trial = self.beside()
        for moment, end in (("Installing what", signal.SIGINT), ("waits until", signal.SIGQUIT),
                            ("mail proxy", signal.SIGHUP)):
            terminal = self.open_run(trial, moment)
            self.assertEqual(home.running(), [])
            if end == signal.SIGHUP:
                self.assertEqual(home.stored("ApplicationPath"), trial.folder + "/")
                terminal.stdout.close()
            os.killpg(terminal.pid, signal.SIGTSTP)  # Ctrl-Z has no effect
            os.killpg(terminal.pid, end)
            if end == signal.SIGINT:
                self.assertIn(f"Your installation in {home.folder} is back.", terminal.stdout.read())
            terminal.wait(PATIENCE)
            self.assertEqual((trial.running(), len(home.running("qxrelay"))), ([], 1))
            self.assertEqual([home.stored(name) for name in ("ApplicationPath", "ConfDirectory")],
                             [home.folder + "/", home.conf])
        home.tell("stop", "QuellexPlenar")  # it is the service again

    def test_of_two_trials_at_once_the_second_stays(self):
        home = self.home
        home.install_all()
        home.tell("start", "QuellexPlenar")
        first = self.open_run(self.beside(), "Installing what")
        second = self.open_run(self.beside())
        self.assertIsNotNone(first.poll())
        second.send_signal(signal.SIGINT)
        second.wait(PATIENCE)
        self.assertEqual((home.stored("ApplicationPath"), len(home.running("qxrelay"))), (home.folder + "/", 1))

    def test_a_shutdown_ends_a_trial(self):
        home = self.home
        home.install_all()
        home.tell("start", "QuellexPlenar")
        with open(os.open(home.path("systemctl"), os.O_WRONLY | os.O_CREAT, 0o755), "w") as file:
            file.write("#!/bin/sh\necho stopping\n")
        terminal = self.open_run(self.beside(), PATH=home.folder + ":" + os.environ["PATH"])
        for end in (signal.SIGTERM, signal.SIGHUP):
            os.killpg(terminal.pid, end)
        terminal.wait(PATIENCE)
        self.assertEqual((home.stored("ApplicationPath"), home.running()), (home.folder + "/", []))

    def test_a_trial_ends_also_without_its_store(self):
        trial = self.beside()
        store = trial.environment["QUELLEX_HOME"]
        shutil.rmtree(store)  # nothing was installed before
        for leave in (lambda: shutil.rmtree(store, ignore_errors=True),  # the programs may just be writing there
                      lambda: os.rename(store, store + " moved")):
            terminal = self.open_run(trial)
            leave()
            terminal.send_signal(signal.SIGINT)
            terminal.wait(PATIENCE)
            self.assertEqual(trial.running(), [])

    def test_one_installation_takes_the_place_of_another(self):
        home, other = self.home, self.beside()
        home.install_all()
        home.tell("start", "QuellexPlenar")
        first = self.open_run(self.beside())
        wait_until(lambda: os.path.exists(f"/proc/{first.pid}/fd/9"), "others can find the run")
        first.send_signal(signal.SIGSTOP)  # as Ctrl-Z does
        second = self.open_run(other)
        self.assertIsNotNone(first.poll())
        home.install_all()
        self.assertIsNotNone(second.poll())
        started = home.running()
        self.assertEqual((len(started), other.running()), (2, []))
        home.install_all()
        self.assertEqual(home.running(), started)

        install = self.open_run(other, "Installing what", "install.sh")
        install.stdout.close()  # with its terminal
        os.killpg(install.pid, signal.SIGHUP)
        self.assertEqual(install.wait(PATIENCE), 0)
        self.assertEqual((home.running(), home.stored("ApplicationPath")), ([], other.folder + "/"))
        other.tell("start", "QuellexPlenar")
        other.folder = shutil.move(other.folder, other.folder + " moved")
        self.assertEqual(len(other.running()), 2)
        home.install_all()
        self.assertEqual((other.running(), home.stored("ApplicationPath")), ([], home.folder + "/"))


if __name__ == "__main__":
    unittest.main()
