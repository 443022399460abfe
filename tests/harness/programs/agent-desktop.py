#!/usr/bin/python3 -BWignore
"""Speaks like `agent-desktop`, for programs on an X server: reads them over AT-SPI and moves the mouse with xdotool."""

import json
import os
import re
import subprocess
import sys
import time
import uuid

import gi

gi.require_version("Atspi", "2.0")
from gi.repository import Atspi  # noqa: E402
from x11 import ask as x11, clients, described, displays  # noqa: E402

HOME = os.environ["AGENT_DESKTOP_HOME"]
ROLES = {
    "push button": "button",
    "toggle button": "button",
    "text": "textfield",
    "password text": "textfield",
    "entry": "textfield",
    "spin button": "textfield",
    "menu item": "menuitem",
    "check menu item": "menuitem",
    "radio menu item": "menuitem",
    "menu": "menuitem",
    "check box": "checkbox",
    "radio button": "radiobutton",
    "combo box": "combobox",
    "page tab": "tab",
    "list item": "listitem",
    "table cell": "cell",
    "tree item": "treeitem",
    "frame": "window",
    "file chooser": "dialog",
    "menu bar": "menubar",
    "label": "statictext",
    "scroll pane": "scrollarea",
    "popup menu": "menu",
}
KEYS = {
    "cmd": "super",
    "meta": "super",
    "return": "Return",
    "enter": "Return",
    "escape": "Escape",
    "tab": "Tab",
    "delete": "BackSpace",
    "forwarddelete": "Delete",
    "up": "Up",
    "down": "Down",
    "left": "Left",
    "right": "Right",
    "home": "Home",
    "end": "End",
    "pageup": "Prior",
    "pagedown": "Next",
}
SURFACES = {"dialog": "dialog", "alert": "alert", "file chooser": "dialog", "popup menu": "menu", "window": "menu"}
DELIVERED = {"disposition": {"delivery": "delivered_unverified", "retry": "unsafe"}}


class Failure(Exception):
    def __init__(self, code, message, delivery="not_delivered", **details):
        self.error = {
            "code": code,
            "message": message,
            "disposition": {"delivery": delivery, "retry": "safe" if delivery == "not_delivered" else "unsafe"},
            **({"details": details} if details else {}),
        }


def applications():
    desktop = Atspi.get_desktop(0)
    found = (desktop.get_child_at_index(index) for index in range(desktop.get_child_count()))
    return [one for one in found if one]


def name_of(pid, known):
    for application in known:
        if application.get_process_id() == pid:
            return application.get_name()
    try:
        return open(f"/proc/{pid}/comm").read().strip()
    except OSError:
        return "?"


def windows(app=None):
    active = int(x11("xdotool", "getactivewindow").strip() or 0)
    known = applications()
    found = []
    for number in reversed(clients()):
        shown = x11("xwininfo", "-id", str(number))
        place = re.search(r"Absolute upper-left X: +(-?\d+)\s+Absolute upper-left Y: +(-?\d+)[\s\S]*Width: (\d+)\s+Height: (\d+)", shown)
        if not place:
            continue
        # With its frame, as on a Mac.
        pid, (left, right, top, bottom) = described(number)
        x, y, width, height = map(int, place.groups())
        found.append(
            {
                "id": f"w-{number}",
                "title": x11("xdotool", "getwindowname", str(number)).rstrip("\n"),
                "app_name": name_of(pid, known),
                "pid": pid,
                "process_instance": str(pid),
                "bounds": {"x": x - left, "y": y - top, "width": width + left + right, "height": height + top + bottom},
                "is_focused": number == active,
                "visible": "IsViewable" in shown,
                "accessible": any(one.get_process_id() == pid for one in known),
            }
        )
    return [window for window in found if app is None or window["app_name"].lower() == app.lower()]


def window_named(identity):
    for window in windows():
        if window["id"] == identity:
            return window
    raise Failure("WINDOW_NOT_FOUND", identity)


def focus(window):
    if not window["is_focused"]:
        x11("xdotool", "windowactivate", "--sync", window["id"][2:])


def child_at(element, path):
    for index in path:
        element = element.get_child_at_index(index) if element else None
    return element


def application_of(pid):
    return next((one for one in applications() if one.get_process_id() == pid), None)


def frame_of(window):
    application = application_of(window["pid"])
    count = application.get_child_count() if application else 0
    for index in range(count):
        frame = application.get_child_at_index(index)
        # Some programs add their own name to the title.
        if frame and (count == 1 or frame.get_name() and window["title"].startswith(frame.get_name())):
            return frame, [index]
    raise Failure("WINDOW_NOT_FOUND", "its interface can't be read")


def label_of(element):
    if element.get_name():
        return element.get_name()
    for relation in element.get_relation_set() or []:
        if relation.get_relation_type() == Atspi.RelationType.LABELLED_BY:
            return relation.get_target(0).get_name()
    return ""


def bounds_of(element):
    component = element.get_component_iface()
    place = component and Atspi.Component.get_extents(component, Atspi.CoordType.SCREEN)
    if not place or place.width <= 0 or place.x < -10000:
        return None
    return {"x": place.x, "y": place.y, "width": place.width, "height": place.height}


def node(element, path, refs):
    role = element.get_role_name()
    states = {state.value_nick for state in element.get_state_set().get_states()}
    result = {"role": ROLES.get(role, role.replace(" ", ""))}
    if name := label_of(element):
        result["name"] = name
    if element.get_description():
        result["description"] = element.get_description()
    if element.get_text_iface() and (value := Atspi.Text.get_text(element, 0, -1)):
        result["value"] = value
    result["states"] = [state for state in ("focused", "enabled", "checked", "expanded", "modal") if state in states]
    if role == "password text":
        result["states"].append("secure")
    if place := bounds_of(element):
        result["bounds"] = place
    actions = []
    if element.get_action_iface() and Atspi.Action.get_n_actions(element):
        actions.append("Click")
    if element.get_editable_text_iface() and "editable" in states:
        actions += ["SetValue", "TypeText"]
    if actions:
        refs.append([path, role, element.get_name()])
        result["ref_id"] = f"e{len(refs)}"
        result["available_actions"] = actions
    children = []
    for index in range(min(element.get_child_count(), 400)):
        child = element.get_child_at_index(index)
        if child and child.get_state_set().contains(Atspi.StateType.SHOWING):
            children.append(node(child, path + [index], refs))
    children = [child for child in children if child.keys() & {"ref_id", "name", "value", "children"}]
    if children:
        result["children"] = children
    return result


def snapshot(args):
    app, wanted, root = option(args, "--app"), option(args, "--window-id"), option(args, "--root")
    own = windows(app)
    if not own:
        raise Failure("APP_NOT_FOUND", str(app))
    window = next((one for one in own if one["id"] == wanted), None)
    if wanted and not window:
        raise Failure("WINDOW_NOT_FOUND", wanted)
    if not window:
        window = next((one for one in own if one["is_focused"]), None) or (own[0] if len(own) == 1 else None)
    if not window:
        raise Failure("AMBIGUOUS_TARGET", "several windows, and none of them in front")
    element, path = frame_of(window)
    if root:
        element, saved = resolve(root)
        path = saved[0]
    refs = []
    tree = node(element, path, refs)
    identity = "s" + uuid.uuid4().hex[:8]
    with open(f"{HOME}/{identity}.json", "w") as file:
        json.dump({"pid": window["pid"], "refs": refs}, file)
    seen = {"id": window["id"], "title": window["title"]}
    return {"snapshot_id": identity, "app": window["app_name"], "window": seen, "tree": tree, "complete": True}


def resolve(ref):
    identity, _, element = ref.lstrip("@").partition(":")
    try:
        with open(f"{HOME}/{identity}.json") as file:
            saved = json.load(file)
    except OSError:
        raise Failure("SNAPSHOT_NOT_FOUND", identity)
    path, role, name = saved["refs"][int(element[1:]) - 1]
    found = child_at(application_of(saved["pid"]), path)
    # Like on a Mac, the ref stays with its element whatever that is called by now.
    if not found or found.get_role_name() != role:
        raise Failure("STALE_REF", f"{ref} is not there any more")
    return found, (path, role, name)


def surfaces(element):
    application = element.get_application()
    kinds = []
    for index in range(application.get_child_count()):
        top = application.get_child_at_index(index)
        if top and top.get_role_name() in SURFACES and top.get_state_set().contains(Atspi.StateType.SHOWING):
            kinds.append({"kind": SURFACES[top.get_role_name()]})
    return kinds


def press(combo):
    x11("xdotool", "key", "--clearmodifiers", "+".join(KEYS.get(key, key) for key in combo.split("+")))


def step(command, args):
    if command == "wait":
        time.sleep(args["ms"] / 1000)
        return {}
    if command == "press":
        own = [window_named(args["window_id"])] if "window_id" in args else windows(args.get("app"))
        if not own:
            raise Failure("APP_NOT_FOUND", str(args.get("app")))
        if not any(window["is_focused"] for window in own):
            focus(own[0])
        press(args["combo"])
        time.sleep(0.05)
        return dict(DELIVERED)
    element, _ = resolve(args["ref_id"])
    if command in ("click", "toggle", "check", "uncheck"):
        checked = element.get_state_set().contains(Atspi.StateType.CHECKED)
        if not (command == "check" and checked or command == "uncheck" and not checked):
            Atspi.Action.do_action(element, 0)
    elif command == "focus":
        Atspi.Component.grab_focus(element)
    elif command == "type":
        at = Atspi.Text.get_caret_offset(element)
        Atspi.EditableText.insert_text(element, at, args["text"], len(args["text"].encode()))
    elif command in ("set-value", "clear"):
        Atspi.EditableText.set_text_contents(element, args.get("value", ""))
    elif command == "select":
        for index in range(element.get_child_count()):
            child = element.get_child_at_index(index)
            if child.get_name() == args["value"]:
                Atspi.Selection.select_child(element, index)
                break
        else:
            raise Failure("ACTION_FAILED", f"no option {args['value']}")
    else:
        raise Failure("POLICY_DENIED", f"{command} needs --headed")
    time.sleep(0.05)
    return {**DELIVERED, "surfaces": surfaces(element)}


def batch(args):
    results = []
    for index, entry in enumerate(json.loads(args[1])):
        try:
            data = step(entry["command"], entry["args"])
            results.append({"index": index, "ok": True, "command": entry["command"], "data": data})
        except Failure as failure:
            results.append({"index": index, "ok": False, "command": entry["command"], "error": failure.error})
            return {"results": results, "stopped": {"reason": "error"}}
    return {"results": results}


def screenshot(args):
    identity = option(args, "--window-id")
    place = window_named(identity)["bounds"] if identity else displays()[int(option(args, "--screen"))]["bounds"]
    size = f"{place['width']}x{place['height']}"
    source = f"{os.environ['DISPLAY']}+{max(0, place['x'])},{max(0, place['y'])}"
    grab = ["ffmpeg", "-y", "-f", "x11grab", "-video_size", size, "-i", source, "-frames:v", "1", args[-1]]
    if subprocess.run(grab, capture_output=True).returncode:
        raise Failure("SCREENSHOT_FAILED", size)
    return {}


def pair(text):
    return tuple(int(one) for one in text.split(","))


def centre(ref):
    """Where an element can be pressed, once its window is in front."""
    element, _ = resolve(ref)
    pid = element.get_process_id()
    own = [window for window in windows() if window["pid"] == pid]
    if own and not any(window["is_focused"] for window in own):
        focus(own[0])
    place = bounds_of(element)
    if not place:
        raise Failure("ACTION_FAILED", "it isn't shown")
    x, y = place["x"] + place["width"] // 2, place["y"] + place["height"] // 2
    at = [one for one in windows() if 0 <= x - one["bounds"]["x"] < one["bounds"]["width"] and 0 <= y - one["bounds"]["y"] < one["bounds"]["height"]]
    if at and at[0]["pid"] != pid:
        covered = {"check": "receives_events", "status": "fail", "occluder": {"role": "window"}}
        raise Failure("ACTION_FAILED", "something covers it", checks=[covered])
    return x, y


def point(args, place, ref):
    given = option(args, place)
    return pair(given) if given else centre(option(args, ref) or args[1])


def move(at):
    x11("xdotool", "mousemove", "--sync", *map(str, at))


def drag(start, end):
    move(start)
    x11("xdotool", "mousedown", "1")
    for step in range(1, 26):
        move([round(one + (other - one) * step / 25) for one, other in zip(start, end)])
        time.sleep(0.03)
    # A test that stops a drag may take its time.
    while os.path.exists(f"{HOME}/hold"):
        time.sleep(0.03)
    x11("xdotool", "mouseup", "1")


def mouse(command, args):
    if command == "drag":
        drag(point(args, "--from-xy", "--from"), point(args, "--to-xy", "--to"))
        return dict(DELIVERED)
    button = "3" if command == "right-click" or option(args, "--button") == "right" else "1"
    if command == "mouse-up":
        x11("xdotool", "mouseup", button)
        return dict(DELIVERED)
    if command == "mouse-wheel":
        move((int(option(args, "--x")), int(option(args, "--y"))))
        turns = [(int(option(args, "--dy")), "4", "5"), (int(option(args, "--dx")), "7", "6")]
    elif command == "scroll":
        move(centre(args[1]))
        amount = int(option(args, "--amount"))
        turns = [(amount, *[{"up": "4", "down": "5", "left": "6", "right": "7"}[option(args, "--direction")]] * 2)]
    else:
        move(point(args, "--xy", "--ref"))
        if command in ("mouse-move", "hover"):
            return dict(DELIVERED)
        count = option(args, "--count") or {"double-click": "2", "triple-click": "3"}.get(command, "1")
        x11("xdotool", "click", "--repeat", count, "--delay", "60", button)
        return dict(DELIVERED)
    for amount, positive, negative in turns:
        if amount:
            x11("xdotool", "click", "--repeat", str(abs(amount)), positive if amount > 0 else negative)
    return dict(DELIVERED)


def option(args, *names):
    for name in names:
        for index, arg in enumerate(args):
            if arg == name:
                return args[index + 1]
            if arg.startswith(f"{name}="):
                return arg[len(name) + 1 :]
    return None


def launch(args):
    program = args[1]
    child = subprocess.Popen([program], stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
    for _ in range(100):
        own = [window for window in windows() if window["pid"] == child.pid]
        if own:
            return {"pid": child.pid, "window": {"id": own[0]["id"], "title": own[0]["title"]}}
        time.sleep(0.1)
    raise Failure("TIMEOUT", program, "delivery_uncertain")


def answer(args, headed):
    command = args[0]
    if command == "version":
        return {"version": "1.0.2", "os": "linux"}
    if command == "permissions":
        return {"accessibility": {"state": "granted"}, "screen_recording": {"state": "granted"}}
    if command == "list-apps":
        return {"apps": [{"name": one.get_name(), "pid": one.get_process_id(), "presentation": "foreground"} for one in applications()]}
    if command == "list-windows":
        return windows(option(args, "--app"))
    if command == "list-displays":
        return displays()
    if command == "session":
        return {"session_id": "session-" + uuid.uuid4().hex[:8]} if args[1] == "start" else {}
    if command == "cursor-overlay":
        return {}
    if command == "snapshot":
        return snapshot(args)
    if command == "batch":
        return batch(args)
    if command == "screenshot":
        return screenshot(args)
    if command == "launch":
        return launch(args)
    if command == "get":
        return {"value": bounds_of(resolve(next(one for one in args if one.startswith("@")))[0])}
    if command == "focus-window":
        focus(window_named(option(args, "--window-id")))
        return {}
    if command == "move-window":
        x11("xdotool", "windowmove", "--sync", option(args, "--window-id")[2:], option(args, "--x"), option(args, "--y"))
        return {}
    if command == "resize-window":
        window = option(args, "--window-id")[2:]
        _, (left, right, top, bottom) = described(window)
        size = [int(option(args, "--width")) - left - right, int(option(args, "--height")) - top - bottom]
        x11("xdotool", "windowsize", "--sync", window, *map(str, size))
        return {}
    if headed:
        return mouse(command, args)
    raise Failure("INVALID_ARGS", command)


def main():
    args, headed = sys.argv[1:], False
    while args and args[0] in ("--session", "--headed"):
        headed = headed or args[0] == "--headed"
        args = args[2:] if args[0] == "--session" else args[1:]
    os.makedirs(HOME, exist_ok=True)
    # Tests look here for what was really asked.
    with open(f"{HOME}/calls.jsonl", "a") as file:
        file.write(json.dumps(args, ensure_ascii=False) + "\n")
    try:
        result = {"ok": True, "data": answer(args, headed)}
    except Failure as failure:
        result = {"ok": False, "error": failure.error}
    print(json.dumps({"version": "2.5", "command": args[0], **result}, ensure_ascii=False))
    sys.exit(0 if result["ok"] else 1)


main()
