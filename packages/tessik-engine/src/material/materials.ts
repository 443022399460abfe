import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { PROJECT_ROW, type Retuning, type Tables } from '@lumivane/core/music';
import { type Context, placeOf, type Song } from '../engine/index.ts';
import type { Onset } from '../signal/index.ts';
import { descriptionOf, type Material, readDescription } from './material.ts';
import type { Made, MaterialAnswer, MaterialJob } from './worker.ts';

/** Sound as a song needs it: a file at the song's rate, or a loop bent to its tempo. */
export interface MaterialRequest {
  path: string;
  /** Frames of the result and of the source that belong together; both run evenly between. */
  stretch?: [result: number, source: number][];
  /** Leaves it at the rate at which it was recorded. */
  ownRate?: boolean;
  tuning?: Retuning[];
  /** The clip for which a recording is bent: what it had before is needed no longer. */
  clip?: string;
}

/** `missing` when there is no such file, or nothing that can be heard in it. */
export type Found = Material | 'missing' | undefined;

/** A file may be good, and yet nothing comes of it: the disk is full, for example. */
type OnFault = (error: Error) => void;

interface Making {
  made: Promise<void>;
  hasFailed: boolean;
  /** When it is made, or may be tried again. */
  over: Promise<void>;
}

const RETRY_MS = 5000;
/** So many former versions of bent recordings stay for undo; each is as large as its recording. */
const MOST_FORMER = 8;
const isSystemFault = ({ code }: NodeJS.ErrnoException) => /^E[A-Z\d]+$/.test(code ?? '');

/** After so long without work the thread ends. */
const IDLE_MS = 20_000;

/** Decodes recordings into the cache folder, each once, in a thread of its own. */
export class Materials {
  private readonly folder: string;
  private readonly log: (line: string) => void;
  private readonly known = new Map<string, Material | 'missing'>();
  private readonly making = new Map<string, Making>();
  private readonly onsets = new Map<string, Promise<Onset[]>>();
  private readonly answers = new Map<number, (answer: MaterialAnswer) => void>();
  private worker: Worker | undefined;
  /** The key of each clip's bent recording, and keys that no clip has any more, the oldest first. */
  private readonly bent = new Map<string, string>();
  private readonly former = new Set<string>();
  private readonly songs = new WeakMap<Tables, number>();
  private lastSong = 0;
  private exports = 0;
  private rest: NodeJS.Timeout | undefined;
  private tidied: Promise<unknown> | undefined;
  private last = 0;

  constructor(cacheFolder: string, log: (line: string) => void) {
    this.folder = join(cacheFolder, 'sound');
    this.log = log;
  }

  /**
   * Undefined while the sound is being made. Paths lie relative to the song's folder. Whoever wants to hear of a fault has it
   * tried anew.
   */
  find(
    { folder, tables }: Pick<Song, 'folder' | 'tables'>,
    { path, stretch, ownRate, tuning, clip }: MaterialRequest,
    onFault?: OnFault,
  ): Found {
    const source = placeOf(folder, path);
    const version = versionOf(source);
    if (!version) return 'missing';
    const sampleRate = ownRate ? undefined : tables.project[PROJECT_ROW].metadata.sampleRate;
    const key = createHash('sha256')
      .update(JSON.stringify([source, version, sampleRate, stretch, tuning]))
      .digest('hex')
      .slice(0, 32);
    if (clip !== undefined) this.noteBent(`${this.numberOf(tables)}/${clip}`, key);
    const known = this.known.get(key);
    // The cache may have been emptied meanwhile.
    if (known === 'missing' || (known && versionOf(known.file))) return known;
    let making = this.making.get(key);
    if (!making || (onFault && making.hasFailed)) {
      const changes = { ...(stretch && { stretch }), ...(tuning && { tuning }) };
      making = this.begin(key, this.make(key, source, sampleRate, changes));
    }
    if (onFault) making.made.catch(onFault);
    return undefined;
  }

  /** Copies of a song have clips of the same ids. */
  private numberOf(tables: Tables): number {
    const number = this.songs.get(tables) ?? ++this.lastSong;
    this.songs.set(tables, number);
    return number;
  }

  private noteBent(clip: string, key: string): void {
    const before = this.bent.get(clip);
    if (before === key) return;
    this.bent.set(clip, key);
    this.former.delete(key);
    if (before !== undefined && !this.bent.values().some((one) => one === before)) this.former.add(before);
    this.forgetFormer();
  }

  private forgetFormer(): void {
    for (const key of this.former) {
      if (this.exports > 0 || this.former.size <= MOST_FORMER) return;
      // What is still being made can only be removed afterwards.
      if (this.making.has(key)) continue;
      this.former.delete(key);
      const material = this.known.get(key);
      this.known.delete(key);
      const files = typeof material === 'object' ? [material.file, descriptionOf(join(this.folder, key))] : [];
      for (const file of files) void rm(file, { force: true }).catch(() => undefined);
    }
  }

  /** While something is exported, all stays that a version of the song needs. Gives the function that ends it. */
  holdAll(): () => void {
    this.exports++;
    return () => {
      this.exports--;
      this.forgetFormer();
    };
  }

  private begin(key: string, made: Promise<void>): Making {
    const pause = () => {
      making.hasFailed = true;
      return new Promise<void>((done) => setTimeout(done, RETRY_MS).unref());
    };
    const over = made.catch(pause).then(() => {
      if (this.making.get(key) === making) this.making.delete(key);
    });
    const making: Making = { made, hasFailed: false, over };
    this.making.set(key, making);
    return making;
  }

  /** Resolves when the next piece of what is being made is there, or at once when nothing is. */
  async next(): Promise<void> {
    if (this.making.size > 0) await Promise.race([...this.making.values()].map(({ over }) => over));
  }

  /** What `make` gives once it finds all that it looks for. Rejects when that can't be made though its file is there. */
  async complete<T>(
    song: Pick<Song, 'folder' | 'tables'>,
    signal: AbortSignal | undefined,
    make: (find: (request: MaterialRequest) => Found) => T | undefined,
  ): Promise<T> {
    const { promise: failed, reject } = Promise.withResolvers<never>();
    failed.catch(() => undefined);
    const find = (request: MaterialRequest) => this.find(song, request, reject);
    for (;;) {
      signal?.throwIfAborted();
      const made = make(find);
      if (made !== undefined) return made;
      await Promise.race([this.next(), failed]);
    }
  }

  /** Where sounds begin in it. */
  onsetsOf(material: Material): Promise<Onset[]> {
    let found = this.onsets.get(material.file);
    if (!found) {
      found = this.ask({ do: 'onsets', material }).then(({ onsets }) => onsets);
      found.catch(() => this.onsets.delete(material.file));
      this.onsets.set(material.file, found);
    }
    return found;
  }

  get busy(): boolean {
    return this.making.size > 0;
  }

  private async make(
    key: string,
    path: string,
    sampleRate: number | undefined,
    changes: Pick<MaterialRequest, 'stretch' | 'tuning'>,
  ): Promise<void> {
    const file = join(this.folder, key);
    const cached = await readDescription(file);
    if (cached) {
      this.known.set(key, cached);
      return;
    }
    const job = { do: 'decode', path, file, ...(sampleRate && { sampleRate }), ...changes } as const;
    const found = await this.ask(job).catch((error: NodeJS.ErrnoException) => {
      this.log(`${path}: ${error.message}`);
      if (isSystemFault(error) && versionOf(path)) throw error;
      return undefined;
    });
    // With a disk that has gone meanwhile, the file may come back as it was.
    if (found || versionOf(path)) this.known.set(key, found ?? 'missing');
    // Not before somebody has waited for the first sound.
    this.tidied ??= this.ask({ do: 'tidy', folder: dirname(this.folder) }).catch((error) =>
      this.log(`cache: ${error}`),
    );
  }

  private ask<Job extends MaterialJob>(job: Job): Promise<Made<Job>> {
    clearTimeout(this.rest);
    this.worker ??= this.start();
    const id = ++this.last;
    this.worker.postMessage({ id, job });
    return new Promise((resolve, reject) =>
      this.answers.set(id, (answer) => {
        if ('error' in answer) reject(Object.assign(new Error(answer.error), { code: answer.code }));
        else resolve(answer.made as Made<Job>);
      }),
    );
  }

  private start(): Worker {
    const worker = new Worker(new URL('./worker.ts', import.meta.url));
    worker.unref();
    worker.on('message', (answer: MaterialAnswer) => {
      this.answers.get(answer.id)?.(answer);
      this.answers.delete(answer.id);
      if (this.answers.size > 0) return;
      this.rest = setTimeout(() => this.stop(), IDLE_MS);
      this.rest.unref();
    });
    worker.on('error', (error) => this.fail(worker, String(error)));
    worker.on('exit', () => this.fail(worker, 'The thread has ended'));
    return worker;
  }

  private fail(worker: Worker, error: string): void {
    if (this.worker !== worker) return;
    this.worker = undefined;
    for (const [id, done] of this.answers) done({ id, error, code: 'ENDED' });
    this.answers.clear();
  }

  stop(): void {
    void this.worker?.terminate();
    this.worker = undefined;
  }
}

function versionOf(path: string): string | undefined {
  try {
    const found = statSync(path, { throwIfNoEntry: false });
    return found?.isFile() ? `${found.size} ${found.mtimeMs}` : undefined;
  } catch {
    // In a folder of somebody else's, or under a name that is too long here.
    return undefined;
  }
}

const shared = new WeakMap<Context['ports'], Materials>();

/** Decoded sound, the same for playing and for rendering. */
export function materialsOf({ ports }: Pick<Context, 'ports'>): Materials {
  let materials = shared.get(ports);
  if (!materials) {
    materials = new Materials(ports.cacheFolder, ports.log);
    shared.set(ports, materials);
  }
  return materials;
}
