/*
 * Converts one document with hidden, shown and deleted words and checks which of them end up in
 * hidden spans. The words carry their expected fate in their first letter: a for hidden, b for
 * shown, x for deleted. Thus the last assertion can sort them without knowing which rule applied
 * to which word.
 */
import { strToU8, zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { docxToHtml } from './docx.ts';

const run = (text: string, look = '') => `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t>${text}</w:t></w:r>`;
const paragraph = (runs: string, style = '') =>
  `<w:p>${style && `<w:pPr><w:pStyle w:val="${style}"/></w:pPr>`}${runs}</w:p>`;
const style = (id: string, more: string, type = 'paragraph') =>
  `<w:style w:type="${type}" w:styleId="${id}"><w:name w:val="${id}"/>${more}</w:style>`;
/**
 * The look that a run had before a recorded change. It must not count: a5 stays hidden although
 * its old look lacks the sign, and b3 stays shown although its old look has it.
 */
const before = (look: string) => `<w:rPrChange w:id="1"><w:rPr>${look}</w:rPr></w:rPrChange>`;

it('marks what Word hides, and leaves out what is deleted', async () => {
  // The paragraphs go through the run's own sign, the paragraph's style, the style of the letters,
  // and tracked deletions and moves. The shading of a2 has to go, or it would become a yellow
  // highlight ahead of the hidden one. Secret hides a3 only through Hush, on which it is based,
  // while the explicit 0 of b2 outranks that style.
  const main = [
    paragraph(
      run('a1', '<w:vanish/>') +
        run('b1', '<w:vanish w:val="false"/>') +
        run('a2', '<w:shd w:fill="FF0000"/><w:vanish/>'),
    ),
    paragraph(run('a3') + run('b2', '<w:vanish w:val="0"/>'), 'Secret'),
    paragraph(
      run('a4', '<w:rStyle w:val="Quiet"/>') +
        run('a5', `<w:vanish/>${before('<w:b/>')}`) +
        run('b3', `<w:b/>${before('<w:vanish/>')}`),
    ),
    paragraph(
      `<w:del w:id="2"><w:r><w:delText>x1</w:delText></w:r></w:del><w:moveFrom w:id="3">${run('x2')}</w:moveFrom>${run('b4')}`,
    ),
    paragraph(`<w:moveTo w:id="4">${run('b5')}</w:moveTo><w:r><w:footnoteReference w:id="1"/></w:r>`),
  ];
  const wrap = (name: string, body: string) =>
    strToU8(
      `<?xml version="1.0"?><w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${body}</w:${name}>`,
    );
  const relation = (id: number, type: string, target: string) =>
    `<Relationship Id="r${id}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${type}" Target="${target}"/>`;
  const relations = (all: string) =>
    strToU8(
      `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${all}</Relationships>`,
    );
  const types =
    '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/></Types>';
  // The footnote is a part of its own, so a6 and b6 show that marking isn't limited to the main
  // text.
  const bytes = zipSync({
    '[Content_Types].xml': strToU8(types),
    '_rels/.rels': relations(relation(1, 'officeDocument', 'word/document.xml')),
    'word/_rels/document.xml.rels': relations(
      relation(1, 'styles', 'styles.xml') + relation(2, 'footnotes', 'footnotes.xml'),
    ),
    'word/document.xml': wrap('document', `<w:body>${main.join('')}</w:body>`),
    'word/footnotes.xml': wrap(
      'footnotes',
      `<w:footnote w:id="1">${paragraph(run('a6', '<w:vanish/>') + run('b6'))}</w:footnote>`,
    ),
    'word/styles.xml': wrap(
      'styles',
      style('Hush', '<w:rPr><w:vanish/></w:rPr>') +
        style('Secret', '<w:basedOn w:val="Hush"/>') +
        style('Quiet', '<w:rPr><w:vanish/></w:rPr>', 'character'),
    ),
  });
  const { html } = await docxToHtml(bytes);
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const hidden = Array.from(body.querySelectorAll('.doc-hidden-text'), (words) => words.textContent).join('');
  // The hidden words are collected first and then removed, so that the body keeps only what a
  // reader sees.
  for (const words of body.querySelectorAll('.doc-hidden-text')) words.remove();
  // The pattern also looks for a and x, so a hidden word without its mark or a deleted word that
  // came back would appear in the list. It passes over the sign of the footnote.
  expect([hidden, body.textContent!.match(/[abx]\d/g)]).toEqual(['a1a2a3a4a5a6', ['b1', 'b2', 'b3', 'b4', 'b5', 'b6']]);
});
