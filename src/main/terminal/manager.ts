import { basename } from 'node:path';
import type { LeftTerminal, TermInfo } from '@lumivane/core/channels';
import type { IPty } from '@lydell/node-pty';
import { isShellBusy, startShell } from './shell.ts';

/** Characters of recent output that are held for a page that attaches. */
const KEEP = 256 * 1024;
/** Output comes in very small pieces, which would flood the page one by one. */
const BATCH_MS = 6;

export type TermEvent = { kind: 'data'; data: string; end: number } | { kind: 'exit'; code: number };

/** The package's types lack what closes the line itself. */
type Pty = IPty & { destroy(): void };

interface Terminal<Watcher> {
  info: TermInfo;
  pty: Pty;
  pending: string;
  timer?: NodeJS.Timeout;
  /** Something was typed since the last output. */
  awaitsEcho?: boolean;
  watchers: Set<Watcher>;
}

const clamp = (size: number, least: number, most: number) => Math.min(most, Math.max(least, Math.floor(size)));
const bounded = (cols: number, rows: number) => [clamp(cols, 2, 1000), clamp(rows, 1, 500)] as const;

const programIn = ({ pid, process }: IPty) => (isShellBusy(pid) ? basename(process) : undefined);

/** The terminals, each under a key that its page has chosen. */
export class TermManager<Watcher> {
  readonly #byKey = new Map<string, Terminal<Watcher>>();
  readonly #byId = new Map<number, Terminal<Watcher>>();
  readonly #tell: (watcher: Watcher, id: number, event: TermEvent) => void;
  #lastId = 0;

  constructor(tell: (watcher: Watcher, id: number, event: TermEvent) => void) {
    this.#tell = tell;
  }

  /** Attaches to the key's terminal while it runs, else starts one. */
  open(key: string, cwd: string | null, cols: number, rows: number, watcher?: Watcher): TermInfo {
    const terminal = this.#byKey.get(key);
    if (!terminal || terminal.info.exited) return this.restart(key, cwd, cols, rows, watcher);
    if (watcher) terminal.watchers.add(watcher);
    if (cols > 0 && rows > 0) this.resize(terminal.info.id, cols, rows);
    return { ...terminal.info };
  }

  restart(key: string, folder: string | null, cols: number, rows: number, watcher?: Watcher): TermInfo {
    this.close(key);
    const { cwd, pty, notice } = startShell(folder, ...bounded(Number(cols) || 80, Number(rows) || 24));
    const info: TermInfo = { id: ++this.#lastId, key, cwd, end: notice.length, buf: notice, exited: false };
    const terminal: Terminal<Watcher> = {
      info,
      pty: pty as Pty,
      pending: '',
      watchers: new Set(watcher ? [watcher] : []),
    };
    this.#byKey.set(key, terminal);
    this.#byId.set(info.id, terminal);
    pty.onData((data) => {
      info.buf += data;
      if (info.buf.length > KEEP * 1.25) info.buf = info.buf.slice(-KEEP);
      info.end += data.length;
      terminal.pending += data;
      if (terminal.awaitsEcho) this.#flush(terminal);
      else terminal.timer ??= setTimeout(() => this.#flush(terminal), BATCH_MS);
    });
    pty.onExit(({ exitCode, signal }) => {
      this.#flush(terminal);
      const code = signal ? 128 + signal : exitCode;
      Object.assign(info, { exited: true, code });
      this.#emit(terminal, { kind: 'exit', code });
    });
    return { ...info };
  }

  #emit({ info, watchers }: Terminal<Watcher>, event: TermEvent): void {
    for (const watcher of watchers) this.#tell(watcher, info.id, event);
  }

  #flush(terminal: Terminal<Watcher>): void {
    const { pending: data, timer, info } = terminal;
    clearTimeout(timer);
    Object.assign(terminal, { pending: '', timer: undefined, awaitsEcho: false });
    if (data) this.#emit(terminal, { kind: 'data', data, end: info.end });
  }

  #running(id: number): Pty | undefined {
    const terminal = this.#byId.get(id);
    return terminal?.info.exited ? undefined : terminal?.pty;
  }

  write(id: number, data: unknown): void {
    const terminal = this.#byId.get(id);
    if (typeof data !== 'string' || !terminal || terminal.info.exited) return;
    terminal.awaitsEcho = true;
    terminal.pty.write(data);
  }

  resize(id: number, cols: number, rows: number): void {
    if (!Number.isFinite(cols) || !Number.isFinite(rows)) return;
    try {
      this.#running(id)?.resize(...bounded(cols, rows));
    } catch {
      // The shell has just exited.
    }
  }

  /**
   * Hangs up, as closing a terminal's window does: the shell passes it on to its jobs. A signal alone would get lost in
   * a shell that is about to show its first prompt.
   */
  close(key: string): void {
    const terminal = this.#byKey.get(key);
    if (!terminal) return;
    const pty = this.#running(terminal.info.id);
    this.#byKey.delete(key);
    this.#byId.delete(terminal.info.id);
    try {
      pty?.destroy();
    } catch {
      // The shell has just exited.
    }
  }

  /** Ends it, unless another window shows it too. */
  leave(key: string, watcher?: Watcher): void {
    const terminal = this.#byKey.get(key);
    const others = new Set(terminal?.watchers);
    if (watcher) others.delete(watcher);
    if (terminal && others.size > 0) terminal.watchers = others;
    else this.close(key);
  }

  /** What runs in the terminals besides their shells, by name. */
  programs(): string[] {
    const running = [...this.#byId.values()].filter(({ info }) => !info.exited);
    return running.flatMap(({ pty }) => programIn(pty) ?? []);
  }

  /** The running terminals that nobody watches. */
  left(): LeftTerminal[] {
    const left = [...this.#byId.values()].filter(({ info, watchers }) => !info.exited && watchers.size === 0);
    return left.map(({ info: { key, cwd }, pty }) => ({ key, cwd, program: programIn(pty) }));
  }

  closeAll(): void {
    for (const key of this.#byKey.keys()) this.close(key);
  }

  forget(watcher: Watcher): void {
    for (const { watchers } of this.#byId.values()) watchers.delete(watcher);
  }
}
