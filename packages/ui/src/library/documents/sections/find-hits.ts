import { atOnce, inSlices } from '../../../kit/platform/index.ts';
import { MOST_HITS, occurrences, type SearchText, searchedFor, searchTextSteps } from '../../reading-tools/index.ts';
import { isBlock } from '../text/blocks.ts';
import { lastWhere } from '../text/last-where.ts';
import { headingTitle } from './contents.ts';
import type { SourceDoc } from './source-doc.ts';

/** A place where the searched text stands; its ends count the characters of the section. */
export interface DocHit {
  section: number;
  start: number;
  end: number;
  before: string;
  match: string;
  after: string;
}

const BEFORE = 30;
const AFTER = 50;

/** Formulas are searched as they are seen; their hidden sources would be found without showing. */
const UNSEEN = '.katex-mathml, annotation, .code-gutter';
interface Searchable extends SearchText {
  /** Where the parts of what was read begin in it, and their offsets in the section. */
  starts: number[];
  offsets: number[];
  headings: { title: string; offset: number }[];
}

const texts = new WeakMap<Element, Searchable>();

function* readSteps(section: Element): Generator<void, Searchable> {
  const known = texts.get(section);
  if (known) return known;
  const starts: number[] = [];
  const offsets: number[] = [];
  const headings: Searchable['headings'] = [];
  let read = '';
  let offset = 0;
  const walker = document.createTreeWalker(section, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    yield;
    if (node instanceof Element) {
      if (!isBlock(node) && node.localName !== 'br') continue;
      if (/^h\d$/.test(node.localName)) headings.push({ title: headingTitle(node), offset });
      starts.push(read.length);
      offsets.push(offset);
      read += '\n';
      continue;
    }
    const { data } = node as Text;
    if (!node.parentElement?.closest(UNSEEN)) {
      starts.push(read.length);
      offsets.push(offset);
      read += data;
    }
    offset += data.length;
  }
  const searchable = { ...(yield* searchTextSteps(read)), starts, offsets, headings };
  texts.set(section, searchable);
  return searchable;
}

/** The offset in the section of a character that was read. */
function offsetOf({ starts, offsets }: Searchable, position: number): number {
  const part = lastWhere(starts.length, (at) => starts[at]! <= position);
  return offsets[part]! + position - starts[part]!;
}

const readSection = (section: Element): Searchable => atOnce(readSteps(section));

function* readAll({ sections }: Pick<SourceDoc, 'sections'>): Generator<void, void> {
  for (const { el } of sections) yield* readSteps(el);
}

/** Reads a document for searching, while the window goes on answering. */
export const prepareSearch = (doc: Pick<SourceDoc, 'sections'>): Promise<void> => inSlices(readAll(doc));

/** Every place of a text in a document, up to a limit. */
export function findHits({ sections }: Pick<SourceDoc, 'sections'>, query: string, limit = MOST_HITS): DocHit[] {
  const wanted = searchedFor(query);
  const hits: DocHit[] = [];
  for (const [section, { el }] of sections.entries()) {
    const searchable = readSection(el);
    const { text, lower, at, ends } = searchable;
    for (const [position, after] of occurrences(lower, wanted)) {
      if (hits.length >= limit) return hits;
      hits.push({
        section,
        start: offsetOf(searchable, at[position]!),
        end: offsetOf(searchable, ends[after - 1]! - 1) + 1,
        before: text.slice(Math.max(0, position - BEFORE), position),
        match: text.slice(position, after),
        after: text.slice(after, after + AFTER),
      });
    }
  }
  return hits;
}

/** The title of the section that holds a hit; in a document that is one section, that of the nearest heading. */
export function headingOf({ sections }: Pick<SourceDoc, 'sections'>, { section, start }: DocHit): string {
  const { el, title } = sections[section]!;
  const heading = sections.length === 1 && readSection(el).headings.findLast(({ offset }) => offset <= start);
  return heading ? heading.title : title;
}
