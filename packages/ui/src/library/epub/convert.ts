import { tx } from '@lumivane/core/i18n';
import {
  type DocSection,
  idPrefix,
  makeDocSection,
  type SourceDoc,
  sanitizeSection,
  type TocItem,
} from '../documents/index.ts';
import { openPackage, type Package } from '../office-files/index.ts';
import { type Address, type Book, type BookEntry, checkTexts, parsePage, readBook, resolveAddress } from './book.ts';
import { createEmphasis } from './emphasis.ts';

const SVG = 'image/svg+xml';

/** The book's pictures, each unpacked when a chapter first shows it. */
function createPictures(archive: Package, { types }: Book) {
  const urls = new Map<string, string>();
  function unpack(path: string): string | undefined {
    // Opened as a page, a drawing at an address of ours could run its scripts.
    if (types.get(path) === SVG || /\.svg$/i.test(path)) {
      checkTexts(archive, path);
      return archive.has(path) ? `data:${SVG},${encodeURIComponent(archive.text(path)!)}` : undefined;
    }
    const bytes = archive.read(path) as Uint8Array<ArrayBuffer> | undefined;
    const type = /^image\/\w+$/.exec(types.get(path) ?? '')?.[0] ?? 'image/png';
    return bytes && URL.createObjectURL(new Blob([bytes], { type }));
  }
  return {
    urlOf(path: string): string | undefined {
      try {
        const url = urls.get(path) ?? unpack(path);
        if (url) urls.set(path, url);
        return url;
      } catch {
        // A damaged picture does not take its chapter along.
        return undefined;
      }
    },
    dispose() {
      for (const url of urls.values()) URL.revokeObjectURL(url);
    },
  };
}

function settleChapter(body: HTMLElement): void {
  const page = body.ownerDocument;
  // Covers come inside a drawing that only scales them.
  for (const image of body.querySelectorAll('svg > image:only-child')) {
    const picture = page.createElement('img');
    picture.setAttribute('src', image.getAttribute('xlink:href') ?? image.getAttribute('href') ?? '');
    image.parentElement?.replaceWith(picture);
  }
  for (const anchor of body.querySelectorAll('a[name]:not([id])')) anchor.id = anchor.getAttribute('name') ?? '';
  if (body.id) body.prepend(Object.assign(page.createElement('a'), { id: body.id }));
}

function contentsOf(
  entries: BookEntry[],
  find: (address?: Address) => Omit<TocItem, 'title' | 'children'> | undefined,
): TocItem[] {
  return entries.flatMap((entry) => {
    const children = contentsOf(entry.children, find);
    const place = find(entry.address) ?? children[0];
    return place ? [{ ...place, title: entry.title || tx('（无标题）'), children }] : [];
  });
}

const flatten = (items: TocItem[]): TocItem[] => items.flatMap((item) => [item, ...flatten(item.children)]);

/** A section for each chapter, which is unpacked and cleaned when it is first read. */
export function convert(bytes: Uint8Array, name: string): SourceDoc {
  const archive = openPackage(bytes);
  const book = readBook(archive);
  const pictures = createPictures(archive, book);
  const noteEmphasis = createEmphasis(archive);
  const indexes = new Map(book.spine.map((path, index) => [path.toLowerCase(), index]));

  function find(address?: Address): { section: number; target?: string } | undefined {
    const section = address && indexes.get(address.path.toLowerCase());
    if (section === undefined) return undefined;
    return address?.fragment ? { section, target: idPrefix(section) + address.fragment } : { section };
  }

  function bodyOf(path: string): HTMLElement {
    const { body } = document.implementation.createHTMLDocument();
    try {
      if (book.types.get(path)?.startsWith('image/'))
        body.appendChild(body.ownerDocument.createElement('img')).setAttribute('src', '#');
      else return parsePage(archive, path)!.body;
    } catch {
      body.textContent = tx('（这一章缺失或已损坏）');
    }
    return body;
  }

  function build(path: string, index: number): HTMLElement {
    const body = bodyOf(path);
    settleChapter(body);
    const picture = (href: string) => {
      const address = resolveAddress(href, path);
      return address ? pictures.urlOf(address.path) : /^(?:https|data):/i.test(href) ? href : undefined;
    };
    const link = (href: string) => {
      const place = find(resolveAddress(href, path));
      return place && `${place.section}#${place.target ?? ''}`;
    };
    const emphasise = noteEmphasis(body, path);
    sanitizeSection(body, index, picture, link);
    emphasise();
    return Object.assign(makeDocSection(index, body), { lang: book.language });
  }

  const toc = contentsOf(book.contents, find);
  const titles = new Map(
    flatten(toc)
      .reverse()
      .map(({ section, title }) => [section, title]),
  );
  let title = book.title || name;
  const sections = book.spine.map((path, index): DocSection => {
    let el: HTMLElement | undefined;
    // Long chapters are split into several files, of which the contents name the first.
    title = toc.length > 0 ? (titles.get(index) ?? title) : tx('第 {number} 部分', { number: index + 1 });
    return {
      title,
      get el() {
        el ??= build(path, index);
        return el;
      },
    };
  });
  return {
    sections,
    toc: toc.length > 0 ? toc : sections.map((entry, section) => ({ title: entry.title, section, children: [] })),
    layout: 'book',
    dispose: pictures.dispose,
  };
}
