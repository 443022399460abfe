import { tx } from '@lumivane/core/i18n';
import { decodeAddress, decodeText } from '@lumivane/core/text';
import { plainTextOf } from '../documents/index.ts';
import type { Package } from '../office-files/index.ts';

/** A file of the book, and an id in it. */
export interface Address {
  path: string;
  fragment: string;
}

export interface BookEntry {
  title: string;
  /** None for a mere heading over others. */
  address?: Address;
  children: BookEntry[];
}

export interface Book {
  title: string;
  language: string;
  /** Paths of the chapters, in reading order. */
  spine: string[];
  /** Media types by path. */
  types: Map<string, string>;
  contents: BookEntry[];
}

const ROOT = 'https://book.invalid/';

/** Where a link in the file `from` leads; nothing when it leaves the book. */
export function resolveAddress(href: string, from: string): Address | undefined {
  const url = URL.parse(href, ROOT + from.split('/').map(encodeURIComponent).join('/'));
  if (!url?.href.startsWith(ROOT)) return undefined;
  return { path: decodeAddress(url.pathname.slice(1)), fragment: decodeAddress(url.hash.slice(1)) };
}

/** Texts are parsed in the window, which more would stop or end. */
const LARGEST_TEXT = 16 * 2 ** 20;
const MOST_TEXT = 100 * 2 ** 20;

/** Throws when these files of the book unpack to more than texts can be. */
export function checkTexts(archive: Package, ...paths: string[]): void {
  const sizes = paths.map(archive.size);
  if (sizes.some((size) => size > LARGEST_TEXT) || sizes.reduce((sum, size) => sum + size, 0) > MOST_TEXT)
    throw new Error(tx('文件解压后大得不正常，没有打开'));
}

const VOID = /^(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i;

/** Reads XHTML as HTML, since many books are not well-formed. What XML alone can write is spelled out first. */
export function parsePage(archive: Package, path: string): Document | undefined {
  checkTexts(archive, path);
  const bytes = archive.read(path);
  if (!bytes) return undefined;
  const html = decodeText(bytes)
    .replace(/<(\/?)(?:m|mml|svg):/g, '<$1')
    .replace(/<([a-z][\w:.-]*)(\s[^<>]*)?\/>/gi, (tag, name, rest = '') =>
      VOID.test(name) ? tag : `<${name}${rest}></${name}>`,
    );
  return new DOMParser().parseFromString(html, 'text/html');
}

function parseXml(archive: Package, path: string | null | undefined): Document | undefined {
  if (!path) return undefined;
  checkTexts(archive, path);
  const mended = archive
    .text(path)
    ?.trim()
    .replace(/&(?!(?:amp|lt|gt|quot|apos|#\w+);)/g, '&amp;');
  return mended ? new DOMParser().parseFromString(mended, 'text/xml') : undefined;
}

const all = (root: Document | undefined, name: string): Element[] => [
  ...(root?.getElementsByTagNameNS('*', name) ?? []),
];
const childrenOf = (parent: Element | null | undefined, ...names: string[]): Element[] =>
  [...(parent?.children ?? [])].filter(({ localName }) => names.includes(localName));
const lineOf = (element: Element | undefined): string =>
  element ? plainTextOf(element).replace(/\s+/g, ' ').trim() : '';

/** The contents of EPUB 3. */
function readNavigation(archive: Package, path: string): BookEntry[] {
  const navs = [...(parsePage(archive, path)?.querySelectorAll('nav') ?? [])];
  const nav = navs.find((element) => /\btoc\b/.test(element.getAttribute('epub:type') ?? '')) ?? navs[0];
  const entries = (list: Element | null | undefined): BookEntry[] =>
    childrenOf(list, 'li').map((item) => {
      const [label] = childrenOf(item, 'a', 'span', 'p');
      const href = (label?.querySelector('a') ?? label)?.getAttribute('href');
      const address = href ? resolveAddress(href, path) : undefined;
      return { title: lineOf(label), address, children: entries(childrenOf(item, 'ol', 'ul')[0]) };
    });
  return entries(nav?.querySelector('ol, ul'));
}

/** The contents of EPUB 2. */
function readNcx(archive: Package, path: string): BookEntry[] {
  const entries = (parent: Element | undefined): BookEntry[] =>
    childrenOf(parent, 'navPoint').map((point) => {
      const href = childrenOf(point, 'content')[0]?.getAttribute('src');
      const address = href ? resolveAddress(href, path) : undefined;
      return { title: lineOf(childrenOf(point, 'navLabel')[0]), address, children: entries(point) };
    });
  return entries(all(parseXml(archive, path), 'navMap')[0]);
}

/** What a book's package document says. Throws when there is none, or the chapters are locked. */
export function readBook(archive: Package): Book {
  const named = all(parseXml(archive, 'META-INF/container.xml'), 'rootfile')[0]?.getAttribute('full-path');
  const root = named && archive.has(named) ? named : archive.names.find((name) => name.endsWith('.opf'));
  if (!root) throw new Error(tx('不是 EPUB 电子书'));
  const opf = parseXml(archive, root);
  const items = all(opf, 'item').map((item) => ({
    id: item.getAttribute('id'),
    path: resolveAddress(item.getAttribute('href') ?? '', root)?.path ?? '',
    type: item.getAttribute('media-type') ?? '',
    isNavigation: /\bnav\b/.test(item.getAttribute('properties') ?? ''),
  }));
  const paths = new Map(items.map(({ id, path }) => [id, path]));
  const listed = all(opf, 'itemref').map((entry) => paths.get(entry.getAttribute('idref')) ?? '');
  const spine = [...new Set(listed)].filter(Boolean);
  if (!spine.some(archive.has)) throw new Error(tx('文件不完整或已损坏，请重新获取一份'));
  const types = new Map(items.map(({ path, type }) => [path, type]));
  checkTexts(archive, ...spine.filter((path) => !types.get(path)?.startsWith('image/')));

  // Fonts are scrambled in free books too.
  const locked = all(parseXml(archive, 'META-INF/encryption.xml'), 'CipherReference');
  if (locked.some((file) => spine.includes(decodeAddress(file.getAttribute('URI') ?? ''))))
    throw new Error(tx('这本书有版权保护（DRM），只能在购买它的应用里读'));

  const navigation = items.find(({ isNavigation }) => isNavigation);
  const ncx = items.find(({ type }) => type === 'application/x-dtbncx+xml');
  const contents = navigation ? readNavigation(archive, navigation.path) : [];
  return {
    title: lineOf(all(opf, 'title')[0]),
    language: lineOf(all(opf, 'language')[0]),
    spine,
    types,
    contents: contents.length === 0 && ncx ? readNcx(archive, ncx.path) : contents,
  };
}
