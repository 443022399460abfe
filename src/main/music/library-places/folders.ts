/** Clicks on several items shortly after one another ask the engine once. */
const REMEMBERED = 5000;

export interface LibraryDirs {
  /** Of the instrument library and its further locations. */
  roots: string[];
  /** Folders of the user's own that the library uses where they lie. */
  mounts: string[];
}

type Row = Record<string, unknown>;

export interface LibraryDirsOptions {
  /** The folder that is there without the engine too. */
  root(): string;
  /** Runs one of the engine's library queries; starts the engine if need be. */
  query(method: string, params: { args: Row }): Promise<unknown>;
  now?(): number;
}

const pathsOf = (rows: unknown): string[] =>
  (Array.isArray(rows) ? (rows as Row[]) : []).flatMap(({ path }) => (typeof path === 'string' ? [path] : []));

/** Looks up which folders hold instruments. An engine that doesn't answer leaves the first of them. */
export function createLibraryDirs({ root, query, now = Date.now }: LibraryDirsOptions): () => Promise<LibraryDirs> {
  let last: { at: number; dirs: LibraryDirs } | undefined;

  async function ask(method: string, args: Row): Promise<Row> {
    const answer = (await query(method, { args }).catch(() => null)) as { ok?: boolean; result?: Row } | null;
    return (answer?.ok !== false && answer?.result) || {};
  }

  return async () => {
    if (last && now() - last.at < REMEMBERED) return last.dirs;
    const [{ locations }, { items }] = await Promise.all([
      ask('library.locations', {}),
      ask('library.list', { installed: true, level: 'pack' }),
    ]);
    const supplied = Array.isArray(items) ? items.filter(({ userSupplied }: Row) => userSupplied === true) : [];
    const dirs = { roots: [root(), ...pathsOf(locations)], mounts: pathsOf(supplied) };
    last = { at: now(), dirs };
    return dirs;
  };
}
