import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { PROJECT_ROW, type Tables } from '@lumivane/core/music';
import { type Context, placeOf, type Song } from '../engine/index.ts';
import type { Onset } from '../signal/index.ts';
import { JobThread } from '../threads/index.ts';
import { descriptionOf, type Material, readDescription } from './material.ts';
import { isShort, type Piece } from './pieces.ts';
import type { Bending } from './retune.ts';
import { Versions } from './versions.ts';
import type { Made, MaterialJob } from './worker.ts';

/** Sound as a song needs it: a file at the song's rate, or a loop bent to its tempo. */
export interface MaterialRequest {
  path: string;
  /** Frames of the result and of the source that belong together; both run evenly between. */
  stretch?: [result: number, source: number][];
  /** Leaves it at the rate at which it was recorded. */
  ownRate?: boolean;
  tuning?: Bending[];
  /** The clip for which a recording is bent: what it had before is needed no longer. */
  clip?: string;
}

/** Sound that somebody else makes: a sung phrase. It lies in the cache with the others. */
export interface MadeSound {
  /** Another one for all that would sound otherwise. */
  key: string;
  /** Where it sounds; what sounded there before is needed no longer. */
  place: string;
  /** Makes it at a path that ends with the key, or gives nothing if it is wanted no more before that has begun. */
  make(stem: string, isWanted: () => boolean): Promise<Found>;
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
/** So many former versions stay for undo. A bent one is as large as its recording, a made one has 10 s. */
const MOST_BENT = 8;
const MOST_MADE = 200;
export const isSystemFault = ({ code }: NodeJS.ErrnoException) => /^E[A-Z\d]+$/.test(code ?? '');

/** Grows when recordings are bent in another way: what lies in the cache then counts no more. */
const BENDING = 2;
const TUNING = 3;

/** Where in the cache folder all sound lies. */
export const soundFolder = (cacheFolder: string): string => join(cacheFolder, 'sound');

/** Decodes recordings into the cache folder, each once, in a thread of its own. */
export class Materials {
  private readonly folder: string;
  private readonly log: (line: string) => void;
  private readonly known = new Map<string, Material | 'missing'>();
  private readonly making = new Map<string, Making>();
  private readonly onsets = new Map<string, Promise<Onset[]>>();
  private readonly pieces = new Map<string, Piece[]>();
  private readonly thread = new JobThread<MaterialJob, Made<MaterialJob>>(new URL('./worker.ts', import.meta.url));
  private readonly bent = new Versions(MOST_BENT);
  private readonly made = new Versions(MOST_MADE);
  private readonly songs = new WeakMap<Tables, number>();
  private lastSong = 0;
  private exports = 0;
  private tidied: Promise<unknown> | undefined;

  constructor(cacheFolder: string, log: (line: string) => void) {
    this.folder = soundFolder(cacheFolder);
    this.log = log;
  }

  /**
   * Undefined while the sound is being made. Paths lie relative to the song's folder. Whoever wants to hear of a fault has it
   * tried anew.
   */
  find(
    { folder, tables }: Pick<Song, 'folder' | 'tables'>,
    request: MaterialRequest | MadeSound,
    onFault?: OnFault,
  ): Found {
    if ('make' in request) {
      this.made.note(`${this.numberOf(tables)}/${request.place}`, request.key);
      this.forgetFormer();
      return this.keep(request.key, (stem) => request.make(stem, () => this.made.isCurrent(request.key)), onFault);
    }
    const { path, stretch, ownRate, tuning, clip } = request;
    const source = placeOf(folder, path);
    const version = versionOf(source);
    if (!version) return 'missing';
    const sampleRate = ownRate ? undefined : tables.project[PROJECT_ROW].metadata.sampleRate;
    const key = createHash('sha256')
      .update(
        JSON.stringify([
          source,
          version,
          sampleRate,
          stretch,
          tuning,
          ...(stretch ? [BENDING] : []),
          ...(tuning ? [TUNING] : []),
        ]),
      )
      .digest('hex')
      .slice(0, 32);
    if (clip !== undefined) {
      this.bent.note(`${this.numberOf(tables)}/${clip}`, key);
      this.forgetFormer();
    }
    const changes = { ...(stretch && { stretch }), ...(tuning && { tuning }) };
    return this.keep(key, (stem) => this.decode(stem, source, sampleRate, changes), onFault);
  }

  /** What lies in the cache under a key; else it is made. */
  private keep(key: string, make: (stem: string) => Promise<Found>, onFault: OnFault | undefined): Found {
    const known = this.known.get(key);
    // The cache may have been emptied meanwhile.
    if (known === 'missing' || (known && versionOf(known.file))) return known;
    let making = this.making.get(key);
    if (!making || (onFault && making.hasFailed)) making = this.begin(key, this.fill(key, make));
    if (onFault) making.made.catch(onFault);
    return undefined;
  }

  /** Copies of a song have clips of the same ids. */
  private numberOf(tables: Tables): number {
    const number = this.songs.get(tables) ?? ++this.lastSong;
    this.songs.set(tables, number);
    return number;
  }

  private forgetFormer(): void {
    if (this.exports > 0) return;
    // What is still being made can only be removed afterwards.
    const isBusy = (key: string) => this.making.has(key);
    for (const key of [this.bent, this.made].flatMap((versions) => versions.takeOldest(isBusy))) {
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
    make: (find: (request: MaterialRequest | MadeSound) => Found) => T | undefined,
  ): Promise<T> {
    const { promise: failed, reject } = Promise.withResolvers<never>();
    failed.catch(() => undefined);
    const find = (request: MaterialRequest | MadeSound) => this.find(song, request, reject);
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

  /** The pieces in which it can be worked on; undefined while they are being looked for. */
  piecesOf(material: Material): Piece[] | undefined {
    const { file, frames } = material;
    if (isShort(material)) return [{ from: 0, to: frames, key: basename(file) }];
    const known = this.pieces.get(file);
    const key = `pieces of ${file}`;
    if (!known && !this.making.has(key))
      this.begin(
        key,
        this.ask({ do: 'pieces', material }).then((pieces) => void this.pieces.set(file, pieces)),
      );
    return known;
  }

  get busy(): boolean {
    return this.making.size > 0;
  }

  private async fill(key: string, make: (stem: string) => Promise<Found>): Promise<void> {
    const stem = join(this.folder, key);
    const found = (await readDescription(stem)) ?? (await make(stem));
    if (found) this.known.set(key, found);
    // Not before somebody has waited for the first sound.
    this.tidied ??= this.ask({ do: 'tidy', folder: dirname(this.folder) }).catch((error) =>
      this.log(`cache: ${error}`),
    );
  }

  private async decode(
    file: string,
    path: string,
    sampleRate: number | undefined,
    changes: Pick<MaterialRequest, 'stretch' | 'tuning'>,
  ): Promise<Found> {
    const job = { do: 'decode', path, file, ...(sampleRate && { sampleRate }), ...changes } as const;
    const found = await this.ask(job).catch((error: NodeJS.ErrnoException) => {
      this.log(`${path}: ${error.message}`);
      if (isSystemFault(error) && versionOf(path)) throw error;
      return undefined;
    });
    // With a disk that has gone meanwhile, the file may come back as it was.
    return found ?? (versionOf(path) ? 'missing' : undefined);
  }

  private ask<Job extends MaterialJob>(job: Job): Promise<Made<Job>> {
    return this.thread.ask(job) as Promise<Made<Job>>;
  }

  stop(): void {
    void this.thread.stop();
  }
}

/** Another one once a file has changed. */
export function versionOf(path: string): string | undefined {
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
