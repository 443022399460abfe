import { type Match, matchQuote } from './match.ts';
import { cleanQuote, normalise, SHORTEST_QUOTE } from './normalise.ts';

/** A place in a converted document: offsets count the characters of the section's text. */
export interface QuoteInSection extends Match {
  section: number;
}

/**
 * The text as it is read, with each character's offset: of a typeset formula only its source counts. What `without`
 * selects is left out.
 */
export function readableText(section: Element, without = ''): { text: string; offsets: number[] } {
  const walker = document.createTreeWalker(section, NodeFilter.SHOW_TEXT);
  const offsets: number[] = [];
  let text = '';
  let offset = 0;
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const piece = node.nodeValue ?? '';
    const { parentElement: parent } = node;
    const isRead = !parent?.closest('.katex') || parent.localName === 'annotation';
    if (isRead && !(without && parent?.closest(without))) {
      text += piece;
      for (let at = 0; at < piece.length; at++) offsets.push(offset + at);
    }
    offset += piece.length;
  }
  return { text, offsets };
}

/** The readings over characters, which excerpts and searches leave out. */
const READINGS = 'rt, rp';

/** Finds a quotation in a text, also one that was taken together with the readings. */
function matchIn(section: Element, wanted: string, exactly: boolean): Omit<QuoteInSection, 'section'> | null {
  const ways = section.querySelector(READINGS) ? [READINGS, ''] : [''];
  const found = ways.flatMap((without) => {
    const { text, offsets } = readableText(section, without);
    const { norm, at } = normalise(text);
    const match = exactly && !norm.includes(wanted) ? null : matchQuote(norm, wanted);
    if (!match) return [];
    const offsetOf = (position: number) => offsets[at[position]!]!;
    return { start: offsetOf(match.start), end: offsetOf(match.end - 1) + 1, how: match.how };
  });
  return found.find(({ how }) => how === 'exact') ?? found[0] ?? null;
}

/** Finds a quotation in a document's sections. Only the hinted one may hold it in a changed form. */
export function findQuoteInDoc(
  { sections }: { sections: readonly { el: Element }[] },
  quote: string,
  hint?: number,
): QuoteInSection | null {
  const wanted = normalise(cleanQuote(quote)).norm;
  if (wanted.length < SHORTEST_QUOTE) return null;
  const hinted = hint !== undefined && Object.hasOwn(sections, hint) ? [hint] : [];
  const others = [...sections.keys()].filter((section) => section !== hinted[0]);
  for (const section of [...hinted, ...others]) {
    const match = matchIn(sections[section]!.el, wanted, section !== hinted[0]);
    if (match) return { section, ...match };
  }
  return null;
}

/** Characters around a quotation in which its neighbours are looked for. */
const NEIGHBOURHOOD = 4000;
const MOST_PLACES = 500;

function distanceTo(text: string, at: number, neighbour: string): number {
  const from = Math.max(0, at - NEIGHBOURHOOD);
  const around = text.slice(from, at + NEIGHBOURHOOD);
  const found = [around.lastIndexOf(neighbour, at - from), around.indexOf(neighbour, at - from)];
  return Math.min(NEIGHBOURHOOD, ...found.flatMap((place) => (place < 0 ? [] : Math.abs(from + place - at))));
}

/**
 * Of the places that hold a quotation unchanged, the one with these texts closest around it. When no place holds it, the
 * first of them that is found stands in.
 */
export function findPassageInDoc(
  { sections }: { sections: readonly { el: Element }[] },
  quote: string,
  near: readonly string[],
): QuoteInSection | null {
  let whole = '';
  const parts = sections.map(({ el }) => {
    const { text, offsets } = readableText(el, READINGS);
    const { norm, at } = normalise(text);
    const from = whole.length;
    whole += norm;
    return { from, to: whole.length, offsetOf: (position: number) => offsets[at[position - from]!]! };
  });
  const [quoted = '', ...neighbours] = [quote, ...near].map((text) => normalise(cleanQuote(text)).norm);
  const wanted = [quoted, ...neighbours].find((text) => text && whole.includes(text));
  if (!wanted) return null;
  let best = { at: 0, cost: Number.POSITIVE_INFINITY };
  for (let at = whole.indexOf(wanted), seen = 0; at >= 0 && seen < MOST_PLACES; at = whole.indexOf(wanted, at + 1)) {
    const cost = neighbours.reduce((sum, neighbour) => sum + distanceTo(whole, at, neighbour), 0);
    if (cost < best.cost) best = { at, cost };
    seen++;
  }
  const section = parts.findIndex(({ to }) => to > best.at);
  const { to, offsetOf } = parts[section]!;
  const last = Math.min(to, best.at + wanted.length) - 1;
  return { section, start: offsetOf(best.at), end: offsetOf(last) + 1, how: 'exact' };
}
