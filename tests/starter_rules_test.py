"""What a fresh installation makes of mail before it has learnt anything."""

import ctypes
import os
import shutil
import subprocess
import tempfile
import unittest
from pathlib import Path

BIN = Path(os.environ["QUELLEX_BIN"])
EXAMPLES = Path(__file__).parent.parent / "examples"
THRESHOLD = 90


class Engine:
    """libqxcore.so on a copy of the example configuration."""

    def __init__(self):
        self.folder = tempfile.mkdtemp()
        shutil.copytree(EXAMPLES / "conf", self.folder, dirs_exist_ok=True)
        self.library = ctypes.CDLL(str(BIN.parent / "lib" / "libqxcore.so"))
        self.library.QX_constructor.restype = ctypes.c_void_p
        self.handle = ctypes.c_void_p(self.library.QX_constructor(b"test", self.folder.encode()))
        assert self.library.QX_initialize(self.handle) == 0

    def score(self, mail):
        score = ctypes.c_uint()
        assert self.library.QX_score2(self.handle, mail, 0, ctypes.byref(score)) == 0
        return score.value

    def close(self):
        self.library.QX_destructor(self.handle)
        shutil.rmtree(self.folder)


class StarterRules(unittest.TestCase):
    def test_compiled_from_the_text(self):
        """The compiled rules of the example configuration are those that people read."""
        compiled = subprocess.run([BIN / "qxdata", "printtext", EXAMPLES / "conf" / "qx1.bin"], capture_output=True, check=True).stdout
        self.assertEqual(compiled, (EXAMPLES / "rules.txt").read_bytes())

    def test_tell_plain_spam_from_wanted_mail(self):
        engine = Engine()
        self.addCleanup(engine.close)
        for mail in sorted((EXAMPLES / "mail").glob("*/*.eml")):
            with self.subTest(mail=mail.name):
                is_marked = engine.score(mail.read_bytes()) >= THRESHOLD
                self.assertEqual(is_marked, mail.parent.name == "spam")

    def test_letters_to_many_lack_no_field(self):
        """Of a long header only the beginning is read: the date may stand behind that."""
        engine = Engine()
        self.addCleanup(engine.close)
        for people in (100, 300, 450, 2000):
            to = ",\n ".join(f"Member Number{i} of the club <member{i}@example.net>" for i in range(people))
            for field in ("To", "Cc"):
                letter = (f"Received: by mx.example.com\nFrom: Ann Miller <ann.miller@example.org>\n{field}: {to}\n"
                          "Subject: Our feast\nDate: Tue, 15 Dec 2026 09:12:44 +0000\nMessage-ID: <1@example.org>\n\n"
                          "Dear all, come to our feast on Sunday at noon. Bring a cake if you can.\n")
                self.assertLess(engine.score(letter.encode()), 70, (people, field))

    def test_medicine_in_disguise(self):
        engine = Engine()
        self.addCleanup(engine.close)
        letters = ["Subject: {}\n\nWe have news.\n", "Subject: News\n\nWe have {} for you.\n"]
        disguises = ("v1agra V!AGRA vi@gr@ v.i.a.g.r.a via-gra vlagra \\/iagra viaggra vaigra "
                     "c1alis CIALlS ci@lis cia.lis ciallis lev1tra Ievitra l3v!tra le-vitra").split() + ["c i a l i s"]
        for letter in letters:
            def score(word):
                return engine.score(letter.format(word).encode())

            for disguise in disguises:
                self.assertGreaterEqual(score(disguise), score("tea") + 20, disguise)
            for word in "Niagra Vigra Vigara Levira levitar calis specialist socialist facialis".split():
                self.assertEqual(score(word), score("tea"), word)

    def test_medicine_in_disguise_as_sender(self):
        engine = Engine()
        self.addCleanup(engine.close)
        letter = "From: {} <shop@example.org>\nTo: bob@example.net\nSubject: News\n\nWe have news.\n"

        def score(name):
            return engine.score(letter.format(name).encode())

        self.assertGreaterEqual(score("V1agra"), score("Shop") + 20)
        for name in ("Flávia Graça", "Patrícia Lis"):
            self.assertEqual(score(name), score("Maria Silva"), name)

    def test_reserved_and_local_endings_are_not_unusual(self):
        engine = Engine()
        self.addCleanup(engine.close)
        places = ["From: <root@{}>\n\nDone.\n",
                  "From: <root@box.com>\nReturn-Path: <root@{}>\n\nDone.\n",
                  "From: <root@box.com>\n\nSee http://{}/report\n"]
        endings = "test example invalid local lan internal localdomain localhost home.arpa".split()
        for place in places:
            def score(host):
                return engine.score(place.format(host).encode())

            usual = score("nas.net")
            for host in ["localhost"] + ["nas." + ending for ending in endings]:
                self.assertLessEqual(score(host), usual, place.format(host))
            for host in ["nas.top", "nas.land", "nas.local.top"]:
                self.assertGreater(score(host), usual, place.format(host))


if __name__ == "__main__":
    unittest.main()
