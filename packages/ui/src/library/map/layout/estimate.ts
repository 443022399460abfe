/*
 * Guesses a card's box from its text lengths, without touching the page. A missing card and one
 * with at most a title get fixed sizes; otherwise the heights of title, texts, pictures and parts
 * add up.
 */
import type { Card } from '@lumivane/core/formats';
import { CARD_W } from '../../reading/index.ts';
import type { Size } from './layout-map.ts';

const PADDING = 40;
const CHARACTER = 7.6;

/** The likely size of a card's box, until it has been measured. */
export function estimateCardSize(card: Card | null | undefined, depth: number, width: number = CARD_W): Size {
  if (!card) return { w: 160, h: 40 };
  const { title, excerpt, image, note, parts } = card;
  if (!excerpt && !image && !note && !parts?.length) return { w: width, h: depth === 0 ? 46 : 42 };

  // At width 300 this gives floor(260 / 7.6) = 34 characters; narrow cards still count 16.
  const perLine = Math.max(16, Math.floor((width - PADDING) / CHARACTER));
  // A line break counts as a character too: 34 characters and a break give 2 + 1 = 3 lines.
  const lines = (text = '') =>
    text === '' ? 0 : Math.max(1, Math.ceil(text.length / perLine)) + text.split('\n').length - 1;
  const picture = (path: string | undefined) => (path ? (width - PADDING) * 0.25 + 10 : 0);
  const joined = (parts ?? []).map((part) => 17 + 20 * lines(part.excerpt) + picture(part.image));
  const h = (title ? 38 : 0) + 24 + 20 * lines(excerpt) + 19 * lines(note) + picture(image);
  return { w: width, h: joined.reduce((sum, part) => sum + part, h) };
}
