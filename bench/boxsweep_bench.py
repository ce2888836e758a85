"""The folder scanner on real mail, after a release build: python3 bench/boxsweep_bench.py HAM SPAM [TRIAL...]

    speed     a store of 1 GB and one a tenth as large, beside a bare loop over QX_addMessage2
    verdicts  half of the mail is learnt by a scan, and again through the daemon; the other half is scored
    kills     100 kills at random moments, while the daemon learns too
"""

import ctypes
import glob
import itertools
import os
import random
import re
import sys
import time

from relay_clients import BUILD, timed
from sorted_folders import APPROVE, BLOCK, SortingUser

HAM, SPAM = ([open(path, "rb").read() for path in sorted(glob.glob(folder + "/*"))] for folder in sys.argv[1:3])
KINDS = ((APPROVE, HAM, -200), (BLOCK, SPAM, 200))


def fill(home, megabytes):
    """Sorts the mail over and over into the block folder, from 10,000 senders; gives the messages."""
    messages, size = [], 0
    for number, message in enumerate(itertools.cycle(HAM + SPAM)):
        messages.append(b"From: sender%d@spam.test\r\n" % (number % 10_000) + re.sub(rb"(?im)^From:", b"X-From:", message))
        home.sort(BLOCK, f"{number:07}", messages[-1])
        size += len(message)
        if size >= megabytes * 1e6:
            break
    home.write_store()
    home.store("scan_limit", 2047)
    return messages


def bare_rate(messages):
    library = ctypes.CDLL(os.path.join(BUILD, "lib", "libqxcore.so"))
    library.QX_constructor.restype = ctypes.c_void_p
    with SortingUser() as home:
        engine = ctypes.c_void_p(library.QX_constructor(b"", home.conf.encode()))
        library.QX_initialize(engine)
        seconds = timed(lambda: [library.QX_addMessage2(engine, message, 200, 0) for message in messages])
        library.QX_destructor(engine)
    return len(messages) / seconds


def peak_megabytes(process):
    peak = 0
    while process.poll() is None:
        with open(f"/proc/{process.pid}/status") as status:
            peak = max([peak, *map(int, re.findall(r"VmHWM:\s*(\d+)", status.read()))])
        time.sleep(0.05)
    return peak / 1000


def speed():
    for megabytes in (100, 1000):
        with SortingUser() as home:
            messages = fill(home, megabytes)
            start = time.perf_counter()
            peak = peak_megabytes(home.start("boxsweep"))
            rate = len(messages) / (time.perf_counter() - start)
            print(f"{megabytes} MB, {len(home.lines('oeblocked'))} messages: {rate:.0f} a second (bare loop "
                  f"{bare_rate(messages[:20_000]):.0f}), {peak:.0f} MB; nothing new: {timed(home.scan):.2f} s")


def verdicts():
    def judge(home):
        return [home.score(message) >= 90 for message in HAM[1::2] + SPAM[1::2]]

    with SortingUser(auto_training_threshold="0:100") as scanned, SortingUser(auto_training_threshold="0:100") as told:
        told.start_daemon()
        for folder, messages, weight in KINDS:
            for number, message in reversed(list(enumerate(messages[::2]))):  # the scanner's order
                scanned.sort(folder, f"{number:07}", message)
                told.ask("qx_addmessage2", qx_offset=weight, qx_msg=message.decode("latin-1"))
        scanned.write_store()
        scanned.scan()
        scanned.start_daemon()
        pairs = list(zip(judge(scanned), judge(told)))
        print(f"{sum(a != b for a, b in pairs)} of {len(pairs)} verdicts differ; {sum(a for a, _ in pairs)} say spam")


def kills():
    with SortingUser(auto_training_threshold="0:100") as home:
        home.start_daemon()
        sorted_count = repeated_most = learnt_before = recorded_before = 0
        patience = 1  # follows the time that a scan takes on this machine
        for _ in range(100):
            for _ in range(300 if len(home.lines("oeblocked")) == sorted_count else 0):
                sorted_count += 1
                home.sort(BLOCK, f"{sorted_count:07}", b"From: s%d@spam.test\r\n" % sorted_count + random.choice(SPAM))
            home.write_store()
            scan = home.start("boxsweep")
            for message in random.sample(HAM, 10):
                home.ask("qx_addmessage2", qx_offset=-200, qx_msg=message.decode("latin-1"))
            time.sleep(random.uniform(patience / 2, patience))
            scan.kill()
            scan.wait()

            # A scan that finds no store tells the totals that are on disk.
            os.rename(home.path("store"), home.path("away"))
            home.scan()
            os.rename(home.path("away"), home.path("store"))
            learnt, recorded = int(home.stored("spam_training")), home.lines("oeblocked")
            assert learnt - learnt_before >= len(recorded) - recorded_before, "recorded, but not learnt"
            assert {f"s{number}@spam.test" for number in recorded} <= set(home.lines("blocked_senders")), "a sender is lost"
            repeated_most = max(repeated_most, learnt - learnt_before - len(recorded) + recorded_before)
            patience *= 0.8 if len(recorded) > recorded_before else 1.1
            learnt_before, recorded_before = learnt, len(recorded)
        print(f"100 kills: {recorded_before} recorded, {learnt_before} learnt; one kill repeated {repeated_most} at most")


for trial in sys.argv[3:] or ("speed", "verdicts", "kills"):
    {"speed": speed, "verdicts": verdicts, "kills": kills}[trial]()
