/*
 * Finds sums of money in text and brings them to one number and one currency name, so that prices
 * written differently can be compared. WRITTEN captures what stands before the number, the number
 * itself and what stands behind it; readAmount turns these into an Amount or refuses a number
 * without currency. Both amountsIn and withPlainAmounts go through it, so they agree on what an
 * amount is.
 */
import { either } from './words.ts';

const DIGIT = '[\\d٠-٩۰-۹०-९]';
const NUMBER = `${DIGIT}+(?:[.,'’٫٬]${DIGIT}+|[ \\u00a0\\u2009\\u202f]${DIGIT}{3}(?!${DIGIT}))*`;
const SIGN = '[$¢-¥฿\u20a0-\u20cf\ufdfc＄￡￥￦]';
const CODE = either(`
  CNY, RMB, USD, EUR, GBP, JPY, CHF, AUD, CAD, NZD, HKD, TWD, SGD, KRW, INR, BRL, MXN, RUB, UAH, PLN, CZK, HUF, SEK, NOK, DKK
  ILS, AED, SAR, EGP, ZAR, THB, VND, IDR, MYR, TRY, BTC, ETH, USDT, USDC, kr`);
const BEHIND = either(`
  ${SIGN}, [万萬亿億만억]?\\s*[元円원], (?:${CODE}|euros?|dollars?|pounds?|yuan|reais|lei|TL|Ft|Fr)\\b, zł, Kč, руб, р(?![а-яё]), грн, лв, đ
  ر\\.?س, د\\.?إ, ج\\.?م, ريال, درهم, جنيه, रुपये, रु`);

/** Money, as shops and banks write it. */
export const AMOUNT = new RegExp(
  `(?:${SIGN}|\\b(?:${CODE}|Rs|RM|Rp|SFr|Fr)\\.?)\\s*${DIGIT}|${DIGIT}(?:[.,:]?[-–—])?\\s*(?:${BEHIND})`,
  'i',
);

const WRITTEN = new RegExp(
  `((?:[A-Z]{1,2})?${SIGN}|\\b(?:${CODE}|Rs|RM|Rp|SFr|Fr)\\.?)?\\s*(${NUMBER})(?:[.,:]?[-–—])?(\\s*(?:${BEHIND})(?!${DIGIT})\\.?)?`,
  'gi',
);

/** Ways to write one currency. */
const CURRENCIES = [
  ...[
    '€ eur euro euros',
    '$ us$ usd dollar dollars',
    '£ gbp pound pounds',
    '¥ ￥ cny rmb jpy yuan 元 円',
    '₩ ￦ krw 원',
  ],
  ...[
    '₽ rub руб р',
    'zł pln',
    'kč czk',
    '₺ tl try',
    'r$ brl reais',
    '₹ rs inr रु रुपये',
    '₴ uah грн',
    'chf fr sfr',
    'ft huf',
  ],
].map((names) => names.split(' '));

/**
 * Gives the first name of the row that holds it: "US$" becomes "$" and "万円" becomes "¥". Rows must
 * be in lower case to be found. A currency without a row stays as its own name, "CAD" as "cad".
 */
const currencyOf = (written: string) => {
  const name = written
    .toLowerCase()
    .replace(/[\s.]/g, '')
    .replace(/^[万萬亿億만억]/, '');
  return CURRENCIES.find((names) => names.includes(name))?.[0] ?? name;
};

/**
 * Factors for East Asian counting words: "3.5万元" is 3.5 × 10,000 = 35,000.
 */
const MANY: Record<string, number> = { 万: 1e4, 萬: 1e4, 만: 1e4, 亿: 1e8, 億: 1e8, 억: 1e8 };

/** Whatever marks its thousands and its cents. */
function worthOf(number: string): number {
  // The low four bits of Arabic and Persian digits are their value. Devanagari digits start at 6
  // there, so "५" gives 11 − 6 = 5.
  const digits = number
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.codePointAt(0)! & 15))
    .replace(/[०-९]/g, (digit) => String((digit.codePointAt(0)! & 15) - 6));
  // A last separator with one or two digits after it marks cents, any other marks thousands:
  // "1.299,00" and "1.299" are both 1299.
  const [, whole = '', cents = '0'] = /^(.*?)(?:[.,٫](\d{1,2}))?$/.exec(digits)!;
  return Number(`${whole.replace(/\D/g, '')}.${cents}`);
}

export interface Amount {
  value: number;
  currency: string;
}

function readAmount(before = '', number: string, behind = ''): Amount | undefined {
  const written = before.trim() || behind.trim();
  if (!written) return undefined;
  // The factor comes from behind even if the currency stands before: "¥3万元" is 30,000.
  return { value: worthOf(number) * (MANY[behind.trim()[0] ?? ''] ?? 1), currency: currencyOf(written) };
}

/**
 * Numbers without a currency vanish, as flatMap flattens the empty array away.
 */
export const amountsIn = (text: string): Amount[] =>
  [...text.matchAll(WRITTEN)].flatMap(([, before, number, behind]) => readAmount(before, number!, behind) ?? []);

/** With every amount written in the same way: "€1.299,00" and "1299 €" are one price. */
export const withPlainAmounts = (text: string): string =>
  text
    .replace(WRITTEN, (written, before, number, behind) => {
      const amount = readAmount(before, number, behind);
      // The spaces keep the amount apart from words it touched; surplus ones are collapsed below.
      return amount ? ` ${amount.value} ${amount.currency} ` : written;
    })
    .replace(/\s+/g, ' ')
    .trim();
