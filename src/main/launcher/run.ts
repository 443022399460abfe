import { launch } from './launch.ts';
import type { ProgramOptions } from './messages.ts';

export interface Limits {
  input?: string | Uint8Array;
  /** Of the output, what comes after is dropped. */
  maxBytes?: number;
  /** In milliseconds. */
  timeout?: number;
  signal?: AbortSignal;
}

export interface Outcome {
  /** The program's own, or 1 when a signal has ended it. */
  code: number;
  out: Buffer;
  err: string;
  truncated: boolean;
  /** Ended by the time-out or the signal: the output is incomplete. */
  killed?: boolean;
}

const MAX_BYTES = 256 * 2 ** 20;
const MAX_ERROR_LENGTH = 4000;

/** Runs a program to its end. Rejects when it can't be started. */
export async function run(program: string, args: string[], options: ProgramOptions & Limits): Promise<Outcome> {
  const { cwd, env, input, maxBytes = MAX_BYTES, timeout, signal } = options;
  const child = await launch(program, args, { cwd, env });
  const chunks: Buffer[] = [];
  let size = 0;
  let err = '';
  let killed = false;

  function kill(): void {
    killed = true;
    child.kill('SIGKILL');
    // Whatever else holds the pipes must not hold up the end.
    child.stdout.destroy();
    child.stderr.destroy();
  }
  const timer = timeout && setTimeout(kill, timeout);
  signal?.addEventListener('abort', kill);
  if (signal?.aborted) kill();

  child.stdout.on('data', (chunk: Buffer) => {
    if (size < maxBytes) chunks.push(chunk.subarray(0, maxBytes - size));
    size += chunk.length;
  });
  child.stderr.setEncoding('utf8').on('data', (piece: string) => {
    if (err.length < MAX_ERROR_LENGTH) err += piece;
  });
  child.stdin.on('error', () => {}).end(input);
  const { code } = await child.closed;
  clearTimeout(timer || undefined);
  signal?.removeEventListener('abort', kill);
  const output = { out: Buffer.concat(chunks), err, truncated: size > maxBytes };
  return killed ? { ...output, code: 1, killed } : { ...output, code: code ?? 1 };
}
