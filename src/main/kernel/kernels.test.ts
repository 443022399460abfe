/*
 * Runs cells in real Python processes and checks what is told about them: one namespace for each
 * notebook, errors, interruption and the end of a process. `start` sets up a folder with kernels,
 * and its `run` sends one cell and collects the messages that carry its id. Two tests do without
 * it: one speaks to `kernel.py` over its pipes, the other gives small shell scripts to
 * `firstPython`.
 */
import { spawn } from 'node:child_process';
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { KernelMessage } from '@lumivane/core/channels';
import { expect, it, onTestFinished, type TestContext, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { needPeer } from '../../../tests/harness/peers.ts';
import { isRunning } from '../../../tests/harness/processes.ts';
import { createKernels } from './kernels.ts';
import { firstPython } from './python.ts';

function start(test: TestContext) {
  needPeer(test, 'python3');
  const folder = folderWith({
    'notes/neighbour.py': 'answer = 42',
    // Built as the real one is, which few computers have.
    'notes/IPython/core/display_functions.py': 'def display(*values): print("outside a shell")',
    'notes/IPython/display.py': 'from IPython.core.display_functions import *',
  });
  const heard: KernelMessage[] = [];
  const kernels = createKernels({
    // No notebook has to exist there: just the folder of this path is used, as the working folder
    // of the process. That is why cells can import `neighbour`.
    place: (key) => join(folder, 'notes', key),
    dataFolder: folder,
    noInput: 'no "input"',
    tell: (_, message) => heard.push(message),
  });
  // Waits until the processes have ended, so that none outlives its test.
  onTestFinished(async () => void (await kernels.shutdownKernels()));
  let runs = 0;
  /** What the run printed, and its other messages. */
  async function run(code: string, key = 'a.ipynb') {
    // Counted across the notebooks of a test, since `heard` holds the messages of them all without
    // their keys. With a count for each notebook, `own` would mix up their runs.
    const id = ++runs;
    const own = () => heard.filter((message) => 'id' in message && message.id === id);
    await kernels.execute(key, id, code);
    // `execute` resolves once the cell is written to the process, not when it has run. Text
    // gathered until then is passed on before `done`, so it is already in `heard` when the wait
    // ends.
    await vi.waitUntil(() => own().some(({ type }) => type === 'done'), 30_000);
    const printed = own().map((message) => (message.type === 'stream' ? message.text : ''));
    return { printed: printed.join(''), others: own().filter(({ type }) => type !== 'stream') };
  }
  return { kernels, heard, run };
}

it('runs the cells of a notebook in one namespace, beside its file', async (test) => {
  const { kernels, run } = start(test);
  // `_repr_png_` returns bytes with metadata, as IPython allows. The bytes `a` have to arrive as
  // base64, which is `YQ==`.
  const rich =
    'class R:\n def _repr_html_(s): return "<b>"\n def _repr_png_(s): return b"a", {}\n def __repr__(s): return "r"';
  // Sent together, before any process is ready. The second cell needs `x` and `neighbour` from the
  // first, so it succeeds only if both reach the same process in this order.
  const [first, second] = await Promise.all([
    run(`${rich}\nimport neighbour\nx = R()`),
    run('print("好", neighbour.answer)\nx'),
  ]);
  // The cell ends in an assignment, which has no value to show: `done` is its only message.
  expect(first.others).toMatchObject([{ type: 'done', count: 1, ok: true }]);
  expect(second).toMatchObject({
    printed: '好 42\n',
    others: [
      { type: 'execute_result', data: { 'text/html': '<b>', 'image/png': 'YQ==', 'text/plain': 'r' } },
      { count: 2 },
    ],
  });
  const { printed, others } = await run(
    'from IPython.display import display\ndisplay(x)\ndisplay({"a/b": "1"}, raw=True)',
  );
  // The `display` in the folder would print "outside a shell". Empty output shows that the
  // kernel's own one answered, even though it was imported through `IPython.display`.
  expect(printed).toBe('');
  expect(others).toMatchObject([{ type: 'display_data', data: { 'text/html': '<b>' } }, { data: { 'a/b': '1' } }, {}]);
  expect((await run('x', 'b.ipynb')).others[0]).toMatchObject({ ename: 'NameError' });
  // The process goes along to the new key: `c.ipynb` still knows `neighbour` without importing it,
  // while the next cell of `a.ipynb` starts a fresh process that has no `x`.
  kernels.move('a.ipynb', 'c.ipynb');
  expect((await run('print(neighbour.answer)', 'c.ipynb')).printed).toBe('42\n');
  expect((await run('x', 'a.ipynb')).others[0]).toMatchObject({ ename: 'NameError' });
});

it('outlives errors, exits, and programs that print or read', async (test) => {
  const { run } = start(test);
  const { others } = await run('input()');
  // The quotes come back whole because `prepare` puts the text into the script with
  // `JSON.stringify`. Inserted as they are, they would end the Python string early.
  expect(others).toMatchObject([{ ename: 'RuntimeError', evalue: 'no "input"' }, { ok: false }]);
  // The traceback has to name the cell and leave out the frames of the script that runs it, which
  // is stored as `kq_kernel.py`.
  expect(JSON.stringify(others)).toContain('<cell>');
  expect(JSON.stringify(others)).not.toContain('kq_kernel');
  expect((await run('raise SystemExit')).others).toMatchObject([{ ename: 'SystemExit' }, { ok: false }]);
  // `cat` reads its input to the end while the second cell is already on its way, and `abc` has no
  // line end. This passes only if `cat` does not swallow that request and `abc` does not run into
  // the next message, which could then not be parsed.
  const both = await Promise.all([run('import os\n_ = os.system("printf abc; cat")'), run('print(1)')]);
  expect(both.map(({ printed }) => printed)).toEqual(['abc', '1\n']);
});

it('is interrupted only while a cell runs, and ends with all that it started', async (test) => {
  const { kernels, heard, run } = start(test);
  const { printed } = await run('import subprocess\nchild = subprocess.Popen(["sleep", "600"])\nprint(child.pid)');
  kernels.interrupt('a.ipynb');
  // Gives the interrupt time to arrive while no cell runs. Without the pause it could hit the next
  // cell instead, and the idle case would go untested.
  await new Promise((resume) => setTimeout(resume, 200));
  const endless = run('while True: print("x" * 10000)');
  // Output of the loop shows that the cell is running, so the interrupt that follows cannot come
  // too early.
  await vi.waitUntil(() => heard.length > 5, 20_000);
  kernels.interrupt('a.ipynb');
  expect((await endless).others).toMatchObject([{ ename: 'KeyboardInterrupt' }, { ok: false }]);
  // Each round prints 10,001 characters, so 20 rounds within one gathering of 50 ms make 200,020
  // and exceed the 200,000 that are kept. Such text arrives as its end with `…` in front, hence
  // that character in the pattern.
  expect((await endless).printed).toMatch(/^[x…\n]+$/);

  await kernels.restart('a.ipynb');
  // `restart` waits for the former process to end, and the new one's `ready` is not passed on, so
  // `dead` is the last message. The code is null because a signal ended the process.
  expect(heard.at(-1)).toEqual({ type: 'dead', code: null });
  // `sleep` would run for ten minutes, so it can be gone by now only if it was ended along with
  // the kernel.
  expect(isRunning(Number(printed))).toBe(false);
  // Both the unknown name and the count of 1 show a new process.
  expect((await run('child')).others).toMatchObject([{ ename: 'NameError' }, { count: 1 }]);
});

it('is interrupted by a request where there are no signals', async (test) => {
  // Started without `Kernel`, which sends the written request on Windows alone. This way the
  // request is tested on systems with signals too.
  const kernel = spawn(needPeer(test, 'python3'), ['-u', join(import.meta.dirname, 'kernel.py')]);
  onTestFinished(() => void kernel.kill('SIGKILL'));
  const messages = createInterface(kernel.stdout)[Symbol.asyncIterator]();
  // When the output has ended there is no value, and `{}` then fails the expectation instead of
  // the parser.
  const next = async () => JSON.parse((await messages.next()).value ?? '{}');
  const ask = (...requests: object[]) => kernel.stdin.write(requests.map((one) => `${JSON.stringify(one)}\n`).join(''));
  expect(await next()).toMatchObject({ type: 'ready' });
  // The first interrupt finds no cell running and must not carry over to cell 1. Cell 2 waits
  // behind an endless loop.
  ask({ interrupt: true }, { id: 1, code: 'print(1)\nwhile True: pass' }, { id: 2, code: 'print(2)' });
  expect((await next()).text).toBe('1');
  // Python writes the line end of a `print` separately, and no `gatherStreams` joins the two here,
  // so this message is passed over.
  await next();
  ask({ interrupt: true });
  expect([await next(), await next()]).toMatchObject([{ id: 1, ename: 'KeyboardInterrupt' }, { type: 'done' }]);
  // The interrupt ended cell 1 alone: the waiting cell still runs.
  expect(await next()).toMatchObject({ id: 2, text: '2' });
  // The end of its input is what tells the program to finish, and it has to do so with code 0.
  kernel.stdin.end();
  expect(await new Promise((resolve) => kernel.on('close', resolve))).toBe(0);
});

it('passes over a Python that only offers to install one', async () => {
  const folder = folderWith({
    'store/python': '#!/bin/sh\necho Python was not found >&2; exit 49',
    'real/python': '#!/bin/sh\necho Python 3.13.1',
  });
  const programs = ['gone', 'store', 'real'].map((name) => join(folder, name, 'python'));
  // The first program is left out because it has no file: it stands for a path that cannot be
  // started at all.
  for (const program of programs.slice(1)) chmodSync(program, 0o755);
  expect(await firstPython(programs)).toBe(programs[2]);
});
