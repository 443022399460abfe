import { isRecord, newId, parseJson, toJsonFile } from '../formats/index.ts';
import { baseName, type Companions, type VaultFS, type VaultPatch } from '../library/index.ts';
import { itemsFolder, linesOf, practiceFolder, readBatches, readLogs } from './files.ts';

type Entry = Record<string, unknown> & { id: string; cards: unknown[] };

const isEntry = (value: unknown): value is Entry =>
  isRecord(value) && typeof value.id === 'string' && Array.isArray(value.cards);

const entriesIn = (text: string | null): unknown[] => {
  const found = parseJson(text ?? '[]');
  return Array.isArray(found) ? found : [];
};

type Change = (text: string | null) => string | Promise<string>;

const change = (key: string, apply: Change, revert: Change) =>
  ({
    kind: 'source',
    key,
    before: null,
    after: null,
    merge: { apply: async (text) => apply(text), revert: async (text) => revert(text) },
  }) satisfies VaultPatch;

/** Of a question: one of the same id in a copied set asks about another card. */
const identityOf = ({ id, cards }: Entry) => `${id} ${cards[0]}`;

/** What a move that was cut off has brought to a set already: questions by their identity, and lines of the logs. */
async function findKnown(fs: VaultFS, set: string): Promise<ReadonlySet<string>> {
  const [batches, logs] = await Promise.all([readBatches(fs, set), readLogs(fs, set)]);
  const questions = [...batches.values()].flatMap(entriesIn).filter(isEntry).map(identityOf);
  return new Set([...questions, ...[...logs.values()].flatMap(linesOf)]);
}

/** The same for each of many files in turn: read once for all of them, and anew for one that asks again. */
function knownForEach(fs: VaultFS, set: string): (file: string) => Promise<ReadonlySet<string>> {
  const files = new Set<string>();
  let known: Promise<ReadonlySet<string>> | undefined;
  return (file) => {
    if (!known || files.has(file)) {
      known = findKnown(fs, set);
      files.clear();
    }
    files.add(file);
    return known;
  };
}

/** Adds to a file those that its set doesn't have yet: another window may have finished the move meanwhile. */
const add = (find: () => Promise<ReadonlySet<string>>, entries: readonly Entry[]) => async (text: string | null) => {
  const known = await find();
  return toJsonFile([...entriesIn(text), ...entries.filter((entry) => !known.has(identityOf(entry)))]);
};

/** Questions about cards that go to another set go along, and so does what is known of the answers. */
export const practiceOfMovedCards: Companions = async ({ fs }, set, target, { cards, sources }) => {
  const follow = (entry: Entry): Entry => {
    const { source } = entry;
    const path = isRecord(source) && typeof source.path === 'string' ? sources.get(source.path) : undefined;
    return {
      ...entry,
      cards: entry.cards.map((card) => cards.get(String(card)) ?? card),
      ...(path !== undefined && { source: { ...(source as object), path } }),
    };
  };
  const patches: VaultPatch[] = [];
  const leaving = new Map<string, Entry>();
  const knownBefore = knownForEach(fs, set);
  for (const [path, text] of await readBatches(fs, set)) {
    const own = entriesIn(text).filter((entry) => isEntry(entry) && cards.has(String(entry.cards[0]))) as Entry[];
    if (own.length === 0) continue;
    for (const entry of own) leaving.set(entry.id, entry);
    const ids = new Set(own.map(({ id }) => id));
    const others = (now: string | null) => entriesIn(now).filter((entry) => !isEntry(entry) || !ids.has(entry.id));
    const leave = (now: string | null) => toJsonFile(others(now));
    const comeBack = add(() => knownBefore(path), own);
    patches.push(change(path, leave, comeBack));
  }
  const known = await findKnown(fs, target);
  const arriving = [...leaving.values()].map(follow).filter((entry) => !known.has(identityOf(entry)));
  if (arriving.length > 0) {
    // Before they leave: a crash in between must not lose them.
    const arrive = add(() => findKnown(fs, target), arriving);
    patches.unshift(change(`${itemsFolder(target)}/${newId()}.json`, arrive, () => toJsonFile([])));
  }

  const quotes = new Map([...cards].map(([from, to]) => [`quote-${baseName(from)}`, `quote-${baseName(to)}`]));
  const events = [...(await readLogs(fs, set)).values()].flatMap(linesOf).flatMap((line) => {
    const event = parseJson(line);
    if (!isRecord(event) || typeof event.item !== 'string') return [];
    if (!leaving.has(event.item) && !quotes.has(event.item)) return [];
    // The user's rating belongs to the set.
    const { elo: _, ...rest } = event;
    const asked = Array.isArray(rest.cards) && { cards: rest.cards.map((card) => cards.get(String(card)) ?? card) };
    const moved = JSON.stringify({ ...rest, ...asked, item: quotes.get(event.item) ?? event.item });
    return known.has(moved) ? [] : moved;
  });
  if (events.length > 0) {
    const text = `${[...new Set(events)].join('\n')}\n`;
    patches.push(
      change(
        `${practiceFolder(target)}/log-${newId()}.jsonl`,
        () => text,
        () => '',
      ),
    );
  }
  // A file counts as missing only where its folder can be listed.
  if (patches.length > 0) await fs.mkdir(itemsFolder(target));
  return patches;
};
