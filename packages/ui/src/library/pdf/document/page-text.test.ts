import { expect, it } from 'vitest';
import { joinAccents } from './accents.ts';
import { type TextRun, wordsOf } from './page-text.ts';
import { readTexSigns } from './tex-signs.ts';

it('puts characters together that only fill their line, and writes them as people do', () => {
  const lines = [...'﹁桜︑咲く﹂︒', 'abc', '说 明 ， 合 上 书 本', 'a b c d e f g', '增 ⻓'].map((str) => ({
    str,
    hasEOL: true,
  }));
  expect(wordsOf([...lines, {}])).toBe('「桜、咲く」。\nabc\n说明，合上书本\na b c d e f g\n增 长\n');
});

it.each([
  ['M¨', 14, 'uller', 9, 'Müller'],
  ['˚', 5, 'Akesson', -1, 'Åkesson'],
  ['na¨', 15, 'ıve', 11, 'naïve'],
  ['at 20 ˚', 40, 'C', 40, 'at 20 ˚C'],
])('%s over its letters, but not beside them', (before, width, after, x, read) => {
  const run = (str: string, at: number, wide: number) =>
    ({ str, width: wide, fontName: 'F', hasEOL: false, transform: [10, 0, 0, 10, 50 + at, 70] }) as unknown as TextRun;
  const runs = [run(before, 0, width), run(after, x, 30)];
  joinAccents(runs);
  expect(wordsOf(runs)).toBe(read);
  expect(runs[0]!.width).toBeLessThanOrEqual(Math.max(0, x));
});

it.each([
  ['in a bitmap font', 'speci\u001ced e\u001bects, \u0010o\u001ecial\u0011', NaN, 'specified effects, “official”'],
  ['not in one of another encoding', 'sm\u001crrebr\u001cd o\u000ecial', NaN, 'sm\u001crrebr\u001cd o\u000ecial'],
  ['not in one of signs', '\u001c \u001b', NaN, '\u001c \u001b'],
  ['not in a font that names its letters', 'nakhod\u001fts\u001f', 0.7, 'nakhod\u001fts\u001f'],
])('reads the codes of ligatures %s', (_, str, ascent, read) => {
  const runs = [{ str, fontName: 'F' }] as TextRun[];
  readTexSigns(runs, { F: { fontFamily: 'serif', ascent, descent: ascent, vertical: false } });
  expect(runs[0]!.str).toBe(read);
});
