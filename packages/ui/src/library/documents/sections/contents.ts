import { tx } from '@lumivane/core/i18n';
import { readableText } from '../../quotes/index.ts';
import type { TocItem } from '../document/source-doc.ts';

/** What a heading says, on one line. */
export const headingTitle = (heading: Element): string => {
  const text = heading.querySelector('.katex, math') ? readableText(heading).text : heading.textContent;
  return text.replace(/\s+/g, ' ').trim() || tx('（无标题）');
};

/** The contents that a section's headings make; those without an id get one. */
export function contentsOf(body: Element, section: number): TocItem[] {
  const items: TocItem[] = [];
  const above: { level: number; item: TocItem }[] = [];
  body.querySelectorAll('h1, h2, h3, h4').forEach((heading, index) => {
    heading.id ||= `s${section}-h${index}`;
    const level = Number(heading.localName[1]);
    const item: TocItem = { title: headingTitle(heading), section, target: heading.id, children: [] };
    while (above.length > 0 && above.at(-1)!.level >= level) above.pop();
    (above.at(-1)?.item.children ?? items).push(item);
    above.push({ level, item });
  });
  return items;
}
