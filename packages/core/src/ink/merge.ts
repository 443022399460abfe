import { isRecord, type JsonRecord, parseJson } from '../formats/index.ts';
import { isAnnotationPath } from '../library/index.ts';
import { deletedSet, uniteDeleted } from './deleted.ts';
import { applyInkDelta } from './delta.ts';
import { inkHash } from './hash.ts';
import { latest, mergeList, mergeOptionalList, type Sides } from './merge-lists.ts';
import { sameInk } from './same.ts';

/** Whether a library path names handwriting: a notebook, a canvas or what is written over a source. */
export const mergeableInk = (path: string): boolean =>
  /[^/]\.ink(?:book|canvas)$/i.test(path) || isAnnotationPath(path);

const defined = (document: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(document).filter(([, value]) => value !== undefined));

/** An element that holds strokes and texts of its own: a page or a band. */
function joinHolder(preferred: JsonRecord, other: JsonRecord | undefined, sides: Sides): JsonRecord {
  const lists = (key: string) => mergeOptionalList(other?.[key], preferred[key], { ...sides, preferTheirs: true });
  return defined({ ...latest(preferred, other, sides), ink: lists('ink'), texts: lists('texts') });
}

type Merge = (mine: JsonRecord, theirs: JsonRecord, sides: Sides) => JsonRecord;

const mergeAnnotations: Merge = (mine, theirs, sides) => ({
  folds: mergeList(mine.folds, theirs.folds, sides),
  bands: mergeList(mine.bands, theirs.bands, sides, joinHolder),
  ink: mergeOptionalList(mine.ink, theirs.ink, sides),
  texts: mergeOptionalList(mine.texts, theirs.texts, sides),
});

const mergeCanvas: Merge = (mine, theirs, sides) => {
  const texts = mergeList(mine.texts, theirs.texts, sides);
  return {
    ink: mergeList(mine.ink, theirs.ink, sides),
    texts: texts.length ? texts : undefined,
    items: mergeOptionalList(mine.items, theirs.items, sides),
    board: sides.preferTheirs ? (theirs.board ?? mine.board) : (mine.board ?? theirs.board),
  };
};

const mergeNotebook: Merge = (mine, theirs, sides) => ({
  pages: mergeList(mine.pages, theirs.pages, sides, joinHolder),
});

/** How documents of a path merge, and the list without which they are none. */
function kindOf(path: string): { merge: Merge; needs?: string } {
  const name = path.toLowerCase();
  if (name.endsWith('.inkcanvas')) return { merge: mergeCanvas, needs: 'ink' };
  if (name.endsWith('.inkbook')) return { merge: mergeNotebook, needs: 'pages' };
  return { merge: mergeAnnotations };
}

/**
 * Two versions of an ink document as one that keeps every element of both that neither deleted.
 * Null when they can't be merged; plain fields are those of the preferred side.
 */
export function mergeInkDoc(path: string, mine: unknown, theirs: unknown, preferTheirs: boolean): JsonRecord | null {
  if (!isRecord(mine) || !isRecord(theirs)) return null;
  const { merge, needs } = kindOf(path);
  if (needs && !(Array.isArray(mine[needs]) && Array.isArray(theirs[needs]))) return null;
  const deleted = uniteDeleted(mine, theirs);
  const merged = merge(mine, theirs, { preferTheirs, deleted: deletedSet(deleted) });
  return defined({ ...(preferTheirs ? theirs : mine), ...merged, deleted });
}

export interface IncomingInk {
  /** The document to store. */
  text: string;
  /** Whether the stored document must be rewritten. */
  changed: boolean;
  /** Whether the sender lacks something and must be sent the text. */
  behind: boolean;
  /** The fingerprint of what is stored now. */
  hash: string;
}

/** The text of an ink document's file. */
export const inkText = (document: object): string => `${JSON.stringify(document)}\n`;

/** Takes a document that a device sent into the stored one; null when that can't be done. */
export function mergeIncomingInk(path: string, stored: string | null, incoming: string): IncomingInk | null {
  if (!mergeableInk(path)) return null;
  const theirs = parseJson(incoming);
  if (!isRecord(theirs)) return null;
  const mine = parseJson(stored ?? '');
  if (!isRecord(mine)) return { text: inkText(theirs), changed: true, behind: false, hash: inkHash(theirs) };
  return mergeDocuments(path, mine, theirs);
}

function mergeDocuments(path: string, mine: JsonRecord, theirs: JsonRecord): IncomingInk | null {
  const merged = mergeInkDoc(path, mine, theirs, true);
  if (!merged) return null;
  const changed = !sameInk(merged, mine);
  return {
    text: inkText(merged),
    changed,
    behind: !sameInk(merged, theirs),
    hash: inkHash(changed ? merged : mine),
  };
}

/**
 * The same for a device that sends only what is new since the version with the hash `base`. `full` asks for the whole
 * document: the stored one is another version, or there is none.
 */
export function mergeInkDelta(
  path: string,
  stored: string | null,
  delta: string,
  base: string,
): IncomingInk | 'full' | null {
  if (!mergeableInk(path)) return null;
  const mine = parseJson(stored ?? '');
  if (!isRecord(mine) || inkHash(mine) !== base) return 'full';
  const theirs = applyInkDelta(mine, parseJson(delta));
  return theirs && mergeDocuments(path, mine, theirs);
}
