/*
 * Turns the bytes of an old deck into a document. The legacy worker reads them and answers with
 * slides, and each slide becomes one section with a numbered title. Every text goes through
 * `textToHtml` before it is set between tags.
 */
import { tx } from '@lumivane/core/i18n';
import { docFromParts, hiddenMark, type SourceDoc } from '../documents/index.ts';
import { textToHtml } from './escape.ts';
import { askLegacyWorker } from './legacy/ask.ts';
import type { LegacySlide } from './legacy/slides.ts';

const wrap = (tag: string, texts: string[]): string =>
  texts.map((text) => `<${tag}>${textToHtml(text)}</${tag}>`).join('');

function slideHtml({ title, blocks, notes, hidden }: LegacySlide): string {
  const body = blocks.map(({ list, paragraphs }) =>
    list ? `<ul>${wrap('li', paragraphs)}</ul>` : wrap('p', paragraphs),
  );
  // An untitled slide passes an empty list, so it gets no bare h2 and `html` can stay empty, which
  // the return below tests.
  const html = wrap('h2', title ? [title] : []) + body.join('');
  const spoken = notes.length > 0 ? `<blockquote class="pptx-notes">${wrap('p', notes)}</blockquote>` : '';
  // The placeholder stands in for title and blocks alone: a slide with nothing but notes shows it
  // and then the notes.
  return (hidden ? hiddenMark(tx('隐藏的幻灯片')) : '') + (html || tx('<p>（读不到文字）</p>')) + spoken;
}

/** Without a title, the first words tell which slide it is. */
const nameOf = ({ title, blocks }: LegacySlide): string => title || (blocks[0]?.paragraphs[0]?.slice(0, 40) ?? '');

/** The texts of a PowerPoint 97-2003 deck, a section for each slide. */
export async function legacySlidesToDoc(bytes: Uint8Array, _name?: string): Promise<SourceDoc> {
  const slides = await askLegacyWorker('slides', bytes);
  // A slide without title or words is called "3.", as the trim drops the space after the number.
  return docFromParts(
    slides.map((slide, index) => ({ title: `${index + 1}. ${nameOf(slide)}`.trim(), html: slideHtml(slide) })),
    [],
    true,
  );
}
