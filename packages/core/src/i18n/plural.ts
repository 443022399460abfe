import type { Lang } from './languages.ts';

const rules = new Map<Lang, Intl.PluralRules>();

function rulesOf(lang: Lang): Intl.PluralRules {
  const known = rules.get(lang) ?? new Intl.PluralRules(lang);
  rules.set(lang, known);
  return known;
}

/** A number as a text writes it, with or without marks between its thousands. */
function numberIn(text: string): number {
  const plain = text.replace(/[\s.,’](?=\d{3}(?!\d))/g, '').replace(',', '.');
  // "1.0" takes the form of a fraction.
  return plain === '' ? Number.NaN : Number(plain.replace(/\.0+$/, '.1'));
}

const places: Partial<Record<Intl.LDMLPluralRule, number>> = { one: 0, few: 1, other: 1 };

/**
 * The form that fits a number, of those that a translation offers: for one and for others, such as `card|cards`; in
 * Russian for one, for few (and fractions) and for many.
 */
export function pluralForm(lang: Lang, forms: readonly string[], value: string): string {
  const number = numberIn(value);
  const last = forms.length - 1;
  const place = Number.isNaN(number) ? last : (places[rulesOf(lang).select(number)] ?? last);
  return forms[Math.min(place, last)] as string;
}
