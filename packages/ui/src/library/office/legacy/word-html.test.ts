/*
 * Checks the legacy readers at two depths. Small strings with made-up paragraph runs go straight
 * to `wordTextToHtml`, while sample files pass through the whole Word and slides readers. To reach
 * rarer cases, the later tests patch bytes of a sample in memory and read it again, so each patch
 * builds on the ones before it.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { expect, it } from 'vitest';
import { narrowText } from './compound-file.ts';
import { readLegacySlides } from './slides.ts';
import { readLegacyWord } from './word.ts';
import { type ParagraphRun, wordTextToHtml } from './word-html.ts';

const plain: ParagraphRun = { fc0: 0, fc1: 0, inTable: false, rowEnd: false, istd: 0, list: false, lvl: 0 };

// An undefined run stands for lost properties, where an empty cell after a filled one has to count
// as the row's end.
it.each<[string, Partial<ParagraphRun> | undefined, string]>([
  ['\x13 HYPERLINK \x13 REF \x14x\x15\x14here\x15\x13 XE "a" \x15 a\x1eb\x0bc\r', {}, '<p>here a-b<br>c</p>'],
  ['\x13 TOC \\o \x14One\rTwo\x15\r', {}, '<p>One</p><p>Two</p>'],
  ['deep\r', { list: true, lvl: 2 }, '<ul><ul><ul><li>deep</li></ul></ul></ul>'],
  ['Numbered\r', { list: true, istd: 7 }, '<h6>Numbered</h6>'],
  ['第三章 总结\rChapter 7\rChapter seven', {}, '<h2>第三章 总结</h2><h2>Chapter 7</h2><p>Chapter seven</p>'],
  [
    'a\x07b\x07\x07c\x07\x07text\r',
    undefined,
    '<table><tr><td>a</td><td>b</td></tr><tr><td>c</td></tr></table><p>text</p>',
  ],
])('writes %j', (text, run, html) => {
  expect(wordTextToHtml(text, () => run && { ...plain, ...run }).replaceAll('\n', '')).toBe(html);
});

it('keeps the cells behind a merged one in their columns', () => {
  // Keys are the positions of the row-end marks. 2010 lies within 60 of 2000, so both are one
  // line; the cell from -108 to 2010 then crosses 1000 and 2000 and spans two columns.
  const ends: Record<number, number[]> = { 6: [-108, 1000, 2000, 3000], 12: [-108, 2010, 3000] };
  const html = wordTextToHtml('a\x07b\x07c\x07\x07ab\x07c\x07\x07', (cp) => ({
    ...plain,
    rowEnd: cp in ends,
    edges: ends[cp],
  }));
  expect(html).toBe('<table><tr><td>a</td><td>b</td><td>c</td></tr><tr><td colspan="2">ab</td><td>c</td></tr></table>');
});

it('reads 8-bit text as Windows does', () => {
  expect(narrowText(Uint8Array.of(0x93, 0x80, 0xe9, 0x9f, 0x94))).toBe('“€éŸ”');
});

const fixture = (name: string) => readFileSync(join(import.meta.dirname, '../../../../../../tests/office/files', name));

it('puts what stands beside the main text behind it', () => {
  const file = new Uint8Array(fixture('ferry.doc'));
  const note = '<p>Measured at one metre.</p></div>';
  const main = '<p>傍晚他又坐船回来。</p>\n<div class="word-aside word-';
  expect(readLegacyWord(file).endsWith(`${main}notes">${note}`)).toBe(true);
  // The footnote's text, said to be that of a text box.
  const header = new DataView(
    file.buffer,
    file.findIndex((byte, at) => byte === 0xec && file[at + 1] === 0xa5),
  );
  // Lengths stand four bytes apart from 76 on, so 80 is the footnotes' and 100 the boxes'. Moving
  // the value keeps the sum, and with it the text's place.
  header.setInt32(100, header.getInt32(80, true), true);
  header.setInt32(80, 0, true);
  expect(readLegacyWord(file).endsWith(`${main}boxes">${note}`)).toBe(true);
  // A length that can't be true costs nothing of the main text.
  header.setInt32(100, 0x7fffffff, true);
  expect(readLegacyWord(file)).toMatch(/傍晚他又坐船回来。<\/p>$/);
});

it('marks the words and slides that old files hide', () => {
  const file = new Uint8Array(fixture('ferry.doc'));
  const linked = [4, 0x30, 0x4a, 0x0f, 0];
  const look = file.findIndex((_, at) => linked.every((byte, by) => file[at + by] === byte));
  expect(readLegacyWord(file)).not.toContain('doc-hidden-text');
  // 0x083c hides, 0x0800 is a recorded deletion.
  for (const opcode of [0x3c, 0x00]) {
    // A length byte, the opcode with its low byte first, and the operand 1; these four bytes fit
    // over the five found.
    file.set([3, opcode, 8, 1], look);
    expect(readLegacyWord(file)).toContain('see <span class="doc-hidden-text">the table</span> and ');
  }

  const deck = new Uint8Array(gunzipSync(fixture('talk.ppt.gz')));
  // Type 1017 and data length 16, without the header's first two bytes; the data follows directly,
  // with its flags at 10.
  const shown = [0xf9, 0x03, 16, 0, 0, 0];
  const starts = Array.from(deck.keys()).filter((at) => shown.every((byte, by) => deck[at + by] === byte));
  deck[starts.at(-1)! + shown.length + 10]! |= 4;
  expect(readLegacySlides(deck).filter((slide) => slide.hidden)).toHaveLength(1);
});
