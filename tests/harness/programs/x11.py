"""What both programs ask the X server."""

import os
import re
import subprocess


def ask(*command):
    return subprocess.run(command, capture_output=True, text=True).stdout


def clients():
    """The programs' windows, from the back to the front."""
    return [int(one, 16) for one in re.findall("0x[0-9a-f]+", ask("xprop", "-root", "_NET_CLIENT_LIST_STACKING"))]


def described(window):
    """Its process, and how far its frame reaches beyond it: left, right, top, bottom."""
    text = ask("xprop", "-id", str(window), "_NET_WM_PID", "_NET_FRAME_EXTENTS")
    pid = re.search(r"_NET_WM_PID.*= (\d+)", text)
    frame = re.search(r"_NET_FRAME_EXTENTS.*= (\d+), (\d+), (\d+), (\d+)", text)
    return int(pid[1]) if pid else 0, [int(one) for one in frame.groups()] if frame else [0, 0, 0, 0]


def displays():
    found = []
    for line in ask("xrandr", "--listmonitors").splitlines()[1:]:
        index, primary, name, width, height, x, y = re.match(
            r"\s*(\d+): \+(\*?)(\S+) (\d+)/\d+x(\d+)/\d+([+-]\d+)([+-]\d+)", line
        ).groups()
        place = {"x": int(x), "y": int(y), "width": int(width), "height": int(height)}
        # Both programs number the outputs, as a Mac does.
        number = int(re.sub(r"\D", "", name) or 0) + 1
        found.append({"id": str(number), "bounds": place, "scale": 1, "is_primary": bool(primary) or index == "0"})
    return found


def runs_below(pid, folder):
    """Whether a process's program, or the script that it runs, lies in the folder."""
    try:
        with open(f"/proc/{pid}/cmdline") as file:
            words = file.read().split("\0")
        return any(word.startswith(folder) for word in [os.readlink(f"/proc/{pid}/exe"), *words[:2]])
    except OSError:
        return False
