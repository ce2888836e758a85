"""The tool that makes and shows the engine's files."""

import gzip
import hashlib
import os
import subprocess
import tempfile
import unittest

QXDATA = os.path.join(os.environ["QUELLEX_BIN"], "qxdata")


class QxData(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = folder.name

    def path(self, name, content=None):
        path = os.path.join(self.folder, name)
        if content is not None:
            with open(path, "wb") as file:
                file.write(content)
        return path

    def run_tool(self, *arguments, text=b""):
        return subprocess.run([QXDATA, *arguments], input=text, capture_output=True, timeout=30)

    def test_shows_what_it_made_and_only_under_the_same_keys(self):
        content = b"first\t1\nsecond\t2\nsecond\tanother value\n"
        source = self.path("source", content)
        site = self.path("site.conf", b"data_file_key = 00112233445566778899aabbccddeeff\ntext_scramble = 17\n")
        for form in ("", "text", "cdb"):
            with self.subTest(form=form):
                packed = self.path("packed" + form)
                self.assertEqual(self.run_tool("--site", site, "pack" + form, source, packed).returncode, 0)
                self.assertEqual(self.run_tool("--site", site, "print" + form, packed).stdout, content)
                self.assertNotEqual(self.run_tool("print" + form, packed).stdout, content)

    def test_every_line_of_a_text_is_whole(self):
        for source in (b"\xef\xbb\xbf1\ta\r\n2\tb", b"1\ta\r\n2\tb\n"):
            packed = self.path("packed")
            self.assertEqual(self.run_tool("packtext", self.path("source", source), packed).returncode, 0)
            self.assertEqual(self.run_tool("printtext", packed).stdout, b"1\ta\r\n2\tb\n")

    def test_a_link_stays(self):
        packed, link = self.path("packed", b""), self.path("link")
        os.symlink("packed", link)
        self.assertEqual(self.run_tool("pack", self.path("source", b"text"), link).returncode, 0)
        self.assertTrue(os.path.islink(link))
        self.assertEqual(self.run_tool("print", packed).stdout, b"text")

    def test_shows_files_without_cipher(self):
        content = b"a:0:{}"
        digest = hashlib.md5(content).hexdigest().encode()
        self.assertEqual(self.run_tool("print", self.path("plain", gzip.compress(content + digest))).stdout, content)

    def test_lexeme_database(self):
        lines = b"word,SPAM,01,02,85\ncheap pills,SPAM,00,00,1E\n10.0.0.0-10.255.255.255,HAM,00,00,01\n"
        database = self.path("lexemes")
        made = self.run_tool("packlex", self.path("source", lines + b"odd\nlate,HAM,0,0,0\n"), database)
        self.assertEqual(made.returncode, 0)
        self.assertIn(b"Line 4", made.stderr)
        self.assertEqual(self.run_tool("printlex", database).stdout, lines)
        found = self.run_tool("findlex", database, text=b"word\ncheap\n\ncheap pills\n10.1.2.3\n11.1.2.3\n")
        self.assertEqual(found.stdout, b"word,SPAM,01,02,85\ncheap pills,SPAM,00,00,1E\n10.1.2.3,HAM,00,00,01\n")
        dump = subprocess.run(["cdb", "-d", os.path.join(database, "cdb")], capture_output=True, check=True).stdout
        self.assertTrue(dump.startswith(b"+4,8:word->\x40\0\0\x40\x02\x01\x02\x85\n+4,4:\0\0\0\0->\x03\x01\0\0\n"))

    def test_pseudo_domains(self):
        hosters = self.path("hosters", b"#!code\n1 /~(\\w+)\t$1.${get_hoster()}\n#!hosters\nexample.com 1\n")
        result = self.run_tool("pseudodomain", hosters, "http://www.example.com/~ann/", "http://example.org/")
        self.assertEqual((result.returncode, result.stdout), (0, b"0 ann.example.com\n10 \n"))

    def test_says_what_went_wrong(self):
        source = self.path("source", b"no tab\n")
        broken = self.path("broken.conf", b"data_file_key = 0011\n")
        cases = [
            (("print", source), 1),
            (("printtext", source), 1),
            (("printcdb", source), 1),
            (("pack", self.path("missing"), self.path("out")), 1),
            (("pack", source, self.path("missing/out")), 1),
            (("packcdb", source, self.path("out")), 1),
            (("packlex", self.path("twice", b"a,HAM,0,0,0\na,HAM,0,0,0\n"), self.path("out")), 1),
            (("packlex", self.folder, self.path("out")), 1),
            (("printlex", self.folder), 1),
            (("findlex", self.folder), 1),
            (("pseudodomain", source, "http://example.org/"), 1),
            (("--site", broken, "print", source), 1),
            (("--site", self.path("missing"), "print", source), 1),
            (("unpack", source), 2),
            ((), 2),
        ]
        for arguments, code in cases:
            with self.subTest(arguments=arguments):
                result = self.run_tool(*arguments)
                self.assertEqual(result.returncode, code)
                self.assertTrue(result.stderr)
                self.assertFalse(result.stdout)


if __name__ == "__main__":
    unittest.main()
