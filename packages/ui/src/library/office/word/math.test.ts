/*
 * Lifts formulas out of a document, fills the placeholders again with a plain renderer, and
 * compares the resulting XML. This checks the places and the TeX together, without depending on
 * how a placeholder is written.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { openPackage } from '../../office-files/index.ts';
import { extractDocxMath } from './math.ts';
import { fillPlaceholders } from './placeholders.ts';

const PART = 'word/document.xml';
const fileOf = (body: string) =>
  zipSync({ [PART]: strToU8(`<?xml version="1.0"?><w:document xmlns:w="w" xmlns:m="m">${body}</w:document>`) });
const math = (text: string) => `<m:oMath><m:r><m:t>${text}</m:t></m:r></m:oMath>`;
const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;

// The second case expects one display formula in a paragraph of its own, since the empty paragraph
// before it is already closed. In the third, the text box is no paragraph, so its formula gets
// one, while the empty formula stands directly in a paragraph and leaves just a run.
it.each([
  [`<w:p><w:pPr/>${run('so ')}${math('a&lt;b')}</w:p>`, `<w:p><w:pPr/>${run('so ')}${run('$a<b$')}</w:p>`],
  [
    `<w:p/><m:oMathPara><m:oMathParaPr/>${math('a')}<m:oMath/>${math('b')}</m:oMathPara>`,
    `<w:p/><w:p>${run('$$\\begin{gathered}a \\\\ b\\end{gathered}$$')}</w:p>`,
  ],
  [
    `<w:p><w:txbxContent>${math('a')}</w:txbxContent><m:oMath/></w:p>`,
    `<w:p><w:txbxContent><w:p>${run('$a$')}</w:p></w:txbxContent>${run('')}</w:p>`,
  ],
])('puts the formulas of %s in their places', (body, wanted) => {
  const file = fileOf(body);
  const { bytes, formulas } = extractDocxMath(file, openPackage(file));
  const html = strFromU8(unzipSync(bytes)[PART]!);
  expect(fillPlaceholders({ html, formulas }, (tex, display) => (display ? `$$${tex}$$` : `$${tex}$`))).toContain(
    `>${wanted}</w:document>`,
  );
});
