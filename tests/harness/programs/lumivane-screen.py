#!/usr/bin/python3 -B
"""Stands in for the program that streams one screen: packets out, commands in."""

import json
import os
import signal
import struct
import subprocess
import sys
import threading
import time

from x11 import displays

ENDS = {"denied": 77, "display": 66, "stream": 65, "arguments": 64}


def option(name):
    args = sys.argv
    return args[args.index(name) + 1] if name in args else sys.exit(ENDS["arguments"])


def forced():
    """What a test wants to happen, as the word in a file: `denied` or `stream`."""
    try:
        with open(os.environ["SCREEN_FAILURE"]) as file:
            return file.read().strip()
    except (KeyError, OSError):
        return ""


def packet(kind, body):
    sys.stdout.buffer.write(struct.pack(">I", len(body) + 1) + kind + body)
    sys.stdout.buffer.flush()


def event(**body):
    packet(b"E", json.dumps(body).encode())


def area(display):
    return next((one["bounds"] for one in displays() if one["id"] == display), None)


class Capture:
    def __init__(self, display, fps, width):
        self.display, self.fps, self.width = display, fps, width
        self.process = None

    def start(self):
        place = area(self.display)
        if not place:
            os._exit(ENDS["display"])
        wide, high, x, y = (place[name] for name in ("width", "height", "x", "y"))
        width = min(self.width, wide)
        height = round(width * high / wide / 2) * 2
        grab = ["-f", "x11grab", "-framerate", str(self.fps), "-video_size", f"{wide}x{high}"]
        source = ["-i", f"{os.environ['DISPLAY']}+{x},{y}", "-vf", f"scale={width}:{height}"]
        out = ["-q:v", "5", "-f", "image2pipe", "-c:v", "mjpeg", "-"]
        command = ["ffmpeg", "-v", "error", "-nostdin", *grab, *source, *out]
        self.process = subprocess.Popen(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        threading.Thread(target=self.pass_on, args=(self.process, width, height), daemon=True).start()

    def pass_on(self, process, width, height):
        held = b""
        # A byte for each frame, for who counts them.
        count = os.open(os.environ.get("SCREEN_COUNT", os.devnull), os.O_WRONLY | os.O_APPEND | os.O_CREAT)
        while part := os.read(process.stdout.fileno(), 1 << 16):
            held += part
            while (end := held.find(b"\xff\xd9")) >= 0:
                packet(b"F", struct.pack(">HHd", width, height, time.time() * 1000) + held[: end + 2])
                held = held[end + 2 :]
                os.write(count, b".")
        if process is self.process:
            os._exit(ENDS["stream"])

    def stop(self):
        process, self.process = self.process, None
        if process:
            process.kill()
            process.wait()


def main():
    failure = forced()
    if "--check" in sys.argv or "--request" in sys.argv:
        return print("denied" if failure == "denied" else "granted")
    if log := os.environ.get("SCREEN_LOG"):
        with open(log, "a") as file:
            file.write(json.dumps({"pid": os.getpid(), "args": sys.argv[1:]}) + "\n")
    if failure == "denied":
        event(event="denied")
    if failure:
        sys.exit(ENDS[failure])
    capture = Capture(option("--display"), int(option("--fps")), int(option("--width")))
    signal.signal(signal.SIGTERM, lambda *_: sys.exit())
    capture.start()
    event(event="ready")
    try:
        for line in sys.stdin:
            command, *value = line.split()
            capture.stop()
            if value:
                setattr(capture, command, int(value[0]))
            if command != "stop":
                capture.start()
    finally:
        capture.stop()


if __name__ == "__main__":
    main()
