import type { PdfPage } from '../document/open.ts';

/** Blackboard bold, fraktur, script, calligraphic and bold. */
export type Alphabet = 'bb' | 'frak' | 'scr' | 'cal' | 'bf';

export interface FontRecord {
  /** Empty when it can't be read. */
  name: string;
  /** `item`: the font sets both text and formulas, so each item is judged by itself. */
  math: boolean | 'item';
  bold: boolean;
  /** TeX's math extension, symbol and math italic fonts. */
  ex?: boolean;
  sy?: boolean;
  mi?: boolean;
  alph?: Alphabet;
  /** Its text is raw glyph codes. */
  undecoded?: boolean;
}

const BOLD = /bold|black|heavy|demi|-medi|^(?:CM(?:BX|B\d|MIB|BSY|SSBX)|SF(?:BX|SX|RB))/i;
const EXTENSION = /(?:^|\+)(?:CMEX|EUEX|MTEX|[tp]xex|LMMathExtension)/i;
const SYMBOLS = /(?:^|\+)(?:CMB?SY|MTSY|[tp]xb?sy|LMMathSymbols)/i;
const ITALICS = /(?:^|\+)(?:CMMI|R?MTMI|r?[tp]xb?mi|New(?:TX|PX)B?MI|LMMathItalic)/i;
const OTHER_MATH = /(?:^|\+)(?:MS[AB]M|EU[FSR][MB]|RSFS|DSROM|DSSS|BBOLD|BBM|STMARY|ESINT)|Math/i;
const ALPHABETS: [RegExp, Alphabet][] = [
  [/^(?:MSBM|DSROM|DSSS|BBOLD|BBM)/i, 'bb'],
  [/^EUF[MB]/i, 'frak'],
  [/^RSFS/i, 'scr'],
  [/^(?:CMB?SY|EUS[MB]|LMMathSymbols)/i, 'cal'],
  [/^CMMIB/i, 'bf'],
];
const TEX_TEXT = /(?:^|\+)(?:CMR|CMBX|CMSL|CMTI|CMSS|LMRoman)/i;

/** Signs that stand only in formulas, and Greek and mathematical letters. */
export const MATH_SIGN = /[±×÷\u0391-\u03f5\u2190-\u22ff\u27e6-\u27ff\u2a00-\u2aff\u{1d400}-\u{1d7ff}]/u;

const withoutSubset = (name: string): string => name.replace(/^[A-Z]{6}\+/, '');
const familyOf = (name: string): string => withoutSubset(name).replace(/\d+/g, '').toLowerCase();

export function classifyFontName(name: string): FontRecord {
  const own = withoutSubset(name);
  const bold = BOLD.test(own);
  const [ex, sy, mi] = [EXTENSION.test(name), SYMBOLS.test(name), ITALICS.test(name)];
  if (ex || sy || mi || OTHER_MATH.test(name))
    return { name, bold, math: true, ex, sy, mi, alph: ALPHABETS.find(([start]) => start.test(own))?.[1] };
  if (/^(?:STIX(?:General)?-?(?:Bold)?Italic|XITS-Italic)/i.test(own)) return { name, bold, math: true };
  return { name, bold, math: /^STIX(?:General)?-?Regular/i.test(own) ? 'item' : false };
}

/** Whether a math font's text holds characters that the font has no glyphs for. */
function hasRawCodes({ ex, sy, mi }: FontRecord, text: string): boolean {
  if (/[\u0000-\u0008\u000e-\u001f\uf000-\uf07f]/.test(text)) return true;
  if (ex) return /[A-Za-z0-9!"#$%&'*+,.:;<=>?@^_`\u00a1-\u00c4-]/.test(text);
  return sy ? /[a-z0-9!"#$%&()]/.test(text) : Boolean(mi) && /[;:=@`!"#$%&]/.test(text);
}

function judgeFont(name: string, strings: string[]): FontRecord {
  const share = (pattern: RegExp) => strings.filter((text) => pattern.test(text)).length / strings.length;
  const font = classifyFontName(name);
  const several = strings.length >= 3;
  if (!name) font.math = (share(MATH_SIGN) > 0 && share(/\p{L}{3}/u) < 0.3) || (several && share(/^[A-Za-z]$/) > 0.8);
  else if (!font.math && /italic/i.test(name) && several && share(/^\p{L}{1,2}$/u) >= 0.8) font.math = true;
  const text = strings.join('');
  font.undecoded = font.math ? hasRawCodes(font, text) : TEX_TEXT.test(name) && /[\u0000-\u000a]/.test(text);
  return font;
}

async function fontNames(page: PdfPage, ids: string[]): Promise<string[]> {
  // Fonts come with what the page draws.
  if (!ids.every((id) => page.commonObjs.has(id))) await page.getOperatorList();
  return ids.map((id) => {
    const font = page.commonObjs.has(id) ? page.commonObjs.get(id) : null;
    return font?.isType3Font ? '' : (font?.name ?? '');
  });
}

/** The fonts of a page's items, by their id. */
export async function classifyPageFonts(
  page: PdfPage,
  items: { str: string; fontName: string }[],
): Promise<Map<string, FontRecord>> {
  const used = [...Map.groupBy(items, ({ fontName }) => fontName)];
  const ids = used.map(([id]) => id);
  const names = await fontNames(page, ids).catch(() => []);
  const fonts = used.map(([, own], at) => judgeFont(names[at] ?? '', own.map(({ str }) => str.trim()).filter(Boolean)));
  const raw = new Set(fonts.filter(({ undecoded }) => undecoded).map(({ name }) => familyOf(name)));
  for (const font of fonts) if (font.name && font.math && raw.has(familyOf(font.name))) font.undecoded = true;
  return new Map(ids.map((id, at) => [id, fonts[at]!]));
}
