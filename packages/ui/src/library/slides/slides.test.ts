/*
 * Checks the slide code from single functions up to whole slides. Small helpers put XML strings
 * together, and shown opens them as a deck held in memory and renders its one slide in the layout
 * or the text view. The assertions then read text, inline styles and elements from the result.
 * Some cases render the same slide in both views to make sure that they agree on the words.
 */
import { describe, expect, it } from 'vitest';
import { loadTypesetter } from '../../kit/typeset/index.ts';
import { openDeck } from './deck/deck.ts';
import { customGeometry } from './geometry/custom.ts';
import { slideLayout } from './layout/layout-view.ts';
import { pptxColor } from './style/color.ts';
import { pptxBulletText } from './style/text-props.ts';
import { DEFAULT_THEME } from './style/theme.ts';
import { slideArticle } from './text/text-view.ts';
import { type Entries, readPartRels } from './xml/parts.ts';
import { parseXml } from './xml/xml.ts';

/**
 * The input must be well-formed, as the result is taken to exist.
 */
const xml = (text: string) => parseXml(text)!;
/**
 * Stands in for the unpacked deck: a plain record of paths, with text encoded to bytes on read. An
 * unknown path gives undefined.
 */
const entries = (files: Record<string, string>): Entries => ({
  has: (path) => path in files,
  text: (path) => files[path],
  read: (path) => (path in files ? new TextEncoder().encode(files[path]) : undefined),
});
/**
 * The id also ends the relationship's type, so ids such as slideLayout and slideMaster have to be
 * spelled like the type they stand for. A target with a colon is marked as external.
 */
const rels = (targets: Record<string, string>) =>
  `<Relationships>${Object.entries(targets)
    .map(
      ([id, target]) =>
        `<Relationship Id="${id}" Type="x/${id}" Target="${target}"${target.includes(':') ? ' TargetMode="External"' : ''}/>`,
    )
    .join('')}</Relationships>`;

/** A deck of one slide, 10,000,000 wide and high, in one of its views. */
function shown(view: typeof slideLayout, shapes: string, more: Record<string, string> = {}): HTMLElement {
  // The extra parts are spread last, so a test can add a part or replace a default one. The
  // relationships name a layout and a master, but these parts exist only if the test supplies
  // them.
  const deck = openDeck(
    entries({
      'ppt/presentation.xml':
        '<presentation xmlns:r="r"><sldIdLst><sldId id="7" r:id="slide"/></sldIdLst><sldSz cx="10000000" cy="10000000"/></presentation>',
      'ppt/_rels/presentation.xml.rels': rels({ slide: 'slide.xml' }),
      'ppt/slide.xml': `<sld xmlns:r="r" xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"><cSld><spTree>${shapes}</spTree></cSld></sld>`,
      'ppt/_rels/slide.xml.rels': rels({
        slideLayout: 'layout.xml',
        image: 'a.svg',
        old: 'a.wmf',
        data: 'data.xml',
        web: 'https://example.org/',
        bad: 'javascript:1',
      }),
      'ppt/_rels/layout.xml.rels': rels({ slideMaster: 'master.xml' }),
      'ppt/a.svg': '<svg/>',
      'ppt/a.wmf': 'old',
      ...more,
    }),
  );
  const root = document.createElement('div');
  root.innerHTML = view(deck, deck.slide(0)!, '');
  return root;
}
/**
 * Lists the style attributes in document order, with null for an element that has none.
 */
const styles = (root: Element, selector: string) =>
  [...root.querySelectorAll(selector)].map((one) => one.getAttribute('style'));

/** In tenths of the slide. */
const place = (x: number, y: number, w: number, h: number, off = 'off', ext = 'ext') =>
  `<${off} x="${x}000000" y="${y}000000"/><${ext} cx="${w}000000" cy="${h}000000"/>`;
/**
 * A box in the top left corner, a tenth of the slide in each direction, for tests where the place
 * doesn't matter.
 */
const XFRM = `<xfrm>${place(0, 0, 1, 1)}</xfrm>`;
const line = (text: string, pPr = '', rPr = '') => `<p>${pPr}<r>${rPr}<t>${text}</t></r></p>`;
/**
 * Passing an empty spPr leaves the shape without a box, so that it must inherit one.
 */
const shape = (body: string, spPr = XFRM, ph = '') =>
  `<sp><nvSpPr><nvPr>${ph}</nvPr></nvSpPr><spPr>${spPr}</spPr><txBody>${body}</txBody></sp>`;
/**
 * Wraps a table, chart or diagram as a slide would hold it.
 */
const frame = (content: string) => `<graphicFrame>${XFRM}<graphic>${content}</graphic></graphicFrame>`;

// In the first row black keeps 75% of its lightness, 0, and gains 25%, which makes 64. In the
// fourth, the tint takes 0, 64, 128 halfway to white and the shade halves that, giving 64, 80, 96.
// The last two rows must give no colour: "constructor" is a property that plain objects inherit,
// and the hex value has CSS behind it.
it.each([
  ['<schemeClr val="tx1"><lumMod val="75000"/><lumOff val="25000"/></schemeClr>', 'rgb(64,64,64)'],
  ['<schemeClr val="accent1"><lumMod val="75000"/></schemeClr>', 'rgb(47,85,151)'],
  ['<srgbClr val="FF0000"><alpha val="50000"/></srgbClr>', 'rgba(255,0,0,0.500)'],
  ['<srgbClr val="004080"><tint val="50000"/><shade val="50000"/></srgbClr>', 'rgb(64,80,96)'],
  ['<scrgbClr r="100000" g="0" b="20000"/>', 'rgb(255,0,51)'],
  ['<sysClr val="window"/>', 'rgb(255,255,255)'],
  ['<prstClr val="teal"/>', 'rgb(0,0,0)'],
  ['<schemeClr val="constructor"/>', undefined],
  ['<srgbClr val="000000;position:fixed"/>', undefined],
])('reads the colour %s', (color, css) => {
  expect(pptxColor(xml(`<solidFill>${color}</solidFill>`), DEFAULT_THEME)).toBe(css);
});

it('numbers each level by itself', () => {
  const context = { num: new Map<number, number>() };
  const next = (scheme: string, level: number, start = 1) =>
    pptxBulletText({ rPr: {}, bu: { kind: 'num', scheme, start } }, level, context);
  // Level 0 starts at 4 and goes on to 5 although level 1 came between. Level 1 goes on to 2 in
  // another scheme, as the count belongs to the level; ending deeper counts is the work of
  // bulletStyle, not of this function.
  const written = [
    next('romanLcPeriod', 0, 4),
    next('alphaUcParenR', 1),
    next('romanLcPeriod', 0, 4),
    next('arabicParenBoth', 1),
  ];
  expect(written).toEqual(['iv.', 'A)', 'v.', '(2)']);
});

it('resolves relationships against the folder of their part', () => {
  // The first target climbs from a/b to a and has its %20 decoded, the second starts at the root
  // and loses its slash, and the external one keeps even its dots.
  const files = entries({
    'a/b/_rels/c.xml.rels': rels({ up: '../m/x%20y.png', root: '/r.xml', web: 'https://example.org/../a' }),
  });
  const targets = [...readPartRels(files, 'a/b/c.xml').values()].map(({ target }) => target);
  expect(targets).toEqual(['a/m/x y.png', 'r.xml', 'https://example.org/../a']);
});

it('draws a shape by its formulas and arcs', () => {
  // In a box of 200 by 100, vc is 50, wd2 is 100, hd2 is 50 and cd2 is half a turn. The arc from
  // (0, 50) to (200, 50) is written as two quarters that meet at (100, 0). The guide x is 200 × 1
  // / 4 = 50.
  const steps =
    '<moveTo><pt x="0" y="vc"/></moveTo><arcTo wR="wd2" hR="hd2" stAng="cd2" swAng="cd2"/><lnTo><pt x="x" y="b"/></lnTo><close/>';
  const { paths } = customGeometry(
    xml(`<custGeom><gdLst><gd name="x" fmla="*/ w 1 4"/></gdLst><pathLst><path>${steps}</path></pathLst></custGeom>`),
    200,
    100,
    1,
  );
  expect(paths[0]?.d).toBe('M0 50 A100 50 0 0 1 100 0A100 50 0 0 1 200 50L50 100 Z');
});

describe('a slide', () => {
  it('takes place, text style and dark colours from layout and master', () => {
    const tree = (shapes: string) => `<cSld><spTree>${shapes}</spTree></cSld>`;
    // The date shares index 2 with the slide's placeholder but has another role, so it must not be
    // taken for its master. The logo is no placeholder.
    const masterShapes =
      shape('', `<xfrm>${place(1, 2, 3, 4)}</xfrm>`, '<ph type="body" idx="1"/>') +
      shape(line('Date'), XFRM, '<ph type="dt" idx="2"/>') +
      shape(line('Logo'));
    const bodyStyle = '<lvl1pPr><buChar char="§"/><buFont typeface="Wingdings"/><defRPr sz="1000" b="1"/></lvl1pPr>';
    // The slide's shape has neither box nor type. Its place has to come from the master's body
    // placeholder, by way of the layout.
    const root = shown(slideLayout, shape(line('Column'), '', '<ph idx="2"/>'), {
      'ppt/layout.xml': `<sldLayout>${tree(shape('<lstStyle><lvl1pPr><defRPr sz="2000"/></lvl1pPr></lstStyle>', '', '<ph idx="2"/>'))}</sldLayout>`,
      'ppt/master.xml': `<sldMaster>${tree(masterShapes)}<clrMap bg1="dk1" tx1="lt1"/><txStyles><bodyStyle>${bodyStyle}</bodyStyle></txStyles></sldMaster>`,
    });
    // The logo is drawn as it stands, while the master's date placeholder is not.
    expect(root.textContent).toBe('ColumnLogo');
    // The colour map swaps dark and light, so text turns white on black.
    expect(styles(root, '.pptx-slide')[0]).toContain('color:rgb(255,255,255);background:rgb(0,0,0)');
    expect(styles(root, '.pptx-shape')[0]).toBe('left:10.0000%;top:20.0000%;width:30.0000%;height:40.0000%;z-index:2');
    expect(styles(root, 'p')[0]).toContain("--bullet:'▪'");
    // The layout's 20 points win over the master's 10, while the master's bold remains. The slide
    // is 10,000,000 / 12,700 = 787.4 points wide, of which 20 are 2.54%.
    expect(styles(root, 'span')[0]).toMatch(/font-size:2.54cqw.*font-weight:700/);
  });

  it('scales and turns the shapes of a group', () => {
    // The child space is doubled, so the shape first covers 2 to 4 in both directions with its
    // centre at (3, 3). A quarter turn about the group's centre (4, 4) moves that to (5, 3), which
    // puts the corner at (4, 2).
    const group = `<xfrm rot="5400000">${place(2, 2, 4, 4)}${place(0, 0, 2, 2, 'chOff', 'chExt')}</xfrm>`;
    const root = shown(slideLayout, `<grpSp><grpSpPr>${group}</grpSpPr>${shape(line('a'))}</grpSp>`);
    expect(styles(root, '.pptx-shape')[0]).toContain(
      'left:40.0000%;top:20.0000%;width:20.0000%;height:20.0000%;transform:rotate(90deg)',
    );
  });

  it('crops pictures, marks those that it cannot show, and runs gradients downwards', () => {
    const picture = (id: string) =>
      `<pic><blipFill><blip r:embed="${id}"/><srcRect l="10000" t="10000" r="10000" b="10000"/></blipFill><spPr>${XFRM}</spPr></pic>`;
    const gradient = '<gradFill><gsLst><gs pos="100000"/><gs pos="0"><srgbClr val="FF0000"/></gs></gsLst></gradFill>';
    const root = shown(slideLayout, picture('image') + picture('old') + picture('web') + shape('', XFRM + gradient));
    // Cutting 10% from each side leaves 80%, so the image is 100 / 80 = 125% of its frame and
    // starts at -10 / 80 = -12.5%.
    expect(styles(root, 'img')).toEqual(['left:-12.5%;top:-12.5%;width:125%;height:125%']);
    // The WMF file and the external target each leave a mark.
    expect(root.querySelectorAll('.pptx-missing')).toHaveLength(2);
    // The stops are sorted by position, a stop without a colour is transparent, and no stated
    // direction means downwards.
    expect(styles(root, '.pptx-face').at(-1)).toBe(
      'background:linear-gradient(180deg,rgb(255,0,0) 0%,transparent 100%)',
    );
  });

  it('bands a table under its header, and leaves out covered cells', () => {
    const rows = '<tr><tc gridSpan="2"/><tc hMerge="1"/></tr><tr><tc/></tr><tr><tc/></tr>';
    const root = shown(slideLayout, frame(`<tbl><tblPr firstRow="1" bandRow="1"/>${rows}</tbl>`));
    // Four cells in the source give three here, as the covered one is left out. The header has the
    // full accent 68, 114, 196. Below it a share of 0.18 turns the red into 255 - 187 × 0.18 =
    // 221, and 0.08 into 240.
    expect(styles(root, 'td').map((style) => style?.split(';')[0])).toEqual([
      'background:rgb(68,114,196)',
      'background:rgb(221,230,244)',
      'background:rgb(240,244,250)',
    ]);
    expect(root.querySelector('td.h')?.getAttribute('colspan')).toBe('2');
  });

  it.each([
    ['image', 1, '.pptx-ghost annotation'],
    ['old', 0, '.pptx-slide > .pptx-shape annotation'],
  ])('shows a formula once when its picture is "%s"', async (id, pictures, formula) => {
    // The typesetter has to be loaded before the slide is rendered, as rendering itself is
    // synchronous.
    await loadTypesetter();
    const choice = shape('<p><m><m:oMath><m:r><m:t>x</m:t></m:r></m:oMath></m></p>');
    // The fallback is a shape filled with the picture, and its text is a mere no-break space.
    const fallback = shape(line('\u00a0'), `${XFRM}<blipFill><blip r:embed="${id}"/></blipFill>`);
    const both = `<AlternateContent><Choice Requires="a14">${choice}</Choice><Fallback>${fallback}</Fallback></AlternateContent>`;
    const root = shown(slideLayout, both);
    // With a usable picture the formula sits in the ghost on top of it; without one it is in a
    // visible shape directly on the slide.
    expect([root.querySelectorAll('img').length, root.querySelector(formula)?.textContent]).toEqual([pictures, 'x']);
    expect(root.textContent).toBe(shown(slideArticle, both).textContent);
  });

  it.each([
    ['a14', 'new'],
    ['a140', 'old'],
  ])('with content that requires %s shows the %s one', (requires, text) => {
    // The required name has to match as a whole: a140 begins with a14 but must still lead to the
    // fallback.
    const both = `<AlternateContent><Choice Requires="${requires}">${shape(line('new'))}</Choice><Fallback>${shape(line('old'))}</Fallback></AlternateContent>`;
    expect([shown(slideLayout, both).textContent, shown(slideArticle, both).textContent]).toEqual([text, text]);
  });
});

describe('the text view', () => {
  it('puts the title first, nests lists, and links only to the web', () => {
    const link = (id: string, bold: string) => `<rPr b="${bold}"><hlinkClick r:id="${id}"/></rPr>`;
    // A link to the web, a numbered item one level down, a blank line, an item whose link leads to
    // a script, and an escaped sign without a bullet.
    const body = [
      line('a', '', link('web', '1')),
      line('b', '<pPr lvl="1"><buAutoNum/></pPr>'),
      line(' '),
      line('c', '<pPr lvl="1"/>', link('bad', 'true')),
      line('&lt;d', '<pPr><buNone/></pPr>'),
    ];
    const root = shown(
      slideArticle,
      shape(body.join(''), '', '<ph idx="1"/>') +
        shape(line('3'), '', '<ph type="sldNum"/>') +
        shape(line('T'), '', '<ph type="title"/>'),
    );
    // The title leads although it is last on the slide, and the slide number and the blank line
    // are dropped. The script link leaves plain text, and the less-than sign stays escaped.
    expect(root.innerHTML).toBe(
      '<h2>T</h2><ul><li><a href="https://example.org/"><b>a</b></a></li><ol><li>b</li></ol><ul><li>c</li></ul></ul><p>&lt;d</p>',
    );
  });

  // An empty value leaves its point out, but the later ones keep their index, as in a chart with
  // gaps.
  const points = (...values: string[]) =>
    values.map((value, index) => value && `<pt idx="${index}"><v>${value}</v></pt>`).join('');
  // The diagram's two paragraphs join into one item, and its empty point gives none. In the chart,
  // May has no value and stays blank, while 0.25 in the format 0% reads 25%.
  it.each([
    ['<relIds r:dm="data"/>', `<dataModel><pt><t>${line('a')}${line('b')}</t></pt><pt/></dataModel>`, ['a b']],
    [
      '<chart r:id="data"/>',
      `<chartSpace><chart><plotArea><barChart><ser><tx><v>Fare</v></tx><cat>${points('May', 'June')}</cat><val><formatCode>0%</formatCode>${points('', '0.25')}</val></ser></barChart></plotArea></chart></chartSpace>`,
      ['', 'Fare', 'May', '', 'June', '25%'],
    ],
  ])('gives the words of %s', (content, data, words) => {
    const root = shown(slideArticle, frame(content), { 'ppt/data.xml': data });
    expect([...root.querySelectorAll('li, th, td')].map(({ textContent }) => textContent)).toEqual(words);
  });
});
