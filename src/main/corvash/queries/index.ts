// Children that are started for one answer. None of them fails its caller, or outlives its time limit.
import { type ChildProcess, spawn } from 'node:child_process';
import { releaseGroup, startGroup } from '../../reaper/index.ts';
import { winHide } from '../environment/index.ts';
import { stopChild } from '../processes/index.ts';
import { createLineSplitter, createRpc, type Rpc } from '../streams/index.ts';

export interface QueryOptions {
  /** The child's whole environment, from `shellEnv`. */
  env: NodeJS.ProcessEnv;
  timeout: number;
  cwd?: string;
  /** Characters kept of each stream. */
  maxOutput?: number;
}

export interface RunResult {
  /** It started, and ended in time with the code 0. */
  ok: boolean;
  stdout: string;
  stderr: string;
}

const MAX_OUTPUT = 256 * 1024;
/** For how long what a program has left running may keep its output open. */
const LINGER_MS = 300;

function start(file: string, args: string[], { env, cwd }: QueryOptions, stdio: ('pipe' | 'ignore')[]) {
  try {
    const options = { env, cwd, stdio, detached: process.platform !== 'win32', ...winHide() };
    return startGroup(() => spawn(file, args, options));
  } catch {
    return undefined;
  }
}

const closePipes = (child: ChildProcess) => {
  for (const pipe of child.stdio) pipe?.destroy();
};

/** Runs a program directly, without input. What it had printed before a failure is part of the result. */
export async function runProgram(file: string, args: string[], options: QueryOptions): Promise<RunResult> {
  const output = { stdout: '', stderr: '' };
  const child = start(file, args, options, ['ignore', 'pipe', 'pipe']);
  if (!child) return { ok: false, ...output };
  for (const stream of ['stdout', 'stderr'] as const) {
    child[stream]?.setEncoding('utf8').on('data', (text: string) => {
      output[stream] += text.slice(0, (options.maxOutput ?? MAX_OUTPUT) - output[stream].length);
    });
  }
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  // An interactive shell ignores a request to end, so the timer itself settles.
  let timer = setTimeout(() => {
    stopChild(child);
    resolve();
  }, options.timeout);
  child.on('error', () => resolve()).on('close', () => resolve());
  child.on('exit', () => {
    clearTimeout(timer);
    timer = setTimeout(resolve, LINGER_MS).unref();
  });
  await ended;
  clearTimeout(timer);
  closePipes(child);
  releaseGroup(child);
  return { ok: child.exitCode === 0, ...output };
}

/** Starts a JSON-RPC server for one exchange and kills it afterwards. Any failure gives nothing. */
export async function queryServer<Result>(
  file: string,
  args: string[],
  options: QueryOptions & { jsonrpc?: boolean },
  exchange: (rpc: Rpc) => Promise<Result>,
): Promise<Result | undefined> {
  const child = start(file, args, options, ['pipe', 'pipe', 'ignore']);
  if (!child) return undefined;
  const rpc = createRpc((line) => child.stdin?.write(line), options);
  const { promise: givenUp, resolve } = Promise.withResolvers<undefined>();
  const giveUp = () => resolve(undefined);
  const timer = setTimeout(giveUp, options.timeout).unref();
  child.on('error', giveUp).on('close', () => rpc.close());
  child.stdin?.on('error', () => {});
  child.stdout?.setEncoding('utf8').on('data', createLineSplitter(rpc.feed).push);
  const result = await Promise.race([exchange(rpc).catch(() => undefined), givenUp]);
  clearTimeout(timer);
  rpc.close();
  stopChild(child);
  closePipes(child);
  releaseGroup(child);
  return result;
}

/** How the application introduces itself in a handshake. */
export const clientInfo = (version: string) => ({ name: 'lumivane', title: 'Lumivane', version });

/** The name of a subscription, unless it could be something more personal. */
export const safePlan = (value: unknown): string | undefined =>
  typeof value === 'string' ? /^[A-Za-z0-9 _.+-]{1,24}$/.exec(value.trim())?.[0] : undefined;
