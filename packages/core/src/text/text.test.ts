/*
 * Runs samples through the text helpers: decoding bytes, guessing a language, finding a typed
 * name, cleaning a translation and taking the formatting off a line. Most cases are rows of a
 * table, and no state passes from one to the next.
 */
import { describe, expect, it } from 'vitest';
import { cleanTranslation } from './clean-translation.ts';
import { decodeText } from './decode.ts';
import { detectLang } from './detect-lang.ts';
import { plainLine } from './inline-marks.ts';
import { isInName } from './spellings.ts';

const utf8 = (text: string) => [...new TextEncoder().encode(text)];

// 字 is U+5B57 and 幕 is U+5E55, so the UTF-16 rows differ only in their mark and the order of each
// pair: 57 5b against 5b 57.
it.each([
  ['UTF-8 with a mark', [0xef, 0xbb, 0xbf, ...utf8('字幕')]],
  ['UTF-8', utf8('字幕')],
  ['UTF-16 little-endian', [0xff, 0xfe, 0x57, 0x5b, 0x55, 0x5e]],
  ['UTF-16 big-endian', [0xfe, 0xff, 0x5b, 0x57, 0x5e, 0x55]],
  ['GB18030', [0xd7, 0xd6, 0xc4, 0xbb]],
])('decodes %s', (_, bytes) => {
  expect(decodeText(new Uint8Array(bytes))).toBe('字幕');
});

// Each of these Chinese characters takes three bytes in UTF-8. Without the first byte, two stray
// ones remain and each becomes U+FFFD; without the last, the two that remain are one unfinished
// sequence and become a single U+FFFD.
it('reads a text of which half a character is missing', () => {
  const text = '渡口已经有人等船。\n老人把书翻到昨天折角的那一页。';
  expect(decodeText(new Uint8Array(utf8(text).slice(1)))).toBe(`\ufffd\ufffd${text.slice(1)}`);
  expect(decodeText(new Uint8Array(utf8(text).slice(0, -1)))).toBe(`${text.slice(0, -1)}\ufffd`);
});

it.each([
  ['123 — !', null],
  ['极限的定义', 'zh'],
  ['極限とは', 'ja'],
  ['駅前広場', 'ja'],
  ['한국어 텍스트', 'ko'],
  ['предел функции', 'ru'],
  ['the limit of a function', 'en'],
  ['limite d’une fonction', 'fr'],
  ['el límite de la función', 'es'],
  ['limit', 'en?'],
  ['όριο', null],
])('takes %s for %s', (text, expected) => {
  const guess = detectLang(text);
  // No guess stays null; a question mark marks one that isn't sure, as for the single word
  // `limit`.
  expect(guess && guess.lang + (guess.sure ? '' : '?')).toBe(expected);
});

// `cafe mueller` matches only once `ü` is written out as `ue`, `brucken` only once the accent is
// dropped. `ば` keeps its mark, so `は` isn't found in it.
it.each([
  ['cafe mueller', 'Im Café Müller', true],
  ['brucken', 'Warum Brücken stehen'.normalize('NFD'), true],
  ['BRÜCKEN', 'Bruecken und Strassen', true],
  ['élève', 'Eleves', true],
  ['елка', 'Ёлка', true],
  ['امراض', 'أمراض القَلب.pdf', true],
  ['は', 'ば', false],
])('finds the name %s in “%s”: %s', (typed, name, found) => expect(isInName(typed, name)).toBe(found));

describe('cleanTranslation', () => {
  // Null stands for an answer that is not accepted, such as 200 characters for a query of ten.
  it.each([
    ['Translation: “limit”', '极限', 'en', 'limit'],
    ['<T>\n\n译文 ： 「极限」</T>\n(explanation)', 'limit', 'zh', '极限'],
    ['极限', '极限 ', 'zh', null],
    ['word '.repeat(40), '十个字的查询内容在此', 'en', null],
    ['极限定理', '极限', 'en', null],
    ['limit', '极限', 'fr', 'limit'],
    ['limit', '极限', 'de', null],
    ['“”', '极限', 'en', null],
  ])('%j for %j in %s', (answer, original, target, expected) => {
    expect(cleanTranslation(answer, original, target)).toBe(expected);
  });
});

it.each([
  ['C*-algebras and W*-algebras', 'C*-algebras and W*-algebras'],
  ['A* 与 **IDA*** 搜索', 'A* 与 IDA* 搜索'],
  ['x**2 + a_b > 3 in C#, $5 or $10', 'x**2 + a_b > 3 in C#, $5 or $10'],
  ['## The *snake_case* rule of `my_name`', 'The snake_case rule of my_name'],
  ['> ==Limits== of $x_1$,\n_and_ \\*more\\*', 'Limits of x_1, and *more*'],
])('the line %j reads %j without its formatting', (markdown, plain) => {
  expect(plainLine(markdown)).toBe(plain);
});
