import { SET_FILE, type SetMeta, setMetaToJson } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { VaultError } from './errors.ts';
import { citeSourcesNow, forget, type ItemRef, itemAt, itemOf, letGo, reloadItem, reviveShown } from './items.ts';
import { readNew } from './letting-go.ts';
import type { LibraryState } from './library-state.ts';
import { cardsShown } from './map-tree.ts';
import { joinPath, setOf } from './paths.ts';
import { isGone, isThere, listWell } from './reading.ts';
import { changeEntry, dropSet, putEntry, readSetMeta, setFilePath } from './set-meta.ts';
import { inSources, listSources, noteFormerIds, noteLostSources } from './source-list.ts';
import { scanSources } from './source-scan.ts';
import { setStepsAside, takeStepsBack } from './steps-aside.ts';
import type { SetEntry } from './types.ts';

/** Twice what the requests under way can hold, so that each goes out full. Thousands at once would hold up the page. */
const AT_ONCE = 512;

/**
 * Reads the whole library: all sets with the names of their sources, and once `outlined` is done their maps and cards.
 * `mapsRead` is called between these.
 */
export async function load(vault: LibraryState, outlined: () => Promise<unknown>, mapsRead: () => void): Promise<void> {
  const entries = await listWell(vault.fs, '');
  const sets = entries.filter((entry) => entry.dir && !entry.name.startsWith('.')).map(({ name }) => name);
  // Sets that an earlier reading has met may be gone.
  await Promise.all([...new Set([...sets, ...vault.sets.keys()])].map((set) => loadOutline(vault, set)));
  await outlined();
  const itemsOf = async (set: string) => [...(await listItems(vault, set)), ...heldItems(vault, set)];
  const opened = (set: string) => vault.sets.get(set)?.meta.opened ?? '';
  // What was open lately comes first, and so stays in memory.
  const latestFirst = sets.filter((set) => vault.sets.has(set)).sort((a, b) => opened(b).localeCompare(opened(a)));
  const items = await Promise.all(latestFirst.map(itemsOf));
  await reloadItems(vault, items.flat(), mapsRead);
  const away = new Set(Array.from(vault.heads.values(), ({ set }) => set));
  for (const set of vault.parts.setsAway.difference(away)) vault.parts.noteSet(set);
}

/** Reads cards whose texts were let go, whatever else their sets hold. */
export async function loadTexts(vault: LibraryState, keys: readonly string[]): Promise<void> {
  const refs = keys.map((key) => itemOf('card', key));
  await reloadItems(vault, refs);
  const [missed] = refs.every(({ path }) => vault.missed.has(path)) ? refs : [];
  if (missed) throw new VaultError(tx('读不到文件：{name}', { name: missed.path }));
}

/** Reads the cards again of those sets that were let go. */
export async function loadAgain(vault: LibraryState, sets: Iterable<string>): Promise<void> {
  for (const set of [...sets]) {
    if (vault.isRead(set)) continue;
    await loadCards(vault, set);
    vault.parts.noteSet(set);
  }
}

async function loadOutline(vault: LibraryState, set: string): Promise<void> {
  const meta = await readSetMeta(vault, set);
  if (meta) await enter(vault, set, meta);
  else await dropIfGone(vault, set);
}

/**
 * Lists the sources in their turn: one that comes meanwhile would be missing from an older list. What the set says of
 * itself may have changed by then, and the set may be gone.
 */
function enter(vault: LibraryState, set: string, read: SetMeta): Promise<void> {
  const known = vault.sets.get(set)?.meta;
  function latest(): SetMeta | undefined {
    const held = vault.sets.get(set)?.meta;
    return held === known ? read : held;
  }
  return inSources(vault, set, async () => {
    const found = await scanSources(vault.fs, set, latest() ?? read);
    const meta = latest();
    if (!meta) return;
    noteFormerIds(vault, set, meta);
    noteLostSources(vault, set, found.sources);
    putEntry(vault, { id: set, meta, ...found });
    citeSourcesNow(vault, set);
  });
}

/** The set's maps and cards as they lie on disk. */
async function listItems(vault: LibraryState, set: string): Promise<ItemRef[]> {
  const list = async (folder: string) =>
    (await listWell(vault.fs, joinPath(set, folder))).flatMap(
      (entry) => itemAt(joinPath(set, folder, entry.name)) ?? [],
    );
  return (await Promise.all([list('maps'), list('cards')])).flat();
}

/** The set's cards, and those of other sets that its maps show. */
export async function loadCards(vault: LibraryState, set: string): Promise<void> {
  const known = Array.from(vault.heads.of(set).keys(), (key) => itemOf('card', key));
  // Of a set that was let go, the window has heard all since.
  const listed = vault.isRead() && vault.parts.setsAway.has(set) ? known : await listItems(vault, set);
  const own = listed.filter(({ kind }) => kind === 'card');
  const shown = vault.mapsOf(set).flatMap((map) => Array.from(cardsShown(map), (key) => itemOf('card', key).path));
  const lent = shown
    .flatMap((path) => itemAt(path) ?? [])
    .filter((ref) => ref.set !== set && vault.sets.has(ref.set) && !vault.cards.has(ref.key));
  await reloadItems(vault, [...own, ...lent]);
  const isUnread = ({ key }: ItemRef) => vault.heads.has(key);
  if (known.some(isUnread)) await reloadItems(vault, known.filter(isUnread));
  // Of one that can't be read by itself, the head stays until it can.
  const missed = known.every(isUnread) && known.find(({ path }) => vault.missed.has(path));
  if (missed) throw new VaultError(tx('读不到文件：{name}', { name: missed.path }));
}

/** Reads a set with all it holds. */
export const loadSet = (vault: LibraryState, set: string, meta: SetMeta): Promise<void> =>
  vault.parts.during(readSet(vault, set, meta));

async function readSet(vault: LibraryState, set: string, meta: SetMeta): Promise<void> {
  const isKnown = vault.sets.has(set);
  const [items] = await Promise.all([listItems(vault, set), enter(vault, set, meta)]);
  const held = isKnown ? heldItems(vault, set) : [];
  await reloadItems(vault, [...items, ...held]);
  vault.parts.noteSet(set);
  if (!isKnown) takeStepsBack(vault, set);
}

/** The cards and maps that the engine holds of a set, also those whose files may be gone. */
function heldItems(vault: LibraryState, set: string): ItemRef[] {
  const keys = (items: ReadonlyMap<string, unknown>) => [...items.keys()].filter((key) => key.startsWith(`${set}/`));
  const cards = [...keys(vault.cards), ...vault.heads.of(set).keys()];
  return [...keys(vault.maps).map((key) => itemOf('map', key)), ...cards.map((key) => itemOf('card', key))];
}

/** Maps first: they tell which cards are still in use. */
async function reloadItems(vault: LibraryState, refs: readonly ItemRef[], mapsRead?: () => void): Promise<void> {
  const items = [...new Map(refs.map((ref) => [ref.path, ref])).values()];
  for (const kind of ['map', 'card']) {
    const waiting = items.filter((ref) => ref.kind === kind).values();
    const reloadNext = async () => {
      for (const ref of waiting) {
        // Only the reading of the whole library has others that go before it.
        if (mapsRead && vault.parts.pause) await vault.parts.pause;
        const isNew = mapsRead !== undefined && kind === 'card' && !vault.cards.has(ref.key);
        await (isNew ? readNew(vault, ref) : reloadItem(vault, ref));
      }
    };
    await Promise.all(Array.from({ length: Math.min(AT_ONCE, items.length) }, reloadNext));
    if (kind === 'map') mapsRead?.();
  }
  for (const ref of items) {
    const map = ref.kind === 'map' && vault.files.buried.size > 0 && vault.maps.get(ref.key);
    if (map) await reviveShown(vault, map);
  }
}

/** Thousands of sources are compared by their paths alone, which say all else of them. */
function saySame({ sources, ...one }: SetEntry, { sources: others, ...other }: SetEntry): boolean {
  const isSameList = sources.length === others.length && sources.every(({ path }, at) => path === others[at]!.path);
  return isSameList && JSON.stringify(one) === JSON.stringify(other);
}

async function reloadSet(vault: LibraryState, set: string): Promise<void> {
  const meta = await readSetMeta(vault, set);
  if (!meta) return dropIfGone(vault, set);
  const before = vault.sets.get(set);
  await loadSet(vault, set, meta);
  const now = vault.sets.get(set);
  if (now !== before && !(now && before && saySame(now, before))) vault.touch(set);
}

async function dropIfGone(vault: LibraryState, set: string): Promise<void> {
  const gone = await isGone(vault.fs, setFilePath(set));
  // Nobody can tell whether the last set of a library is gone, but only what is there can be damaged.
  vault.noteReadable(setFilePath(set), gone || !(await isThere(vault.fs, setFilePath(set))));
  if (!gone) vault.noteMissed(setFilePath(set));
  else if (vault.sets.has(set)) forgetSet(vault, set);
}

export function forgetSet(vault: LibraryState, set: string): void {
  setStepsAside(vault, set);
  for (const ref of heldItems(vault, set)) {
    forget(vault, ref);
    letGo(vault, ref);
    vault.touch(ref.key);
  }
  for (const path of vault.unreadable) if (path.startsWith(`${set}/`)) vault.noteReadable(path, true);
  for (const { path } of vault.sets.get(set)?.sources ?? []) vault.noteSourceChange(joinPath(set, path));
  dropSet(vault, set);
  vault.parts.forgetSet(set);
  vault.touch(set);
}

async function reloadMeta(vault: LibraryState, set: string): Promise<void> {
  const path = setFilePath(set);
  await vault.turns.take(path, async () => {
    const meta = await readSetMeta(vault, set);
    const entry = vault.sets.get(set);
    if (!entry) return;
    if (!meta) return dropIfGone(vault, set);
    if (setMetaToJson(meta) === setMetaToJson(entry.meta)) return;
    noteFormerIds(vault, set, meta);
    changeEntry(vault, set, { meta });
    citeSourcesNow(vault, set);
    vault.touch(path);
  });
}

/** Lists the set's sources anew, and lets views read those at the paths again. */
async function reloadSources(vault: LibraryState, set: string, paths: readonly string[]): Promise<void> {
  await inSources(vault, set, () => listSources(vault, set));
  for (const path of paths) {
    vault.whereabouts.forgetId(path);
    vault.noteSourceChange(path);
    vault.touch(path);
  }
}

/** Follows changes made elsewhere to the files at these paths; a set folder's path stands for all it holds. */
export async function reloadPaths(vault: LibraryState, paths: readonly string[]): Promise<void> {
  const whole = new Set<string>();
  const metas = new Set<string>();
  const items: ItemRef[] = [];
  const sources: string[] = [];
  for (const path of new Set([...paths, ...vault.missed])) {
    const [set = '', folder, inner] = path.split('/');
    const item = itemAt(path);
    if (set === '' || set.startsWith('.')) continue;
    if (!vault.sets.has(set) || folder === undefined) whole.add(set);
    else if (folder === SET_FILE) metas.add(set);
    else if (folder === 'sources') sources.push(path);
    else if (item) items.push(item);
    else if (inner === undefined && (folder === 'cards' || folder === 'maps')) whole.add(set);
  }
  await Promise.all([...whole].map((set) => reloadSet(vault, set)));
  await Promise.all([...metas].map((set) => reloadMeta(vault, set)));
  await reloadItems(
    vault,
    items.filter(({ set }) => vault.sets.has(set) && !whole.has(set)),
  );
  const bySet = Map.groupBy(sources, setOf);
  await Promise.all([...bySet].map(([set, changed]) => reloadSources(vault, set, changed)));
}
