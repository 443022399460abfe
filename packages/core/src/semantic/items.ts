import { type Card, cardKey, isInnerPath, textsOfCard } from '../formats/index.ts';
import { joinPath, type SourceEntry, type SourceKind } from '../library/index.ts';
import { parseCues } from '../media/index.ts';
import { plainLine, plainText } from '../text/index.ts';
import { chunksOf, estimateTokens, isFence, LONGEST_CHUNK, linesOf } from './chunks.ts';

/** What a hit shows of an item, and where it leads. */
export interface ItemPlace {
  set: string;
  kind: 'card' | 'page' | 'image' | 'note';
  modality?: 'image';
  /** The card's key. */
  card?: string;
  /** Path inside the set. */
  source?: string;
  page?: number;
  section?: string;
  title: string;
}

/** One unit of search: a vector in the set's shard, and a document of the keyword index. */
export interface IndexItem extends ItemPlace {
  id: string;
  text: string;
  /** Found by keywords, but not embedded: tags, the rest of a long page, scraps too short for an item. */
  extra?: string;
  start?: number;
  end?: number;
  /** Library path of a card's picture. */
  image?: string;
  /** Names the content of a picture. */
  key?: string;
}

export interface PdfPageText {
  n: number;
  text: string;
  w: number;
  h: number;
}

export interface PdfPages {
  /** SHA-256 of the file. */
  key: string;
  pages: PdfPageText[];
}

type Source = Pick<SourceEntry, 'set' | 'path' | 'name'>;

const withoutExtension = (name: string): string => name.replace(/\.[^.]+$/, '');

export function cardItems(card: Card): IndexItem[] {
  const whole = textsOfCard(card).join('\n\n');
  if (!card.title && estimateTokens(plainText(whole)) < 3) return [];
  const texts = estimateTokens(whole) <= LONGEST_CHUNK ? [whole] : [...chunksOf(whole)].map(({ text }) => text);
  const [key, tags] = [cardKey(card), card.tags.join(' ')];
  const title = card.title || tags;
  return (texts.length > 0 ? texts : ['']).map((text, n) => ({
    id: `card:${key}#${n}`,
    set: card.set,
    kind: 'card',
    card: key,
    title,
    text: text || title,
    ...(n === 0 && card.title && tags && { extra: tags }),
  }));
}

/** The card's own picture, those of its merged parts and those in its note. Their `key` is left to the indexer. */
export function cardImageItems(card: Card): IndexItem[] {
  const linked = [...card.note.matchAll(/!\[[^[\]]*\]\((?:\.\.\/)?(assets\/[^()\s]+)\)/g)].map(([, path]) => path);
  const paths = new Set([card.image, ...(card.parts ?? []).map(({ image }) => image), ...linked]);
  const [key, title] = [cardKey(card), card.title || card.tags.join(' ')];
  return [...paths]
    .filter((path): path is string => !!path && isInnerPath(path) && /\.(?:png|jpe?g|gif|webp|bmp)$/i.test(path))
    .map((path, n) => ({
      id: `cimg:${key}#${n}`,
      set: card.set,
      kind: 'image',
      modality: 'image',
      card: key,
      title,
      text: '',
      image: joinPath(card.set, path),
    }));
}

const PAGE_TEXT = 4000;
const hasWords = (text: string): boolean =>
  text.length >= 40 &&
  text
    .matchAll(/[A-Za-z]{2,}|[\u3400-\u9fff]/g)
    .drop(4)
    .next().done === false;

/** Scans, slides and pages with a figure say more than their text does. */
const showsPicture = (text: string): boolean => text.length < 300 || /^ ?(?:Fig(?:ure|\.)|图) ?\d/m.test(text);

export function* pageItems({ set, path, name }: Source, { key, pages }: PdfPages): Generator<IndexItem> {
  for (const { n, text: raw } of pages) {
    const text = raw
      .replace(/[ \t]+/g, ' ')
      .replace(/\n{3,}/g, '\n\n')
      .trim();
    const place = { set, source: path, page: n, title: withoutExtension(name) };
    const id = `${set}/${path}#${n}`;
    // The marks are those of Latin and Chinese; a page of other letters is still found by its words.
    const isText = hasWords(text);
    const rest = text.length > PAGE_TEXT && { extra: text.slice(text.lastIndexOf('\n', PAGE_TEXT) + 1) };
    if (isText) yield { id: `page:${id}`, kind: 'page', ...place, text: text.slice(0, PAGE_TEXT), ...rest };
    if (!isText || showsPicture(text)) {
      const whole = !isText && text.length > 400 && { extra: text };
      const picture = { kind: 'image', modality: 'image', key: `${key}#${n}` } as const;
      yield { id: `pimg:${id}`, ...picture, ...place, text: text.slice(0, 400), ...whole };
    }
  }
}

const TEX_HEADING = /^\s*\\(?:sub)*section\*?\{(.*)\}/;
const MARKDOWN_HEADING = /^ {0,3}#{1,6}[ \t]+(.*)/;
/** A longer line is text: a heading is repeated in every item of its section. */
const LONGEST_HEADING = 500;
/** So many scraps in a row, as in a glossary, are an item of their own. */
const MOST_SCRAPS = 40;

function* sectionsOf(text: string, heading: RegExp): Generator<{ title?: string; text: string; at: number }> {
  let [inCode, start] = [false, 0];
  let title: string | undefined;
  for (const [line, at] of linesOf(text)) {
    if (isFence(line)) inCode = !inCode;
    const found = inCode || line.length > LONGEST_HEADING ? null : heading.exec(line);
    if (!found) continue;
    yield { title, text: text.slice(start, at), at: start };
    title = plainLine(found[1]!.trimEnd().replace(/[ \t]#+$|\}\s*\\label\{.*/, ''));
    start = at + line.length + 1;
  }
  yield { title, text: `${text.slice(start)}\n`, at: start };
}

export function* noteItems({ set, path, name }: Source, text: string): Generator<IndexItem> {
  const stem = withoutExtension(name);
  let count = 0;
  let last: IndexItem | undefined;
  let scraps: string[] = [];
  const withScraps = (item: IndexItem): IndexItem => {
    const extra = scraps.join('\n');
    scraps = [];
    return extra ? { ...item, extra } : item;
  };
  const item = (section: string | undefined, chunk: string, start: number, end: number): IndexItem => ({
    id: `src:${set}/${path}#${count++}`,
    set,
    kind: 'note',
    source: path,
    ...(section && { section }),
    title: section ? `${stem} · ${section}` : stem,
    text: chunk,
    start,
    end,
  });

  for (const section of sectionsOf(text, /\.tex$/i.test(name) ? TEX_HEADING : MARKDOWN_HEADING)) {
    const [before, scrapsBefore] = [count, scraps.length];
    for (const chunk of chunksOf(section.text)) {
      if (estimateTokens(plainText(chunk.text)) < 8) {
        scraps.push(chunk.text);
        continue;
      }
      if (last) yield withScraps(last);
      last = item(section.title, chunk.text, section.at + chunk.start, section.at + chunk.end);
    }
    if (count === before && section.title) scraps.splice(scrapsBefore, 0, section.title);
    if (scraps.length < MOST_SCRAPS) continue;
    if (last) yield last;
    last = item(undefined, scraps.splice(0).join('\n'), last?.end ?? 0, section.at + section.text.length);
  }
  // A source of nothing but scraps is one item, or its words could not be found at all.
  if (last) yield withScraps(last);
  else if (scraps.length > 0) yield item(undefined, scraps.join('\n'), 0, text.length);
}

const NOTE_KINDS: readonly SourceKind[] = ['md', 'tex', 'text', 'code', 'subtitle'];
const DOCUMENT_KINDS: readonly SourceKind[] = ['pdf', 'docx', 'sheet', 'slides', 'epub', 'html', 'ipynb'];

/** Its file is its text. */
export const isNoteLike = (kind: SourceKind): boolean => NOTE_KINDS.includes(kind);
/** Only a reader can tell its text. */
export const needsReader = (kind: SourceKind): boolean => DOCUMENT_KINDS.includes(kind);

/** Keeps lines that begin with `#` from being taken for headings. */
export const withoutHeadings = (text: string): string => text.replace(/^ {0,3}(?=#)/gm, '    ');

/** The text of a note-like source as items are made of it. */
export function noteText(kind: SourceKind, text: string): string {
  if (kind === 'code') return withoutHeadings(text);
  if (kind !== 'subtitle') return text;
  return withoutHeadings(
    parseCues(text)
      .map((cue) => cue.text)
      .join('\n\n'),
  );
}
