import type { KernelMessage, KernelOutput } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { createStore } from 'zustand';
import { cleanErrorText } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import type { EditedSource } from '../source-editing/index.ts';
import { changeCell } from './edits.ts';
import { joined, type Notebook, type OutputFile } from './notebook-file.ts';

type Kernels = NonNullable<Platform['kernel']>;

export interface RunnerState {
  /** The ids of the cells that wait, after that of the one that runs. */
  queue: string[];
  /** Python's, while this window knows of a kernel. */
  version?: string;
  failure?: string;
}

/** How much of one stretch of printed text is kept, in characters; and how many outputs of one run. */
const LONGEST_STREAM = 200_000;
const MOST_OUTPUTS = 1000;
const GATHER_MS = 80;

/** Figures are shown in place anyway, and Python itself knows no such line. */
const PLOT_SETTING = /^%(?:matplotlib|config InlineBackend)\b.*/gm;

function withOutput(outputs: OutputFile[], message: KernelOutput): OutputFile[] {
  const last = outputs.at(-1);
  if (message.type === 'stream') {
    const continues = last?.output_type === 'stream' && last.name === message.name;
    const all = (continues ? joined(last.text) : '') + message.text;
    const text = all.length > LONGEST_STREAM ? `…\n${all.slice(-LONGEST_STREAM)}` : all;
    return [...(continues ? outputs.slice(0, -1) : outputs), { name: message.name, output_type: 'stream', text }];
  }
  if (message.type === 'error') {
    const { ename, evalue, traceback } = message;
    return [...outputs, { ename, evalue, output_type: 'error', traceback }];
  }
  const count = message.type === 'execute_result' && { execution_count: null };
  return [...outputs, { data: message.data, ...count, metadata: {}, output_type: message.type }];
}

const runners = new WeakMap<EditedSource<Notebook>, Runner>();

/** Runs a notebook's cells one after another and writes their outputs into it, also while no view shows it. */
export class Runner {
  readonly store = createStore<RunnerState>(() => ({ queue: [] }));
  readonly #source: EditedSource<Notebook>;
  /** The kernel's name. */
  #key: string;
  readonly #kernels: Kernels;
  /** The latest run. Threads and programs that it has started may print after its end. */
  #run: { id: string; cell: string; end(ok: boolean): void } | undefined;
  #isHandedOver = false;
  #isWorking = false;
  #isEnding = false;
  #ended: Promise<unknown> = Promise.resolve();
  #gathered: KernelOutput[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  static of(source: EditedSource<Notebook>, kernels: Kernels): Runner {
    const runner = runners.get(source) ?? new Runner(source, kernels);
    runners.set(source, runner);
    return runner;
  }

  private constructor(source: EditedSource<Notebook>, kernels: Kernels) {
    this.#source = source;
    this.#kernels = kernels;
    this.#key = source.key;
    // The kernel may hear of a new path before or after this window does.
    const isOwn = (message: KernelMessage) => 'id' in message && this.#run !== undefined && message.id === this.#run.id;
    kernels.on((key, message) => (key === this.#key || isOwn(message)) && this.#receive(message));
    source.vault.subscribe(() => this.#follow());
  }

  /** The kernel stays with its notebook. Once that is deleted, nobody could reach it. */
  #follow(): void {
    const { vault, key, set, path } = this.#source;
    const former = this.#key;
    if (key !== former) {
      this.#key = key;
      this.#ended = this.#ended.then(() => this.#kernels.move(former, key)).catch((error) => this.#fail(error));
    }
    const isThere = vault.sets.get(set)?.sources.some((source) => source.path === path);
    if (!isThere && this.store.getState().version) this.shutdown();
  }

  get #queue(): string[] {
    return this.store.getState().queue;
  }

  run(cells: string[]): void {
    this.store.setState({ queue: [...new Set([...this.#queue, ...cells])], failure: undefined });
    if (!this.#isWorking) void this.#work();
  }

  /** Stops the cell that runs, and drops those that wait. */
  interrupt(): void {
    this.store.setState({ queue: this.#isHandedOver ? this.#queue.slice(0, 1) : [] });
    this.#kernels.interrupt(this.#key).catch((error) => this.#fail(error));
  }

  restart(): void {
    const key = this.#key;
    this.#end(async () => this.store.setState({ version: (await this.#kernels.restart(key)).version }));
  }

  shutdown(): void {
    const key = this.#key;
    this.#end(() => this.#kernels.shutdown(key));
  }

  #end(request: () => Promise<unknown>): void {
    this.store.setState({ queue: [], version: undefined, failure: undefined });
    this.#ended = this.#ended.then(async () => {
      this.#isEnding = true;
      await request().catch((error) => this.#fail(error));
      this.#isEnding = false;
    });
  }

  #fail(error: unknown): void {
    this.store.setState({ queue: [], failure: cleanErrorText(error) });
  }

  async #work(): Promise<void> {
    this.#isWorking = true;
    const release = this.#source.hold();
    for (let cell = this.#queue[0]; cell !== undefined; cell = this.#queue[0])
      await this.#execute(cell).catch((error) => this.#isEnding || this.#fail(error));
    this.#isWorking = false;
    release();
  }

  async #execute(cell: string): Promise<void> {
    await this.#ended;
    this.store.setState({ version: (await this.#kernels.start(this.#key)).version });
    if (this.#queue[0] !== cell) return;
    const code =
      this.#source.value?.cells.find(({ id, cell_type }) => id === cell && cell_type === 'code')?.source ?? '';
    const { promise: ended, resolve: end } = Promise.withResolvers<boolean>();
    this.#show();
    this.#run = { id: crypto.randomUUID(), cell, end };
    this.#source.update(changeCell(cell, () => ({ outputs: [], execution_count: null })));
    this.#isHandedOver = true;
    try {
      await this.#ended;
      if (code.trim()) await this.#kernels.execute(this.#key, this.#run.id, code.replace(PLOT_SETTING, ''));
      else end(true);
      // What comes after a cell that failed would build on it.
      const ok = await ended;
      if (!this.#isEnding) this.store.setState({ queue: ok ? this.#queue.filter((id) => id !== cell) : [] });
    } finally {
      this.#isHandedOver = false;
      void this.#source.save();
    }
  }

  #receive(message: KernelMessage): void {
    const run = this.#run;
    if (message.type === 'dead') {
      const failure = tx('内核意外结束了，变量都已清空。再运行单元格会启动新的内核。');
      if (!this.#isEnding) this.store.setState({ version: undefined, ...(this.#isHandedOver && { failure }) });
      run?.end(false);
    } else if (!run || message.id !== run.id) return;
    else if (message.type === 'done') {
      this.#show();
      const counted = (output: OutputFile) =>
        output.output_type === 'execute_result' ? { ...output, execution_count: message.count } : output;
      this.#source.update(
        changeCell(run.cell, ({ outputs }) => ({ execution_count: message.count, outputs: outputs.map(counted) })),
      );
      run.end(message.ok);
    } else {
      this.#gathered.push(message);
      this.#timer ??= setTimeout(() => this.#show(), GATHER_MS);
    }
  }

  #show(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const messages = this.#gathered.splice(0);
    if (!this.#run || messages.length === 0) return;
    const add = (outputs: OutputFile[], message: KernelOutput) => withOutput(outputs, message).slice(-MOST_OUTPUTS);
    this.#source.update(changeCell(this.#run.cell, ({ outputs }) => ({ outputs: messages.reduce(add, outputs) })));
  }
}
