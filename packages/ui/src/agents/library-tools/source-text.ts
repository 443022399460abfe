import type { CardAnchor, PageRect } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { joinPath, type SourceEntry } from '@lumivane/core/library';
import type { SourceDoc } from '../../library/documents/index.ts';
import type { PdfDocument } from '../../library/pdf/index.ts';
import { findQuoteInDoc } from '../../library/quotes/index.ts';
import { sourcePasswords } from '../../library/reading/index.ts';
import { app, library, setOf } from './library.ts';

/** A source as numbered pages or sections of text; they count from 1. */
export interface SourceText {
  unit: 'page' | 'section';
  count: number;
  text(number: number): Promise<string>;
  title?(number: number): string;
  /** The page as a JPEG. */
  picture?(number: number): Promise<Blob>;
  /** Where a quotation stands; it is first looked for near the hint. */
  find(quote: string, hint?: number): Promise<CardAnchor | null>;
  /** The place of a whole page or section. */
  top(number: number): CardAnchor;
  /** The lines of a place as a PNG. */
  crop?(anchor: CardAnchor): Promise<Uint8Array | undefined>;
}

/** How much of a quotation an anchor keeps. */
export const ANCHOR_QUOTE = 200;
/** An agent reads on and places its quotes within moments. */
const KEEP_OPEN_MS = 30_000;
const CROP_MARGIN = 0.01;

const loadPdf = () => import('../../library/pdf/index.ts');

interface OpenPdf {
  version: number;
  document: Promise<PdfDocument>;
  users: number;
  closing?: ReturnType<typeof setTimeout>;
}

const openPdfs = new Map<SourceEntry, OpenPdf>();

async function open({ set, path, name }: SourceEntry): Promise<PdfDocument> {
  const { openPdf, sourceBytes } = await loadPdf();
  let isLocked = false;
  const password = async (wrong: boolean) => {
    const known = wrong ? undefined : sourcePasswords.find(set, path);
    isLocked = known === undefined;
    return known ?? null;
  };
  return openPdf(sourceBytes(set, path), { password }).catch((error) => {
    if (!isLocked) throw error;
    throw new Error(
      mt(
        `${name} 有密码；请用户先在应用里打开它`,
        `${name} is protected by a password; ask the user to open it in the application first`,
      ),
    );
  });
}

/** Shares one open document among the calls that follow each other. */
async function withPdf<Result>(source: SourceEntry, work: (opened: PdfDocument) => Promise<Result>): Promise<Result> {
  const version = library().sourceVersion(source.set, source.path);
  const known = openPdfs.get(source);
  const pdf = known?.version === version ? known : { version, document: open(source), users: 0 };
  const forget = () => openPdfs.get(source) === pdf && openPdfs.delete(source);
  pdf.document.catch(forget);
  openPdfs.set(source, pdf);
  clearTimeout(pdf.closing);
  pdf.users++;
  try {
    return await work(await pdf.document);
  } finally {
    if (--pdf.users === 0)
      pdf.closing = setTimeout(() => {
        forget();
        pdf.document.then(async (opened) => (await loadPdf()).closePdf(opened)).catch(() => {});
      }, KEEP_OPEN_MS);
  }
}

function boxAround(rects: PageRect[]): PageRect {
  const from = (edges: number[]) => Math.max(0, Math.min(...edges) - CROP_MARGIN);
  const to = (edges: number[]) => Math.min(1, Math.max(...edges) + CROP_MARGIN);
  const [left, top] = [from(rects.map(([x]) => x)), from(rects.map(([, y]) => y))];
  return [left, top, to(rects.map(([x, , w]) => x + w)) - left, to(rects.map(([, y, , h]) => y + h)) - top];
}

async function pdfText(opened: PdfDocument): Promise<SourceText> {
  const { pageText, pageJpegBlob, findQuoteInPdf, renderPageRegion, wordsOf } = await loadPdf();
  return {
    unit: 'page',
    count: opened.numPages,
    async text(page) {
      const { runs } = await pageText(opened, page);
      return wordsOf(runs).trim();
    },
    picture: (page) => pageJpegBlob(opened, page),
    async find(quote, hint) {
      const found = await findQuoteInPdf(opened, quote, hint);
      if (!found) return null;
      const { page, rects, more } = found;
      return { type: 'pdf', page, rects, quote: quote.slice(0, ANCHOR_QUOTE), ...(more && { more }) };
    },
    top: (page) => ({ type: 'pdf', page, rects: [] }),
    crop: async (anchor) =>
      anchor.type === 'pdf' ? renderPageRegion(opened, anchor.page, boxAround(anchor.rects)) : undefined,
  };
}

const loadDocuments = () => import('../../library/documents/index.ts');

async function documentText(doc: SourceDoc): Promise<SourceText> {
  const { selectionToMarkdown } = await loadDocuments();
  const sectionOf = (number: number) => doc.sections[number - 1]!;
  return {
    unit: 'section',
    count: doc.sections.length,
    async text(number) {
      const range = document.createRange();
      range.selectNodeContents(sectionOf(number).el);
      return selectionToMarkdown(range);
    },
    title: (number) => sectionOf(number).title,
    async find(quote, hint = doc.sections.length === 1 ? 1 : undefined) {
      const found = findQuoteInDoc(doc, quote, hint && hint - 1);
      if (!found) return null;
      const { section, start, end } = found;
      // The reader checks the place by the document's own words.
      const words = sectionOf(section + 1).el.textContent.slice(start, Math.min(end, start + ANCHOR_QUOTE));
      return { type: 'doc', section, start, end, quote: words };
    },
    top: (number) => ({ type: 'doc', section: number - 1, start: 0, end: 0 }),
  };
}

export function sourceOf(set: string, path: string): SourceEntry {
  const source = setOf(set).sources.find((one) => one.path === path);
  if (!source) throw new Error(tx('找不到原文：{path}', { path }));
  return source;
}

/**
 * Fails for a path that leaves the library by a link. To an agent its target is a file like any other outside, for which
 * the file tools ask.
 */
export async function requireInside(path: string): Promise<void> {
  const [target] = (await app().platform?.linkTargets?.([path])) ?? [];
  if (!target) return;
  throw new Error(
    mt(
      `${path} 是一个链接，指向书库外的 ${target}。书库工具不读写书库外的文件；需要的话用文件工具打开那个路径。`,
      `${path} is a link to ${target}, outside the library. The library tools touch no files outside; if you need it, open that path with a file tool.`,
    ),
  );
}

/** Lends the text of a PDF or a document to `work`. Fails for a source that has none, such as a recording. */
export async function withSourceText<Result>(
  set: string,
  path: string,
  work: (text: SourceText) => Promise<Result>,
): Promise<Result> {
  const source = sourceOf(set, path);
  await requireInside(joinPath(set, path));
  if (source.kind === 'pdf') return withPdf(source, async (opened) => work(await pdfText(opened)));
  if (['audio', 'video', 'web', 'inkbook', 'inkcanvas'].includes(source.kind))
    throw new Error(mt(`${source.name} 里没有可以读的文字`, `${source.name} holds no text that can be read`));
  return (await loadDocuments()).loadSourceDoc(set, path, async (doc) => work(await documentText(doc)));
}

export const noSuchPage = ({ unit, count }: SourceText, name: string, page: number): string =>
  unit === 'page'
    ? mt(`${name} 只有 ${count} 页，没有第 ${page} 页`, `${name} has ${count} page(s), and no page ${page}`)
    : mt(`${name} 只有 ${count} 节，没有第 ${page} 节`, `${name} has ${count} section(s), and no section ${page}`);
