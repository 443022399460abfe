import type { CardAnchor } from '@lumivane/core/formats';

/** Words of a text that a card quotes: `[the words](card:name)`. */
const MARKED = /\[([^\]]+)\]\(card:([\w-]+)\)/g;

export interface Quote {
  text: string;
  anchor: CardAnchor;
}

/** By the name that the text gives them. */
export type Quotes = Map<string, Quote>;

/** A source as it goes into a collection. */
export interface Source {
  bytes: Uint8Array | string;
  quotes: Quotes;
}

/** A text without its marks, and the marked words by name. */
export function takeMarks(text: string): { text: string; marked: Map<string, string> } {
  const marked = new Map<string, string>();
  const plain = text.replace(MARKED, (_, words: string, name: string) => {
    if (marked.has(name)) throw new Error(`Two quotations are called ${name}`);
    marked.set(name, words);
    return words;
  });
  return { text: plain, marked };
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };

/** What a reader counts of an HTML text: everything but its tags. */
export const htmlWords = (html: string): string =>
  html.replace(/<[^>]*>/g, '').replace(/&([\w#]+);/g, (entity, name: string) => ENTITIES[name] ?? entity);

/** Where marked words stand in the texts of a document's sections. Readers look for the quotation around there. */
export function placeQuotes(marked: ReadonlyMap<string, string>, texts: readonly string[]): Quotes {
  const places = marked.entries().map(([name, text]): [string, Quote] => {
    const section = texts.findIndex((words) => words.includes(text));
    const start = texts[section]?.indexOf(text) ?? -1;
    if (start < 0) throw new Error(`A reader would not find “${text}”: it may hold a formula or emphasis`);
    if (texts.some((words, at) => words.includes(text, at === section ? start + 1 : 0)))
      throw new Error(`“${text}” stands there twice`);
    return [name, { text, anchor: { type: 'doc', section, start, end: start + text.length, quote: text } }];
  });
  return new Map(places);
}
