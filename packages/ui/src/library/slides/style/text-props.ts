/*
 * Reads run and paragraph property elements into plain records, lays a paragraph's own record over
 * an inherited one, and works out bullet text. pptxParaProps builds the paragraph record and calls
 * pptxRunProps for the run defaults inside it. Both leave out what isn't written, which is what
 * lets inheritParaProps spread one record over another. pptxBulletText takes such a record
 * together with a map of counters that the caller keeps, so numbered paragraphs have to be passed
 * in reading order.
 */
import { letterNumber, romanNumber } from '../../office-files/index.ts';
import { attribute, child, defined, flagOf, type Maybe, numberOf } from '../xml/xml.ts';
import { pptxColor } from './color.ts';
import type { Theme } from './theme.ts';

/** Each member is there only when the deck says it, so that these can be laid over inherited ones. */
export interface RunProps {
  /** In points. */
  sz?: number;
  b?: boolean;
  i?: boolean;
  u?: boolean;
  strike?: boolean;
  /** In percent; above 0 for superscript. */
  baseline?: number;
  cap?: string;
  color?: string;
  font?: string;
  highlight?: string;
}

export interface Bullet {
  kind: 'none' | 'char' | 'num';
  char?: string;
  scheme?: string;
  start?: number;
  color?: string;
  /** A multiple of the text's size. */
  size?: number;
  font?: string;
}

export interface ParaProps {
  rPr: RunProps;
  algn?: string;
  rtl?: boolean;
  /** In EMU. */
  marL?: number;
  indent?: number;
  bu?: Bullet;
  /** The spacing of lines, before and after: multiples where the name ends in Pct, else points. */
  lnPct?: number;
  lnPts?: number;
  bef?: number;
  befPct?: number;
  aft?: number;
}

/**
 * An absent or unreadable attribute stays undefined instead of becoming 0, so it can't displace an
 * inherited value. With unit 100, a `sz` of "1800" gives 18.
 */
function scaled(element: Maybe, name: string, unit: number): number | undefined {
  const value = numberOf(element, name);
  return value === undefined ? undefined : value / unit;
}

export function pptxRunProps(rPr: Maybe, theme: Theme): RunProps {
  if (!rPr) return {};
  // Has three outcomes: a missing attribute gives undefined and lets the inherited value through,
  // while a written "none" gives false, which switches an inherited underline off.
  const isOther = (name: string, off: string) => (rPr.hasAttribute(name) ? attribute(rPr, name) !== off : undefined);
  // An empty typeface counts as absent, so that `ea` is still tried when `latin` names nothing.
  const typeface = (script: string) => attribute(child(rPr, script), 'typeface') || undefined;
  return defined({
    sz: scaled(rPr, 'sz', 100),
    b: flagOf(rPr, 'b'),
    i: flagOf(rPr, 'i'),
    u: isOther('u', 'none'),
    strike: isOther('strike', 'noStrike'),
    baseline: scaled(rPr, 'baseline', 1000),
    cap: attribute(rPr, 'cap'),
    color: pptxColor(child(rPr, 'solidFill') ?? child(rPr, 'gradFill', 'gsLst', 'gs'), theme),
    font: typeface('latin') ?? typeface('ea'),
    highlight: pptxColor(child(rPr, 'highlight'), theme),
  });
}

function bulletOf(pPr: Maybe, theme: Theme): Bullet | undefined {
  // "No bullet" is a value of its own: it replaces an inherited bullet, whereas undefined would
  // let that one show through.
  if (child(pPr, 'buNone')) return { kind: 'none' };
  const look = {
    color: pptxColor(child(pPr, 'buClr'), theme),
    size: scaled(child(pPr, 'buSzPct'), 'val', 100_000) ?? 1,
    font: attribute(child(pPr, 'buFont'), 'typeface'),
  };
  const numbered = child(pPr, 'buAutoNum');
  if (numbered) {
    // Keeps the start a whole number from 1 to 32767: 0 becomes 1, 2.7 becomes 2 and 40000 becomes
    // 32767.
    const start = Math.min(32_767, Math.max(1, Math.trunc(numberOf(numbered, 'startAt') ?? 1)));
    return { kind: 'num', scheme: attribute(numbered, 'type') ?? 'arabicPeriod', start, ...look };
  }
  // A picture bullet is treated as a character one; without a `char` attribute it falls back to
  // the dot.
  const marked = child(pPr, 'buChar') ?? child(pPr, 'buBlip');
  return marked && { kind: 'char', char: attribute(marked, 'char') || '•', ...look };
}

export function pptxParaProps(pPr: Maybe, theme: Theme): ParaProps {
  // Kept as an element because its mere presence counts: a `spcPct` without a readable value means
  // 1, no `spcPct` at all means undefined.
  const lines = child(pPr, 'lnSpc', 'spcPct');
  return defined({
    rPr: pptxRunProps(child(pPr, 'defRPr'), theme),
    algn: attribute(pPr, 'algn'),
    rtl: flagOf(pPr, 'rtl'),
    marL: numberOf(pPr, 'marL'),
    indent: numberOf(pPr, 'indent'),
    bu: bulletOf(pPr, theme),
    lnPct: lines && (scaled(lines, 'val', 100_000) ?? 1),
    lnPts: scaled(child(pPr, 'lnSpc', 'spcPts'), 'val', 100),
    bef: scaled(child(pPr, 'spcBef', 'spcPts'), 'val', 100),
    befPct: scaled(child(pPr, 'spcBef', 'spcPct'), 'val', 100_000),
    aft: scaled(child(pPr, 'spcAft', 'spcPts'), 'val', 100),
  });
}

/** Lays paragraph properties over inherited ones. A spacing replaces the inherited one in either unit. */
export function inheritParaProps(inherited: ParaProps, own: ParaProps): ParaProps {
  // Only `rPr` is merged member by member. A bullet is replaced whole, so its colour or size never
  // mixes with those of the inherited one.
  const merged = { ...inherited, ...own, rPr: { ...inherited.rPr, ...own.rPr } };
  // Without this, inherited points would survive beside the paragraph's own percentage, and the
  // record would hold two line spacings.
  if (own.lnPct !== undefined) merged.lnPts = undefined;
  if (own.befPct !== undefined) merged.bef = undefined;
  return merged;
}

/** The text of a paragraph's bullet. `num` holds the last number of each level, and is counted on. */
export function pptxBulletText(
  { bu }: ParaProps,
  level: number,
  { num }: { num: Map<number, number> },
): string | undefined {
  if (!bu || bu.kind === 'none') return undefined;
  if (bu.kind === 'char') return bu.char ?? '•';
  const { scheme = 'arabicPeriod', start = 1 } = bu;
  // `start` matters only while the level has no entry: with 3 the map is empty, so 2 + 1 gives 3,
  // and the next call gives 4. Nothing here removes entries, so a level starts over only once its
  // entry is gone from the map.
  const number = (num.get(level) ?? start - 1) + 1;
  num.set(level, number);
  let text = String(number);
  if (/^alpha[LU]c/.test(scheme)) text = letterNumber(number);
  else if (/^roman[LU]c/.test(scheme)) text = romanNumber(number);
  if (/^(?:alpha|roman)Uc/.test(scheme)) text = text.toUpperCase();
  if (scheme.endsWith('ParenBoth')) return `(${text})`;
  if (scheme.endsWith('ParenR')) return `${text})`;
  return scheme.endsWith('Period') ? `${text}.` : text;
}
