import type { Card } from '../formats/index.ts';

/**
 * What each field of a card holds. Of `words` those of both sides are kept where two people have written, and nobody may
 * delete ones that were never shown; `seen` is only the second. Anything else goes to whoever changed it last.
 */
const HOLDS: Readonly<Record<keyof Card, 'words' | 'seen' | 'settings'>> = {
  title: 'words',
  excerpt: 'words',
  note: 'words',
  image: 'seen',
  // Each part is merged and looked at by itself.
  parts: 'settings',
  id: 'settings',
  set: 'settings',
  kind: 'settings',
  color: 'settings',
  tags: 'settings',
  source: 'settings',
  anchor: 'settings',
  origin: 'settings',
  links: 'settings',
  relation: 'settings',
  rel: 'settings',
  attrs: 'settings',
  created: 'settings',
  updated: 'settings',
  extra: 'settings',
};

const fieldsWith = (...kinds: string[]) =>
  (Object.keys(HOLDS) as (keyof Card)[]).filter((field) => kinds.includes(HOLDS[field]));

const words = new Set<string>(fieldsWith('words'));
export const hasWords = (field: string): boolean => words.has(field);

const shown = fieldsWith('words', 'seen');
/** What people read and see on a card. */
export const contentsOfCard = (card: Card): string[] =>
  [
    ...shown.map((field) => card[field] as string | undefined),
    ...(card.parts ?? []).map(({ excerpt }) => excerpt),
  ].flatMap((text) => text || []);
