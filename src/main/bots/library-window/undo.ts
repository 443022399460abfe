import { readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { annotationPath, foldName, inParallel, nameWithEnding, setOf } from '@lumivane/core/library';
import { fromDiskName } from '../../disk-names/index.ts';
import { patiently } from '../../regular-files/index.ts';
import { makeFolder, type Writing } from '../../save/index.ts';
import { type Entry, keepLeft, leftBy, type OpenLedger, placeIn } from './entries.ts';
import {
  cardAt,
  cardsIn,
  isDocument,
  isJournal,
  isMap,
  isOnlyArranged,
  isOnlyOpened,
  isSetFile,
  isShared,
  isUnedited,
  linksIn,
  mergedRecord,
  originIn,
  withoutCards,
  withPlaces,
} from './records.ts';
import { contentOf, fingerprint, isAt, isMissing, restore, statusOf } from './states.ts';

const READS_AT_ONCE = 16;

export interface Rewound {
  restored: string[];
  skipped: string[];
  /** Those of the skipped that nobody has changed, but that something else needs. */
  used?: string[];
  /** Could not be written, and can be tried again. */
  failed?: string[];
}

interface Undo {
  ledger: OpenLedger;
  writing: Writing;
  place(rel: string): string;
  /** The library paths that it has changed. */
  changed: string[];
  /** The run's new cards in which somebody else has written since, or to which cards that stay have links. They keep their places. */
  kept: Set<string>;
  /** The others, which stand as the run left them. */
  going: Set<string>;
  /** Library paths of what stays only because something else needs it. */
  used: Set<string>;
  /** Those of them that stay all the same, as the centre of a map that stays. */
  centres: Set<string>;
  /** The cards on all maps, once those are as the undo leaves them. */
  shown?: Promise<ReadonlySet<string>>;
  /** The run's sources and pictures that cards name, once those are as the undo leaves them. */
  cited?: Promise<ReadonlySet<string>>;
  /** Some map can't be read, and may show any card. */
  isUnsure?: true;
}

/** A new card that was written when the application ended, before that could be noted. */
const isCutOff = async ({ place }: Undo, { rel, before, noted, from }: Entry) =>
  before.k === 'none' && !noted && from === undefined && !!cardAt(rel) && isUnedited(await readFile(place(rel)));

const untouched = async (undo: Undo, entry: Entry) =>
  !entry.contested && ((await fingerprint(undo.place(entry.rel))) === entry.after || isCutOff(undo, entry));

async function toTrash({ ledger, place }: Undo, rel: string): Promise<void> {
  const trash = join(ledger.root, '.trash');
  await makeFolder(trash);
  const time = new Date().toISOString().replace(/[:.]/g, '-');
  const kept = join(trash, nameWithEnding(basename(place(rel)), ` ${time}`));
  await patiently(() => rename(place(rel), kept));
}

async function putBack(undo: Undo, { rel, before, noted, from }: Entry): Promise<void> {
  const { ledger, writing, place } = undo;
  if (before.k !== 'none') {
    const clear = () => toTrash(undo, rel);
    await restore(before, { place: place(rel), copies: ledger.copies, writing, clear });
    return;
  }
  const status = await statusOf(place(rel));
  if (!status) return;
  // As the library itself deletes sources. Whoever has read in one may look for it.
  const isDoubtful = isDocument(rel) || (undo.isUnsure && cardAt(rel) !== null);
  if (status.isDirectory() || from !== undefined || !noted || isDoubtful) await toTrash(undo, rel);
  else await patiently(() => rm(place(rel)));
}

/** What lies in this folder of any collection. A disk may spell their names in another way. */
async function inAllSets(undo: Undo, folder: 'cards' | 'maps'): Promise<string[]> {
  const { ledger, place } = undo;
  const found: string[][] = [];
  for (const set of (await readdir(ledger.root)).map(fromDiskName)) {
    const names = await readdir(place(`${set}/${folder}`)).catch((error) => {
      if (!isMissing(error)) undo.isUnsure = true;
      return [];
    });
    found.push(names.map((name) => `${set}/${folder}/${name}`));
  }
  return found.flat();
}

/** Maps of other collections may show a card, too. */
async function cardsShownIn(undo: Undo): Promise<ReadonlySet<string>> {
  const shown = new Set<string>();
  for (const map of (await inAllSets(undo, 'maps')).filter(isMap)) {
    const bytes = await readFile(undo.place(map)).catch(() => Buffer.alloc(0));
    const { cards, isWhole } = cardsIn(map, bytes);
    for (const card of cards) shown.add(foldName(card));
    if (!isWhole) undo.isUnsure = true;
  }
  return shown;
}

/** Keeps the new cards to which others have links, once those are as the undo leaves them. */
async function keepLinked(undo: Undo): Promise<void> {
  const { ledger, place, going, kept } = undo;
  const entries = new Map(ledger.entries.filter(({ done }) => !done).map((entry) => [foldName(entry.rel), entry]));
  const made = ledger.entries.flatMap(({ rel, from }) => (from === undefined && cardAt(rel)) || []);
  const keys = new Map(made.filter((card) => going.has(card)).map((card) => [foldName(card), card]));
  if (keys.size === 0) return;
  const linked = new Map<string, string[]>();
  await inParallel(await inAllSets(undo, 'cards'), READS_AT_ONCE, async (rel) => {
    const card = cardAt(rel);
    if (!card) return;
    const entry = entries.get(foldName(rel));
    const isRestored = entry && entry.before.k !== 'none' && (await untouched(undo, entry));
    const reading = isRestored ? contentOf(entry.before, ledger.copies) : readFile(place(rel));
    const bytes = await reading.catch(() => null);
    const links = bytes && linksIn(rel, bytes);
    if (!links) undo.isUnsure = true;
    const targets = links?.flatMap((key) => keys.get(foldName(key)) ?? []) ?? [];
    if (targets.length > 0) linked.set(keys.get(foldName(card)) ?? card, targets);
  });
  const staying = [...linked.keys()].filter((card) => !going.has(card));
  for (const card of staying)
    for (const target of linked.get(card) ?? [])
      if (going.delete(target)) {
        kept.add(target);
        staying.push(target);
      }
}

/** The sources and pictures that cards name. A copy in another collection leads to the source from which it was cut. */
async function citedByCards(undo: Undo): Promise<ReadonlySet<string>> {
  const cited = new Set<string>();
  const made = undo.ledger.entries.map(({ rel }) => rel).filter(isDocument);
  const documents = Map.groupBy(made, (rel) => foldName(setOf(rel)));
  await inParallel(await inAllSets(undo, 'cards'), READS_AT_ONCE, async (card) => {
    if (!cardAt(card)) return;
    const text = await readFile(undo.place(card), 'utf8').catch(() => '');
    cited.add(foldName(originIn(card, text)));
    for (const rel of documents.get(foldName(setOf(card))) ?? []) {
      const path = rel.slice(setOf(rel).length + 1);
      if (text.includes(path) || text.includes(encodeURI(path))) cited.add(foldName(rel));
    }
  });
  return cited;
}

/** Whether something that stays needs what the run made. */
async function isNeeded(undo: Undo, { rel }: Entry): Promise<boolean> {
  const { place, kept } = undo;
  if (isMap(rel)) return !cardsIn(rel, await readFile(place(rel))).cards.isDisjointFrom(kept);
  const set = setOf(rel);
  if (isSetFile(rel)) {
    const found = await readdir(place(set), { recursive: true, withFileTypes: true });
    return found.some((one) => !one.isDirectory() && !one.name.startsWith('.'));
  }
  if (isDocument(rel)) {
    undo.cited ??= citedByCards(undo);
    return (await undo.cited).has(foldName(rel)) || (await statusOf(place(annotationPath(rel)))) !== null;
  }
  const card = cardAt(rel);
  if (!card) return false;
  if (kept.has(card)) return true;
  undo.shown ??= cardsShownIn(undo);
  return (await undo.shown).has(foldName(card));
}

/** Takes only the run's changes out of a file that others may have changed since. */
async function takeOut(undo: Undo, entry: Entry): Promise<boolean> {
  const { ledger, writing, place, changed, kept } = undo;
  const { rel } = entry;
  const before = await contentOf(entry.before, ledger.copies);
  const alone = await untouched(undo, entry);
  const left = alone ? null : await leftBy(ledger, entry);
  if (!before || entry.contested || !(alone || left) || !(await statusOf(place(rel)))) return false;
  const present = await readFile(place(rel));
  const merged = left ? mergedRecord(rel, present, before, left) : { data: before, whole: true };
  if (!merged) return false;
  await writing.save(place(rel), isMap(rel) ? withPlaces(rel, merged.data, present, kept) : merged.data);
  changed.push(rel);
  return merged.whole;
}

/** Takes the run's cards that go out of a map that stays, which would need them otherwise. */
async function clearMap(undo: Undo, entry: Entry): Promise<void> {
  const { ledger, writing, place, changed, going, centres } = undo;
  const { rel } = entry;
  if (!(await statusOf(place(rel)))?.isFile()) return;
  const alone = await untouched(undo, entry);
  const present = await readFile(place(rel));
  const rest = withoutCards(rel, present, going);
  if (!rest) return;
  if (going.has(rest.centre)) centres.add(rest.centre);
  if (rest.data === present) return;
  await writing.save(place(rel), rest.data);
  changed.push(rel);
  if (!alone) return;
  // So that another undo can still take the map back.
  entry.after = await fingerprint(place(rel));
  await keepLeft(ledger, entry);
}

/** Whether what others changed of a new map or collection means nothing without the run's cards. */
async function isOnlyUsed({ ledger, place, going }: Undo, entry: Entry): Promise<boolean> {
  const { rel } = entry;
  const left = (isSetFile(rel) || isMap(rel)) && !entry.contested ? await leftBy(ledger, entry) : null;
  if (!left) return false;
  const present = await readFile(place(rel));
  return isMap(rel) ? isOnlyArranged(rel, left, present, going) : isOnlyOpened(left, present);
}

async function takeBack(undo: Undo, entry: Entry): Promise<boolean> {
  const { ledger, place, changed } = undo;
  const { rel, before } = entry;
  if (before.k === 'moved') return false;
  // As after an undo that was cut short.
  if (await isAt(before, place(rel), ledger.copies)) return true;
  if (before.k !== 'none' && isShared(rel) && entry.after) return takeOut(undo, entry);
  if (!((await untouched(undo, entry)) || (await isOnlyUsed(undo, entry)))) return false;
  if (before.k === 'none' && (await isNeeded(undo, entry))) {
    undo.used.add(rel);
    return false;
  }
  await putBack(undo, entry);
  changed.push(rel);
  return true;
}

async function moveBack(undo: Undo, source: Entry, target: Entry): Promise<boolean> {
  const { place, changed } = undo;
  // As after an undo that was cut short.
  const isBack = !(await statusOf(place(target.rel))) && (await fingerprint(place(source.rel))) === target.after;
  if (isBack && target.after) return true;
  if (!((await untouched(undo, source)) && (await untouched(undo, target)))) return false;
  await makeFolder(dirname(place(source.rel)));
  await patiently(() => rename(place(target.rel), place(source.rel)));
  changed.push(source.rel, target.rel);
  // Should the rest fail, another try need only bring back what the move had replaced.
  source.done = true;
  delete target.from;
  target.after = '';
  if (target.before.k !== 'none') await putBack(undo, target);
  return true;
}

/**
 * A new card goes after the maps that may still need it, its sources and pictures after that, and a collection's file after
 * all of them. What was moved away comes back with the place that it went to.
 */
function turnOf({ rel, before }: Entry): number {
  if (before.k === 'moved') return 4;
  if (before.k !== 'none') return 0;
  return isSetFile(rel) ? 3 : isDocument(rel) ? 2 : Number(cardAt(rel) !== null);
}

/** Goes through what the run changed, the last first, and puts back what nobody else has changed since. */
export async function undoAll(ledger: OpenLedger, writing: Writing): Promise<Rewound & { changed: string[] }> {
  const { root, entries } = ledger;
  const place = (rel: string) => placeIn(root, rel);
  const [kept, going] = [new Set<string>(), new Set<string>()];
  const [centres, used] = [new Set<string>(), new Set<string>()];
  const undo: Undo = { ledger, writing, place, changed: [], kept, going, centres, used };
  const { changed } = undo;
  const results = new Map<Entry, 'restored' | 'skipped' | 'failed'>();
  for (const entry of entries) {
    const card = !entry.done && entry.before.k === 'none' && cardAt(entry.rel);
    if (card && (await statusOf(place(entry.rel)))) ((await untouched(undo, entry)) ? going : kept).add(card);
  }
  await keepLinked(undo);

  for (const entry of entries.toReversed().sort((one, other) => turnOf(one) - turnOf(other))) {
    if (entry.done || results.has(entry)) continue;
    const source = entries.find(({ rel, done, skipped }) => rel === entry.from && !done && skipped === entry.skipped);
    const isMove = source?.before.k === 'moved' && source.before.to === entry.rel;
    const [told, both] = isMove ? [source, [source, entry]] : [entry, [entry]];
    try {
      const restored = isMove ? await moveBack(undo, source, entry) : await takeBack(undo, entry);
      results.set(told, restored ? 'restored' : 'skipped');
      // A map that others have changed too has lost what the run put there.
      const isDone = restored || changed.includes(entry.rel);
      if (!isDone && isMap(entry.rel)) await clearMap(undo, entry);
      for (const one of both) one[isDone ? 'done' : 'skipped'] = true;
    } catch (error) {
      // It stays open with its copy, for another try.
      console.error('[bot] rewind', told.rel, error);
      results.set(told, 'failed');
    }
  }
  // Nobody has changed those: the map that needs them is listed.
  for (const entry of entries) if (centres.has(cardAt(entry.rel) ?? '')) results.delete(entry);
  const listed = (result: string) =>
    entries.filter((entry) => results.get(entry) === result && !isJournal(entry.rel)).map(({ rel }) => rel);
  const [skipped, failed] = [listed('skipped'), listed('failed')];
  const unchanged = skipped.filter((rel) => used.has(rel));
  return {
    restored: listed('restored'),
    skipped,
    ...(unchanged.length > 0 && { used: unchanged }),
    ...(failed.length > 0 && { failed }),
    changed,
  };
}
