/*
 * Lists the sound files in a song's folders with the musical facts that a `loops` job finds in
 * them. The facts live in one map, read from a JSON file in the cache folder, keyed by path and
 * tied to a version of the file. `list` starts or joins a background run, waits a few seconds at
 * most and shows what the map holds by then, while `factsOf` waits for its own file. Both find
 * stale files with `unknown` and fill the map with `learn`. `stop` ends the background run, not
 * calls that bring their own signal.
 */
import { createHash } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Loop, LoopFacts } from '@lumivane/core/music';
import type { Call, Context, Song } from '../engine/index.ts';
import { filesIn, installedLicenses, mountedFolders, namedFor, soundFolders } from '../library/index.ts';
import { work } from './work.ts';

const INSTRUMENTS = new Set(['.sf2', '.sf3', '.sfz']);
const MOST_FILES = 20_000;
/** Longer files are songs, and would hold up all others. */
const MOST_BYTES = 40 * 2 ** 20;
/** A list shows what is known by then; asked again, it knows more. */
const PATIENCE_MS = 4000;

interface Known {
  version: string;
  /**
   * Null is an answer too: it is remembered, and the file is not heard again until its version
   * changes.
   */
  facts: LoopFacts | null;
}

/** The loops and single sounds there are, and what is known of them. */
export class Loops {
  private readonly context: Context;
  private readonly ending = new AbortController();
  private known: Map<string, Known> | undefined;
  /**
   * Set only while a background run goes on; `list` also reads it to tell whether more facts are
   * coming.
   */
  private learning: Promise<void> | undefined;

  constructor(context: Context) {
    this.context = context;
  }

  private originOf(
    song: Song,
    path: string,
    folder: string,
    licenses: ReadonlyMap<string, string>,
  ): Pick<Loop, 'id' | 'origin'> {
    const { libraryRoot } = this.context.options;
    const { packId, path: inside } = namedFor({ folder: song.folder, libraryRoot }, path);
    if (packId !== undefined) {
      const license = licenses.get(packId);
      return { id: `${packId}:${inside}`, origin: { kind: 'pack', name: packId, ...(license && { license }) } };
    }
    const kind = folder === song.folder ? 'project' : 'folder';
    // Ids with a colon name what lies in a pack.
    const id = createHash('sha256').update(path).digest('hex').slice(0, 16);
    return { id, origin: { kind, name: basename(folder) } };
  }

  /** Of one file, now. */
  async factsOf(path: string, call: Call): Promise<LoopFacts | null> {
    // The same map that `learn` fills, so the new facts can be read from it below.
    const known = await this.remembered();
    // No size limit here: a file asked for by name is heard however long it is.
    await this.learn(await this.unknown([path]), call);
    return known.get(path)?.facts ?? null;
  }

  stop(): void {
    this.ending.abort();
  }

  private get memory(): string {
    return join(this.context.ports.cacheFolder, 'loops.json');
  }

  private async remembered(): Promise<Map<string, Known>> {
    this.known ??= await readFile(this.memory, 'utf8').then(
      (text) => new Map<string, Known>(JSON.parse(text)),
      () => new Map<string, Known>(),
    );
    return this.known;
  }

  /** The files that were not listened to as they are now, with their versions. */
  private async unknown(paths: readonly string[], mostBytes = Number.POSITIVE_INFINITY): Promise<Map<string, string>> {
    const known = await this.remembered();
    const found = new Map<string, string>();
    for (const path of paths) {
      // NaN is not below any limit, not even infinity, so a file that can't be examined is left
      // out.
      const { size, mtimeMs } = (await stat(path).catch(() => undefined)) ?? { size: Number.NaN, mtimeMs: 0 };
      const version = `${size} ${mtimeMs}`;
      if (size <= mostBytes && known.get(path)?.version !== version) found.set(path, version);
    }
    return found;
  }

  private async learn(versions: ReadonlyMap<string, string>, call: Call): Promise<void> {
    if (versions.size === 0) return;
    const known = await this.remembered();
    try {
      await work('loops', [...versions.keys()], call, (news) => {
        const { path, facts } = news as { path: string; facts: LoopFacts | null };
        // The version was taken before listening, so a file that changes meanwhile is heard again
        // next time.
        known.set(path, { version: versions.get(path)!, facts });
      });
    } finally {
      // Only saves time later.
      await mkdir(this.context.ports.cacheFolder, { recursive: true })
        .then(() => writeFile(this.memory, JSON.stringify([...known])))
        .catch(() => undefined);
    }
  }

  /** Goes on listening when nobody waits any more; one list of files at a time. */
  private async learnBehind(paths: readonly string[]): Promise<void> {
    if (!this.learning) {
      const versions = await this.unknown(paths, MOST_BYTES);
      // Not the caller's signal, since this run outlasts the `list` that began it.
      const call = { signal: this.ending.signal, progress: () => undefined };
      // Another call may have begun a run while the versions were read; then that one is joined,
      // and these paths wait for a later call.
      this.learning ??= this.learn(versions, call)
        .catch((error: unknown) => {
          if (!this.ending.signal.aborted) this.context.ports.log(`loops: ${String(error)}`);
        })
        .finally(() => {
          this.learning = undefined;
        });
    }
    await this.learning;
  }

  async list(song: Song, dirs: readonly string[] | undefined, call: Call): Promise<{ loops: Loop[]; pending: number }> {
    const { libraryRoot } = this.context.options;
    const mounts = await mountedFolders(this.context);
    // Folders the caller names replace the usual ones, with nothing in them skipped.
    const folders = dirs
      ? dirs.map((dir): [string, Set<string>] => [dir, new Set()])
      : soundFolders({ folder: song.folder, libraryRoot, mounts });
    // A path that lies in two folders is kept once, under the folder that comes first.
    const found = new Map<string, string>();
    for (const [folder, skip] of folders)
      for (const path of await filesIn(folder, skip))
        if (!INSTRUMENTS.has(extname(path).toLowerCase()) && found.size < MOST_FILES && !found.has(path))
          found.set(path, folder);

    const patience = new AbortController();
    const waited = delay(PATIENCE_MS, undefined, { signal: AbortSignal.any([patience.signal, call.signal]) });
    // An aborted delay rejects, which must not fail the race.
    await Promise.race([this.learnBehind([...found.keys()]), waited.catch(() => undefined)]);
    // Otherwise the timer would run on after the work was done.
    patience.abort();
    // A cancelled call ends the race quietly too, so it has to be thrown here.
    call.signal.throwIfAborted();

    const licenses = await installedLicenses(this.context);
    const loops: Loop[] = [];
    let pending = 0;
    for (const [path, folder] of found) {
      const known = this.known?.get(path);
      // Once no run goes on, files too long to be heard are listed without facts and no longer
      // counted as pending.
      if (!known && this.learning) pending++;
      if (known?.facts === null) continue;
      const { tempoCandidates: _, ...facts } = known?.facts ?? { tempoCandidates: [] };
      loops.push({
        ...this.originOf(song, path, folder, licenses),
        path,
        name: basename(path, extname(path)),
        ...facts,
      });
    }
    return { loops, pending };
  }
}
