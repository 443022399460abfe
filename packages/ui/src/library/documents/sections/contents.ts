import { tx } from '@lumivane/core/i18n';
import { readableText } from '../../quotes/index.ts';
import { plainTextOf } from '../text/plain-text.ts';
import type { TocItem } from './source-doc.ts';

/** The number that the style sheet draws before a heading. */
const drawnNumber = (heading: Element): string =>
  heading instanceof HTMLElement ? heading.style.getPropertyValue('--number').slice(1, -1) : '';

/** What a heading says, on one line. */
export const headingTitle = (heading: Element): string => {
  const text = heading.querySelector('.katex, math') ? readableText(heading).text : plainTextOf(heading);
  return (drawnNumber(heading) + text).replace(/\s+/g, ' ').trim() || tx('（无标题）');
};

/** Puts each entry below the nearest one before it that has a lower level. */
export function nestContents(entries: readonly (Omit<TocItem, 'children'> & { level: number })[]): TocItem[] {
  const items: TocItem[] = [];
  const above: { level: number; item: TocItem }[] = [];
  for (const { level, ...entry } of entries) {
    const item: TocItem = { ...entry, children: [] };
    while (above.length > 0 && above.at(-1)!.level >= level) above.pop();
    (above.at(-1)?.item.children ?? items).push(item);
    above.push({ level, item });
  }
  return items;
}

/** The contents that a section's headings make; those without an id get one. */
export const contentsOf = (body: Element, section: number): TocItem[] =>
  nestContents(
    [...body.querySelectorAll('h1, h2, h3, h4')].map((heading, index) => {
      heading.id ||= `s${section}-h${index}`;
      return { level: Number(heading.localName[1]), title: headingTitle(heading), section, target: heading.id };
    }),
  );
