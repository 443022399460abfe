import type { PdfDocument } from '../document/open.ts';
import { onPage } from '../document/page-text.ts';

/** An entry of a table of contents. */
export interface ContentsItem {
  title: string;
  /** Counted from 1. */
  page: number;
  /** The place on the page, as a share of its height. */
  y?: number;
  children: ContentsItem[];
}

interface Entry {
  title: string;
  dest: unknown;
  items: Entry[];
}
type Target = Pick<ContentsItem, 'page' | 'y'>;

/** Where the kinds of destinations keep the upper edge of what they show. */
const TOP: Record<string, number> = { XYZ: 3, FitH: 2, FitBH: 2 };

async function targetOf(opened: PdfDocument, dest: unknown): Promise<Target | null> {
  const explicit: unknown = typeof dest === 'string' ? await opened.getDestination(dest) : dest;
  if (!Array.isArray(explicit)) return null;
  const [reference, kind] = explicit;
  const index = Number.isInteger(reference) ? reference : await opened.getPageIndex(reference);
  if (index < 0 || index >= opened.numPages) return null;
  const top: unknown = explicit[TOP[kind?.name] ?? -1];
  if (typeof top !== 'number') return { page: index + 1 };
  const { width, height, transform } = (await opened.getPage(index + 1)).getViewport({ scale: 1 });
  const { y } = onPage({ toPage: transform, width, height }, 0, top);
  return { page: index + 1, y: Math.min(1, Math.max(0, y)) };
}

async function itemOf(opened: PdfDocument, entry: Entry): Promise<ContentsItem | null> {
  const children = await itemsOf(opened, entry.items);
  const target = await targetOf(opened, entry.dest).catch(() => null);
  if (target) return { title: entry.title.trim(), ...target, children };
  return children[0] ? { title: entry.title, page: children[0].page, children } : null;
}

const itemsOf = async (opened: PdfDocument, entries: Entry[]): Promise<ContentsItem[]> =>
  (await Promise.all(entries.map((entry) => itemOf(opened, entry)))).filter((item) => item !== null);

/** The contents that the PDF brings with it; an entry that leads nowhere is left out. */
export const pdfOutline = async (opened: PdfDocument): Promise<ContentsItem[]> =>
  itemsOf(opened, (await opened.getOutline()) ?? []);

const all = (items: readonly ContentsItem[]): ContentsItem[] => items.flatMap((item) => [item, ...all(item.children)]);

/** The entry whose part of the document holds a place: the last one that begins at or before it. */
export const activeItem = (items: readonly ContentsItem[], page: number, y: number): ContentsItem | undefined =>
  all(items)
    .filter((item) => item.page < page || (item.page === page && (item.y ?? 0) <= y))
    .reduce<ContentsItem | undefined>(
      (last, item) =>
        last && (item.page < last.page || (item.page === last.page && (item.y ?? 0) < (last.y ?? 0))) ? last : item,
      undefined,
    );
