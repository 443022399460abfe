/*
 * Finds, starts and uses LM Studio's local server by running its `lms` program and probing its
 * HTTP port. `loadLms` leads the way: it makes sure that the server answers, reuses a model that
 * already runs under the key, and otherwise loads it with `lmsLoad`. The remembered `port` is
 * shared state that `startServer` and `lmsUp` update, so the base URL is built only after they
 * have run. The `ownedLms` flag in the result tells the caller whether the model was loaded here.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import type { LocalModel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { baseUrlOf } from './own-server.ts';
import { answers, executable, exitOf, outputOf } from './programs.ts';

export interface LoadReport {
  signal: AbortSignal;
  status(line: string): void;
  progress(percent: number): void;
}

const LOAD_MS = 600_000;

/** The JSON array that ends an output; notices before it may hold brackets too. */
function arrayIn(output: string): Record<string, unknown>[] {
  // With `[info] ready [{"a":1}]`, parsing from the first bracket fails and from the second
  // succeeds. Text after the array makes each attempt fail, which gives an empty list.
  for (let start = output.indexOf('['); start >= 0; start = output.indexOf('[', start + 1)) {
    try {
      return JSON.parse(output.slice(start));
    } catch {}
  }
  return [];
}

/** Drives LM Studio through its command line. */
export function createLmStudio(path = join(homedir(), '.lmstudio', 'bin', executable('lms'))) {
  let port = 1234;

  const lms = () => (existsSync(path) ? path : undefined);

  function command(): string {
    if (!lms()) throw new Error(tx('没有找到 LM Studio'));
    return path;
  }

  const lmsRun = async (args: string[], timeout = LOAD_MS) => outputOf(command(), args, timeout);
  // A failed listing counts as an empty one: `loadLms` then takes the model for not loaded, or
  // falls back to our own key.
  const lmsJson = (verb: string) => lmsRun([verb, '--json'], 30_000).then(arrayIn, () => []);
  const unload = async (key: string) => void (await lmsRun(['unload', key], 120_000).catch(() => {}));

  async function lmsUp(): Promise<boolean> {
    // The port that answered last comes first; the Set drops the duplicate while `port` is still
    // 1234.
    for (const candidate of new Set([port, 1234, 1235])) {
      if (!(await answers(`${baseUrlOf(candidate)}/models`, 1500))) continue;
      port = candidate;
      return true;
    }
    return false;
  }

  async function startServer({ signal, status }: LoadReport): Promise<void> {
    status(tx('正在开启 LM Studio 本地服务…'));
    // Even a failed start may have printed a port, so its stdout is read too. Whether the server
    // is up is decided by the loop below, which allows 20 pauses of half a second, 10 seconds
    // besides the probes.
    const output = await lmsRun(['server', 'start'], 60_000).catch((error) => String(error.stdout ?? ''));
    port = Number(/port (\d+)/.exec(output)?.[1] ?? port);
    for (let waits = 0; !(await lmsUp()); waits++) {
      if (waits === 20) throw new Error(tx('LM Studio 本地服务没开起来：先打开一次 LM Studio'));
      await sleep(500, undefined, { signal });
    }
  }

  async function lmsLoad(theirKey: string, key: string, ctx: number, { signal, progress }: LoadReport): Promise<void> {
    signal.throwIfAborted();
    const args = ['load', theirKey, '--context-length', String(ctx), '--identifier', key, '-y'];
    const child = spawn(command(), args, { stdio: ['ignore', 'pipe', 'pipe'], timeout: LOAD_MS, windowsHide: true });
    let tail = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (piece: string) => {
        tail = (tail + piece).slice(-2000);
        // A piece may hold several redraws of the progress: of `12% 45.5%`, only 45.5 is reported.
        const percent = [...piece.matchAll(/(\d{1,3}(?:\.\d+)?)\s*%/g)].at(-1)?.[1];
        if (percent) progress(Number(percent));
      });
    }
    const stop = () => child.kill('SIGTERM');
    signal.addEventListener('abort', stop);
    const code = await exitOf(child).finally(() => signal.removeEventListener('abort', stop));
    // Ending the command does not prove that LM Studio has dropped the model, so it is unloaded by
    // the identifier given above before the abort is reported.
    if (signal.aborted) await unload(key);
    signal.throwIfAborted();
    if (code === 0) return;
    // Progress redraws end in a carriage return, so splitting at \r as well keeps them out of the
    // error message.
    const lastLine = stripVTControlCharacters(tail)
      .trim()
      .split(/[\r\n]/)
      .at(-1);
    throw new Error(lastLine?.trim() || tx('LM Studio 加载失败'));
  }

  /** A model that somebody else has loaded under this key is used as it runs, and is not ours to unload. */
  async function loadLms(model: LocalModel, ctx: number, report: LoadReport) {
    const { key, name } = model;
    if (!(await lmsUp())) await startServer(report);
    const baseUrl = baseUrlOf(port);
    if ((await lmsJson('ps')).some(({ identifier }) => identifier === key)) return { baseUrl, ownedLms: false };
    // LM Studio has its own key for a model; the file path links its entry to ours.
    const known = (await lmsJson('ls')).find((entry) => entry.path === model.path);
    report.status(tx('正在加载 {name}（LM Studio，上下文 {k}K）…', { name, k: Math.round(ctx / 1024) }));
    await lmsLoad(String(known?.modelKey ?? key), key, ctx, report);
    return { baseUrl, ownedLms: true };
  }

  return { lms, loadLms, unload };
}
