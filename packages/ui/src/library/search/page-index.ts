/*
 * Keeps a `SemanticEngine` up to date for the vault in use, and gets the vectors of queries from a
 * paired computer. Each build compares signatures of a set's cards and notes with those of the
 * last one, and reads again only what differs. Changed files merely mark a shard as unread; the
 * next build loads it. All builds share `open`, so they run one after another in a queue.
 */
import { type CardHead, cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { SetEntry, Vault } from '@lumivane/core/library';
import { createQueue } from '@lumivane/core/queue';
import {
  cardImageItems,
  cardItems,
  type IndexItem,
  isNoteLike,
  itemHash,
  MODEL_KEY,
  noteItems,
  noteText,
  readShard,
  rememberVector,
  SemanticEngine,
  SHARD_FOLDER,
  type Shard,
} from '@lumivane/core/semantic';
import { decodeText } from '@lumivane/core/text';
import { onFilesChanged } from '../../frame/app/index.ts';

interface IndexedSet {
  cardSig?: string;
  /** The pictures among them are found by the computer's vectors alone. */
  cardChunks: IndexItem[];
  noteSig?: string;
  noteChunks: IndexItem[];
  /** Undefined until it is read. */
  shard?: Shard | null;
  /** The items that have no vector in the shard. */
  pending: IndexItem[];
}

export interface PageIndex {
  engine: SemanticEngine;
  pending: IndexItem[];
  /** How many sets have a shard. */
  indexed: number;
}

let open: { vault: Vault; engine: SemanticEngine; sets: Map<string, IndexedSet> } | undefined;
const inTurn = createQueue();

function forgetShards(paths: string[]): void {
  // The first part of a path is the set and the second what lies in it. A change to a note leaves
  // the shard alone, while one in the shard folder, or to the set as a whole, makes it unread.
  for (const [set, folder] of paths.map((path) => path.split('/'))) {
    const indexed = open?.sets.get(set!);
    if (indexed && (folder === undefined || folder === SHARD_FOLDER)) indexed.shard = undefined;
  }
}

const isReadable = (vault: Vault, set: string): Promise<boolean> =>
  vault.read(set).then(
    () => true,
    () => false,
  );

async function updateSet(
  vault: Vault,
  engine: SemanticEngine,
  set: SetEntry,
  state: IndexedSet,
  cards: CardHead[],
  withNotes: boolean,
) {
  const notes = set.sources.filter(({ kind }) => isNoteLike(kind));
  // The heads come sorted by id, so a mere change of order doesn't look like a change of cards.
  const cardSig = cards.map(({ id, updated, created }) => `${id}@${updated ?? created}`).join();
  // When notes aren't asked for, the old signature is carried over, so chunks read earlier stay in
  // the index.
  const noteSig = withNotes
    ? notes.map(({ path }) => `${path}@${vault.sourceVersion(set.id, path)}`).join()
    : state.noteSig;
  // A shard marked as unread forces an update even when both signatures still match.
  if (cardSig === state.cardSig && noteSig === state.noteSig && state.shard !== undefined) return;
  if (cardSig !== state.cardSig) {
    // One that can't be read now is tried again with the next search.
    if (!(await isReadable(vault, set.id))) return;
    // The heads only tell which cards there are; the chunks need the whole cards, which
    // `vault.cards` is asked for after the read. Those it doesn't have are left out.
    const whole = cards.flatMap((card) => vault.cards.get(cardKey(card)) ?? []);
    state.cardChunks = whole.flatMap((card) => [...cardItems(card), ...cardImageItems(card)]);
  }
  if (noteSig !== state.noteSig) {
    const read = notes.map(async (source) => {
      const bytes = await vault.readSource(set.id, source.path).catch(() => null);
      return bytes ? [...noteItems(source, noteText(source.kind, decodeText(bytes)))] : [];
    });
    state.noteChunks = (await Promise.all(read)).flat();
  }
  const shard = state.shard === undefined ? await readShard(vault.fs, set.id) : state.shard;
  const items = [...state.cardChunks, ...state.noteChunks];
  const hashes = new Set(shard?.items.map(({ hash }) => hash));
  // An item is matched by the hash of its content, so an edited one counts as pending until the
  // shard has its new hash. With no shard, everything but the pictures is pending.
  const pending = items.filter((item) => !item.image && !hashes.has(itemHash(item)));
  // The signatures are stored only after the reading is done. If reading the shard throws, the old
  // ones remain and the next build tries again.
  Object.assign(state, { cardSig, noteSig, shard, pending });
  await engine.setSet(set.id, shard, items, new Set(set.sources.map(({ path }) => path)));
}

async function build(vault: Vault, withNotes: boolean): Promise<PageIndex> {
  // `open` stays set after the first build, so the listener is registered once, even when the
  // vault changes later.
  if (!open) onFilesChanged(() => true, forgetShards);
  if (open?.vault !== vault) open = { vault, engine: new SemanticEngine(), sets: new Map() };
  const { engine, sets } = open;
  const cards = Map.groupBy(vault.known.allCards(), ({ set }) => set);
  for (const set of vault.sets.values()) {
    const state = sets.get(set.id) ?? { cardChunks: [], noteChunks: [], pending: [] };
    sets.set(set.id, state);
    const sorted = (cards.get(set.id) ?? []).sort((a, b) => (a.id < b.id ? -1 : 1));
    await updateSet(vault, engine, set, state, sorted, withNotes);
  }
  // Sets that have left the vault are dropped from the engine too. A Map allows deleting the
  // current key while its keys are being walked.
  for (const set of sets.keys()) if (!vault.sets.has(set) && sets.delete(set)) await engine.dropSet(set);
  const all = [...sets.values()];
  return { engine, pending: all.flatMap(({ pending }) => pending), indexed: all.filter(({ shard }) => shard).length };
}

/** The index of a page without a main process: cards and texts by keywords, and the shards that sync brought. */
export const buildPageIndex = (vault: Vault, withNotes: boolean): Promise<PageIndex> =>
  inTurn(() => build(vault, withNotes));

/** Null when the computer can't be reached. */
type AskComputer = (query: string) => Promise<{ modelKey: string; vector: Float32Array } | { error: string } | null>;

let askComputer: AskComputer = async () => null;
const vectors = new Map<string, Float32Array>();

/** Tells a phone's page how to ask the paired computer for the vector of a query. */
export function connectQueryVectors(ask: AskComputer): void {
  askComputer = ask;
}

/**
 * Answers from memory if it can, else asks the computer. Each failure gives a null vector and a
 * note on why only keywords are used; it isn't remembered, so the next call asks again.
 */
export async function phoneQueryVector(text: string): Promise<{ v: Float32Array | null; note?: string }> {
  const query = text.trim();
  const known = vectors.get(query);
  if (known) return { v: known };
  const answer = await askComputer(query).catch(() => null);
  if (!answer) return { v: null, note: tx('没连上电脑，只按关键词（按意思搜要电脑算）') };
  if ('error' in answer) return { v: null, note: tx('{error}，只按关键词', answer) };
  // Vectors of different models can't be compared, so one made with another model is turned down
  // before it is remembered.
  if (answer.modelKey !== MODEL_KEY) return { v: null, note: tx('电脑上的模型版本和这里的索引对不上，只按关键词') };
  rememberVector(vectors, query, answer.vector);
  return { v: answer.vector };
}
