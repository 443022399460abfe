import type { PDFDocumentProxy, PDFPageProxy, PDFWorker } from 'pdfjs-dist';
import workerAddress from 'pdfjs-dist/build/pdf.worker.min.mjs?url';
import type { FileRanges } from './source-bytes.ts';

export type PdfDocument = PDFDocumentProxy;
export type PdfPage = PDFPageProxy;
type PdfLibrary = typeof import('pdfjs-dist');

let loading: Promise<PdfLibrary> | undefined;

/** The PDF renderer. It is large, so it comes with the first PDF. */
export function loadPdfLibrary(): Promise<PdfLibrary> {
  loading ??= import('pdfjs-dist').then(
    (library) => {
      library.GlobalWorkerOptions.workerSrc = workerAddress;
      return library;
    },
    (error) => {
      loading = undefined;
      throw error;
    },
  );
  return loading;
}

/** What the renderer fetches while it draws; the build puts it beside the pages. */
const asset = (folder: string): string => new URL(`pdfjs/${folder}/`, document.baseURI).href;

const workers = new WeakMap<PdfDocument, PDFWorker>();
const lengths = new WeakMap<PdfDocument, number>();
const plainOpeners = new WeakMap<PdfDocument, () => Promise<PdfDocument>>();
const plain = new WeakMap<PdfDocument, Promise<PdfDocument>>();

/** How many bytes an open document's file has. The renderer tells only once it has read them all. */
export const fileLength = (opened: PdfDocument): number | undefined => lengths.get(opened);

/** Starting a worker takes longer than most first pages, so one waits for the next document. */
let spare: PDFWorker | undefined;
const QUIET = 1500;

function takeWorker({ PDFWorker }: PdfLibrary): PDFWorker {
  const worker = spare ?? new PDFWorker();
  spare = undefined;
  setTimeout(() => {
    spare ??= new PDFWorker();
  }, QUIET);
  return worker;
}

export interface OpenPdfOptions {
  /** Asks for the password of a protected document, again after a wrong one; null gives up. */
  password?: (wrong: boolean) => Promise<string | null>;
  /** Called when an open document's file can't be read any more. */
  lost?: (error: unknown) => void;
  signal?: AbortSignal;
}

type PdfData = Uint8Array | FileRanges;

/** The least that is read of a large file at once. Little, since opening one looks up every page by itself. */
const CHUNK = 2 ** 15;

/** What the renderer is given: a copy of the bytes, which it takes over, or the way to those that it needs. */
function dataFor({ PDFDataRangeTransport }: PdfLibrary, data: PdfData, failed: (error: unknown) => void) {
  if (data instanceof Uint8Array) return { data: data.slice() };
  const range = new PDFDataRangeTransport(data.length, null);
  range.requestDataRange = (from: number, to: number) =>
    data.read(from, to).then((bytes) => range.onDataRange(from, bytes), failed);
  return { range, rangeChunkSize: CHUNK, disableAutoFetch: true, disableStream: true };
}

/**
 * Opens a PDF; `closePdf` frees it again. The renderer starts while the bytes are still being read, and they stay as
 * they are.
 */
export async function openPdf(
  data: PdfData | Promise<PdfData>,
  { password, lost, signal }: OpenPdfOptions = {},
): Promise<PdfDocument> {
  const library = await loadPdfLibrary();
  const worker = takeWorker(library);
  const { promise: failure, reject: fail } = Promise.withResolvers<never>();
  // It may come while the bytes are still being read, and nobody waits for it yet.
  failure.catch(() => {});
  const abort = () => fail(signal?.reason);
  signal?.addEventListener('abort', abort);
  try {
    const given = await data;
    signal?.throwIfAborted();
    let key: string | undefined;
    const settings = {
      worker,
      cMapUrl: asset('cmaps'),
      standardFontDataUrl: asset('standard_fonts'),
      iccUrl: asset('iccs'),
      wasmUrl: asset('wasm'),
      isEvalSupported: false,
      verbosity: library.VerbosityLevel.ERRORS,
    };
    const task = library.getDocument({ ...dataFor(library, given, fail), ...settings });
    task.onPassword = async (answer: (password: string | Error) => void, reason: number) => {
      const wrong = reason === library.PasswordResponses.INCORRECT_PASSWORD;
      key = (await password?.(wrong)) ?? undefined;
      answer(key ?? new Error('no password'));
    };
    const opened = await Promise.race([task.promise, failure]);
    workers.set(opened, worker);
    lengths.set(opened, given.length);
    // Bytes are not kept: the renderer has them.
    const ranges = given instanceof Uint8Array ? null : given;
    plainOpeners.set(opened, async () => {
      const source = ranges ?? (await opened.getData());
      return library.getDocument({ ...dataFor(library, source, fail), ...settings, password: key, maxImageSize: 1 })
        .promise;
    });
    failure.catch((error) => lost?.(error));
    return opened;
  } catch (error) {
    // A worker that is still starting fails its promise when it is ended.
    worker.promise.catch(() => {});
    worker.destroy();
    throw error;
  } finally {
    signal?.removeEventListener('abort', abort);
  }
}

/**
 * The same document without its pictures, for whoever goes through what its pages draw only to read them: of a scanned
 * book each page would be a large picture. It closes with the document.
 */
export function withoutPictures(opened: PdfDocument): Promise<PdfDocument> {
  const known = plain.get(opened);
  if (known) return known;
  const opening = plainOpeners.get(opened)!();
  plain.set(opened, opening);
  return opening;
}

/** Frees everything that the document holds; what is still being drawn of it fails. */
export async function closePdf(opened: PdfDocument): Promise<void> {
  const unpictured = await plain.get(opened)?.catch(() => null);
  await unpictured?.loadingTask.destroy();
  await opened.loadingTask.destroy();
  workers.get(opened)?.destroy();
}
