import { cardIn, joinPath, type SourceEntry, scanSources, type VaultFS } from '../library/index.ts';
import { decodeText } from '../text/index.ts';
import type { Pace } from './engine.ts';
import { cardImageItems, cardItems, type IndexItem, isNoteLike, needsReader, noteItems, noteText } from './items.ts';

type NoteSource = Pick<SourceEntry, 'set' | 'path' | 'name' | 'kind'>;

export type ReadingFS = Pick<VaultFS, 'list' | 'readText' | 'readTexts' | 'readBinary'>;

/** Items by the library path of their file: a map of any kind. */
export interface KnownItems {
  has(path: string): boolean;
  get(path: string): IndexItem[] | undefined;
  set(path: string, items: IndexItem[]): unknown;
}

export interface ChunkOptions {
  /** Of files that were read before; what is read now is added. */
  known: KnownItems;
  /** Told of a source that only a reader can read, and that is not known. */
  onDocument(source: SourceEntry): void;
  /** The bytes of a note-like source; none when it is not to be had. */
  readNote(path: string): Promise<Uint8Array | undefined>;
  pace: Pace;
}

const CARDS_AT_ONCE = 64;

export function itemsOfCard(path: string, text: string): IndexItem[] {
  const card = cardIn(path, text);
  return card ? [...cardItems(card), ...cardImageItems(card)] : [];
}

/** Of a source whose file is its text. */
export const itemsOfNote = (source: NoteSource, bytes: Uint8Array): Iterable<IndexItem> =>
  noteItems(source, noteText(source.kind, decodeText(bytes)));

/** Takes the items one by one, with room for other work between them. */
export async function gather(items: Iterable<IndexItem>, pace: Pace): Promise<IndexItem[]> {
  const all: IndexItem[] = [];
  for (const item of items) {
    all.push(item);
    await pace();
  }
  return all;
}

async function readCards(fs: ReadingFS, set: string, { known, pace }: ChunkOptions): Promise<string[]> {
  const paths = (await fs.list(joinPath(set, 'cards')))
    .flatMap(({ name, dir }) => (!dir && name.endsWith('.md') && !name.startsWith('.') ? name : []))
    .sort(new Intl.Collator().compare)
    .map((name) => `${set}/cards/${name}`);
  const missing = paths.filter((path) => !known.has(path));
  for (let from = 0; from < missing.length; from += CARDS_AT_ONCE) {
    await pace();
    const batch = missing.slice(from, from + CARDS_AT_ONCE);
    const texts = await (fs.readTexts?.(batch) ?? Promise.all(batch.map((path) => fs.readText(path))));
    for (const [at, text] of texts.entries()) {
      if (text === null) continue;
      known.set(batch[at]!, itemsOfCard(batch[at]!, text));
      await pace();
    }
  }
  return paths;
}

/** The items of a set's cards and sources, and the sources whose text is not among them. */
export async function setChunks(fs: ReadingFS, set: string, options: ChunkOptions) {
  const { known, onDocument, readNote, pace } = options;
  const paths = await readCards(fs, set, options);
  const unread = new Set<string>();
  for (const source of (await scanSources(fs, set, {})).sources) {
    const path = joinPath(set, source.path);
    paths.push(path);
    if (!known.has(path) && needsReader(source.kind)) onDocument(source);
    const bytes = !known.has(path) && isNoteLike(source.kind) && (await readNote(path));
    if (bytes) known.set(path, await gather(itemsOfNote(source, bytes), pace));
    if (!known.has(path)) unread.add(source.path);
  }
  return { items: paths.flatMap((path) => known.get(path) ?? []), unread };
}
