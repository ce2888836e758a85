"""The developers' tools that no other test starts."""
import os
import re
import subprocess
import tempfile
import unittest
from pathlib import Path

from installation import BIN, PATIENCE
from sorted_folders import BLOCK, SortingUser

MAIL = (b"From: ann@example.org\r\nContent-Type: text/html\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n"
        b"<p>Ch<b>ea</b>p pi=\r\nlls<script>unseen</script>\r\n")


class Tools(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        (self.folder / "mail").write_bytes(MAIL)

    def zendoscan(self, *arguments, code=0):
        result = subprocess.run([os.path.join(BIN, "zendoscan"), *arguments], cwd=self.folder, capture_output=True,
                                text=True, timeout=PATIENCE)
        self.assertEqual(result.returncode, code, result.stderr)
        return result.stdout

    def test_zendoscan_shows_text_and_tokens(self):
        self.assertEqual(self.zendoscan("-q", "mail").split(), ["Cheap", "pills"])
        self.assertRegex(self.zendoscan("-t", "mail"), r"FROMEMAIL\s+ann@example\.org\n")
        self.zendoscan("missing", code=1)
        self.zendoscan(code=2)

    def test_zendoscan_shows_what_goes_into_the_digests(self):
        (self.folder / "parts").write_bytes(
            b"Subject: Hello\nContent-Type: multipart/mixed; boundary=b\n\nunseen\n--b\n\nWORLD\n--b--\n")
        printed = self.zendoscan("--digests", "parts")
        self.assertEqual(re.findall("val: <(.*)>", printed), ["hello", "world"])
        self.assertIn("digest 1: fc5e038d38a57032085441e7fe7010b0, quality 10\n", printed)

    def test_zendoscan_counts_and_merges(self):
        self.zendoscan("--stat", "first", "--spam", "mail")
        self.zendoscan("--stat", "sum", "--ham", "mail", "mail", "first")
        self.assertIn("\nLatinBasic, pills, 2, 1, 3, ", self.zendoscan("--export", "sum"))

    def test_what_could_not_be_printed_is_no_success(self):
        self.zendoscan("--stat", "sum", "--spam", "mail")
        with SortingUser() as home, open("/dev/full", "w") as full:
            home.sort(BLOCK, "1", MAIL)
            home.write_store()
            mail, store = home.path("mail", BLOCK, "1"), home.path("store", BLOCK + ".dbx")
            for command in (["zendoscan", mail], ["zendoscan", "--digests", mail],
                            ["zendoscan", "--export", self.folder / "sum"], ["dbxscan", store], ["dbxscan", store, "1"],
                            ["dnsask", home.conf, "0"], ["dnsask", "--raw", "timeout:0.1 attempts:1", "1", "a.test", "127.0.0.1:9"],
                            ["qxfolders", "write", "mail", "store"],
                            ["qxstore", "get", r"HKCU\Identities", "Last User ID"]):
                done = subprocess.run([os.path.join(BIN, command[0]), *command[1:]], cwd=home.folder, env=home.environment,
                                      input=b"1:a.test", stdout=full, stderr=subprocess.PIPE, timeout=PATIENCE)
                self.assertIn(b"The output could not be written.", done.stderr, command)
                self.assertNotEqual(done.returncode, 0, command)

    def test_admin_screenshots_photographs_the_pages(self):
        subprocess.run([os.path.join(BIN, "..", "tests", "admin_screenshots"), self.folder / "dark", "dark"],
                       check=True, timeout=5 * PATIENCE)
        self.assertGreater(len(list((self.folder / "dark").glob("*.png"))), 30)


if __name__ == "__main__":
    unittest.main()
