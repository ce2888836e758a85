"""Works the daemon hard for a while: best under the address sanitizer, by hand.

    cmake --build --preset asan --target qxserve qxstore
    QUELLEX_BIN=build/asan/bin python3 tests/qxserve_soak.py 300

Prints the daemon's memory and open files now and then; both must stay level.
"""

import os
import random
import socket
import sys
import threading
import time

from installation import PATIENCE, Installation, read_reply, request

WORDS = "garden invoice free tomorrow <b> </b> =3D offer http://x.example/ meeting \u00e4 cheap apple".split()


def random_mail(choice):
    size = choice.choice([0, 10, 300, 3_000, 30_000, 300_000])
    body = []
    while size > 0:
        body.append(choice.choice(WORDS) + choice.choice([" ", " ", " ", "\r\n"]))
        size -= len(body[-1])
    kind = choice.choice(["text/plain", "text/html", "text/html; charset=utf-7", "multipart/mixed; boundary=free"])
    return (f"From: ann{choice.randrange(100)}@x.example\r\nSubject: {choice.choice(WORDS)}\r\n"
            f"Content-Type: {kind}\r\n\r\n" + "".join(body))


def client(quellex, seed, end, counts):
    choice = random.Random(seed)
    while time.monotonic() < end:
        function = choice.choice(["qx_score3"] * 6 + ["qx_score2", "qx_addmessage2", "qx_getruleversion", "x"])
        text = request(function, qx_msg=random_mail(choice), qx_offset=choice.choice([-100, 100]), qx_rulefileindex=3)
        with quellex.connect() as connection:
            if choice.random() < 0.1:  # vanishes in the middle
                connection.sendall(text[:choice.randrange(len(text))])
                if choice.random() < 0.5:
                    connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, b"\1\0\0\0\0\0\0\0")
                continue
            connection.sendall(text)
            reply = read_reply(connection)
        if reply.endswith("</qx_engine>") != (function != "x"):
            raise AssertionError(f"{function}: {reply!r}")
        counts[seed] += 1


def main(seconds):
    with Installation() as quellex:
        daemon = quellex.start_daemon()
        end = time.monotonic() + seconds
        counts = [0] * 12
        clients = [threading.Thread(target=client, args=(quellex, seed, end, counts)) for seed in range(len(counts))]
        for thread in clients:
            thread.start()
        start = time.monotonic()
        while any(thread.is_alive() for thread in clients):
            time.sleep(1)
            quellex.configure(scoring_timeout=random.randrange(1, 9))
            if daemon.poll() is not None:
                break
            if int(time.monotonic() - start) % 20 == 0:
                with open(f"/proc/{daemon.pid}/status") as status:
                    memory = next(line.split()[1] for line in status if line.startswith("VmRSS"))
                files = len(os.listdir(f"/proc/{daemon.pid}/fd"))
                print(f"{time.monotonic() - start:4.0f} s  {sum(counts):8} replies  {memory:>8} KB  {files} files",
                      flush=True)
        for thread in clients:
            thread.join(PATIENCE)
        code = quellex.stop(daemon)
        errors = daemon.stderr.read()
        print(f"{sum(counts)} replies, exit code {code}", errors, sep="\n")
        return 1 if code or errors else 0


if __name__ == "__main__":
    sys.exit(main(int(sys.argv[1]) if len(sys.argv) > 1 else 300))
