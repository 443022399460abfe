/*
 * Turns a text body into styled paragraphs and runs. textBodyHtml settles the frame, such as
 * insets, anchor, direction, columns and shrinking, and paragraphsHtml then resolves the list
 * styles for each level in use. paragraphHtml merges these with the paragraph's own settings, and
 * pptxRunHtml does the same for runs. Counters for numbered lists live in a map that the
 * paragraphs of one body share, so paragraphs must be rendered in order.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { chosenChildren, holdsMath, isRun, mathHtml, plainText, runText, webLink } from '../deck/content.ts';
import { schemeColor } from '../style/color.ts';
import {
  type Bullet,
  inheritParaProps,
  type ParaProps,
  pptxBulletText,
  pptxParaProps,
  pptxRunProps,
  type RunProps,
} from '../style/text-props.ts';
import { pptxFontStack } from '../style/theme.ts';
import { levelOf } from '../text/paragraphs.ts';
import { attribute, child, children, descendant, type Maybe, numberOf, rounded } from '../xml/xml.ts';
import { type Context, cssString, styleOf } from './context.ts';

/**
 * In points, for text whose size is set neither by its run nor by anything it inherits from.
 */
const DEFAULT_SIZE = 18;
/** The height of a single-spaced line, as a multiple of the font's size. */
const SINGLE = 1.2;

/**
 * The inherited properties must already be resolved for the paragraph's level; the run's own are
 * laid over them here. Elements that are no run, break or formula give an empty string.
 */
export function pptxRunHtml(run: Element, inherited: RunProps, context: Context, fontScale: number): string {
  const { theme, pt } = context;
  if (run.localName === 'br') return '<br>';
  if (run.localName === 'm') {
    const style = styleOf(
      `font-size:${pt((inherited.sz ?? DEFAULT_SIZE) * fontScale)}`,
      inherited.color && `color:${inherited.color}`,
    );
    return `<span style="${style}">${mathHtml(run)}</span>`;
  }
  if (!isRun(run)) return '';
  // A slide number field shows the number of the slide being drawn, not the text that was stored
  // with it.
  const text = attribute(run, 'type') === 'slidenum' ? String(context.slide.number) : runText(run);
  if (text === '') return '';
  const rPr = child(run, 'rPr');
  const props = { ...inherited, ...pptxRunProps(rPr, theme) };
  const link = webLink(rPr, context.rels);
  // A link takes the theme's link colour unless its hlinkClr says tx, which keeps the colour of
  // the run.
  const color =
    link && attribute(descendant(rPr, 'hlinkClr'), 'val') !== 'tx' ? schemeColor('hlink', theme) : props.color;
  const lines = [(props.u || link) && 'underline', props.strike && 'line-through'].filter(Boolean).join(' ');
  // Raised and lowered text is drawn at 0.7 of its size, so 20 points become 14. Its line height
  // of 0 keeps it from pushing the lines apart.
  const style = styleOf(
    `font-size:${pt((props.sz ?? DEFAULT_SIZE) * fontScale * (props.baseline ? 0.7 : 1))}`,
    `font-family:${pptxFontStack(props.font, theme)}`,
    props.b && 'font-weight:700',
    props.i && 'font-style:italic',
    lines && `text-decoration:${lines}`,
    color && `color:${color}`,
    props.highlight && `background:${props.highlight}`,
    props.baseline && `vertical-align:${props.baseline > 0 ? 'super' : 'sub'};line-height:0`,
    // By style, so that a card finds the same letters in both views.
    props.cap === 'all' && 'text-transform:uppercase',
    props.cap === 'small' && 'font-variant:small-caps',
  );
  const span = `<span style="${style}">${escapeHtml(text)}</span>`;
  return link ? `<a href="${escapeHtml(link)}">${span}</a>` : span;
}

/**
 * Keyed by the character that is left when readableBullet cuts a Wingdings code down to its low
 * byte.
 */
const DINGBATS = new Map(
  Object.entries({
    l: '●',
    n: '■',
    o: '□',
    p: '□',
    q: '❑',
    u: '◆',
    v: '❖',
    w: '⬥',
    '§': '▪',
    Ø: '➢',
    ü: '✓',
    è: '➔',
    à: '→',
    '¨': '◻',
  }),
);

/** Symbol fonts keep their signs where others have letters, and few machines have them. */
function readableBullet(text: string, { kind, font = '' }: Bullet): string {
  // Codes in the private use area count as symbols in any font, codes below 0x100 only in a font
  // with "dings" in its name. U+F0A7 in Wingdings is cut to 0xA7, which is "§" and gives "▪". A
  // symbol that the map lacks, or one of another font, becomes a plain dot.
  const code = text.charCodeAt(0);
  const isPrivate = code >= 0xe000 && code <= 0xf8ff;
  if (kind !== 'char' || !(isPrivate || (code < 0x100 && /dings/i.test(font)))) return text;
  return (/^Wingdings$/i.test(font) && DINGBATS.get(String.fromCharCode(code & 0xff))) || '•';
}

/** The bullet is drawn by the style sheet from these, so that it is no part of the text. */
function bulletStyle(props: ParaProps, level: number, first: RunProps, context: Context): string {
  const { bu, indent = 0 } = props;
  // This must run before the bullet text is made, which reads the counters. A paragraph ends the
  // counting of deeper levels, and one without a number also ends that of its own level, so a
  // later numbered paragraph starts afresh.
  for (const counted of [...context.num.keys()])
    if (counted > level || (counted === level && bu?.kind !== 'num')) context.num.delete(counted);
  const text = pptxBulletText(props, level, context);
  if (!text || !bu) return '';
  const color = bu.color ?? first.color;
  // An indent of -300,000 hangs the bullet by 300,000; a positive indent hangs it by nothing.
  return styleOf(
    `--bullet:${cssString(readableBullet(text, bu))};--hang:${context.emu(Math.max(0, -indent))}`,
    bu.size !== 1 && `--bullet-size:${rounded(bu.size ?? 1)}em`,
    color && `--bullet-color:${color}`,
    `font-family:${pptxFontStack(bu.kind === 'num' ? first.font : 'Arial', context.theme)}`,
  );
}

const ALIGNMENTS = new Map(Object.entries({ l: 'left', ctr: 'center', r: 'right', just: 'justify', dist: 'justify' }));

/** How far a text was shrunk to fit its shape. */
export interface Fit {
  fontScale: number;
  lineScale: number;
}

function paragraphHtml(
  paragraph: Element,
  inherited: (level: number) => ParaProps,
  context: Context,
  fit: Fit,
): string {
  const { theme, pt, emu } = context;
  const pPr = child(paragraph, 'pPr');
  const level = levelOf(pPr);
  // The empty rPr keeps run settings found in the paragraph's own properties from reaching its
  // runs, which inherit from the list styles alone.
  const props = inheritParaProps(inherited(level), { ...pptxParaProps(pPr, theme), rPr: {} });
  const pieces = chosenChildren(paragraph);
  // An empty paragraph holds a line break so that it keeps its height. It gets no bullet, and as
  // bulletStyle is not called, it neither advances nor resets a count.
  const isEmpty = plainText(paragraph) === '' && !holdsMath(paragraph);
  const runs = pieces.filter(isRun).map((run) => ({ ...props.rPr, ...pptxRunProps(child(run, 'rPr'), theme) }));
  // A formula keeps its size and colour with its signs.
  const withMath = (math: Element) => ({ ...props.rPr, ...pptxRunProps(mathProps(math), theme) });
  // The end mark's properties give the size for a paragraph without runs.
  const last = { ...props.rPr, ...pptxRunProps(child(paragraph, 'endParaRPr'), theme) };
  const first = runs[0] ?? last;
  // The paragraph takes the size of its smallest run, because its own font sets the least height
  // of a line. Runs of 18 and 12 points at a scale of 0.9 give 10.8; larger runs still make their
  // lines taller.
  const size =
    runs.reduce((least, { sz = DEFAULT_SIZE }) => Math.min(least, sz), first.sz ?? DEFAULT_SIZE) * fit.fontScale;
  const bullet = isEmpty ? '' : bulletStyle(props, level, first, context);
  // A distance in points wins. Otherwise it is a share of the line height: 0.5 at 20 points gives
  // 0.5 × 20 × 1.2 = 12 points, before any line reduction.
  const before = props.bef ?? (props.befPct ?? 0) * size * SINGLE * fit.lineScale;
  const align = ALIGNMENTS.get(props.algn ?? '');
  // A negative indent is held to the left margin: -400,000 with a margin of 300,000 becomes
  // -300,000, so the first line can't start outside the frame.
  const style = styleOf(
    `font-size:${pt(size)}`,
    `line-height:${props.lnPts ? pt(props.lnPts) : rounded(SINGLE * (props.lnPct ?? 1) * fit.lineScale)}`,
    align && `text-align:${align}`,
    props.rtl && 'direction:rtl',
    props.marL && `padding-inline-start:${emu(props.marL)}`,
    props.indent && `text-indent:${emu(Math.max(props.indent, -(props.marL ?? 0)))}`,
    before && `margin-top:${pt(before)}`,
    props.aft && `padding-bottom:${pt(props.aft)}`,
    bullet,
  );
  // Runs merge their own properties in pptxRunHtml. A formula doesn't, so it receives them already
  // merged.
  const html = pieces.map((piece) =>
    pptxRunHtml(piece, piece.localName === 'm' ? withMath(piece) : props.rPr, context, fit.fontScale),
  );
  return `<p${bullet && ' class="pptx-item"'} style="${style}">${isEmpty ? '<br>' : html.join('')}</p>`;
}

/**
 * Math markup has an rPr of its own kind beside the drawing one. The first in the drawing
 * namespace supplies size and colour.
 */
const mathProps = (math: Element): Element | undefined =>
  [...math.getElementsByTagNameNS('*', 'rPr')].find(({ namespaceURI }) => namespaceURI?.includes('drawingml'));

/** Where a text body takes from what it does not say itself. */
export interface Inheritance {
  /** List styles, the most general first. */
  lists: Maybe[];
  /** What the shape's style or the table sets; it holds over the list styles. */
  run?: RunProps;
}

/** The paragraphs of a text body. */
export function paragraphsHtml(
  body: Maybe,
  { lists, run }: Inheritance,
  outer: Context,
  fit: Fit = { fontScale: 1, lineScale: 1 },
): string {
  // A fresh map lets the numbering of each text body start by itself.
  const context = { ...outer, num: new Map<number, number>() };
  const levels: ParaProps[] = [];
  const inherited = (level: number): ParaProps => {
    const read = (list: Maybe) => pptxParaProps(child(list, `lvl${level + 1}pPr`), context.theme);
    // Resolved once per level and kept for later paragraphs. The order matters: list styles from
    // general to near, then the run settings of shape or table, then the body's own list style.
    // Level 0 reads lvl1pPr.
    levels[level] ??= [...lists.map(read), { rPr: run ?? {} }, read(child(body, 'lstStyle'))].reduce(inheritParaProps);
    return levels[level];
  };
  return children(body, 'p')
    .map((paragraph) => paragraphHtml(paragraph, inherited, context, fit))
    .join('');
}

const ANCHORS = new Map(Object.entries({ ctr: 'center', b: 'flex-end' }));
const DIRECTIONS = new Map(
  Object.entries({
    vert: 'writing-mode:vertical-rl;text-orientation:sideways',
    vert270: 'writing-mode:sideways-lr',
    eaVert: 'writing-mode:vertical-rl',
    mongolianVert: 'writing-mode:vertical-lr',
    wordArtVert: 'writing-mode:vertical-lr;text-orientation:upright',
  }),
);

/**
 * The text of a shape in its frame. `bodies` are the shape's own body and those that it inherits from, in that order;
 * `place` is CSS for where the frame lies in the shape.
 */
export function textBodyHtml(bodies: Maybe[], inheritance: Inheritance, context: Context, place: string): string {
  // Only the shape's own body supplies text; the others serve for settings, so the text of a
  // layout's placeholder is not shown.
  const [body] = bodies;
  if (plainText(body) === '' && !holdsMath(body)) return '';
  const frames = bodies.map((one) => child(one, 'bodyPr'));
  // Looked up by attribute, so a shape that states just its top inset still inherits the left one.
  const holder = (name: string) => frames.find((frame) => frame?.hasAttribute(name));
  const setting = (name: string) => attribute(holder(name), name) ?? '';
  const length = (name: string, usual: number) => numberOf(holder(name), name) ?? usual;
  // The nearest autofit element of any kind decides. One without scales leaves the text at full
  // size, even if the layout shrinks its own.
  const autofit = frames.flatMap((frame) => children(frame)).find(({ localName }) => /autofit$/i.test(localName));
  // A fontScale of 90,000 gives 0.9, and an lnSpcReduction of 20,000 gives a lineScale of 0.8.
  const fit = {
    fontScale: (numberOf(autofit, 'fontScale') ?? 100_000) / 100_000,
    lineScale: 1 - (numberOf(autofit, 'lnSpcReduction') ?? 0) / 100_000,
  };
  // Top, right, bottom, left, as the CSS padding expects.
  const insets = [length('tIns', 45_720), length('rIns', 91_440), length('bIns', 45_720), length('lIns', 91_440)];
  const anchor = ANCHORS.get(setting('anchor'));
  const isUnwrapped = setting('wrap') === 'none';
  const frame = styleOf(
    place,
    `padding:${insets.map(context.emu).join(' ')}`,
    anchor && `justify-content:${anchor}`,
    DIRECTIONS.get(setting('vert')),
    isUnwrapped && 'white-space:pre;align-items:center',
  );
  const columns = length('numCol', 1);
  // The full height with column-fill:auto fills one column before the next begins. The count is
  // cut to a whole number and capped at 16, so 2.7 gives 2.
  const flow = styleOf(
    isUnwrapped && 'min-inline-size:100%',
    columns > 1 &&
      `height:100%;column-fill:auto;columns:${Math.min(16, Math.trunc(columns))};column-gap:${context.emu(length('spcCol', 0))}`,
  );
  return `<div class="pptx-text" style="${frame}"><div style="${flow}">${paragraphsHtml(body, inheritance, context, fit)}</div></div>`;
}
