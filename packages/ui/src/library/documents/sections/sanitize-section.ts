import { directBlocksIn } from '../../../text/markdown/index.ts';
import { isBlock } from '../text/blocks.ts';
import { cleanTree } from './clean.ts';

const XLINK = 'http://www.w3.org/1999/xlink';
const HTML = 'http://www.w3.org/1999/xhtml';

/** What makes ids unique in a document. */
export const idPrefix = (section: number): string => `s${section}-`;

export const isWebAddress = (address: string): boolean => /^https?:/i.test(address.trim());

/** Gives what is to stand in place of an address; nothing takes it out. */
export type AddressMap = (address: string) => string | null | undefined;

function setPicture(element: Element, image: AddressMap): void {
  const inDrawing = element.localName === 'image';
  const written = inDrawing
    ? (element.getAttributeNS(XLINK, 'href') ?? element.getAttribute('href'))
    : element.getAttribute('src');
  const address = written && image(written);
  if (!inDrawing) {
    if (address) element.setAttribute('src', address);
    else element.remove();
  } else if (address) {
    element.setAttributeNS(XLINK, 'xlink:href', address);
    element.setAttribute('href', address);
  } else dropLinks(element);
}

function dropLinks(element: Element): void {
  element.removeAttribute('href');
  element.removeAttributeNS(XLINK, 'href');
}

/** Takes a link's address off, so that no click can leave the page, and notes where it leads. */
export function setLink(element: Element, inside: AddressMap): void {
  const href = element.getAttribute('href') ?? element.getAttributeNS(XLINK, 'href');
  dropLinks(element);
  if (href === null) return;
  if (isWebAddress(href)) {
    element.setAttribute('data-ext', href.trim());
    return;
  }
  const goto = inside(href);
  if (goto) element.setAttribute('data-goto', goto);
}

/** The parts of a drawing refer to each other by id. */
function prefixReferences(element: Element, prefix: string): void {
  for (const attribute of [...element.attributes]) {
    if (attribute.value.includes('url(')) attribute.value = attribute.value.replace(/(url\(\s*["']?#)/g, `$1${prefix}`);
    else if (attribute.localName !== 'href') continue;
    else if (attribute.value.startsWith('#')) attribute.value = `#${prefix}${attribute.value.slice(1)}`;
    else element.removeAttributeNode(attribute);
  }
}

type SanitizeOptions = [section: number, image: AddressMap, inside: AddressMap, keepStyle?: boolean];

/**
 * Cleans a parsed body in place: only what belongs to a text is left, and ids are unique in the document. `image` gives
 * the address to show a picture from, `inside` the place in the document that a link leads to, as section, `#` and id.
 * With `keepStyle` the text keeps its own look.
 */
export function sanitizeSection(
  body: HTMLElement,
  ...[section, image, inside, keepStyle = false]: SanitizeOptions
): void {
  cleanTree(body);
  const prefix = idPrefix(section);
  for (const element of [body, ...body.querySelectorAll('*')]) {
    if (!keepStyle) {
      element.removeAttribute('style');
      element.removeAttribute('class');
      // The shapes in a drawing and the signs of a formula are nothing without their sizes.
      if (element.namespaceURI === HTML || element.localName === 'svg') {
        element.removeAttribute('width');
        element.removeAttribute('height');
      }
    }
    if (element.id) element.id = prefix + element.id;
    if (element.localName === 'img' || element.localName === 'image') setPicture(element, image);
    else if (element.localName === 'a') setLink(element, inside);
    else if (element.namespaceURI !== HTML) prefixReferences(element, prefix);
  }
}

/** About how many elements are cleaned together. */
const PART = 400;
/** What only holds blocks together, and is never taken out of a text. */
const FRAME = /^(?:article|div|main|section)$/;

/** Whether what stands in a frame begins and ends on lines of its own, also without the frame. */
function standsAlone({ childNodes }: Node): boolean {
  const shown = [...childNodes].filter((node) => node instanceof Element || /\S/.test(node.textContent ?? ''));
  return [shown[0], shown.at(-1)].every((node) => isBlock(node ?? null));
}

/**
 * The same a part at a time, for a long text, which moves to the end of another element. Frames that say nothing go, since
 * only what has none around it can be shown bit by bit.
 */
export function* sanitizeInParts(from: Element, to: Element, ...how: SanitizeOptions): Generator<void, void> {
  const part = from.ownerDocument.createElement('div');
  const finish = () => {
    sanitizeSection(part, ...how);
    moveChildren(part, to);
  };
  let size = 0;
  for (let node = from.firstChild; node; node = from.firstChild) {
    const elements = node instanceof Element ? 1 + node.getElementsByTagName('*').length : 0;
    if (size + elements > PART) {
      finish();
      size = 0;
      yield;
    }
    if (elements > PART && FRAME.test((node as Element).localName)) {
      const frame = node.cloneNode(false) as Element;
      part.append(frame);
      finish();
      const isNeeded = frame.attributes.length > 0 || !standsAlone(node);
      if (!isNeeded) frame.remove();
      yield* sanitizeInParts(node as Element, isNeeded ? frame : to, ...how);
      node.remove();
    } else {
      part.append(node);
      size += elements;
    }
  }
  finish();
}

/** Moves all nodes in an element to the end of another. A long text has too many for one call. */
export function moveChildren(from: Node, to: Node): void {
  while (from.firstChild) to.appendChild(from.firstChild);
}

/** The element of a section, with the children of a parsed body. */
export function makeDocSection(index: number, body?: HTMLElement | null): HTMLElement {
  // In the body's own document, where no picture is loaded before the section is shown.
  const section = (body?.ownerDocument ?? document).createElement('section');
  section.className = 'doc-section md';
  section.dataset.section = String(index);
  if (body) moveChildren(body, section);
  directBlocksIn(section);
  return section;
}
