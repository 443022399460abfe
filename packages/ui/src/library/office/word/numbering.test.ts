/*
 * Checks how single numbers are written, then how a sequence of paragraphs is counted and marked.
 * The second test reads the marks from the XML itself, before any conversion to HTML.
 */
import { strToU8, zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { openPackage } from '../../office-files/index.ts';
import { formatNumber } from './numbering.ts';
import { markParagraphs } from './paragraph-marks.ts';

// The numbers sit at the edges of each format: letters repeat, so 28 is BB, and 21 in a circle or
// an eleventh stem falls back to digits.
it.each([
  ['chineseCountingThousand', { 1: '一', 10: '十', 12: '十二', 20: '二十', 105: '一百零五', 1010: '一千零一十' }],
  ['chineseLegalSimplified', { 3: '叁', 10: '壹拾' }],
  ['upperLetter', { 2: 'B', 28: 'BB' }],
  ['lowerRoman', { 4: 'iv', 49: 'xlix' }],
  ['decimalEnclosedCircleChinese', { 1: '①', 20: '⑳', 21: '21' }],
  ['ideographTraditional', { 1: '甲', 11: '11' }],
])('writes numbers as %s', (format, wanted) => {
  for (const [number, text] of Object.entries(wanted)) expect(formatNumber(Number(number), format)).toBe(text);
});

it('counts only the paragraphs that show, and begins anew where a list says so', () => {
  // The text of level 0 ends in an escaped sign, which has to be escaped again in the mark.
  const lvl = (at: number, text: string) =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="${text}"/></w:lvl>`;
  const restart = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="7"/></w:lvlOverride>';
  const num = (id: number, more = '') => `<w:num w:numId="${id}"><w:abstractNumId w:val="0"/>${more}</w:num>`;
  const numbering = `<w:numbering xmlns:w="w"><w:abstractNum w:abstractNumId="0">${lvl(0, '%1&lt;')}${lvl(1, '%1.%2')}</w:abstractNum>${num(1)}${num(2, restart)}</w:numbering>`;
  const list = (id: number, level = 0) =>
    `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${id}"/></w:numPr><w:rPr/>`;
  const paragraph = (properties: string, text = '<w:r><w:t>x</w:t></w:r>') =>
    `<w:p><w:pPr>${properties}</w:pPr>${text}</w:p>`;
  // The list of the recorded earlier state must not be counted.
  const changed = `${list(1)}<w:pPrChange><w:pPr>${list(2)}</w:pPr></w:pPrChange>`;
  // This copy of a paragraph comes first; if it were counted, the next one would begin at 2.
  const twice = `<mc:Choice Requires="wps">${paragraph(list(1))}</mc:Choice>`;
  const archive = openPackage(zipSync({ 'word/numbering.xml': strToU8(numbering) }));
  const xml = [list(1), list(1, 1), list(1, 1), changed, list(2), list(1, 1), '<w:jc w:val="center"/>'].map((one) =>
    paragraph(one),
  );
  // List 0 isn't defined and gives no number, and the last paragraph has no content and gets no
  // mark.
  const marked = markParagraphs([twice, ...xml, paragraph(list(0)), paragraph(list(2), '')].join(''), archive);
  // Both lists share one definition, so after list 2 restarts at 7, the next entry of list 1 is
  // 7.1.
  expect(marked.match(/(?<=\ue002)[^\ue004]+/g)?.map((mark) => mark.replace('\ue003', ''))).toEqual([
    '1&lt; ',
    '1.1 ',
    '1.2 ',
    '2&lt; ',
    '7&lt; ',
    '7.1 ',
    'text-align:center',
  ]);
});
