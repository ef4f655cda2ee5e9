"""A screen that nobody sees, with a program's window on it, for what is measured by looking at it as a user does."""

import contextlib
import ctypes
import mmap
import operator
import os
import pathlib
import runpy
import signal
import statistics
import subprocess
import sys
import tempfile
import time

ROOT = pathlib.Path(__file__).resolve().parent.parent
OTHERS = runpy.run_path(str(ROOT / "bench" / "alle"))
BIN = pathlib.Path(os.environ.get("BIN", OTHERS["BIN"])).resolve()
PIXELS = "TAMREK_BENCH_SCREEN"  # the folder where they are
WIDTH, HEIGHT = 1600, 1000
READY_AFTER = 25  # seconds; the program keeps a page ready for the next window then

M_TRIM_THRESHOLD, M_MMAP_THRESHOLD = -1, -3  # as malloc.h has them
PICTURES = 30  # that are seen at most while one change is watched

AT_LEAST, AT_MOST = 0.7, 30.0  # seconds without a change until a picture counts as complete; in all
SMALL = 0.003  # the share of a picture that a cursor, a mark under the pointer or a scroll bar takes


def with_screen(keychain=True):
    """Starts the script once more where it has a screen, and a home folder and a keychain unless there are some."""
    if PIXELS not in os.environ:
        if "BIN" not in os.environ:
            OTHERS["build"]()
        with tempfile.TemporaryDirectory(prefix="tamrek-bench-") as pixels:
            os.environ |= {PIXELS: pixels, "GSK_RENDERER": "cairo"}
            os.environ.pop("WAYLAND_DISPLAY", None)
            screen = ["xvfb-run", "-a", "-s", f"-screen 0 {WIDTH}x{HEIGHT}x24 -nocursor -fbdir {pixels}"]
            inside = [ROOT / "scripts" / "mit-schluesselbund"] if keychain else []
            code = subprocess.run([*screen, *inside, *sys.argv], check=False).returncode
        sys.exit(code)
    # A blinking cursor would be taken for an answer to a key.
    settings = pathlib.Path(os.environ["HOME"]) / ".config" / "gtk-4.0" / "settings.ini"
    settings.parent.mkdir(parents=True, exist_ok=True)
    settings.write_text("[Settings]\ngtk-cursor-blink=false\n")


class Screen:
    """Sees and types without a process of its own for each, which would take longer than what is measured. It looks
    at the memory of the X server, who has nothing to do for it."""

    def __init__(self):
        self.x = ctypes.CDLL("libX11.so.6")
        self.test = ctypes.CDLL("libXtst.so.6")
        self.x.XOpenDisplay.restype = ctypes.c_void_p
        self.x.XStringToKeysym.restype = ctypes.c_ulong
        self.display = ctypes.c_void_p(self.x.XOpenDisplay(None))
        with open(pathlib.Path(os.environ[PIXELS]) / "Xvfb_screen0", "rb") as file:
            self.memory = mmap.mmap(file.fileno(), 0, prot=mmap.PROT_READ)
        self.first = len(self.memory) - WIDTH * HEIGHT * 4
        self.keep_memory()

    def keep_memory(self):
        """To fill memory that comes anew from the system takes longer than to look: up to 15 ms for each picture, which
        would count as the program's. So there is some for all of them, and none goes back."""
        c = ctypes.CDLL(None)
        for option, most in ((M_MMAP_THRESHOLD, 32 << 20), (M_TRIM_THRESHOLD, 2**31 - 1)):
            c.mallopt(option, most)
        del [self.look((0, 0, WIDTH, HEIGHT)) for _ in range(PICTURES)][:]

    def press(self, *names):
        """Keys that are held together."""
        codes = [
            self.x.XKeysymToKeycode(self.display, ctypes.c_ulong(self.x.XStringToKeysym(name.encode())))
            for name in names
        ]
        for down, order in ((1, codes), (0, reversed(codes))):
            for code in order:
                self.test.XTestFakeKeyEvent(self.display, code, down, ctypes.c_ulong(0))
        self.x.XFlush(self.display)

    def point(self, x, y):
        self.test.XTestFakeMotionEvent(self.display, -1, x, y, ctypes.c_ulong(0))
        self.x.XFlush(self.display)

    def click(self, x, y):
        self.point(x, y)
        for down in (1, 0):
            self.test.XTestFakeButtonEvent(self.display, 1, down, ctypes.c_ulong(0))
        self.x.XFlush(self.display)

    def look(self, area):
        """The lines of pixels in this area."""
        x, y, width, height = area
        begin = self.first + (y * WIDTH + x) * 4
        lines = range(begin, begin + height * WIDTH * 4, WIDTH * 4)
        return b"".join(self.memory[line : line + width * 4] for line in lines)

    def watch(self, area, is_new=lambda picture: True):
        """Every picture of this area and when it was first seen, until the last one is a new one and has stood for
        a while."""
        start = time.perf_counter()
        seen = [(start, self.look(area))]
        while True:
            picture = self.look(area)
            now = time.perf_counter()
            if picture != seen[-1][1]:
                seen.append((now, picture))
            elif now - seen[-1][0] > AT_LEAST and is_new(picture):
                return seen
            if now - start > AT_MOST:
                sys.exit("the screen does not come to rest")
            time.sleep(0.0005)

    def until(self, area, is_right):
        """When this area looked so first."""
        end = time.perf_counter() + AT_MOST
        while not is_right(self.look(area)):
            if time.perf_counter() > end:
                sys.exit("nothing shows")
            time.sleep(0.0002)
        return time.perf_counter()


def stands(seen):
    """When the last change came that is more than a trifle."""
    last = memoryview(seen[-1][1]).cast("I")
    when = seen[-1][0]
    for (now, _), (_, before) in zip(reversed(seen), reversed(seen[:-1])):
        when = now
        if sum(map(operator.ne, memoryview(before).cast("I"), last)) > len(last) * SMALL:
            break
    return when


@contextlib.contextmanager
def running(program, *arguments, inside=(), rest=READY_AFTER):
    """A program that has come to rest after so many seconds, with a page kept ready for the next window."""
    process = subprocess.Popen(
        list(map(str, [*inside, program, *arguments])), stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL
    )
    try:
        time.sleep(rest)
        yield
    finally:
        # What it was started inside would end and leave it running.
        started = (pid for pid, name in OTHERS["descendants"](process.pid) if name == program.name)
        os.kill(next(started, process.pid), signal.SIGTERM)
        process.wait(20)


def report(work, times, beside):
    now, least = statistics.median(times) * 1000, statistics.median(beside) * 1000
    print(f"{work}: {now:.0f} ms, bare {least:.0f} ms, x {now / least:.1f}", flush=True)
