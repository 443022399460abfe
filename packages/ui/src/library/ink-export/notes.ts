/*
 * Sorts the cards that mark a source by their place in it, numbers those with a note, and builds
 * the block of HTML that lists these notes. The numbers are handed out after sorting, so they rise
 * in the order of reading. `noteList` sorts and numbers nothing itself: it takes what
 * `inReadingOrder` returned and keeps the entries with a number.
 */
import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { stemOf } from '@lumivane/core/media';
import { isolated } from '@lumivane/core/text';
import { CARD_COLORS } from '../../kit/appearance/index.ts';
import { cardMdToHtml, finishMarkdown } from '../../text/markdown/index.ts';
import { type AnchoredCard, resolveImages } from '../exporting/index.ts';

/** A card's place in a source. Where the card has a note, its first place has the note's number. */
export interface Marked extends AnchoredCard {
  number?: number;
}

export const annotatedName = ({ name }: SourceEntry): string => tx('{title}（批注）.pdf', { title: stemOf(name) });

export const cardColor = (name: string | undefined) =>
  CARD_COLORS.find((color) => color.name === name) ?? CARD_COLORS[0]!;

/**
 * Gone cards sort last. Two of them give Infinity - Infinity, which is NaN and thus falsy, so the
 * sort falls through to the second value, 0 - 0, and they keep their order.
 */
function placeOf({ anchor, isGone }: AnchoredCard): [part: number, within: number] {
  if (isGone) return [Infinity, 0];
  if (anchor.type === 'pdf') return [anchor.page, anchor.rects?.[0]?.[1] ?? 0];
  return anchor.type === 'doc' ? [Number(anchor.section), anchor.start] : [0, 0];
}

/** What cards mark in a source, in the order of reading. */
export function inReadingOrder(cards: readonly AnchoredCard[]): Marked[] {
  // Holds the ids already numbered; its size right after an id is added is the number, so the
  // third card with a note gets 3. Later places of the same card, and cards whose note is blank,
  // pass through without one.
  const noted = new Set<string>();
  return cards
    .toSorted((one, other) => placeOf(one)[0] - placeOf(other)[0] || placeOf(one)[1] - placeOf(other)[1])
    .map((marked) => {
      const { id, note } = marked.card;
      return note.trim() && !noted.has(id) ? { ...marked, number: noted.add(id).size } : marked;
    });
}

export const NOTE_RULES = `
.annot-notes { font-size: 14px; line-height: 1.7 }
* + .annot-notes { break-before: page }
.annot-notes > h1 { font-size: 20px }
.annot-note { margin-block: 1.2em; break-inside: avoid }
.annot-note > strong { color: var(--accent) }
.annot-note > blockquote { margin: 0.3em 0; padding-left: 0.8em; border-left: 3px solid; color: var(--text2) }`;

/** The cards' notes by their numbers, each below the words that it is about; null when there are none. */
export async function noteList(set: string, marked: Marked[]): Promise<HTMLElement | null> {
  const notes = marked.filter(({ number }) => number !== undefined);
  if (notes.length === 0) return null;
  const add = (parent: Element, tag: string, fields: Partial<HTMLElement>) =>
    parent.appendChild(Object.assign(document.createElement(tag), fields));
  const list = Object.assign(document.createElement('div'), { className: 'annot-notes' });
  add(list, 'h1', { textContent: tx('笔记') });
  for (const { number, card, anchor, excerpt, color, isGone } of notes) {
    const note = add(list, 'div', { className: 'annot-note' });
    const page = anchor.type === 'pdf' && !isGone && tx('第 {n} 页', { n: anchor.page });
    const place = isGone ? tx('文件里已经没有这段文字') : page;
    add(note, 'strong', {
      textContent: `[${number}] ${[place, isolated(card.title ?? '')].filter(Boolean).join(' · ')}`,
    });
    // `NOTE_RULES` gives the quote's left border a width and a style but no colour, so the card's
    // colour is set here on the element.
    if (excerpt)
      add(note, 'blockquote', { className: 'md-card', innerHTML: cardMdToHtml(excerpt) }).style.borderColor =
        cardColor(color).swatch;
    add(note, 'div', { className: 'md-card', innerHTML: cardMdToHtml(card.note) });
  }
  await Promise.all([finishMarkdown(list), resolveImages(set, list)]);
  return list;
}
