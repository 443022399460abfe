/*
 * Runs small Word packages through the whole of docxToHtml and compares the HTML exactly, so that
 * a stray mark or a lost word fails the test. Each case supplies the XML of one paragraph, and the
 * test body wraps it in the few parts that the converter needs.
 */
import { strToU8, zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { docxToHtml } from './docx.ts';

const run = (text: string, look = '') => `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t>${text}</w:t></w:r>`;
/**
 * The outer run is bold on purpose. The first word still comes out plain and the second strong, so
 * the look is that of the run inside the base.
 */
const ruby = (words: string, reading: string, look = '') =>
  `<w:r><w:rPr><w:b/></w:rPr><w:ruby><w:rubyPr><w:hps w:val="10"/></w:rubyPr><w:rt>${run(reading)}</w:rt>` +
  `<w:rubyBase>${run(words, look)}</w:rubyBase></w:ruby></w:r>`;

// Each case holds a name, the content of the paragraph and its HTML. The second has words inside
// elements that are stripped, the third line ends and tabs that are first rewritten as plain ones.
it.each([
  [
    'words that have their reading above them',
    `${run('春、')}${ruby('祖母', 'そぼ')}${ruby('手紙', 'てがみ', '<w:b/>')}${run('が来た。', '<w:b/>')}`,
    '<p>春、<ruby>祖母<rt>そぼ</rt></ruby><ruby><strong>手紙</strong><rt>てがみ</rt></ruby><strong>が来た。</strong></p>',
  ],
  [
    'the words of simple fields and of other directions',
    `${run('Figure ')}<w:fldSimple w:instr=" SEQ Figure ">${run('1')}</w:fldSimple><w:bdo w:val="ltr">${run(': Tides')}</w:bdo>`,
    '<p>Figure 1: Tides</p>',
  ],
  [
    'words apart',
    '<w:r><w:t>one</w:t><w:cr/><w:t>two</w:t><w:ptab w:relativeTo="margin" w:alignment="right" w:leader="dot"/><w:t>3</w:t></w:r>',
    '<p>one<br />two\t3</p>',
  ],
])('keeps %s', async (_, main, html) => {
  const types =
    '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/></Types>';
  const relations =
    '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="r1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>';
  // The converter finds the main text through the relationship, and docxToHtml refuses a package
  // without a name under word/.
  const bytes = zipSync({
    '[Content_Types].xml': strToU8(types),
    '_rels/.rels': strToU8(relations),
    'word/document.xml': strToU8(
      `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p>${main}</w:p></w:body></w:document>`,
    ),
  });
  expect((await docxToHtml(bytes)).html).toBe(html);
});
