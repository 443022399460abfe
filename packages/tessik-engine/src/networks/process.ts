import { type ChildProcess, fork } from 'node:child_process';
import { freemem, totalmem } from 'node:os';
import { fileURLToPath } from 'node:url';
import { missingRuntime, refusal } from '../engine/index.ts';
import type { FromProgram, Task, TaskList, ToProgram, Watch } from './serve.ts';

interface Program {
  /** Ends with `serveNetworks`. */
  file: URL;
  /** How the system lists it. */
  title: string;
  /** The code of all refusals. */
  code: string;
  /** What is told when a task fails. */
  failed(message: string): Error;
  /** What is told when the process ends by itself. */
  died(reason: string): Error;
}

interface Running {
  child: ChildProcess;
  /** Gives what ended it. */
  ended: Promise<string>;
}

/** With less of the memory free than this, a process that is killed was in the system's way. */
const SHORT = 0.08;
const WATCH_MS = 500;
const IDLE_MS = 60_000;

/** What a task is refused with that was stopped because it took too long. */
export const ENDLESS = refusal(
  'network.endless',
  '这个模型算了太久也没有结果，已经停下',
  'The model took far too long without a result, and was stopped',
);

/** A network may never end: so long it may take for so much sound. */
export const patienceFor = (seconds: number): number => 1000 * Math.max(60, 30 * seconds);

/**
 * Runs networks, one task at a time: they block their process for seconds, and a broken one may end it. It begins with the
 * first task and stays for a while, so that the next one finds its network open. Only its end gives all memory back.
 */
export class NetworkProcess<Tasks extends TaskList> {
  private readonly program: Program;
  private readonly idleMs: number;
  private running: Running | undefined;
  private idle: NodeJS.Timeout | undefined;

  /** `idleMs` without work, and it ends. */
  constructor(program: Program, idleMs = IDLE_MS) {
    this.program = program;
    this.idleMs = idleMs;
  }

  /** The signal ends the process at once, and so does a task that takes longer than `limitMs`. */
  async ask<Name extends keyof Tasks & string>(
    name: Name,
    task: Task<Tasks, Name>,
    { signal, limitMs, progress, news }: Partial<Watch> & { signal: AbortSignal; limitMs?: number },
  ): Promise<Awaited<ReturnType<Tasks[Name]>>> {
    signal.throwIfAborted();
    clearTimeout(this.idle);
    this.running ??= this.start();
    const { child, ended } = this.running;
    const { promise: answered, resolve, reject } = Promise.withResolvers<Awaited<ReturnType<Tasks[Name]>>>();
    const hear = (message: FromProgram) => {
      if ('progress' in message) progress?.(message.progress);
      else if ('news' in message) news?.(message.news);
      else if ('outcome' in message) resolve(message.outcome as Awaited<ReturnType<Tasks[Name]>>);
      else reject(this.fault(message.error, message.code));
    };
    const kill = () => void child.kill('SIGKILL');
    let leastFree = 1;
    const watching = setInterval(() => {
      leastFree = Math.min(leastFree, freemem() / totalmem());
    }, WATCH_MS);
    const limit = limitMs === undefined ? undefined : setTimeout(() => reject(ENDLESS), limitMs);
    signal.addEventListener('abort', kill);
    child.on('message', hear);
    child.send({ name, task } satisfies ToProgram, (error) => error && reject(error));
    try {
      const died = ended.then((reason) => {
        if (reason === 'SIGKILL' && leastFree < SHORT) throw this.noMemory();
        throw this.program.died(reason);
      });
      const outcome = await Promise.race([answered, died]);
      this.idle = setTimeout(() => void this.stop(), this.idleMs);
      this.idle.unref();
      return outcome;
    } catch (error) {
      // Its files can be removed only then.
      await this.stop();
      signal.throwIfAborted();
      throw error;
    } finally {
      clearInterval(watching);
      clearTimeout(limit);
      signal.removeEventListener('abort', kill);
      child.off('message', hear);
    }
  }

  /** Resolves when it has ended. */
  async stop(): Promise<void> {
    clearTimeout(this.idle);
    const { running } = this;
    this.running = undefined;
    running?.child.kill('SIGKILL');
    await running?.ended;
  }

  private start(): Running {
    const { file, title } = this.program;
    const child = fork(fileURLToPath(file), {
      execArgv: [`--title=${title}`],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    const kill = () => void child.kill('SIGKILL');
    process.on('exit', kill);
    const { promise: ended, resolve } = Promise.withResolvers<string>();
    const end = (reason: string) => {
      process.off('exit', kill);
      if (this.running?.child === child) this.running = undefined;
      resolve(reason);
    };
    child.once('exit', (code, killed) => end(killed ?? String(code)));
    child.once('error', (error) => end(error.message));
    return { child, ended };
  }

  private noMemory(): Error {
    return refusal(
      this.program.code,
      '内存不够，这个模型跑不下来：关掉一些程序，或者换小一点的模型',
      'There is not enough memory for this model: close some programs, or take a smaller one',
    );
  }

  private fault(message: string, code?: string): Error {
    if (/bad.?alloc|out of memory|failed to allocate/i.test(message)) return this.noMemory();
    const missing = missingRuntime();
    if (message === missing?.message) return missing;
    // The system's own faults have texts of their own.
    if (code && /^E[A-Z]+$/.test(code)) return Object.assign(new Error(message), { code });
    return this.program.failed(message);
  }
}
