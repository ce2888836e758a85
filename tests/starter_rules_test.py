"""The compiled rules of the example configuration are those that people read."""

import os
import subprocess
import unittest
from pathlib import Path

BIN = Path(os.environ["QUELLEX_BIN"])
EXAMPLES = Path(__file__).parent.parent / "examples"


class StarterRules(unittest.TestCase):
    def test_compiled_from_the_text(self):
        compiled = subprocess.run([BIN / "qxdata", "printtext", EXAMPLES / "conf" / "qx1.bin"], capture_output=True, check=True).stdout
        self.assertEqual(compiled, (EXAMPLES / "rules.txt").read_bytes())


if __name__ == "__main__":
    unittest.main()
