"""What the daemon makes of foreign languages and character sets, of disguises and of near copies."""

import os
import re
import subprocess
import unittest

from installation import BIN, Installation

ENGLISH = ("We have looked at your letter of last week and would like to know whether the goods can be sent "
           "before the end of the month, as our customers are waiting for them.")
GERMAN = ("Wir haben Ihren Brief von letzter Woche gelesen und möchten wissen, ob die Waren noch vor dem Ende "
          "des Monats verschickt werden können, weil unsere Kunden darauf warten.")
RUSSIAN = "Мы прочитали ваше письмо и хотели бы знать, можно ли отправить Microsoft Office Professional до конца месяца."
HEBREW = ("קראנו את מכתבך מהשבוע שעברה ונשמח לדעת אם אפשר לשלוח את הסחורה עוד לפני סוף החודש, "
          "כי הלקוחות שלנו מחכים לה כבר זמן רב.")
JAPANESE = ("先週のお手紙を拝見しました。お客様がお待ちですので、月末までに商品を発送していただけるかどうか、"
            "お知らせいただければ幸いです。よろしくお願いいたします。")
CHINESE = "我们已经看过您上周的来信，想知道这些货物是否可以在本月底之前发出，因为我们的客户一直在等待。"


def mail(text, subject="Order", charset="utf-8", codec="utf-8"):
    label = f"Content-Type: text/plain; charset={charset}\r\n" if charset else ""
    return f"Subject: {subject}\r\n{label}\r\n{text}\r\n".encode(codec).decode("latin-1")


class Reading(unittest.TestCase):
    def start(self, rules=None, data=True, **settings):
        self.quellex = self.enterContext(Installation(**settings))
        if data:
            self.quellex.add_starter_data(14)
        if rules:
            text = self.quellex.path("rules.txt")
            with open(text, "w") as file:
                file.write(rules)
            subprocess.run([os.path.join(BIN, "qxdata"), "packtext", text, self.quellex.path("conf", "qx1.bin")], check=True)
        self.quellex.start_daemon()

    def reasons(self, source, message):
        reply = self.quellex.ask("qx_score3", qx_msg=message)
        self.assertIn("<score>", reply)
        return re.findall(rf"[+-]\d+ {source}\b(?: [\w-]+)?", reply)

    def test_foreign_languages(self):
        self.start(home_language_list="en,fr")
        for text, reasons in ((ENGLISH, []), (GERMAN, ["+20 language de"]), (RUSSIAN, ["+20 language ru"]),
                              (CHINESE, ["+20 language zh"]), (GERMAN[:80], [])):
            self.assertEqual(self.reasons("language", mail(text)), reasons, text)

    def test_the_own_language_under_any_character_set(self):
        self.start(home_language_list="he,ja,zh,ru,el")
        for text, charset, codec in ((HEBREW, "iso-8859-8-i", "iso-8859-8"), (JAPANESE, "x-sjis", "cp932"),
                                     (CHINESE, "x-gbk", "gbk"), (RUSSIAN, "", "koi8-r"), (RUSSIAN, "us-ascii", "cp1251"),
                                     (RUSSIAN, "nosuch", "cp866"), (3 * CHINESE + ENGLISH, "", "gbk")):
            with self.subTest(charset=charset, codec=codec):
                self.assertEqual(self.reasons("language", mail(text, charset=charset, codec=codec)), [])
        # A few bytes that mean nothing change nothing.
        self.assertEqual(self.reasons("language", mail(ENGLISH + " caf\xe9 \xa320", charset="", codec="latin-1")),
                         ["+20 language en"])
        self.assertEqual(self.reasons("language", mail(GERMAN, charset="", codec="latin-1")), ["+20 language de"])

    def test_blocked_languages(self):
        self.start(home_language_list="ger", block_non_home_languages="yes")
        self.assertEqual(self.reasons("language", mail(GERMAN)), [])
        self.assertEqual(self.reasons("language", mail(ENGLISH)), ["+100 language en"])

    def test_the_log_tells_script_and_language(self):
        self.start(home_language_list="en", dbg_logfile="engine.log", dbg_verbose_level=8)
        self.reasons("language", mail(GERMAN))
        with open(self.quellex.path("conf", "engine.log"), errors="replace") as log:
            self.assertRegex(log.read(), r"(?s)First Possible Language: latinX\n.*lang is: de\n")

    def test_no_verdict_on_what_cannot_be_told(self):
        for settings in ({}, {"home_language_list": "en,zu"}, {"home_language_list": "en", "data": False}):
            self.start(**settings)
            self.assertEqual(self.reasons("language", mail(GERMAN)), [], settings)

    def test_character_sets_under_other_names(self):
        self.start(blocked_charset_list="cp-936,cp-932,big5:30")
        for charset, reasons in (("GBK", ["+100 charset gbk"]), ("x-x-big5", ["+30 charset x-x-big5"]), ("x-sjis", [])):
            self.assertEqual(self.reasons("charset", mail(ENGLISH, charset=charset)), reasons)
        two_names = mail(ENGLISH, subject="=?gb2312?q?Order?=", charset="GBK")
        self.assertEqual(self.reasons("charset", two_names), ["+100 charset gb2312"])

    def test_disguises(self):
        self.start(rules="1\teditdistance\tviagra:9\t5\n2\tfuzzyalt\t:1,casino:12\t6\n3\tfuzzyalt\tloan\t7\n"
                         "4\tboolean\t1 & 2\t8\n5\tfieldrange\tdisguised_addresses:2:2\t9\n")
        for message, reasons in (
                (mail("viagra, casino and a loan at example.com. It is"), []),
                (mail("a c-a-s-i-n-0", subject="Vi@gra"), ["+5 rule 1", "+12 rule 2", "+8 rule 4"]),
                (mail("l0an"), ["+7 rule 3"]),
                (mail("See example dot com or call 555 l23 4567"), ["+9 rule 5"])):
            self.assertCountEqual(self.reasons("rule", message), reasons, message)

    def test_a_near_copy_of_sorted_spam(self):
        self.start(use_score_offsets="yes")
        self.quellex.ask("qx_addmessage2", qx_msg=mail(ENGLISH + " 4711 http://a.example.com/"), qx_offset=100)
        self.assertTrue(self.reasons("message", mail(ENGLISH.upper() + " 815 http://b.example.net/")))
        self.assertTrue(self.reasons("message", mail(ENGLISH + " 4711 http://a.example.com/", subject="Other")))
        self.assertFalse(self.reasons("message", mail(ENGLISH + " Thanks")))

    def test_a_forged_copy_of_wanted_mail_gains_nothing(self):
        def letter(link, number=4711):
            return mail(f'<p>{ENGLISH} {number} <a href="{link}">Log in</a>').replace("text/plain", "text/html")

        def offset(message):
            return sum(int(reason.split()[0]) for reason in self.reasons("message", message))

        self.start(use_score_offsets="yes")
        real, forged = letter("https://example.com/bank"), letter("https://example.com/thief")
        near = letter("https://example.net/", 815)
        for sorted_message, weight, signs in ((real, -100, (-1, 0, 0)), (forged, 100, (-1, 1, 1)),
                                              (real, 100, (1, 1, 1)), (real, -100, (-1, 0, 0))):
            self.quellex.ask("qx_addmessage2", qx_msg=sorted_message, qx_offset=weight)
            self.assertEqual(tuple(max(-1, min(offset(message), 1)) for message in (real, forged, near)), signs)


if __name__ == "__main__":
    unittest.main()
