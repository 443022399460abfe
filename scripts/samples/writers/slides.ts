/*
 * Writes a PPTX by hand as XML parts in a zip, one slide for a chapter. Blocks become a title, a
 * text box and at most one picture on the slide, while theme, master and layout are constants
 * shared by the deck. Parts find each other through relationship ids such as `layout`, `picture`
 * or `slide1`, which have to be the same in a part and in its `.rels` file. Quotes are placed by
 * the plain words of the slides.
 */
import { drawing, drawingPng, sizeOf } from '../drawings.ts';
import { placeQuotes, type Source, takeMarks } from '../quotes.ts';
import { contentTypes, escapeXml, relationships, xml, zip } from './archive.ts';
import { type Block, blocksOf, blockWords, chaptersOf, type Run } from './blocks.ts';

const A = 'http://schemas.openxmlformats.org/drawingml/2006/main';
const SPACES =
  `xmlns:a="${A}" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main" ` +
  'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';

/** In EMU, the format's unit. */
const WIDTH = 12_192_000;
/**
 * At 914,400 units an inch the slide is 7.5 inches high and 13⅓ wide, in the shape 16 to 9.
 */
const HEIGHT = 6_858_000;
const MARGIN = 720_000;

interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * The format takes whole numbers here, so scaled sizes are rounded at this last step.
 */
const place = (name: string, { x, y, w, h }: Box): string =>
  `<${name}><a:off x="${Math.round(x)}" y="${Math.round(y)}"/><a:ext cx="${Math.round(w)}" cy="${Math.round(h)}"/></${name}>`;

/**
 * `sz` is in hundredths of a point, so 2600 means 26 points. Callers pass plain text, as it is
 * escaped here.
 */
const run = ({ text, bold, italic }: Run, size: number): string =>
  `<a:r><a:rPr sz="${size}"${bold ? ' b="1"' : ''}${italic ? ' i="1"' : ''}><a:solidFill><a:srgbClr val="26364A"/>` +
  `</a:solidFill></a:rPr><a:t>${escapeXml(text)}</a:t></a:r>`;

/**
 * Blocks without runs give nothing here; a drawing gets its own shape in `slide`.
 */
function paragraph(block: Block): string {
  if (!('runs' in block)) return '';
  // Both strings go on inside the `<a:pPr` tag that is opened below, so they have to end its
  // attributes and close the element. The negative indent hangs the bullet to the left of the
  // words.
  const bullet =
    block.kind === 'item'
      ? ' marL="342900" indent="-342900"><a:spcAft><a:spcPts val="1000"/></a:spcAft><a:buChar char="•"/></a:pPr>'
      : '><a:spcAft><a:spcPts val="1000"/></a:spcAft><a:buNone/></a:pPr>';
  return `<a:p><a:pPr${bullet}${block.runs.map((one) => run(one, 2600)).join('')}</a:p>`;
}

/**
 * `placeholder` and `text` go in as markup, unescaped. Ids have to differ within a slide: 1 is the
 * root group, 2 the title, 3 the text and 4 the picture.
 */
function shape(id: number, name: string, placeholder: string, box: Box, anchor: string, text: string): string {
  return (
    `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr/><p:nvPr>${placeholder}</p:nvPr></p:nvSpPr>` +
    `<p:spPr>${place('a:xfrm', box)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr>` +
    `<p:txBody><a:bodyPr wrap="square" anchor="${anchor}"><a:normAutofit/></a:bodyPr><a:lstStyle/>${text}</p:txBody></p:sp>`
  );
}

function picture(name: string, label: string, box: Box): string {
  const [width, height] = sizeOf(drawing(name));
  // The smaller ratio fits the whole picture into the box, and the rest is split evenly on both
  // sides. In the box that `slide` gives, 10,752,000 by 2,658,000, a drawing of 800 by 400 gets
  // the scale 6645, so it is 5,316,000 wide and starts at `x` 3,438,000.
  const scale = Math.min(box.w / width, box.h / height);
  const [w, h] = [width * scale, height * scale];
  const fitted = { x: box.x + (box.w - w) / 2, y: box.y + (box.h - h) / 2, w, h };
  // `picture` is the relationship id that `slides` gives the image of a slide.
  return (
    `<p:pic><p:nvPicPr><p:cNvPr id="4" name="${name}" descr="${escapeXml(label)}"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr>` +
    '<p:blipFill><a:blip r:embed="picture"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>' +
    `<p:spPr>${place('a:xfrm', fitted)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic>`
  );
}

const tree = (shapes: string): string =>
  '<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>' +
  `${shapes}</p:spTree>`;

const ground = '<p:bg><p:bgPr><a:solidFill><a:srgbClr val="F7F3EA"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>';

/** The title above, then the text, and a drawing below it. */
function slide(blocks: readonly Block[]): string {
  // The first heading becomes the title and is left out of the text by identity, so later headings
  // still appear there as paragraphs. Without one the title box gets an empty paragraph, since a
  // text body needs at least one.
  const title = blocks.find((block) => block.kind === 'heading');
  const shown = blocks.find((block) => block.kind === 'drawing');
  const inside = WIDTH - 2 * MARGIN;
  // Above a drawing the text box ends at 3,700,000, which leaves 200,000 before the picture;
  // otherwise it reaches down to the margin and is 4,638,000 high.
  const body = { x: MARGIN, y: 1_500_000, w: inside, h: shown ? 2_200_000 : HEIGHT - 1_500_000 - MARGIN };
  const below = { ...body, y: 3_900_000, h: HEIGHT - 3_900_000 - 300_000 };
  const shapes = [
    shape(
      2,
      'Title',
      '<p:ph type="title"/>',
      { x: MARGIN, y: 400_000, w: inside, h: 950_000 },
      'ctr',
      `<a:p>${title ? title.runs.map((one) => run({ ...one, bold: true }, 3800)).join('') : ''}</a:p>`,
    ),
    shape(
      3,
      'Text',
      '',
      body,
      't',
      blocks
        .filter((block) => block !== title)
        .map(paragraph)
        .join(''),
    ),
    shown ? picture(shown.name, shown.label, below) : '',
  ];
  return xml(`<p:sld ${SPACES}><p:cSld>${ground}${tree(shapes.join(''))}</p:cSld></p:sld>`);
}

/**
 * The schema fixes the order of these names, and `Object.entries` keeps the order written here, so
 * they mustn't be sorted.
 */
const COLOURS = Object.entries({
  dk1: '26364A',
  lt1: 'FFFFFF',
  dk2: '3C5875',
  lt2: 'F7F3EA',
  accent1: 'C8643C',
  accent2: '3C7896',
  accent3: '6E9B5A',
  accent4: 'D9A441',
  accent5: '8C6BA6',
  accent6: '7D8794',
  hlink: '3C7896',
  folHlink: '8C6BA6',
});
const font = (name: string): string =>
  `<a:${name}Font><a:latin typeface="Calibri"/><a:ea typeface=""/><a:cs typeface=""/></a:${name}Font>`;
/**
 * `phClr` stands for the colour of whatever shape uses the style.
 */
const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
/**
 * The format wants at least three fills, lines, effects and backgrounds in a theme, hence the
 * repeats.
 */
const THEME = xml(
  `<a:theme xmlns:a="${A}" name="Paper"><a:themeElements><a:clrScheme name="Paper">` +
    COLOURS.map(([name, colour]) => `<a:${name}><a:srgbClr val="${colour}"/></a:${name}>`).join('') +
    `</a:clrScheme><a:fontScheme name="Paper">${font('major')}${font('minor')}</a:fontScheme><a:fmtScheme name="Paper">` +
    `<a:fillStyleLst>${fill.repeat(3)}</a:fillStyleLst><a:lnStyleLst>${`<a:ln w="9525">${fill}</a:ln>`.repeat(3)}` +
    `</a:lnStyleLst><a:effectStyleLst>${'<a:effectStyle><a:effectLst/></a:effectStyle>'.repeat(3)}</a:effectStyleLst>` +
    `<a:bgFillStyleLst>${fill.repeat(3)}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`,
);
/**
 * The colour map ties the roles that shapes use to the theme's names. The layout's id is one above
 * the master's in the presentation part, as masters and layouts share one range of ids and must
 * differ.
 */
const MASTER = xml(
  `<p:sldMaster ${SPACES}><p:cSld>${ground}${tree('')}</p:cSld><p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" ` +
    'accent1="accent1" accent2="accent2" accent3="accent3" accent4="accent4" accent5="accent5" accent6="accent6" ' +
    'hlink="hlink" folHlink="folHlink"/><p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="layout"/>' +
    '</p:sldLayoutIdLst></p:sldMaster>',
);
const LAYOUT = xml(`<p:sldLayout ${SPACES} type="blank"><p:cSld name="Blank">${tree('')}</p:cSld></p:sldLayout>`);

/** Slides, one for each main heading. */
export async function slides(markdown: string): Promise<Source> {
  const { text, marked } = takeMarks(markdown);
  const pages = chaptersOf(text).map(blocksOf);
  const pictureOf = (blocks: readonly Block[]) => blocks.find((block) => block.kind === 'drawing')?.name;
  // A drawing shown on several slides is stored once; slides without one are left out.
  const names = [...new Set(pages.map(pictureOf).filter((name) => name !== undefined))];
  // Slide ids start at 256, the lowest that the format allows. The notes page takes the slide's
  // measures turned round.
  const main = xml(
    `<p:presentation ${SPACES}><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="master"/></p:sldMasterIdLst>` +
      `<p:sldIdLst>${pages.map((_, at) => `<p:sldId id="${256 + at}" r:id="slide${at + 1}"/>`).join('')}</p:sldIdLst>` +
      `<p:sldSz cx="${WIDTH}" cy="${HEIGHT}"/><p:notesSz cx="${HEIGHT}" cy="${WIDTH}"/></p:presentation>`,
  );
  const type = (name: string) => `presentationml.${name}`;
  // Master and slides share this entry: both lie one folder below `ppt`, so the relative path
  // holds for either.
  const layout = ['layout', 'slideLayout', '../slideLayouts/layout.xml'] as const;
  // A further XML part needs its entry here, a content type and a relationship from the part that
  // uses it.
  const bytes = zip([
    [
      '[Content_Types].xml',
      contentTypes([
        ['ppt/presentation.xml', type('presentation.main')],
        ['ppt/slideMasters/master.xml', type('slideMaster')],
        ['ppt/slideLayouts/layout.xml', type('slideLayout')],
        ['ppt/theme/theme.xml', 'theme'],
        ...pages.map((_, at) => [`ppt/slides/slide${at + 1}.xml`, type('slide')] as const),
      ]),
    ],
    ['_rels/.rels', relationships([['main', 'officeDocument', 'ppt/presentation.xml']])],
    ['ppt/presentation.xml', main],
    [
      'ppt/_rels/presentation.xml.rels',
      relationships([
        ['master', 'slideMaster', 'slideMasters/master.xml'],
        ['theme', 'theme', 'theme/theme.xml'],
        ...pages.map((_, at) => [`slide${at + 1}`, 'slide', `slides/slide${at + 1}.xml`] as const),
      ]),
    ],
    ['ppt/theme/theme.xml', THEME],
    ['ppt/slideMasters/master.xml', MASTER],
    ['ppt/slideMasters/_rels/master.xml.rels', relationships([layout, ['theme', 'theme', '../theme/theme.xml']])],
    ['ppt/slideLayouts/layout.xml', LAYOUT],
    [
      'ppt/slideLayouts/_rels/layout.xml.rels',
      relationships([['master', 'slideMaster', '../slideMasters/master.xml']]),
    ],
    ...pages.flatMap((blocks, at) => {
      // The relationship is written just when the slide has a drawing, by the same choice of the
      // first one as in `slide`, so the two always agree.
      const name = pictureOf(blocks);
      const shown = name ? [['picture', 'image', `../media/${name}.png`] as const] : [];
      return [
        [`ppt/slides/slide${at + 1}.xml`, slide(blocks)] as const,
        [`ppt/slides/_rels/slide${at + 1}.xml.rels`, relationships([layout, ...shown])] as const,
      ];
    }),
    ...(await Promise.all(names.map(async (name) => [`ppt/media/${name}.png`, await drawingPng(name)] as const))),
  ]);
  // One text for a slide, in the order of the slides; a drawing adds an empty line to it.
  return {
    bytes,
    quotes: placeQuotes(
      marked,
      pages.map((blocks) => blocks.map(blockWords).join('\n')),
    ),
  };
}
