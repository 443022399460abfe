/*
 * From the names that a model writes to sets, maps, sources and folders. Every refusal says what there is instead.
 */
import { type MindMap, mapKey } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { baseName, foldName, isSameName, type SourceEntry } from '@lumivane/core/library';
import { COLOR_NAMES } from '../../kit/appearance/index.ts';
import { app, library, setOf } from './library.ts';
import { listed, quoted, textArg } from './wording.ts';

/** For reading, the first item of a name will do. Nothing is changed on a guess. */
export type Purpose = 'read' | 'change';

/** What the first test that finds anything finds; for a change that must be a single item. */
function bestMatch<Item>(
  items: readonly Item[],
  tests: ((item: Item) => boolean)[],
  purpose: Purpose,
  [reference, nameOf]: [reference: string, nameOf: (item: Item) => string],
): Item | undefined {
  const found = tests.map((test) => items.filter(test)).find((matches) => matches.length > 0) ?? [];
  if (purpose === 'read' || found.length < 2) return found[0];
  const names = listed(found.map(nameOf));
  throw new Error(
    mt(
      `「${reference}」对上了好几个，请写明是哪一个：${names}`,
      `"${reference}" matches several; name one of them: ${names}`,
    ),
  );
}

/** Gives the set's id. */
export function resolveSetRef(reference: unknown, purpose: Purpose = 'read'): string {
  const { sets } = library();
  const s = textArg(reference);
  if (!s) {
    const { set } = app();
    if (set !== null && sets.has(set)) return set;
    throw new Error(tx('没有打开的集合；请传 set（集合名或 id），可用 app_state 查看全部集合'));
  }
  if (sets.has(s)) return s;
  const all = [...sets.values()];
  const found = bestMatch(all, [({ meta }) => meta.name === s, ({ meta }) => isSameName(meta.name, s)], purpose, [
    s,
    ({ id }) => id,
  ]);
  if (found) return found.id;
  const names = listed(all.map(({ meta }) => meta.name));
  throw new Error(mt(`没有集合「${s}」。现有：${names}`, `No collection "${s}". Existing: ${names}`));
}

/** The set that the argument names, if it names any. */
export const givenSet = (reference: unknown, purpose?: Purpose): string | undefined =>
  textArg(reference) ? resolveSetRef(reference, purpose) : undefined;

export const normalizeMapRef = (reference: unknown): string => textArg(reference).replace(/^map\s*[:：]\s*/i, '');

const titlesOf = (maps: MindMap[]): string => listed(maps.map(({ title }) => title));

function defaultMap(set?: string): string {
  const vault = library();
  const open = vault.map(app().map ?? '');
  if (open && (set === undefined || open.set === set)) return mapKey(open);
  if (set === undefined) throw new Error(tx('当前没有打开脑图；请传 map（脑图标题或 id）'));
  const maps = vault.mapsOf(set);
  const [only] = maps;
  if (!only) throw new Error(tx('这个集合还没有脑图；先用 app_create_map 建一张'));
  if (maps.length === 1) return mapKey(only);
  const [n, titles] = [maps.length, titlesOf(maps)];
  throw new Error(
    mt(
      `集合里有 ${n} 张脑图，请用 map 指定一张：${titles}`,
      `The collection has ${n} maps; specify one with map: ${titles}`,
    ),
  );
}

/** What remains of a title written as in a key, after its set. */
export const withoutSet = (reference: string, set: string): string =>
  reference.startsWith(`${set}/`) ? reference.slice(set.length + 1) : reference;

/** The key of the map with this key, id or title. */
export function findMap(r: string, set: string | undefined, purpose: Purpose): string | undefined {
  const vault = library();
  if (vault.map(r)) return r;
  const maps = set === undefined ? vault.allMaps() : vault.mapsOf(set);
  const isCalled = (name: string) => (map: MindMap) => map.id === name || map.title === name;
  const found = bestMatch(maps, [isCalled(r), isCalled(withoutSet(r, set ?? ''))], purpose, [r, mapKey]);
  return found && mapKey(found);
}

/** Gives the map's key. */
export function resolveMapRef(reference: unknown, set?: string, purpose: Purpose = 'read'): string {
  const r = normalizeMapRef(reference);
  const found = r ? findMap(r, set, purpose) : defaultMap(set);
  if (found) return found;
  const titles = set === undefined ? '' : titlesOf(library().mapsOf(set));
  const there = titles && mt(`集合里的脑图：${titles}`, `Maps in the collection: ${titles}`);
  throw new Error(mt(`没有脑图「${r}」。${there}`, `No map "${r}". ${there}`));
}

export function resolveSourceRef(set: string, reference: unknown, purpose: Purpose = 'read'): SourceEntry {
  const { sources } = setOf(set);
  const s = textArg(reference).replace(/^\.?\/+/, '');
  const names = () => listed(sources.map(({ name }) => name));
  // Every name begins with the empty one.
  if (!s && purpose === 'change')
    throw new Error(
      mt(`原文的名字不能为空，可用：${names()}`, `The source's name must not be empty. Available: ${names()}`),
    );
  const found = bestMatch(
    sources,
    [
      ({ path, name }) => path === s || name === s || path === `sources/${s}`,
      ({ path, name }) => isSameName(name, s) || isSameName(path, `sources/${s}`),
      ({ name }) => foldName(name).startsWith(foldName(s)),
    ],
    purpose,
    [s, ({ path }) => path],
  );
  if (found) return found;
  throw new Error(
    mt(`集合里没有原文「${s}」，可用：${names()}`, `No source "${s}" in the collection. Available: ${names()}`),
  );
}

/** The path of the named source, or without a name of the one that the window has open. */
export function readingSourceRef(set: string, reference: unknown): string {
  const name = textArg(reference);
  if (!name) {
    const { set: open, source } = app();
    if (open !== set || source === null) throw new Error(tx('当前没有打开原文'));
    return source;
  }
  const { sources } = setOf(set);
  const found =
    sources.find((source) => source.name === name || source.path === name) ??
    sources.find((source) => isSameName(source.name, name) || isSameName(source.path, name)) ??
    sources.find((source) => foldName(source.name).startsWith(foldName(name)));
  if (found) return found.path;
  throw new Error(tx('集合里没有原文「{name}」，可用：{v1}', { name, v1: listed(sources.map(({ name }) => name)) }));
}

/** A folder argument as a path below `sources`; empty for the top level. */
export const folderArg = (reference: unknown): string =>
  textArg(reference)
    .replace(/^sources\//, '')
    .replace(/^\/+|\/+$/g, '');

export function resolveFolderRef(set: string, reference: unknown): string {
  const s = folderArg(reference);
  if (!s) throw new Error(tx('需要 folder（文件夹路径）'));
  const { folders } = setOf(set);
  const sameEnd = folders.filter((folder) => isSameName(baseName(folder), s));
  const found =
    folders.find((folder) => folder === s) ??
    folders.find((folder) => isSameName(folder, s)) ??
    (sameEnd.length === 1 ? sameEnd[0] : undefined);
  if (found !== undefined) return found;
  const there =
    folders.length > 0
      ? mt(`现有：${listed(folders)}`, `Existing: ${listed(folders)}`)
      : mt('这个集合还没有原文文件夹', 'This collection has no source folders yet');
  throw new Error(mt(`没有文件夹「${s}」。${there}`, `No folder "${s}". ${there}`));
}

/** Nothing for an empty argument. */
export function resolveColor(reference: unknown): string | undefined {
  const color = textArg(reference).toLowerCase().replace('grey', 'gray');
  if (!color) return undefined;
  if (COLOR_NAMES.some((name) => name === color)) return color;
  const [given, known] = [quoted(color), listed(COLOR_NAMES)];
  throw new Error(mt(`没有${given}这种颜色，可用：${known}`, `There is no color ${given}. Available: ${known}`));
}
