import { cardKey } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { UnseenError } from './errors.ts';
import { cardIn, contentsOf, type Item, itemOf, itemsLike, look, shownItem } from './items.ts';
import type { LibraryState } from './library-state.ts';
import { loadSet } from './loading.ts';
import { baseName, joinPath } from './paths.ts';
import { readSetMeta } from './set-meta.ts';
import { scanSources } from './source-scan.ts';
import type { VaultPatch } from './types.ts';

export function holdsNews(now: Item, before: Item | null | undefined): boolean {
  if (now === before) return false;
  const known = before ? contentsOf(before) : [];
  return !contentsOf(now).every((text) => known.includes(text));
}

export function requireNone(names: string[]): void {
  if (names.length === 0) return;
  throw new UnseenError(
    tx('{names}刚在别处改过，所以这一步没有做。先看看现在的内容', { names: names.slice(0, 3).join(tx('、')) }),
  );
}

/**
 * Looks at the files of all that is about to be deleted. Others may have written in them what this window has yet to hear
 * of: then it shows that, and fails.
 */
export async function requireSeen(vault: LibraryState, patches: readonly VaultPatch[]): Promise<void> {
  const deleted = patches.flatMap((patch) =>
    (patch.kind === 'card' || patch.kind === 'map') && patch.before && !patch.after ? [patch] : [],
  );
  if (!vault.mergeOnWrite || deleted.length === 0) return;
  const seen = vault.seq;
  const changed = await Promise.all(
    deleted.map(async (patch) => {
      const ref = itemOf(patch.kind, patch.key);
      const shown = shownItem(vault, ref);
      await vault.turns.take(ref.path, () => look(vault, ref));
      const now = itemsLike(vault, ref).get(ref.key);
      return now && holdsNews(now, shown) ? nameOf(vault, patch) : [];
    }),
  );
  if (vault.seq !== seen) vault.announce();
  requireNone(changed.flat());
}

/** What a window shows of a set at one moment. */
export interface SetContents {
  cards: ReadonlyMap<string, Item>;
  maps: ReadonlyMap<string, Item>;
  /** Their library paths. */
  sources: ReadonlySet<string>;
}

export function contentsOfSet(vault: LibraryState, set: string): SetContents {
  const own = (kind: 'card' | 'map', items: ReadonlyMap<string, Item>) =>
    new Map(
      [...items].flatMap(([key, { set: home }]) => {
        const shown = home === set && shownItem(vault, itemOf(kind, key));
        return shown ? [[key, shown] as const] : [];
      }),
    );
  const sources = (vault.sets.get(set)?.sources ?? []).map(({ path }) => joinPath(set, path));
  return { cards: own('card', vault.cards), maps: own('map', vault.maps), sources: new Set(sources) };
}

/** The same for a whole set: its folder takes along whatever has come into it. */
export async function requireSetSeen(vault: LibraryState, set: string, seen: SetContents): Promise<void> {
  if (!vault.mergeOnWrite) return;
  const meta = await readSetMeta(vault, set);
  if (!meta) return;
  await loadSet(vault, set, meta);
  vault.announce();
  const now = contentsOfSet(vault, set);
  const newIn = (kind: 'card' | 'map', items: ReadonlyMap<string, Item>, known: ReadonlyMap<string, Item>) =>
    [...items]
      .filter(([key, item]) => holdsNews(item, known.get(key)))
      .map(([key, item]) => nameOf(vault, { kind, key, before: null, after: item } as VaultPatch));
  const cards = newIn('card', now.cards, seen.cards);
  const sources = [...now.sources.difference(seen.sources)].map((key) =>
    nameOf(vault, { kind: 'move', key, before: null, after: null }),
  );
  // A map that shows new cards says no more than these.
  requireNone([...cards, ...sources, ...(cards.length > 0 ? [] : newIn('map', now.maps, seen.maps))]);
}

/** When each of the cards in a folder like a set's was written. */
export async function cardTimes(vault: LibraryState, folder: string): Promise<Map<string, number | undefined>> {
  const files = await vault.fs.list(joinPath(folder, 'cards'), { times: true });
  return new Map(files.map(({ name, mtime }) => [name, mtime]));
}

/**
 * Names what others have put into a set that has gone into the trash, unseen here: documents, and words in cards since
 * these were `listed`.
 */
export async function lateWords(
  vault: LibraryState,
  set: string,
  trashed: string,
  listed: ReadonlyMap<string, number | undefined>,
  seen: SetContents,
): Promise<string[]> {
  if (!vault.mergeOnWrite) return [];
  const now = await cardTimes(vault, trashed);
  const changed = [...now].filter(([name, time]) => !listed.has(name) || listed.get(name) !== time);
  const late = changed.map(async ([name]) => {
    const card = cardIn(joinPath(set, 'cards', name), (await vault.readText(joinPath(trashed, 'cards', name))) ?? '');
    const isNews = card && holdsNews(card, vault.cards.get(cardKey(card)));
    return isNews ? nameOf(vault, { kind: 'card', key: '', before: null, after: card }) : [];
  });
  const { sources } = await scanSources(vault.fs, trashed, {});
  const added = sources.filter(({ path }) => !seen.sources.has(joinPath(set, path)));
  return [...(await Promise.all(late)).flat(), ...added.map(({ path }) => sourceLabel(path))];
}

export const sourceLabel = (path: string): string => tx('原文「{v0}」', { v0: baseName(path) });

export function nameOf(vault: LibraryState, patch: VaultPatch): string {
  if (patch.kind === 'source' || patch.kind === 'move') return sourceLabel(patch.key);
  if (patch.kind === 'map') {
    const map = vault.map(patch.key) ?? patch.after ?? patch.before;
    return tx('脑图「{v0}」', { v0: map?.title ?? '' });
  }
  const card = vault.card(patch.key) ?? patch.after ?? patch.before;
  const t = (card?.title || card?.excerpt || '')
    .replace(/\\([*_`#>$])|[*_`#>$\\]/g, '$1')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 24);
  return t ? tx('卡片「{t}」', { t }) : tx('一张卡片');
}
