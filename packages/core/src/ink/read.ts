import { isRecord, type JsonRecord, newId, parseJson, recordsIn } from '../formats/index.ts';
import { normalizeBoardItems } from './board.ts';
import { readDeleted } from './deleted.ts';
import type { Annotations, InkCanvas, InkNotebook, InkPage, PaperSize } from './documents.ts';
import { DEFAULT_ASPECT, gapFactor } from './paper.ts';

type Fields = Record<string, unknown>;

/** The record with the members that have a value; members that are not read here stay. */
const over = (stored: JsonRecord, fields: Fields): JsonRecord =>
  Object.fromEntries(Object.entries({ ...stored, ...fields }).filter(([, value]) => value !== undefined));

const strokes = (value: unknown): JsonRecord[] => recordsIn(value).filter((stroke) => Array.isArray(stroke.pts));
const text = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined);
const gap = (value: unknown): number | undefined => (value ? gapFactor(value) : undefined);

const number = (value: unknown, otherwise: number): number => (Number.isFinite(value) ? (value as number) : otherwise);
const size = (value: unknown, otherwise: number): number => (number(value, 0) > 0 ? (value as number) : otherwise);
const words = (value: unknown): string => (typeof value === 'string' ? value : (JSON.stringify(value) ?? ''));

/** Text boxes and bands hold the user's words, so damaged ones are repaired and not left out. */
function textBoxes(value: unknown): JsonRecord[] | undefined {
  const boxes = recordsIn(value).map((box) =>
    over(box, { x: number(box.x, 0), y: number(box.y, 0), w: size(box.w, 0.5), text: words(box.text) }),
  );
  return boxes.length > 0 ? boxes : undefined;
}

const readBand = (band: JsonRecord): JsonRecord =>
  over(band, {
    at: number(band.at, 1),
    h: size(band.h, 0.12),
    text: band.text === undefined ? undefined : words(band.text),
    ink: band.ink === undefined ? undefined : strokes(band.ink),
  });

const parse = (file: string | null | undefined): JsonRecord => {
  const document = parseJson(file ?? '');
  return isRecord(document) ? document : {};
};

/** The canvas or whiteboard in a file's text; an empty one when it can't be read. */
export function parseInkCanvas(file: string | null | undefined): InkCanvas {
  const stored = parse(file);
  return over(stored, {
    ink: strokes(stored.ink),
    texts: textBoxes(stored.texts),
    bg: text(stored.bg),
    paper: text(stored.paper),
    gap: gap(stored.gap),
    items: normalizeBoardItems(stored.items),
    board: isRecord(stored.board) ? stored.board : undefined,
    deleted: readDeleted(stored.deleted),
  }) as unknown as InkCanvas;
}

/** What is written over a source; nothing when the file can't be read. */
export function parseAnnotations(file: string | null | undefined): Annotations {
  const stored = parse(file);
  return over(stored, {
    ink: strokes(stored.ink),
    texts: textBoxes(stored.texts),
    folds: recordsIn(stored.folds),
    bands: recordsIn(stored.bands).map(readBand),
    deleted: readDeleted(stored.deleted),
  }) as unknown as Annotations;
}

const readPage = (page: JsonRecord): InkPage =>
  over(page, {
    bg: text(page.bg) ?? 'lines',
    ink: strokes(page.ink),
    texts: textBoxes(page.texts),
  }) as unknown as InkPage;

function readSize(value: unknown): PaperSize | undefined {
  if (!isRecord(value)) return undefined;
  const w = Number(value.w);
  const h = Number(value.h);
  return w > 0 && h > 0 ? { id: text(value.id) ?? '', w, h } : undefined;
}

/** A notebook with one empty page. */
export const newNotebook = (bg = 'lines', size?: PaperSize): InkNotebook => ({
  v: 1,
  aspect: size ? size.h / size.w : DEFAULT_ASPECT,
  pages: [{ id: newId(), bg, ink: [] }],
  ...(size && { size }),
});

/** The notebook in a file's text; a new one when it can't be read. */
export function parseInkbook(file: string | null | undefined): InkNotebook {
  const stored = parse(file);
  if (!Array.isArray(stored.pages)) return newNotebook();
  return over(stored, {
    v: 1,
    aspect: Number(stored.aspect) > 0 ? Number(stored.aspect) : DEFAULT_ASPECT,
    pages: recordsIn(stored.pages).map(readPage),
    paper: text(stored.paper),
    gap: gap(stored.gap),
    size: readSize(stored.size),
    deleted: readDeleted(stored.deleted),
  }) as unknown as InkNotebook;
}

/**
 * True for a file of this path that holds something which the readers above would take for empty:
 * copy it aside before the first write replaces it.
 */
export function isUnreadableInk(path: string, file: string | null | undefined): boolean {
  if (!file?.trim()) return false;
  const stored = parseJson(file);
  return !isRecord(stored) || (/\.inkbook$/i.test(path) && !Array.isArray(stored.pages));
}
