"""What the daemon makes of bounces, absence notes and the user's own phrases, with the starter data."""

import re
import shutil
import unittest
from pathlib import Path

from installation import Installation, wait_until

HERE = Path(__file__).parent
EXAMPLES = HERE.parent / "examples"
REAL_BOUNCES = Path("/usr/lib/python3/dist-packages/flufl/bounce/tests/data")


class PhrasesAndClasses(unittest.TestCase):
    def setUp(self):
        self.installation = self.enterContext(Installation(extrainfo_verbose_level=2))
        self.installation.add_starter_data(17, 18)
        shutil.copy(EXAMPLES / "conf" / "qx1.bin", self.installation.conf)
        self.installation.start_daemon()

    def reply(self, mail):
        return self.installation.ask("qx_score3", qx_msg=mail.decode("latin-1"))

    def category(self, mail):
        found = re.search(r"Extra-info-scoring_category: ([A-Z_,]*)", self.reply(mail))
        return found[1] if found else ""

    def test_what_real_servers_wrote(self):
        self.assertEqual(self.category((HERE / "mail" / "postfix_bounce.eml").read_bytes()), "CNT_BOUNCE_HARD")
        self.assertEqual(self.category((HERE / "mail" / "sieve_absence.eml").read_bytes()), "CNT_VACATION")
        bounces = [self.category(file.read_bytes()) for file in REAL_BOUNCES.glob("*.txt")]
        self.assertGreater(len(bounces), 100)
        self.assertGreaterEqual(sum("CNT_BOUNCE" in category for category in bounces), 0.75 * len(bounces))
        for file in (EXAMPLES / "mail").glob("*/*.eml"):
            self.assertNotRegex(self.category(file.read_bytes()), "BOUNCE|VACATION", file.name)

    def test_bounces_without_a_delivery_status(self):
        """As Exim, qmail, Sendmail, Domino, Google and, in four languages, Exchange word them."""
        for mail in (HERE / "mail" / "bounces.txt").read_bytes().split(b"=====\n"):
            with self.subTest(mail=mail[:100]):
                self.assertIn("CNT_BOUNCE", self.category(mail))

    def test_ordinary_letters_with_such_words(self):
        for letter in (HERE / "mail" / "ordinary_letters.txt").read_text("utf-8").splitlines():
            subject, text = letter.split(" | ")
            with self.subTest(subject=subject):
                header = f"From: Tom <tom@example.org>\nContent-Type: text/plain; charset=utf-8\nSubject: {subject}\n\n"
                self.assertEqual(self.category((header + text).encode()), "")

    def test_other_languages(self):
        header = "Content-Type: text/plain; charset=utf-8\nAuto-Submitted: auto-replied\nIn-Reply-To: <1@a>\nSubject: "
        cases = [
            ("Unzustellbar: Termin\n\nIhre Nachricht konnte nicht zugestellt werden.", "CNT_BOUNCE_GENERAL"),
            ("Non remis : devis\n\nVotre message n'a pas pu être remis.", "CNT_BOUNCE_GENERAL"),
            ("No se puede entregar: cita\n\nNo se pudo entregar su mensaje.", "CNT_BOUNCE_GENERAL"),
            ("Abwesenheitsnotiz\n\nBis Montag.", "CNT_VACATION"),
            ("Réponse automatique : devis\n\nÀ lundi.", "CNT_VACATION"),
            ("cita\n\nEstoy fuera de la oficina hasta el lunes.", "CNT_VACATION"),
            ("AW: Termin\n\nGern.", "CNT_REPLY"),
            ("TR: devis\n\nVoici.", "CNT_FORWARD"),
        ]
        for text, category in cases:
            with self.subTest(text=text):
                self.assertEqual(self.category((header + text).encode()), category)

    def test_sites_at_a_hoster_have_domains_of_their_own(self):
        self.installation.configure(dbg_logfile="engine.log", dbg_verbose_level=8)
        self.reply(b"Subject: see\n\nhttps://www.Ann.github.io/page and https://github.io/\n")
        log = (Path(self.installation.conf) / "engine.log").read_text()
        self.assertEqual(re.findall("Inserting pseudo domain :(.*?):", log), ["ann.github.io"])

    def test_changes_count_without_a_restart(self):
        blank, offer = b"Subject: nothing\n\n", b"Subject: offer\n\ncheap pills\n"
        own = Path(self.installation.conf) / "Mine.txt"
        own.write_text("+,phrases,cheap pills,SPAM,30,0,0\n", "utf-8-sig")
        self.installation.configure(content_type="BLANK:block", custom_rules_list="Mine.txt")
        wait_until(lambda: "<score>100<" in self.reply(blank), "blank messages are blocked")
        self.assertIn("+30 phrase cheap pills", self.reply(offer))

        own.write_text("+,phrases,cheap pills,HAM,7,0,0\n")
        wait_until(lambda: "-7 phrase cheap pills" in self.reply(offer), "the changed file is read")
        self.installation.configure()
        wait_until(lambda: "<score>100<" not in self.reply(blank), "the block is taken back")
        self.assertNotIn("phrase", self.reply(offer))


if __name__ == "__main__":
    unittest.main()
