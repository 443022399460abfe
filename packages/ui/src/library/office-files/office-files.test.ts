/*
 * Tests the opening of office packages and the writing of Office Math as TeX. For the packages,
 * small archives are built in memory and single fields of their directory are overwritten, so that
 * each kind of damage has its own case. For the formulas, short XML is parsed and the TeX
 * compared, then given to KaTeX as well.
 */
import { DOMParser } from '@xmldom/xmldom';
import { strFromU8, strToU8, zipSync } from 'fflate';
import katex from 'katex';
import { expect, it } from 'vitest';
import { ommlParaToTex, ommlToTex, openPackage } from './index.ts';

/**
 * The text is 9000 characters of three bytes each, thus 27,000 bytes unpacked, which the forged
 * sizes below play on.
 */
const archive = (content = strToU8('渡'.repeat(9000))) => zipSync({ 'Word/a.xml': content });
/** Too large, also when packed, to be unpacked in one step. */
const long = strToU8(Array.from({ length: 90_000 }, (_, n) => n).join());

/** Changes a field of the first entry in the archive's directory. */
function forged(field: number, value: number, bytes = archive()): Uint8Array {
  // The view begins at the start of the buffer, so `bytes` must do so too.
  const view = new DataView(bytes.buffer);
  // Without an archive comment the end record is the last 22 bytes, and the offset of the
  // directory stands 6 bytes before the end. `field` counts from the start of the first directory
  // entry: 8 holds the flags, 20 the packed size, 24 the unpacked size.
  view.setUint32(view.getUint32(bytes.length - 6, true) + field, value, true);
  return bytes;
}

it('reads an entry whatever the case of its name', () => {
  // The entry is stored as `Word/a.xml`, so both parts of the name differ in case.
  expect(openPackage(archive()).text('word/A.xml')).toBe('渡'.repeat(9000));
  expect(openPackage(archive(long)).text('word/A.xml')).toBe(strFromU8(long));
  expect(openPackage(archive()).read('other')).toBeUndefined();
});

it.each([
  ['an empty file', new Uint8Array(), '是空的'],
  ['another format', strToU8('%PDF-1.7'), '扩展名不符'],
  ['a cut archive', archive().subarray(0, 90), '不完整'],
  ['a password', forged(8, 0x80001), '密码'],
  ['a bomb', forged(24, 2 ** 31), '大得不正常'],
  ['a bomb that calls itself small', forged(24, 10), '大得不正常'],
  ['a long one that does', forged(24, 10, archive(long)), '大得不正常'],
  ['an entry that is shorter than it says', forged(24, 27_001), '不完整'],
  ['a cut entry', forged(20, 30), '不完整'],
])('refuses %s', (_, bytes, message) => {
  // Opening and reading stand in one function, as either step may be the one that refuses.
  expect(() => openPackage(bytes).read('Word/a.xml')).toThrow(message);
});

/** `[x]` stands for a run. */
const parse = (xml: string) =>
  new DOMParser().parseFromString(`<root>${xml.replace(/\[(.*?)\]/g, '<r><t>$1</t></r>')}</root>`, 'text/xml')
    .documentElement;

it.each([
  ['[α][x≤50%]', '\\alpha x\\le50\\%'],
  ['[v速度]', 'v\\text{速度}'],
  ['<r><rPr><scr val="double-struck"/></rPr><t>R</t></r>', '\\mathbb{R}'],
  ['<r><rPr><nor/></rPr><t>a_b {</t></r>', '\\text{a\\_b \\{}'],
  ['<sSup><e><sSup><e>[a]</e><sup>[b]</sup></sSup></e><sup>[c]</sup></sSup>', '{a^{b}}^{c}'],
  ['<sPre><sub>[6]</sub><sup>[14]</sup><e>[C]</e></sPre>', '{}_{6}^{14}C'],
  ['<d><e><f><fPr><type val="noBar"/></fPr><num>[n]</num><den>[k]</den></f></e></d>', '\\left({{n}\\atop{k}}\\right)'],
  [
    '<d><dPr><begChr val="{"/><endChr val=""/></dPr><e><eqArr><e>[x&amp;=1]</e><e>[y&amp;=2]</e></eqArr></e></d>',
    '\\left\\{\\begin{aligned}x&=1 \\\\ y&=2\\end{aligned}\\right.',
  ],
  [
    '<d><dPr><begChr val="⟨"/><endChr val="⟩"/></dPr><e>[a]</e><e>[b]</e></d>',
    '\\left\\langle a\\middle|b\\right\\rangle',
  ],
  ['<nary><naryPr><supHide/></naryPr><sub>[C]</sub><sup>[z]</sup><e>[f]</e></nary>', '\\int_{C}{f}'],
  ['<func><fName>[sgn]</fName><e>[x]</e></func>', '\\operatorname{sgn}{x}'],
  ['<limLow><e><groupChr><e>[a+b]</e></groupChr></e><lim>[n]</lim></limLow>', '\\underbrace{a+b}_{n}'],
  ['<del>[x]</del>', ''],
])('writes %s as TeX that can be set', (xml, tex) => {
  expect(ommlToTex(parse(xml))).toBe(tex);
  // KaTeX throws on TeX it cannot parse, which fails the case even when the strings match.
  katex.renderToString(tex, { strict: false });
});

it('gathers the formulas of a paragraph, without the empty ones', () => {
  const paragraph = parse('<oMath>[a]</oMath><oMath/><oMath>[b]</oMath>');
  // The empty `oMath` in the middle must not leave a blank row.
  expect(ommlParaToTex(paragraph)).toBe('\\begin{gathered}a \\\\ b\\end{gathered}');
});
