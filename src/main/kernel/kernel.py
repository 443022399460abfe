"""Runs the cells of one notebook. Requests come in and messages go out as JSON, one to a line."""

import ast
import base64
import builtins
import codecs
import importlib.util
import io
import json
import os
import queue
import signal
import sys
import threading
import traceback
import types

NO_INPUT = "{{no input}}"
DRAINED = b"\0kq-drained\0"
PROCESS = os.getpid()

# The protocol gets descriptors of its own: programs that a cell starts inherit 0 and 1.
requests = os.fdopen(os.dup(0), "rb")
messages = os.fdopen(os.dup(1), "wb")
os.dup2(os.open(os.devnull, os.O_RDONLY), 0)
printed, printing = os.pipe()
os.dup2(printing, 1)

lock = threading.RLock()
drained = threading.Event()
state = types.SimpleNamespace(id=None, count=0, busy=False, sending=False, interrupted=False)


def send(kind, **fields):
    line = json.dumps({"type": kind, "id": state.id, **fields}).encode() + b"\n"
    in_main = threading.current_thread() is threading.main_thread()
    if in_main:
        state.sending = True
    try:
        with lock:
            messages.write(line)
            messages.flush()
    finally:
        if in_main:
            state.sending = False
    if in_main and state.interrupted:
        interrupt()


def interrupt(*_):
    # Half a line would break the protocol, so the interrupt waits for its end.
    state.interrupted = state.busy and state.sending
    if state.busy and not state.sending:
        raise KeyboardInterrupt


class Stream(io.TextIOBase):
    encoding = "utf-8"

    def __init__(self, name, descriptor):
        self.name = name
        self.descriptor = descriptor
        self.buffer = open(descriptor, "wb", buffering=0, closefd=False)

    def writable(self):
        return True

    def fileno(self):
        return self.descriptor

    def write(self, text):
        if not isinstance(text, str):
            raise TypeError(f"write() argument must be str, not {type(text).__name__}")
        if os.getpid() != PROCESS:
            self.buffer.write(text.encode(errors="replace"))
        elif text:
            send("stream", name=self.name, text=text)
        return len(text)


def forward_printed():
    decoder = codecs.getincrementaldecoder("utf-8")("replace")
    while True:
        chunk = os.read(printed, 1 << 20)
        text = decoder.decode(chunk.replace(DRAINED, b""))
        if text:
            send("stream", name="stdout", text=text)
        if DRAINED in chunk:
            drained.set()


def drain():
    """Waits until all that other programs have printed is sent."""
    drained.clear()
    os.write(printing, DRAINED)
    drained.wait(2)


def encoded(picture):
    return picture if isinstance(picture, str) else base64.b64encode(picture).decode()


def figure_png(figure):
    picture = io.BytesIO()
    figure.savefig(picture, format="png", bbox_inches="tight")
    return encoded(picture.getvalue())


FORMS = [
    ("text/html", "_repr_html_", str),
    ("text/markdown", "_repr_markdown_", str),
    ("text/latex", "_repr_latex_", str),
    ("image/svg+xml", "_repr_svg_", str),
    ("image/png", "_repr_png_", encoded),
    ("image/jpeg", "_repr_jpeg_", encoded),
]


def bundle(value):
    data = {}
    for media_type, method, as_text in FORMS:
        try:
            content = getattr(value, method)()
            if isinstance(content, tuple):
                content = content[0]
            if content:
                data[media_type] = as_text(content)
        except Exception:
            pass
    if type(value).__name__ == "Figure" and hasattr(value, "savefig"):
        try:
            data["image/png"] = figure_png(value)
        except Exception:
            pass
    data["text/plain"] = repr(value)
    return data


def display(*values, raw=False, **_):
    for value in values:
        send("display_data", data=value if raw else bundle(value))


class IPythonDisplay:
    """Puts our `display` in the place of IPython's, which only prints outside of its own shell."""

    MODULES = ("IPython.core.display_functions", "IPython.core.display")

    def find_spec(self, name, path, target=None):
        if name not in self.MODULES:
            return None
        finders = (finder for finder in sys.meta_path if finder is not self and hasattr(finder, "find_spec"))
        spec = next(filter(None, (finder.find_spec(name, path, target) for finder in finders)), None)
        if spec is None or spec.loader is None:
            return spec
        load = spec.loader.exec_module

        def load_with_ours(module):
            load(module)
            if "display" in vars(module):
                module.display = display

        spec.loader.exec_module = load_with_ours
        return spec


def flush_figures(*_, **__):
    pyplot = sys.modules.get("matplotlib.pyplot")
    if pyplot is None:
        return
    try:
        for number in pyplot.get_fignums():
            display(pyplot.figure(number))
        pyplot.close("all")
    except Exception:
        pass


def is_plotted(value):
    """Whether the value is only what a plotting call returned: the figure itself is shown after it."""

    def of_matplotlib(thing):
        return str(type(thing).__module__).startswith("matplotlib")

    if isinstance(value, list):
        return bool(value) and of_matplotlib(value[0])
    pyplot = sys.modules.get("matplotlib.pyplot")
    return of_matplotlib(value) and pyplot is not None and bool(pyplot.get_fignums())


def prepare_plots():
    try:
        if os.environ.get("KQ_MPL") == "0" or importlib.util.find_spec("matplotlib") is None:
            return
        import matplotlib

        matplotlib.use("Agg")
        import matplotlib.pyplot

        matplotlib.pyplot.show = flush_figures
    except Exception:
        pass


def no_input(*_, **__):
    raise RuntimeError(NO_INPUT)


def execute(code, namespace):
    module = compile(code, "<cell>", "exec", ast.PyCF_ONLY_AST)
    last = module.body.pop() if module.body and isinstance(module.body[-1], ast.Expr) else None
    exec(compile(module, "<cell>", "exec"), namespace)
    value = last and eval(compile(ast.Expression(last.value), "<cell>", "eval"), namespace)
    if value is not None and not is_plotted(value):
        namespace["_"] = value
        send("execute_result", data=bundle(value))
    flush_figures()


def describe(error):
    try:
        text = str(error)
    except Exception:
        text = ""
    pieces = traceback.format_exception(type(error), error, error.__traceback__)
    shown = [piece.rstrip("\n") for piece in pieces if "kq_kernel.py" not in piece]
    return {"ename": type(error).__name__, "evalue": text, "traceback": shown}


def run(request, namespace):
    state.id = request.get("id")
    state.count += 1
    failure = None
    try:
        try:
            state.busy = True
            execute(request.get("code") or "", namespace)
        finally:
            state.busy = False
    except BaseException as error:
        failure = describe(error)
    drain()
    if failure:
        flush_figures()
        send("error", **failure)
    send("done", count=state.count, ok=failure is None)


def read_requests(waiting):
    for line in requests:
        try:
            request = json.loads(line)
        except ValueError:
            continue
        if not isinstance(request, dict):
            continue
        if request.get("interrupt"):
            signal.raise_signal(signal.SIGINT)
        else:
            waiting.put(request)
    waiting.put(None)


def main():
    sys.stdout = Stream("stdout", 1)
    sys.stderr = Stream("stderr", 2)
    builtins.input = no_input
    signal.signal(signal.SIGINT, interrupt)
    threading.Thread(target=forward_printed, daemon=True).start()
    prepare_plots()
    sys.meta_path.insert(0, IPythonDisplay())

    # Cells import what lies beside the notebook, and what they define can be pickled.
    sys.path[:] = [os.getcwd(), *(path for path in sys.path if path != os.path.dirname(os.path.realpath(__file__)))]
    state.kernel = sys.modules["__main__"]
    cells = sys.modules["__main__"] = types.ModuleType("__main__")
    cells.display = display

    send("ready", version=sys.version.split()[0], executable=sys.executable)
    waiting = queue.SimpleQueue()
    threading.Thread(target=read_requests, args=[waiting], daemon=True).start()
    for request in iter(waiting.get, None):
        run(request, vars(cells))


main()
