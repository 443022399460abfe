/*
 * Builds a device whose disk is a handful of maps and lets `syncOnce` work on it through simulated
 * ports. Each `sync` makes new ports with their own count of operations, and almost all that they
 * do goes through one `step` function, which lets others get in between and brings about the cut.
 * Requests go through `Dav` to `device.server`. The maps live as long as the device, so the next
 * `sync` begins with whatever a broken run has left. The state is put on the simulated disk before
 * a run and read back after it, however the run ends.
 */
import { baseName, joinPath, parentOf } from '../library/index.ts';
import { Dav } from './dav.ts';
import { syncOnce } from './engine.ts';
import { type KeptState, keptState } from './kept-state.ts';
import type { Local, LocalStat } from './local.ts';
import { mergeSyncedFile, needsBase } from './merge.ts';
import { ignored } from './paths.ts';
import { type Download, StatusError, type Upload, type WebRequest } from './remote.ts';
import type { SyncOptions } from './run.ts';
import { SERVER, type SimulatedServer, sizeOf } from './simulated-server.ts';
import { SyncAbort, type SyncResult, type SyncState } from './state.ts';

export interface Surroundings {
  server: SimulatedServer;
  now(): number;
  /** Comes before and after every operation, so that others can get in between. */
  pause?(): Promise<void>;
  /** The disk takes names that differ only in case for one. */
  ignoresCase?: boolean;
  /** Windows work while a run does, and hear of what it writes at any time. */
  isShared?: boolean;
  /** Whether the disk takes another file. */
  hasRoom?(): boolean;
}

/**
 * After so many operations the network fails, the server is busy for one request, or the power goes and only checkpoints
 * and flushed files remain.
 */
export interface Cut {
  /**
   * Counts steps, local ones as well as requests. With `after: 3`, `network` and `kill` spare the
   * first three operations and strike from the fourth on, while `busy` takes the first request
   * that is operation 3 or later.
   */
  after: number;
  by: 'network' | 'busy' | 'kill';
  /** Counts from the first transfer of a large file on. */
  inLarge?: boolean;
}

/** All that was in a library folder. */
export interface Backup {
  files: Map<string, { text: string; mtime: number }>;
  bases: Map<string, Uint8Array>;
  memory?: SyncState;
}

const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

/**
 * Two 32-bit hashes over the same bytes, joined to 16 hex digits. `>>> 0` turns the signed result
 * of `Math.imul` into an unsigned one, and the padding keeps the length fixed. No bytes at all
 * give the starting value twice: `811c9dc5811c9dc5`.
 */
function digest(bytes: Uint8Array): string {
  const half = (factor: number) => bytes.reduce((sum, byte) => Math.imul(sum ^ byte, factor), 0x811c9dc5) >>> 0;
  return [half(0x01000193), half(0x5bd1e995)].map((part) => part.toString(16).padStart(8, '0')).join('');
}

type Step = <T>(act: () => T) => Promise<T>;

/** What the runs leave in the library folder. */
function folderMemory(hasRoom: () => boolean) {
  let memory: SyncState | undefined;
  /** The time that it had before. */
  let formerTime: number | undefined;
  let kind: 'own' | 'copy' | 'foreign' = 'own';
  return {
    state: () => memory,
    restore(state: SyncState | undefined, as: typeof kind): void {
      // Kept without a copy, so it may be the very object that a backup holds. That works because
      // the methods here replace `memory` and don't change it in place.
      memory = state;
      formerTime = undefined;
      kind = as;
    },
    port: (step: Step): Local['memory'] => ({
      read: (known) =>
        step(() => {
          // With no memory, a caller that knows of none gets null, while one that names a time
          // gets an empty state, by which it can tell that the memory is gone.
          if (!memory) return known === undefined ? null : { state: { files: {}, time: 0 }, isCopy: false };
          if (memory.time === known) return null;
          // After `date(9, 5)` the memory has time 9, but a device that was cut off before it kept
          // the 9 still asks with 5. It is the same memory, so nothing new is reported. In a
          // copied or foreign folder the same question does get the state.
          if (known !== undefined && known === formerTime && kind === 'own') return null;
          return { state: memory, isCopy: kind === 'copy', isOthers: kind === 'foreign' };
        }),
      write: (state) =>
        step(() => {
          // A full disk is answered with false here, whereas writing a library file throws.
          if (!hasRoom()) return false;
          // A copy, as the run may go on changing the object that it handed over.
          memory = structuredClone(state);
          formerTime = undefined;
          kind = 'own';
          return true;
        }),
      date: (time, known) =>
        step(() => {
          if (!hasRoom()) return false;
          memory &&= { ...memory, time };
          formerTime = known;
          return memory !== undefined;
        }),
      forget: () =>
        step(() => {
          memory = undefined;
          return true;
        }),
    }),
  };
}

/** A computer with a library of texts in memory, for tests. It runs the real engine and WebDAV client. */
export function simulatedDevice({ server, now, pause, ignoresCase, isShared, hasRoom = () => true }: Surroundings) {
  const files = new Map<string, { text: string; mtime: number }>();
  const trash: string[] = [];
  const bases = new Map<string, Uint8Array>();
  /** New files that a power cut would take away. */
  const unflushed = new Map<string, unknown>();
  /** The files with what runs have reached, and the one that names them. */
  const parts = new Map<string, string>();
  let head: string | undefined;
  const memory = folderMemory(hasRoom);
  let busy: Promise<unknown> | undefined;
  /** Large files that were downloaded and lie beside the library. */
  const staged = new Map<string, Uint8Array>();
  const windows = new Set<(paths: string[]) => Promise<void>>();
  const tellWindows = async (paths: string[]) => void (await Promise.all([...windows].map((hear) => hear(paths))));
  /** What runs have written of which no window has heard. */
  const news = new Set<string>();

  function requireRoom(): void {
    if (!hasRoom()) throw new Error('The disk is full');
  }

  // Gives the spelling that the disk already has. With `Set/a.md` stored, `set/A.md` becomes
  // `Set/a.md`; for `set/b.md` no file fits, so the folder is looked up alone and the result is
  // `Set/b.md`. The slashes added for the comparison keep `set` from matching `Settings/a.md`.
  function storedAs(path: string): string {
    if (!ignoresCase || !path) return path;
    const isIn = (file: string) => `${file}/`.toLowerCase().startsWith(`${path}/`.toLowerCase());
    return files.keys().find(isIn)?.slice(0, path.length) ?? joinPath(storedAs(parentOf(path)), baseName(path));
  }

  // Renames by case alone, which also respells the folders for the other files in them. From
  // `Set/a.md` to `set/A.md`, the file `Set/b.md` shares one leading name and becomes `set/b.md`;
  // a file that shares none keeps its path. The loop runs over a copy because it refills the map.
  function respell(from: string[], to: string[]): boolean {
    for (const [path, file] of [...files]) {
      const names = path.split('/');
      const at = names.findIndex((name, n) => name !== from[n]);
      const shared = at < 0 ? names.length : at;
      files.delete(path);
      files.set([...to.slice(0, shared), ...names.slice(shared)].join('/'), file);
    }
    return true;
  }

  const bytesOf = (path: string) => (files.has(path) ? new TextEncoder().encode(files.get(path)!.text) : null);
  const statOf = (path: string): LocalStat | null =>
    files.has(path) ? { size: sizeOf(bytesOf(path)!), mtime: files.get(path)!.mtime } : null;
  // Null for `expected` means that there must be no file: both sides then compare as undefined.
  // Only size and time count, so a text replaced by one of equal length within the same `now()`
  // passes as unchanged.
  const isAs = (path: string, expected: LocalStat | null) =>
    statOf(path)?.size === expected?.size && statOf(path)?.mtime === expected?.mtime;
  // Puts a new object in place and leaves the former one untouched. Backups and `unflushed` rely
  // on that.
  const save = (path: string, text: string) => void files.set(path, { text, mtime: now() });

  // A file that is already gone counts as done. False means that it is there, but in another
  // version than expected, and then nothing is touched.
  function takeAway(path: string, expected: LocalStat, keep: boolean): boolean {
    if (!files.has(path)) return true;
    if (!isAs(path, expected)) return false;
    news.add(path);
    if (keep) trash.push(files.get(path)!.text);
    return files.delete(path);
  }

  /** `step` comes before each change of a file. */
  function statesKept(step: (act: () => unknown) => Promise<unknown>): KeptState {
    return keptState(
      {
        hash: (text) => digest(new TextEncoder().encode(text)),
        read: async (name) => parts.get(name) ?? null,
        async write(texts) {
          // One step for each part, so a cut can fall between two of them.
          for (const [name, text] of texts) await step(() => parts.set(name, text));
        },
        async keepOnly(names) {
          for (const name of parts.keys()) if (!names.has(name)) await step(() => parts.delete(name));
        },
      },
      {
        read: async () => head && JSON.parse(head),
        async replace(state) {
          await step(() => {
            // Turned into text at once: what the run changes in the state later must not reach the
            // disk.
            head = JSON.stringify(state);
          });
        },
      },
    );
  }

  function ports(cut?: Cut) {
    let operations = 0;
    let isCounting = !cut?.inLarge;
    let wasBusy = false;
    // Stays true once the limit is passed. The network doesn't come back during this run, and a
    // killed run can't save its state while it handles the error either.
    const isCut = (by: Cut['by']) => cut?.by === by && operations > cut.after;
    // Runs `act` in one piece, so a check and the change that depends on it belong into the same
    // call. Others get their turn only before and after it.
    async function step<T>(act: () => T): Promise<T> {
      await pause?.();
      // A loop, since something else may have begun by the time the first has ended.
      while (busy) await busy;
      if (isCounting) operations++;
      if (isCut('kill')) {
        // Compares the objects, not the paths: a file that was saved again after the run wrote it
        // is another object and stays.
        for (const [path, file] of unflushed) if (files.get(path) === file) files.delete(path);
        unflushed.clear();
        throw new Error('Killed');
      }
      const result = act();
      await pause?.();
      return result;
    }
    const request: WebRequest = (call) =>
      step(() => {
        if (call.breaksOff) {
          device.server.cutOff(call);
          throw new Error('No network');
        }
        if (cut?.by === 'busy' && operations >= cut.after && !wasBusy) {
          wasBusy = true;
          return { status: 503, headers: {}, body: new Uint8Array() };
        }
        // Read from `device` at each request, so a server that is put there later is used from
        // then on.
        if (!isCut('network')) return device.server.answer(call);
        // The request is lost on its way, or only its reply.
        if (operations % 2) device.server.cutOff(call);
        else device.server.answer(call);
        throw new Error('No network');
      });
    const download: Download = async (call) => {
      isCounting = true;
      const reply = await request(call);
      // An empty operation, so that a cut or somebody else can come between the reply and the file
      // on the disk.
      await step(() => {});
      if (reply.status !== 200) return reply;
      requireRoom();
      // The count serves as the name. It stays unique only as long as nothing is taken out of
      // `staged`.
      const place = `${staged.size}`;
      staged.set(place, reply.body);
      return { ...reply, file: { place, size: sizeOf(reply.body), hash: digest(reply.body) } };
    };
    const uploader = (path: string, expected: LocalStat): Upload => {
      const requireSame = () => {
        if (!isAs(path, expected)) throw new StatusError(path, 412);
      };
      return async (call) => {
        isCounting = true;
        const body = await step(() => {
          requireSame();
          return bytesOf(path)!;
        });
        // Looks again after others had their turn: a file edited since it was read is not sent,
        // and the transfer fails with 412.
        await step(requireSame);
        return request({ ...call, body });
      };
    };
    // Belongs to one run. What was added but not flushed is lost with a run that is killed.
    const added = new Map<string, Uint8Array>();
    const local: Local = {
      walk: (folders) =>
        step(() => {
          const isWanted = (path: string) => !ignored(path) && (!folders || folders.includes(path.split('/')[0]!));
          const paths = [...files.keys()].filter(isWanted);
          return new Map(paths.map((path) => [path, statOf(path)!]));
        }),
      read: (path) => step(() => bytesOf(storedAs(path))),
      hash: (path) =>
        step(() => {
          const bytes = bytesOf(storedAs(path));
          return bytes && digest(bytes);
        }),
      digest,
      isGone: (path) => step(() => !files.has(storedAs(path))),
      write: (name, content, expected, keepFormer) =>
        step(() => {
          const path = storedAs(name);
          // Comes before the check for room, so an overtaken file gives null even on a full disk.
          if (!isAs(path, expected)) return null;
          requireRoom();
          if (expected && keepFormer) trash.push(files.get(path)!.text);
          save(path, decode(content instanceof Uint8Array ? content : staged.get(content.place)!));
          news.add(path);
          // Only a new file is at risk in a power cut. It must be noted after `save`, which makes
          // the object that is compared later.
          if (!expected) unflushed.set(path, files.get(path));
          return statOf(path);
        }),
      flush: () => step(() => unflushed.clear()),
      trash: (path, expected) => step(() => takeAway(path, expected, true)),
      remove: (path, expected) => step(() => takeAway(path, expected, false)),
      // For the set `Bio`, `.trash/Bio 2/cards.md` is found, grouped under `.trash/Bio 2` and
      // given as `cards.md`. What `takeAway` keeps goes to the `trash` list instead and doesn't
      // show up here.
      trashed: (set) =>
        step(() => {
          const found = [...files.keys()].filter((path) => path.startsWith(`.trash/${set} `));
          const folders = Map.groupBy(found, (path) => path.split('/', 2).join('/'));
          return Array.from(
            folders,
            ([folder, paths]) => new Map(paths.map((path) => [path.slice(folder.length + 1), statOf(path)!])),
          );
        }),
      move: (from, to, expected) =>
        step(() => {
          if (!isAs(from, expected)) return false;
          // Must come before the look for an existing target, because on such a disk the target is
          // the file itself.
          if (ignoresCase && storedAs(to) === from) return respell(from.split('/'), to.split('/'));
          if (files.has(to)) return false;
          // The same object moves on, so the file keeps its time.
          files.set(to, files.get(from)!);
          for (const path of [from, to]) news.add(path);
          return files.delete(from);
        }),
      download,
      // Leaves `staged` alone, whose size gives the next download its name.
      discard: async () => {},
      uploader,
      memory: memory.port(step),
      bases: {
        get: (hash) => step(() => added.get(hash) ?? bases.get(hash) ?? null),
        add: (hash, bytes) => void added.set(hash, bytes),
        flush: () =>
          step(() => {
            // On a full disk the added versions are dropped without an error.
            if (hasRoom()) added.forEach((bytes, hash) => void bases.set(hash, bytes));
            added.clear();
          }),
      },
    };
    return { local, dav: new Dav(request, SERVER), step };
  }

  const device = {
    files,
    trash,
    save,
    now,
    requireRoom,
    server,
    state: { files: {} } as SyncState,
    /** Each hears of what others write there. */
    windows,
    tellWindows,
    /** Tells the windows what a run has written so far. */
    async tellNews(): Promise<void> {
      const paths = [...news];
      // Emptied before the windows are told, so that what is written while they listen is kept for
      // the next call.
      news.clear();
      await tellWindows(paths);
    },
    /** Comes before and after each request of a window. */
    turn: isShared ? pause : undefined,
    // Copying the maps is enough, as their entries are replaced and not changed.
    backup: (): Backup => ({ files: new Map(files), bases: new Map(bases), memory: memory.state() }),
    /** `own`: into the folder itself. `foreign`: that folder, where another computer has synced it. */
    restore(from: Backup, as: 'copy' | 'own' | 'foreign' = 'copy'): void {
      files.clear();
      // The files get the present time, not the one in the backup. `state` of the device stays as
      // it is.
      for (const [path, { text }] of from.files) save(path, text);
      bases.clear();
      for (const [hash, bytes] of from.bases) bases.set(hash, bytes);
      memory.restore(from.memory, as);
      windows.clear();
    },
    /** Whatever else goes on waits. */
    async during(act: () => Promise<unknown>): Promise<void> {
      if (isShared) return void (await act());
      // Every step now waits for `act`, so `act` must not wait for a run of this same device: both
      // would hang.
      busy = act();
      await busy.finally(() => {
        busy = undefined;
      });
    },
    texts: () => Object.fromEntries(Array.from(files, ([path, { text }]) => [path, text])),

    async sync({
      cut,
      ...options
    }: { cut?: Cut } & Pick<SyncOptions, 'resolve' | 'asked' | 'only'> = {}): Promise<SyncResult> {
      const { local, dav, step } = ports(cut);
      const states = statesKept((act) =>
        step(() => {
          requireRoom();
          return act();
        }),
      );
      // Goes past `step` and the check for room: it neither counts as an operation nor can it be
      // cut.
      const atOnce = statesKept(async (act) => act());
      await atOnce.save({ state: device.state });
      let hearing: Promise<void> | undefined;
      const onWritten = (paths: string[]) => {
        hearing = tellWindows(paths);
      };
      try {
        const merging = { merge: mergeSyncedFile, keepBase: needsBase };
        const given = { local, dav, now, states, remoteName: 'Server', onWritten };
        const { result, reached } = await syncOnce({ ...given, ...merging, ...options });
        await states.save(reached);
        return result;
      } catch (error) {
        if (error instanceof SyncAbort && error.reached) await states.save(error.reached);
        if (cut?.by === 'kill') windows.clear();
        throw error;
      } finally {
        // Takes what has really reached the disk, also after a failure.
        device.state = await atOnce.read();
        // Windows that were told last may still be reading; the run isn't over before they are
        // done.
        await hearing;
      }
    },
  };
  return device;
}

export type SimulatedDevice = ReturnType<typeof simulatedDevice>;
