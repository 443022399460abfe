// A phone ends pages that it doesn't show, and handwriting that waits for its line would go with them.
import { isRecord, type JsonRecord, parseJson } from '@lumivane/core/formats';
import {
  applyInkDelta,
  type InkDoc,
  inkDelta,
  isUnreadableInk,
  parseAnnotations,
  parseInkbook,
  parseInkCanvas,
} from '@lumivane/core/ink';
import { isAnnotationPath, joinPath, type Vault } from '@lumivane/core/library';
import { lockOfThisPage, openPages } from '../../../kit/platform/index.ts';
import { fileText } from './file-text.ts';

const PREFIX = 'kq:unwritten-ink:';

interface Unwritten {
  library: string;
  set: string;
  path: string;
  /** What turns the file's document into the one with all that was written. */
  delta: object;
  /** The lock of the page that has yet to save it. */
  page: string;
}

/** Keeps in the device's storage what a file has yet to take; without `edits` it has all. */
export function keepInk(library: string, set: string, path: string, edits?: { before: InkDoc; after: InkDoc }): void {
  const page = lockOfThisPage();
  const name = `${PREFIX}${page} ${joinPath(set, path)}`;
  if (!edits) {
    localStorage.removeItem(name);
    return;
  }
  try {
    const kept: Unwritten = { library, set, path, delta: inkDelta(edits.before, edits.after), page };
    localStorage.setItem(name, JSON.stringify(kept));
  } catch {
    // Without room for it, it lives as long as the page. An older state must not come back.
    localStorage.removeItem(name);
  }
}

function documentOf(path: string, text: string | null): JsonRecord {
  const isNew = !text?.trim();
  if (isUnreadableInk(path, text) || (isNew && !isAnnotationPath(path))) throw new Error(`No handwriting in ${path}`);
  const parse = isAnnotationPath(path) ? parseAnnotations : /\.inkbook$/i.test(path) ? parseInkbook : parseInkCanvas;
  return parse(text) as unknown as JsonRecord;
}

/** Writes into this library what earlier pages could not hand over to it. What finds no place stays kept. */
export async function restoreInk(vault: Vault, library: string): Promise<void> {
  const open = await openPages();
  for (const name of Object.keys(localStorage)) {
    const kept = name.startsWith(PREFIX) && parseJson(localStorage.getItem(name) ?? '');
    if (!isRecord(kept)) continue;
    const { set, path, delta, page, library: home } = kept as unknown as Unwritten;
    if (home !== library || page === lockOfThisPage() || open.has(page) || !vault.sets.has(set)) continue;
    try {
      await vault.mergeIntoSource(set, path, async (text) => {
        const written = applyInkDelta(documentOf(path, text), delta);
        if (!written) throw new Error(`Changed too much since: ${path}`);
        return fileText(written);
      });
      localStorage.removeItem(name);
    } catch (error) {
      console.warn(error);
    }
  }
}
