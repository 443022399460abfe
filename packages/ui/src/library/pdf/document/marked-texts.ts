import {
  arrayAsString,
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRawStream,
  PDFString,
  PDFDocument as WrittenPdf,
} from '@cantoo/pdf-lib';
import { fileLength, type PdfDocument } from './open.ts';
import { type Statement, statementsOf } from './statements.ts';

/** What each marked content of a page is to be read as, in the order in which they begin; null where it doesn't say. */
export type MarkedTexts = readonly (string | null)[];

/** A larger file would be read whole for the sake of one page. */
const LARGEST_FILE = 64 * 2 ** 20;

const files = new WeakMap<PdfDocument, Promise<WrittenPdf>>();

function fileOf(opened: PdfDocument): Promise<WrittenPdf> {
  const known = files.get(opened);
  if (known) return known;
  const reading = opened.getData().then((bytes) => WrittenPdf.load(bytes, { updateMetadata: false }));
  files.set(opened, reading);
  return reading;
}

function textOf({ operands: [, ...properties] }: Statement, resources?: PDFDict): string | null {
  const [name = ''] = properties;
  if (name.startsWith('/')) {
    const lists = resources?.lookupMaybe(PDFName.of('Properties'), PDFDict);
    const text = lists?.lookupMaybe(PDFName.of(name.slice(1)), PDFDict)?.lookup(PDFName.of('ActualText'));
    return text instanceof PDFString || text instanceof PDFHexString ? text.decodeText() : null;
  }
  const text = properties[properties.indexOf('/ActualText') + 1] ?? '';
  if (text.startsWith('(')) return PDFString.of(text.slice(1, -1)).decodeText();
  return /^<[^<]/.test(text) ? PDFHexString.of(text.slice(1, -1)).decodeText() : null;
}

const contentOf = (stream?: PDFObject): string =>
  stream instanceof PDFRawStream ? arrayAsString(decodePDFRawStream(stream).decode()) : '';

const DEEPEST = 20;

function* textsIn(content: string, resources: PDFDict | undefined, depth = 0): Generator<string | null> {
  for (const statement of statementsOf(content)) {
    const { operator, operands } = statement;
    if (operator === 'BMC') yield null;
    if (operator === 'BDC' && operands[0] !== '/OC') yield textOf(statement, resources);
    if (operator !== 'Do' || depth === DEEPEST) continue;
    const forms = resources?.lookupMaybe(PDFName.of('XObject'), PDFDict);
    const drawn = forms?.lookup(PDFName.of(operands[0]!.slice(1)));
    if (!(drawn instanceof PDFRawStream) || drawn.dict.lookup(PDFName.of('Subtype')) !== PDFName.of('Form')) continue;
    yield* textsIn(contentOf(drawn), drawn.dict.lookupMaybe(PDFName.of('Resources'), PDFDict) ?? resources, depth + 1);
  }
}

/** Reads them from the file itself, since the renderer keeps them for itself. */
export async function markedTexts(opened: PdfDocument, number: number): Promise<MarkedTexts> {
  if ((fileLength(opened) ?? 0) > LARGEST_FILE) return [];
  const { node } = (await fileOf(opened)).getPage(number - 1);
  const contents = node.Contents();
  const streams = contents instanceof PDFArray ? contents.asArray().map((one) => node.context.lookup(one)) : [contents];
  return [...textsIn(streams.map(contentOf).join('\n'), node.Resources())];
}
