import { CLAIM_FILE, compareClaims, readClaim } from '../bots/index.ts';
import {
  type Card,
  hasFieldTwice,
  isRecord,
  isUnreadableLib,
  LIB_FILE,
  libToJson,
  mapToJson,
  parseCard,
  parseLib,
  parseMapJson,
  parseSetMeta,
  rewriteCard,
  SET_FILE,
  type SetMeta,
  setMetaToJson,
  sourceIdAt,
  withOwnLineEnds,
} from '../formats/index.ts';
import { mergeableInk } from '../ink/index.ts';
import {
  alignParts,
  mergeMap3,
  mergePart,
  type PartVersions,
  parentOf,
  quoteOf,
  withMovedSources,
  withSourceOf,
} from '../library/index.ts';
import { isSameSong, mergeSongTexts } from '../music/index.ts';
import { mergeText3 } from '../text/index.ts';
import { isChat, mergeChat } from './merge-chat.ts';
import { mergeInk, needsInkBase } from './merge-ink.ts';
import { isSong, textMergeable } from './paths.ts';

/**
 * `partial`: where both changed the same, the preferred side's stands, and the other must be kept as a copy. Where it
 * is not the preference that decides, `dropped` names the sides to keep.
 */
export type Merged =
  Uint8Array | { data: Uint8Array; partial: true; dropped?: { mine: boolean; theirs: boolean } } | null;

type Texts = [base: string, mine: string, theirs: string];
type TextMerge = { text: string; conflicts: number } | null;

export const isCard = (path: string) => /\/cards\/[^/]+\.md$/.test(path);
export const isMap = (path: string): boolean => /\/maps\/[^/]+\.map\.json$/.test(path);
export const isSetFile = (path: string) => path.endsWith(`/${SET_FILE}`);

/** A conversation grows with each turn, and every version of it that was synced is kept for a while. */
const LARGEST_CHAT = 2 * 2 ** 20;

/** The paths whose last agreed version a merge may need; with that version, whether it does. */
export function needsBase(path: string, agreed?: Uint8Array): boolean {
  if (mergeableInk(path)) return !agreed || needsInkBase(path, agreed);
  if (isChat(path)) return !agreed || agreed.length <= LARGEST_CHAT;
  return textMergeable(path) || isSong(path) || isMap(path) || isSetFile(path) || path === LIB_FILE;
}

/** Null for another encoding, which decoding would destroy. A byte-order mark stays. */
function decode(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}

const encode = (text: string) => new TextEncoder().encode(text);

/** A card's file with all that another program may have written around it. */
export const textOfCard = (bytes: Uint8Array): string => new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);

/** The texts with the same merged passages, which are numbered anew when one is split off: lines can't tell them apart. */
function withAlignedParts(texts: Texts): Texts {
  const [base, mine, theirs] = texts.map((text) => parseCard(text, ''));
  if (!base || !mine || !theirs || JSON.stringify(mine.parts) === JSON.stringify(theirs.parts)) return texts;
  const aligned = alignParts(base.parts, theirs.parts, mine.parts);
  function withParts(at: 0 | 1 | 2, card: Card, side: keyof PartVersions): string {
    const parts = aligned.map((versions) => {
      const merged = mergePart(versions);
      return { ...merged, excerpt: (versions[side] ?? versions.was ?? merged).excerpt };
    });
    return rewriteCard(texts[at], { ...card, parts });
  }
  return [withParts(0, base, 'was'), withParts(1, mine, 'mine'), withParts(2, theirs, 'theirs')];
}

const CREATED = /^---[ \t]*\n(?:(?!---[ \t]*\n).*\n)*?created: .*\n/;
const UPDATED = /^(---[ \t]*\n(?:(?!---[ \t]*\n).*\n)*?updated:)(.*)/;

/**
 * Every edit of a card renews its `updated` line, which alone must not make two edits a conflict: all versions get the
 * later time, those without the line too. Another program may have put it anywhere.
 */
function withLatestStamp(texts: Texts): Texts {
  const [, latest] = [texts[1], texts[2]].map((text) => UPDATED.exec(text)?.[2] ?? '').sort();
  if (!latest) return texts;
  return texts.map((text) =>
    UPDATED.test(text)
      ? text.replace(UPDATED, (_, head: string) => head + latest)
      : text.replace(CREATED, (head) => `${head}updated:${latest}\n`),
  ) as Texts;
}

/** The text with the byte-order mark and the line ends that both sides have. */
function withCommonEnds(text: string, [, ...sides]: Texts): string {
  const isWindows = sides.every((side) => /^\ufeff?---[ \t]*\r\n/.test(side));
  const mark = sides.every((side) => side.startsWith('\ufeff')) ? '\ufeff' : '';
  return mark + (isWindows ? text.replace(/\r?\n/g, '\r\n') : text);
}

function mergeCard(found: Texts, prefer: 'mine' | 'theirs'): TextMerge {
  const texts = withLatestStamp(withAlignedParts(found.map(withOwnLineEnds) as Texts));
  const { text, conflicts } = mergeText3(...texts, prefer);
  if (!parseCard(text, '') && parseCard(texts[1], '')) return null;
  // Each side has put the same field into another place.
  if (hasFieldTwice(text) && !texts.some(hasFieldTwice)) return null;
  return { text: withCommonEnds(withSourceOfQuote(text, texts), found), conflicts };
}

/**
 * The passage that the card now holds keeps the source of the side from which it came, unless the other one has only
 * moved that.
 */
function withSourceOfQuote(text: string, texts: Texts): string {
  const [card, base, ...sides] = [text, ...texts].map((one) => parseCard(one, ''));
  if (!card) return text;
  const owners = sides.flatMap((side) => (side && isSameQuote(side, card) ? side : []));
  if (owners.length === 0 || owners.some(({ source }) => source === card.source)) return text;
  const hasMoved = sides.some((side) => side && base && side.source === card.source && isSameQuote(side, base));
  const owner = owners.find(({ source }) => !hasMoved || source !== base?.source);
  return owner ? rewriteCard(text, withSourceOf(card, quoteOf(owner))) : text;
}

/** Nodes that were added or deleted merge. Moves and all else are one side's: the preferred one's if both have any. */
function mergeMap(path: string, texts: Texts, preferSecond: boolean): TextMerge {
  const [base, mine, theirs] = texts.map((text) => parseMapJson(text, path.slice(0, path.lastIndexOf('/maps/'))));
  if (!mine || !theirs) return null;
  const [preferred, other] = preferSecond ? [theirs, mine] : [mine, theirs];
  // Then nobody can tell what was deleted, and every card keeps a place.
  if (!base)
    return { text: mapToJson(mergeMap3(null, other, preferred, true)), conflicts: Number(mine.title !== theirs.title) };
  const isPlain = (side: typeof base) => mapToJson(mergeMap3(base, side, base, true)) === mapToJson(side);
  if (isPlain(other)) return { text: mapToJson(mergeMap3(base, other, preferred, true)), conflicts: 0 };
  if (isPlain(preferred)) return { text: mapToJson(mergeMap3(base, preferred, other, true)), conflicts: 0 };
  return { text: mapToJson(mergeMap3(base, other, preferred, true)), conflicts: 1 };
}

const TIME = /^\d{4}-\d\d-\d\dT/;

/**
 * Merely opening a set changes its file. Field by field; the preferred side's where both changed one, but the earlier
 * time at which a set was made, and the later of a source: a former one may have had its name. Two sets that meet under one name have no base.
 */
function mergeSetFile(path: string, [agreed, ...both]: Texts, preferSecond: boolean): TextMerge {
  const [base, mine, theirs] = [agreed || '{}', ...both].map((text) => parseSetMeta(text, parentOf(path)));
  if (!base || !mine || !theirs) return null;
  let conflicts = 0;
  const doubtful = new Set<string>();
  const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  function merge(was: unknown, own: unknown, other: unknown, depth = 0): unknown {
    if (isSame(was, other) || isSame(own, other)) return own;
    if (isSame(was, own)) return other;
    // A change beats a deletion.
    if (own === undefined || other === undefined) return own ?? other;
    if (was === undefined && Array.isArray(own) && Array.isArray(other)) return [...new Set([...own, ...other])];
    if ([own, other].every((value) => TIME.test(String(value)))) {
      const [earlier, later] = [own, other].sort() as [string, string];
      if (depth < 2) return earlier;
      doubtful.add(later);
      return later;
    }
    if (isRecord(own) && isRecord(other)) {
      const keys = Object.keys({ ...own, ...other });
      return Object.fromEntries(
        keys.map((key) => [key, merge(isRecord(was) ? was[key] : undefined, own[key], other[key], depth + 1)]),
      );
    }
    conflicts++;
    return preferSecond ? other : own;
  }
  const [opened] = [mine.opened, theirs.opened].filter(Boolean).sort().reverse();
  const sides = [base, { ...mine, opened }, { ...theirs, opened }].map(({ sourceIds: _, ...side }) => side);
  const merged = merge(sides[0], sides[1], sides[2]) as SetMeta;
  const sourceIds = mergeSourceIds(merged, [mine, theirs], doubtful);
  return { text: setMetaToJson({ ...merged, ...sourceIds }), conflicts };
}

/** Where both sides had a source of one name, or know one by different times, its time no longer tells which it is. */
function mergeSourceIds(
  merged: SetMeta,
  sides: readonly SetMeta[],
  doubtful: ReadonlySet<string>,
): Pick<SetMeta, 'sourceIds'> {
  const timesOn = sides.map(({ sourceAdded = {} }) => new Set(Object.values(sourceAdded)));
  const ids = Object.entries(merged.sourceAdded ?? {}).flatMap(([name, time]) => {
    const known = new Set(
      sides.flatMap((side, at) => {
        const own = doubtful.has(time) ? side.sourceAdded![name]! : time;
        return timesOn[at]!.has(own) ? sourceIdAt(side, own) : [];
      }),
    );
    const [id] = known.size > 1 ? [''] : known;
    return id === undefined || id === sourceIdAt(merged, time) ? [] : [[time, id]];
  });
  return ids.length > 0 ? { sourceIds: Object.fromEntries(ids) } : {};
}

/** Each list with what either side put in and without what either took out. A set that both moved ends up in one. */
function mergeLibFile(texts: Texts, preferSecond: boolean): TextMerge {
  const [base, mine, theirs] = [parseLib(texts[0]), parseLib(texts[1]), parseLib(texts[2])];
  if (texts.some(isUnreadableLib) || mine.groups.length + theirs.groups.length > 0) return null;
  const [preferred, other] = preferSecond ? [theirs, mine] : [mine, theirs];
  function merge(was: string[] = [], one: string[] = [], another: string[] = []): string[] {
    if (String(was) === String(one)) return another;
    const stays = (set: string) => !was.includes(set) || (one.includes(set) && another.includes(set));
    return [...new Set([...one, ...another])].filter(stays);
  }
  const kids = Object.keys({ ...preferred.kids, ...other.kids })
    .map((set) => [set, merge(base.kids[set], preferred.kids[set], other.kids[set])] as const)
    .filter(([, list]) => list.length > 0);
  const order = merge(base.order, preferred.order, other.order);
  return { text: libToJson({ ...other, ...preferred, order, kids: Object.fromEntries(kids) }), conflicts: 0 };
}

const PRACTICE_LOG = /^[^/]+\/practice\/log-[^/]+\.jsonl$/;

/** Every line that either side has added, without those that one has taken out. Their order says nothing. */
function mergeLog(texts: Texts): string {
  const [base, mine, theirs] = texts.map((text) => new Set(text.split(/\r?\n/).filter(Boolean))) as Set<string>[];
  const stays = (line: string) => !base!.has(line) || (mine!.has(line) && theirs!.has(line));
  return [...mine!.union(theirs!)].flatMap((line) => (stays(line) ? `${line}\n` : [])).join('');
}

function mergeSong([base, mine, theirs]: Texts, preferSecond: boolean): TextMerge {
  return (preferSecond ? mergeSongTexts(base, theirs, mine) : mergeSongTexts(base, mine, theirs)) ?? null;
}

/** Whether these are two songs that each device has made under the same name. */
export function areTwoSongs(path: string, mine: Uint8Array, theirs: Uint8Array): boolean {
  const [one, other] = [decode(mine), decode(theirs)];
  return isSong(path) && one !== null && other !== null && !isSameSong(one, other);
}

function mergeByKind(path: string, texts: Texts, preferSecond: boolean): TextMerge {
  const prefer = preferSecond ? 'theirs' : 'mine';
  if (isMap(path)) return mergeMap(path, texts, preferSecond);
  if (path === LIB_FILE) return mergeLibFile(texts, preferSecond);
  if (isSetFile(path)) return mergeSetFile(path, texts, preferSecond);
  if (isSong(path)) return mergeSong(texts, preferSecond);
  return isCard(path) ? mergeCard(texts, prefer) : mergeText3(...texts, prefer);
}

type Quote = Pick<Card, 'source' | 'excerpt' | 'anchor'>;

const quotesOf = (card: Card | null | undefined): Quote[] => (card ? [card, ...(card.parts ?? [])] : []);
const isSameQuote = (one: Quote, other: Quote) =>
  JSON.stringify([one.excerpt, one.anchor]) === JSON.stringify([other.excerpt, other.anchor]);

/** Whether the card cites a source that the other version does not, or not for the same passage. */
export function citesAnew(card: Uint8Array, other: Uint8Array): boolean {
  const [now, before] = [card, other].map((bytes) => quotesOf(parseCard(decode(bytes) ?? '', '')));
  return now!.some((quote) => {
    const same = before!.filter((former) => isSameQuote(former, quote));
    return quote.source && !(same.length > 0 ? same : before!).some(({ source }) => source === quote.source);
  });
}

/** The card with its sources where the other version has them, if that has moved them since the agreed one. */
export function withSourcesOf(other: Uint8Array, card: Uint8Array, agreed: Uint8Array | null): Uint8Array {
  const [own, theirs, base] = [card, other, agreed].map((bytes) => bytes && parseCard(decode(bytes) ?? '', ''));
  if (!own || !theirs) return card;
  const moved = new Map<string, string>();
  for (const quote of quotesOf(own)) {
    const { source } = quote;
    const [now, former] = [theirs, base].map(
      (card) => quotesOf(card).find((other) => isSameQuote(other, quote))?.source,
    );
    if (source && now && source !== now && now !== former) moved.set(source, now);
  }
  const after = withMovedSources(own, moved);
  return after ? encode(rewriteCard(textOfCard(card), after)) : card;
}

/** Which computer runs a bot is never a mixture, and no copy could say it. */
function newestClaim(first: Uint8Array, second: Uint8Array): Uint8Array | null {
  const claims = [first, second].flatMap((data) => {
    const claim = readClaim(decode(data));
    return claim ? { data, claim } : [];
  });
  return claims.sort((a, b) => compareClaims(a.claim, b.claim))[0]?.data ?? null;
}

/** One content with the changes of both sides, or null where there is none. */
export function mergeSyncedFile(
  path: string,
  first: Uint8Array,
  second: Uint8Array,
  preferSecond: boolean,
  base: Uint8Array | null,
): Merged {
  if (CLAIM_FILE.test(path)) return newestClaim(first, second);
  if (!needsBase(path)) return null;
  const [mine, theirs] = [decode(first), decode(second)];
  if (mine === null || theirs === null) return null;
  const agreed = base ? decode(base) : '';
  if (agreed === null) return null;
  if (mergeableInk(path)) {
    const merged = mergeInk(path, [agreed, mine, theirs], preferSecond);
    if (!merged) return null;
    const [data, { dropped }] = [encode(merged.text), merged];
    return dropped.mine || dropped.theirs ? { data, partial: true, dropped } : data;
  }
  if (isChat(path)) {
    const merged = mergeChat([agreed, mine, theirs]);
    return merged === null ? null : encode(merged);
  }
  if (PRACTICE_LOG.test(path)) return encode(mergeLog([agreed, mine, theirs]));
  if (!base && path !== LIB_FILE && !isSetFile(path) && !isMap(path))
    return theirs.startsWith(mine) ? second : mine.startsWith(theirs) ? first : null;

  const merged = mergeByKind(path, [agreed, mine, theirs], preferSecond);
  if (!merged) return null;
  return merged.conflicts > 0 ? { data: encode(merged.text), partial: true } : encode(merged.text);
}
