import type { SourceEntry } from '@lumivane/core/library';
import { stemOf } from '@lumivane/core/media';
import { findAnchor, SectionText } from '../documents/index.ts';
import {
  anchoredCards,
  pageToPdf,
  printableDocument,
  READER_RULES,
  runExport,
  wrapHighlight,
} from '../exporting/index.ts';
import { annotatedName, cardColor, inReadingOrder, type Marked, NOTE_RULES, noteList } from './notes.ts';

/** Marks the cards' places in a section, and gives the cards whose words the export leaves out. */
function markSection(section: HTMLElement, index: number, marked: Marked[]): Marked[] {
  const text = new SectionText(section);
  const places = marked.flatMap((card) => {
    const { anchor, color, number } = card;
    const place = anchor.type === 'doc' && Number(anchor.section) === index && findAnchor(text, anchor);
    return place && place.end > place.start ? [{ ...place, color, number, card }] : [];
  });
  const isLeftOut = ({ start, end }: { start: number; end: number }) =>
    section.querySelector('.doc-hidden') ??
    [...section.querySelectorAll('.doc-hidden-text, .pptx-notes')].find((part) =>
      text.range(start, end).intersectsNode(part),
    );
  const leftOut = places.filter(isLeftOut).map(({ card }) => card);
  // From the end, so that a note's number moves no place that is still to be marked.
  for (const { start, end, color, number } of places.sort((one, other) => other.end - one.end))
    wrapHighlight(new SectionText(section).range(start, end), cardColor(color).tint, number);
  return leftOut;
}

/** What the user has written stays. */
function withoutQuote(marked: Marked): Marked {
  const { card, anchor } = marked;
  const isQuote = anchor.type === 'doc' && anchor.quote?.includes(card.title?.trim() ?? '');
  return { ...marked, excerpt: '', card: isQuote ? { ...card, title: '' } : card };
}

/** Hands a document over as a PDF with its cards' highlights, and their notes behind it. */
export function exportAnnotatedText(set: string, source: SourceEntry): Promise<void> {
  return runExport(annotatedName(source), async (job) => {
    const marked = inReadingOrder(await anchoredCards(set, source.path));
    const leftOut = new Set<Marked>();
    const page = await printableDocument(set, source, job, {
      mark(section, index) {
        for (const card of markSection(section, index, marked)) leftOut.add(card);
      },
    });
    page.append(
      (await noteList(
        set,
        marked.map((one) => (leftOut.has(one) ? withoutQuote(one) : one)),
      )) ?? '',
    );
    return pageToPdf(page, { title: stemOf(source.name), rules: READER_RULES + NOTE_RULES }, job);
  });
}
