import type { CardHead, CardLink } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type CardLibrary, RELATION_KINDS } from '@lumivane/core/relations';
import { plainLine } from '@lumivane/core/text';

const LONGEST = 80;
/** Marks may end far behind the part that shows. */
const LONGEST_READ = 1000;

/** What a card is about, without the signs of its formatting. */
export function cardName(card: CardHead | undefined): string {
  if (!card) return tx('这张卡片不在了');
  const name = plainLine((card.title || card.excerpt || card.note || '').slice(0, LONGEST_READ)).slice(0, LONGEST);
  return name || (card.relation ? tx('关系卡片') : card.image ? tx('图片') : tx('空卡片'));
}

/** `v` is a built-in kind or the key of a relation card. */
export const relationName = (library: CardLibrary, v: string): string =>
  RELATION_KINDS.get(v)?.label() ?? (v.includes('/') ? cardName(library.card(v)) : v);

/** The link of the card `owner` in words. */
export function relationSentence(library: CardLibrary, owner: string, { to, v, st }: CardLink): string {
  const names = { to: cardName(library.card(to)), from: cardName(library.card(owner)), kind: relationName(library, v) };
  const sentence = RELATION_KINDS.has(v)
    ? tx('「{to}」是「{from}」的{kind}', names)
    : `${names.from} → ${names.kind} → ${names.to}`;
  return st ? `${sentence} · ${tx('阶段 {st}', { st })}` : sentence;
}

const COLORS: [kinds: string, color: string][] = [
  ['FC', 'blue'],
  ['EX', 'purple'],
  ['DS', 'orange'],
  ['WR', 'yellow'],
  ['OM', 'teal'],
  ['L', 'pink'],
  ['Y', 'green'],
];

export function relationColor(library: CardLibrary, v: string): string {
  const card = library.card(v);
  const kind = card ? card.rel : v;
  const color = card?.color ?? COLORS.find(([kinds]) => kind && kinds.includes(kind))?.[1] ?? 'gray';
  return `var(--c-${color})`;
}
