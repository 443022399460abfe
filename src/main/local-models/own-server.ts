/*
 * Picks a free loopback port, and runs an inference server there as a child process whose output
 * goes to a log file. Constructing an `OwnServer` spawns the child at once and starts the clock
 * for its deadline; `healthy` then polls until the server answers, and `stop` or `kill` ends it.
 * The `running` flag and the `exited` promise both change when the child has gone, and the other
 * methods rely on them.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { createServer } from 'node:net';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { tx } from '@lumivane/core/i18n';
import { releaseGroup, startGroup } from '../reaper/index.ts';
import { answers } from './programs.ts';

export const HOST = '127.0.0.1';
/** From which llama-server takes its key by itself, and our script for MLX too. */
export const KEY_VARIABLE = 'LLAMA_API_KEY';
export const baseUrlOf = (port: number): string => `http://${HOST}:${port}/v1`;

/** Begins far from the ports that other programs for local models use. */
export async function freePort(first = 18_236, tries = 40): Promise<number> {
  for (let port = first; port < first + tries; port++) {
    const free = await new Promise<boolean>((resolve) => {
      const probe = createServer().on('error', () => resolve(false));
      // Resolves after the probe has closed, so that the port can be bound again; with the
      // defaults, 18236 to 18275 are tried.
      probe.listen(port, HOST, () => probe.close(() => resolve(true)));
    });
    if (free) return port;
  }
  throw new Error(tx('找不到空闲的端口'));
}

export interface ServerCommand {
  command: string;
  args(port: number): string[];
  env?: Record<string, string>;
  /** How long it may take to become healthy. */
  patienceMs: number;
}

/** An inference server that the application started, and that it alone stops. */
export class OwnServer {
  readonly port: number;
  readonly exited: Promise<void>;
  running = true;
  readonly #child: ChildProcess;
  readonly #log: string;
  readonly #deadline: number;

  constructor({ command, args, env, patienceMs }: ServerCommand, port: number, log: string) {
    this.port = port;
    this.#log = log;
    this.#deadline = Date.now() + patienceMs;
    mkdirSync(dirname(log), { recursive: true });
    const output = openSync(log, 'a');
    try {
      // Written before the spawn, so that the child's output follows its own heading.
      writeSync(output, `\n==== ${[new Date().toISOString(), command, ...args(port)].join(' ')}\n`);
      this.#child = startGroup(() =>
        spawn(command, args(port), {
          env: { ...process.env, ...env },
          stdio: ['ignore', output, output],
          detached: process.platform !== 'win32',
          windowsHide: true,
        }),
      );
    } finally {
      // The child has its own copy of the descriptor; ours is closed even if the spawn throws.
      closeSync(output);
    }
    // However the application ends, gigabytes must not stay behind.
    const kill = () => this.kill();
    // Listeners for 'exit' can do only synchronous work, so this is `kill` and not `stop`.
    process.on('exit', kill);
    this.exited = new Promise((resolve) => {
      const gone = () => {
        this.running = false;
        process.off('exit', kill);
        releaseGroup(this.#child);
        resolve();
      };
      // A program that can't be spawned reports 'error' and may never report 'exit'; without both,
      // `exited` could stay pending.
      this.#child.on('exit', gone).on('error', gone);
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  async healthy(signal: AbortSignal): Promise<void> {
    while (Date.now() < this.#deadline) {
      const up = await answers(`http://${HOST}:${this.port}/health`, 1000);
      signal.throwIfAborted();
      // Comes before the check of `up`: once our child has gone, an answer on this port would be
      // from another program.
      if (!this.running) throw new Error(tx('本地引擎没能启动，详情见 {file}', { file: this.#log }));
      if (up) return;
      await sleep(500, undefined, { signal });
    }
    throw new Error(tx('本地引擎启动超时'));
  }

  /**
   * Asks first, forces after one second, and waits at most two more, so it returns after about
   * three seconds even if no exit has been reported.
   */
  async stop(): Promise<void> {
    this.#child.kill('SIGTERM');
    await Promise.race([this.exited, sleep(1000)]);
    this.kill();
    await Promise.race([this.exited, sleep(2000)]);
  }

  kill(): void {
    if (this.running) this.#child.kill('SIGKILL');
  }
}
