import { type Card, type CardHead, type CardOrigin, type CardPart, sourceIdAt } from '../formats/index.ts';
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

export const quoteOf = ({ source, extra }: CardHead): Quote => ({ source, sourceId: extra?.sourceId });

const quoteFrom = (source: string, id: string | undefined): Quote => ({
  source,
  sourceId: id === undefined ? undefined : `${id} ${source}`,
});

function idIn({ source, sourceId }: Quote): string | undefined {
  const isKnown = source && typeof sourceId === 'string' && sourceId.endsWith(` ${source}`);
  return isKnown ? sourceId.slice(0, -source.length - 1) : undefined;
}

/** Not what another program means by a line of that name, which stays. */
const isOurs = (sourceId: unknown): boolean =>
  typeof sourceId === 'string' && /^\d{4}-\d\d-\d\dT.* sources\//.test(sourceId);

/** The card with the source of this quote in place of its own. */
export function withSourceOf(former: Card, { source, sourceId }: Quote): Card {
  const { extra, ...card } = former;
  if (extra?.sourceId !== undefined && !isOurs(extra.sourceId)) return { ...former, source };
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

type Sources = Pick<SetEntry, 'meta' | 'sources'>;

interface Known {
  /** By what each source is known, by its path. */
  ids: Map<string, string>;
  /** Where one lies. Moves on two devices may have left it in two places, of which any will do. */
  places: Map<string, string>;
}

const knownIn = new WeakMap<Sources, Known>();

/** What the set tells of its sources. A name that lies in two folders, or a time that several have had, tells nothing. */
function knownOf(set: Sources): Known {
  const former = knownIn.get(set);
  if (former) return former;
  const { meta, sources } = set;
  const known: Known = { ids: new Map(), places: new Map() };
  knownIn.set(set, known);
  const byName = Map.groupBy(sources, ({ name }) => name);
  for (const [time, named] of Map.groupBy(Object.entries(meta.sourceAdded ?? {}), ([, time]) => time)) {
    const [name] = named[0]!;
    const [source, ...others] = byName.get(name) ?? [];
    const id = sourceIdAt(meta, time);
    if (!id || !source || named.length + others.length > 1) continue;
    known.ids.set(source.path, id);
    known.places.set(id, known.places.get(id) ?? source.path);
  }
  return known;
}

/** By what cards know the source at that path, where that is certain. */
export const sourceIdOf = (set: Sources, path: string): string | undefined => knownOf(set).ids.get(path);

/** Whether a source lies there of which the set says nothing, as after its file alone was restored from a backup. */
export const isUnrecorded = ({ meta, sources }: Sources, path: string): boolean =>
  meta.sourceAdded?.[baseName(path)] === undefined && sources.some((source) => source.path === path);

/** Whether the card's source has surely given its path to another one. */
export function citesNamesake(card: CardHead, set: SetEntry): boolean {
  const [id, there] = [idIn(quoteOf(card)), card.source && sourceIdOf(set, card.source)];
  return id !== undefined && there !== undefined && there !== id;
}

/** Where the card's source lies in another set, while one of its name has taken its place. */
function leftFor(card: Card, set: SetEntry, others: Iterable<SetEntry>): CardOrigin | undefined {
  const id = idIn(quoteOf(card));
  if (id === undefined || card.origin || !citesNamesake(card, set)) return undefined;
  for (const other of others) {
    // A copy of this one has a copy of the source.
    const source = other.meta.created === set.meta.created ? undefined : knownOf(other).places.get(id);
    if (source !== undefined) return { set: other.id, source, ...(card.anchor && { anchor: card.anchor }) };
  }
  return undefined;
}

/**
 * The card with its sources under the paths that they have in its set by now, whatever has kept it from following them;
 * null when it names them so. One that has gone to another set is where the card comes from.
 */
export function withPresentSources(card: Card, set: SetEntry, others: Iterable<SetEntry>): Card | null {
  const present = changeQuotes(card, (quote) => {
    const id = idIn(quote);
    if (id === undefined || sourceIdOf(set, quote.source!) === id) return undefined;
    const path = knownOf(set).places.get(id);
    return path === undefined || isUnrecorded(set, quote.source!) ? undefined : quoteFrom(path, id);
  });
  const origin = leftFor(present ?? card, set, others);
  if (!origin) return present;
  const { anchor: _, source: __, ...rest } = withSourceOf(present ?? card, {});
  return { ...rest, origin };
}

/**
 * A card that was cut just now with the identities of its sources. Any other one may cite a namesake by its path, which
 * must not become certain.
 */
export function withSourceIds(card: Card, before: Card | null, idOf: (path: string) => string | undefined): Card {
  const isNew = ![before, ...(before?.parts ?? [])].some((quote) => quote?.source);
  const after = changeQuotes(card, (quote) => {
    const { source, sourceId } = quote;
    if (!source) return sourceId === undefined ? undefined : {};
    const id = isNew && idIn(quote) === undefined ? idOf(source) : undefined;
    return id === undefined ? undefined : quoteFrom(source, id);
  });
  return after ?? card;
}
