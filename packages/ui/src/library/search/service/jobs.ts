/*
 * Carries out document jobs: the text of each PDF page, pictures of chosen pages, or the text of a
 * convertible format. The op picks the route, and each route loads the file's bytes first. Both
 * PDF routes work on a document that is opened for them and closed however the work ends. A page
 * that fails is left out or left without text, while a file that can't be loaded or opened rejects
 * the whole job.
 */
import type { Api } from '@lumivane/core/capabilities';
import type { PdfJob, PdfJobResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { baseName, sourceKindOf } from '@lumivane/core/library';
import type { PdfPageText } from '@lumivane/core/semantic';
import { toPageAddress } from '../../../kit/platform/index.ts';
import { converterFor } from '../../documents/index.ts';
import { closePdf, openPdf, type PdfDocument, shownText, wordsOf } from '../../pdf/index.ts';
import { documentText } from './document-text.ts';

type Bridge = Pick<Api, 'fs'>;

/** By its address a large book streams; as one message it would hold up the main process. */
async function bytesOf({ fs }: Bridge, path: string): Promise<Uint8Array> {
  // Segments are encoded one by one, so slashes still separate folders while a # in a name can't
  // cut the address short: 'S/a#1.pdf' becomes 'S/a%231.pdf'.
  const address = toPageAddress(`kq-media://vault/${path.split('/').map(encodeURIComponent).join('/')}`);
  const answer = await fetch(address, { cache: 'no-store' }).catch(() => undefined);
  // A failed fetch and a status that is not ok both fall back to reading through the bridge.
  const bytes = answer?.ok ? new Uint8Array(await answer.arrayBuffer()) : await fs.readBinary(path);
  if (!bytes) throw new Error(tx('找不到原文文件'));
  return bytes;
}

async function withPdf<T>(bridge: Bridge, path: string, work: (opened: PdfDocument) => Promise<T>): Promise<T> {
  let isLocked = false;
  // Being asked at all shows that the file is locked. Null declines, and the flag then picks the
  // message for the failed opening.
  const password = async () => {
    isLocked = true;
    return null;
  };
  // The bytes are awaited before the catch is attached, so a missing file keeps its own message.
  const opened = await openPdf(await bytesOf(bridge, path), { password }).catch(() => {
    throw new Error(isLocked ? tx('这份 PDF 有密码') : tx('读不出 PDF 的文字'));
  });
  try {
    // Without this await the finally would close the document while work is still using it.
    return await work(opened);
  } finally {
    await closePdf(opened);
  }
}

const pdfPageTexts = (bridge: Bridge, path: string) =>
  withPdf(bridge, path, async (opened) => {
    const pages: PdfPageText[] = [];
    for (let n = 1; n <= opened.numPages; n++) {
      // One damaged page must not cost the whole book.
      const page = await opened.getPage(n).catch(() => undefined);
      // Numbers don't shift after a skipped page: with page 2 damaged, the list holds 1 and 3.
      if (!page) continue;
      const { width, height } = page.getViewport({ scale: 1 });
      const { runs } = await shownText(opened, page).catch(() => ({ runs: [] }));
      pages.push({ n, text: wordsOf(runs), w: Math.round(width), h: Math.round(height) });
      page.cleanup();
    }
    return { pages };
  });

async function drawPage(opened: PdfDocument, n: number, longerSide: number): Promise<{ n: number; png: Uint8Array }> {
  const page = await opened.getPage(n);
  const { width, height } = page.getViewport({ scale: 1 });
  // A page of 600 × 800 with longerSide 1200 gets scale 1.5 and a canvas of 900 × 1200.
  const viewport = page.getViewport({ scale: longerSide / Math.max(width, height) });
  const canvas = new OffscreenCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
  const canvasContext = canvas.getContext('2d') as unknown as CanvasRenderingContext2D;
  // Drawing for the screen waits for frames, and this window paints none.
  await page.render({ canvas: null, canvasContext, viewport, intent: 'print', background: '#fff' }).promise;
  const png = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  page.cleanup();
  // Gives the pixel memory back at once instead of when the canvas is collected.
  [canvas.width, canvas.height] = [0, 0];
  return { n, png };
}

const renderPdfPages = (bridge: Bridge, path: string, numbers: number[], longerSide: number) =>
  withPdf(bridge, path, async (opened) => {
    const images: { n: number; png: Uint8Array }[] = [];
    // Numbers outside the document are dropped silently, so fewer images than numbers may come
    // back.
    for (const n of numbers.filter((number) => number >= 1 && number <= opened.numPages)) {
      const image = await drawPage(opened, n, longerSide).catch(() => undefined);
      if (image) images.push(image);
    }
    return { images };
  });

async function convertedText(bridge: Bridge, path: string) {
  const name = baseName(path);
  const kind = sourceKindOf(name);
  const convert = kind && (await converterFor(kind));
  if (!convert) throw new Error(tx('暂不支持的格式：{name}', { name }));
  const doc = await convert(await bytesOf(bridge, path), name);
  try {
    return { text: documentText(doc) };
  } finally {
    doc.dispose();
  }
}

export function perform(bridge: Bridge, job: PdfJob): Promise<Partial<PdfJobResult>> {
  if (job.op === 'render') return renderPdfPages(bridge, job.path, job.pages, job.px);
  return job.op === 'pages' ? pdfPageTexts(bridge, job.path) : convertedText(bridge, job.path);
}
