import { fork } from 'node:child_process';
import { freemem, totalmem } from 'node:os';
import { fileURLToPath } from 'node:url';
import { missingRuntime, refusal } from '../engine/index.ts';
import type { FromSeparator, ToSeparator } from './separator.ts';
import type { Tasks } from './tasks.ts';

type Outcome<Name extends keyof Tasks> = Awaited<ReturnType<Tasks[Name]>>;

interface Watch {
  signal: AbortSignal;
  progress?(fraction: number): void;
  news?(news: unknown): void;
}

/** With less of the memory free than this, a process that is killed was in the system's way. */
const SHORT = 0.08;
const WATCH_MS = 500;

export const FAILED = 'separate.failed';

const noMemory = () =>
  refusal(
    FAILED,
    '内存不够，这个模型跑不下来：关掉一些程序，或者换小一点的模型',
    'There is not enough memory for this model: close some programs, or take a smaller one',
  );

function fault(message: string, code?: string): Error {
  if (/bad.?alloc|out of memory|failed to allocate/i.test(message)) return noMemory();
  const missing = missingRuntime();
  if (message === missing?.message) return missing;
  // The system's own faults have texts of their own.
  if (code && /^E[A-Z]+$/.test(code)) return Object.assign(new Error(message), { code });
  return refusal(FAILED, `分离失败：${message}`, `The separation failed: ${message}`);
}

/** Does a task in a process of its own. That gives all its memory back, and ends at once when the task is cancelled. */
export async function inOwnProcess<Name extends keyof Tasks>(
  name: Name,
  task: Parameters<Tasks[Name]>[0],
  { signal, progress, news }: Watch,
): Promise<Outcome<Name>> {
  signal.throwIfAborted();
  const program = fileURLToPath(new URL('./separator.ts', import.meta.url));
  const child = fork(program, {
    execArgv: ['--title=Lumivane Separation'],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  const stop = () => void child.kill('SIGKILL');
  signal.addEventListener('abort', stop);
  process.on('exit', stop);
  let leastFree = 1;
  const watching = setInterval(() => {
    leastFree = Math.min(leastFree, freemem() / totalmem());
  }, WATCH_MS);
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()).once('error', () => resolve()));
  try {
    return await new Promise<Outcome<Name>>((resolve, reject) => {
      child.on('message', (message: FromSeparator) => {
        if ('progress' in message) progress?.(message.progress);
        else if ('news' in message) news?.(message.news);
        else if ('outcome' in message) resolve(message.outcome as Outcome<Name>);
        else reject(fault(message.error, message.code));
      });
      child.on('error', reject);
      child.on('exit', (code, killed) => {
        if (killed === 'SIGKILL' && leastFree < SHORT) reject(noMemory());
        else
          reject(
            refusal(
              FAILED,
              `分离失败：它的进程意外结束了（${killed ?? code}）`,
              `The separation failed: its process has ended (${killed ?? code})`,
            ),
          );
      });
      child.send({ name, task } as ToSeparator, (error) => error && reject(error));
    });
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    clearInterval(watching);
    signal.removeEventListener('abort', stop);
    process.off('exit', stop);
    stop();
    // Its files can be removed only then.
    await ended;
  }
}
