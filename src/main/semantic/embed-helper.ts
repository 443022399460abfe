/*
 * Runs the embedding program as a child process and exchanges JSON lines with it, matching replies
 * to requests by id. Callers ask for texts or pictures; that starts the child or loads the
 * projector first if needed. Any way the child goes, by stop, exit or failed spawn, leads through
 * one method that rejects whatever is still waiting and clears the state, so that the next call
 * starts afresh.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { tx } from '@lumivane/core/i18n';
import { browserProgram, reachable } from '@lumivane/runtime';

export interface HelperInfo {
  /** How long the model took to load. */
  ms: number;
  gpu: boolean;
  media: boolean;
}

export interface HelperOptions {
  /**
   * A script, run with this process's own executable.
   */
  program: string;
  /** The model's files. */
  text: string;
  media: string;
  /** Tokens in one batch. */
  ctx: number;
  onStart?(info: HelperInfo): void;
}

/** `full` has the projector for pictures too. */
type Mode = 'text' | 'full';

/**
 * The answer to any request; which fields are filled depends on the op, and `vectors` is base64 of
 * 32-bit floats, row after row.
 */
interface Reply extends Partial<HelperInfo> {
  id: number;
  ok: boolean;
  error?: string;
  count: number;
  vectors: string;
  errors?: (string | null)[];
}

const IDLE_MS = 120_000;
/** A helper that owes a reply for so long will give none. */
const HUNG_MS = 900_000;
/**
 * Milliseconds, both for a stopped helper to quit by itself and before its profile is removed.
 */
const KILL_AFTER = 2000;

function rowsOf({ vectors, count }: Reply): Float32Array[] {
  // The bytes are copied first because a Buffer may be a slice of a larger shared pool, whose
  // `buffer` would hold foreign data. With 24 bytes and a count of 2 there are 6 floats, so rows
  // of 3.
  const all = new Float32Array(new Uint8Array(Buffer.from(vectors, 'base64')).buffer);
  const dim = all.length / count;
  return Array.from({ length: count }, (_, row) => all.slice(row * dim, (row + 1) * dim));
}

/** Speaks to one `lumivane-embed`, which starts when it is needed and stops when it has been idle. */
export class EmbedHelper {
  private readonly options: HelperOptions;
  private readonly waiting = new Map<number, PromiseWithResolvers<Reply>>();
  private child: ChildProcessWithoutNullStreams | undefined;
  private loaded: { mode: Mode; info: HelperInfo } | undefined;
  /**
   * Set while a start is under way; it is what keeps two starts from overlapping.
   */
  private starting: Promise<HelperInfo> | undefined;
  private idle: NodeJS.Timeout | undefined;
  /**
   * Goes on counting across helpers, so a late reply from a stopped one can't match a newer
   * request.
   */
  private requests = 0;

  constructor(options: HelperOptions) {
    this.options = options;
  }

  async ensure(mode: Mode): Promise<HelperInfo> {
    this.stopWhenIdle();
    // A loop, since another waiter may have begun its own start by the time this one resumes. If
    // `text` and `full` are asked for together, the second waits, finds no projector and sends
    // another `init` to the same child.
    while (this.starting) await this.starting;
    if (this.loaded && (mode === 'text' || this.loaded.mode === 'full')) return this.loaded.info;
    this.starting = this.start(mode).finally(() => {
      this.starting = undefined;
    });
    return this.starting;
  }

  async texts(inputs: string[]): Promise<Float32Array[]> {
    await this.ensure('text');
    // Remembered so that a late failure stops the helper that was asked and not a successor.
    const { child } = this;
    try {
      return rowsOf(await this.request({ op: 'text', inputs }));
    } catch (error) {
      // A model that has crashed refuses all that follows, and only a new helper loads it again.
      if (this.child === child) this.stop();
      throw error;
    }
  }

  /** Null, with its reason, for a picture that could not be read. */
  async images(inputs: string[], budget: number) {
    await this.ensure('full');
    const reply = await this.request({ op: 'image', inputs, budget });
    const errors = inputs.map((_, at) => reply.errors?.[at] ?? null);
    // A null error means success, so no null among them means that not one picture could be read.
    if (!errors.includes(null)) this.stop();
    return { vectors: rowsOf(reply).map((row, at) => (errors[at] === null ? row : null)), errors };
  }

  stop(): void {
    const { child } = this;
    if (!child) return;
    // Forgotten before it has quit, so a new helper can start at once beside the old one.
    this.forget(child, new Error(tx('模型进程已关闭')));
    child.stdin.end('{"op":"quit"}\n');
    setTimeout(() => child.kill('SIGKILL'), KILL_AFTER).unref();
  }

  private stopWhenIdle(): void {
    clearTimeout(this.idle);
    // Begun anew by every `ensure`, request and matched reply. While replies are owed the longer
    // limit holds, and reaching it rejects them through `stop`.
    this.idle = setTimeout(() => this.stop(), this.waiting.size > 0 ? HUNG_MS : IDLE_MS).unref();
  }

  private async start(mode: Mode): Promise<HelperInfo> {
    const { text, media: projector, ctx, onStart } = this.options;
    try {
      // A running child is kept when only the projector is to be added.
      this.child ??= this.spawn();
      const mmproj = mode === 'full' ? projector : null;
      const { ms = 0, gpu = false, media = false } = await this.request({ op: 'init', text, mmproj, ctx });
      this.loaded = { mode, info: { ms, gpu, media } };
      onStart?.(this.loaded.info);
      return this.loaded.info;
    } catch (error) {
      this.stop();
      throw error;
    }
  }

  /** The helper ends with its input, and so with this process. */
  private spawn(): ChildProcessWithoutNullStreams {
    const temporary = reachable(tmpdir());
    mkdirSync(temporary, { recursive: true });
    const profile = mkdtempSync(join(temporary, 'lumivane-embed-'));
    const env = { ...process.env, KQ_EMBED_PROFILE: profile, KQ_CHROMIUM: browserProgram() };
    const child = spawn(process.execPath, [this.options.program], { env, windowsHide: true });
    // Writing to a child that has just died raises an error here, which would end this process if
    // unhandled; the exit handler rejects the requests.
    child.stdin.on('error', () => {});
    // A program that can't be spawned reports it here, and an exit may not follow.
    child.on('error', (error) => this.forget(child, error));
    child.on('exit', (code, signal) => {
      // The code is null when a signal ended the child, and the signal's name is shown instead.
      // After `stop` this does nothing, as the child is already forgotten.
      this.forget(child, new Error(tx('模型进程退出了（{v0}）', { v0: String(code ?? signal) })));
      // The browser of a helper that was killed writes there a moment longer.
      setTimeout(() => rm(profile, { recursive: true, force: true }).catch(() => {}), KILL_AFTER).unref();
    });
    createInterface({ input: child.stderr }).on('line', (line) => console.warn('[lumivane-embed]', line));
    createInterface({ input: child.stdout }).on('line', (line) => this.receive(line));
    return child;
  }

  private receive(line: string): void {
    let reply: Reply | null;
    try {
      reply = JSON.parse(line);
    } catch {
      return;
    }
    // `JSON.parse` also accepts a bare `null`, and an id may belong to a request that was already
    // rejected.
    const outcome = reply && this.waiting.get(reply.id);
    if (!reply || !outcome) return;
    this.waiting.delete(reply.id);
    // Comes after the delete, so that the last reply brings back the shorter limit.
    this.stopWhenIdle();
    if (reply.ok) outcome.resolve(reply);
    else outcome.reject(new Error(reply.error || tx('模型进程出错')));
  }

  private request(fields: object): Promise<Reply> {
    // The helper may have been stopped between `ensure` and this call.
    if (!this.child) return Promise.reject(new Error(tx('模型进程没在运行')));
    const [id, outcome] = [++this.requests, Promise.withResolvers<Reply>()];
    this.waiting.set(id, outcome);
    this.stopWhenIdle();
    // `JSON.stringify` escapes line breaks inside texts, so each request stays on one line.
    this.child.stdin.write(`${JSON.stringify({ id, ...fields })}\n`);
    return outcome.promise;
  }

  private forget(child: ChildProcessWithoutNullStreams, reason: Error): void {
    // A stopped child exits later, when another may have taken its place; the newcomer's requests
    // must survive that.
    if (this.child !== child) return;
    this.child = undefined;
    this.loaded = undefined;
    for (const { reject } of this.waiting.values()) reject(reason);
    this.waiting.clear();
  }
}
