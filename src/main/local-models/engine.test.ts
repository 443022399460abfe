/*
 * Runs the engine against small scripts in a sandbox, so that real child processes start, exit and
 * are killed without a real model. Each test calls `setUp`, which points PATH and HOME at the
 * sandbox before it builds the engine. Some of the programs append to files in that home folder,
 * and `lines` reads these back as the record of what was started, in which order and with which
 * arguments.
 */
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { LocalModel } from '@lumivane/core/channels';
import { expect, it, onTestFinished, vi } from 'vitest';
import { fakeEngine, isRunning, ownPorts } from '../../../tests/harness/fake-hub.ts';
import { needPeer } from '../../../tests/harness/peers.ts';
import { createSandbox } from '../../../tests/harness/sandbox.ts';
import { LocalEngine } from './engine.ts';
import { createInstallJob } from './install-job.ts';

/**
 * Waiting for a spawned process can take longer than the short default of `expect.poll`.
 */
const patient = { timeout: 15_000 };
/**
 * A size of 1 byte passes the memory check and stays under the limit above which the engine polls
 * memory for progress. The 8192 tokens are less than the 32,768 set below, so the model's own
 * limit decides the context.
 */
const model = (key: string, more: Partial<LocalModel> = {}) =>
  ({ key, name: key, path: `p/${key}/w.gguf`, format: 'gguf', size: 1, maxContext: 8192, ...more }) as LocalModel;

function setUp(programs: Record<string, string>) {
  const sandbox = createSandbox();
  sandbox.install(programs);
  vi.stubEnv('PATH', sandbox.env.PATH);
  vi.stubEnv('HOME', sandbox.home);
  const engine = new LocalEngine({
    userData: () => sandbox.data,
    modelsDir: () => sandbox.path('m'),
    contextLength: () => 32_768,
    // With no requests counted, a loaded model is not taken to be answering, so the next `ensure`
    // replaces it at once.
    requests: () => 0,
    lmsPath: sandbox.path('bin/lms'),
    mlxSupported: true,
    firstPort: ownPorts,
  });
  // The engine must stop its process before the stubbed environment is taken back.
  onTestFinished(() => engine.unload().then(() => void vi.unstubAllEnvs()));
  // A file that was not written gives an empty list, so a poll can start before the program has
  // run.
  const lines = (name: string) =>
    existsSync(sandbox.path('home', name)) ? readFileSync(sandbox.path('home', name), 'utf8').trim().split('\n') : [];
  return { ...sandbox, engine, lines };
}

it('starts one server for a model, and another when that has died', async () => {
  const { engine, lines, write, path } = setUp({ 'llama-server': fakeEngine() });
  // With two projectors in the folder the engine sorts the names and takes the last one, here
  // `mmproj-b.gguf`.
  write({ 'm/p/a/mmproj-a.gguf': '', 'm/p/a/mmproj-b.gguf': '' });
  const seeing = model('a', { vision: true });
  // The second call queues behind the first, finds the same key, path and backend loaded, and gets
  // the very same state object, hence `toBe`.
  const [first, again] = await Promise.all([engine.ensure(seeing), engine.ensure(seeing)]);
  expect(again).toBe(first);
  const where = `--host 127.0.0.1 --port ${new URL(first.baseUrl).port}`;
  // One line means one start. The context is the smaller of 32,768 and 8192.
  expect(lines('engine-starts')).toEqual([
    `${first.pid} -m ${path('m/p/a/w.gguf')} ${where} -c 8192 --jinja --mmproj ${path('m/p/a/mmproj-b.gguf')}`,
  ]);
  // The key travels in the environment, while the log records the command line.
  expect(readFileSync(path('data/local-engine/engine.log'), 'utf8')).not.toContain(first.apiKey);
  process.kill(first.pid!, 'SIGKILL');
  // The state goes when the exit is noticed, not when the signal is sent. Without this wait,
  // `ensure` could still return the state of the dead server.
  await expect.poll(engine.current).toBeUndefined();
  const second = await engine.ensure(seeing);
  expect(second.pid).not.toBe(first.pid);
  // The key is made anew for each start: 32 random bytes, which give 64 hexadecimal digits.
  expect([second.apiKey, second.apiKey?.length]).toEqual([expect.not.stringMatching(first.apiKey!), 64]);
});

it('ends the process of a cancelled load, and starts none for a call that was aborted while it waited', async () => {
  const { engine, lines, write } = setUp({ 'llama-server': fakeEngine() });
  // The rest of the test needs the load of `a` to be still pending when it is cancelled.
  write({ 'home/engine-slow': '' });
  const waiting = new AbortController();
  const [first, second] = [engine.ensure(model('a')), engine.ensure(model('b'), { signal: waiting.signal })];
  // Only once the process has logged its start is there something for the cancellation to end.
  await expect.poll(() => lines('engine-starts'), patient).toHaveLength(1);
  // `b` is still queued behind `a`, so its promise rejects at once with the signal's reason and
  // its step is skipped when its turn comes.
  waiting.abort();
  await expect(second).rejects.toMatchObject({ name: 'AbortError' });
  engine.cancelLoad();
  await expect(first).rejects.toThrow('已取消');
  expect([engine.loading(), engine.current(), engine.busy]).toEqual([null, undefined, '']);
  // `parseInt` reads the process id that begins the line. The single entry also shows that `b`
  // started nothing.
  expect(lines('engine-starts').map((line) => isRunning(Number.parseInt(line, 10)))).toEqual([false]);
});

it('says why a model does not load', async () => {
  const { engine, install, path } = setUp({});
  await expect(engine.ensure(model('a'))).rejects.toThrow('需要 llama.cpp（llama-server）或 LM Studio');
  install({ 'llama-server': '#!/bin/sh\necho "bad magic" >&2' });
  // 2 ** 50 bytes exceed what the computer can hold, so the call fails before a process starts or
  // the log is written.
  await expect(engine.ensure(model('a', { size: 2 ** 50 }))).rejects.toThrow('内存放不下');
  await expect(engine.ensure(model('a'))).rejects.toThrow(`详情见 ${path('data/local-engine/engine.log')}`);
  // The anchor at the start shows that the log holds just the last attempt: the command line
  // first, then what the program wrote to stderr.
  expect(readFileSync(path('data/local-engine/engine.log'), 'utf8')).toMatch(/^\n==== .*--jinja\nbad magic/);
});

it('unloads from LM Studio only what it loaded there, a half-loaded model included', async () => {
  // Answers every request with an empty 200. It must be listening before the script below is put
  // together, because the port is written into its text.
  const server = createServer((_, answer) => answer.end()).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  // `ps` reports `theirs` as loaded, behind a prefix that has brackets of its own. `ls` ties the
  // path of `ours` to another key, which `load` must then use. Other commands are logged before
  // `slow` hangs after two percentages and `broken` fails with blank lines at its end.
  const { engine, lines } = setUp({
    lms: `#!/bin/sh
case $1 in
  server) echo "Running on port ${(server.address() as AddressInfo).port}"; exit 1 ;;
  ps) echo '[info] awake [{"identifier":"theirs"}]' ;;
  ls) echo '[{"modelKey":"Their-Key","path":"p/ours/w.gguf"}]' ;;
  *) echo "$*" >> "$HOME/calls" ;;
esac
case "$1 $2" in
  "load slow") echo "12% 40.2 %"; exec sleep 60 ;;
  "load broken") printf "1%%\\nOut of memory\\n\\n"; exit 1 ;;
esac`,
  });
  // This one is already loaded there, so it is used without a `load`, and making room for `ours`
  // sends no `unload` for it.
  await engine.ensure(model('theirs'));
  await engine.ensure(model('ours'));
  const slow = engine.ensure(model('slow'));
  // The last percentage printed counts, and 40.2 is rounded to 40.
  await expect.poll(() => engine.loading()?.pct, patient).toBe(40);
  engine.cancelLoad();
  await expect(slow).rejects.toThrow('已取消');
  // `slow` never became the engine's state, so stopping the engine would not unload it. The
  // cancelled load itself has to do that.
  expect(lines('calls')).toEqual([
    'load Their-Key --context-length 8192 --identifier ours -y',
    'unload ours',
    'load slow --context-length 8192 --identifier slow -y',
    'unload slow',
  ]);
  // The message is the last line with text, without the progress line before it or the blank one
  // after it.
  await expect(engine.ensure(model('broken'))).rejects.toThrow(/^Out of memory$/);
});

it('installs MLX after a failed and a cancelled attempt, and then serves through it', async () => {
  // `venv` succeeds only if the folder is absent or `--clear` is given, so a retry over the
  // remains of an earlier attempt has to clear them. `pip` fails with `offline`, hangs with
  // `slow`, and otherwise puts the engine script in the place of the interpreter.
  const { engine, lines, write, install, path } = setUp({
    engine: fakeEngine(),
    uv: `#!/bin/sh
echo "uv $1"
if [ $1 = venv ]; then [ ! -e "$5" ] || [ $2 = --clear ] && mkdir -p "$5/bin"; exit; fi
[ -e "$HOME/offline" ] && exit 2
[ -e "$HOME/slow" ] && exec sleep 60
package="\${4%/bin/python}/lib/python3.12/site-packages/mlx_lm"
mkdir -p "$package" && touch "$package/server.py" && cp "\${0%/uv}/engine" "$4"`,
  });
  const job = createInstallJob({ install: engine.mlx.installMlx, onChange() {}, async onEnd() {} });
  const mlx = model('a', { format: 'mlx', path: 'p/a', vision: true });
  // Both files exist, but `offline` is tested first, so the first attempt fails and the second,
  // without it, hangs.
  write({ 'home/offline': '', 'home/slow': '' });
  // A failed installation does not reject: the error is found in the status.
  await job.start();
  expect(job.status()).toEqual({ lines: ['uv venv', 'uv pip'], error: '安装失败（uv 退出码 2）', running: false });
  await expect(engine.ensure(mlx)).rejects.toThrow('安装 MLX 引擎');

  rmSync(path('home/offline'));
  void job.start();
  await expect.poll(job.status, patient).toEqual({ lines: ['uv venv', 'uv pip'], error: null, running: true });
  job.cancel();
  rmSync(path('home/slow'));
  await job.start();
  // Without LM Studio even a request with pictures goes to MLX.
  expect([job.status(), (await engine.ensure(mlx, { vision: true })).backend]).toEqual([null, 'mlx']);
  expect(lines('engine-starts')[0]).toContain(`serve.py --model ${path('m/p/a')} `);
  // Once `lms` can be found, pictures go to LM Studio, while text stays with MLX.
  install({ lms: '#!/bin/sh' });
  expect([engine.backendFor(mlx, true), engine.backendFor(mlx)]).toEqual(['lmstudio', 'mlx']);
});

it('answers through the MLX server only who has the key', async (test) => {
  const python = needPeer(test, 'python3');
  const { engine, write, install, path } = setUp({});
  const environment = 'data/local-engine/venv';
  const packages = `${environment}/lib/python3.12/site-packages`;
  // This server answers 200 to whoever asks, so a 401 can only come from what the engine runs
  // around it.
  write({
    [`${environment}/bin/pyvenv.cfg`]: '',
    [`${packages}/mlx_lm/server.py`]: `import sys
from http.server import BaseHTTPRequestHandler, HTTPServer
class ModelProvider:
    def load(self): pass
class Handler(BaseHTTPRequestHandler):
    def do_GET(self):
        self.send_response(200)
        self.end_headers()
    do_POST = do_OPTIONS = do_GET
def main():
    HTTPServer(("127.0.0.1", int(sys.argv[sys.argv.index("--port") + 1])), Handler).serve_forever()
`,
  });
  // The real interpreter knows nothing of this environment, so the script adds the packages folder
  // to its search path.
  install({ interpreter: `#!/bin/sh\nPYTHONPATH='${path(packages)}' exec '${python}' "$@"` });
  symlinkSync(path('bin/interpreter'), path(`${environment}/bin/python`));
  const { baseUrl, apiKey } = await engine.ensure(model('a', { format: 'mlx', path: 'p/a' }));
  const ask = async (method: string, key?: string) =>
    (await fetch(`${baseUrl}/models`, { method, headers: key ? { Authorization: `Bearer ${key}` } : {} })).status;
  // A missing key and one outside ASCII must both end in a 401, for each method asked.
  expect([await ask('GET'), await ask('OPTIONS'), await ask('POST', 'ö'), await ask('GET', apiKey)]).toEqual([
    401, 401, 401, 200,
  ]);
});
