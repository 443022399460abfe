import type { FontRecord } from './fonts.ts';

const nothing = (count: number): string[] => Array(count).fill('');

/** TeX's math extension font, by glyph code. The pieces of tall delimiters stand for nothing. */
export const CMEX_GLYPHS: readonly string[] = [
  ...'()[]⌊⌋⌈⌉{}⟨⟩|‖/\\',
  ...'()()[]⌊⌋⌈⌉{}⟨⟩/\\',
  ...'()[]⌊⌋⌈⌉{}⟨⟩/\\/\\',
  ...nothing(24),
  ...'∮∮⊙⊙⊕⊕⊗⊗∑∏∫⋃⋂⊎⋀⋁∑∏∫⋃⋂⊎⋀⋁∐∐',
  ...'\u0302\u0302\u0302\u0303\u0303\u0303',
  ...'[]⌊⌋⌈⌉{}',
  ...'√√√√√',
  ...nothing(11),
];

const CAPITAL_GREEK = 'ΓΔΘΛΞΠΣΥΦΨΩ';

const SYMBOL_GLYPHS = [
  ...'−·×∗÷⋄±∓⊕⊖⊗⊘⊙◯∘∙',
  ...'≍≡⊆⊇≤≥⪯⪰∼≈⊂⊃≪≫≺≻',
  ...'←→↑↓↔↗↘≃⇐⇒⇑⇓⇔↖↙∝',
  ...'′∞∈∋△▽\u03387∀∃¬∅ℜℑ⊤⊥',
  ...'ℵABCDEFGHIJKLMNO',
  ...'PQRSTUVWXYZ∪∩⊎∧∨',
  ...'⊢⊣⌊⌋⌈⌉{}⟨⟩|‖↕⇕\\≀',
  ...'√⨿∇∫⊔⊓⊑⊒§†‡',
];

const ITALIC_GLYPHS: Record<number, string> = {
  ...Object.fromEntries([...`${CAPITAL_GREEK}αβγδϵζηθικλμνξπρστυϕχψωεϑϖϱςφ`].entries()),
  ...{ 58: '.', 59: ',', 61: '/', 63: '⋆', 64: '∂', 96: 'ℓ', 123: 'ı', 124: 'ȷ', 125: '℘', 126: '\u20d7' },
};

/** Among the substitutes, and yet what a symbol or text font may really mean. */
const MEANT = '±·¬§¶°µ¯´¨';

/** The glyph code that a character stands for. Type 1 fonts repeat their control codes from 161 on. */
export function glyphCode(font: FontRecord, character: string): number | undefined {
  const code = character.codePointAt(0)!;
  if (code < 128) return code;
  if (code >= 0xf000 && code < 0xf080) return code - 0xf000;
  if (!font.ex && (!font.math || MEANT.includes(character))) return undefined;
  if (code >= 161 && code <= 170) return code - 161;
  if (code >= 173 && code <= 195) return code - 163;
  return code === 196 ? 127 : undefined;
}

function glyphOf(font: FontRecord, code: number): string | undefined {
  if (font.ex) return CMEX_GLYPHS[code];
  if (font.sy) return code === 47 ? undefined : SYMBOL_GLYPHS[code];
  return font.mi ? ITALIC_GLYPHS[code] : CAPITAL_GREEK[code];
}

/** What the raw glyph codes of a TeX font mean. */
export function decodeFontGlyphs(font: FontRecord, text: string): string {
  if (!font.undecoded) return text;
  return text.replace(/\S/gu, (character) => {
    const code = glyphCode(font, character);
    return (code === undefined ? undefined : glyphOf(font, code)) ?? character;
  });
}

/** Up to each code of the extension font, the height of its glyphs in ems. */
const HEIGHTS = [
  [11, 1.2],
  [13, 0.6],
  [15, 1.2],
  [17, 1.8],
  [31, 2.4],
  [45, 3],
  [71, 1.8],
  [72, 1.1],
  [73, 2.2],
] as const;

/** How far a glyph of the extension font hangs below its baseline, in ems. Without a code its width has to tell. */
export function hangingDepth(sign: string, code: number | undefined, width: number): number {
  if ('∫∮'.includes(sign)) return width > 0.52 ? 2.2 : 1.1;
  if (/[∑∏∐⊙⊕⊗⨀⨁⨂]/.test(sign)) return width > 1.2 ? 1.4 : 1;
  if (/[⋃⋂⊎⋀⋁]/.test(sign)) return width > 1 ? 1.4 : 1;
  if (code === undefined) return width < 0.5 ? 1.2 : width < 0.68 ? 1.8 : 2.4;
  if (sign === '√') return code === 116 ? 1.8 : 1.2 + 0.6 * (code - 112);
  return HEIGHTS.find(([last]) => code <= last)?.[1] ?? 1.8;
}
