import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import type { KernelInfo, KernelMessage } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { ownGroup, userEnvironment } from '../commands/index.ts';
import { gatherStreams } from './streams.ts';

export interface KernelProgram {
  python: string;
  script: string;
  folder: string;
}

type Line = KernelMessage | ({ type: 'ready' } & KernelInfo);

/** How long a program that has left the kernel's group may keep its output open. */
const LINGER_MS = 500;
const KEPT_ERRORS = 4000;

const isWindows = process.platform === 'win32';

/** One Python process that runs cells, from before it is found until it has ended. */
export class Kernel {
  readonly ready: Promise<KernelInfo>;
  /** Resolves once `dead` has been told, or when no process came to be. */
  readonly ended: Promise<void>;
  readonly #tell: (message: KernelMessage) => void;
  readonly #readiness = Promise.withResolvers<KernelInfo>();
  /** The ids of the runs that are not done, in their order. */
  readonly #runs: unknown[] = [];
  #lastRun: unknown = null;
  #child: ChildProcessWithoutNullStreams | undefined;
  #kill: (() => void) | undefined;
  #isReady = false;
  #isStopped = false;
  #partialLine = '';

  constructor(program: Promise<KernelProgram>, tell: (message: KernelMessage) => void) {
    this.#tell = gatherStreams(tell);
    this.ready = this.#readiness.promise;
    this.ended = program.then((found) => this.#run(found)).catch(this.#readiness.reject);
  }

  async execute(id: unknown, code: string): Promise<void> {
    await this.ready;
    this.#runs.push(id);
    this.#child?.stdin.write(`${JSON.stringify({ id, code })}\n`);
  }

  interrupt(): void {
    // Until it is ready, the signal would end it.
    if (!this.#isReady) return;
    // Windows has no signals for other programs. Elsewhere one also ends what waits for the system.
    if (isWindows) this.#child?.stdin.write(`${JSON.stringify({ interrupt: true })}\n`);
    else this.#child?.kill('SIGINT');
  }

  /** Ends it with all that it has started. */
  stop(): void {
    this.#isStopped = true;
    this.#kill?.();
  }

  async #run({ python, script, folder }: KernelProgram): Promise<void> {
    if (this.#isStopped) throw new Error(tx('内核已经关闭'));
    const { child, kill } = ownGroup((mark) =>
      spawn(python, ['-u', script], {
        cwd: folder,
        env: { ...userEnvironment(), PYTHONUNBUFFERED: '1', PYTHONIOENCODING: 'utf-8', MPLBACKEND: 'Agg', ...mark },
        detached: !isWindows,
        windowsHide: true,
      }),
    );
    this.#child = child;
    this.#kill = kill;
    let errors = '';
    child.on('error', this.#readiness.reject);
    child.stdin.on('error', () => {});
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => this.#read(chunk));
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errors = (errors + text).slice(-KEPT_ERRORS);
      this.#tell(this.#stream('stderr', text));
    });
    child.on('exit', () => {
      this.#kill?.();
      setTimeout(() => [child.stdout, child.stderr].map((stream) => stream.destroy()), LINGER_MS).unref();
    });
    const code = await new Promise<number | null>((resolve) => child.on('close', resolve));
    const reason = errors.trim().split('\n').at(-1) || tx('Python 退出了（{code}）', { code: String(code) });
    this.#readiness.reject(new Error(reason));
    this.#tell({ type: 'dead', code });
  }

  #stream(name: 'stdout' | 'stderr', text: string): KernelMessage {
    return { type: 'stream', id: this.#runs[0] ?? this.#lastRun, name, text };
  }

  #parse(line: string): Line {
    try {
      const message = JSON.parse(line);
      if (typeof message.type === 'string') return message;
    } catch {}
    return this.#stream('stdout', `${line}\n`);
  }

  #read(chunk: string): void {
    const lines = chunk.split('\n');
    lines[0] = this.#partialLine + lines[0];
    this.#partialLine = lines.pop() ?? '';
    for (const line of lines.filter((text) => text.trim())) {
      const message = this.#parse(line);
      if (message.type === 'done') this.#lastRun = this.#runs.shift();
      if (message.type === 'ready') {
        this.#isReady = true;
        this.#readiness.resolve({ version: message.version, executable: message.executable });
      } else this.#tell(message);
    }
  }
}
