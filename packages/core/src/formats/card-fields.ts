import type { Card } from './card.ts';

/**
 * What each field of a card holds. `words` are searched, copied and joined with their card. Where two people have written,
 * those of both are kept, and nobody may delete ones that were never shown; `seen` is only the last. Anything else goes to
 * whoever changed it last.
 */
const HOLDS = {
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
} as const satisfies Readonly<Record<keyof Card, 'words' | 'seen' | 'settings'>>;

type Holding<Kind> = { [Field in keyof typeof HOLDS]: (typeof HOLDS)[Field] extends Kind ? Field : never }[keyof Card];
type WordField = Holding<'words'>;

const fieldsWith = <Kind extends string>(...kinds: Kind[]) =>
  (Object.keys(HOLDS) as Holding<Kind>[]).filter((field) => (kinds as string[]).includes(HOLDS[field]));

export const WORD_FIELDS: readonly WordField[] = fieldsWith('words');
const words = new Set<string>(WORD_FIELDS);
export const hasWords = (field: string): boolean => words.has(field);

/** The fields with words, and no others. */
export const wordsOf = <Words extends Partial<Card>>(card: Words): Pick<Words, WordField & keyof Words> =>
  Object.fromEntries(WORD_FIELDS.map((field) => [field, card[field]])) as Pick<Words, WordField & keyof Words>;

const shown = fieldsWith('words', 'seen');
const partTexts = ({ parts = [] }: Card): (string | undefined)[] => parts.map(({ excerpt }) => excerpt);
const filled = (texts: (string | undefined)[]): string[] => texts.flatMap((text) => text || []);

/** What people read and see on a card. */
export const contentsOfCard = (card: Card): string[] =>
  filled([...shown.map((field) => card[field]), ...partTexts(card)]);

const belowExcerpt = WORD_FIELDS.filter((field) => field !== 'title' && field !== 'excerpt');

/** The texts under a card's title, in the order in which people read them. */
export const textsOfCard = (card: Card): string[] =>
  filled([card.excerpt, ...partTexts(card), ...belowExcerpt.map((field) => card[field])]);
