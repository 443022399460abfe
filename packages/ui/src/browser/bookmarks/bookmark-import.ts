/*
 * Turns bookmarks from three file formats into one flat list. Each parser finds the folder names
 * that lead to a link, and entry then drops what is no web address and joins the names. The
 * bookmarks bar adds no name, so a link directly in it has no folder.
 */
import { isRecord, recordsIn } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { isWebAddress } from '../addresses/index.ts';

export interface ImportedEntry {
  url: string;
  title: string;
  /** Names joined by `/`; none in the bookmarks bar. */
  folder?: string;
}

/**
 * Gives an array of one or none, ready for flatMap. The path ['Reading', 'Tech'] becomes the
 * folder "Reading/Tech".
 */
function entry(url: unknown, title: unknown, path: string[]): ImportedEntry[] {
  if (!isWebAddress(url)) return [];
  const named = { url, title: typeof title === 'string' && title ? title : url };
  return [path.length > 0 ? { ...named, folder: path.join('/') } : named];
}

/** Throws on a text that is no JSON. */
export function parseChromiumBookmarks(text: string): ImportedEntry[] {
  // Object() turns missing roots into an empty object, so that the destructuring doesn't throw.
  const { bookmark_bar, other, synced } = Object(JSON.parse(text)?.roots);
  // The bar is recognised by its name alone, so a deeper folder with one of these names loses its
  // level, too.
  const bars = [tx('书签栏'), 'Bookmarks bar', 'Bookmarks Bar'];
  const walk = (nodes: unknown, path: string[]): ImportedEntry[] =>
    recordsIn(nodes).flatMap(({ type, url, name, children }) => {
      if (type === 'url') return entry(url, name, path);
      const isFolder = type === 'folder' && typeof name === 'string' && name !== '' && !bars.includes(name);
      // An unnamed folder passes its bookmarks up to the path above it.
      return walk(children, isFolder ? [...path, name] : path);
    });
  return walk([bookmark_bar, other, synced], []);
}

/** The file that browsers export. */
export function parseBookmarkHtml(text: string): ImportedEntry[] {
  // Climbs from a link through the lists around it. In a Tech list within a Reading list, the
  // inner call gives Reading and this one appends Tech.
  function pathOf(element: Element | null): string[] {
    const list = element?.closest('dl');
    if (!list) return [];
    const before = list.previousElementSibling;
    // The heading stands directly before the list or, failing that, among the children of the
    // list's parent. A list with neither adds no name, but the climb goes on.
    const heading = before?.matches('h3') ? before : list.parentElement?.querySelector(':scope > h3');
    const name = heading?.hasAttribute('personal_toolbar_folder') ? '' : heading?.textContent.trim();
    return [...pathOf(list.parentElement), ...(name ? [name] : [])];
  }
  const links = new DOMParser().parseFromString(text, 'text/html').querySelectorAll('a[href]');
  // Reads the attribute as written; the href property would resolve a relative address against the
  // document.
  return [...links].flatMap((link) => entry(link.getAttribute('href'), link.textContent.trim(), pathOf(link)));
}

/**
 * In a dict, keys stand at even positions with their value right after. Types other than string,
 * array and dict give undefined.
 */
function plistValue(element: Element | null | undefined): unknown {
  const children = [...(element?.children ?? [])];
  if (element?.tagName === 'string') return element.textContent;
  if (element?.tagName === 'array') return children.map(plistValue);
  if (element?.tagName !== 'dict') return undefined;
  return Object.fromEntries(
    children.flatMap((key, at) =>
      at % 2 === 0 && key.tagName === 'key' ? [[key.textContent, plistValue(children[at + 1])]] : [],
    ),
  );
}

/** From the property list as XML; the reading list is left out. */
export function parseSafariBookmarks(text: string): ImportedEntry[] {
  const walk = (nodes: unknown, path: string[]): ImportedEntry[] =>
    recordsIn(nodes).flatMap(
      ({ WebBookmarkType: type, URLString: url, URIDictionary: about, Title: name, Children }) => {
        if (type === 'WebBookmarkTypeLeaf') return entry(url, isRecord(about) && about.title, path);
        if (name === 'com.apple.ReadingList') return [];
        // An empty title, BookmarksBar and BookmarksMenu add no level: News in BookmarksBar gives
        // just "News".
        const isFolder =
          type === 'WebBookmarkTypeList' && typeof name === 'string' && !/^(Bookmarks(Bar|Menu))?$/.test(name);
        return walk(Children, isFolder ? [...path, name] : path);
      },
    );
  return walk([plistValue(new DOMParser().parseFromString(text, 'application/xml').querySelector('plist > dict'))], []);
}
