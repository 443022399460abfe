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

function markSection(section: HTMLElement, index: number, marked: Marked[]): void {
  const text = new SectionText(section);
  const places = marked.flatMap(({ anchor, color, number }) => {
    const place = anchor.type === 'doc' && Number(anchor.section) === index && findAnchor(text, anchor);
    return place && place.end > place.start ? [{ ...place, color, number }] : [];
  });
  // From the end, so that a note's number moves no place that is still to be marked.
  for (const { start, end, color, number } of places.sort((one, other) => other.end - one.end))
    wrapHighlight(new SectionText(section).range(start, end), cardColor(color).tint, number);
}

/** Hands a document over as a PDF with its cards' highlights, and their notes behind it. */
export function exportAnnotatedText(set: string, source: SourceEntry): Promise<void> {
  return runExport(annotatedName(source), async (job) => {
    const marked = inReadingOrder(anchoredCards(set, source.path));
    const page = await printableDocument(set, source, job, {
      mark: (section, index) => markSection(section, index, marked),
    });
    page.append((await noteList(set, marked)) ?? '');
    return pageToPdf(page, { title: stemOf(source.name), rules: READER_RULES + NOTE_RULES }, job);
  });
}
