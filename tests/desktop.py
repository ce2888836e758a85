"""A desktop of the test's own: a screen (Xvfb), a window manager with a tray (jwm), a user (xdotool) and
a screen reader (AT-SPI). There is one for the whole test program, and it ends with it.

    screen = desktop()
    with Installation() as home:
        home.environment.update(screen.environment)
        program = home.start("admin")
        screen.activate("Tolvane Anti-Spam")
        screen.enter(screen.find(program.pid, "text", "Proxy Port"), "8080")
        screen.press(program.pid, "Apply")
        screen.screenshot("page.png", "Tolvane Anti-Spam")

Import it first: where the running Python lacks the screen reader's module, the program starts anew
under the system's own.
"""

import atexit
import contextlib
import functools
import importlib.util
import os
import re
import shutil
import signal
import struct
import subprocess
import sys
import tempfile
import warnings
import zlib

SYSTEM_PYTHON = "/usr/bin/python3"
if not importlib.util.find_spec("pyatspi") and sys.executable != SYSTEM_PYTHON:
    os.execv(SYSTEM_PYTHON, [SYSTEM_PYTHON, *sys.orig_argv[1:]])

from installation import PATIENCE, wait_until

TRAY_HEIGHT = 24


@functools.cache
def desktop(width=1280, height=1024):
    return Desktop(width, height)


class Desktop:
    def __init__(self, width, height):
        self.folder = tempfile.mkdtemp(prefix="quellex-desktop-")
        self.height = height
        self.servers = []
        atexit.register(self._close)

        display = self._serve("Xvfb", "-displayfd", "1", "-screen", "0", f"{width}x{height}x24", "-nolisten", "tcp",
                              "-noreset", "-nocursor", "-fbdir", self.folder).stdout.readline().strip()
        for name in ("WAYLAND_DISPLAY", "QT_QPA_PLATFORM", "XDG_CURRENT_DESKTOP", "AT_SPI_BUS_ADDRESS"):
            os.environ.pop(name, None)
        # What a program needs to come onto this desktop. This process is on it, too.
        self.environment = {"DISPLAY": ":" + display, "XDG_RUNTIME_DIR": self.folder,
                            "QT_LINUX_ACCESSIBILITY_ALWAYS_ON": "1"}
        os.environ.update(self.environment)
        bus = self._serve("dbus-daemon", "--session", "--nofork", "--print-address", f"--address=unix:dir={self.folder}")
        self.environment["DBUS_SESSION_BUS_ADDRESS"] = bus.stdout.readline().strip()
        os.environ.update(self.environment)
        self.start_window_manager()

        # Qt joins the reader's bus only when that is there before the program.
        import pyatspi
        self.atspi = pyatspi
        self.applications = pyatspi.Registry.getDesktop(0)
        self.applications.childCount

    def start_window_manager(self, tray=True):
        """In place of the one that runs."""
        if hasattr(self, "window_manager"):
            self.window_manager.terminate()
            self.window_manager.wait()
        ready = os.path.join(self.folder, "ready")
        with contextlib.suppress(FileNotFoundError):
            os.remove(ready)
        dock = f'<Tray x="0" y="{self.height - TRAY_HEIGHT}" height="{TRAY_HEIGHT}" autohide="off"><Dock/></Tray>'
        with open(os.path.join(self.folder, "jwmrc"), "w") as file:
            file.write(f"""<JWM><FocusModel>click</FocusModel><StartupCommand>touch {ready}</StartupCommand>
                       <Key mask="A" key="F4">close</Key>{dock if tray else ""}</JWM>""")
        self.window_manager = self._serve("jwm", "-f", file.name)
        wait_until(lambda: os.path.exists(ready), "the window manager runs")

    # ---- The user

    def xdotool(self, *words):
        command = ["xdotool", *map(str, words)]
        return subprocess.run(command, capture_output=True, text=True, timeout=PATIENCE).stdout.strip()

    def key(self, *keys):
        """Such as "Return", "alt+F4" (the close box) or "shift+Tab"."""
        self.xdotool("key", *keys)

    def type(self, text):
        self.xdotool("type", "--delay", 2, "--", text)

    def windows(self, title):
        """The ids of the visible windows with exactly this title."""
        pattern = "^" + re.sub(r"([][.*+?(){}|^$\\])", r"\\\1", title) + "$"
        return self.xdotool("search", "--onlyvisible", "--name", pattern).split()

    def activate(self, title):
        """Waits for a window, gives it the keyboard and returns its id."""
        def active():
            found = self.windows(title)
            focused = self.xdotool("getwindowfocus")
            if found and focused not in found:
                self.xdotool("windowactivate", found[-1])
            return focused in found and focused

        return wait_until(active, f'the window "{title}" has the keyboard')

    def wait_closed(self, title):
        wait_until(lambda: not self.windows(title), f'the window "{title}" closes')

    def click(self, control):
        """With the mouse: a list or tree takes the focus in no other way."""
        box = control.queryComponent().getExtents(self.atspi.DESKTOP_COORDS)
        self.xdotool("mousemove", box.x + box.width // 2, box.y + box.height // 2, "click", 1)

    def tray_icon(self, process):
        """Waits for the icon of a process and puts the mouse on it."""
        def place():
            for window in self._windows_of(process):
                x, y, width, height = self._geometry(window)
                if y >= self.height - TRAY_HEIGHT and 1 < width <= TRAY_HEIGHT:
                    return x + width // 2, y + height // 2

        self.xdotool("mousemove", *wait_until(place, "the icon is in the tray"))

    def tray_menu(self, process, entry=None):
        """Opens the icon's menu and chooses its entry of that number, from 1; separators don't count."""
        self.tray_icon(process)
        before = set(self._windows_of(process))
        self.xdotool("click", 3)
        wait_until(lambda: set(self._windows_of(process)) - before, "the icon's menu opens")
        if entry:
            self.key(*["Down"] * entry, "Return")

    # ---- The screen reader

    def controls(self, process):
        """All that a process shows now, but for the rows of long lists."""
        def walk(node):
            yield node
            if node.childCount <= 500:
                for child in node:
                    if child and child.getState().contains(self.atspi.STATE_SHOWING):
                        yield from walk(child)

        found = []
        for application in self.applications:
            with contextlib.suppress(Exception):  # a window or a program may go while it is read
                if application.get_process_id() == process:
                    found += walk(application)
        return found

    def described(self, process):
        """Role, name and control of each."""
        found = []
        for control in self.controls(process):
            with contextlib.suppress(Exception):
                found.append((control.getRoleName(), control.name, control))
        return found

    def texts(self, process):
        return [name for _, name, _ in self.described(process)]

    def wait_for_text(self, process, part):
        return wait_until(lambda: next((text for text in self.texts(process) if part in text), None),
                          f'"{part}" is shown')

    def find(self, process, role, name):
        """Waits for a control: "push button", "text", "check box", "radio button", "label", "list", ..."""
        def found():
            return [control for *words, control in self.described(process) if words == [role, name]]

        return wait_until(found, f'the {role} "{name}" is shown')[-1]

    def press(self, process, name, role="push button"):
        control = self.find(process, role, name)
        with warnings.catch_warnings(action="ignore"):  # the reader's module uses what it calls deprecated
            control.queryAction().doAction(0)

    def enter(self, box, text):
        box.queryEditableText().setTextContents(text)

    def content(self, box):
        return box.queryText().getText(0, -1)

    # ---- The camera

    def screenshot(self, path, title=None):
        """Writes a PNG of the screen, or of the inside of the window with that title."""
        area = self._geometry(self.activate(title)) if title else None
        with open(os.path.join(self.folder, "Xvfb_screen0"), "rb") as file:
            dump = file.read()
        head = struct.unpack(">25I", dump[:100])
        start, width, height, stride = head[0] + 12 * head[19], head[4], head[5], head[12]
        left, top, across, down = area or (0, 0, width, height)
        left, top = max(left, 0), max(top, 0)
        across, down = min(across, width - left), min(down, height - top)

        rows = bytearray()
        for y in range(top, top + down):
            pixels = dump[start + y * stride + 4 * left:start + y * stride + 4 * (left + across)]
            row = bytearray(1 + 3 * across)
            row[1::3], row[2::3], row[3::3] = pixels[2::4], pixels[1::4], pixels[0::4]
            rows += row
        chunks = [b"IHDR" + struct.pack(">2I5B", across, down, 8, 2, 0, 0, 0), b"IDAT" + zlib.compress(rows), b"IEND"]
        with open(path, "wb") as file:
            file.write(b"\x89PNG\r\n\x1a\n")
            for chunk in chunks:
                file.write(struct.pack(">I", len(chunk) - 4) + chunk + struct.pack(">I", zlib.crc32(chunk)))

    def _windows_of(self, process):
        return self.xdotool("search", "--onlyvisible", "--pid", process).split()

    def _geometry(self, window):
        """Left, top, width and height. The mouse tells the place: getwindowgeometry counts the frame twice."""
        size = dict(re.findall(r"(\w+)=(-?\d+)", self.xdotool("getwindowgeometry", "--shell", window)))
        place = dict(re.findall(r"(\w+)=(-?\d+)", self.xdotool("mousemove", "--window", window, 0, 0, "getmouselocation",
                                                              "--shell")))
        return [int(number) for number in (place.get("X", 0), place.get("Y", 0), size.get("WIDTH", 0), size.get("HEIGHT", 0))]

    def _serve(self, *command):
        server = subprocess.Popen(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True,
                                  start_new_session=True)
        self.servers.append(server)
        return server

    def _close(self):
        for server in reversed(self.servers):
            if server.poll() is None:
                os.killpg(server.pid, signal.SIGTERM)  # with what it has started
            server.wait()
            server.stdout.close()
        shutil.rmtree(self.folder, ignore_errors=True)
