import type { PDFDocumentProxy, PDFPageProxy, PDFWorker } from 'pdfjs-dist';
import workerAddress from 'pdfjs-dist/build/pdf.worker.min.mjs?url';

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

export interface OpenPdfOptions {
  /** Asks for the password of a protected document, again after a wrong one; null gives up. */
  password?: (wrong: boolean) => Promise<string | null>;
  signal?: AbortSignal;
}

/**
 * Opens a PDF; `closePdf` frees it again. The renderer starts while the bytes are still being read, and they stay as
 * they are.
 */
export async function openPdf(
  bytes: Uint8Array | Promise<Uint8Array>,
  { password, signal }: OpenPdfOptions = {},
): Promise<PdfDocument> {
  const library = await loadPdfLibrary();
  const worker = new library.PDFWorker();
  const stop = () => worker.destroy();
  try {
    const data = (await bytes).slice();
    signal?.throwIfAborted();
    signal?.addEventListener('abort', stop);
    const task = library.getDocument({
      data,
      worker,
      cMapUrl: asset('cmaps'),
      standardFontDataUrl: asset('standard_fonts'),
      iccUrl: asset('iccs'),
      wasmUrl: asset('wasm'),
      isEvalSupported: false,
      verbosity: library.VerbosityLevel.ERRORS,
    });
    task.onPassword = async (answer: (password: string | Error) => void, reason: number) => {
      const wrong = reason === library.PasswordResponses.INCORRECT_PASSWORD;
      answer((await password?.(wrong)) ?? new Error('no password'));
    };
    const opened = await Promise.race([task.promise, aborted(signal)]);
    workers.set(opened, worker);
    return opened;
  } catch (error) {
    stop();
    throw error;
  } finally {
    signal?.removeEventListener('abort', stop);
  }
}

/** Frees everything that the document holds; what is still being drawn of it fails. */
export async function closePdf(opened: PdfDocument): Promise<void> {
  await opened.loadingTask.destroy();
  workers.get(opened)?.destroy();
}

const aborted = (signal?: AbortSignal): Promise<never> =>
  new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason), { once: true }));
