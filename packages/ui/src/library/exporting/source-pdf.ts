import { tx } from '@lumivane/core/i18n';
import { joinPath, type SourceEntry } from '@lumivane/core/library';
import { stemOf } from '@lumivane/core/media';
import { useAppStore } from '../../frame/app/index.ts';
import { finishMarkdown } from '../../text/markdown/index.ts';
import { holdWebPictures, loadDocumentStyles, loadSourceDoc, type SourceDoc } from '../documents/index.ts';
import rules from './document.css?inline';
import { type ExportJob, runExport } from './job.ts';
import { type PrintedPage, pageToPdf } from './page-to-pdf.ts';
import { inlineBlobImages, resolveImages } from './pictures.ts';

/** The style rules with which a printable document is laid out on A4 pages. */
export const READER_RULES: string = rules;

/** Makes the links inside a document and those to the web work on paper. */
function addressLinks(section: HTMLElement): void {
  for (const link of section.querySelectorAll<HTMLElement>('a[data-goto], a[data-ext]')) {
    const address = link.dataset.ext ?? /#.+/.exec(link.dataset.goto ?? '')?.[0] ?? '';
    if (/^(?:https?:|mailto:|#)/i.test(address)) link.setAttribute('href', address);
  }
}

/** The width of the text on A4 in letters of a spreadsheet, and how small these may get. */
const SHEET_WIDTH = 56;
const SMALLEST = 0.55;

/** Fits spreadsheets to the page: by smaller letters, and then by breaking the lines in their cells. */
function fitSheets(section: HTMLElement): void {
  for (const table of section.querySelectorAll<HTMLElement>('.sheet-wrap > table')) {
    const width = Number.parseFloat(table.style.width);
    if (!(width > SHEET_WIDTH)) continue;
    Object.assign(table.style, { width: '100%', fontSize: `${Math.max(SMALLEST, SHEET_WIDTH / width)}em` });
    for (const { style } of table.querySelectorAll('col'))
      style.width = `${(Number.parseFloat(style.width) / width) * 100}%`;
  }
}

/** Breaks addresses and other endless words in a table's cells: they would push its further columns off the page. */
function breakLongWords(section: HTMLElement): void {
  for (const cell of section.querySelectorAll<HTMLElement>('td, th'))
    if (/\S{30}/.test(cell.textContent)) cell.style.overflowWrap = 'anywhere';
}

const widthOf = ({ style }: HTMLElement) => Number.parseFloat(style.width) || 0;

/** Takes out what the document's own program doesn't show, and the paragraphs and notes that have nothing else. */
function dropHidden(section: HTMLElement): void {
  for (const hidden of section.querySelectorAll<HTMLElement>('.doc-hidden-text')) {
    const table = hidden.closest('table');
    // Cells stay in their places, without room, or those behind them would move.
    if (hidden.matches('col')) {
      table!.style.width = `${widthOf(table!) - widthOf(hidden)}em`;
      hidden.style.width = '0';
    }
    if (hidden.matches('col, td')) {
      hidden.replaceChildren();
      continue;
    }
    const notes = Array.from(hidden.querySelectorAll<HTMLElement>('[data-goto*="note-"]'), ({ dataset }) =>
      section.querySelector(`li[id="${CSS.escape(dataset.goto!.replace(/^[^#]*#/, ''))}"]`),
    );
    const around = hidden.parentElement?.closest('p, li, h1, h2, h3, h4, h5, h6');
    hidden.remove();
    for (const note of notes) note?.remove();
    if (around && !around.textContent.trim() && !around.querySelector('img, svg, table')) around.remove();
  }
}

export interface PrintOptions {
  /** Gets each section while its text is still the one that cards count their places in. */
  mark?(section: HTMLElement, index: number): void;
  /** With what a speaker has noted below the slides. */
  notes?: boolean;
}

/** A copy of a source's text with its pictures, formulas and diagrams, for `pageToPdf`. What its own program hides stays out. */
export async function printableDocument(
  set: string,
  { path }: SourceEntry,
  job: ExportJob,
  options?: PrintOptions,
): Promise<HTMLElement> {
  const view = /\.pptx$/i.test(path) ? 'layout' : undefined;
  await loadDocumentStyles();
  return loadSourceDoc(set, path, (doc) => printedCopy(doc, set, path, job, options), view);
}

async function printedCopy(
  { sections }: SourceDoc,
  set: string,
  path: string,
  job: ExportJob,
  { mark, notes }: PrintOptions = {},
): Promise<HTMLElement> {
  const page = Object.assign(document.createElement('div'), { className: 'doc-page' });
  const text = page.appendChild(Object.assign(document.createElement('article'), { className: 'doc-inner' }));
  for (const [index, { el }] of sections.entries()) {
    await job.progress(index, sections.length);
    const copy = el.cloneNode(true) as HTMLElement;
    if (useAppStore.getState().vault?.isFromAgent(set, path)) holdWebPictures(copy);
    const section = text.appendChild(document.importNode(copy, true));
    mark?.(section, index);
    if (section.querySelector('.doc-hidden')) {
      section.remove();
      continue;
    }
    dropHidden(section);
    if (!notes) for (const spoken of section.querySelectorAll('.pptx-notes')) spoken.remove();
    addressLinks(section);
    fitSheets(section);
    breakLongWords(section);
    await Promise.all([finishMarkdown(section), resolveImages(set, section)]);
  }
  job.step(tx('正在生成 PDF…'));
  // Their addresses end with the document.
  await inlineBlobImages(page);
  return page;
}

/** In pixels. PDF pages are whole points high, and a slide that is higher by a fraction would take a second one. */
const SLIDE_WIDTH = 1152;
const STEP = 4;

/** Pages in the shape of a deck's slides, for slides that stand alone. */
function slidePages(page: HTMLElement): Partial<PrintedPage> {
  const [width = 0, height = 0] = (page.querySelector<HTMLElement>('.pptx-slide')?.style.aspectRatio ?? '')
    .split('/')
    .map(Number);
  if (!(width > 0 && height > 0) || page.querySelector('.pptx-notes')) return {};
  const high = STEP * Math.round((SLIDE_WIDTH * height) / width / STEP);
  const slide = `width:${SLIDE_WIDTH}px;height:${high}px;border:0`;
  return {
    size: { width: SLIDE_WIDTH, height: high },
    isDivided: true,
    rules: `${rules}.doc-section .pptx-slide{${slide}}.pptx-slide~.pptx-label{display:none}`,
  };
}

/** What the computer's TeX makes of a source; null without one, or when it fails. */
async function compiled(path: string, job: ExportJob): Promise<Uint8Array | null> {
  const { platform, showToast } = useAppStore.getState();
  const tex = platform?.tex;
  if (!tex || !(await tex.engine())) return null;
  job.signal.throwIfAborted();
  job.step(tx('正在编译…'));
  const cancel = () => void tex.cancel(path);
  job.signal.addEventListener('abort', cancel);
  const { ok, pdf } = await tex.compile(path).finally(() => job.signal.removeEventListener('abort', cancel));
  job.signal.throwIfAborted();
  if (ok && pdf) return pdf;
  showToast(tx('编译失败，改用阅读排版导出'));
  job.step(tx('正在生成 PDF…'));
  return null;
}

/** Hands a source over as a PDF: itself when it is one, compiled when it is TeX, otherwise as the reader lays it out. */
export function exportSourcePdf(set: string, source: SourceEntry, options?: PrintOptions): Promise<void> {
  const { name, path, kind } = source;
  const title = stemOf(name);
  return runExport(kind === 'pdf' ? name : `${title}.pdf`, async (job) => {
    const { vault, showToast } = useAppStore.getState();
    const bytes = await vault?.readSource(set, path);
    if (!bytes) showToast(tx('找不到原文文件'));
    if (!bytes || kind === 'pdf') return bytes ?? null;
    const pdf = /\.tex$/i.test(name) ? await compiled(joinPath(set, path), job) : null;
    if (pdf) return pdf;
    const page = await printableDocument(set, source, job, options);
    return pageToPdf(page, { title, rules, ...slidePages(page) }, job);
  });
}
