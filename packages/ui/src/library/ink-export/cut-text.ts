import {
  arrayAsString,
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRawStream,
  PDFRef,
  PDFStream,
  typedArrayFor,
} from '@cantoo/pdf-lib';
import { type Statement, statementsOf } from '../pdf/index.ts';

export type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number];
const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0];

/** Applies `one` first and then `other`. */
const joined = (one: Matrix, [a, b, c, d, e, f]: Matrix): Matrix => [
  one[0] * a + one[1] * c,
  one[0] * b + one[1] * d,
  one[2] * a + one[3] * c,
  one[2] * b + one[3] * d,
  one[4] * a + one[5] * c + e,
  one[4] * b + one[5] * d + f,
];

/** Whether a part of the page shows something of what reaches from one height to another. */
export type Shows = (top: number, bottom: number) => boolean;

/** How far letters reach above and below their baseline, and where their middle lies, in ems. */
const ASCENT = 0.76;
const DESCENT = 0.24;
const MIDDLE = 0.3;
/** So far the large signs of TeX's formulas hang down from their baseline. */
const HANGING = 3;

const entry = (dict: PDFDict | undefined, kind: string, name: string): PDFObject | undefined =>
  dict?.lookupMaybe(PDFName.of(kind), PDFDict)?.lookup(PDFName.of(name));

function hangs(resources: PDFDict | undefined, name: string): boolean {
  const font = entry(resources, 'Font', name);
  const box = font instanceof PDFDict && entry(font, 'FontDescriptor', 'FontBBox');
  const [, low = 0, , high = 0] = box instanceof PDFArray ? box.asArray().map((side) => Number(String(side))) : [];
  return low < -2000 && high < 1500;
}

const matrixOf = (operands: readonly string[]): Matrix => operands.slice(-6).map(Number) as unknown as Matrix;

/** What stands in place of a statement that shows text, so that what follows it keeps its place. */
const LEFT_OF: Record<string, (operands: string[]) => string> = {
  Tj: () => '',
  TJ: () => '',
  "'": () => 'T*',
  '"': ([wordSpacing, letterSpacing]) => `${wordSpacing} Tw ${letterSpacing} Tc T*`,
};

/** Draws text that reads as nothing: the part that shows its middle has its words. */
const speechless = (shown: string): string => `/Span <</ActualText ()>> BDC ${shown} EMC`;

/**
 * Copies what a form draws, but of its text only what a part of the page shows, also in the forms within it. `toPage`
 * leads from where the form is drawn to the upright page.
 */
export function withTextOf(form: PDFRawStream, toPage: Matrix, shows: Shows, around?: PDFDict): PDFRef {
  const { dict } = form;
  const { context } = dict;
  const resources = dict.lookupMaybe(PDFName.of('Resources'), PDFDict) ?? around;
  const content = arrayAsString(decodePDFRawStream(form).decode());
  const placed = dict.lookupMaybe(PDFName.of('Matrix'), PDFArray)?.asArray().map(String);
  let state = { matrix: placed ? joined(matrixOf(placed), toPage) : toPage, size: 1, isHanging: false };
  const saved: (typeof state)[] = [];
  let line = IDENTITY;
  let leading = 0;
  const moveLine = (x: number, y: number) => {
    line = joined([1, 0, 0, 1, x, y], line);
  };
  const placeOfText = (): 'inside' | 'across' | 'outside' => {
    const [a, b, , d, , y] = joined(line, state.matrix);
    const em = state.size * d;
    const middle = state.isHanging ? -y : -y - MIDDLE * em;
    if (shows(middle, middle)) return 'inside';
    // Turned text runs past the lines beside it.
    const isTurned = Math.abs(b) > Math.abs(a) / 10;
    return isTurned || shows(-y - ASCENT * em, -y + (state.isHanging ? HANGING : DESCENT) * em) ? 'across' : 'outside';
  };

  const pieces: string[] = [];
  let copied = 0;
  const replace = ({ start, end }: Statement, text: string) => {
    pieces.push(content.slice(copied, start), text);
    copied = end;
  };
  /** What is marked here can also say what it reads as. */
  const marks: { at: number; tag: string; isShown: boolean }[] = [];
  const forms = new Map<string, PDFRef>();

  const draw = (statement: Statement) => {
    const [name = ''] = statement.operands;
    const inner = entry(resources, 'XObject', PDFName.of(name.slice(1)).decodeText());
    if (!(inner instanceof PDFRawStream) || inner.dict.lookup(PDFName.of('Subtype')) !== PDFName.of('Form')) return;
    const drawn = `Cut${forms.size}`;
    forms.set(drawn, withTextOf(inner, state.matrix, shows, resources));
    replace(statement, `/${drawn} Do`);
  };
  const show = (statement: Statement) => {
    const { operator, operands } = statement;
    if (operator === "'" || operator === '"') moveLine(0, -leading);
    const place = placeOfText();
    if (place === 'inside') for (const mark of marks) mark.isShown = true;
    else if (place === 'outside') replace(statement, LEFT_OF[operator]!(operands));
    else replace(statement, speechless(content.slice(statement.start, statement.end)));
  };
  const operations: Record<string, (statement: Statement) => void> = {
    q: () => saved.push(state),
    Q: () => {
      state = saved.pop() ?? state;
    },
    cm: ({ operands }) => {
      state = { ...state, matrix: joined(matrixOf(operands), state.matrix) };
    },
    BT: () => {
      line = IDENTITY;
    },
    Tf: ({ operands: [font = '', size] }) => {
      state = { ...state, size: Number(size), isHanging: hangs(resources, font.slice(1)) };
    },
    TL: ({ operands }) => {
      leading = Number(operands[0]);
    },
    Td: ({ operands }) => moveLine(Number(operands[0]), Number(operands[1])),
    TD: ({ operands }) => {
      leading = -Number(operands[1]);
      moveLine(Number(operands[0]), -leading);
    },
    Tm: ({ operands }) => {
      line = matrixOf(operands);
    },
    'T*': () => moveLine(0, -leading),
    Tj: show,
    TJ: show,
    "'": show,
    '"': show,
    Do: draw,
    BMC: () => marks.push({ at: -1, tag: '', isShown: true }),
    BDC: (statement) => {
      const [tag = ''] = statement.operands;
      // Its words go with those that it stands for.
      const hasWords = statement.operands.includes('/ActualText');
      if (hasWords) replace(statement, content.slice(statement.start, statement.end));
      marks.push({ at: hasWords ? pieces.length - 1 : -1, tag, isShown: false });
    },
    EMC: () => {
      const mark = marks.pop();
      if (mark && mark.at >= 0 && !mark.isShown) pieces[mark.at] = `${mark.tag} BMC`;
    },
  };
  for (const statement of statementsOf(content)) operations[statement.operator]?.(statement);
  pieces.push(content.slice(copied));

  const copy = dict.clone(context);
  for (const name of ['Length', 'Filter', 'DecodeParms']) copy.delete(PDFName.of(name));
  const own = resources?.clone(context) ?? context.obj({});
  const drawn = own.lookupMaybe(PDFName.of('XObject'), PDFDict)?.clone(context) ?? context.obj({});
  for (const [name, ref] of forms) drawn.set(PDFName.of(name), ref);
  own.set(PDFName.of('XObject'), drawn);
  copy.set(PDFName.of('Resources'), own);
  const stream = context.flateStream(typedArrayFor(pieces.join(' ')));
  for (const [key, value] of copy.entries()) stream.dict.set(key, value);
  return context.register(stream);
}

/** Takes out of a file what nothing in it leads to any more: it would still hold what was cut out of its pages. */
export function dropUnused({ context }: PDFDocument): void {
  const { Root, Info, Encrypt, ID } = context.trailerInfo;
  const used = new Set<PDFObject>();
  const waiting = [Root, Info, Encrypt, ID];
  for (let one = waiting.pop(); one || waiting.length > 0; one = waiting.pop()) {
    if (!one || used.has(one)) continue;
    used.add(one);
    if (one instanceof PDFRef) waiting.push(context.lookup(one));
    else if (one instanceof PDFStream) waiting.push(one.dict);
    else if (one instanceof PDFDict) waiting.push(...one.values());
    else if (one instanceof PDFArray) waiting.push(...one.asArray());
  }
  for (const [ref] of context.enumerateIndirectObjects()) if (!used.has(ref)) context.delete(ref);
}
