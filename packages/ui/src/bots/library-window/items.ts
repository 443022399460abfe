/*
 * Works out which files a library tool call concerns. Before the call, `filesToReload` names the
 * files to read again from disk; after a successful one, `touchedItems` tells what was read and
 * from what kind of source. Both tell readers from writers by the same set of tool names. In the
 * results an empty list means that nothing was read, while null means that it can't be told.
 */
import { APP_TOOL_DECLS } from '@lumivane/ai/library-tools';
import type { LibraryItem } from '@lumivane/core/channels';
import type { CardHead } from '@lumivane/core/formats';
import { type SetEntry, type Vault, walkMapNodes } from '@lumivane/core/library';
import { type Args, normalizeCardRef, resolveMapRef } from '../../agents/library-tools/index.ts';

/** Tools that only look. What they read may come from outside. */
const LIBRARY_READ_TOOLS = new Set(APP_TOOL_DECLS.filter(({ write }) => !write).map(({ name }) => name));
const HANDWRITING = new Set<string | null>(['inkbook', 'inkcanvas']);

/**
 * Takes one reference or a list, and drops those that are empty after normalizing.
 */
const cardRefs = (given: unknown): string[] =>
  (Array.isArray(given) ? given : [given]).map(normalizeCardRef).filter(Boolean);

/**
 * The files of a set that a call names, shows or may write to, as library paths. The window is told of the application's
 * own changes, but never of those that another program makes in cards and maps.
 */
export function filesToReload(vault: Vault, tool: string, set: string, { card, cards, map }: Args): string[] {
  const writes = !LIBRARY_READ_TOOLS.has(tool);
  const isAboutMaps = writes || map !== undefined || tool === 'app_map_outline';
  // All maps of the set, even if the call names one, since a map may be named in a way that only
  // its current content resolves.
  const maps = isAboutMaps ? vault.mapsOf(set).map(({ id }) => `${set}/maps/${id}.map.json`) : [];
  // In set 's', both 'owl' and 's/owl' give 's/cards/owl.md'. A reference to another set, such as
  // 't/owl', gives nothing, and so does an id with a further slash.
  const given = cardRefs([card, ...(Array.isArray(cards) ? cards : [])]).flatMap((reference) => {
    const key = reference.includes('/') ? reference : `${set}/${reference}`;
    const id = key.startsWith(`${set}/`) ? key.slice(set.length + 1) : '';
    return id && !id.includes('/') ? `${set}/cards/${id}.md` : [];
  });
  return [...(writes ? [`${set}/.set.json`] : []), ...maps, ...given];
}

/**
 * An unknown map makes `resolveMapRef` throw; here that becomes null, so that preparing a call
 * doesn't fail.
 */
export function namedMap(given: unknown, set: string): string | null {
  if (typeof given !== 'string' || !given.trim()) return null;
  try {
    return resolveMapRef(given, set);
  } catch {
    return null;
  }
}

function cardItem(vault: Vault, card: CardHead): LibraryItem {
  const sources = vault.sets.get(card.set)?.sources;
  // No path gives null, and a path that the set doesn't list counts as 'web'.
  const kindOf = (path: string | undefined) =>
    path === undefined ? null : (sources?.find((source) => source.path === path)?.kind ?? 'web');
  // A card merged from several parts takes the first kind that isn't handwriting, ahead of the
  // card's own source.
  const merged = (card.parts ?? []).map(({ source }) => kindOf(source)).find((kind) => kind && !HANDWRITING.has(kind));
  return { path: `${card.set}/cards/${card.id}.md`, source: merged ?? kindOf(card.source) };
}

const sourceItem = ({ id }: SetEntry, { path, kind }: SetEntry['sources'][number]): LibraryItem => ({
  path: `${id}/${path}`,
  source: kind,
});

function readCards(vault: Vault, given: unknown): LibraryItem[] | null {
  // Looks for the full reference first, then for a bare id in any set. One card that isn't found
  // makes the whole result null, while an empty request gives an empty list.
  const found = cardRefs(given ?? []).map(
    (reference) => vault.known.card(reference) ?? vault.known.allCards().find(({ id }) => id === reference),
  );
  return found.every((card) => card !== undefined) ? found.map((card) => cardItem(vault, card)) : null;
}

function mapCards(vault: Vault, key: string | null): LibraryItem[] | null {
  const map = vault.map(key ?? '');
  if (!map) return null;
  const items: LibraryItem[] = [];
  // Nodes without a known card are passed over. A card that stands at two nodes is listed twice.
  walkMapNodes(map, (node) => {
    const card = vault.known.card(node.card ?? '');
    if (card) items.push(cardItem(vault, card));
  });
  return items;
}

function readSource(set: SetEntry, given: unknown): LibraryItem[] | null {
  // './a.pdf' and '/a.pdf' both become 'a.pdf', which matches a source by path, by name or as
  // 'sources/a.pdf'.
  const name = String(given ?? '').replace(/^\.?\//, '');
  const found = set.sources.find(
    (source) => [source.path, source.name].includes(name) || source.path === `sources/${name}`,
  );
  return found ? [sourceItem(set, found)] : null;
}

/** What a successful call read; null when that can't be told. */
export function touchedItems(vault: Vault, tool: string, setId: string | null, args: Args): LibraryItem[] | null {
  if (!LIBRARY_READ_TOOLS.has(tool) || tool === 'app_state') return [];
  if (tool === 'app_read_cards') return readCards(vault, args.cards);
  if (tool === 'app_map_outline') return mapCards(vault, setId && namedMap(args.map, setId));
  const set = vault.sets.get(setId ?? '');
  if (set && tool === 'app_list_sources') return set.sources.map((source) => sourceItem(set, source));
  if (set && tool === 'app_read_source') return readSource(set, args.source);
  // Any other reading tool is taken to have read every card of the set, or of the whole library
  // when no set is known.
  const cards = vault.known.allCards().filter((card) => !set || card.set === set.id);
  return cards.map((card) => cardItem(vault, card));
}
