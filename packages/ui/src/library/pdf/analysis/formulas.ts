import { AXIS, byLeft, leftOf, type Rule, rightOf, type TextItem } from './items.ts';
import { type FormulaNode, isBigOperator } from './tex.ts';

/** A gap of more than this, in ems, is a blank. Slanted letters of a formula leave more room after them. */
const BLANK = { text: 0.1, math: 0.14 };
/** Longer texts are no scripts. */
const LONGEST_SCRIPT = 24;
const TAKES_LIMITS = /(?:^|\s)(?:lim|max|min|sup|inf)$/;

const largest = (items: TextItem[]): number => Math.max(...items.map(({ fs }) => fs));

/** Where an item ends with its scripts. */
export const endOf = ({ x1, hi = [], lo = [] }: TextItem): number => Math.max(x1, ...[...hi, ...lo].map(endOf));

/** The side of `host` on which an item goes on as a script. */
function scriptSide(host: TextItem, item: TextItem): 'hi' | 'lo' | undefined {
  const { fs, big } = host;
  if (item.fs > 0.9 * fs) return undefined;
  const drop = item.base - host.base;
  const follows = (end: number, room: number) => item.x0 > end - 0.35 * fs && item.x0 < end + room * fs;
  for (const side of ['hi', 'lo'] as const) {
    const [first, last] = [host[side]?.[0], host[side]?.at(-1)];
    const reach = first && item.fs < 0.9 * first.fs ? 0.35 : 0.1;
    if (first && last && Math.abs(item.base - first.base) < reach * fs && follows(last.x1, 0.35)) return side;
  }
  const [top, bottom] = big ? [big.top, big.bottom + 0.2 * fs] : [host.base - 0.65 * fs, host.base + 0.45 * fs];
  const isShifted = Math.abs(drop) > 0.08 * fs && item.base > top && item.base < bottom;
  if (!isShifted || item.fs < 0.45 * fs || !follows(host.x1, big ? 0.6 : 0.25)) return undefined;
  return drop < 0 ? 'hi' : 'lo';
}

/** Hangs superscripts and subscripts on what they follow, and gives what is left, from left to right. */
function attachScripts(items: TextItem[]): TextItem[] {
  const hosts: TextItem[] = [];
  const size = largest(items);
  for (const item of items.toSorted(byLeft)) {
    const mayBe = item.fs <= 0.9 * size && item.str.length <= LONGEST_SCRIPT;
    const host = mayBe ? hosts.findLast((each) => scriptSide(each, item)) : undefined;
    const side = host && scriptSide(host, item);
    if (host && side) host[side] = [...(host[side] ?? []), item];
    else hosts.push(item);
  }
  for (const host of hosts) {
    host.hi &&= attachScripts(host.hi);
    host.lo &&= attachScripts(host.lo);
  }
  return hosts;
}

/** Takes the limits that stand above and below operators out of `pool`. */
function attachLimits(pool: Set<TextItem>): void {
  for (const operator of pool) {
    const { str, big, fs, base, x0, x1 } = operator;
    if (big ? !isBigOperator(str) : !TAKES_LIMITS.test(str)) continue;
    const take = (from: number, to: number): TextItem[] | undefined => {
      const level = [...pool].filter((item) => item.fs < 0.85 * fs && item.base > from && item.base < to);
      const limit = level.filter((item) => item.x0 < x1 - 0.2 * fs && item.x1 > (big ? x0 : x1 - 1.5 * fs));
      // The list grows while it is walked.
      for (const part of limit)
        limit.push(
          ...level.filter(
            (item) => !limit.includes(item) && item.x0 < part.x1 + 0.15 * fs && item.x1 > part.x0 - 0.15 * fs,
          ),
        );
      for (const item of limit) pool.delete(item);
      return limit.length > 0 ? limit : undefined;
    };
    // In running text the limits stand beside a small operator, and the next line is near.
    if (big && big.bottom - big.top < 1.25 * fs) continue;
    if (big) operator.hi = take(big.top - 0.7 * fs, big.top);
    operator.lo = big ? take(big.bottom + 0.2 * fs, big.bottom + 1.1 * fs) : take(base + 0.5 * fs, base + 0.8 * fs);
  }
}

/** Whether items reach along a rule without holes, as the wider half of a fraction does and no row of a table. */
function fills(items: TextItem[], { x0, x1 }: Rule, size: number): boolean {
  const hasHole = items.some((item, at) => at > 0 && item.x0 - rightOf(items.slice(0, at)) > 1.2 * size);
  return items.length > 0 && !hasHole && rightOf(items) - leftOf(items) > x1 - x0 - 0.5 * size;
}

/** Whether one of some items goes on in running text. */
const isInSentence = (items: TextItem[], pool: Set<TextItem>): boolean =>
  [...pool].some(
    (words) =>
      !words.math &&
      !items.includes(words) &&
      /\p{L}{3}/u.test(words.str) &&
      items.some(
        ({ base, x0, x1, fs }) => Math.abs(base - words.base) < 0.1 && x0 - fs < words.x1 && x1 + fs > words.x0,
      ),
  );

/** Cuts the run that begins under a rule where the rule ends: digits share their font with the words after them. */
function cutAtEnd(pool: Set<TextItem>, { x0, x1, y }: Rule): void {
  for (const item of [...pool]) {
    if (item.x0 < x0 - 1 || item.x0 > x1 - 1 || item.x1 < x1 + 1 || item.base < y || item.base > y + item.fs) continue;
    const at = Math.max(1, Math.round(((x1 - item.x0) / (item.x1 - item.x0)) * item.str.length));
    pool.add({ ...item, str: item.str.slice(at), x0: x1 });
    Object.assign(item, { str: item.str.slice(0, at), x1 });
  }
}

/** Replaces what stands at a rule by its fraction, root or overlined formula. */
function buildAtRule(pool: Set<TextItem>, rule: Rule, size: number): void {
  const { x0, x1, y } = rule;
  const between = (from: number, to: number) =>
    [...pool].filter((item) => item.x0 > x0 - 1 && item.x1 < x1 + 1 && item.base > from && item.base < to).sort(byLeft);
  const replace = (parts: TextItem[], whole: Partial<TextItem>) => {
    for (const part of parts) pool.delete(part);
    const { base, fs, font } = parts.find((part) => part.fs === largest(parts))!;
    pool.add({ str: '', x0, x1, base, fs, font, math: true, ...whole });
  };
  const radical = [...pool].find(
    ({ str, big, ...sign }) =>
      str === '√' && big && Math.abs(sign.x1 - x0) < 1 && big.bottom > y && big.top < y + 2 * size,
  );
  if (radical?.big) {
    cutAtEnd(pool, rule);
    const under = between(y, radical.big.bottom + 0.1 * size);
    if (under.length === 0) return;
    pool.delete(radical);
    replace(under, { str: '√', x0: radical.x0, under: attachScripts(under) });
    return;
  }
  const [above, below] = [between(y - 0.92 * size, y), between(y, y + 1.35 * size)];
  if (below.length === 0 || (!fills(above, rule, size) && !fills(below, rule, size))) return;
  if (above.length === 0 || isInSentence([...above, ...below], pool)) {
    if (below.some(({ math }) => math) && below.every(({ base }) => base < y + 1.1 * size))
      replace(below, { under: attachScripts(below) });
    return;
  }
  const parts = [...above, ...below];
  // The parts of a fraction in running text are as small as scripts.
  const fs = largest(parts) < 0.85 * size ? Math.min(size, largest(parts) / 0.7) : largest(parts);
  replace(parts, { fs, base: y + AXIS * fs, frac: { n: attachScripts(above), d: attachScripts(below) } });
}

/** Builds fractions, roots, limits and scripts. What is left stands on the baselines of the page's lines. */
export function buildFormulas(items: TextItem[], rules: Rule[], size: number): TextItem[] {
  const pool = new Set(items);
  attachLimits(pool);
  // Inner rules are shorter than those around them.
  for (const rule of rules.toSorted((one, other) => one.x1 - one.x0 - (other.x1 - other.x0)))
    buildAtRule(pool, rule, size);
  return attachScripts([...pool]);
}

function nodesOfItem({ str, font, math, big, frac, under, hi, lo }: TextItem): FormulaNode[] {
  const scripts = { ...(lo && { lo: nodesOf(lo) }), ...(hi && { hi: nodesOf(hi) }) };
  if (frac) return [{ c: '/', math, frac: { n: nodesOf(frac.n), d: nodesOf(frac.d) }, ...scripts }];
  if (under) return [{ c: str || '‾', math, under: nodesOf(under), ...scripts }];
  const text = math ? str : str.normalize();
  const nodes = (text.match(/\P{M}\p{M}*/gu) ?? []).map(([c = '', ...acc]): FormulaNode => {
    return { c, acc, f: font.alph, big: Boolean(big), math: c !== ' ' && (math || Boolean(big)) };
  });
  Object.assign(nodes.at(-1) ?? {}, scripts);
  return nodes;
}

/** Signs that TeX puts together from two. The stroke of the arrow has the code of a seven. */
function joinedSign(first: FormulaNode | undefined, { c }: FormulaNode): string | undefined {
  if (first?.c === '7' && first.f === 'cal' && c === '→') return '↦';
  return first?.c === '/' && c === '∈' ? '∉' : undefined;
}

/** The characters of items that follow one another, with blanks where they lie apart. */
export function nodesOf(items: TextItem[]): FormulaNode[] {
  const nodes: FormulaNode[] = [];
  items.forEach((item, at) => {
    const before = items[at - 1];
    if (before && item.x0 - endOf(before) > BLANK[before.math ? 'math' : 'text'] * item.fs && nodes.at(-1)?.c !== ' ')
      nodes.push({ c: ' ' });
    for (const node of nodesOfItem(item)) {
      const joined = joinedSign(nodes.at(-1), node);
      if (joined) nodes.pop();
      nodes.push(joined ? { ...node, c: joined } : node);
    }
  });
  return nodes;
}
