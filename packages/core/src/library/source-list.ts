import { kidsOf, LIB_FILE, type SetMeta } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { sourceIdOf } from './citations.ts';
import { HoldsSetsError, VaultError } from './errors.ts';
import { citeSourcesNow } from './items.ts';
import type { LibraryState } from './library-state.ts';
import { joinPath } from './paths.ts';
import { changeEntry, changeMeta, withNewSources } from './set-meta.ts';
import { scanSources, sortedFolders, sortedSources } from './source-scan.ts';
import { takeReturnedBack } from './steps-aside.ts';
import type { SetEntry, SourceEntry } from './types.ts';

/** Runs work on a set's sources when nothing else changes or lists them, so that two files never take one name. */
export const inSources = <Result>(vault: LibraryState, set: string, work: () => Promise<Result>): Promise<Result> =>
  vault.turns.take(joinPath(set, 'sources'), async () => {
    try {
      return await work();
    } catch (error) {
      // A failure on the way leaves open how far it got; refusals come before anything is changed.
      if (!(error instanceof VaultError)) await listSources(vault, set);
      throw error;
    }
  });

/** Before the set's sources are listed anew, as `found`. */
export function noteLostSources(vault: LibraryState, set: string, found: readonly { path: string }[]): void {
  const known = new Set(vault.sets.get(set)?.sources.map(({ path }) => path));
  const present = new Set(found.map(({ path }) => path));
  vault.whereabouts.noteLost(known, present, (path) => joinPath(set, path));
}

/** Before `meta` takes the place of what the set said of its sources. */
export function noteFormerIds(vault: LibraryState, set: string, meta: SetMeta): void {
  const entry = vault.sets.get(set);
  for (const { path, name } of entry?.sources ?? []) {
    const id = meta.sourceAdded?.[name] === undefined ? sourceIdOf(entry!, path) : undefined;
    if (id !== undefined) vault.whereabouts.noteId(joinPath(set, path), id);
  }
}

/** Lists the set's sources as they are on disk. */
export async function listSources(vault: LibraryState, set: string): Promise<void> {
  const meta = vault.sets.get(set)?.meta;
  if (!meta) return;
  const found = await scanSources(vault.fs, set, meta);
  noteLostSources(vault, set, found.sources);
  changeEntry(vault, set, found);
  citeSourcesNow(vault, set);
  await takeReturnedBack(vault, set);
  vault.announce();
}

export function needSet(vault: LibraryState, set: string): SetEntry {
  const entry = vault.sets.get(set);
  if (!entry) throw new VaultError(tx('集合不存在：{set}', { set }));
  return entry;
}

export function needSource(vault: LibraryState, set: string, path: string): SourceEntry {
  const source = vault.sets.get(set)?.sources.find((entry) => entry.path === path);
  if (!source) throw new VaultError(tx('找不到这份原文'));
  return source;
}

/** A set holds either files or child sets. */
export async function assertTakesFiles(vault: LibraryState, set: string): Promise<void> {
  const lib = await vault.readText(LIB_FILE);
  const kids = kidsOf(lib, set, [...vault.sets.keys()]);
  const nameOf = (id: string) => vault.sets.get(id)?.meta.name || id;
  if (kids.length > 0) throw new HoldsSetsError(set, nameOf(set), kids.map(nameOf));
}

/** The folder with every folder above it, the topmost first. */
export const withParents = (folder: string): string[] =>
  folder.split('/').map((_, index, names) => names.slice(0, index + 1).join('/'));

/** Lists sources that have come into the set. */
export function addEntries(vault: LibraryState, set: string, entries: readonly SourceEntry[]): void {
  const { sources, folders } = needSet(vault, set);
  const paths = new Set(entries.map(({ path }) => path));
  const others = sources.filter(({ path }) => !paths.has(path));
  const above = entries.flatMap(({ folder }) => (folder ? withParents(folder) : []));
  changeEntry(vault, set, {
    sources: sortedSources([...others, ...entries]),
    folders: above.length > 0 ? sortedFolders([...folders, ...above]) : folders,
  });
}

export function dropEntry(vault: LibraryState, { set, path }: SourceEntry): void {
  changeEntry(vault, set, { sources: needSet(vault, set).sources.filter((entry) => entry.path !== path) });
}

/**
 * Records when sources come, one after another, before their files are there: without it a card would take one for the
 * former source of its name, or not know it again.
 */
export async function noteAdded(vault: LibraryState, set: string, names: readonly string[]): Promise<void> {
  if (names.length > 0) await changeMeta(vault, set, (meta) => withNewSources(meta, names));
}

/** Records that an agent brings a source, before the file is there. */
export async function noteAgents(vault: LibraryState, set: string, name: string): Promise<void> {
  await changeMeta(vault, set, (before) => {
    const meta = withNewSources(before, [name]);
    return { ...meta, agentSources: { ...meta.agentSources, [meta.sourceAdded![name]!]: 'ai' } };
  });
}

/** From now on the source counts as the user's own. */
export const adoptFromAgent = (vault: LibraryState, set: string, name: string): Promise<void> =>
  changeMeta(vault, set, (meta) => {
    const { [meta.sourceAdded?.[name] ?? '']: maker, ...others } = meta.agentSources ?? {};
    return maker === undefined ? meta : { ...meta, agentSources: others };
  });

/** The path below `sources`, free of steps that lead out of it. */
export const folderPath = (folder = ''): string =>
  folder
    .split('/')
    .filter((name) => name !== '' && name !== '.' && name !== '..')
    .join('/');
