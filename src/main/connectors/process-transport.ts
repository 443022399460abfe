import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ServerRecord } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { type JSONRPCMessage, JSONRPCMessageSchema } from '@modelcontextprotocol/sdk/types.js';
import spawn from 'cross-spawn';
import { commandEnvironment, learnUserPath, ownGroup, programFile, requireFolder } from '../commands/index.ts';
import { MAX_MESSAGE_BYTES } from './results.ts';

/** Some servers log to the wrong stream; one that does nothing else is broken. */
const MAX_STRAY_LINES = 20_000;
const ERROR_TAIL = 4000;
const GRACE_MS = 1000;
const LINE_FEED = 10;

/**
 * A server on the standard streams of a child. Unlike the library's transport it gives the child a process group, so
 * that what `npx`, a shell or the server has started ends with it, and with the application.
 */
export class ProcessTransport implements Transport {
  onmessage?: Transport['onmessage'];
  onclose?: () => void;
  /** The end of what it wrote to its error output. */
  stderrTail = '';
  flooded = false;
  readonly #server: ServerRecord;
  #running?: { child: ChildProcess; kill(): void; closed: Promise<void> };
  #pieces: Buffer[] = [];
  #bytes = 0;
  #strayLines = 0;

  constructor(server: ServerRecord) {
    this.#server = server;
  }

  async start(): Promise<void> {
    const { command = '', args = [], env, cwd } = this.#server;
    if (cwd) requireFolder(cwd);
    const detached = process.platform !== 'win32';
    await learnUserPath();
    const options = { cwd, env: { ...commandEnvironment(), ...env }, detached, windowsHide: true };
    const program = programFile(command, options.env);
    const { child, kill } = ownGroup((mark) => spawn(program, args, { ...options, env: { ...options.env, ...mark } }));
    const closed = new Promise<void>((resolve) => child.once('close', () => resolve()));
    this.#running = { child, kill, closed };
    void closed.then(() => this.onclose?.());
    child.on('error', () => {});
    child.once('exit', () => {
      kill();
      // A process that has left the group may hold the streams open.
      setTimeout(() => {
        child.stdout?.destroy();
        child.stderr?.destroy();
      }, GRACE_MS).unref();
    });
    child.stdin?.on('error', () => {});
    child.stdout?.on('data', (chunk: Buffer) => this.#read(chunk));
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.stderrTail = (this.stderrTail + text).slice(-ERROR_TAIL);
    });
    await once(child, 'spawn').catch((error) => {
      throw error.code === 'ENOENT' ? new Error(tx('找不到命令：{command}', { command })) : error;
    });
  }

  #read(chunk: Buffer): void {
    let from = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, from)) {
      this.#take(Buffer.concat([...this.#pieces.splice(0), chunk.subarray(from, end)]).toString());
      from = end + 1;
    }
    this.#pieces.push(chunk.subarray(from));
    this.#bytes += chunk.length;
    // Answers pile up for one that keeps asking and never reads.
    const unread = this.#running?.child.stdin?.writableLength ?? 0;
    if (Math.max(this.#bytes, unread) <= MAX_MESSAGE_BYTES && this.#strayLines <= MAX_STRAY_LINES) return;
    this.flooded = true;
    this.#pieces = [];
    this.#running?.child.stdout?.destroy();
    this.#running?.kill();
  }

  #take(line: string): void {
    const message = line.includes('"jsonrpc"') && JSONRPCMessageSchema.safeParse(parseJson(line)).data;
    if (!message) return void this.#strayLines++;
    this.#bytes = 0;
    this.#strayLines = 0;
    this.onmessage?.(message);
  }

  async send(message: JSONRPCMessage): Promise<void> {
    this.#running?.child.stdin?.write(`${JSON.stringify(message)}\n`);
  }

  /** Ends its input, then asks it to end, then kills it. */
  async close(): Promise<void> {
    if (!this.#running) return;
    const { child, kill, closed } = this.#running;
    for (const step of [() => child.stdin?.end(), () => process.platform !== 'win32' && child.kill(), kill]) {
      step();
      await Promise.race([closed, sleep(GRACE_MS, undefined, { ref: false })]);
    }
  }
}
