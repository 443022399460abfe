import { tx } from '@lumivane/core/i18n';
import { decodeAddress } from '@lumivane/core/text';
import { createPauses } from '../../../kit/platform/index.ts';
import { directBlocksIn, headingName, isPlainHtml } from '../../../text/markdown/index.ts';
import { cleanTree } from './clean.ts';
import { markCodeBlocks } from './code-blocks.ts';
import { contentsOf } from './contents.ts';
import { idPrefix, isWebAddress, makeDocSection, moveChildren, sanitizeInParts, setLink } from './sanitize-section.ts';
import { settleSavedPage } from './saved-page.ts';
import type { SourceDoc } from './source-doc.ts';

const shownAtOnce = (address: string): boolean => isWebAddress(address) || /^data:/i.test(address);

/** Where the link of an HTML text leads inside the document, when it does. */
export const linkInside =
  (section: number) =>
  (href: string): string | null =>
    href.startsWith('#') ? `${section}#${idPrefix(section)}${decodeAddress(href.slice(1))}` : null;

/** The renderer's pictures wait with their address; only those of the library go on waiting. */
function setPictures(body: HTMLElement): void {
  for (const button of body.querySelectorAll('.img-copy')) button.remove();
  for (const image of body.querySelectorAll<HTMLElement>('img[data-src]')) {
    const address = image.dataset.src ?? '';
    image.removeAttribute('data-src');
    if (shownAtOnce(address)) image.setAttribute('src', address);
    else image.dataset.rel = address;
  }
}

/** Controls don't stay, but whether a task is done has to. */
function writeTicks(body: HTMLElement): void {
  for (const box of body.querySelectorAll<HTMLInputElement>('input[type="checkbox"]')) {
    const tick = body.ownerDocument.createElement('span');
    tick.className = 'md-tick';
    tick.textContent = box.hasAttribute('checked') ? '☑' : '☐';
    box.replaceWith(tick);
  }
}

/** The address of a file beside the text, or in folders around it. */
const FILE_PATH = /^(?![a-z][a-z\d+.-]*:|[#?]|\/\/).*[^/]$/i;

/** What the renderer or a converter of ours made. In plain text there is nothing to clean, which would take longer than all else. */
function renderedText(html: string): HTMLElement {
  const { body } = new DOMParser().parseFromString(`<body>${html}</body>`, 'text/html');
  writeTicks(body);
  setPictures(body);
  markCodeBlocks(body);
  for (const link of body.querySelectorAll<HTMLElement>('.wikilink[data-target]'))
    link.dataset.wiki = link.dataset.target;
  for (const link of body.querySelectorAll<HTMLElement>('a[href]')) {
    const address = link.getAttribute('href')!;
    if (FILE_PATH.test(address)) link.dataset.wiki = decodeAddress(address);
  }
  if (!isPlainHtml(html)) cleanTree(body);
  return body;
}

/** Links to headings name them by their text. */
function linkHeadings(body: HTMLElement): void {
  const ids = new Map<string, string>();
  for (const heading of body.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const name = headingName(heading);
    let free = name;
    for (let count = 1; ids.has(free); count++) free = `${name}-${count}`;
    heading.id ||= idPrefix(0) + free;
    ids.set(free, heading.id);
  }
  for (const link of body.querySelectorAll('a'))
    setLink(link, (href) => {
      const target = href.startsWith('#') && ids.get(decodeAddress(href.slice(1)).toLowerCase());
      return target ? `0#${target}` : null;
    });
}

/** A piece of what a converter of ours made, cleaned as in a document, for a view that shows it by itself. */
export function cleanedText(html: string): HTMLElement {
  const body = renderedText(html);
  for (const link of body.querySelectorAll('a')) setLink(link, () => null);
  return body;
}

const withoutExtension = (name: string): string => name.replace(/(?!^)\.[^.]*$/, '');

function docOf(section: HTMLElement, title: string, isSavedPage = false): SourceDoc {
  if (!/\S/.test(section.textContent) && !section.querySelector('img')) section.textContent = tx('（读不到文字）');
  const toc = contentsOf(section, 0);
  if (!isSavedPage) linkHeadings(section);
  return { sections: [{ title, el: section }], toc, dispose() {} };
}

/** A document of one section from the body that the markdown renderer or a converter of ours made, which keeps its classes. */
export const docFromHtml = (html: string, name: string): SourceDoc =>
  docOf(makeDocSection(0, renderedText(html)), withoutExtension(name));

/** The same from parts that are made one after another, while the window goes on answering. `finish` works on each. */
export async function docFromHtmlParts(
  parts: Iterable<string>,
  name: string,
  finish?: (part: HTMLElement) => Promise<unknown>,
): Promise<SourceDoc> {
  const section = makeDocSection(0, new DOMParser().parseFromString('', 'text/html').body);
  const pause = createPauses();
  for (const html of parts) {
    if (html) {
      const part = renderedText(html);
      await finish?.(part);
      directBlocksIn(part);
      moveChildren(part, section);
    }
    await pause();
  }
  return docOf(section, withoutExtension(name));
}

/** A document of one section from a page of the web, step by step. */
export function* docFromSavedPage(html: string, name: string): Generator<void, SourceDoc> {
  const { title, body } = new DOMParser().parseFromString(html, 'text/html');
  yield;
  writeTicks(body);
  settleSavedPage(body);
  markCodeBlocks(body);
  yield;
  // In the page's own document, where no picture is loaded.
  const section = makeDocSection(0, body.ownerDocument.createElement('div'));
  yield* sanitizeInParts(body, section, 0, (address) => (shownAtOnce(address) ? address : null), linkInside(0));
  directBlocksIn(section);
  return docOf(section, title || withoutExtension(name), true);
}
