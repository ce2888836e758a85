"""Runs dns_bench against an NSD of its own: python3 bench/dns_bench.py build/release/bench/dns_bench"""

import os
import subprocess
import sys

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "..", "tests"))
from name_servers import Nsd  # noqa: E402

with Nsd({".": ". NS ns.test.\n*.yes.test. 3600 A 127.0.0.2"}) as nsd:
    subprocess.run([*sys.argv[1:], str(nsd.port)], check=True)
