import '@lumivane/ui';
import { App, useAppStore } from '@lumivane/ui/frame/app';
import * as pdf from '@lumivane/ui/library/pdf';
import { getDocument } from 'pdfjs-dist';
import { createRoot } from 'react-dom/client';
import { webPlatform } from '../../../src/renderer/platform/web.ts';

const SET = '书架';

/** Puts PDFs into a new set and opens the first one. */
async function addSources(files: [name: string, base64: string][]): Promise<void> {
  const { vault, openSet, patch } = useAppStore.getState();
  if (!vault) throw new Error('no library');
  await vault.createSet(SET);
  const paths: string[] = [];
  for (const [name, base64] of files) {
    const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0));
    paths.push((await vault.importSource(SET, name, bytes)).path);
  }
  openSet(SET);
  patch({ source: paths[0] ?? null, view: 'read' });
}

const frame = () => new Promise((done) => requestAnimationFrame(done));

/** Milliseconds from opening a source to its first page, in the reader. */
async function timeReader(path: string): Promise<number> {
  useAppStore.getState().patch({ source: null });
  while (document.querySelector('.pdf-sheet')) await frame();
  const start = performance.now();
  useAppStore.getState().patch({ source: path });
  while (!document.querySelector('.pdf-sheet[data-drawn]')) await frame();
  return performance.now() - start;
}

/** The same with nothing but the renderer and a canvas, as large as the reader's. */
async function timeRenderer(path: string, width: number): Promise<number> {
  const start = performance.now();
  const data = await useAppStore.getState().vault?.readSource(SET, path);
  const task = getDocument({ data: data ?? undefined });
  const page = await (await task.promise).getPage(1);
  const canvas = document.createElement('canvas');
  document.body.append(canvas);
  const viewport = page.getViewport({ scale: width / page.getViewport({ scale: 1 }).width });
  canvas.width = viewport.width;
  canvas.height = viewport.height;
  await page.render({ canvas, viewport }).promise;
  await frame();
  const time = performance.now() - start;
  canvas.remove();
  await task.destroy();
  return time;
}

const shown = { app: useAppStore, pdf, SET, addSources, timeReader, timeRenderer };
export type PdfPage = typeof shown;
Object.assign(window, { shown });

createRoot(document.getElementById('root') as HTMLElement).render(<App platform={webPlatform()} />);
