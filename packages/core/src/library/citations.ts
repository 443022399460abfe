import { type Card, type CardPart, type SetMeta, sourceIdOf } from '../formats/index.ts';
import { baseName } from './paths.ts';
import type { SetEntry } from './types.ts';

/** Where a card, or one of its merged parts, was cut from. */
interface Quote {
  source?: string;
  /**
   * By what its set knows the source, and the path that it had when this was written. Other programs and older versions
   * change only the path: then that holds.
   */
  sourceId?: unknown;
}

export const quoteOf = ({ source, extra }: Card): Quote => ({ source, sourceId: extra?.sourceId });

const quoteFrom = (source: string, id: string | undefined): Quote => ({
  source,
  sourceId: id === undefined ? undefined : `${id} ${source}`,
});

function idIn({ source, sourceId }: Quote): string | undefined {
  const isKnown = source && typeof sourceId === 'string' && sourceId.endsWith(` ${source}`);
  return isKnown ? sourceId.slice(0, -source.length - 1) : undefined;
}

/** The card with the source of this quote in place of its own. */
export function withSourceOf({ extra, ...card }: Card, { source, sourceId }: Quote): Card {
  const { sourceId: _, ...others } = extra ?? {};
  const now = sourceId === undefined ? others : { ...others, sourceId };
  return { ...card, source, ...(Object.keys(now).length > 0 && { extra: now }) };
}

function withQuote(part: CardPart, quote: Quote): CardPart {
  const changed: CardPart = { ...part, ...quote };
  if (quote.sourceId === undefined) delete changed.sourceId;
  return changed;
}

/** The card with what `change` makes of its quotes, or null when that leaves all as they are. */
function changeQuotes(card: Card, change: (quote: Quote) => Quote | undefined): Card | null {
  const own = change(quoteOf(card));
  const others = card.parts?.map((part) => change(part));
  if (!own && !others?.some(Boolean)) return null;
  const parts = card.parts?.map((part, at) => (others![at] ? withQuote(part, others![at]) : part));
  return { ...(own ? withSourceOf(card, own) : card), ...(parts && { parts }) };
}

/** The card with its sources under their new paths, or null when it was cut from none of them. */
export const withMovedSources = (card: Card, moved: ReadonlyMap<string, string>): Card | null =>
  changeQuotes(card, (quote) => {
    const to = moved.get(quote.source ?? '');
    return to === undefined ? undefined : quoteFrom(to, idIn(quote));
  });

const placesIn = new WeakMap<SetEntry, Map<string, string[]>>();

/**
 * Where the set has its sources by now, by what they are known. A time that several have had tells nothing; moves on two
 * devices may have left one source in two places.
 */
function placesOf(set: SetEntry): Map<string, string[]> {
  const known = placesIn.get(set);
  if (known) return known;
  const { meta, sources } = set;
  const places = new Map<string, string[]>();
  placesIn.set(set, places);
  const byName = Map.groupBy(sources, ({ name }) => name);
  for (const named of Map.groupBy(Object.entries(meta.sourceAdded ?? {}), ([, time]) => time).values()) {
    const [name] = named[0]!;
    const [source, ...others] = byName.get(name) ?? [];
    const id = sourceIdOf(meta, name);
    if (id && source && named.length + others.length === 1) places.set(id, [...(places.get(id) ?? []), source.path]);
  }
  return places;
}

/**
 * The card with its sources under the paths that they have in its set by now, whatever has kept it from following them;
 * null when it names them so.
 */
export const withPresentSources = (card: Card, set: SetEntry): Card | null =>
  changeQuotes(card, (quote) => {
    const id = idIn(quote);
    const paths = (id !== undefined && placesOf(set).get(id)) || [];
    return paths.length === 0 || paths.includes(quote.source!) ? undefined : quoteFrom(paths[0]!, id);
  });

/**
 * A card that was cut just now with the identities of its sources. Any other one may cite a namesake by its path, which
 * must not become certain.
 */
export function withSourceIds(card: Card, before: Card | null, meta: SetMeta): Card {
  const isNew = ![before, ...(before?.parts ?? [])].some((quote) => quote?.source);
  const after = changeQuotes(card, (quote) => {
    const { source, sourceId } = quote;
    if (!source) return sourceId === undefined ? undefined : {};
    const id = isNew && idIn(quote) === undefined ? sourceIdOf(meta, baseName(source)) : undefined;
    return id === undefined ? undefined : quoteFrom(source, id);
  });
  return after ?? card;
}
