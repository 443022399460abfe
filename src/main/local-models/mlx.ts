/*
 * Installs mlx-lm into a Python environment, finds a usable environment, and describes how to run
 * its server for one model. `installMlx` fills the `venv` in the engine's folder; `python` looks
 * there first and then in uv's shared tool folder, afresh at each call. `serverCommand` builds on
 * that result and writes the wrapper script, leaving the start to its caller. Once the server is
 * healthy, `readWeights` sends it a tiny request to bring the model into memory.
 */
import { spawn } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { createInterface } from 'node:readline';
import { tx } from '@lumivane/core/i18n';
import { onlyOffersPython } from '@lumivane/runtime';
import { makeFolder, saveFile } from '../save/index.ts';
import { GB } from './memory.ts';
import { HOST, KEY_VARIABLE, type ServerCommand } from './own-server.ts';
import { exitOf, findBin, isMac, outputOf } from './programs.ts';

/**
 * Node built for x64 reports that architecture even on Apple silicon, and then counts as
 * unsupported.
 */
export const mlxSupported = isMac && process.arch === 'arm64';
export const needsAppleSilicon = (): string => tx('MLX 模型只能在 Apple 芯片的 Mac 上运行');
export const needsMlxEngine = (): string => tx('先在设置的「本地模型」里安装 MLX 引擎');

/**
 * The key is popped from the environment, so programs started by the server don't inherit it, and
 * a missing one ends the script with a KeyError. `/health` needs no key, since the health poll
 * sends none. After a refusal the connection closes, or the unread body would be parsed as the
 * next request. The speed patches apply only if each anchor occurs exactly once in the installed
 * source; otherwise it runs unpatched. The replaced `load` ignores the model that a request names
 * and stays with the one from the command line.
 */
const SERVER_SCRIPT = `"""Runs mlx-lm's server for the one model that it is started with."""
import hmac
import importlib.util
import os
import sys
from http.server import BaseHTTPRequestHandler

EXPECTED = "Bearer " + os.environ.pop("${KEY_VARIABLE}")
parse_request = BaseHTTPRequestHandler.parse_request


def parse_with_key(self):
    if not parse_request(self):
        return False
    given = self.headers.get("Authorization", "")
    if self.path == "/health" or hmac.compare_digest(given.encode(), EXPECTED.encode()):
        return True
    self.close_connection = True
    self.send_error(401)
    return False


BaseHTTPRequestHandler.parse_request = parse_with_key

# Reading a token's log-probability synchronises with the GPU, which costs about 15% of the speed.
PATCHES = [
    ('"top_logprobs": args.top_logprobs,', '"top_logprobs": args.top_logprobs, "logprobs": args.logprobs,'),
    ("r.logprobs[r.token].item()", '(r.logprobs[r.token].item() if result["logprobs"] else 0.0)'),
    ("gen.logprobs[gen.token].item()", "(gen.logprobs[gen.token].item() if args.logprobs else 0.0)"),
]

spec = importlib.util.find_spec("mlx_lm.server")
source = spec.loader.get_source(spec.name)
if all(source.count(anchor) == 1 for anchor, _ in PATCHES):
    for anchor, replacement in PATCHES:
        source = source.replace(anchor, replacement)

server = importlib.util.module_from_spec(spec)
sys.modules[spec.name] = server
exec(compile(source, spec.origin, "exec"), server.__dict__)

load = server.ModelProvider.load
server.ModelProvider.load = lambda self, *args, **kwargs: load(self, "default_model", None, "default_model")
server.main()
`;

const interpreterOf = (environment: string) => join(environment, 'bin', 'python');

function isUsable(environment: string): boolean {
  const lib = join(environment, 'lib');
  if (!existsSync(interpreterOf(environment)) || !existsSync(lib)) return false;
  // The library folder is named after the Python version, such as `python3.12`, so each entry is
  // tried. Looking for `server.py` rejects an environment whose installation stopped before mlx-lm
  // was in place.
  return readdirSync(lib).some((version) => existsSync(join(lib, version, 'site-packages', 'mlx_lm', 'server.py')));
}

/** The system's first Python of version 3.10 or later. */
async function basePython(): Promise<string | undefined> {
  for (const python of [
    '/opt/homebrew/bin/python3',
    '/usr/local/bin/python3',
    findBin('python3'),
    '/usr/bin/python3',
  ]) {
    if (!python || !existsSync(python) || onlyOffersPython(python)) continue;
    // Major times 100 plus minor keeps versions in order: 3.9 gives 309 and 3.10 gives 310,
    // whereas read as decimals 3.10 would be below 3.9. A Python that fails to run counts as 0.
    const program = 'import sys; print(sys.version_info[0] * 100 + sys.version_info[1])';
    if (Number(await outputOf(python, ['-c', program]).catch(() => 0)) >= 310) return python;
  }
  return undefined;
}

/** The Python environment with mlx-lm, kept in the engine's folder. */
export function createMlx(folder: string, supported = mlxSupported) {
  const own = join(folder, 'venv');
  /** Where `uv tool install mlx-lm` puts it. Nothing is ever installed there. */
  const shared = join(homedir(), '.local', 'share', 'uv', 'tools', 'mlx-lm');

  function python(): { path: string; source: 'own' | 'shared' } | undefined {
    const environment = supported ? [own, shared].find(isUsable) : undefined;
    if (!environment) return undefined;
    return { path: interpreterOf(environment), source: environment === own ? 'own' : 'shared' };
  }

  /** Settles only when its programs have ended, also after an abort. */
  async function installMlx(onLine: (line: string) => void, signal: AbortSignal): Promise<void> {
    async function step(command: string, ...args: string[]): Promise<void> {
      // An abort between two steps has no child to kill, so it must be caught before the next one
      // is spawned.
      signal.throwIfAborted();
      const child = spawn(command, args, { stdio: ['ignore', 'pipe', 'pipe'] });
      for (const input of [child.stdout, child.stderr]) {
        // Both pipes have to be read, or a talkative program would block once one is full. Blank
        // lines are left out.
        createInterface({ input }).on('line', (line) => line.trim() && onLine(line.slice(0, 200)));
      }
      const stop = () => child.kill();
      signal.addEventListener('abort', stop);
      const code = await exitOf(child).finally(() => signal.removeEventListener('abort', stop));
      // A child killed by the abort has no exit code 0 either, so it ends here as a failed step.
      if (code !== 0) throw new Error(tx('安装失败（{cmd} 退出码 {code}）', { cmd: basename(command), code }));
    }

    if (!supported) throw new Error(needsAppleSilicon());
    await makeFolder(folder);
    const uv = findBin('uv', [join(homedir(), '.cargo', 'bin')]);
    if (uv) {
      // Without --clear, uv refuses what a failed attempt has left.
      await step(uv, 'venv', '--clear', '--python', '3.12', own);
      // The environment is never activated; naming its interpreter is what directs uv to it.
      await step(uv, 'pip', 'install', '--python', interpreterOf(own), 'mlx-lm');
    } else {
      const base = await basePython();
      if (!base) throw new Error(tx('没有找到 Python 3.10 以上的版本：先装一个（例如 brew install python）'));
      await step(base, '-m', 'venv', own);
      // Run through the environment's own interpreter, pip installs there and not into the
      // system's Python.
      await step(interpreterOf(own), '-m', 'pip', 'install', '--upgrade', 'pip', 'mlx-lm');
    }
    // Asks for 'own' because a usable shared environment would otherwise hide that this
    // installation left nothing behind.
    if (python()?.source !== 'own') throw new Error(tx('安装好了却找不到 mlx-lm'));
  }

  /** Writes the server's script, and says how to run it on a model's folder. */
  async function serverCommand(model: string): Promise<ServerCommand> {
    const command = python()?.path;
    if (!command) throw new Error(needsMlxEngine());
    const script = join(folder, 'serve.py');
    await makeFolder(folder);
    await saveFile(script, SERVER_SCRIPT);
    // The returned `env` lacks KEY_VARIABLE, which the script requires, so whoever starts the
    // command has to add it.
    return {
      command,
      // The port is filled in later, when the server starts. `OwnServer` calls this twice, for its
      // log and for the spawn, so equal ports must give equal arguments.
      args: (port) => [
        ...[script, '--model', model, '--host', HOST, '--port', String(port), '--max-tokens', '32768'],
        ...['--prompt-cache-size', '4', '--prompt-cache-bytes', String(6 * GB), '--log-level', 'WARNING'],
      ],
      env: { HF_HUB_OFFLINE: '1', TOKENIZERS_PARALLELISM: 'false', PYTHONUNBUFFERED: '1' },
      patienceMs: 60_000,
    };
  }

  return { supported, python, installMlx, serverCommand };
}

/** The server is healthy before it has read its weights; one token makes it read them. */
export async function readWeights(
  { baseUrl, apiKey }: { baseUrl: string; apiKey: string },
  model: string,
  signal: AbortSignal,
): Promise<void> {
  // Undefined means success; anything else is the text of the failure. An error answer with an
  // empty body gives '', hence the comparison with undefined below.
  const failure = await fetch(`${baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
    body: JSON.stringify({ model, max_tokens: 1, messages: [{ role: 'user', content: 'hi' }] }),
    signal,
  })
    .then((answer) => answer.text().then((body) => (answer.ok ? undefined : body)))
    .catch((error: Error) => error.message);
  // An abort also makes fetch reject and lands in `failure`; checking the signal first reports it
  // as an abort and not as a failed load.
  signal.throwIfAborted();
  if (failure !== undefined) throw new Error(tx('本地引擎加载模型失败：{e}', { e: failure.slice(0, 200) }));
}
