/*
 * Tells an agent what the library holds and what the window shows, and opens sets, maps, sources
 * and cards in that window. The describing half only reads, and keeps its summary of the sets
 * until something in it changes. The opening half resolves all references first and then changes
 * the app state in a fixed order, because each step builds on the state that the one before has
 * set.
 */
import { mapKey } from '@lumivane/core/formats';
import { getLang, mt } from '@lumivane/core/i18n';
import { baseName, findNode, type Vault } from '@lumivane/core/library';
import { nextNonce, type ReadingView, setAppMode } from '../../../frame/app/index.ts';
import { openChatMap } from '../../thread/index.ts';
import { resolveCard } from '../card-lookups.ts';
import { type Args, app, cardOf, library, mapOf, setName } from '../library.ts';
import { givenSet, resolveMapRef, resolveSetRef, resolveSourceRef } from '../lookups.ts';
import { cardBrief, cardDetailText, mapMention, mapOutlineText, splitViewLine } from '../texts.ts';
import { countArg, firstOf, lines, listed, quoted, requiredList, textArg } from '../wording.ts';

const MOST_SETS = 300;
const MOST_MAPS = 8;
const MOST_CARDS = 50;
const VIEWS: readonly ReadingView[] = ['read', 'split', 'map', 'note'];

function describeSets(vault: Vault): string {
  const cards = new Map<string, number>();
  // Counted in one pass over all cards, so that describing many sets does not search the cards
  // again for each.
  for (const { set } of vault.known.allCards()) cards.set(set, (cards.get(set) ?? 0) + 1);
  const maps = Map.groupBy(vault.maps.values(), ({ set }) => set);
  // Spread into a new array because `sort` works in place. Sets that were never opened compare as
  // an empty string and come last.
  const latestFirst = [...vault.sets.values()].sort((a, b) => (b.meta.opened ?? '').localeCompare(a.meta.opened ?? ''));
  const sets = latestFirst.map(({ id, sources }) => {
    // The id is added only where it differs from the name, since it would otherwise be said twice.
    const name = quoted(setName(id)) + (setName(id) === id ? '' : ` (set: ${id})`);
    const [n, own] = [cards.get(id) ?? 0, maps.get(id) ?? []];
    const titles = listed(
      firstOf(
        own.map(({ title }) => quoted(title)),
        MOST_MAPS,
      ),
    );
    return mt(
      `- ${name}：${sources.length} 份原文，${n} 张卡片；脑图：${titles}`,
      `- ${name}: ${sources.length} source(s), ${n} card(s); maps: ${titles}`,
    );
  });
  if (sets.length === 0) return mt('书库里还没有集合。', 'The library has no collections yet.');
  const heading = mt(
    `书库里有 ${sets.length} 个集合，最近用过的在前：`,
    `The library has ${sets.length} collection(s), last used first:`,
  );
  return lines(heading, ...firstOf(sets, MOST_SETS));
}

let described: { from: unknown[]; text: string } | undefined;

/** Agents ask often, and a library may hold tens of thousands of cards: described anew when anything has changed. */
function setLines(): string {
  const vault = library();
  // Everything the text depends on, compared one by one with `===`. The language belongs here
  // because the text is translated, and the set objects show when one is replaced, added or gone.
  // Anything new that `describeSets` reads has to be covered here too, or the old text is served.
  const from = [
    vault,
    vault.rev,
    vault.maps.size,
    vault.cards.size + vault.heads.size,
    getLang(),
    ...vault.sets.values(),
  ];
  // The lengths are compared first: if the last set disappears, all the remaining parts may still
  // match. Before the first call `described` is undefined, which also counts as different.
  if (from.length !== described?.from.length || from.some((part, index) => part !== described?.from[index]))
    described = { from, text: describeSets(vault) };
  return described.text;
}

function openLines(): string {
  const { set, source, page, pageCount, map, card, node } = app();
  const vault = library();
  if (set === null) return mt('窗口里没有打开的集合。', 'No collection is open in the window.');
  const [shownMap, selected] = [vault.map(map ?? ''), vault.card(card ?? '')];
  const position =
    pageCount > 0 ? mt(`，第 ${page} / ${pageCount} 页或节`, `, page or section ${page} of ${pageCount}`) : '';
  return lines(
    mt(`打开的集合：${setName(set)}`, `Open collection: ${setName(set)}`),
    source && mt(`打开的原文：${baseName(source)}${position}`, `Open source: ${baseName(source)}${position}`),
    splitViewLine(set),
    shownMap && mt('打开的', 'Open: ') + mapMention(shownMap),
    selected &&
      `${mt('选中的卡片：', 'Selected card: ')}${node ? `node:${node} ` : ''}card:${selected.id} ${cardBrief(selected)}`,
  );
}

export const state = (): string => lines(setLines(), openLines());

export function readCards(args: Args, reader: string): string {
  const set = givenSet(args.set);
  const references = requiredList(args.cards, 'cards');
  const texts = references.slice(0, MOST_CARDS).map((reference) => cardDetailText(reader, reference, set));
  // Only the first 50 references are looked up; the full number is passed along so that `firstOf`
  // knows how many were asked for.
  return firstOf(texts, MOST_CARDS, references.length).join('\n\n');
}

export const mapOutline = (args: Args): string => mapOutlineText(resolveMapRef(args.map, givenSet(args.set)));

export function showSet(set: string): void {
  setAppMode('reading');
  app().openSet(set);
}

function showMap(map: string): void {
  // Switching maps clears the selection, which belongs to the former map. If the map is shown
  // already, nothing is reset, and the user's selection and open editor stay.
  if (app().map !== map) app().patch({ map, node: null, card: null, multi: [], editing: null });
  // The reading view has no room for a map, so it becomes the split view; other views are left
  // alone.
  if (app().view === 'read') app().patch({ view: 'split' });
}

/** Selects a card. A map would unfold to show it, which is an edit: so it shows the fold that hides the card instead. */
function showCard(card: string): void {
  // Must come first: `map` and `node` are read from the app state only after the card has the
  // focus.
  app().focusCard(card);
  const { map, node } = app();
  if (map === null || node === null) return;
  let shown = node;
  // Climbs to the root without stopping at the first fold, so the outermost one wins. If both the
  // parent and the grandparent are collapsed, the grandparent is revealed, as the parent is hidden
  // itself.
  for (let at = findNode(mapOf(map), node)?.parent; at; at = findNode(mapOf(map), at.node)?.parent)
    if (at.collapsed) shown = at.node;
  app().patch({ reveal: { node: shown, nonce: nextNonce() } });
  showMap(map);
}

/** A map alone shows beside the conversation that is on screen, so that the user need not leave it. */
export function openBesideChat(key: string, args: Args): string | undefined {
  // Anything beyond a map and its set needs the reading window. Undefined means that nothing was
  // opened and leaves the request to the caller.
  if (!textArg(args.map) || args.card || args.source || args.page || args.view) return undefined;
  const map = resolveMapRef(args.map, givenSet(args.set));
  if (!openChatMap(key, map)) return undefined;
  return mt('已在对话旁边打开：', 'Opened beside the conversation: ') + mapMention(mapOf(map));
}

export function open(args: Args): string {
  const named = givenSet(args.set);
  const card = textArg(args.card) ? resolveCard(args.card, named) : undefined;
  const map = textArg(args.map) ? mapOf(resolveMapRef(args.map, named)) : undefined;
  const view = VIEWS.find((one) => one === args.view);
  const page = countArg(args.page);
  // With nothing named at all, the call means the shelf.
  if (!named && !card && !map && !view && !page && !textArg(args.source)) {
    setAppMode('reading');
    app().goLibrary();
    return mt('已显示书架。', 'The shelf is shown.');
  }
  // The card decides the set, then the map, and only then the name given, so a card opens in the
  // set it belongs to.
  const set = card ? cardOf(card).set : (map?.set ?? resolveSetRef(named));
  // A page alone refers to the open source, but only within the same set; elsewhere the number
  // would land in an unrelated text.
  const openSource = page && app().set === set ? app().source : null;
  const reference = textArg(args.source) || openSource;
  if (page && !reference) throw new Error(mt('有 page 时也要传 source', 'page needs a source too'));
  // The last reference to be resolved. Whatever cannot be found has thrown by now, before the
  // window changes.
  const source = reference ? resolveSourceRef(set, reference) : undefined;

  showSet(set);
  if (map) showMap(mapKey(map));
  // Pages of a PDF count from 1 and sections from 0, so `page: 3` opens section index 2 in other
  // sources.
  if (source && page)
    app().jumpToPlace(set, source.path, source.kind === 'pdf' ? { page } : { section: page - 1, quote: '' });
  else if (source) app().openSource(source.path);
  if (card) showCard(card);
  // A source that was named decides what the reader shows; only without one does the view jump to
  // the card's own place.
  if (card && !source) app().jumpTo(card);
  // Comes last so that the requested view wins over the switch to split in `showMap`.
  if (view) app().patch({ view });
  const shown = [setName(set), source?.name, map?.title, card && cardBrief(cardOf(card))].filter(Boolean).join(' · ');
  return mt(`已打开：${shown}`, `Opened: ${shown}`);
}
