"""The options window beside an empty Qt window: time until it is drawn, memory, and what it takes when idle.

    python3 bench/admin_bench.py [BUILD]     # build/release by default
"""

import mmap
import os
import re
import shutil
import statistics
import struct
import subprocess
import sys
import time
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
BUILD = Path(sys.argv[1] if len(sys.argv) > 1 else ROOT / "build" / "release").resolve()
os.environ["QUELLEX_BIN"] = str(BUILD / "bin")
sys.path.insert(0, str(ROOT / "tests"))

from desktop import desktop
from installation import Installation, wait_until

ROUNDS = 15
IDLE_SECONDS = 20


def watch_screen(screen):
    """Gives a function that tells whether a window has painted the middle of the screen.

    The window manager's frame is there earlier, but it is dark.
    """
    with open(Path(screen.folder, "Xvfb_screen0"), "rb") as file:
        pixels = mmap.mmap(file.fileno(), 0, prot=mmap.PROT_READ)
    head = struct.unpack(">25I", pixels[:100])
    middle = head[0] + 12 * head[19] + (head[5] // 2 - 50) * head[12] + 2 * head[4]  # above the mouse
    return lambda: min(pixels[middle:middle + 3]) > 0xe0


def megabytes(process):
    return int(re.search(r"VmRSS:\s*(\d+)", Path(f"/proc/{process.pid}/status").read_text())[1]) / 1024


def busy_seconds(process):
    return sum(int(task.read_text().split()[0]) for task in Path(f"/proc/{process.pid}/task").glob("*/schedstat")) / 1e9


def main():
    screen = desktop()
    painted = watch_screen(screen)
    with Installation() as home:
        home.environment.update(screen.environment)
        del home.environment["QT_LINUX_ACCESSIBILITY_ALWAYS_ON"]
        shutil.copytree(ROOT / "examples" / "conf", home.conf, dirs_exist_ok=True)
        many = "".join(f"sender{i}@host{i % 977}.example\r\n" for i in range(100_000))

        def start(program, senders=""):
            Path(home.conf, "blocked_senders").write_text(senders)
            wait_until(lambda: not painted(), "the screen is empty")
            begin = time.perf_counter()
            process = home.start(program)
            while not painted():
                time.sleep(0.0005)
            return process, time.perf_counter() - begin, busy_seconds(process)

        cases = {"empty window": [str(BUILD / "bench" / "empty_window")], "admin": ["admin"], "100,000 senders": ["admin", many]}
        samples = {name: [] for name in cases}
        for _ in range(ROUNDS):  # in turns, so that a busy machine is the same for all
            for name, arguments in cases.items():
                process, seconds, busy = start(*arguments)
                time.sleep(0.3)
                samples[name].append((seconds, busy, megabytes(process)))
                home.stop(process)
        medians = {name: [statistics.median(column) for column in zip(*rows)] for name, rows in samples.items()}
        least_seconds, least_busy, least_memory = medians["empty window"]
        for name, (seconds, busy, memory) in medians.items():
            print(f"{name:20} {seconds * 1000:4.0f} ms ({seconds / least_seconds:.2f}), "
                  f"on a core {busy * 1000:.0f} ms ({busy / least_busy:.2f}), {memory:.1f} MB ({memory / least_memory:.2f})")

        process = start("admin")[0]
        time.sleep(2)
        before = busy_seconds(process)
        time.sleep(IDLE_SECONDS)
        print(f"{'idle':20} {(busy_seconds(process) - before) / IDLE_SECONDS:.3%} of a core", flush=True)
    subprocess.run([BUILD / "bench" / "admin_lists_bench"], check=True)


main()
