import type { PageText, TextRun } from './page-text.ts';

/** TeX's bitmap fonts have no names for their glyphs; these are the codes of its European encoding. */
const SIGNS: Record<number, string> = {
  ...{ 16: '“', 17: '”', 21: '–', 22: '—', 136: '•' },
  ...{ 27: 'ff', 28: 'fi', 29: 'fl', 30: 'ffi', 31: 'ffl' },
};
const CODES = /[\u0010\u0011\u0015\u0016\u001b-\u001f\u0088]/g;
/** These are letters in another encoding, which has other letters under the codes above. */
const OTHER_CODES = /[\u000e\u000f]/;
const WORD = /\p{Ll}{3}/u;

/** Writes the ligatures and quotation marks of bitmap fonts as they read. Fonts of signs are left as they are. */
export function readTexSigns(runs: readonly TextRun[], styles: PageText['styles']): void {
  // Only fonts that are drawn by the page itself have no height.
  const bitmaps = runs.filter(({ fontName }) => Number.isNaN(styles[fontName]?.ascent));
  for (const [, own] of Map.groupBy(bitmaps, ({ fontName }) => fontName)) {
    const text = own.map(({ str }) => str).join('\n');
    if (!WORD.test(text) || OTHER_CODES.test(text)) continue;
    for (const run of own) run.str = run.str.replace(CODES, (code) => SIGNS[code.charCodeAt(0)]!);
  }
}
