"""The two programs that start the folder scanner every so often, at their real pace: the first time a minute
after their start."""

import unittest

from desktop import desktop
from installation import PATIENCE, Installation, wait_until

MINUTE = 60


class ScanSchedule(unittest.TestCase):
    def test_each_starts_the_first_scan_by_itself(self):
        screen = desktop()
        programs = []
        for program, argument, noted in (("launcher", "", "lastscan"), ("admin", "1", "LastOEScan")):
            home = self.enterContext(Installation())  # each on its own, or one would wait for the other's scan
            home.environment.update(screen.environment)
            home.install(program, "qxserve")
            scanned = home.stand_in("boxsweep")
            home.store("Changing", 1, key=r"HKCU\Identities")
            programs.append((home, home.start(program), scanned, argument, noted))

        for home, program, scanned, argument, noted in programs:
            with self.subTest(program.args[0]):
                self.assertEqual(scanned(patience=MINUTE + PATIENCE), argument)
                wait_until(lambda: home.stored(noted), "the scan is noted")
        self.assertIsNone(programs[0][0].stored("Changing", key=r"HKCU\Identities"))


if __name__ == "__main__":
    unittest.main()
