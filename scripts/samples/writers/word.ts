/*
 * Turns Markdown into the bytes of a Word document and gives the places of its quotes beside them.
 * The marks are taken out first, the remaining text is cut into blocks, and each block becomes a
 * piece of WordprocessingML built as a string. These pieces go into a zip together with fixed
 * styles and numbering, the relationships and one PNG for each distinct drawing. The parts refer
 * to each other by ids in plain strings, such as Heading1, numbering 2 or picture0, so an id must
 * be changed on both sides at once.
 */
import { drawing, drawingPng, sizeOf } from '../drawings.ts';
import { placeQuotes, type Source, takeMarks } from '../quotes.ts';
import { contentTypes, escapeXml, relationships, xml, zip } from './archive.ts';
import { type Block, blocksOf, blockWords, type Run } from './blocks.ts';

const MAIN = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
/** In the format's unit for pictures. */
const TEXT_WIDTH = 5_400_000;

/**
 * A sentence is split into runs wherever bold or italic changes, so a run often begins or ends
 * with a blank. Without xml:space="preserve" Word would drop it and join the words.
 */
const run = ({ text, bold, italic }: Run): string =>
  `<w:r><w:rPr>${bold ? '<w:b/>' : ''}${italic ? '<w:i/>' : ''}</w:rPr>` +
  `<w:t xml:space="preserve">${escapeXml(text)}</w:t></w:r>`;

/**
 * The properties go in unescaped, so they must be finished markup; only the runs' text is escaped.
 */
const paragraph = (runs: readonly Run[], properties = ''): string =>
  `<w:p><w:pPr>${properties}</w:pPr>${runs.map(run).join('')}</w:p>`;

/**
 * The id is that of a w:num in NUMBERING: 1 for bullets, 2 for numbers. Items sit on level 0, the
 * one level defined there.
 */
const list = (id: number): string => `<w:numPr><w:ilvl w:val="0"/><w:numId w:val="${id}"/></w:numPr>`;

/**
 * The id must be one of the document's relationships, by which Word finds the PNG. The number has
 * to differ from picture to picture, and the label becomes the alternative text.
 */
function picture(name: string, label: string, id: string, number: number): string {
  const [width, height] = sizeOf(drawing(name));
  // Pictures get the full width, and a height in proportion: a drawing of 800 by 400 becomes
  // 5,400,000 by 2,700,000. The frame and the shape inside both take this extent.
  const extent = `cx="${TEXT_WIDTH}" cy="${Math.round((TEXT_WIDTH * height) / width)}"`;
  const a = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';
  const pic = 'http://schemas.openxmlformats.org/drawingml/2006/picture';
  return (
    '<w:p><w:r><w:drawing><wp:inline distT="0" distB="0" distL="0" distR="0">' +
    `<wp:extent ${extent}/><wp:docPr id="${number}" name="${name}" descr="${escapeXml(label)}"/>` +
    `<a:graphic ${a}><a:graphicData uri="${pic}"><pic:pic xmlns:pic="${pic}"><pic:nvPicPr>` +
    `<pic:cNvPr id="${number}" name="${name}.png"/><pic:cNvPicPr/></pic:nvPicPr>` +
    `<pic:blipFill><a:blip r:embed="${id}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill>` +
    `<pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${extent}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom>` +
    '</pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>'
  );
}

/**
 * Needs at least one row: the first gives the number of columns and is written as the head.
 */
function table(rows: readonly Run[][][]): string {
  // Head cells get bold copies of their runs, which leaves the blocks as they were parsed. A cell
  // without runs still holds a paragraph, as the format demands.
  const cell = (runs: Run[], isHead: boolean) =>
    `<w:tc><w:tcPr/>${paragraph(isHead ? runs.map((one) => ({ ...one, bold: true as const })) : runs)}</w:tc>`;
  return (
    '<w:tbl><w:tblPr><w:tblStyle w:val="TableGrid"/><w:tblW w:w="5000" w:type="pct"/></w:tblPr>' +
    `<w:tblGrid>${'<w:gridCol/>'.repeat(rows[0]!.length)}</w:tblGrid>` +
    `${rows.map((row, at) => `<w:tr>${row.map((runs) => cell(runs, at === 0)).join('')}</w:tr>`).join('')}</w:tbl>`
  );
}

/**
 * Font sizes count half points, so 23 is 11.5 points; line spacing counts 240ths, so 300 is 1.25
 * lines. Outline levels start at 0, one below the heading's depth.
 */
const STYLES = xml(
  `<w:styles ${MAIN}><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/>` +
    '<w:pPr><w:spacing w:after="160" w:line="300" w:lineRule="auto"/></w:pPr><w:rPr><w:sz w:val="23"/></w:rPr></w:style>' +
    [1, 2]
      .map(
        (depth) =>
          `<w:style w:type="paragraph" w:styleId="Heading${depth}"><w:name w:val="heading ${depth}"/>` +
          `<w:basedOn w:val="Normal"/><w:pPr><w:keepNext/><w:outlineLvl w:val="${depth - 1}"/></w:pPr>` +
          `<w:rPr><w:b/><w:sz w:val="${depth === 1 ? 38 : 28}"/></w:rPr></w:style>`,
      )
      .join('') +
    '<w:style w:type="table" w:styleId="TableGrid"><w:name w:val="Table Grid"/><w:tblPr><w:tblBorders>' +
    ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
      .map((side) => `<w:${side} w:val="single" w:sz="4" w:color="AAAAAA"/>`)
      .join('') +
    '</w:tblBorders></w:tblPr></w:style></w:styles>',
);

/**
 * In the text of a level, %1 stands for the item's count, so '%1.' gives 1., 2. and so on.
 */
const level = (id: number, format: string, text: string): string =>
  `<w:abstractNum w:abstractNumId="${id}"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="${format}"/>` +
  `<w:lvlText w:val="${text}"/><w:pPr><w:ind w:left="480" w:hanging="360"/></w:pPr></w:lvl></w:abstractNum>`;
/**
 * Paragraphs name a w:num, which in turn names its abstract definition. The format wants the
 * abstract ones first.
 */
const NUMBERING = xml(
  `<w:numbering ${MAIN}>${level(1, 'bullet', '•')}${level(2, 'decimal', '%1.')}` +
    '<w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="2"/></w:num>' +
    '</w:numbering>',
);

/** A Word document. */
export async function word(markdown: string): Promise<Source> {
  const { text, marked } = takeMarks(markdown);
  const blocks = blocksOf(text);
  // Each drawing once, in the order of first use. A name's index here makes its relationship id,
  // so a drawing shown twice is stored once.
  const names = [...new Set(blocks.flatMap((block) => (block.kind === 'drawing' ? [block.name] : [])))];
  const write = (block: Block, at: number): string => {
    switch (block.kind) {
      case 'heading':
        // Styles exist for two depths only, so a heading of depth 3 looks like one of depth 2.
        return paragraph(block.runs, `<w:pStyle w:val="Heading${Math.min(2, block.depth)}"/>`);
      case 'item':
        return paragraph(block.runs, list(block.number ? 2 : 1));
      case 'quote':
        return paragraph(block.runs, '<w:ind w:left="480"/>');
      case 'drawing':
        return picture(block.name, block.label, `picture${names.indexOf(block.name)}`, at + 1);
      case 'table':
        return table(block.rows);
      default:
        return paragraph(block.runs);
    }
  };
  const spaces =
    `${MAIN} xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" ` +
    'xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing"';
  // A4 in twentieths of a point: 11906 less two margins of 1440 leaves 9026, or about 5.73 million
  // picture units, into which TEXT_WIDTH fits.
  const size =
    '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440"/></w:sectPr>';
  const type = (name: string) => `wordprocessingml.${name}`;
  const bytes = zip([
    [
      '[Content_Types].xml',
      contentTypes([
        ['word/document.xml', type('document.main')],
        ['word/styles.xml', type('styles')],
        ['word/numbering.xml', type('numbering')],
      ]),
    ],
    ['_rels/.rels', relationships([['main', 'officeDocument', 'word/document.xml']])],
    [
      'word/document.xml',
      xml(`<w:document ${spaces}><w:body>${blocks.map(write).join('')}${size}</w:body></w:document>`),
    ],
    ['word/styles.xml', STYLES],
    ['word/numbering.xml', NUMBERING],
    [
      'word/_rels/document.xml.rels',
      relationships([
        ['styles', 'styles', 'styles.xml'],
        ['numbering', 'numbering', 'numbering.xml'],
        ...names.map((name, at) => [`picture${at}`, 'image', `media/${name}.png`] as const),
      ]),
    ],
    ...(await Promise.all(names.map(async (name) => [`word/media/${name}.png`, await drawingPng(name)] as const))),
  ]);
  // Quotes are placed in the blocks' plain words, not in the XML, where runs may cut a sentence
  // apart.
  return { bytes, quotes: placeQuotes(marked, [blocks.map(blockWords).join('\n')]) };
}
