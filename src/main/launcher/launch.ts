// To start a program, the system copies the page tables of the process that asks for it, which stops a large one for up
// to 30 ms. So a small process starts them in place of the application.
import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { getCompileCacheDir } from 'node:module';
import type { Socket } from 'node:net';
import { Readable, Writable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { NO_PROGRAMS_FROM_FOLDER } from '@lumivane/runtime';
import { releaseGroup, startGroup } from '../reaper/index.ts';
import { type Ending, listen, type News, type Order, type Pipe, type ProgramOptions, tell } from './messages.ts';

type Send = (order: Order, bytes?: Uint8Array, sent?: (error?: Error | null) => void) => void;
type Hear = (news: News, bytes: Buffer) => void;

interface Launcher {
  process: ChildProcessByStdio<Writable, Readable, null>;
  /** Hear the news of each program, by its number. */
  listeners: Map<number, Hear>;
  /** Questions that it has yet to answer. */
  dueAnswers: number;
  /** Runs while any is due. */
  watch?: NodeJS.Timeout;
}

const ENTRY = fileURLToPath(new URL('./program.ts', import.meta.url));
const LOST = 'The launcher has ended';
const TRIES = 3;
const LOOK_MS = 5000;
/**
 * So many looks in a row must find it without an answer and without a sign of life before it counts as hung. Where
 * there are no such signs, a busy computer needs the longer time.
 */
const LOOKS = process.platform === 'linux' ? 4 : 24;
/** Longer ones would be put together from many chunks. */
const PIECE = 65_536;
const NOTHING = Buffer.alloc(0);

let running: Launcher | undefined;
let lastId = 0;

/** What it has started is in its process group, and ends with it. */
function lose(launcher: Launcher): void {
  if (running === launcher) running = undefined;
  clearInterval(launcher.watch);
  try {
    if (launcher.process.pid) process.kill(-launcher.process.pid, 'SIGKILL');
  } catch {}
  releaseGroup(launcher.process);
  for (const hear of launcher.listeners.values()) {
    hear({ type: 'failed', message: LOST }, NOTHING);
    hear({ type: 'exit', code: null, signal: 'SIGKILL' }, NOTHING);
    hear({ type: 'close', code: null, signal: 'SIGKILL' }, NOTHING);
  }
}

/** Changes each time that the process gets to run; a busy computer may show no more of it for long. */
function signOfLife(pid: number | undefined): string {
  try {
    return String(readFileSync(`/proc/${pid}/status`, 'latin1').match(/ctxt_switches:\s*\d+/g));
  } catch {
    return '';
  }
}

/**
 * Replaces a launcher that hangs, and would neither start nor end anything: one that was stopped, or that starts a
 * program in a folder on a dead network drive.
 */
function expectAnswer(launcher: Launcher): void {
  launcher.dueAnswers++;
  tell(launcher.process.stdin, 0, { do: 'answer' });
  if (launcher.watch) return;
  let looks = 0;
  let last: string | undefined;
  launcher.watch = setInterval(() => {
    const sign = signOfLife(launcher.process.pid);
    looks = sign === last ? looks + 1 : 1;
    last = sign;
    if (looks > LOOKS) lose(launcher);
  }, LOOK_MS).unref();
}

function answered(launcher: Launcher): void {
  if (--launcher.dueAnswers > 0) return;
  clearInterval(launcher.watch);
  launcher.watch = undefined;
}

function startLauncher(): Launcher {
  const env = { NODE_COMPILE_CACHE: getCompileCacheDir(), ...NO_PROGRAMS_FROM_FOLDER };
  const child = startGroup(() =>
    spawn(process.execPath, [ENTRY], {
      cwd: '/',
      env,
      detached: process.platform !== 'win32',
      windowsHide: true,
      stdio: ['pipe', 'pipe', 'inherit'],
    }),
  );
  const launcher: Launcher = { process: child, listeners: new Map(), dueAnswers: 0 };
  listen<News>(child.stdout, (id, news, bytes) => {
    if (news.type === 'answer') answered(launcher);
    else launcher.listeners.get(id)?.(news, bytes);
  });
  child.stdin.on('error', () => {});
  child.on('error', () => lose(launcher));
  // All that it had sent was heard.
  child.on('close', () => lose(launcher));
  return launcher;
}

/** Only while there are programs does it keep this process running. */
function hold({ process, listeners }: Launcher): void {
  for (const part of [process, process.stdin as Socket, process.stdout as Socket]) {
    if (listeners.size > 0) part.ref();
    else part.unref();
  }
}

/** `hear` wants all news of the program, in their order. */
function programOf(pid: number, send: Send) {
  const exited = Promise.withResolvers<Ending>();
  const closed = Promise.withResolvers<Ending>();
  const closes = (pipe: Pipe) => (error: Error | null, done: (error: Error | null) => void) => {
    // What was written before an `end` may still be on its way to the program.
    if (pipe !== 'stdin' || !stdin.writableFinished) send({ do: 'close', pipe });
    done(error);
  };
  const stdin: Writable = new Writable({
    write(bytes: Buffer, _, done) {
      let at = 0;
      for (; bytes.length - at > PIECE; at += PIECE) send({ do: 'write' }, bytes.subarray(at, at + PIECE));
      send({ do: 'write' }, bytes.subarray(at), done);
    },
    final(done) {
      send({ do: 'end' });
      done();
    },
    destroy: closes('stdin'),
  });
  const stdout = new Readable({ read() {}, destroy: closes('stdout') });
  const stderr = new Readable({ read() {}, destroy: closes('stderr') });

  async function close(ending: Ending): Promise<void> {
    const endOf = async (output: Readable) => {
      output.push(null);
      if (!output.closed) await once(output, 'close');
    };
    await Promise.all([stdout, stderr].map(endOf));
    closed.resolve(ending);
  }

  const hear: Hear = (news, bytes) => {
    if (news.type === 'output') (news.pipe === 'stdout' ? stdout : stderr).push(bytes);
    else if (news.type === 'exit') exited.resolve(news);
    else if (news.type === 'close') void close(news);
  };

  const program = {
    pid,
    stdin,
    stdout,
    stderr,
    exited: exited.promise,
    /** Settles when it has exited, and both outputs were read to their end or destroyed. */
    closed: closed.promise,
    kill: (signal: NodeJS.Signals = 'SIGTERM') => send({ do: 'kill', signal }),
  };
  return { program, hear };
}

export type LaunchedProgram = ReturnType<typeof programOf>['program'];

function attempt(program: string, args: string[], options: ProgramOptions): Promise<LaunchedProgram> {
  running ??= startLauncher();
  const launcher = running;
  const id = ++lastId;
  const send: Send = (order, bytes, sent) => {
    tell(launcher.process.stdin, id, order, bytes, sent);
    if (order.do === 'start' || order.do === 'kill') expectAnswer(launcher);
  };
  return new Promise((resolve, reject) => {
    let hear: Hear | undefined;
    function forget(): void {
      launcher.listeners.delete(id);
      hold(launcher);
    }
    launcher.listeners.set(id, (news, bytes) => {
      if (news.type === 'started') {
        const started = programOf(news.pid, send);
        hear = started.hear;
        resolve(started.program);
      } else if (news.type === 'failed') {
        if (!hear) forget();
        reject(Object.assign(new Error(news.message), { code: news.code }));
      } else {
        hear?.(news, bytes);
        if (news.type === 'close') forget();
      }
    });
    hold(launcher);
    send({ do: 'start', program, args, options });
  });
}

/** Starts a program without a shell. Rejects, as with `spawn`, when it can't be started. */
export async function launch(program: string, args: string[], options: ProgramOptions): Promise<LaunchedProgram> {
  for (let tries = 1; ; tries++) {
    try {
      return await attempt(program, args, options);
    } catch (error) {
      if ((error as Error).message !== LOST || tries === TRIES) throw error;
    }
  }
}
