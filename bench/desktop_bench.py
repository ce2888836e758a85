"""What the updater and the launcher cost: python3 bench/desktop_bench.py, after a release build."""

import glob
import os
import statistics
import subprocess
import time

from relay_clients import BUILD
from qxfetch_test import CLOSE, DOWNLOAD, TITLE, Apache, Site, screen, wait_until


def megabytes(process, kind):
    with open(f"/proc/{process}/status") as status:
        return next(int(line.split()[1]) for line in status if line.startswith(kind)) / 1024


def processor_seconds(process):
    total = 0
    for path in glob.glob(f"/proc/{process}/task/*/schedstat"):
        with open(path) as file:
            total += int(file.read().split()[0])
    return total / 1e9


def fetch(site, name):
    """Seconds from the user's Yes until the file is checked, and the peak of memory."""
    site.start_updater()
    screen.wait_for_text(site.updater.pid, DOWNLOAD)
    screen.activate(TITLE)
    start = time.perf_counter()
    screen.key("Return")
    wait_until(lambda: b"Downloaded " in site.read("updates.log"), "the file has come")
    seconds = time.perf_counter() - start
    screen.wait_for_text(site.updater.pid, CLOSE)
    memory = megabytes(site.updater.pid, "VmHWM")
    site.stop(site.updater)
    os.remove(site.path("updates", name))
    return seconds, memory


def fetch_by_hand(site, address):
    start = time.perf_counter()
    for command in (["curl", "-s", "--noproxy", "*", "--cacert", site.server.ca_file, "-o", "copy", address],
                    ["md5sum", "copy"], ["sync", "copy"]):
        subprocess.run(command, cwd=site.folder, check=True, capture_output=True)
    seconds = time.perf_counter() - start
    os.remove(site.path("copy"))
    return seconds


def downloads(site):
    site.offer(site.published("small", b"small"))
    _, little = fetch(site, "small")
    site.offer(site.published("large", os.urandom(1_000_000) * 200))
    rounds = [(*fetch(site, "large"), fetch_by_hand(site, site.server.url("/large"))) for _ in range(5)]
    ours, memory, theirs = map(statistics.median, zip(*rounds))
    print(f"200 MB: {ours:.2f} s, {ours / theirs:.2f} times curl, md5sum and sync; {memory - little:+.1f} MB of memory")


def interruption(site):
    site.offer(*(site.published(name, site.read(name) + b"new") for name in ("qxrelay", "libqxcore.so", "qxfetch")))
    site.start_updater(DOWNLOAD, CLOSE)
    closed = []
    while not os.path.exists(site.path("backup", "qxrelay")) or not site.listens():
        if not site.listens():
            closed.append(time.perf_counter())
        time.sleep(0.002)
    print(f"an update closes the proxy's port for {time.perf_counter() - closed[0] if closed else 0:.2f} s")
    site.answer("Updates completed.")


def idle_launcher(site):
    launcher = site.wait_for_programs()[0]
    bare = subprocess.Popen([os.path.join(BUILD, "bench", "bare_tray")], env=site.environment)
    screen.tray_icon(bare.pid)
    for state in ("on", "off"):
        time.sleep(3)
        before = processor_seconds(launcher)
        time.sleep(20)
        print(f"idle launcher, proxy {state}: {(processor_seconds(launcher) - before) / 20:.3%} of a core")
        if state == "on":
            site.tell("stop", "QuellexPlenar")
    ours, theirs = megabytes(launcher, "VmRSS"), megabytes(bare.pid, "VmRSS")
    print(f"idle launcher: {ours:.1f} MB, {ours / theirs:.2f} times a bare tray program")
    bare.kill()


with Apache(tls=True) as server, Site(server) as site:
    site.start_programs()
    downloads(site)
    interruption(site)
    idle_launcher(site)
