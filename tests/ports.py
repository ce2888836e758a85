"""Ports for programs that must be told theirs before they start."""
import atexit
import contextlib
import socket

# The system hands out ports from 32768 up to whoever asks for any, so one of those that was free a
# moment ago may be gone. The gaps are for the daemon, which takes the next port when its own is in use.
CANDIDATES = range(10_000, 32_000, 4)

_claims = contextlib.ExitStack()
atexit.register(_claims.close)


def _bound(family, kind, address):
    one = socket.socket(family, kind)
    try:
        one.bind(address)
    except OSError:
        one.close()
        raise
    return one


def free_port():
    """Free for TCP and UDP on all addresses. No other test gets it as long as this program runs."""
    for port in CANDIDATES:
        with contextlib.suppress(OSError):
            _claims.enter_context(_bound(socket.AF_UNIX, socket.SOCK_DGRAM, f"\0quellex-test-port-{port}"))
            for kind in (socket.SOCK_STREAM, socket.SOCK_DGRAM):
                _bound(socket.AF_INET, kind, ("", port)).close()
            return port
    raise AssertionError("no port is free")


def listens(port):
    """Whether a program takes connections there. It notices nothing of the question."""
    with open("/proc/net/tcp") as table:
        return any(f":{port:04X} 00000000:0000 0A " in line for line in table)
