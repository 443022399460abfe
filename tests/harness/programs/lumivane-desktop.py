#!/usr/bin/python3 -B
"""Speaks like `lumivane-desktop`: switches a second monitor on and off, and knows which windows lie at a point."""

import json
import os
import re
import signal
import sys

from x11 import ask, clients, described, displays, runs_below

OUTPUT, NUMBER = "DUMMY1", 2


class Failure(Exception):
    def __init__(self, code, message):
        self.error = {"code": code, "message": message}


def say(message):
    print(json.dumps(message, ensure_ascii=False), flush=True)


def listed():
    return [
        {
            "id": int(one["id"]),
            "bounds": one["bounds"],
            "scale": 1,
            "main": one["is_primary"],
            "virtual": int(one["id"]) == NUMBER,
            "ours": int(one["id"]) == NUMBER,
        }
        for one in displays()
    ]


def create(args):
    if args["width"] < 640 or args["height"] < 480:
        raise Failure("INVALID_ARGS", f"{args['width']}x{args['height']}")
    ask("xrandr", "--output", OUTPUT, "--mode", f"{args['width']}x{args['height']}", "--right-of", "DUMMY0")
    found = next((one for one in listed() if one["id"] == NUMBER), None)
    if not found:
        raise Failure("INTERNAL", "the display did not come up")
    say({"event": "displays-changed"})
    return {"displayId": NUMBER, "bounds": found["bounds"], "scale": 1}


def switch_off():
    ask("xrandr", "--output", OUTPUT, "--off")


def destroy(args):
    if not any(one["id"] == args["displayId"] == NUMBER for one in listed()):
        raise Failure("NOT_FOUND", str(args["displayId"]))
    switch_off()
    say({"event": "displays-changed"})


def window_at(args):
    x, y, skip = args["x"], args["y"], args.get("skip")
    known = clients()
    hits = []
    # The frames of the window manager hold the programs' windows; menus lie beside them.
    tree = ask("xwininfo", "-root", "-tree")
    tops = re.split(r"\n(?=     0x)", tree)[1:]
    for top in tops:
        numbers = [int(one, 16) for one in re.findall(r"^\s+(0x[0-9a-f]+) ", top, re.M)]
        place = re.match(r"\s*0x.*?(\d+)x(\d+)[+-]+\d+[+-]+\d+ +([+-]-?\d+)([+-]-?\d+)", top)
        if not place:
            continue
        width, height, left, upper = (int(one.replace("+-", "-")) for one in place.groups())
        if not (left <= x < left + width and upper <= y < upper + height):
            continue
        window = next((one for one in numbers if one in known), numbers[0])
        shown = ask("xwininfo", "-id", str(numbers[0]))
        pid, _ = described(window)
        if "IsViewable" not in shown or "InputOnly" in shown or not pid:
            continue
        try:
            with open(f"/proc/{pid}/comm") as file:
                owner = file.read().strip()
        except OSError:
            owner = "?"
        state = ask("xprop", "-id", str(window), "_NET_WM_STATE")
        layer = 0 if window in known and "ABOVE" not in state else 3
        bounds = {"x": left, "y": upper, "width": width, "height": height}
        hit = {"id": window, "pid": pid, "owner": owner, "layer": layer, "alpha": 1, "bounds": bounds}
        hits.append({**hit, "ours": bool(skip) and runs_below(pid, skip)})
    top = next((one for one in hits if not one["ours"]), hits[0] if hits else None)
    if not top:
        return {"top": 0, "hits": []}
    owner = {"pid": top["pid"], "owner": top["owner"], "layer": top["layer"], **({"ours": True} if top["ours"] else {})}
    return {"top": top["id"], "topOwner": owner, "hits": hits}


COMMANDS = {
    "ping": lambda _: {"version": 1, "api": True},
    "create": create,
    "destroy": destroy,
    "displays": lambda _: listed(),
    "windowAt": window_at,
}


def serve():
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(0))
    try:
        for line in sys.stdin:
            request = json.loads(line)
            try:
                say({"id": request["id"], "ok": True, "data": COMMANDS[request["cmd"]](request)})
            except Failure as failure:
                say({"id": request["id"], "ok": False, "error": failure.error})
            except BrokenPipeError:
                break
            except Exception as error:
                say({"id": request["id"], "ok": False, "error": {"code": "INTERNAL", "message": str(error)}})
    finally:
        # Its displays never outlive it.
        switch_off()


if sys.argv[1] == "run":
    program = sys.argv[sys.argv.index("--") + 1 :]
    os.execvp(program[0], program)
serve()
