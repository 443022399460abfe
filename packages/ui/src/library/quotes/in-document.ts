import { type Match, matchQuote } from './match.ts';
import { cleanQuote, normalise, SHORTEST_QUOTE } from './normalise.ts';

/** A place in a converted document: offsets count the characters of the section's text. */
export interface QuoteInSection extends Match {
  section: number;
}

/** The text as it is read, with each character's offset: of a typeset formula only its source counts. */
export function readableText(section: Element): { text: string; offsets: number[] } {
  const walker = document.createTreeWalker(section, NodeFilter.SHOW_TEXT);
  const offsets: number[] = [];
  let text = '';
  let offset = 0;
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const piece = node.nodeValue ?? '';
    const formula = node.parentElement?.closest('.katex');
    if (!formula || node.parentElement?.localName === 'annotation') {
      text += piece;
      for (let at = 0; at < piece.length; at++) offsets.push(offset + at);
    }
    offset += piece.length;
  }
  return { text, offsets };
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
    const { text, offsets } = readableText(sections[section]!.el);
    const { norm, at } = normalise(text);
    if (section !== hinted[0] && !norm.includes(wanted)) continue;
    const match = matchQuote(norm, wanted);
    if (!match) continue;
    const offsetOf = (position: number) => offsets[at[position]!]!;
    return { section, start: offsetOf(match.start), end: offsetOf(match.end - 1) + 1, how: match.how };
  }
  return null;
}
