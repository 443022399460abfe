import { endOf } from './formulas.ts';
import { leftOf, rightOf, type TextItem } from './items.ts';
import { hyphenBetween } from './line-end-hyphen.ts';
import { BULLET, buildLine, classifyLine, countOf, type Line, type LineClass, splitAtGaps } from './lines.ts';
import { type Markup, PLACEHOLDER, writeMarkup } from './markup.ts';
import { type FormulaNode, nodesToTex } from './tex.ts';

export interface Paragraph extends Markup {
  /** The text outside formulas. */
  prose: string;
  formulas: number;
  heading: boolean;
  display: boolean;
  /** A bullet is not part of the text; a number is. */
  item: 'bullet' | 'numbered' | null;
  lines: Line[];
  /** In page units. Of a paragraph that runs on into the next column, where it ends. */
  x0: number;
  x1: number;
  top: number;
  bottom: number;
  fs: number;
}

type Classed = Line & LineClass & { tag?: string };

const SENTENCE_END = /[.!?:。！？：]["'”’)\]」]*$/;
const CJK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]/u;

/** A line, with the number that stands far to the right of a formula taken off. */
function lineOf(items: TextItem[], row: number, bodySize: number): Line & { tag?: string } {
  const [last, before] = [items.at(-1)!, items.at(-2)];
  const [, tag] = last.str.match(/^\(([A-Z]?\.?\d+(?:\.\d+)*[a-z]?)\)$/) ?? [];
  const isTag = tag && before && last.x0 - endOf(before) > 0.9 * last.fs && items.some(({ math }) => math);
  return isTag ? { ...buildLine(items.slice(0, -1), row, bodySize), tag } : buildLine(items, row, bodySize);
}

const hasCells = ({ items, fs }: Line): boolean => splitAtGaps(items, 2.5 * fs).length > 1;

function startsParagraph(line: Classed, before: Classed[], leading: number): boolean {
  const [first, last] = [before[0]!, before.at(-1)!];
  const { fs } = line;
  const step = line.base - last.base;
  if (line.display || last.display || hasCells(line) || hasCells(last)) return true;
  if (step <= 0 || Math.abs(fs - last.fs) > 0.08 * fs) return true;
  if (step > 1.25 * leading * fs && line.top - last.bottom > (leading - 0.85) * fs) return true;
  const room = Math.max(line.x1, rightOf(before)) - last.x1;
  const ended = SENTENCE_END.test(last.text);
  const isListed = first.bullet || first.numbered;
  if ((line.bullet || line.numbered) && (isListed || ended || room > fs || line.x0 > last.x0 + 0.6 * fs)) return true;
  if (line.bold !== last.bold && (room > fs || ended)) return true;
  if (Math.abs(line.x0 + line.x1 - last.x0 - last.x1) < fs && Math.abs(line.x0 - last.x0) > fs) return ended;
  // A first line may be indented or hang out.
  if (before.length > 1 && Math.abs(line.x0 - last.x0) > 0.6 * fs) return true;
  return room > (ended ? 2 : 9) * fs;
}

/** Joins lines; hyphenated words and Chinese sentences are whole again. */
function joinLines(lines: Line[]): FormulaNode[] {
  const nodes: FormulaNode[] = [];
  const nearby = lines.map(({ text }) => text).join('\n');
  for (const [at, { chars, text }] of lines.entries()) {
    const seam = `${nodes.at(-2)?.c}${nodes.at(-1)?.c}${chars[0]?.c}`;
    if (/^\p{L}[-\u2010\u00ad]\p{Ll}$/u.test(seam)) {
      const { c: hyphen } = nodes.pop()!;
      const kept = hyphen === '\u00ad' ? '' : hyphenBetween(lines[at - 1]!.text.slice(0, -1), text, nearby);
      nodes.push(...Array.from(kept, (c) => ({ c })));
    } else if (nodes.length > 0 && !CJK.test(seam.slice(-2)) && !/^\S[-–]/.test(seam)) nodes.push({ c: ' ' });
    nodes.push(...chars);
  }
  return nodes;
}

/** `placed` are the lines of its last column. */
function paragraphOf(lines: Classed[], placed: Line[], bodySize: number): Paragraph {
  const { display, bullet, numbered, fs, tag, text: start } = lines[0]!;
  const nodes = joinLines(lines).slice(bullet && !display ? start.match(BULLET)![0].length : 0);
  const { text, tex } = display
    ? { text: '<x0/>', tex: [nodesToTex(nodes) + (tag ? ` \\tag{${tag}}` : '')] }
    : writeMarkup(nodes);
  const stands = fs > 1.12 * bodySize || lines.every(({ bold }) => bold);
  const heading = !display && stands && lines.length <= 3 && text.length < 200;
  return {
    ...{ text, tex, lines, fs, display, heading },
    prose: text.replace(PLACEHOLDER, ' '),
    formulas: tex.length,
    item: display || heading ? null : bullet ? 'bullet' : numbered ? 'numbered' : null,
    x0: leftOf(placed),
    x1: rightOf(placed),
    top: Math.min(...placed.map(({ top }) => top)),
    bottom: Math.max(...placed.map(({ bottom }) => bottom)),
  };
}

/** The usual distance of two baselines, in ems. */
function leadingOf(lines: Line[]): number {
  const steps = lines.slice(1).map(({ base, fs }, at) => (base - lines[at]!.base) / fs);
  const usual = steps.filter((step) => step > 0.9 && step < 2.5).sort((one, other) => one - other);
  return usual.length > 2 ? usual[Math.floor(usual.length / 3)]! : 1.25;
}

/** Whether a sentence that is open at the foot of a column goes on in this line. */
function runsOn(before: Classed[], line: Classed): boolean {
  const last = before.at(-1)!;
  const isPlain = !last.display && !line.display && !line.numbered && Math.abs(last.fs - line.fs) < 0.5;
  return isPlain && line.base < last.base && !SENTENCE_END.test(last.text) && /^\p{Ll}/u.test(line.text);
}

/** Cuts columns into paragraphs. Each column is given as its lines' items, in reading order. */
export function cutParagraphs(columns: TextItem[][][], bodySize: number): Paragraph[] {
  const cut: { lines: Classed[]; placed: Classed[] }[] = [];
  for (const rows of columns) {
    const [left, right] = [leftOf(rows.flat()), rightOf(rows.flat())];
    const lines = rows.map((items, row) => lineOf(items, row, bodySize));
    const leading = leadingOf(lines);
    lines.forEach((plain, at) => {
      const line = { ...plain, ...classifyLine(plain, lines[at - 1], lines[at + 1], left, right) };
      line.display ||= line.tag !== undefined;
      const open = cut.at(-1);
      if (open && runsOn(open.lines, line)) open.placed = [];
      else if (!open || at === 0 || startsParagraph(line, open.placed, leading)) cut.push({ lines: [], placed: [] });
      cut.at(-1)!.lines.push(line);
      cut.at(-1)!.placed.push(line);
    });
  }
  return cut.map(({ lines, placed }) => paragraphOf(lines, placed, bodySize));
}

const ABBREVIATION = /^(?:st|iff|ie|eg|Ex|Pf|Def|Thm|cf|wrt)$/i;

/** Whether a paragraph says something in words. `isWorded` may refuse its prose. */
export function isProse(
  { prose, text, formulas, heading }: Pick<Paragraph, 'prose' | 'text' | 'formulas' | 'heading'>,
  isWorded: (prose: string) => boolean,
): boolean {
  const words = prose.match(/\p{L}{2,}/gu) ?? [];
  if (words.every((word) => ABBREVIATION.test(word)) || !isWorded(prose)) return false;
  const capitals = countOf(prose, /(?<=^|[\s,])\p{Lu}(?=[\s,?.]|$)/gu);
  // Chinese and Japanese have no blanks between their words.
  const count = (CJK.test(prose) ? Math.ceil(words.join('').length / 2) : words.length) + (capitals > 1 ? capitals : 0);
  if (formulas > 0 && /[.!?]["'”’)\]]*$/.test(text.trim())) return true;
  if (countOf(prose, /\p{L}/gu) < 4) return false;
  return count >= 2 || count + Math.min(2, formulas) >= 3 || heading;
}
