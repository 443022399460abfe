import { isRecord, parseJson } from '../formats/index.ts';
import { createQueue } from '../queue/index.ts';
import { keyOf, topOf } from './paths.ts';
import type { SyncState } from './state.ts';

/** What a run has reached, in the whole library or only in some folders at its top. */
export interface Reached {
  state: SyncState;
  folders?: readonly string[];
}

/** What earlier runs have reached. */
export interface KeptState {
  /** Of the whole library; or what is known of some folders, beside all that is told of no path. */
  read(folders?: readonly string[]): Promise<SyncState>;
  /** What is known of folders that the run has not looked at stays. */
  save(reached: Reached): Promise<void>;
}

/** The names of the files that hold what is known of the paths in each folder, beside all else. */
export type DividedState = Omit<SyncState, 'files' | 'homeless' | 'renamed' | 'refused' | 'origins'> & {
  parts: Record<string, string>;
};

export interface PartFiles {
  hash(text: string): string;
  /** Null when there is none; fails when it can't be read just now. */
  read(name: string): Promise<string | null>;
  /** Resolves when all have reached the disk. */
  write(texts: ReadonlyMap<string, string>): Promise<void>;
  keepOnly(names: ReadonlySet<string>): Promise<void>;
}

/** The one file that says which others count: it is replaced whole, or not at all. */
export interface StateHead {
  /** An earlier version has left the state undivided. */
  read(): Promise<DividedState | SyncState | undefined>;
  replace(state: DividedState): Promise<void>;
}

/** Paths, or entries with what is known of them, by field. */
type Part = Record<string, (string | [path: string, value: unknown])[] | undefined>;

function divide({ files, homeless, renamed, refused, origins, ...rest }: SyncState) {
  const parts = new Map<string, Part>();
  for (const [field, known = []] of Object.entries({ files, homeless, renamed, refused, ...origins }))
    for (const item of Array.isArray(known) ? known : Object.entries(known)) {
      const folder = topOf(typeof item === 'string' ? item : item[0]);
      const part = parts.get(folder) ?? {};
      parts.set(folder, part);
      part[field] ??= [];
      part[field].push(item);
    }
  return { rest, parts };
}

function join(rest: Partial<SyncState>, parts: readonly Part[]): SyncState {
  function all<Field>(field: string, make: (items: never) => Field): Field | undefined {
    const items = parts.flatMap((part) => part[field] ?? []);
    return items.length > 0 ? make(items as never) : undefined;
  }
  const list = (paths: string[]) => paths;
  const table = <Value>(entries: [string, Value][]) => Object.fromEntries(entries);
  return {
    ...rest,
    files: all('files', table<SyncState['files'][string]>) ?? {},
    homeless: all('homeless', table<NonNullable<SyncState['homeless']>[string]>),
    renamed: all('renamed', table<string>),
    refused: all('refused', list),
    origins: { own: all('own', list), versions: all('versions', list), moving: all('moving', table<string[]>) },
  };
}

export const isDivided = (state: object | undefined): state is DividedState =>
  state !== undefined && 'parts' in state && isRecord(state.parts);

/**
 * Keeps what is known of each folder at the library's top in a file of its own, named by its content: only what has changed
 * is written. Nothing counts before the head names it, and what the head named before stays until the next time, so that a
 * crash at any moment leaves one state or the other, and never a mixture.
 */
export function keptState(files: PartFiles, head: StateHead): KeptState {
  /** False once a file was missing or damaged: what the head names need not be there. */
  let isSound = true;
  const inTurn = createQueue();

  async function readPart(name: string): Promise<Part | null> {
    const text = await files.read(name);
    return text !== null && files.hash(text) === name ? (parseJson(text) as Part) : null;
  }

  async function save({ state, folders }: Reached): Promise<void> {
    const found = await head.read();
    const former = isDivided(found) ? found.parts : {};
    const looked = folders && new Set(folders.map(keyOf));
    const { rest, parts } = divide(state);
    const named = Array.from(parts, ([folder, part]) => {
      const text = JSON.stringify(part);
      return { folder, name: files.hash(text), text };
    });
    const fresh = named.filter(({ folder, name }) => !isSound || former[folder] !== name);
    await files.write(new Map(fresh.map(({ name, text }) => [name, text])));
    const others = looked ? Object.entries(former).filter(([folder]) => !looked.has(folder)) : [];
    const present = Object.fromEntries<string>([
      ...others,
      ...named.map(({ folder, name }) => [folder, name] as const),
    ]);
    await head.replace({ ...rest, parts: present });
    isSound ||= !folders;
    await files.keepOnly(new Set([...Object.values(former), ...Object.values(present)]));
  }

  async function readDivided(): Promise<DividedState | undefined> {
    const found = await head.read();
    if (!found || isDivided(found)) return found;
    await save({ state: found });
    return (await head.read()) as DividedState;
  }

  return {
    read: (folders) =>
      inTurn(async () => {
        const found = await readDivided();
        if (!found) return { files: {} };
        const { parts: names, ...rest } = found;
        const wanted = folders && new Set(folders.map(keyOf));
        const parts: Part[] = [];
        for (const [folder, name] of Object.entries(names)) {
          if (wanted && !wanted.has(folder)) continue;
          const part = await readPart(name);
          isSound &&= part !== null;
          // What lies in the library folder itself then tells more than the remains.
          if (!part) return { files: {} };
          parts.push(part);
        }
        return join(rest, parts);
      }),
    save: (reached) => inTurn(() => save(reached)),
  };
}
