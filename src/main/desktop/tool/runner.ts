/*
 * Starts one process for each command and turns its outcome into an envelope: the tool's own
 * answer, or a failure with a code. `createAd` settles the environment and the start of the
 * command line once; each `run` then spawns, collects both outputs and waits for the end before it
 * judges them. Timeout, abort and oversized output share one way of stopping, first by request and
 * then by force.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { promisify } from 'node:util';
import { AD_PROTOCOL, type AdEnvelope, type AdRunOpts, adFailure, NOT_DELIVERED } from '@lumivane/ai/desktop';
import { releaseGroup, startGroup } from '../../reaper/index.ts';
import { programCommand } from '../paths.ts';
import { parseEnvelope } from './envelope.ts';

export interface AdConfig {
  /** `agent-desktop`. */
  bin: string;
  /** On macOS the program through which it starts, so that the system asks for rights in the right name. */
  launcher?: string | null;
  /** Undefined removes a variable. */
  env?: Record<string, string | undefined>;
}

export interface Ad {
  run(args: string[], options?: AdRunOpts): Promise<AdEnvelope>;
}

/**
 * A command that writes more is stopped, and what it wrote is not parsed.
 */
const MOST_OUTPUT = 48 * 1024 * 1024;
const MOST_ERROR = 8000;
/**
 * Milliseconds between asking a process to end and killing it.
 */
const PATIENCE = 2000;
/** A tool session that the user has opened in a shell must not become ours. */
const FOREIGN = ['AGENT_DESKTOP_SESSION', 'AGENT_DESKTOP_AGENT_ID'];
const TWO_WORDS = ['session', 'cursor-overlay'];

/**
 * The name serves failures and messages only. `['session', '--x', 'start']` gives `session start`,
 * `['batch', '[]']` gives `batch`, and flags alone give `unknown`.
 */
function commandName(args: string[]): string {
  const words = args.filter((arg) => !arg.startsWith('-'));
  return words.slice(0, TWO_WORDS.includes(args[0] ?? '') ? 2 : 1).join(' ') || 'unknown';
}

/** The processes that one has started. */
async function childrenOf(pid: number): Promise<number[]> {
  if (process.platform === 'win32') return [];
  // The `=` signs suppress the header. An empty last line becomes 0 and is dropped below.
  const { stdout } = await promisify(execFile)('ps', ['-A', '-o', 'pid=,ppid='], { timeout: 1000 });
  return stdout.split('\n').flatMap((line) => {
    const [child, parent] = line.trim().split(/\s+/).map(Number);
    return child && parent === pid ? [child] : [];
  });
}

/** Ends a process that doesn't end when asked, and behind a launcher the tool itself, which would go on pressing. */
async function kill(child: ChildProcess, hasLauncher: boolean): Promise<void> {
  // The children are looked up before the launcher dies, since afterwards they have another
  // parent. If `ps` fails, the launcher is still killed.
  const tools = hasLauncher && child.pid ? await childrenOf(child.pid).catch(() => []) : [];
  // It may have ended while `ps` was running.
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  for (const pid of tools) {
    try {
      process.kill(pid, 'SIGKILL');
    } catch {
      // It has ended by itself.
    }
  }
}

interface Stop {
  code: string;
  message: string;
  details?: { kind: string };
}

/** Runs `agent-desktop`, one process for each command. */
export function createAd({ bin, launcher, env: changes = {} }: AdConfig): Ad {
  const env: NodeJS.ProcessEnv = { ...process.env, ...changes };
  // A foreign session variable stays only when the configuration itself gives it a value that
  // isn't empty.
  for (const [name, value] of Object.entries(env))
    if (value === undefined || (FOREIGN.includes(name) && !changes[name])) delete env[name];
  const start = [...(launcher ? [launcher, 'run', '--'] : []), ...programCommand(bin)];

  async function run(args: string[], { timeoutMs = 30_000, signal, session, headed }: AdRunOpts = {}) {
    const name = commandName(args);
    if (signal?.aborted) return adFailure(name, 'ABORTED', 'aborted before start', NOT_DELIVERED);
    // Options for the tool come before the command: with session `s` and `headed` the line ends in
    // `--session s --headed batch []`.
    const [program = '', ...line] = [
      ...start,
      ...(session ? ['--session', session] : []),
      ...(headed ? ['--headed'] : []),
      ...args,
    ];
    let child: ChildProcess;
    try {
      // Should the application crash, nothing more is pressed.
      child = startGroup(() =>
        spawn(program, line, {
          env,
          stdio: ['ignore', 'pipe', 'pipe'],
          windowsHide: true,
          detached: process.platform !== 'win32',
        }),
      );
    } catch (error) {
      return adFailure(name, 'NOT_INSTALLED', (error as Error).message, NOT_DELIVERED);
    }

    const ended = Promise.withResolvers<{ status: number | null }>();
    const output: Buffer[] = [];
    let size = 0;
    let said = '';
    let stopped: Stop | undefined;
    let failure: Error | undefined;
    let killing: NodeJS.Timeout | undefined;

    function stop(reason: Stop): void {
      // The first reason stays: an abort after a timeout changes nothing, and neither does a
      // timeout after the process has exited.
      if (stopped || child.exitCode !== null || child.signalCode !== null) return;
      stopped = reason;
      child.kill();
      killing = setTimeout(() => void kill(child, Boolean(launcher)), PATIENCE);
    }
    const onAbort = () => stop({ code: 'ABORTED', message: 'aborted' });
    const timer = setTimeout(() => {
      const message = `agent-desktop ${name} did not answer within ${timeoutMs} ms`;
      stop({ code: 'TIMEOUT', message, details: { kind: 'process_timeout' } });
    }, timeoutMs);
    signal?.addEventListener('abort', onAbort);

    child.stdout!.on('data', (part: Buffer) => {
      // Parts beyond the limit are counted but not kept.
      size += part.length;
      if (size > MOST_OUTPUT) stop({ code: 'BAD_OUTPUT', message: `output larger than ${MOST_OUTPUT} bytes` });
      else output.push(part);
    });
    child.stderr!.setEncoding('utf8').on('data', (text: string) => {
      if (said.length < MOST_ERROR) said += text;
    });
    child.on('error', (error) => {
      failure = error;
      // Nothing closes that has never started.
      if (!child.pid) ended.resolve({ status: null });
    });
    // `close` comes after both pipes have ended, unlike `exit`, so no output is missing.
    child.on('close', (status) => ended.resolve({ status }));

    const { status } = await ended.promise;
    releaseGroup(child);
    clearTimeout(timer);
    clearTimeout(killing);
    signal?.removeEventListener('abort', onAbort);
    const tail = said.replace(/\s+/g, ' ').trim().slice(-400);
    if (failure) return adFailure(name, 'NOT_INSTALLED', failure.message, NOT_DELIVERED);
    // This comes before parsing, so a stopped command never passes for an answered one. It isn't
    // marked as undelivered, because it may already have acted.
    if (stopped) return adFailure(name, stopped.code, stopped.message, undefined, stopped.details);
    // Joined before decoding, or a character split between two parts would break.
    const text = Buffer.concat(output).toString();
    const envelope = parseEnvelope(text);
    // Shells and launchers exit with 127 for a program not found and 126 for one that can't be
    // run. An envelope counts more than the exit code.
    if (!envelope && (status === 127 || status === 126))
      return adFailure(name, 'NOT_INSTALLED', tail || `exit ${status}`, NOT_DELIVERED);
    if (!envelope) {
      // Exit code 3 with `boom` on standard error and `hello` on output reads `exit 3: boom ·
      // hello`.
      const told = [`exit ${status ?? 'none'}`, tail].filter(Boolean).join(': ');
      return adFailure(name, 'BAD_OUTPUT', [told, text.trim().slice(0, 200)].filter(Boolean).join(' · '));
    }
    // Even a successful answer is turned down when its version isn't exactly the expected one.
    if (envelope.version !== AD_PROTOCOL)
      return adFailure(
        name,
        'PROTOCOL_MISMATCH',
        `agent-desktop protocol ${envelope.version}, expected ${AD_PROTOCOL}`,
      );
    return envelope;
  }

  return { run };
}
