/*
 * Turns documents into text through PDF jobs and caches the result under the hash of the file's
 * content, so a moved or copied file isn't read twice. A second table maps each place to its last
 * hash, which spares hashing files whose size and time are unchanged. Pages are also rendered to
 * temporary files, which the caller must remove.
 */
import { mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PdfJob, PdfJobResult } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { joinPath, type SourceEntry } from '@lumivane/core/library';
import { type IndexItem, noteItems, type PdfPages, type PdfPageText, pageItems } from '@lumivane/core/semantic';
import { digestOf } from '@lumivane/downloads';
import { requireRegular } from '../regular-files/index.ts';
import { saveFile } from '../save/index.ts';

/**
 * Keyed by the file's place; the hash counts only while the stamp still matches.
 */
type Hashes = Record<string, { stamp: string; hash: string } | undefined>;

export interface Rendered {
  /** PNG files by page number. */
  files: Map<number, string>;
  /** Removes them. */
  done(): Promise<void>;
}

const SAVE_HASHES_AFTER = 2000;
const LONGER_SIDE = 1400;

/**
 * A missing or damaged file reads as undefined, which the callers treat as nothing cached.
 */
const readJson = (place: string): Promise<unknown> =>
  readFile(place, 'utf8')
    .then(JSON.parse)
    .catch(() => undefined);

const isPages = (value: unknown): value is PdfPageText[] =>
  Array.isArray(value) && value.every((page) => typeof page?.text === 'string');
const isText = (value: unknown): value is string => typeof value === 'string';

/** The texts of documents, each read once for its content and kept in `folder`, and pictures of PDF pages. */
export function createDocuments(folder: string, run: (job: PdfJob) => Promise<PdfJobResult>) {
  let hashes: Promise<Hashes> | undefined;
  let saving: NodeJS.Timeout | undefined;

  /** A cache that can't be written costs only time. */
  const keep = (name: string, value: unknown): Promise<void> =>
    mkdir(folder, { recursive: true })
      .then(() => saveFile(join(folder, name), JSON.stringify(value)))
      .catch((error) => console.warn('[semantic]', name, error.message));

  async function fileHash(place: string): Promise<string> {
    // The promise is kept, not the table, so that calls made at the same time share one table and
    // don't overwrite each other's entries.
    hashes ??= readJson(join(folder, 'hashes.json')).then((table) => (isRecord(table) ? (table as Hashes) : {}));
    const [table, found] = await Promise.all([hashes, stat(place)]);
    requireRegular(found, place);
    // A file of 5 bytes changed at 1000 ms has the stamp `5:1000`.
    const stamp = `${found.size}:${found.mtimeMs}`;
    const known = table[place];
    // The hash becomes part of a file name, so an entry from disk counts only if it is 64 hex
    // digits; otherwise the file is hashed again.
    if (known?.stamp === stamp && /^[\da-f]{64}$/.test(known.hash)) return known.hash;
    const hash = await digestOf(place);
    table[place] = { stamp, hash };
    // The first new hash starts the timer and later ones join the same write, since the table is
    // serialized when the timer fires. It doesn't hold the process open; a table lost that way
    // only means hashing again.
    saving ??= setTimeout(() => {
      saving = undefined;
      void keep('hashes.json', table);
    }, SAVE_HASHES_AFTER).unref();
    return hash;
  }

  // `fits` guards against cache files of another shape. When `read` fails, nothing is stored and
  // the next call tries again.
  async function cached<T>(
    place: string,
    ending: string,
    fits: (value: unknown) => value is T,
    read: () => Promise<T>,
  ) {
    const key = await fileHash(place);
    const known = await readJson(join(folder, key + ending));
    if (fits(known)) return { key, value: known };
    const value = await read();
    // A file that changed while it was read is read again soon, and this is not the text of that hash.
    if ((await fileHash(place)) === key) await keep(key + ending, value);
    return { key, value };
  }

  return {
    fileHash,

    async pdfPages(path: string, place: string): Promise<PdfPages> {
      const { key, value } = await cached(place, '.words.json', isPages, async () => {
        const { pages, error } = await run({ op: 'pages', path });
        if (!pages) throw new Error(error || tx('读不出 PDF 的文字'));
        return pages;
      });
      return { key, pages: value };
    },

    /** The text of any other document, with its headings as in markdown. */
    async documentText(path: string, place: string): Promise<string> {
      const { value } = await cached(place, '.whole.json', isText, async () => {
        const { text, error } = await run({ op: 'text', path });
        // Compared with undefined because an empty text is a valid result and is cached like any
        // other.
        if (text === undefined) throw new Error(error);
        return text;
      });
      return value;
    },

    // On success the files stay until the caller runs `done`.
    async renderPages(path: string, pages: number[]): Promise<Rendered> {
      const { images, error } = await run({ op: 'render', path, pages, px: LONGER_SIDE });
      if (!images) throw new Error(error || tx('渲染不了 PDF 页面'));
      const temporary = await mkdtemp(join(tmpdir(), 'lumivane-pages-'));
      const done = () => rm(temporary, { recursive: true, force: true });
      // `Number` makes sure that the name holds nothing but a number: page 3 becomes `p3.png`.
      const files = new Map(images.map(({ n }) => [n, join(temporary, `p${Number(n)}.png`)]));
      try {
        for (const { n, png } of images) await writeFile(files.get(n)!, png);
      } catch (failure) {
        // The caller gets no `done` when this throws, so the folder has to go here.
        await done();
        throw failure;
      }
      return { files, done };
    },

    /** The folder is about to be removed. */
    forget(): void {
      // A save still pending would create the folder again. Dropping the table makes the next call
      // read it from disk anew.
      clearTimeout(saving);
      [hashes, saving] = [undefined, undefined];
    },
  };
}

export type Documents = ReturnType<typeof createDocuments>;

/** The items of a source that needs a reader. */
export async function itemsOfDocument(
  documents: Pick<Documents, 'pdfPages' | 'documentText'>,
  source: SourceEntry,
  placeOf: (path: string) => string,
): Promise<Iterable<IndexItem>> {
  // The job gets this library path, while `placeOf` gives the place on disk that is hashed.
  const path = joinPath(source.set, source.path);
  return source.kind === 'pdf'
    ? pageItems(source, await documents.pdfPages(path, placeOf(path)))
    : noteItems(source, await documents.documentText(path, placeOf(path)));
}
